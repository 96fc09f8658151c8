#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/ScreenRotation.h"
#include "EngineCore/LowLevel/Core/Timer.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFX2DCanvas.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXCapabilities.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDrawingState.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXProgramLibrary.h"
#include "EngineCore/LowLevel/Graphics/GFXSurface.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexRing.h"

namespace Corvane::EngineCore {

class GFXMaterial;
class GFXParticleSystemInstance;
class GFXPolygonTrailInstance;
class GFXRenderTarget;
class GFXTexture;
class GFXTextureMap;
struct GFXCurve;
struct GFXGrass;
struct GFXLine;
struct GFXOcean;

/// The one graphics device. It draws with the OpenGL ES 2.0 context that the host made current, on that
/// thread.
class GFXDevice : public Allocated<Memory::kGeneral>, public GFXDrawingState {
public:
    /// The numbers by which files, options and scripts know the back ends. Only OpenGL ES 2.0 runs here.
    enum Driver : uint32_t {
        kNoDriver = 0,
        kOpenGL = 1,
        kOpenGLES1 = 2,
        kOpenGLES2 = 3,
        kDirect3D = 4,
        kGX = 5,
        kGU = 6,
        kPSGL = 7,
    };
    struct DisplayMode {
        uint16_t width;
        uint16_t height;

        bool operator==(const DisplayMode&) const = default;
    };
    /// What the host tells of its window.
    struct Window {
        uint16_t x = 0;
        uint16_t y = 0;
        uint16_t width = 0;
        uint16_t height = 0;
        bool fullScreen = false;
        /// The host's own handle; null when it has no window.
        void* container = nullptr;
    };
    /// Stands between the paragraphs of the start-up log.
    static constexpr const char* kLogSeparator = "--------------------------------------------";

    GFXDevice();
    GFXDevice(const GFXDevice&) = delete;
    GFXDevice& operator=(const GFXDevice&) = delete;
    ~GFXDevice();
    /// Null when there is none.
    static GFXDevice* GetInstance() { return s_instance; }

    /// Adopts the current GL context. False, with the reason in the log, when there is nothing to draw with;
    /// the engine then runs on without pictures.
    bool Init(const Window& window);
    void Shutdown();
    bool IsInitialized() const { return m_initialized; }
    /// In place of a second `Init`.
    void Reset();
    /// After the GL has lost its context: makes everything again that lived in it.
    void HandleGraphicContextLoss();

    Driver GetDriver() const { return m_driver; }
    const GFXCapabilities& GetCapabilities() const { return m_capabilities; }
    /// For tests, which let one driver pass for another, and for what turns out not to work.
    GFXCapabilities& EditCapabilities() { return m_capabilities; }

    // Render targets.

    void SetRenderTarget(GFXRenderTarget* target);
    void SetDefaultRenderTarget() { SetRenderTarget(m_defaultRenderTarget); }
    GFXRenderTarget* GetRenderTarget() const { return m_renderTarget; }
    GFXRenderTarget* GetDefaultRenderTarget() const { return m_defaultRenderTarget; }
    bool GetFullScreenState() const;

    // The frame.

    bool BeginScene(bool clear);
    bool EndScene();
    bool IsInScene() const { return m_inScene; }
    void Clear(bool color, bool depth, bool stencil, GFXColor value);
    void Clear(bool color, bool depth, bool stencil);
    void SetClearColor(GFXColor color) { m_clearColor = color; }
    GFXColor GetClearColor() const { return m_clearColor; }
    /// Shows what was drawn.
    void Swap();
    /// Seconds from the device's construction to the last `Swap`.
    double GetTime() const { return m_timer.GetElapsed(); }
    /// Screen refreshes per frame, at most 4. This back end leaves the pace to the host.
    void SetSwapInterval(int interval) { m_swapInterval = uint8_t(interval < 4 ? interval : 4); }
    /// Degrees: 0, 90, 180 or -90.
    void SetViewportRotation(ScreenRotation rotation) { m_viewportRotation = rotation; }
    ScreenRotation GetViewportRotation() const { return m_viewportRotation; }
    /// How sharp textures stay that are seen at a slant: 1, 2, 4, 8 or 16, and no more than the GPU can.
    void SetAnisotropyLevel(uint32_t level) { m_anisotropyLevel = level; }
    uint32_t GetAnisotropyLevel() const { return std::min(m_anisotropyLevel, m_capabilities.maxAnisotropy); }
    /// Slow devices leave out what `GFXScreenEffects` does, but for levels and saturation.
    void EnableScreenEffects(bool enable) { m_hasScreenEffects = enable; }
    bool HasScreenEffects() const { return m_hasScreenEffects; }

