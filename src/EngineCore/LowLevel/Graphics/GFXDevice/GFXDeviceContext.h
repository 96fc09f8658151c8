#pragma once

#include <algorithm>
#include <bit>
#include <cstdint>

#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLight.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXPrograms.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

class GFXDevice;

/// What one render target's next draw needs, and what the GL was told last: only differences are sent. Set-up
/// code writes here, never to the GL. Exactly one context is current.
class GFXDeviceContext : public Allocated<Memory::kGeneral> {
public:
    enum RenderState : uint8_t {
        kBlending = 0,
        kSourceBlend = 1,
        kDestinationBlend = 2,
        kAlphaTest = 3,  ///< done by the fragment program, as is fog
        kAlphaFunction = 4,
        kAlphaReference = 5,  ///< a float
        kVertexColor = 6,
        kColorWrites = 7,
        kCulling = 8,
        kDepthTest = 9,
        kDepthWrites = 10,
        kFog = 11,
        kPolygonOffsetFill = 16,
        kStencilTest = 17,
        kStencilWriteMask = 18,
        kStencilFunction = 19,
        kStencilReference = 20,
        kStencilMask = 21,
        kStencilFail = 22,
        kStencilPass = 23,
        kStencilDepthFail = 24,
        kCulledFace = 26,
        kFillMode = 27,
        kDepthFunction = 28,
        kPolygonOffset = 29,  ///< a float
        kRenderStateCount = 32,
    };
    enum BlendFactor : uint8_t {
        kZero = 0,
        kOne = 1,
        kSourceColor = 2,
        kDestinationColor = 3,
        kSourceAlpha = 4,
        kOneMinusSourceAlpha = 5,
        kOneMinusSourceColor = 6,
    };
    enum Compare : uint8_t {
        kLess = 10,
        kLessOrEqual = 11,
        kGreater = 12,
        kGreaterOrEqual = 13,
        kNever = 14,
        kAlways = 15,
        kEqual = 16,
        kNotEqual = 17,
    };
    enum StencilOperation : uint8_t {
        kStencilKeep = 18,
        kStencilZero = 19,
        kStencilReplace = 20,
        kStencilIncrement = 21,
        kStencilDecrement = 22,
        kStencilInvert = 23,
    };
    enum Face : uint8_t { kFrontFace = 24, kBackFace = 25 };
    enum Fill : uint8_t { kSolid = 8, kWireframe = 9 };
    enum Wrap : uint8_t { kRepeat = 19, kMirroredRepeat = 20, kClampToEdge = 21, kClamp = 22 };
    /// Whether texels are blended inside a level follows the magnification filter.
    enum MinFilter : uint8_t {
        kMinNearest = 23,
        kMinNearestNearestMipmap = 24,
        kMinNearestLinearMipmap = 25,
        kMinLinear = 26,
        kMinLinearNearestMipmap = 27,
        kMinLinearLinearMipmap = 28,
    };
    enum MagFilter : uint8_t { kMagNearest = 29, kMagLinear = 30 };

    static constexpr uint32_t kStageCount = 8;
    static constexpr uint32_t kLightCount = 6;

    /// Uniforms of the vertex programs. Of a numbered group the first is named: texture stage k's row r of
    /// `kVPTexGen` and `kVPTexMod` is 4 * r + k further, a light's uniform its number.
    ///
    /// The rows of the three matrices are elements of one array, which a single call sends: it changes with
    /// every object. Those that few programs need come last.
    enum VertexSemantic : uint8_t {
        kVPUnknown = 0,
        kVPModelViewProjRow0 = 1,
        kVPModelViewITRow0 = 5,
        kVPModelViewRow0 = 8,
        kVPModelMatrixRow1 = 12,
        kVPTexGen = 13,
        kVPTexMod = 29,
        kVPHeightFogParams = 37,
        kVPEmissive = 38,
        kVPShininess = 39,
        kVPSpecular = 40,
        kVPLight0Dir = 41,
        kVPLight0Half = 47,
        kVPLight0Color = 53,
        kVPLight0Pos = 59,
        kVPCustom0 = 65,
        kVertexSemanticCount = LinkedProgram::kVertexConstants,
    };
    enum FragmentSemantic : uint8_t {
        kFPUnknown = 0,
        kFPEffectParams = 1,
        kFPFogParams = 2,
        kFPAlphaParams = 3,
        kFPSpecular = 4,
        kFPFresnel = 5,
        kFPLight0Dir = 6,
        kFPLight0Half = 12,
        kFPLight0Color = 18,
        kFPLight0Pos = 24,
        kFPCustom0 = 30,
        kFragmentSemanticCount = LinkedProgram::kFragmentConstants,
    };
    static const char* const aVertexProgramConstantNameFromSemantic[kVertexSemanticCount];
    static const char* const aFragmentProgramConstantNameFromSemantic[kFragmentSemanticCount];
    static const char* const aFragmentProgramSamplerNameFromSemantic[kStageCount];
    /// 0, which stands for no uniform, when there is no such name.
    static uint32_t GetVertexProgramConstantSemanticFromName(const char* name);
    static uint32_t GetFragmentProgramConstantSemanticFromName(const char* name);
    static uint32_t GetFragmentProgramSamplerSemanticFromName(const char* name);

