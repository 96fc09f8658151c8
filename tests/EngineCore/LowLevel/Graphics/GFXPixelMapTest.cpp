#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

#include <gmock/gmock.h>

#include <vector>

#include "tests/Support/GLCalls.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::ElementsAre;
using testing::Pair;
using Testing::Picture;

class GFXPixelMapTest : public Testing::TextureTest {
protected:
    void SetUp() override {
        TextureTest::SetUp();
        if (!IsSkipped()) map = CreateMap(5, 4);
    }
    void TearDown() override {
        map = nullptr;
        TextureTest::TearDown();
    }
    /// Filled with opaque black, and locked.
    Ref<GFXPixelMap> CreateMap(uint16_t width, uint16_t height) {
        const auto created = Ref<GFXPixelMap>::Adopt(
            static_cast<GFXPixelMap*>(factory.CreateTemporaryResource(Resource::kPixelMap)));
        EXPECT_TRUE(created->Resize(width, height));
        EXPECT_TRUE(created->Lock());
        Fill(*created, GFXColor(0x000000FF));
        return created;
    }
    static void Fill(GFXPixelMap& map, GFXColor color) {
        map.SetPixels(std::vector<GFXPixelMap::Pixel>(map.GetPixels().GetCount(), color).data());
    }
    GFXColor Get(uint32_t x, uint32_t y) const { return map->GetPixels()[y * map->GetWidth() + x]; }
    /// One letter for each pixel's red, the first row being row 0: '.' for 0, '1' and so on for its value,
    /// '#' for 255.
    std::string GetRed() const {
        std::string text;
        for (uint32_t i = 0; i < map->GetPixels().GetCount(); ++i) {
            if (i > 0 && i % map->GetWidth() == 0) text += ' ';
            const uint8_t red = map->GetPixels()[i].red;
            text += red == 0 ? '.' : red == 255 ? '#' : char('0' + red);
        }
        return text;
    }

    Ref<GFXPixelMap> map;
};

TEST_F(GFXPixelMapTest, BlendsColors) {
    const GFXColor color = GFXColor::FromBytes(200, 100, 0, 128), none = GFXColor::FromBytes(9, 9, 9, 0);
    const struct {
        int mode;
        GFXColor below;
        GFXColor drawn;
        GFXColor result;
    } rows[] = {
        {0, GFXColor::FromBytes(0, 0, 0, 255), color, GFXColor::FromBytes(100, 50, 0, 255)},
        {0, GFXColor::FromBytes(200, 200, 200, 50), color, GFXColor::FromBytes(200, 150, 100, 50)},
        {0, color, none, color},
        {1, color, none, none},
        {2, color, GFXColor::FromBytes(255, 128, 7, 255), color * GFXColor::FromBytes(255, 128, 7, 255)},
        {3, color, color, GFXColor::FromBytes(255, 200, 0, 255)},
        {4, GFXColor::FromBytes(0, 0, 0, 200), color, GFXColor::FromBytes(100, 50, 0, 255)},
        {5, GFXColor::FromBytes(0, 0, 0, 100), color, GFXColor::FromBytes(100, 50, 0, 0)},
        {6, color, GFXColor(0xFFFFFFFF), color},
    };
    for (const auto& row : rows) {
        Fill(*map, row.below);
        map->penColor = row.drawn;
        map->blendMode = GFXPixelMap::BlendMode(row.mode);
        map->DrawLine(0, 0, 0, 0);
        EXPECT_EQ(Get(0, 0).value, row.result.value) << row.mode;
    }
    map->DrawPoint(0, 0);
    EXPECT_EQ(Get(0, 0), map->penColor) << "points never blend";
}

TEST_F(GFXPixelMapTest, DrawsShapes) {
    using Map = GFXPixelMap;
    const struct {
        void (*draw)(Map& map);
        const char* picture;
    } rows[] = {
        {[](Map& m) { m.DrawPoint(2, 1), m.DrawPoint(9, 9); }, "..... ..1.. ..... ....1"},
        {[](Map& m) { m.DrawLine(0, 0, 4, 2); }, "11... ..11. ....1 ....."},
        {[](Map& m) { m.DrawLine(4, 2, 0, 0); }, "1.... .11.. ...11 ....."},
        {[](Map& m) { m.DrawLine(1, 3, 2, 0); }, "..1.. ..1.. .1... .1..."},
        {[](Map& m) { m.DrawLine(900, 3, 900, 900); }, "..... ..... ..... ....1"},
        {[](Map& m) { m.penMode = Map::kPenModeNone, m.DrawLine(0, 0, 4, 2), m.DrawPoint(0, 0); },
         "..... ..... ..... ....."},
        // Corners are drawn twice.
        {[](Map& m) { m.DrawRectangle(3, 2, 0, 0); }, "2112. 1..1. 2112. ....."},
        {[](Map& m) { m.fillMode = Map::kFillModeSolid, m.DrawRectangle(1, 1, 9, 9); },
         "..... .4334 .3223 .4334"},
    };
    for (const auto& row : rows) {
        map = CreateMap(5, 4);
        map->penColor = GFXColor::FromBytes(1, 0, 0, 0);
        map->fillColor = GFXColor::FromBytes(2, 0, 0, 0);
        map->blendMode = Map::kBlendModeAdd;
        row.draw(*map);
        EXPECT_EQ(GetRed(), row.picture);
    }
}

