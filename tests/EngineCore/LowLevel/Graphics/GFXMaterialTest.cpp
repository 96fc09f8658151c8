#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"

#include <gmock/gmock.h>

#include <random>

#include "EngineCore/LowLevel/Resource/FileTag.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

using Map = GFXTextureMap;
using Movie = Testing::FakeMovie;
using Modifier = GFXMaterial::TextureMappingModifier;

class GFXMaterialTest : public Testing::TextureTest {
protected:
    static constexpr const char* kPath = "Resources/Materials/Wood.mat";

    GFXMaterialTest() {
        SetCreator<GFXMaterial>(Resource::kMaterial);
        folder.Write("Resources/Materials/x", "");
    }

    /// An empty one that files can refer to.
    template <typename T>
    Ref<T> Add(Resource::Type type, const char* name) {
        return Ref<T>::Adopt(static_cast<T*>(factory.CreatePersistantResource(type, name)));
    }
    Ref<GFXMaterial> CreateMaterial() { return Add<GFXMaterial>(Resource::kMaterial, "Wood"); }
    Ref<GFXMaterial> LoadMaterial() { return factory.Get<GFXMaterial>(Resource::kMaterial, "Wood"); }
    template <typename Write>
    void WriteFile(uint8_t version, Write write) {
        File file;
        file.OpenForSave((folder / kPath).c_str());
        FileTag::Write(file, 3);
        file << version;
        write(file);
        file.Close();
    }
};

TEST_F(GFXMaterialTest, MapsGiveTheirTextures) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Texture");
    const auto clip = Add<GFXTextureClip>(Resource::kTextureClip, "Clip");
    for (int i = 0; i < 2; ++i) clip->AddTexture(GFXTexture::CreateTemporary());
    const auto renderMap = Add<GFXRenderMap>(Resource::kRenderMap, "RenderMap");
    const auto pixelMap = Add<GFXPixelMap>(Resource::kPixelMap, "PixelMap");
    const auto movie = Ref<Movie>::Adopt(new Movie);
    const auto material = CreateMaterial();
    const struct {
        Resource* resource;
        Map::Type type;
        GFXTexture* texture;
    } rows[] = {
        {texture, Map::kTexture, texture},
        {clip, Map::kTextureClip, clip->GetTextures()[1]},
        {renderMap, Map::kRenderMap, renderMap->GetColorTexture()},
        {movie, Map::kMovie, movie->GetTexture()},
        {pixelMap, Map::kPixelMap, pixelMap->GetTexture()},
        {material, Map::kNone, nullptr},
        {nullptr, Map::kNone, nullptr},
    };
    Map map;
    for (const auto& row : rows) {
        // Assigning it twice changes nothing.
        for (int i = 0; i < 2; ++i) map = row.resource;
        EXPECT_EQ(map.GetType(), row.type);
        EXPECT_EQ(map.GetTexture(0.6f), row.texture) << int(row.type);
        const uint32_t references = row.type == Map::kNone ? 1 : 2;
        EXPECT_EQ(row.resource ? row.resource->GetRefCount() : 1, references);
    }
    EXPECT_EQ(texture->GetRefCount(), 1u);
    map = clip;
    clip->RemoveAllTextures();
    EXPECT_EQ(map.GetTexture(0), nullptr);
}

TEST_F(GFXMaterialTest, FresnelOpacityMayBeInverted) {
    const auto material = CreateMaterial();
    const auto get = [&] {
        return std::pair(material->HasOption(GFXMaterial::kUseFresnelOpacity),
                         material->HasOption(GFXMaterial::kUseFresnelInvOpacity));
    };
    material->SetOption(GFXMaterial::kUseFresnelInvOpacity, true);
    EXPECT_THAT(get(), Pair(true, true));
    material->SetOption(GFXMaterial::kUseFresnelInvOpacity, false);
    EXPECT_THAT(get(), Pair(true, false));
    material->SetOption(GFXMaterial::kUseFresnelInvOpacity, true);
    material->SetOption(GFXMaterial::kUseFresnelOpacity, false);
    EXPECT_THAT(get(), Pair(false, false));
    EXPECT_TRUE(material->HasOption(GFXMaterial::kUseDepthWrite));
}

