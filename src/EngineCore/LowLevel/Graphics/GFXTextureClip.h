#pragma once

#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// A flip-book: textures that are shown one after the other, again and again.
class GFXTextureClip final : public Allocated<Memory::kGeneral>, public Resource {
public:
    static Ref<GFXTextureClip> Create();

    const Array<Ref<GFXTexture>>& GetTextures() const { return m_textures; }
    bool AddTexture(GFXTexture* texture);
    void RemoveTextureAt(uint32_t index) { m_textures.RemoveAt(index); }
    /// Wherever it stands.
    void RemoveTexture(GFXTexture* texture);
    void RemoveAllTextures() { m_textures.RemoveAll(true); }

    /// Seconds for one pass through all textures.
    float GetDuration() const { return m_duration; }
    void SetDuration(float seconds) { m_duration = seconds; }
    /// Null for an empty clip.
    GFXTexture* GetTextureAtTime(double seconds) const;

    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    /// Adds the file's textures to those that are there; `Reload` replaces them.
    bool Load() override;
    bool Reload() override;
    bool Save() override;

private:
    GFXTextureClip() : Resource(kTextureClip) { SetFlag(kCanBeSaved, true); }

    Array<Ref<GFXTexture>> m_textures;
    float m_duration = 1;
};

}  // namespace Corvane::EngineCore
