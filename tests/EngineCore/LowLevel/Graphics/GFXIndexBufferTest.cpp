#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"

#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Core/File.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

using IB = GFXIndexBuffer;
using testing::ElementsAre;

Ref<IB> MakeBuffer(std::initializer_list<uint32_t> indices) {
    Ref<IB> buffer = IB::Create(4, IB::kStatic, uint32_t(indices.size()));
    EXPECT_TRUE(buffer->Lock(IB::kWrite));
    std::copy(indices.begin(), indices.end(), reinterpret_cast<uint32_t*>(buffer->GetLocked()));
    buffer->Unlock();
    return buffer;
}

std::vector<uint32_t> GetIndices(const IB& buffer) {
    std::vector<uint32_t> indices;
    for (uint32_t i = 0; i < buffer.GetCount(); ++i) indices.push_back(buffer.GetIndex(i));
    return indices;
}

TEST(GFXIndexBufferTest, NarrowsOnlyWhatFits) {
    const Ref<IB> narrow = MakeBuffer({0, 65535, 3});
    narrow->SetDrawCount(2);
    narrow->Optimize();
    EXPECT_EQ(narrow->GetIndexSize(), 2u);
    EXPECT_EQ(narrow->GetDrawCount(), 2u);
    EXPECT_THAT(GetIndices(*narrow), ElementsAre(0, 65535, 3));
    EXPECT_EQ(narrow->GetLargestIndex(), 65535u);

    const Ref<IB> wide = MakeBuffer({65536, 1});
    wide->Optimize();
    EXPECT_EQ(wide->GetIndexSize(), 4u);
    EXPECT_THAT(GetIndices(*wide), ElementsAre(65536, 1));
}

TEST(GFXIndexBufferTest, KnowsTheLargestIndexOfADraw) {
    const Ref<IB> buffer = MakeBuffer({5, 9, 7});
    EXPECT_EQ(buffer->GetLargestIndex(), 9u);
    buffer->SetDrawCount(1);
    EXPECT_EQ(buffer->GetLargestIndex(), 5u);
    // Scripts write while the frames go on.
    ASSERT_TRUE(buffer->Lock(IB::kWrite));
    for (uint32_t index : {70000, 3}) {
        *reinterpret_cast<uint32_t*>(buffer->GetLocked()) = index;
        EXPECT_EQ(buffer->GetLargestIndex(), index);
    }
    buffer->Unlock();
    EXPECT_EQ(buffer->GetLargestIndex(), 3u);
    buffer->SetDrawCount(0);
    EXPECT_EQ(buffer->GetLargestIndex(), 0u);
    buffer->Resize(0);
    EXPECT_EQ(buffer->GetLargestIndex(), 0u);
}

TEST(GFXIndexBufferTest, CopiesWithAnOffset) {
    const Ref<IB> source = MakeBuffer({5, 6, 7});
    const Ref<IB> target = IB::Create(2, IB::kDynamic, 4);
    ASSERT_TRUE(target->CopyRange(source, 0, 2, 2, 100));
    EXPECT_THAT(GetIndices(*target), ElementsAre(0, 0, 105, 106));
    ASSERT_TRUE(target->CopyRange(target, 2, 0, 2));
    EXPECT_THAT(GetIndices(*target), ElementsAre(105, 106, 105, 106));
    EXPECT_FALSE(target->CopyRange(source, 0, 2, 3));
    EXPECT_FALSE(target->CopyRange(source, 2, 0, 2));
}

TEST(GFXIndexBufferTest, ResizeDrawsAllAgain) {
    const Ref<IB> buffer = MakeBuffer({5, 6, 7});
    buffer->SetDrawCount(1);
    buffer->SetShadowDrawLimit(1);
    ASSERT_TRUE(buffer->Resize(4));
    EXPECT_THAT(GetIndices(*buffer), ElementsAre(5, 6, 7, 0));
    EXPECT_EQ(buffer->GetDrawCount(), 4u);
    EXPECT_EQ(buffer->GetShadowDrawLimit(), 4u);
}

TEST(GFXIndexBufferTest, SavesAndLoads) {
    const Testing::TemporaryFolder folder;
    const String path((folder / "buffers").c_str());
    File file;
    ASSERT_TRUE(file.OpenForSave(path));
    EXPECT_FALSE(IB::CreateEmpty()->Save(file));
    EXPECT_EQ(file.GetSize(), 0u);
    ASSERT_TRUE(MakeBuffer({1, 70000})->Save(file));
    ASSERT_TRUE(MakeBuffer({1, 7})->Save(file));
    // An older record, and two damaged ones: with an unknown index size, and with less than it promises.
    file << 2u << uint8_t(2) << uint16_t(8) << uint16_t(9);
    file << 2u << uint8_t(1) << uint16_t(8);
    file << 0xFFFFFFFFu << uint8_t(1) << 0x7FFFFFFFu << uint8_t(4) << 1u;
    ASSERT_TRUE(file.Close());

    ASSERT_TRUE(file.OpenForLoad(path));
    const Ref<IB> buffer = IB::CreateEmpty();
    ASSERT_TRUE(buffer->Load(file));
    EXPECT_THAT(GetIndices(*buffer), ElementsAre(1, 70000));
    ASSERT_TRUE(buffer->Load(file));
    EXPECT_THAT(GetIndices(*buffer), ElementsAre(1, 7));
    EXPECT_EQ(buffer->GetIndexSize(), 2u) << "what fits is narrowed: only that can be drawn";
    ASSERT_TRUE(buffer->Load(file));
    EXPECT_THAT(GetIndices(*buffer), ElementsAre(8, 9));
    EXPECT_FALSE(buffer->Load(file));
    file.SetPosition(file.GetPosition() + 2);
    EXPECT_FALSE(buffer->Load(file));
    EXPECT_EQ(buffer->GetCount(), 0u);
}

}  // namespace
}  // namespace Corvane::EngineCore
