#pragma once

#include <filesystem>

#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::Testing {

/// Fixture of tests that draw texts and shapes.
class FontTest : public TextureTest {
protected:
    /// From the package fonts-dejavu-core.
    static constexpr const char* kFontFile = "/usr/share/fonts/truetype/dejavu/DejaVuSans.ttf";

    void SetUp() override {
        TextureTest::SetUp();
        font = EngineCore::GFXFont::Create(EngineCore::GFXFont::kDynamic);
        ASSERT_TRUE(font->DynamicFontImportData(kFontFile)) << kFontFile << " is missing: run scripts/setup";
    }
    void TearDown() override {
        TextureTest::TearDown();
        font = nullptr;
    }

    EngineCore::Ref<EngineCore::GFXFont> font;
};

}  // namespace Corvane::Testing
