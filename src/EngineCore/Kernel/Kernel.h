#pragma once

#include "EngineCore/HighLevel/Rendering/FrameRenderer.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"

namespace Corvane::EngineCore {

class GFXDevice;
class GFXParticleSystemUpdater;

/// The engine's root: it creates and owns the services, runs the games' frames and hands them to the
/// renderer.
class Kernel : public EngineServices {
public:
    static Kernel* GetInstance();

    /// Creates the services in their order. Devices start later, with the first pack. False when it has run
    /// already.
    bool Init(Mode mode);
    /// Games must have been released before.
    void Shutdown();
    bool IsInitialized() const { return m_initialized; }
    /// From now on frames and drawings return at once.
    void SetWillShutdown() { m_willShutdown = true; }

    /// One frame of every running game, then its picture.
    void RunOneFrame();
    /// Draws the current game or, without one, the scene for the main render target.
    void Render(bool swap);

    /// Until what is still loading is there, or gives up.
    void WaitForPendingResources();

    /// Null until there is something to draw with.
    FrameRenderer* GetMainRenderer() const { return m_renderer.get(); }

    /// How the parts of the engine that are built on the kernel join it, before `Init`.
    using DeviceCreator = KernelDevice* (*)();
    using RendererCreator = FrameRenderer* (*)();
    static void SetDeviceCreator(Device device, DeviceCreator creator) { s_deviceCreators[device] = creator; }
    static void SetRendererCreator(RendererCreator creator) { s_rendererCreator = creator; }
    static RendererCreator GetRendererCreator() { return s_rendererCreator; }

    bool HandleGraphicContextLoss();

private:
    Kernel();
    ~Kernel();

    /// Null, with one warning, while there is nothing to draw with.
    FrameRenderer* GetOrCreateRenderer();
    void DrawGame(FrameRenderer& renderer, Game& game);

    static inline DeviceCreator s_deviceCreators[kDeviceCount] = {};
    static RendererCreator s_rendererCreator;

    bool m_initialized = false;
    std::unique_ptr<GFXDevice> m_gfxDevice;
    std::unique_ptr<GFXParticleSystemUpdater> m_particleUpdater;
    std::unique_ptr<FrameRenderer> m_renderer;
    bool m_hasWarnedOfRenderer = false;
};

}  // namespace Corvane::EngineCore
