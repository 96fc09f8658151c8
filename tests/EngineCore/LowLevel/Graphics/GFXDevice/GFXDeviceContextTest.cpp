#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDeviceContext.h"

#include "tests/EngineCore/LowLevel/Graphics/GFXDevice/TestProgram.h"
#include "tests/Support/DeviceTest.h"
#include "tests/Support/GLCalls.h"

namespace Corvane::EngineCore {
namespace {

using Context = GFXDeviceContext;

class GFXDeviceContextTest : public Testing::DeviceTest {
protected:
    static int CountCallsOfApplyChanges() {
        const int before = Testing::GetGLCallCount();
        GetContext().ApplyChanges();
        return Testing::GetGLCallCount() - before;
    }
    static GLint GetInteger(GLenum name) {
        GLint value = -1;
        glGetIntegerv(name, &value);
        return value;
    }
    uint32_t CreateTexture(uint32_t width, uint32_t height, uint32_t levels = 1) {
        const std::vector<uint8_t> texels(size_t(width) * height * 8, 255);
        uint32_t name;
        EXPECT_TRUE(device->CreateHardwareTexture2D(name, ImageUtils::kRGBA, width, height, levels,
                                                    texels.data(), texels.size()));
        return name;
    }
};

TEST_F(GFXDeviceContextTest, OnlyChangesReachTheGL) {
    const TestProgram program;
    Context& context = GetContext();
    context.linkedProgram = &program;
    context.stages[0].texture = CreateTexture(8, 8);
    context.stages[1].texture = CreateTexture(8, 8);
    context.ApplyChanges();
    EXPECT_EQ(CountCallsOfApplyChanges(), 0);

    context.SetRenderState(Context::kBlending, 0);
    context.SetRenderState(Context::kCulledFace, Context::kBackFace);
    context.stages[0].wrapU = Context::kRepeat;
    EXPECT_EQ(CountCallsOfApplyChanges(), 0) << "they had these values";

    context.SetRenderState(Context::kBlending, 1);
    EXPECT_EQ(CountCallsOfApplyChanges(), 1);
    EXPECT_TRUE(glIsEnabled(GL_BLEND));
    context.SetRenderState(Context::kSourceBlend, Context::kOne);
    context.SetRenderState(Context::kDestinationBlend, Context::kOne);
    EXPECT_EQ(CountCallsOfApplyChanges(), 1);
    EXPECT_EQ(GetInteger(GL_BLEND_SRC_RGB), GL_ONE);

    context.Reset();
    EXPECT_GT(CountCallsOfApplyChanges(), 10);
    EXPECT_FALSE(glIsEnabled(GL_BLEND));
    EXPECT_EQ(GetInteger(GL_BLEND_SRC_RGB), GL_SRC_ALPHA);
}

TEST_F(GFXDeviceContextTest, TexturesBoundOrDeletedOutsideTheDrawsComeBack) {
    const TestProgram program;
    Context& context = GetContext();
    context.linkedProgram = &program;
    const uint32_t texture = CreateTexture(8, 8);
    context.stages[0].texture = context.stages[1].texture = texture;
    context.ApplyChanges();
    const uint32_t other = CreateTexture(4, 4);
    EXPECT_EQ(GetInteger(GL_TEXTURE_BINDING_2D), GLint(other));
    context.ApplyChanges();
    EXPECT_EQ(GetInteger(GL_TEXTURE_BINDING_2D), GLint(texture));

    // The GL gives the name of a deleted texture to the next one.
    device->DestroyHardwareTexture2D(texture);
    const uint32_t next = CreateTexture(8, 8);
    context.stages[0].texture = context.stages[1].texture = next;
    context.ApplyChanges();
    glActiveTexture(GL_TEXTURE1);
    EXPECT_EQ(GetInteger(GL_TEXTURE_BINDING_2D), GLint(next));
    glActiveTexture(GL_TEXTURE0);
}

TEST_F(GFXDeviceContextTest, SamplesTexturesAsTheStagesTell) {
    struct Row {
        uint32_t width, levels;
        bool canWrap;
        Context::Wrap wrap;
        Context::MinFilter minFilter;
        Context::MagFilter magFilter;
        GLint glWrap, glMinFilter, glMagFilter;
    };
    const Row rows[] = {
        {8, 1, true, Context::kRepeat, Context::kMinNearest, Context::kMagNearest, GL_REPEAT, GL_NEAREST,
         GL_NEAREST},
        {8, 2, true, Context::kMirroredRepeat, Context::kMinLinearLinearMipmap, Context::kMagLinear,
         GL_MIRRORED_REPEAT, GL_LINEAR_MIPMAP_LINEAR, GL_LINEAR},
        {8, 2, true, Context::kClamp, Context::kMinNearestNearestMipmap, Context::kMagLinear,
         GL_CLAMP_TO_EDGE, GL_LINEAR_MIPMAP_NEAREST, GL_LINEAR},
        // These would be black on a real GPU if the GL got what the stage asks for.
        {8, 1, true, Context::kRepeat, Context::kMinLinearLinearMipmap, Context::kMagLinear, GL_REPEAT,
         GL_LINEAR, GL_LINEAR},
        {7, 1, false, Context::kRepeat, Context::kMinLinear, Context::kMagLinear, GL_CLAMP_TO_EDGE, GL_LINEAR,
         GL_LINEAR},
    };
    const TestProgram program;
    for (const Row& row : rows) {
        device->EditCapabilities().nonPowerOfTwoWrapping = row.canWrap;
        Context& context = GetContext();
        context.linkedProgram = &program;
        Context::Stage& stage = context.stages[0];
        stage.texture = CreateTexture(row.width, 8, row.levels);
        stage.wrapU = row.wrap;
        stage.minFilter = row.minFilter;
        stage.magFilter = row.magFilter;
        context.ApplyChanges();
        GLint wrap, minFilter, magFilter;
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_WRAP_S, &wrap);
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_MIN_FILTER, &minFilter);
        glGetTexParameteriv(GL_TEXTURE_2D, GL_TEXTURE_MAG_FILTER, &magFilter);
        EXPECT_EQ(wrap, row.glWrap);
        EXPECT_EQ(minFilter, row.glMinFilter);
        EXPECT_EQ(magFilter, row.glMagFilter);
    }
}

