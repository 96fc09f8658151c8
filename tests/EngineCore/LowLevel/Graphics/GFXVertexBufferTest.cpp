#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexRing.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {
namespace {

using VB = GFXVertexBuffer;
using testing::ElementsAre;

const String& GetPath() {
    static const Testing::TemporaryFolder folder;
    static const String path((folder / "buffers").c_str());
    return path;
}

/// A buffer with one vertex per position.
Ref<VB> MakeBuffer(VB::VertexFormat format, std::initializer_list<Vector3> positions) {
    Ref<VB> buffer = VB::Create(format, VB::kStatic, uint32_t(positions.size()));
    EXPECT_TRUE(buffer->Lock(VB::kWrite));
    uint32_t i = 0;
    for (const Vector3& position : positions) buffer->GetLocked<Vector3>(VB::kPosition, i++) = position;
    buffer->Unlock();
    return buffer;
}

TEST(GFXVertexBufferTest, FormatsPlaceTheirComponents) {
    struct Row {
        uint8_t format;
        uint32_t stride;
        std::initializer_list<int> offsets;
    };
    const Row rows[] = {
        {2, 40, {0, 12, 24, -1, -1, -1, 32, 36, -1}},  {4, 16, {-1, -1, -1, -1, -1, -1, -1, -1, 0}},
        {14, 60, {0, 12, 28, 36, 44, 24, 52, 56, -1}}, {16, 24, {12, -1, 0, -1, -1, 8, -1, -1, -1}},
        {18, 36, {24, 12, 0, -1, -1, 8, -1, -1, -1}},  {19, 16, {4, -1, -1, -1, -1, 0, -1, -1, -1}},
        {21, 20, {8, -1, 0, -1, -1, -1, -1, -1, -1}},  {99, 0, {-1, -1, -1, -1, -1, -1, -1, -1, -1}},
    };
    for (const Row& row : rows) {
        const Ref<VB> buffer = VB::Create(VB::VertexFormat(row.format), VB::kStatic, 1);
        EXPECT_EQ(buffer->GetStride(), row.stride) << int(row.format);
        std::vector<int> offsets;
        for (int c = 0; c < VB::kComponentCount; ++c) offsets.push_back(buffer->GetOffset(VB::Component(c)));
        EXPECT_THAT(offsets, testing::ElementsAreArray(row.offsets)) << int(row.format);
    }
}

TEST(GFXVertexBufferTest, LocksStayInsideTheBuffer) {
    const Ref<VB> buffer = VB::Create(VB::kPC, VB::kStatic, 10);
    struct Row {
        uint32_t first, count;
        bool locks;
    };
    for (const Row& row : {Row{0, 0, true},
                           {0, 10, true},
                           {9, 1, true},
                           {9, 2, false},
                           {10, 0, false},
                           {5, 0xFFFFFFFF, false}}) {
        EXPECT_EQ(buffer->Lock(VB::kWrite, row.first, row.count), row.locks)
            << row.first << ", " << row.count;
        buffer->Unlock();
    }
    EXPECT_FALSE(VB::Create(VB::kPC, VB::kStatic, 0)->Lock(VB::kRead));
}

TEST(GFXVertexBufferTest, ResizeKeepsTheVertices) {
    const Ref<VB> buffer = MakeBuffer(VB::kPC, {{1, 2, 3}, {4, 5, 6}});
    ASSERT_TRUE(buffer->Resize(3));
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 1), Vector3(4, 5, 6));
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 2), Vector3(0, 0, 0));
    EXPECT_EQ(buffer->GetDrawCount(), 3u);
    ASSERT_TRUE(buffer->Resize(1));
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 0), Vector3(1, 2, 3));
}