TEST_F(GFXPixelMapTest, DrawsWithBrushes) {
    // The brush is 123 456 789, its origin the 5.
    for (uint8_t i = 0; i < 9; ++i)
        map->SetPixel(1 + i % 3, 1 + i / 3, GFXColor::FromBytes(i + 1, 0, 0, 255));
    ASSERT_TRUE(map->CreateBrushFromRectangle("Nine", 3, 99, 1, 1));
    EXPECT_FALSE(map->CreateBrushFromRectangle("", 0, 0, 1, 1));
    map->SetBrushOrigin("Nine", 99, 1);
    EXPECT_EQ(map->GetBrushes().Get("Nine")->originX, 2);
    map->SetBrushOrigin("Nine", 1, 1);
    map->penBrush = map->fillBrush = "Nine";

    const auto draw = [&](auto function) {
        Fill(*map, GFXColor(0x000000FF));
        map->penMode = GFXPixelMap::kPenModeBrush;
        map->fillMode = GFXPixelMap::kFillModeNone;
        function();
        return GetRed();
    };
    EXPECT_EQ(draw([&] { map->DrawPoint(0, 0); }), "56... 89... ..... .....");
    EXPECT_EQ(draw([&] { map->DrawPoint(4, 3); }), "..... ..... ...12 ...45");
    // A stamp beyond the map still touches its edge.
    EXPECT_EQ(draw([&] { map->DrawPoint(50, 1); }), "....1 ....4 ....7 .....");
    EXPECT_EQ(draw([&] { map->DrawLine(1, 1, 3, 1); }), "11123 44456 77789 .....");
    EXPECT_EQ(draw([&] {
                  map->penMode = GFXPixelMap::kPenModeNone;
                  map->fillMode = GFXPixelMap::kFillModeBrush;
                  map->DrawRectangle(1, 0, 4, 2);
              }),
              ".6456 .9789 .3123 .....")
        << "tiles lie fast on the map";
    EXPECT_EQ(draw([&] {
                  map->penColor = GFXColor(0x00FFFFFF);
                  map->DrawRectangle(0, 0, 4, 3);
              }),
              "..... ..... ..... .....")
        << "the pen colours the brush";
    EXPECT_EQ(draw([&] {
                  map->DestroyBrush("Nine");
                  map->penColor = GFXColor(0xFFFFFFFF);
                  map->DrawPoint(1, 1);
                  map->DrawLine(0, 0, 4, 3);
              }),
              "..... ..... ..... .....");
}

TEST_F(GFXPixelMapTest, Filters) {
    const auto filter = [&](GFXColor below, auto function) {
        Fill(*map, below);
        function();
        return Get(0, 0).value;
    };
    for (const uint8_t level : {33, 100, 255}) {
        const GFXColor color = GFXColor::FromBytes(level, level, level, 255);
        EXPECT_EQ(filter(color, [&] { map->ApplyFilterBox(1); }), color.value);
        EXPECT_EQ(filter(color, [&] { map->ApplyFilterLaplace(); }), 0u);
        EXPECT_NEAR(filter(color, [&] { map->ApplyFilterSharpen(); }) >> 24, level, 1);
    }
    Fill(*map, GFXColor(0x000000FF));
    map->SetPixel(0, 0, GFXColor::FromBytes(90, 0, 0, 255));
    map->SetPixel(3, 1, GFXColor::FromBytes(9, 0, 0, 255));
    map->ApplyFilterBox(0);
    map->ApplyFilterBox(GFXPixelMap::kMaxFilterRadius + 1);
    // The next pixel to the right; the last column keeps what it has.
    const float right[] = {0, 0, 0, 0, 0, 1, 0, 0, 0};
    map->ApplyCustomKernel(1, right);
    EXPECT_EQ(GetRed(), "..... ..9.. ..... .....");
    // 4 of 9 pixels around a corner are the corner itself.
    Fill(*map, GFXColor(0x000000FF));
    map->SetPixel(0, 0, GFXColor::FromBytes(18, 0, 0, 255));
    map->ApplyFilterBox(1);
    EXPECT_EQ(GetRed(), "84... 42... ..... .....");
    map->SetPixel(2, 2, GFXColor(0xFFFFFFFF));
    map->ApplyFilterBox(40);
    EXPECT_NEAR(Get(0, 0).GetAlpha(), 255, 1) << "reaches far beyond the map";

    // The mean of 25 pixels, the long way and the short one.
    std::vector<GFXPixelMap::Pixel> pixels;
    for (uint32_t i = 1; i <= 20; ++i) pixels.emplace_back(GFXColor(0x3579BDF1 * i));
    const std::vector<float> weights(25, 1 / 25.f);
    map->SetPixels(pixels.data());
    map->ApplyCustomKernel(2, weights.data());
    const Array<GFXPixelMap::Pixel> expected = map->GetPixels();
    map->SetPixels(pixels.data());
    map->ApplyFilterBox(2);
    for (uint32_t i = 0; i < 20; ++i) EXPECT_NEAR(map->GetPixels()[i].red, expected[i].red, 1) << i;
}

