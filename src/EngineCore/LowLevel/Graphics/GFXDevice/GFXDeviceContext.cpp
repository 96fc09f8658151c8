#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace Corvane::EngineCore {

namespace {

constexpr uint32_t kAllBits = 0xFFFFFFFF;

struct InitialState {
    GFXDeviceContext::RenderState state;
    uint32_t value;
};

/// All others begin at 0.
constexpr InitialState kInitialStates[] = {
    {GFXDeviceContext::kSourceBlend, GFXDeviceContext::kSourceAlpha},
    {GFXDeviceContext::kDestinationBlend, GFXDeviceContext::kOneMinusSourceAlpha},
    {GFXDeviceContext::kAlphaFunction, GFXDeviceContext::kGreater},
    {GFXDeviceContext::kColorWrites, 1},
    {GFXDeviceContext::kStencilWriteMask, kAllBits},
    {GFXDeviceContext::kStencilFunction, GFXDeviceContext::kAlways},
    {GFXDeviceContext::kStencilMask, kAllBits},
    {GFXDeviceContext::kStencilFail, GFXDeviceContext::kStencilKeep},
    {GFXDeviceContext::kStencilPass, GFXDeviceContext::kStencilKeep},
    {GFXDeviceContext::kStencilDepthFail, GFXDeviceContext::kStencilKeep},
    {GFXDeviceContext::kCulledFace, GFXDeviceContext::kBackFace},
    {GFXDeviceContext::kFillMode, GFXDeviceContext::kSolid},
    {GFXDeviceContext::kDepthFunction, GFXDeviceContext::kLessOrEqual},
};

template <uint32_t Count>
uint32_t FindName(const char* const (&names)[Count], const char* name) {
    for (uint32_t i = 0; i < Count; ++i) {
        if (std::strcmp(names[i], name) == 0) return i;
    }
    return 0;
}

}  // namespace

GFXDeviceContext* GFXDeviceContext::s_current = nullptr;

const char* const GFXDeviceContext::aVertexProgramConstantNameFromSemantic[kVertexSemanticCount] = {
    "uVPUnknown",     "uVPMatrices[0]",  "uVPMatrices[1]",     "uVPMatrices[2]", "uVPMatrices[3]",
    "uVPMatrices[4]", "uVPMatrices[5]",  "uVPMatrices[6]",     "uVPMatrices[7]", "uVPMatrices[8]",
    "uVPMatrices[9]", "uVPMatrices[10]", "uVPModelMatrixRow1", "uVPTexGen0Row0", "uVPTexGen1Row0",
    "uVPTexGen2Row0", "uVPTexGen3Row0",  "uVPTexGen0Row1",     "uVPTexGen1Row1", "uVPTexGen2Row1",
    "uVPTexGen3Row1", "uVPTexGen0Row2",  "uVPTexGen1Row2",     "uVPTexGen2Row2", "uVPTexGen3Row2",
    "uVPTexGen0Row3", "uVPTexGen1Row3",  "uVPTexGen2Row3",     "uVPTexGen3Row3", "uVPTexMod0Row0",
    "uVPTexMod1Row0", "uVPTexMod2Row0",  "uVPTexMod3Row0",     "uVPTexMod0Row1", "uVPTexMod1Row1",
    "uVPTexMod2Row1", "uVPTexMod3Row1",  "uVPHeightFogParams", "uVPEmissive",    "uVPShininess",
    "uVPSpecular",    "uVPLight0Dir",    "uVPLight1Dir",       "uVPLight2Dir",   "uVPLight3Dir",
    "uVPLight4Dir",   "uVPLight5Dir",    "uVPLight0Half",      "uVPLight1Half",  "uVPLight2Half",
    "uVPLight3Half",  "uVPLight4Half",   "uVPLight5Half",      "uVPLight0Color", "uVPLight1Color",
    "uVPLight2Color", "uVPLight3Color",  "uVPLight4Color",     "uVPLight5Color", "uVPLight0Pos",
    "uVPLight1Pos",   "uVPLight2Pos",    "uVPLight3Pos",       "uVPLight4Pos",   "uVPLight5Pos",
    "uVPCustom0",     "uVPCustom1",      "uVPCustom2",         "uVPCustom3",     "uVPCustom4",
    "uVPCustom5",     "uVPCustom6",      "uVPCustom7",
};