/// What a file of each version holds, and what becomes of it.
TEST_F(GFXMaterialTest, LoadsFilesOfEveryVersion) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Texture");
    const auto clip = Add<GFXTextureClip>(Resource::kTextureClip, "Clip");
    const auto pixelMap = Add<GFXPixelMap>(Resource::kPixelMap, "PixelMap");
    for (uint8_t version = 1; version <= 20; ++version) {
        SCOPED_TRACE(int(version));
        const uint8_t storedEffect = version % 2 ? 4 : 5;
        WriteFile(version, [&](File& file) {
            if (version <= 5) file << 0xDEADBEEFu;
            if (version >= 6) file << storedEffect;
            for (float i = 1; i <= 4 && version >= 14; ++i) file << i / 8;
            // A texture and, in the newest files, a pixel map, a clip as normal map, both modifiers, an
            // outline, and an alpha that is tested. Depth is not written.
            file << (1u | 1 << 20 | 3 << 8 | 1 << 22 | 1 << 28);
            if (version >= 20) file << 8u;
            for (uint8_t i = 0; i < 16; ++i) file << i;
            if (version <= 11) file << 0.5f << 1.5f;
            if (version >= 12) file << uint8_t(60) << uint8_t(70);
            if (version >= 11) file << uint8_t(80);
            if (version >= 12) file << uint8_t(90);
            if (version >= 15) file << uint8_t(100);
            if (version >= 17) file << uint8_t(110);
            if (version >= 16) file << 5 / 8.f;
            if (version >= 4) file << uint8_t(2) << uint8_t(3);
            file << "Texture";
            if (version >= 20) file << "PixelMap";
            file << "Clip";
            for (uint8_t i = 0; i < 2 && version >= 7; ++i) {
                if (version >= 9) file << uint8_t(6 + i);
                if (version >= 10) file << uint8_t(5);
                for (float wave = 1; wave <= 5; ++wave) file << 0u << wave + 10 * i << 0.0f << 0.0f << 0.0f;
            }
            if (version >= 18) file << uint8_t(1) << uint8_t(2) << uint8_t(3) << uint8_t(4);
        });
        log.Take();
        const auto material = LoadMaterial();
        ASSERT_TRUE(material);
        EXPECT_THAT(log.Take(), IsEmpty());
        EXPECT_FALSE(material->HasBeenModified());

        const int effect = version <= 5 ? 1 : version <= 7 ? storedEffect + 1 : storedEffect;
        EXPECT_EQ(material->textureEffectType, effect);
        const bool hasIntensity = version >= 19 || (version >= 14 && effect == FPUConfig::kDistortion);
        EXPECT_THAT(
            material->textureEffectParameters,
            ElementsAre(hasIntensity ? 1 / 8.f : 1, version >= 14 ? 2 / 8.f : 1, version >= 14 ? 3 / 8.f : 1,
                        version >= 14 ? 4 / 8.f : 1, version >= 16 ? 5 / 8.f : 1));
        EXPECT_TRUE(material->HasOption(GFXMaterial::kUseOutline));
        EXPECT_EQ(material->HasOption(GFXMaterial::kUseDepthWrite), version <= 11);
        EXPECT_EQ(material->HasOption(GFXMaterial::kUseZShellForTransparency), version <= 19);
        EXPECT_EQ(material->baseMapAlphaMode, GFXMaterial::kAlphaIsTested);
        EXPECT_EQ(material->emissive, GFXColor(0x00010203));
        EXPECT_EQ(material->specular, GFXColor(0x0C0D0E0F));
        EXPECT_EQ(material->specularPower, version <= 11 ? 127 : 60);
        EXPECT_EQ(material->opacity, version <= 11 ? 255 : 70);
        EXPECT_EQ(material->priority, version <= 10 ? 127 : 80);
        EXPECT_EQ(material->depthOffset, version <= 11 ? 0 : 90);
        EXPECT_EQ(material->opacityThreshold, version <= 14 ? 0 : 100);
        EXPECT_EQ(material->surfaceID, version <= 16 ? 0 : 110);
        EXPECT_EQ(material->textureAddressingMode, version <= 3 ? 0 : 2);
        EXPECT_EQ(material->textureFilteringMode, version <= 3 ? 1 : 3);
        EXPECT_THAT(material->maps, ElementsAre(texture.Get(), version >= 20 ? pixelMap.Get() : nullptr,
                                                clip.Get(), nullptr));
        for (int i = 0; i < 2; ++i) {
            ASSERT_EQ(material->modifiers[i].has_value(), version >= 7);
            if (version < 7) continue;
            const Modifier& modifier = *material->modifiers[i];
            EXPECT_EQ(modifier.mappingType, version <= 8 ? 0 : 6 + i);
            EXPECT_EQ(modifier.waves[Modifier::kUnused].offset, 5 + 10 * i);
            // Of the translations and scales, every second one is animated.
            const bool isAnimated = version >= 10;
            EXPECT_EQ(modifier.GetValue(Modifier::kTranslationU, 7), isAnimated ? 1 + 10 * i : 0);
            EXPECT_EQ(modifier.GetValue(Modifier::kTranslationV, 7), 0);
            EXPECT_EQ(modifier.GetValue(Modifier::kScaleU, 7), isAnimated ? 3 + 10 * i : 1);
            EXPECT_EQ(modifier.GetValue(Modifier::kScaleV, 7), 1);
        }
        EXPECT_EQ(material->fresnel, GFXColor(version <= 17 ? 0 : 0x01020304));
    }
}

