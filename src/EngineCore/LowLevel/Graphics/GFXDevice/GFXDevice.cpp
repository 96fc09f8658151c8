#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <SDL.h>

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/SystemUtils.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderTarget.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

namespace {

void LogSystem() {
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    Log::MessageF(Log::kRendering, "size of uint8   : %d", int(sizeof(uint8_t)));
    Log::MessageF(Log::kRendering, "size of uint16  : %d", int(sizeof(uint16_t)));
    Log::MessageF(Log::kRendering, "size of uint32  : %d", int(sizeof(uint32_t)));
    Log::MessageF(Log::kRendering, "size of uint64  : %d", int(sizeof(uint64_t)));
    Log::MessageF(Log::kRendering, "size of uintptr : %d", int(sizeof(uintptr_t)));
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    Log::MessageF(Log::kRendering, "Primary display adapter : %s", GFXDevice::DetectPrimaryDisplayAdapter());
    const String driver = SystemUtils::GetDeviceVideoDriverVersionString();
    if (!driver.IsEmpty()) {
        Log::MessageF(Log::kRendering, "Primary display adapter driver infos : %s", driver.GetText());
    }
    if (const uint32_t megabytes = SystemUtils::GetDeviceVideoMemorySize()) {
        Log::MessageF(Log::kRendering, "Primary display adapter memory size : %dMb", int(megabytes));
    }
}

void LogDisplayModes() {
    GFXDevice::DisplayMode current;
    if (GFXDevice::DetectCurrentDisplayMode(current)) {
        Log::MessageF(Log::kRendering, "Current display mode : %d x %d", current.width, current.height);
    }
    Array<GFXDevice::DisplayMode> modes;
    if (!GFXDevice::DetectValidDisplayModes(modes)) return;
    Log::Message(Log::kRendering, GFXDevice::kLogSeparator);
    Log::Message(Log::kRendering, "Valid display modes :");
    for (uint32_t i = 0; i < modes.GetCount(); ++i) {
        Log::MessageF(Log::kRendering, "%.2d) %d x %d", int(i), modes[i].width, modes[i].height);
    }
}

}  // namespace

GFXDevice* GFXDevice::s_instance = nullptr;

GFXDevice::GFXDevice() {
    s_instance = this;
}

GFXDevice::~GFXDevice() {
    GFXDeviceObject::FreeAll();
    Shutdown();
    if (s_instance == this) s_instance = nullptr;
}

bool GFXDevice::Init(const Window& window) {
    LogSystem();
    LogDisplayModes();

    m_driver = kOpenGLES2;
    if (!window.container || !SDL_GL_GetCurrentContext()) {
        Log::Warning(Log::kRendering, "Could not create 3D window");
        return false;
    }
    m_defaultRenderTarget = Ref<GFXRenderTarget>::Adopt(new GFXRenderTarget(*this, window));
    if (!m_defaultRenderTarget) {
        Log::Warning(Log::kRendering, "Could not create 3D window");
        return false;
    }
    ProbeCapabilities();
    SetDefaultRenderTarget();
    Log::MessageF(Log::kRendering, "Window created : %dx%d", window.width, window.height);

    m_initialized = true;
    // Without them, only the draws that need them are missing.
    CreateDummyTexture();
    m_dummyMaterial = CreateMaterial();
    Create2DQuadBuffer();
    Log::Message(Log::kRendering, "Graphic device initialized !");
    return true;
}

void GFXDevice::Shutdown() {
    if (!m_initialized) return;
    Log::Message(Log::kRendering, "Graphic device shutting down...");
    Reset();
    ReleaseOwnResources();
    FreeFrameBuffers();
    GFXDeviceContext::SetCurrent(nullptr);
    m_programs.ReloadShaders();

    Log::Message(Log::kGeneral, "Releasing current render target...");
    m_renderTarget = nullptr;
    Log::Message(Log::kGeneral, "Releasing default render target...");
    m_defaultRenderTarget = nullptr;
    m_initialized = false;
    Log::Message(Log::kGeneral, "Graphic device shut down...");
}

void GFXDevice::Reset() {
    ReleaseSources();
}

void GFXDevice::HandleGraphicContextLoss() {
    if (!m_initialized) return;
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->Reset();
    GFXDeviceObject::RestoreAll();
    CreateDummyTexture();
    m_noiseTexture.DestroyDeviceData();
    m_projectorPass = {};
    RestoreFrameBuffers();
    m_programs.ReloadShaders();
}

