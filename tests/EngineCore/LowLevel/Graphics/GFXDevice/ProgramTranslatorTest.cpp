#include "EngineCore/LowLevel/Graphics/GFXDevice/GLES2/ProgramTranslator.h"

#include <gtest/gtest.h>

namespace Corvane::EngineCore {
namespace {

TEST(ProgramTranslatorTest, TranslatesStatements) {
    static constexpr struct {
        const char* source;
        const char* expected;
    } kCases[] = {
        {"DP4 result.position.x, uVPModelViewProjRow0, aPosition",
         "gl_Position.x = float(dot(uVPModelViewProjRow0, aPosition));"},
        {"TEX rOut0, fragment.texcoord[0], texture[0], 2D",
         "rOut0 = texture2D(uFPTexture0, vec2(vTexCoord0));"},
        {"TXP rOut0.rgb, fragment.texcoord[3], texture[7], 2D",
         "rOut0.rgb = vec3(texture2DProj(uFPTexture7, vec4(vTexCoord3)));"},
        {"LRP rOut0.rgb, rTmp0.x, uFPFresnel, rOut0", "rOut0.rgb = vec3(mix(rOut0, uFPFresnel, rTmp0.x));"},
        {"MUL_SAT rOut0.rgb, rOut0, uFPConstant1.x", "rOut0.rgb = vec3(min(rOut0 * uFPConstant1.x, 1.0));"},
        {"SUB_SAT rOut0, -rOut0, rTmp0", "rOut0 = vec4(clamp(-rOut0 - rTmp0, 0.0, 1.0));"},
        {"DP3_SAT r.x, a, b", "r.x = float(max(dot(vec3(a), vec3(b)), 0.0));"},
        {"SLT r.x, a.x ,b.x", "r.x = float((a.x<b.x)?1.0:0.0);"},
        {"DSC rOut0.a, uFPAlphaParams.x", "if(rOut0.a<=uFPAlphaParams.x) discard;"},
        {"NRM rTmp0.xyz, vNormal.xyz", "rTmp0.xyz = normalize(vNormal.xyz);"},
        {"MOV result.color, rOut0", "gl_FragColor = vec4(rOut0);"},
        {"PARAM  uFPConstant1 = { 2.0, 0.5, 0.01, 1.0 }",
         "const vec4 uFPConstant1 = vec4( 2.0, 0.5, 0.01, 1.0 );"},
        {"PARAM uVPModelViewProjRow0 = state.matrix.mvp.row[0]", "uniform vec4 uVPModelViewProjRow0;"},
        {"ATTRIB vColor = fragment.color", "varying vec4 vColor;"},
        {"TEMP   rHalf", "vec4 rHalf;"},
    };
    for (const auto& c : kCases) {
        const String text =
            ProgramTranslator::Translate((String("!!ARBfp1.0;\n") + c.source + ";\nEND\n").GetText());
        EXPECT_TRUE(text.Contains((String("\n") + c.expected + "\n").GetText())) << c.source << "\n"
                                                                                 << text.GetText();
    }
}

TEST(ProgramTranslatorTest, DeclaresWhatIsReadOnce) {
    const String text = ProgramTranslator::Translate(
        "!!ARBfp1.0;\nTEX a, fragment.texcoord[2], texture[1], 2D;\nTEX b, fragment.texcoord[2], texture[1], "
        "2D;\n");
    for (const char* declaration : {"varying vec4 vTexCoord2;\n", "uniform lowp sampler2D uFPTexture1;\n"}) {
        EXPECT_GE(text.FindFirst(declaration), 0) << text.GetText();
        EXPECT_EQ(text.FindFirst(declaration), text.FindLast(declaration)) << text.GetText();
    }
}

TEST(ProgramTranslatorTest, PassesOverWhatItDoesNotKnow) {
    EXPECT_STREQ(ProgramTranslator::Translate("!!ARBvp1.0\nOPTION x;\nCMP a, b, c, d;\nMOV;").GetText(),
                 ProgramTranslator::Translate("").GetText());
}

}  // namespace
}  // namespace Corvane::EngineCore
