#include "EngineCore/LowLevel/Graphics/GFXTextureClip.h"

#include <gmock/gmock.h>

#include <limits>

#include "tests/Support/TextureTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Pair;

class GFXTextureClipTest : public Testing::TextureTest {
protected:
    Ref<GFXTexture> WriteTexture(const char* name) {
        Buffer file;
        const uint8_t pixel[3] = {};
        ImageUtils::CompressTGA(1, 1, 3, pixel, file, false);
        folder.Write(std::string("Resources/Textures/") + name + ".tga",
                     {reinterpret_cast<const char*>(file.GetData()), file.GetSize()});
        return LoadTexture(name);
    }
    Ref<GFXTextureClip> Create(const char* name) {
        return Ref<GFXTextureClip>::Adopt(
            static_cast<GFXTextureClip*>(factory.CreatePersistantResource(Resource::kTextureClip, name)));
    }
};

TEST_F(GFXTextureClipTest, PlaysInALoop) {
    const Ref<GFXTextureClip> clip = Create("Clip");
    EXPECT_EQ(clip->GetTextureAtTime(0), nullptr);
    for (int i = 0; i < 4; ++i) clip->AddTexture(GFXTexture::CreateTemporary());
    EXPECT_FALSE(clip->AddTexture(nullptr));
    clip->SetDuration(2);
    const struct {
        double seconds;
        uint32_t index;
    } rows[] = {{0, 0},     {0.5f, 1},
                {2.25f, 0}, {3.9f, 3},
                {-0.1f, 3}, {100 * 24 * 3600 + 0.5, 1},
                {1e30f, 0}, {std::numeric_limits<float>::infinity(), 0}};
    for (const auto& row : rows)
        EXPECT_EQ(clip->GetTextureAtTime(row.seconds), clip->GetTextures()[row.index].Get()) << row.seconds;
    clip->SetDuration(0);
    EXPECT_EQ(clip->GetTextureAtTime(1.5f), clip->GetTextures()[0].Get());
}

TEST_F(GFXTextureClipTest, FilesKeepTheTextures) {
    folder.Write("Resources/TextureClips/x", "");
    {
        const Ref<GFXTexture> a = WriteTexture("A"), b = WriteTexture("B");
        const Ref<GFXTextureClip> clip = Create("Clip");
        for (GFXTexture* texture : {a.Get(), b.Get(), a.Get()}) clip->AddTexture(texture);
        clip->SetDuration(3);
        ASSERT_TRUE(clip->Save());
        ResourceRefs refs;
        EXPECT_TRUE(clip->SearchReferencedResources(ResourceRef::kEveryType, refs, false));
        EXPECT_EQ(refs.GetCount(), 2u);
        EXPECT_EQ(refs[1], (ResourceRef{Resource::kTexture, "B"}));
        EXPECT_FALSE(clip->SearchReferencedResources(Resource::kTexture, refs, false)) << "all are known";
        clip->RemoveTexture(a);
        EXPECT_EQ(clip->GetTextures().GetCount(), 1u);
        EXPECT_EQ(a->GetRefCount(), 1u);
    }
    const auto load = [this] { return factory.Get<GFXTextureClip>(Resource::kTextureClip, "Clip"); };
    Ref<GFXTextureClip> clip = load();
    ASSERT_TRUE(clip);
    EXPECT_EQ(clip->GetDuration(), 3);
    ASSERT_EQ(clip->GetTextures().GetCount(), 3u);
    EXPECT_EQ(clip->GetTextures()[0]->GetName(), "A");
    EXPECT_EQ(clip->GetTextures()[0]->GetRefCount(), 2u);
    EXPECT_TRUE(clip->Reload());
    EXPECT_EQ(clip->GetTextures().GetCount(), 3u);

    // Without one of its textures, the clip plays the others.
    std::filesystem::remove(folder / "Resources/Textures/B.tga");
    clip = nullptr;
    log.Take();
    clip = load();
    EXPECT_EQ(clip->GetTextures().GetCount(), 2u);
    EXPECT_THAT(log.Take(), testing::Contains(Pair(Log::kLoadSave, "Could not load texture")));

    // Version 1 had no duration.
    const std::string file = folder.Read("Resources/TextureClips/Clip.txc");
    const size_t versionOffset = file.find('\2', 4);
    std::string old = file.substr(0, file.size() - 4);
    old[versionOffset] = 1;
    folder.Write("Resources/TextureClips/Clip.txc", old);
    clip = nullptr;
    clip = load();
    ASSERT_TRUE(clip);
    EXPECT_EQ(clip->GetDuration(), 1);

    folder.Write("Resources/TextureClips/Clip.txc", file.substr(0, file.size() - 7));
    clip = nullptr;
    EXPECT_FALSE(load());
}

TEST_F(GFXTextureClipTest, CubeTexturesAreOnlyNames) {
    folder.Write("Resources/TextureCubes/x", "");
    auto cube = Ref<Resource>::Adopt(factory.CreatePersistantResource(Resource::kTextureCube, "Cube"));
    ASSERT_TRUE(cube->Save());
    cube = nullptr;
    EXPECT_TRUE(factory.Get<GFXTextureCube>(Resource::kTextureCube, "Cube"));
    folder.Write("Resources/TextureCubes/Cube.tcm", "Nc");
    EXPECT_FALSE(factory.Get<GFXTextureCube>(Resource::kTextureCube, "Cube"));
}

}  // namespace
}  // namespace Corvane::EngineCore