TEST(GFXVertexBufferTest, CopyRangeConvertsAndTransforms) {
    const Ref<VB> source = MakeBuffer(VB::kPNTW, {{1, 0, 0}, {2, 0, 0}, {3, 0, 0}});
    source->Lock(VB::kWrite);
    source->GetLocked<Vector3>(VB::kNormal, 1) = {1, 0, 0};
    source->GetLocked<Vector2>(VB::kTexCoord0, 1) = {0.5f, 0.25f};
    source->Unlock();
    const Ref<VB> target = VB::Create(VB::kPNCTT, VB::kStatic, 4);
    target->Lock(VB::kWrite);
    target->GetLocked<uint32_t>(VB::kColor, 3) = 0x11223344;
    target->Unlock();

    Matrix44 transform;
    transform.CreateTransfo({0, 10, 0}, Quaternion(), Vector3(2, 2, 2));
    ASSERT_TRUE(target->CopyRange(source, 1, 3, 1, &transform));
    EXPECT_EQ(target->Get<Vector3>(VB::kPosition, 3), Vector3(4, 10, 0));
    EXPECT_EQ(target->Get<Vector3>(VB::kNormal, 3), Vector3(2, 0, 0));
    EXPECT_EQ(target->Get<Vector2>(VB::kTexCoord0, 3), Vector2(0.5f, 0.25f));
    EXPECT_EQ(target->Get<uint32_t>(VB::kColor, 3), 0x11223344u) << "the source has no colour";

    EXPECT_FALSE(target->CopyRange(source, 2, 0, 2)) << "the source has only one left";
    EXPECT_FALSE(target->CopyRange(source, 0, 3, 2)) << "no room";
    EXPECT_FALSE(target->CopyRange(nullptr, 0, 0, 1));
}

TEST(GFXVertexBufferTest, OptimizingPutsTheStrongestJointsFirst) {
    const Ref<VB> buffer = MakeBuffer(VB::kPNTW, {{}});
    const uint8_t weights[4] = {0, 200, 0, 55};
    const uint8_t joints[4] = {1, 2, 3, 4};
    buffer->Lock(VB::kWrite);
    std::memcpy(&buffer->GetLocked<uint8_t>(VB::kWeights, 0), weights, 4);
    std::memcpy(&buffer->GetLocked<uint8_t>(VB::kJoints, 0), joints, 4);
    buffer->Unlock();
    buffer->CalculateSkinningMaxWeights();
    EXPECT_EQ(buffer->GetSkinningMaxWeights(), 4);

    buffer->OptimizeSkinningData();
    EXPECT_EQ(buffer->GetSkinningMaxWeights(), 2);
    const uint8_t* vertex = buffer->GetData();
    EXPECT_THAT(std::vector<int>(vertex + 32, vertex + 40), ElementsAre(200, 55, 0, 0, 2, 4, 0, 1));
}

TEST(GFXVertexBufferTest, WeldsOnlyWhatIsNear) {
    const Ref<VB> buffer = MakeBuffer(VB::kPNT, {{1, 1, 1}, {1.00009f, 1, 1}, {1.0002f, 1, 1}});
    EXPECT_TRUE(buffer->Compare(0, 1));
    EXPECT_FALSE(buffer->Compare(0, 2));
    EXPECT_FALSE(buffer->Compare(0, 3)) << "there is no such vertex";
    EXPECT_FALSE(MakeBuffer(VB::kPNCT, {{}, {}})->Compare(0, 1)) << "this format is never welded";
    buffer->Lock(VB::kReadWrite);
    buffer->Swap(0, 2);
    buffer->Unlock();
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 0).x, 1.0002f);
}

TEST(GFXVertexBufferTest, FixedPointAndBack) {
    const Ref<VB> buffer = MakeBuffer(VB::kPCT, {{1.5f, -2, 1e9f}});
    buffer->Lock(VB::kWrite);
    buffer->GetLocked<uint32_t>(VB::kColor, 0) = 0xAABBCCDD;
    buffer->Unlock();
    buffer->SetUseFixedPointValues(true);
    buffer->SetUseFixedPointValues(true);
    const auto* words = reinterpret_cast<const int32_t*>(buffer->GetData());
    EXPECT_THAT(std::vector<int32_t>(words, words + 6),
                ElementsAre(98304, -131072, INT32_MAX, 0xAABBCCDD, 0, 0));
    buffer->SetUseFixedPointValues(false);
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 0), Vector3(1.5f, -2, 32768));
}