TEST_F(GFXDeviceContextTest, PolygonOffsetFitsTheGPU) {
    struct Row {
        GFXCapabilities::Vendor vendor;
        float factor, units;
    };
    for (const Row& row : {Row{GFXCapabilities::kNVIDIA, 2, 2},
                           {GFXCapabilities::kATI, 2, 0},
                           {GFXCapabilities::kImagination, 0, 0}}) {
        device->EditCapabilities().vendor = row.vendor;
        GetContext().Reset();
        GetContext().SetRenderStateFloat(Context::kPolygonOffset, 2);
        GetContext().ApplyChanges();
        GLfloat factor, units;
        glGetFloatv(GL_POLYGON_OFFSET_FACTOR, &factor);
        glGetFloatv(GL_POLYGON_OFFSET_UNITS, &units);
        EXPECT_EQ(factor, row.factor);
        EXPECT_EQ(units, row.units);
    }
}

TEST_F(GFXDeviceContextTest, ClearingLeavesTheStatesAsTheyWere) {
    Context& context = GetContext();
    context.SetRenderState(Context::kDepthWrites, 1);
    context.ApplyChanges();
    context.Clear(true, false, false, GFXColor(0xFF8000FF));
    EXPECT_TRUE(IsColor(ReadPixels(), 0xFF8000FF));
    EXPECT_EQ(GetInteger(GL_DEPTH_WRITEMASK), 0);
    context.ApplyChanges();
    EXPECT_EQ(GetInteger(GL_DEPTH_WRITEMASK), 1);
}

TEST_F(GFXDeviceContextTest, WithoutStencilNothingIsSentForIt) {
    device->EditCapabilities().stencil = false;
    glStencilMask(0x55);
    GetContext().Reset();
    GetContext().ApplyChanges();
    EXPECT_EQ(GetInteger(GL_STENCIL_WRITEMASK), 0x55);
    EXPECT_TRUE(GetContext().IsDirty(Context::kStencilWriteMask));
}

TEST_F(GFXDeviceContextTest, NamesAndSemanticsBelongTogether) {
    struct Row {
        const char* name;
        uint32_t semantic;
    };
    const Row vertex[] = {{"uVPMatrices[4]", Context::kVPModelViewITRow0},
                          {"uVPTexGen2Row3", Context::kVPTexGen + 3 * 4 + 2},
                          {"uVPTexMod1Row1", Context::kVPTexMod + 1 * 4 + 1},
                          {"uVPSpecular", Context::kVPSpecular},
                          {"uVPLight3Pos", Context::kVPLight0Pos + 3},
                          {"uVPCustom7", Context::kVertexSemanticCount - 1},
                          {"uVPNothing", 0}};
    for (const Row& row : vertex)
        EXPECT_EQ(Context::GetVertexProgramConstantSemanticFromName(row.name), row.semantic);
    const Row fragment[] = {{"uFPFresnel", Context::kFPFresnel},
                            {"uFPLight5Half", Context::kFPLight0Half + 5},
                            {"uFPCustom9", Context::kFragmentSemanticCount - 1}};
    for (const Row& row : fragment) {
        EXPECT_EQ(Context::GetFragmentProgramConstantSemanticFromName(row.name), row.semantic);
    }
    EXPECT_EQ(Context::GetFragmentProgramSamplerSemanticFromName("uFPTexture6"), 6u);
}