    enum StreamType : uint8_t {
        kPositionStream,
        kNormalStream,
        kColorStream,
        kTexCoord0Stream,
        kTexCoord1Stream,
        kLightMapStream,
        kWeightStream,
        kJointStream,
        kTangentStream,
        kStreamCount,
    };
    /// Where one vertex input comes from: a buffer of the device, else memory, else nowhere.
    struct Stream {
        const uint8_t* pointer = nullptr;
        uint32_t buffer = 0;
        uint32_t stride = 0;
        size_t offset = 0;

        bool operator==(const Stream&) const = default;
    };
    /// How a texture is read.
    struct Sampling {
        uint8_t wrapU = kRepeat;
        uint8_t wrapV = kRepeat;
        uint8_t minFilter = kMinNearest;
        uint8_t magFilter = kMagNearest;
        uint32_t anisotropy = 1;

        bool operator==(const Sampling&) const = default;
    };
    struct Stage : Sampling {
        uint32_t texture = 0;
        /// Makes the texture coordinates out of a position.
        Matrix44 generationMatrix;
        /// Transforms the texture coordinates.
        Matrix44 textureMatrix;
    };
    struct MaterialColors {
        GFXColor emissive;
        GFXColor diffuse{0x000000FFu};
        GFXColor specular;
        float specularPower = 64;
    };
    struct Viewport {
        int32_t x = 0;
        int32_t y = 0;
        int32_t width = 0;
        int32_t height = 0;

        bool operator==(const Viewport&) const = default;
    };

    GFXDeviceContext(GFXDevice& device, uint16_t width, uint16_t height);
    GFXDeviceContext(const GFXDeviceContext&) = delete;
    GFXDeviceContext& operator=(const GFXDeviceContext&) = delete;
    ~GFXDeviceContext();

    static GFXDeviceContext* GetCurrent() { return s_current; }
    /// Null makes none current.
    static void SetCurrent(GFXDeviceContext* context);

    /// Everything to its initial value, but a stencil test that is on. `ApplyChanges` then sends every state.
    void Reset();
    void ApplyChanges();

    /// False when the context is in a scene already, or in none.
    bool BeginScene();
    bool EndScene();
    /// All of the surface, or a part of it.
    void Clear(bool color, bool depth, bool stencil, GFXColor value, const Viewport* part = nullptr);
    /// Whatever follows changes only this part. Null ends that.
    void Clip(const Viewport* part);
    /// Shows what was drawn. Without anything new it waits as long, and the last picture stays.
    void Swap();
    void Flush();

    uint32_t GetRenderState(RenderState state) const { return m_states[state]; }
    void SetRenderState(RenderState state, uint32_t value) {
        if (m_states[state] == value) return;
        m_states[state] = value;
        m_dirtyStates |= 1u << state;
    }
    /// For the states that are floats.
    void SetRenderStateFloat(RenderState state, float value) {
        SetRenderState(state, std::bit_cast<uint32_t>(value));
    }
    bool IsDirty(RenderState state) const { return m_dirtyStates >> state & 1; }

    /// One register of four floats, sent with the next draw to the uniform that the semantic names.
    void SetVertexProgramConstant(uint32_t index, uint8_t semantic, float x, float y, float z, float w) {
        m_vertexConstants.Set(index, semantic, x, y, z, w);
    }
    void SetFragmentProgramConstant(uint32_t index, uint8_t semantic, float x, float y, float z, float w) {
        m_fragmentConstants.Set(index, semantic, x, y, z, w);
    }