TEST(GFXVertexBufferTest, ReversedFormatsHoldTheSame) {
    const Ref<VB> buffer = MakeBuffer(VB::kPCT, {{1, 2, 3}, {4, 5, 6}});
    buffer->Lock(VB::kWrite);
    buffer->GetLocked<uint32_t>(VB::kColor, 1) = 0xAABBCCDD;
    buffer->Unlock();
    EXPECT_FALSE(buffer->ChangeVertexFormat(VB::kTNP));
    ASSERT_TRUE(buffer->ChangeVertexFormat(VB::kTCP));
    EXPECT_EQ(buffer->GetOffset(VB::kPosition), 12);
    EXPECT_EQ(buffer->Get<Vector3>(VB::kPosition, 1), Vector3(4, 5, 6));
    EXPECT_EQ(buffer->Get<uint32_t>(VB::kColor, 1), 0xAABBCCDDu);
}

TEST(GFXVertexBufferTest, FindsColoursAndAlpha) {
    const Ref<VB> buffer = VB::Create(VB::kC, VB::kStatic, 2);
    struct Row {
        uint8_t second[4];
        bool color, alpha;
    };
    for (const Row& row :
         {Row{{0, 0, 0, 255}, false, false}, {{0, 1, 0, 255}, true, false}, {{0, 0, 0, 254}, false, true}}) {
        buffer->Lock(VB::kWrite);
        buffer->GetLocked<uint32_t>(VB::kColor, 0) = 0xFF000000;
        std::memcpy(&buffer->GetLocked<uint32_t>(VB::kColor, 1), row.second, 4);
        buffer->Unlock();
        bool color, alpha;
        buffer->AnalyzeColorValues(color, alpha);
        EXPECT_EQ(color, row.color);
        EXPECT_EQ(alpha, row.alpha);
    }
}

TEST(GFXVertexBufferTest, SavesAndLoads) {
    const Ref<VB> buffer = MakeBuffer(VB::kPNTW, {{1, 2, 3}, {4, 5, 6}});
    buffer->Lock(VB::kWrite);
    buffer->GetLocked<uint8_t>(VB::kWeights, 1) = 255;
    buffer->Unlock();
    File file;
    ASSERT_TRUE(file.OpenForSave(GetPath()));
    ASSERT_TRUE(buffer->Save(file));
    EXPECT_EQ(file.GetSize(), 11u + 2 * 40);
    ASSERT_TRUE(file.Close());

    ASSERT_TRUE(file.OpenForLoad(GetPath()));
    const Ref<VB> loaded = VB::CreateEmpty();
    ASSERT_TRUE(loaded->Load(file));
    EXPECT_EQ(loaded->GetFormat(), VB::kPNTW);
    EXPECT_EQ(loaded->GetDrawCount(), 2u);
    EXPECT_EQ(loaded->GetSkinningMaxWeights(), 1);
    EXPECT_EQ(std::memcmp(loaded->GetData(), buffer->GetData(), 80), 0);
}

TEST(GFXVertexBufferTest, ReadsOldAndRefusesDamagedRecords) {
    struct Row {
        const char* what;
        std::vector<uint8_t> record;
        bool loads;
        int format;
    };
    const Row rows[] = {
        {"old, with a colour stream", {1, 0, 0, 0, 4, 77, 1, 2, 3, 4}, true, VB::kC},
        {"old, empty", {0, 0, 0, 0, 32, 1}, true, VB::kPNT},
        {"more vertices than bytes", {0xFF, 0xFF, 0xFF, 0xFF, 1, 0, 0, 0, 0x40, 4, 3, 1, 2, 3, 4}, false, 0},
        {"cut inside its head", {0xFF, 0xFF, 0xFF, 0xFF, 1, 1}, false, 0},
        {"no whole words", {1, 0, 0, 0, 5, 5, 1, 2, 3, 4, 5}, false, 0},
    };
    for (const Row& row : rows) {
        SCOPED_TRACE(row.what);
        File file;
        ASSERT_TRUE(file.OpenForSave(GetPath()));
        file.WriteBuffer(row.record.data(), 1, uint32_t(row.record.size()));
        ASSERT_TRUE(file.Close());
        ASSERT_TRUE(file.OpenForLoad(GetPath()));
        const Ref<VB> buffer = VB::CreateEmpty();
        EXPECT_EQ(buffer->Load(file), row.loads);
        if (row.loads) {
            EXPECT_EQ(buffer->GetFormat(), row.format);
        } else {
            EXPECT_EQ(buffer->GetCount(), 0u);
        }
    }
}