class UniformTest : public GFXDeviceContextTest {
protected:
    /// What a program gets for a uniform, each of its four numbers from 0 to 1.
    static Testing::Picture Show(const std::string& uniform) {
        const bool isVertex = uniform[1] == 'V';
        const bool isElement = uniform.back() == ']';
        const std::string declaration = "uniform vec4 " + (isElement ? "uVPMatrices[11]" : uniform) + ";";
        // The window has no alpha, so the fourth number is shown in the right half.
        const TestProgram program(
            (isVertex ? declaration : "") + "attribute vec4 aPosition; varying vec4 value; void main() {" +
                "gl_Position = aPosition; value = " + (isVertex ? uniform : "vec4(0)") + "; }",
            (isVertex ? "" : declaration) + "varying vec4 value; void main() { vec4 v = " +
                (isVertex ? "value" : uniform) + "; gl_FragColor = gl_FragCoord.x < 100.0 ? v : v.aaaa; }");
        const Vector3 corners[] = {{-1, -1, 0}, {3, -1, 0}, {-1, 3, 0}};
        Context& context = GetContext();
        context.linkedProgram = &program;
        context.streams[Context::kPositionStream] = {reinterpret_cast<const uint8_t*>(corners), 0, 12, 0};
        context.ApplyChanges();
        context.DrawPrimitive(GL_TRIANGLES, 0, 3);
        context.linkedProgram = nullptr;
        const uint32_t rgb = ReadPixels(0, 0, 1, 1).At(0, 0);
        const uint32_t alpha = ReadPixels(200, 0, 1, 1).At(0, 0);
        return {1, 1, {(rgb & 0xFFFFFF00) | alpha >> 24}};
    }
};

TEST_F(UniformTest, ProgramsGetMatricesColoursAndConstants) {
    Context& context = GetContext();
    context.projectionMatrix.CreateTransfo({0.2f, 0, 0}, Quaternion(), Vector3(0.4f, 1, 1));
    context.viewMatrix.CreateTransfo({0.5f, 0, 0}, Quaternion(), Vector3(1, 1, 1));
    context.modelMatrix.CreateTransfo({0, 0, 0}, Quaternion(), Vector3(2, 1, 1));
    context.material.emissive = GFXColor(0x336699FF);
    context.stages[1].generationMatrix.CreateTransfo({0, 0, 0.6f}, Quaternion(), Vector3(1, 1, 0.4f));
    context.stages[2].textureMatrix.CreateTransfo({0, 0.2f, 0}, Quaternion(), Vector3(1, 0.8f, 1));
    // Row 0 of a matrix shows as its scale and its translation.
    EXPECT_TRUE(IsColor(Show("uVPMatrices[0]"), 0xCC000066)) << "0.8 and 0.4";
    EXPECT_TRUE(IsColor(Show("uVPMatrices[4]"), 0x80000000)) << "the inverse of 2";
    EXPECT_TRUE(IsColor(Show("uVPEmissive"), 0x336699FF));
    EXPECT_TRUE(IsColor(Show("uVPTexGen1Row2"), 0x00006699));
    EXPECT_TRUE(IsColor(Show("uVPTexMod2Row1"), 0x00CC0033));

    context.SetVertexProgramConstant(7, Context::kVPCustom0 + 1, 0.2f, 0.4f, 0.6f, 0.8f);
    EXPECT_TRUE(IsColor(Show("uVPCustom1"), 0x336699CC));
    context.SetFragmentProgramConstant(3, Context::kFPCustom0 + 9, 0.8f, 0.6f, 0.4f, 0.2f);
    EXPECT_TRUE(IsColor(Show("uFPCustom9"), 0xCC996633));
    // The alpha test's reference is a render state; the rest stays for every draw that follows.
    context.SetFragmentProgramConstant(0, Context::kFPAlphaParams, 0, 0, 0, 0.4f);
    context.SetRenderStateFloat(Context::kAlphaReference, 0.6f);
    EXPECT_TRUE(IsColor(Show("uFPAlphaParams"), 0x99000066));
    EXPECT_TRUE(IsColor(Show("uFPAlphaParams"), 0x99000066));
}

TEST_F(UniformTest, PointLightsFollowTheDirectionalOnes) {
    Context& context = GetContext();
    context.material.diffuse = GFXColor(0xFF80FFFF);
    context.viewMatrix.CreateTransfo({0.2f, 0, 0}, Quaternion(), Vector3(1, 1, 1));
    const GFXLight lights[] = {{GFXLight::kDirectional, {-5, 0, 0}, 0, GFXColor(0xFFFFFFFF)},
                               {GFXLight::kDirectional, {0, 0, -1}, 0, GFXColor(0x666666FF)},
                               {GFXLight::kPoint, {0.2f, 0.6f, 0.8f}, 0.2f, GFXColor(0xFF0000FF)}};
    for (const GFXLight& light : lights) context.lights[context.lightCount++] = &light;
    EXPECT_TRUE(IsColor(Show("uVPLight0Dir"), 0xFF000000));
    EXPECT_TRUE(IsColor(Show("uVPLight0Half"), 0xB400B400));
    EXPECT_TRUE(IsColor(Show("uVPLight1Color"), 0x66336600));
    EXPECT_TRUE(IsColor(Show("uVPLight2Pos"), 0x6699CC33));
    EXPECT_TRUE(IsColor(Show("uVPLight2Color"), 0xFF000033));
}

}  // namespace
}  // namespace Corvane::EngineCore