const char* const GFXDeviceContext::aFragmentProgramConstantNameFromSemantic[kFragmentSemanticCount] = {
    "uFPUnknown",     "uFPEffectParams", "uFPFogParams",   "uFPAlphaParams", "uFPSpecular",
    "uFPFresnel",     "uFPLight0Dir",    "uFPLight1Dir",   "uFPLight2Dir",   "uFPLight3Dir",
    "uFPLight4Dir",   "uFPLight5Dir",    "uFPLight0Half",  "uFPLight1Half",  "uFPLight2Half",
    "uFPLight3Half",  "uFPLight4Half",   "uFPLight5Half",  "uFPLight0Color", "uFPLight1Color",
    "uFPLight2Color", "uFPLight3Color",  "uFPLight4Color", "uFPLight5Color", "uFPLight0Pos",
    "uFPLight1Pos",   "uFPLight2Pos",    "uFPLight3Pos",   "uFPLight4Pos",   "uFPLight5Pos",
    "uFPCustom0",     "uFPCustom1",      "uFPCustom2",     "uFPCustom3",     "uFPCustom4",
    "uFPCustom5",     "uFPCustom6",      "uFPCustom7",     "uFPCustom8",     "uFPCustom9",
};

const char* const GFXDeviceContext::aFragmentProgramSamplerNameFromSemantic[kStageCount] = {
    "uFPTexture0", "uFPTexture1", "uFPTexture2", "uFPTexture3",
    "uFPTexture4", "uFPTexture5", "uFPTexture6", "uFPTexture7",
};

uint32_t GFXDeviceContext::GetVertexProgramConstantSemanticFromName(const char* name) {
    return FindName(aVertexProgramConstantNameFromSemantic, name);
}

uint32_t GFXDeviceContext::GetFragmentProgramConstantSemanticFromName(const char* name) {
    return FindName(aFragmentProgramConstantNameFromSemantic, name);
}

uint32_t GFXDeviceContext::GetFragmentProgramSamplerSemanticFromName(const char* name) {
    return FindName(aFragmentProgramSamplerNameFromSemantic, name);
}

GFXDeviceContext::GFXDeviceContext(GFXDevice& device, uint16_t width, uint16_t height)
    : width(width), height(height), m_device(device), m_states() {
    Reset();
}

GFXDeviceContext::~GFXDeviceContext() {
    if (s_current == this) s_current = nullptr;
}

void GFXDeviceContext::SetCurrent(GFXDeviceContext* context) {
    if (context == s_current) return;
    if (s_current) {
        s_current->Reset();
        s_current->ApplyChanges();
        s_current->Flush();
    }
    s_current = context;
    if (!context) return;
    context->Reset();
    context->ApplyChanges();
}

void GFXDeviceContext::Reset() {
    projectionMatrix.SetIdentity();
    viewMatrix.SetIdentity();
    modelMatrix.SetIdentity();
    lightCount = 0;

    vertexProgram = fragmentProgram = 0;
    linkedProgram = nullptr;
    m_vertexConstants.Clean();
    m_fragmentConstants.Clean();
    RemoveStreams();
    // Their memory may go; nobody else's draw shall read it.
    EnableStreams(0);
    ForgetStreams();

    // A stencil test keeps the pictures of two eyes apart, whatever each is put together from.
    uint32_t stencil[kStencilDepthFail - kStencilTest + 1];
    std::copy_n(&m_states[kStencilTest], std::size(stencil), stencil);
    std::fill_n(m_states, kRenderStateCount, 0);
    for (const InitialState& initial : kInitialStates) m_states[initial.state] = initial.value;
    if (stencil[0]) std::copy_n(stencil, std::size(stencil), &m_states[kStencilTest]);
    material = MaterialColors();
    for (Stage& stage : stages) {
        // The matrices count only where a program asks for them, and then they are written before.
        stage.texture = 0;
        static_cast<Sampling&>(stage) = Sampling();
    }

    m_dirtyStates = kAllBits;
    m_viewportKnown = m_programKnown = false;
    ForgetBoundTextures();
}

void GFXDeviceContext::ForgetBoundTextures() {
    std::fill_n(m_sentStages, kStageCount, SentStage());
    m_activeUnit = kUnknown;
}

void GFXDeviceContext::ForgetStreams() {
    std::fill_n(m_sentStreams, kStreamCount, Stream());
    ForgetBoundBuffers();
}

void GFXDeviceContext::SetStream(StreamType type, const GFXVertexBuffer* buffer,
                                 GFXVertexBuffer::Component component) {
    if (!buffer || !buffer->Has(component)) return;
    streams[type] = {buffer->GetData(), buffer->GetDeviceBuffer(), buffer->GetStride(),
                     size_t(buffer->GetOffset(component))};
}

bool GFXDeviceContext::EndScene() {
    if (!m_inScene) return false;
    m_inScene = false;
    return true;
}

}  // namespace Corvane::EngineCore