TEST(GFXVertexBufferTest, ShortVerticesLackTheComponentsBehindTheirEnd) {
    File file;
    ASSERT_TRUE(file.OpenForSave(GetPath()));
    file << 1u << uint8_t(12) << uint8_t(VB::kPNT) << Vector3(1, 2, 3);
    ASSERT_TRUE(file.Close());
    ASSERT_TRUE(file.OpenForLoad(GetPath()));
    const Ref<VB> buffer = VB::CreateEmpty();
    ASSERT_TRUE(buffer->Load(file));
    EXPECT_TRUE(buffer->Has(VB::kPosition));
    EXPECT_FALSE(buffer->Has(VB::kNormal));
    EXPECT_FALSE(buffer->Has(VB::kTexCoord0));
    buffer->FlipTexCoords(true, true);
}

TEST(GFXVertexBufferTest, VerticesOfAnyLengthAreSafe) {
    for (uint32_t format = 0; format <= 22; ++format) {
        for (uint32_t stride = 4; stride <= 252; stride += 12) {
            File file;
            ASSERT_TRUE(file.OpenForSave(GetPath()));
            file << 2u << uint8_t(stride) << uint8_t(format);
            for (uint32_t i = 0; i < 2 * stride; ++i) file << uint8_t(i);
            ASSERT_TRUE(file.Close());
            ASSERT_TRUE(file.OpenForLoad(GetPath()));
            const Ref<VB> buffer = VB::CreateEmpty();
            ASSERT_TRUE(buffer->Load(file)) << format << ", " << stride;
            // The sanitizers watch what these touch.
            buffer->SetUseFixedPointValues(true);
            buffer->SetUseFixedPointValues(false);
            buffer->OptimizeSkinningData();
            buffer->Compare(0, 1);
            buffer->ChangeVertexFormat(format == VB::kPNT ? VB::kTNP : VB::kTCP);
        }
    }
}

TEST(GFXVertexRingTest, BatchesFollowEachOtherUntilTheEnd) {
    GFXVertexRing ring;
    EXPECT_EQ(ring.BeginBatch(1), nullptr);
    ASSERT_TRUE(ring.Reserve(VB::kPT, 10));
    struct Row {
        uint32_t count, start;
    };
    // A batch never takes the very last vertex, unless it begins at 0.
    for (const Row& row : {Row{4, 0}, {5, 4}, {1, 0}, {8, 1}, {1, 0}, {9, 0}, {10, 0}}) {
        ASSERT_TRUE(ring.BeginBatch(row.count));
        ring.EndBatch();
        EXPECT_EQ(ring.GetBuffer()->GetDrawFirst(), row.start);
        EXPECT_EQ(ring.GetBuffer()->GetDrawCount(), row.count);
    }
    EXPECT_EQ(ring.BeginBatch(11), nullptr);

    // What was not written stays free.
    ASSERT_TRUE(ring.BeginBatch(8));
    ring.EndBatch(2);
    EXPECT_EQ(ring.GetBuffer()->GetDrawCount(), 2u);
    ASSERT_TRUE(ring.BeginBatch(7));
    EXPECT_EQ(ring.GetBuffer()->GetDrawFirst(), 2u);
    ring.EndBatch();
}

}  // namespace
}  // namespace Corvane::EngineCore