    /// The render target's viewport in pixels of the surface that is drawn into, and from it the aspect
    /// ratio.
    void SetupViewport(float aspectFactor);
    float GetAspectRatio() const { return m_aspectRatio; }

    static const char* DetectPrimaryDisplayAdapter() { return "Unknown"; }
    static bool DetectCurrentDisplayMode(DisplayMode& mode);
    static bool DetectValidDisplayModes(Array<DisplayMode>& modes);

    // Objects of the GL, known by their names; 0 is none. What creates one sets the name to 0 first.

    /// Sizes and offsets are in bytes. A dynamic buffer is refused where client memory is faster.
    bool CreateHardwareBuffer(uint32_t& name, bool indices, size_t size, bool dynamic);
    /// Gives it new storage, so that the GL need not wait for draws that still read the old one.
    void RenewHardwareBuffer(uint32_t name, bool indices, size_t size, bool dynamic);
    bool UpdateHardwareBuffer(uint32_t name, bool indices, size_t offset, size_t size, const void* data);
    void DestroyHardwareBuffer(uint32_t name);

    /// The mip levels lie one after the other in `size` bytes of data, in the texture's own format. Null data
    /// leaves the texels undefined.
    bool CreateHardwareTexture2D(uint32_t& name, ImageUtils::Format format, uint32_t width, uint32_t height,
                                 uint32_t levels, const void* data, size_t size);
    /// Whether the device takes texels of the format as they are.
    bool HasTextureFormat(ImageUtils::Format format) const;
    /// The bytes of one level, 0 for a format that no texture can have.
    static size_t GetTextureLevelSize(ImageUtils::Format format, uint32_t width, uint32_t height);
    /// RGB and RGBA only, without gaps between the rows.
    bool UpdateHardwareTexture2D(uint32_t name, uint32_t level, uint32_t x, uint32_t y, uint32_t width,
                                 uint32_t height, const void* data, ImageUtils::Format format);
    /// Makes all other levels of a texture from its first one.
    void UpdateHardwareMipmaps(uint32_t name);
    void DestroyHardwareTexture2D(uint32_t name);
    /// Binds a texture to unit 0 for work outside the draws. Never bind one past the device: it would not
    /// know.
    void BindTexture2D(uint32_t name);
    /// What the GL knows of a texture besides its texels. Sampling belongs to the texture, whatever stage it
    /// is on.
    struct TextureState {
        bool hasMipmaps = false;
        bool canWrap = false;
        /// Transparent, and so is all that lies beyond it.
        bool hasClearBorder = false;
        GFXDeviceContext::Sampling sampling;
    };
    /// Null for a texture that is not the device's.
    TextureState* FindTextureState(uint32_t name) { return m_textureStates.Get(name); }
    /// The GL doesn't say what is read from a texture that is being drawn into, as by a monitor that sees
    /// itself. The white one stands in for it.
    uint32_t GetReadableTexture(uint32_t name) const {
        return name && name == m_renderToTexture.texture ? m_dummyTexture.GetDeviceTexture() : name;
    }

    /// Depth storage that is drawn into but not sampled.
    bool CreateHardwareRenderBuffer(uint32_t& name, uint32_t width, uint32_t height);
    void DestroyHardwareRenderBuffer(uint32_t name);

    /// Frame buffers over a colour texture and a depth buffer, or over a depth texture alone. The surfaces
    /// must outlive the object, which lasts through all contexts.
    bool CreateRenderToTextureObject(GFXSurface* color, GFXSurface* depth, uint32_t* handle);
    void DestroyRenderToTextureObject(uint32_t* handle);
    bool EnableRenderToTexture(uint32_t handle);
    void DisableRenderToTexture();
    /// The same for off-screen drawing of a whole frame; render-to-texture objects may be used within.
    bool CreateRenderToFramebufferObject(GFXSurface* color, GFXSurface* depth, uint32_t* handle);
    void DestroyRenderToFramebufferObject(uint32_t* handle);
    bool EnableRenderToFramebuffer(uint32_t handle);
    void DisableRenderToFramebuffer();