void GFXDevice::SetRenderTarget(GFXRenderTarget* target) {
    if (target == m_renderTarget) return;
    ReleaseSources();
    m_renderTarget = target;
    GFXDeviceContext::SetCurrent(target ? &target->GetContext() : nullptr);
}

bool GFXDevice::GetFullScreenState() const {
    return m_defaultRenderTarget && m_defaultRenderTarget->IsFullScreen();
}

bool GFXDevice::BeginScene(bool clear) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context || !context->BeginScene()) return false;
    m_inScene = true;
    if (clear)
        Clear(true, true, true);
    else
        SetupViewport(1);
    context->Reset();
    context->ApplyChanges();
    return true;
}

bool GFXDevice::EndScene() {
    ReleaseSources();
    m_inScene = false;
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return false;
    context->Reset();
    context->ApplyChanges();
    return context->EndScene();
}

void GFXDevice::Clear(bool color, bool depth, bool stencil, GFXColor value) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context || !m_renderTarget) return;
    const bool isPart = !IsDrawingOffScreen() && m_renderTarget->IsPartOfWindow();
    context->Clear(color, depth, stencil, value, isPart ? &m_renderTarget->GetPlace() : nullptr);
}

void GFXDevice::Clear(bool color, bool depth, bool stencil) {
    SetupViewport(1);
    Clear(color, depth, stencil, m_clearColor);
}

void GFXDevice::Swap() {
    if (GFXDeviceContext* context = GFXDeviceContext::GetCurrent()) context->Swap();
    m_timer.Update();
}

void GFXDevice::SetColorBufferAccess(bool writes) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (context) context->SetRenderState(GFXDeviceContext::kColorWrites, writes);
}

void GFXDevice::SetDepthBufferAccess(bool test, bool writes) {
    m_writesDepth = writes;
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context) return;
    context->SetRenderState(GFXDeviceContext::kDepthTest, test);
    context->SetRenderState(GFXDeviceContext::kDepthWrites, writes);
}

void GFXDevice::SetupViewport(float aspectFactor) {
    GFXDeviceContext* context = GFXDeviceContext::GetCurrent();
    if (!context || !m_renderTarget) return;

    // What is drawn into: the window, a texture, or an off-screen frame.
    uint16_t width = m_renderTarget->GetWidth(), height = m_renderTarget->GetHeight();
    const GFXDeviceContext::Viewport place =
        IsDrawingOffScreen() ? GFXDeviceContext::Viewport() : m_renderTarget->GetPlace();
    for (const FrameBuffers* kind : {&m_renderToFramebuffer, &m_renderToTexture}) {
        if (!kind->current) continue;
        width = uint16_t(kind->width);
        height = uint16_t(kind->height);
    }

    context->viewport = m_renderTarget->GetViewport(width, height);
    context->viewport.x += place.x;
    context->viewport.y += place.y;

    // That of the whole picture, if this is a tile of it.
    const Vector2 size = m_renderTarget->viewportScale * Vector2(width, height);
    m_aspectRatio =
        size.x < Math::kEpsilon ? 0 : aspectFactor * (size.y / size.x) * (m_tileScale.x / m_tileScale.y);
    if (m_aspectRatio < 0.01f) m_aspectRatio = 1;
    if (m_viewportRotation.IsOnItsSide()) m_aspectRatio = 1 / m_aspectRatio;
}

bool GFXDevice::DetectCurrentDisplayMode(DisplayMode& mode) {
    int width, height;
    if (SDL_Window* window = SDL_GL_GetCurrentWindow()) {
        SDL_GL_GetDrawableSize(window, &width, &height);
    } else {
        SDL_DisplayMode screen;
        if (SDL_GetCurrentDisplayMode(0, &screen) != 0) return false;
        width = screen.w;
        height = screen.h;
    }
    mode = {uint16_t(width), uint16_t(height)};
    return true;
}

bool GFXDevice::DetectValidDisplayModes(Array<DisplayMode>& modes) {
    modes.RemoveAll(false);
    DisplayMode current;
    // The host chose the mode, and it stays.
    if (DetectCurrentDisplayMode(current)) modes.Add(current);
    return !modes.IsEmpty();
}

}  // namespace Corvane::EngineCore