/// The newest file, saved by a material that loaded it, is the same again.
TEST_F(GFXMaterialTest, SavesWhatItLoaded) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "a");
    const auto clip = Add<GFXTextureClip>(Resource::kTextureClip, "a");
    const auto renderMap = Add<GFXRenderMap>(Resource::kRenderMap, "a");
    const auto pixelMap = Add<GFXPixelMap>(Resource::kPixelMap, "a");
    constexpr uint64_t kOptions = 0x1'C1C9'FCF0, kModifiers = 0x300, kAlphaMode = 3 << 28;
    constexpr Map::Type kAll[] = {Map::kTexture, Map::kTextureClip, Map::kRenderMap, Map::kMovie,
                                  Map::kPixelMap};
    const struct {
        uint64_t flags;
        std::vector<Map::Type> types;
    } rows[] = {
        {0, {Map::kNone, Map::kNone, Map::kNone, Map::kNone}},
        {kOptions, {Map::kNone, Map::kNone, Map::kNone, Map::kNone}},
        {kAlphaMode | 0xF, {kAll[0], kAll[0], kAll[0], kAll[0]}},
        {kModifiers | 0x360000, {kAll[1], kAll[1], kAll[1], kAll[1]}},
        {0x6000000, {kAll[2], kAll[2], Map::kNone, Map::kNone}},
        // Nobody can make movies here: they are only names.
        {0x4'0800'0000, {kAll[3], kAll[3], Map::kNone, Map::kNone}},
        {0xA'0000'0000, {kAll[4], kAll[4], Map::kNone, Map::kNone}},
        {0x4'0000'0001, {kAll[0], kAll[3], Map::kNone, Map::kNone}},
    };
    for (const auto& row : rows) {
        SCOPED_TRACE(row.flags);
        WriteFile(20, [&](File& file) {
            file << uint8_t(9) << 1.0f << 2.0f << 3.0f << 4.0f << row.flags;
            for (uint8_t i = 0; i < 22; ++i) file << i;
            file << 5.0f << uint8_t(1) << uint8_t(4);
            for (Map::Type type : row.types) {
                if (type != Map::kNone) file << "a";
            }
            for (uint8_t i = 0; i < 204 && row.flags & kModifiers; ++i) file << i;
            file << 0x12345678u;
        });
        const std::string content = folder.Read(kPath);
        const auto material = LoadMaterial();
        ASSERT_TRUE(material);
        for (int i = 0; i < 4; ++i) EXPECT_EQ(material->maps[i].GetType(), row.types[i]) << i;
        folder.Write(kPath, "");
        material->SetFlag(Resource::kModified, true);
        ASSERT_TRUE(material->Save());
        EXPECT_FALSE(material->HasBeenModified());
        EXPECT_EQ(folder.Read(kPath), content);
    }
    EXPECT_EQ(texture->GetRefCount(), 1u);
}

TEST_F(GFXMaterialTest, AnEditorCopiesItAsItIs) {
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const Ref<GFXMaterial> material = CreateMaterial();
    ASSERT_TRUE(material->Save());
    material->specularPower = 99;
    const auto copy = Ref<GFXMaterial>::Adopt(
        static_cast<GFXMaterial*>(factory.DuplicatePersistantResource(Resource::kMaterial, "Wood", "Wall")));
    ASSERT_TRUE(copy);
    EXPECT_EQ(copy->specularPower, 99);
}