TEST_F(GFXPixelMapTest, ShowsItsPixels) {
    const GFXTexture* texture = map->GetTexture();
    map->SetPixel(4, 0, GFXColor(0xFF8040FF));
    map->SetPixel(5, 0, GFXColor(0xFFFFFFFF));
    const GFXPixelMap::Pixel block[2 * 9] = {GFXColor(0x112233FF), GFXColor(0x445566FF)};
    map->SetPixels(block, 2, 9);
    EXPECT_TRUE(IsColor(Draw(texture, 5, 4), 0x000000FF)) << "nothing yet";
    map->Unlock();
    Picture picture = Draw(texture, 5, 4);
    EXPECT_EQ(picture.At(4, 0), 0xFF8040FF);
    EXPECT_EQ(picture.At(0, 0), 0x112233FF);
    EXPECT_EQ(picture.At(1, 0), 0x445566FF);
    EXPECT_EQ(picture.At(0, 3), 0x000000FF);
    EXPECT_EQ(picture.At(2, 3), 0x000000FF);

    // Without the lock nothing changes, and without a change nothing is sent.
    const std::string before = GetRed();
    map->SetPixel(0, 0, GFXColor(0xFFFFFFFF));
    map->SetPixels(block);
    map->DrawPoint(0, 0);
    map->DrawLine(0, 0, 4, 3);
    map->DrawRectangle(0, 0, 4, 3);
    map->ApplyFilterLaplace();
    EXPECT_EQ(GetRed(), before);
    const int calls = Testing::GetGLCallCount();
    EXPECT_TRUE(map->Lock());
    map->Unlock();
    EXPECT_EQ(Testing::GetGLCallCount(), calls);

    // Plug-ins write on their own.
    GFXPixelMap::Pixel* pixels = map->SharePixels();
    EXPECT_TRUE(map->Lock());
    pixels[0] = GFXColor(0x00FF00FF);
    map->Unlock();
    EXPECT_EQ(Draw(texture, 5, 4).At(0, 0), 0x00FF00FF);

    device->HandleGraphicContextLoss();
    EXPECT_EQ(Draw(texture, 5, 4).At(0, 0), 0x00FF00FF);

    EXPECT_FALSE(map->Resize(0xFFFF, 0xFFFF));
    EXPECT_FALSE(map->Resize(8192, 4096)) << "128 MB for a file of 16 bytes";
    EXPECT_FALSE(map->CreateEmptyBrush("huge", 0xFFFF, 0xFFFF));
    EXPECT_FALSE(map->Resize(0, 5));
    EXPECT_EQ(map->GetWidth(), 5);
    EXPECT_TRUE(map->Lock());
    EXPECT_TRUE(map->Resize(2, 2));
    EXPECT_EQ(GetRed(), ".. ..");
}