    /// Draw with the linked program; without one nothing is drawn. `mode` and `type` are the GL's.
    void DrawPrimitive(uint32_t mode, uint32_t first, uint32_t count);
    void DrawIndexedPrimitivePointer(uint32_t mode, uint32_t count, uint32_t type, const void* indices);
    void DrawIndexedPrimitiveBuffer(uint32_t mode, uint32_t largestIndex, uint32_t count, uint32_t type,
                                    uint32_t buffer);

    // Something was deleted, or bound past this context: what the GL has bound is no longer known.

    void ForgetBoundTextures();
    void ForgetBoundBuffers() { m_vertexBuffer = m_indexBuffer = kUnknown; }
    /// For a deleted buffer, whose name may come back.
    void ForgetStreams();

    uint16_t width;
    uint16_t height;

    /// Shader objects of the program pair; 0 for none.
    uint32_t vertexProgram = 0;
    uint32_t fragmentProgram = 0;
    const LinkedProgram* linkedProgram = nullptr;

    void SetStream(StreamType type, const GFXVertexBuffer* buffer, GFXVertexBuffer::Component component);
    void RemoveStreams() { std::fill_n(streams, kStreamCount, Stream()); }
    Stream streams[kStreamCount];
    Stage stages[kStageCount];
    MaterialColors material;
    /// Of this pass, the directional ones first.
    const GFXLight* lights[kLightCount];
    uint32_t lightCount = 0;
    Matrix44 projectionMatrix;
    Matrix44 viewMatrix;
    Matrix44 modelMatrix;
    Viewport viewport;

private:
    template <uint32_t Count>
    struct ConstantBank {
        float values[Count][4] = {};
        uint8_t semantics[Count] = {};
        bool dirty[Count] = {};
        /// Registers outside [first, end) are clean.
        uint32_t first = Count;
        uint32_t end = 0;

        void Set(uint32_t index, uint8_t semantic, float x, float y, float z, float w) {
            if (index >= Count) return;
            float* value = values[index];
            value[0] = x, value[1] = y, value[2] = z, value[3] = w;
            semantics[index] = semantic;
            dirty[index] = true;
            first = std::min(first, index);
            end = std::max(end, index + 1);
        }
        void Clean() {
            for (uint32_t i = first; i < end; ++i) dirty[i] = false;
            first = Count;
            end = 0;
        }
    };

    /// Whether any of the states has changed; they count as sent from now on.
    template <typename... States>
    bool Take(States... states) {
        const uint32_t mask = ((1u << states) | ...);
        const bool changed = m_dirtyStates & mask;
        m_dirtyStates &= ~mask;
        return changed;
    }
    void ApplyStates();
    void ApplyStencil();
    void ApplyProgram();
    void ApplyStage(uint32_t index);
    void SelectUnit(uint32_t index);
    bool BeginDraw();
    void BindVertexBuffer(uint32_t buffer);
    void BindIndexBuffer(uint32_t buffer);
    void SetupStreams();
    /// Switches the vertex inputs on that the mask names, and all others off.
    void EnableStreams(uint32_t mask);
    void SetupMatrices();
    void SetupTexCoords();
    void SetupMaterial();
    void SetupLights();
    void SetupConstants();

    /// A light as the camera has it, which is the same for many draws.
    struct EyeLight {
        GFXLight light;
        /// The way to a directional light, or the place of a point light.
        Vector3 vector;
        /// Half way between it and the viewer.
        Vector3 half;
    };

    static GFXDeviceContext* s_current;

    GFXDevice& m_device;
    bool m_inScene = false;
    bool m_hasNewPicture = false;
    uint32_t m_dirtyStates = 0;
    uint32_t m_states[kRenderStateCount];
    ConstantBank<256> m_vertexConstants;
    ConstantBank<64> m_fragmentConstants;
    EyeLight m_eyeLights[kLightCount];
    Matrix44 m_eyeLightsView;

    /// What the GL was told last.
    Viewport m_sentViewport;
    uint32_t m_sentProgram = 0;
    static constexpr uint32_t kUnknown = 0xFFFFFFFF;
    struct SentStage : Sampling {
        uint32_t texture = kUnknown;
    };
    SentStage m_sentStages[kStageCount];
    uint32_t m_activeUnit = kUnknown;
    uint32_t m_enabledStreams = 0;
    Stream m_sentStreams[kStreamCount];
    uint32_t m_vertexBuffer = kUnknown;
    uint32_t m_indexBuffer = kUnknown;
    bool m_viewportKnown = false;
    bool m_programKnown = false;
};

}  // namespace Corvane::EngineCore
