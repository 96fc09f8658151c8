#include "ClientCore/Network/QMBIN/QMBINFrame.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace Corvane::ClientCore {

namespace {

using Bytes = std::vector<uint8_t>;

Bytes ToBytes(const std::string& text) {
    return {text.begin(), text.end()};
}

/// Of a record's content; the size goes in front.
Bytes MakeRecord(uint8_t kind, size_t contentSize, int sizeError = 0) {
    Bytes record(2 + contentSize, 'x');
    const size_t size = contentSize + size_t(sizeError);
    record[0] = uint8_t(size);
    record[1] = uint8_t(size >> 8);
    record[2] = kind;
    return record;
}

}  // namespace

TEST(QMBINFrameTest, LooksAsOthersExpect) {
    Bytes bytes;
    const Bytes key = {1, 2, 3, 4};
    QMBINFrame{QMBINFrame::kSystem, 6, QMBINFrame::kPing, key}.AppendTo(bytes);
    EXPECT_EQ(bytes, ToBytes({"SMN3S\4\0\0\0\6\0\0\0\0\1\0\0\1\2\3\4", 21}));

    QMBINFrame frame;
    for (size_t size = 0; size < bytes.size(); ++size)
        EXPECT_EQ(frame.Read({bytes.data(), size}), QMBINFrame::kIncomplete) << size;
    // An editor's frames have another magic; more may follow.
    bytes[2] = 'S';
    bytes.push_back('S');
    ASSERT_EQ(frame.Read(bytes), QMBINFrame::kComplete);
    EXPECT_EQ(frame.GetSize(), 21u);
    EXPECT_EQ(frame.kind, QMBINFrame::kSystem);
    EXPECT_EQ(frame.sender, 6u);
    EXPECT_EQ(frame.target, QMBINFrame::kPing);
    EXPECT_EQ(Bytes(frame.payload.begin(), frame.payload.end()), key);
    EXPECT_EQ(frame.GetNumber(0), 0x04030201u);
    EXPECT_EQ(frame.GetNumber(1), 0u);
}

TEST(QMBINFrameTest, RefusesWhatIsNoFrameBeforeItIsThere) {
    struct Row {
        const char* magic;
        char kind;
        uint32_t size;
        QMBINFrame::Result result;
    };
    const Row rows[] = {
        {"SMN3", 'M', 65537, QMBINFrame::kIncomplete},  {"SMN3", 'M', 65538, QMBINFrame::kBroken},
        {"SMN3", 'B', 65538, QMBINFrame::kBroken},      {"SMN3", 'C', 0xFFFFFFEF, QMBINFrame::kBroken},
        {"SMN3", 'N', 65538, QMBINFrame::kIncomplete},  {"SMN3", 'N', 0xFFFFFFEF, QMBINFrame::kBroken},
        {"SMN3", 'S', 0xFFFFFFFF, QMBINFrame::kBroken}, {"SMN4", 'S', 0, QMBINFrame::kForeign},
        {"\0SMN", 'S', 0, QMBINFrame::kForeign},        {"SMN3", '?', 0, QMBINFrame::kComplete},
    };
    for (const Row& row : rows) {
        Bytes bytes(row.magic, row.magic + 4);
        bytes.push_back(uint8_t(row.kind));
        for (int shift = 0; shift < 32; shift += 8) bytes.push_back(uint8_t(row.size >> shift));
        bytes.resize(QMBINFrame::kHeadSize);
        QMBINFrame frame;
        EXPECT_EQ(frame.Read(bytes), row.result) << row.magic << row.kind << row.size;
    }
}

TEST(QMBINFrameTest, TakesOneEventForUsersAsAMessage) {
    struct Row {
        QMBINFrame::Kind kind;
        Bytes payload;
        bool isSound;
    };
    Bytes twoRecords = MakeRecord(17, 10);
    twoRecords.insert(twoRecords.end(), twoRecords.begin(), twoRecords.end());
    const Row rows[] = {
        {QMBINFrame::kUserMessage, MakeRecord(17, 5), true},
        {QMBINFrame::kUserMessage, MakeRecord(17, 65535), true},
        {QMBINFrame::kSceneMessage, MakeRecord(34, 20), true},
        {QMBINFrame::kSessionMessage, MakeRecord(34, 20), true},
        {QMBINFrame::kSceneMessage, MakeRecord(17, 20), true},
        {QMBINFrame::kSessionMessage, MakeRecord(17, 20), true},
        // It would set a variable.
        {QMBINFrame::kUserMessage, MakeRecord(20, 20), false},
        {QMBINFrame::kUserMessage, MakeRecord(34, 20), false},
        {QMBINFrame::kSceneMessage, MakeRecord(20, 20), false},
        // It would swallow what follows, or be swallowed.
        {QMBINFrame::kUserMessage, MakeRecord(17, 20, 1), false},
        {QMBINFrame::kUserMessage, MakeRecord(17, 20, -1), false},
        {QMBINFrame::kUserMessage, twoRecords, false},
        {QMBINFrame::kUserMessage, MakeRecord(17, 4), false},
        {QMBINFrame::kUserMessage, {}, false},
        {QMBINFrame::kSystem, MakeRecord(17, 20), false},
    };
    for (const Row& row : rows) {
        EXPECT_EQ((QMBINFrame{row.kind, 0, 0, row.payload}.HasRecord()), row.isSound)
            << char(row.kind) << &row - rows;
    }
}

/// Whatever comes, reading ends, and stays within the bytes.
TEST(QMBINFrameTest, ReadsAnything) {
    std::mt19937 random(1);
    for (int run = 0; run < 20000; ++run) {
        Bytes bytes;
        for (int count = int(random() % 4); count >= 0; --count) {
            const char kinds[] = "MBCNS?";
            const Bytes payload =
                MakeRecord(random() % 2 ? 17 : 34, random() % 40 + 1, int(random() % 8 == 0));
            QMBINFrame{QMBINFrame::Kind(kinds[random() % 6]), uint32_t(random()), uint32_t(random()), payload}
                .AppendTo(bytes);
        }
        for (int count = int(random() % 3); count > 0; --count)
            bytes[random() % bytes.size()] = uint8_t(random());
        bytes.resize(random() % (bytes.size() + 1));
        // On the heap by itself, so that a step too far is noticed.
        const Bytes input(bytes);
        std::span<const uint8_t> rest(input);
        QMBINFrame frame;
        uint32_t sum = 0;
        while (frame.Read(rest) == QMBINFrame::kComplete) {
            ASSERT_LE(frame.GetSize(), rest.size());
            for (const uint8_t byte : frame.payload) sum += byte;
            sum += frame.HasRecord() + frame.GetNumber(random() % 50);
            rest = rest.subspan(frame.GetSize());
        }
        ASSERT_GE(sum, 0u);
    }
}

}  // namespace Corvane::ClientCore
