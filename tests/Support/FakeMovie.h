#pragma once

#include <string>

#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::Testing {

/// A movie with one picture. It notes what is done with it.
class FakeMovie : public EngineCore::Allocated<EngineCore::Memory::kGeneral>, public EngineCore::GFXMovie {
public:
    static EngineCore::Ref<FakeMovie> Create() { return TakeNew(new FakeMovie, "movie"); }

    bool Load() override { return true; }
    EngineCore::GFXTexture* GetTexture() override {
        if (!m_texture) m_texture = EngineCore::GFXTexture::CreateTemporary();
        return m_texture;
    }
    EngineCore::Vector2 GetTextureScale() const override { return textureScale; }
    void Play() override { notes += "play "; }
    void Pause() override { notes += "pause "; }
    void Stop() override { notes += "stop "; }
    float GetPlaybackCursor() const override { return 2.5f; }
    float GetPlaybackProgress() const override { return 0.5f; }
    float GetBufferingProgress() const override { return 1; }
    void SetTransparentColor(std::optional<EngineCore::GFXColor> color) override { transparentColor = color; }

    EngineCore::Vector2 textureScale = {1, 1};
    std::string notes;
    std::optional<EngineCore::GFXColor> transparentColor;

private:
    EngineCore::Ref<EngineCore::GFXTexture> m_texture;
};

}  // namespace Corvane::Testing