TEST_F(GFXMaterialTest, MissingMapsComeBack) {
    {
        const auto texture = Add<GFXTexture>(Resource::kTexture, "Bark");
        const auto movie = Ref<Movie>::Adopt(new Movie);
        movie->SetName("Fire");
        const auto material = CreateMaterial();
        material->maps[GFXMaterial::kBaseMap] = texture;
        material->maps[GFXMaterial::kEffectMap] = movie;
        ASSERT_TRUE(material->Save());
    }
    log.Take();
    {
        const auto material = LoadMaterial();
        ASSERT_TRUE(material);
        EXPECT_FALSE(material->maps[GFXMaterial::kBaseMap]);
        EXPECT_EQ(material->maps[GFXMaterial::kBaseMap].GetTexture(0), nullptr);
        const auto lines = log.Take();
        EXPECT_THAT(lines, Contains(Pair(Log::kLoadSave, "Could not load texture : 'Bark'")));
        EXPECT_THAT(lines, Contains(Pair(Log::kLoadSave, "Could not load movie : 'Fire'")));
        ASSERT_TRUE(material->Save());
    }
    // Now they can be had.
    SetCreator<Movie>(Resource::kMovie);
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Bark");
    const auto material = LoadMaterial();
    EXPECT_EQ(material->maps[GFXMaterial::kBaseMap], texture);
    ASSERT_TRUE(material->maps[GFXMaterial::kEffectMap]);
    EXPECT_EQ(material->maps[GFXMaterial::kEffectMap]->GetName(), "Fire");

    // Reloading gives back what the file says.
    material->maps[GFXMaterial::kBaseMap] = nullptr;
    material->maps[GFXMaterial::kNormalMap] = texture;
    material->modifiers[0].emplace();
    EXPECT_TRUE(material->Reload());
    EXPECT_THAT(material->maps, ElementsAre(texture.Get(), testing::NotNull(), nullptr, nullptr));
    EXPECT_FALSE(material->modifiers[0]);
}

TEST_F(GFXMaterialTest, NormalMapsNeedFragmentPrograms) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Texture");
    auto material = CreateMaterial();
    for (Map& map : material->maps) map = texture;
    ASSERT_TRUE(material->Save());
    const struct {
        EngineEnvironment::Mode mode;
        bool hasPrograms;
        bool isLoaded;
    } rows[] = {{EngineEnvironment::Mode::kRuntime, true, true},
                {EngineEnvironment::Mode::kRuntime, false, false},
                {EngineEnvironment::Mode::kEditor, false, true}};
    for (const auto& row : rows) {
        EngineEnvironment::Edit().mode = row.mode;
        device->EditCapabilities().fragmentPrograms = row.hasPrograms;
        log.Take();
        ASSERT_TRUE(material->Reload());
        EXPECT_THAT(log.Take(), IsEmpty());
        Resource* const expected = row.isLoaded ? texture.Get() : nullptr;
        EXPECT_THAT(material->maps, ElementsAre(texture.Get(), texture.Get(), expected, expected));
    }
}

TEST_F(GFXMaterialTest, SurvivesDamagedFiles) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Texture");
    const auto material = CreateMaterial();
    for (Map& map : material->maps) map = texture;
    for (auto& modifier : material->modifiers) modifier.emplace();
    ASSERT_TRUE(material->Save());
    const std::string content = folder.Read(kPath);
    constexpr size_t kHeaderSize = 8;
    for (size_t size = kHeaderSize; size < content.size(); ++size) {
        folder.Write(kPath, content.substr(0, size));
        log.Take();
        EXPECT_FALSE(material->Reload()) << size;
        EXPECT_EQ(log.Take().size(), 1u) << size;
    }
    std::mt19937 random;
    for (int i = 0; i < 300; ++i) {
        std::string damaged = content;
        for (size_t at = kHeaderSize; at < damaged.size(); at += 1 + random() % 40)
            damaged[at] = char(random());
        folder.Write(kPath, damaged);
        material->Reload();
        EXPECT_LT(material->textureEffectType, FPUConfig::kEffectTypeCount);
        EXPECT_TRUE(material->HasOption(GFXMaterial::kUseFresnelOpacity) ||
                    !material->HasOption(GFXMaterial::kUseFresnelInvOpacity));
    }
    folder.Write(kPath, content);
    EXPECT_TRUE(material->Reload());
}

