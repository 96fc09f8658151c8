#pragma once

#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

namespace Corvane::EngineCore {

/// What a scene's objects stand in front of: a picture that fills the screen, and a sky that goes with the
/// camera.
class RendererBackdrop {
public:
    explicit RendererBackdrop(GFXDevice& device);

    /// Leaves other matrices on the device.
    void DrawPicture(const RendererView& view);
    void DrawSkyBox(const RendererView& view);

private:
    GFXDevice& m_device;
    const Ref<GFXMesh> m_skyMesh;
    const Ref<GFXMaterial> m_skyMaterial;
};

}  // namespace Corvane::EngineCore