    /// What the next draws of any kind may change. A scene begins with colours alone.
    void SetColorBufferAccess(bool writes);
    void SetDepthBufferAccess(bool test, bool writes);
    /// Draws the geometry that is set, in the lights and projectors that reach it. True also when there was
    /// nothing to draw.
    bool Draw(const GFXDrawSettings& settings);
    /// Sends the states that changed and draws the sources as they are set.
    void DrawPrimitives();

    // Flat shapes and texts, see `GFX2D.h`.

    /// Everything 2D is drawn between these two. False, with no need for `Draw2DEnd`, when nothing can be
    /// drawn. Turns with the screen unless told otherwise; the factor is that of `SetupViewport`.
    bool Draw2DBegin(bool noScreenRotation = false, float aspectFactor = 1);
    void Draw2DEnd();
    void Draw2DLine(const Vector2& from, const Vector2& to, GFXColor color,
                    GFX2DShape::BlendMode blendMode = GFX2DShape::kBlend);
    void Draw2DRectangle(const GFX2DShape& shape);
    void Draw2DEllipsoid(const GFX2DShape& shape);
    void Draw2DRoundRectangle(const GFX2DShape& shape);
    /// False without a font that can be drawn.
    bool Draw2DText(const GFX2DText& text);
    /// The nearest point between pixels. Boxes with such corners are drawn with sharp edges, borders and
    /// pictures.
    Vector2 AlignToPixels(const Vector2& point) const;
    /// Draws a text that has no font of its own.
    void SetDefaultFont(GFXFont* font) { m_defaultFont = font; }
    GFXFont* GetDefaultFont() const { return m_defaultFont; }

    /// Lays a colour over the whole viewport.
    void BlendColor(GFXColor color, float opacity);
    /// Inverts the stencil value of every other row, or else column.
    bool PrepareStencilForStereoRendering(bool horizontal);

    /// Curves are drawn between these two, each with the model matrix of its object.
    bool DrawCurveBegin();
    void DrawCurveEnd();
    /// The opacity comes on top of that of the curve's colours.
    void DrawCurve(const GFXCurve& curve, bool additive, float opacity);
    /// All at once, in the space of the model. They hide others, and are hidden, only if `testsDepth`.
    bool DrawLines(std::span<const GFXLine> lines, bool testsDepth);
    /// The ground of an editor: lines to all sides of the model's origin, every tenth in the major colour.
    /// With axes, the positive X, Y and Z are red, green and blue.
    bool DrawGrid(float cellSize, uint32_t cellCount, GFXColor minorColor, GFXColor majorColor,
                  bool showAxes);

    /// Draws a surface of water. The two pictures fill the view, the reflected one upside down; the normals
    /// are those of the ripples. What the second indices connect is drawn beyond the view's far end, too.
    void DrawOcean(const GFXOcean& ocean, const GFXSurface& reflection, const GFXSurface& refraction,
                   const GFXSurface& normals, GFXIndexBuffer* horizon);

    /// Trails and particles are drawn between these two, in the world of the view. They are seen through and
    /// hide nothing. Particles stand upright for the viewer, unless the view is upside down.
    bool DrawEffectsBegin(bool isUpsideDown = false);
    void DrawEffectsEnd() { Draw2DEnd(); }
    void DrawTrail(const GFXPolygonTrailInstance& trail, float opacity);
    void DrawParticles(const GFXParticleSystemInstance& emitter, float opacity);

    /// Grass is drawn between these two, in the world of the view, the farthest first. It is seen through
    /// where its texture is, and hides what lies behind the rest.
    bool DrawGrassBegin(GFXDrawSettings::Fog fog);
    void DrawGrassEnd() { Draw2DEnd(); }
    void DrawGrass(const GFXGrass& grass);

    // Vertices and pictures of the device's own.