TEST_F(GFXPixelMapTest, SavesItselfAsATexture) {
    std::string written;
    const std::string textures = folder / "Resources/Textures/";
    folder.Write("Resources/Textures/x", "");
    map = CreateMap(16, 8);
    EXPECT_FALSE(map->SaveToTexture("shot")) << "there is no cache";
    factory.SetCacheWriter([&](const String& name, const Buffer& file) {
        written = name.GetText();
        return written != "refused.tga" && file.DumpToFile((textures + written).c_str());
    });
    EXPECT_TRUE(map->Lock());
    Fill(*map, GFXColor(0x00C00080));
    map->fillMode = GFXPixelMap::kFillModeSolid;
    map->fillColor = map->penColor = GFXColor(0xC00000FF);
    map->blendMode = GFXPixelMap::kBlendModeReplace;
    map->DrawRectangle(0, 0, 15, 3);

    for (const char* name : {"shot", "shot.tga", "shot.JPG"}) {
        ASSERT_TRUE(map->SaveToTexture(name)) << name;
        EXPECT_EQ(written, name == std::string("shot") ? "shot.tga" : name);
        const Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        ASSERT_TRUE(texture->CreateFromFile((textures + written).c_str()));
        while (!texture->FinishLoading()) Thread::Sleep(1);
        const Picture picture = Draw(texture, 16, 8);
        EXPECT_TRUE(IsColor({1, 1, {picture.At(8, 1)}}, 0xC00000FF, 6));
        EXPECT_TRUE(IsColor({1, 1, {picture.At(8, 6)}}, 0x00C000FF, 6));
    }
    EXPECT_FALSE(map->SaveToTexture("shot.png"));
    EXPECT_EQ(written, "shot.JPG");
    EXPECT_FALSE(map->SaveToTexture("refused"));

    // A texture of that name shows the new picture at once.
    const Ref<GFXTexture> texture = LoadTexture("shot");
    ASSERT_TRUE(map->Lock());
    Fill(*map, GFXColor(0x0000FFFF));
    ASSERT_TRUE(map->SaveToTexture("shot.tga"));
    EXPECT_TRUE(IsColor(Draw(texture, 16, 8), 0x0000FFFF));
}

TEST_F(GFXPixelMapTest, MakesBrushesOfTextures) {
    const auto write = [this](const std::string& name, const std::string& source) {
        std::ifstream file(CORVANE_TEST_DATA "/Images/" + source, std::ios::binary);
        folder.Write("Folder/Resources/Textures/" + name, {std::istreambuf_iterator<char>(file), {}});
    };
    const struct {
        const char* extension;
        const char* source;
        uint8_t alpha;
    } rows[] = {{"dds", "Plain24.dds", 255},
                {"jpg", "Baseline.jpg", 255},
                {"tga", "Plain32.tga", 235},
                {"pvr", "ETC1.pvr", 255}};
    for (const auto& row : rows) write(std::string("Image.") + row.extension, row.source);
    for (const auto& row : rows) {
        ASSERT_TRUE(map->CreateBrushFromTexture("Brush", "Folder/Image")) << row.source;
        const GFXPixelMap::Brush& brush = *map->GetBrushes().Get("Brush");
        // The second cell of the second row.
        const GFXPixelMap::Pixel pixel = brush.pixels[4 * brush.width + 4];
        EXPECT_NEAR(pixel.red, 20, 15) << row.source;
        EXPECT_NEAR(pixel.green, 45, 15) << row.source;
        EXPECT_NEAR(pixel.blue, 225, 15) << row.source;
        EXPECT_EQ(pixel.alpha, row.alpha) << row.source;
        std::filesystem::remove(folder / ("Folder/Resources/Textures/Image." + std::string(row.extension)));
    }
    EXPECT_FALSE(map->CreateBrushFromTexture("Brush", "Folder/Image"));
    write("Image.tga", "Plain32.tga");
    write("Image.ddz", "Plain24.dds");
    log.Take();
    EXPECT_FALSE(map->CreateBrushFromTexture("Brush", "Folder/Image"));
    EXPECT_THAT(log.Take(), ElementsAre(Pair(Log::kGeneral, "Could not open file '" + folder.GetPath() +
                                                                "Folder/Resources/Textures/Image.ddz' : "
                                                                "unhandled compression type")));
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    EXPECT_TRUE(map->CreateBrushFromTexture("Brush", "Folder/Image"));
}

TEST_F(GFXPixelMapTest, FilesKeepTheSize) {
    folder.Write("Resources/PixelMaps/x", "");
    const auto create = [this] {
        return Ref<GFXPixelMap>::Adopt(
            static_cast<GFXPixelMap*>(factory.CreatePersistantResource(Resource::kPixelMap, "Map")));
    };
    Ref<GFXPixelMap> saved = create();
    saved->Resize(7, 3);
    ASSERT_TRUE(saved->Save());
    saved = nullptr;
    saved = create();
    EXPECT_FALSE(saved->Lock()) << "it is empty";
    EXPECT_TRUE(saved->Load());
    EXPECT_EQ(saved->GetWidth(), 7);
    EXPECT_EQ(saved->GetHeight(), 3);
    EXPECT_TRUE(saved->Lock());
    // Tools have no window.
    device->Shutdown();
    EXPECT_TRUE(saved->Load());
    EXPECT_TRUE(saved->Resize(5, 2));
    EXPECT_TRUE(saved->Save());
    EXPECT_TRUE(saved->Load());
    EXPECT_EQ(saved->GetWidth(), 5);
    EXPECT_FALSE(saved->Lock());
    // The window may come later.
    ASSERT_TRUE(device->Init({0, 0, kWidth, kHeight, false, GetWindow()}));
    device->HandleGraphicContextLoss();
    EXPECT_TRUE(saved->Lock());
}

}  // namespace
}  // namespace Corvane::EngineCore