TEST_F(GFXMaterialTest, FindsWhatItsMapsUse) {
    const auto texture = Add<GFXTexture>(Resource::kTexture, "Texture");
    const auto clip = Add<GFXTextureClip>(Resource::kTextureClip, "Clip");
    clip->AddTexture(Add<GFXTexture>(Resource::kTexture, "Frame"));
    const auto material = CreateMaterial();
    material->maps[GFXMaterial::kBaseMap] = clip;
    material->maps[GFXMaterial::kSpecularMap] = texture;
    const auto search = [&](uint32_t type, bool onlyModified) {
        ResourceRefs refs;
        const bool isFound = material->SearchReferencedResources(type, refs, onlyModified);
        EXPECT_EQ(isFound, !refs.IsEmpty());
        std::vector<std::string> names;
        for (const ResourceRef& ref : refs) names.emplace_back(ref.name.GetText());
        return names;
    };
    EXPECT_THAT(search(ResourceRef::kEveryType, false), ElementsAre("Clip", "Frame", "Texture"));
    EXPECT_THAT(search(Resource::kTexture, false), ElementsAre("Frame", "Texture"));
    EXPECT_THAT(search(Resource::kTextureClip, true), IsEmpty());
    clip->GetTextures()[0]->SetFlag(Resource::kModified, true);
    EXPECT_THAT(search(ResourceRef::kEveryType, true), ElementsAre("Frame"));
}

/// Draws a square with the device's own program for the material.
TEST_F(GFXMaterialTest, ShowsItsMapsAsTheModifiersMoveThem) {
    const auto createTexture = [](std::vector<uint32_t> texels) {
        Ref<GFXTexture> texture = GFXTexture::CreateTemporary();
        for (uint32_t& texel : texels) texel = __builtin_bswap32(texel);
        texture->CreateColor32(2, 2, GFXTexture::kStatic, reinterpret_cast<const uint8_t*>(texels.data()));
        return texture;
    };
    const auto material = CreateMaterial();
    material->maps[GFXMaterial::kBaseMap] = createTexture({0xFF0000FF, 0x00FF00FF, 0x0000FFFF, 0xFFFF00FF});
    material->maps[GFXMaterial::kEffectMap] = createTexture({0xFFFFFFFF, 0x404040FF, 0x404040FF, 0xFFFFFFFF});
    material->textureEffectType = FPUConfig::kModulate;
    // The base map wanders to the left by half its width; the effect map is laid four times beside itself.
    Modifier& wandering = material->modifiers[GFXMaterial::kBaseMap].emplace();
    wandering.animationFlags = 1 << Modifier::kTranslationU;
    wandering.waves[Modifier::kTranslationU] = {.type = Wave::kSawtooth, .amplitude = 1, .frequency = 0.25f};
    Modifier& tiled = material->modifiers[GFXMaterial::kEffectMap].emplace();
    tiled.animationFlags = 1 << Modifier::kScaleU;
    tiled.waves[Modifier::kScaleU].offset = 4;

    VPUConfig vertex;
    FPUConfig fragment;
    fragment.nEffectType = material->textureEffectType;
    fragment.bVertexColor = 1;
    GFXDeviceContext& context = GetContext();
    constexpr float kSeconds = 2;
    for (int i = 0; i < 2; ++i) {
        const Modifier& modifier = *material->modifiers[i];
        const auto get = [&](Modifier::Animation animation) {
            return modifier.GetValue(animation, kSeconds);
        };
        context.stages[i].texture = material->maps[i].GetTexture(kSeconds)->GetDeviceTexture();
        Matrix44& matrix = context.stages[i].textureMatrix;
        matrix.m[0] = get(Modifier::kScaleU);
        matrix.m[5] = get(Modifier::kScaleV);
        matrix.m[12] = get(Modifier::kTranslationU);
        matrix.m[13] = get(Modifier::kTranslationV);
        vertex.aTexMatrix[i] = 1;
    }
    ASSERT_TRUE(device->GetPrograms().SetupGenericLinkedProgram(
        device->GetPrograms().GetGenericVertexProgramID(vertex),
        device->GetPrograms().GetGenericFragmentProgramID(fragment)));
    context.material.emissive = GFXColor(0x808080FF);
    context.SetFragmentProgramConstant(0, GFXDeviceContext::kFPAlphaParams, 0, 0, 0, 1);
    context.projectionMatrix.CreateOrtho({0, 0}, {1, 1}, -1, 1);
    device->Clear(true, true, true);
    const Testing::Picture picture = DrawSquare(kWidth, kHeight);

    constexpr uint32_t kColors[2][2] = {{0x00FF00FF, 0xFF0000FF}, {0xFFFF00FF, 0x0000FFFF}};
    for (int row = 0; row < 2; ++row) {
        for (int column = 0; column < 8; ++column) {
            const uint32_t color = kColors[row][column / 4];
            const uint32_t expected = column % 2 == row ? color : (color & 0x40404040) | 0xFF;
            const uint32_t pixel =
                picture.At((2 * column + 1) * kWidth / 16, (2 * row + 1) * kHeight / 4) | 0xFF;
            EXPECT_TRUE(IsColor({1, 1, {pixel}}, expected, 3)) << column << ", " << row;
        }
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