    /// The square from (0, 0) to (1, 1): 4 vertices as a fan, 5 as a line strip.
    GFXVertexBuffer* Get2DQuadBuffer() const { return m_2DQuadBuffer; }
    /// White; stands in where a draw has no texture.
    const GFXSurface& GetDummyTexture() const { return m_dummyTexture; }
    /// Points on a circle, in random order: cosine and sine in red and green, and again in blue and alpha.
    /// Made on first use; null when it could not be made.
    const GFXSurface* GetNoiseTexture();
    /// As new; stands in where a draw has no material.
    const GFXMaterial* GetDummyMaterial() const { return m_dummyMaterial; }
    /// What is drawn over a surface for each projector that reaches it. The projector's own map is the base
    /// map of the material, one of the attenuations its effect map.
    static constexpr uint16_t kAttenuationSize = 32;
    struct ProjectorPass {
        Ref<GFXMaterial> material;
        /// From the nearest distance, row 0, to the farthest. Their ends are transparent, so that nothing is
        /// seen before and behind. The second one is grey, for pictures that multiply and double.
        Ref<GFXTexture> attenuations[2];
    };
    /// Made on first use; null when it could not be made.
    ProjectorPass* GetProjectorPass();

    GFXProgramLibrary& GetPrograms() { return m_programs; }
    /// Writes the text of every program that compiles below the work path.
    void EnableShadersDumping(bool enable) { m_programs.EnableShadersDumping(enable); }

private:
    bool IsDrawingOffScreen() const { return m_renderToTexture.current || m_renderToFramebuffer.current; }

    struct FBOData {
        GFXSurface* color;
        GFXSurface* depth;
        uint32_t name;  ///< 0 while there is no context, or where it refuses
    };
    struct FrameBuffers {
        /// By their owners' handles.
        IntegerHashTable<FBOData> objects;
        uint32_t lastHandle = 0;
        /// The one that is drawn into, its colour texture, its size, and what was bound before it.
        uint32_t current = 0;
        uint32_t texture = 0;
        uint32_t width = 0;
        uint32_t height = 0;
        uint32_t previous = 0;
    };

    void ProbeCapabilities();
    bool CreateFrameBuffer(FrameBuffers& kind, GFXSurface* color, GFXSurface* depth, uint32_t* handle);
    void DestroyFrameBuffer(FrameBuffers& kind, uint32_t* handle);
    bool EnableFrameBuffer(FrameBuffers& kind, uint32_t handle);
    void DisableFrameBuffer(FrameBuffers& kind);
    void FreeFrameBuffers();
    void RestoreFrameBuffers();

    bool Create2DQuadBuffer();
    bool CreateDummyTexture();
    static Ref<GFXMaterial> CreateMaterial();
    void ReleaseOwnResources();

    static GFXDevice* s_instance;

    Driver m_driver = kNoDriver;
    bool m_initialized = false;
    bool m_inScene = false;
    GFXCapabilities m_capabilities;

    Ref<GFXRenderTarget> m_defaultRenderTarget;
    Ref<GFXRenderTarget> m_renderTarget;
    GFXColor m_clearColor;
    uint8_t m_swapInterval = 0;
    ScreenRotation m_viewportRotation;
    uint32_t m_anisotropyLevel = 1;
    bool m_hasScreenEffects = true;
    float m_aspectRatio = 1;
    Timer m_timer;

    IntegerHashTable<TextureState> m_textureStates;
    FrameBuffers m_renderToTexture;
    FrameBuffers m_renderToFramebuffer;

    void Draw2DBox(const GFX2DShape& shape, const Vector2& radius);
    /// Lets quads be drawn in the world of the view, by a pair of special programs.
    bool OpenCanvasInWorld(bool writesDepth, uint32_t vertexProgramID, uint32_t fragmentProgramID);
    /// As in the format `GFXVertexBuffer::kPC`.
    struct LineVertex {
        Vector3 position;
        uint32_t color;
    };
    /// Room for vertices that are drawn as soon as they are written.
    LineVertex* BeginLines(uint32_t vertexCount);
    void EndLines(GFXDeviceContext& context);
    bool SetEffectLook(const GFXTextureMap& map, bool isAdditive, GFXDeviceContext::Wrap wrapV);

    GFX2DCanvas m_canvas;
    bool m_turnsParticles = false;
    /// Of the text that is being drawn.
    Array<uint16_t> m_textGlyphs;
    Array<GFXFont::TextLine> m_textLines;
    Ref<GFXFont> m_defaultFont;

    /// Of curves and grids.
    GFXVertexRing m_lineVertices;
    Ref<GFXVertexBuffer> m_2DQuadBuffer;
    GFXSurface m_dummyTexture;
    GFXSurface m_noiseTexture;
    Ref<GFXMaterial> m_dummyMaterial;
    ProjectorPass m_projectorPass;

    GFXProgramLibrary m_programs{m_capabilities};
};

}  // namespace Corvane::EngineCore
