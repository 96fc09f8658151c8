#include "EngineCore/LowLevel/Core/PakFile.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <string>

#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

class PakFileTest : public ::testing::Test {
protected:
    PakFileTest() {
        std::string noise(1000, ' ');
        std::mt19937 random;
        for (char& byte : noise) byte = char(random());
        std::string script;
        for (int i = 0; i < 300; ++i) script += "print ( " + std::to_string(i * i) + " )\n";
        m_contents = {
            {"Games/Sample.gam", "the game"},
            {"Resources/Textures/noise.dds", noise},
            {"Resources/Scripts/long.lua", script},
            {"empty", ""},
        };
        for (const auto& [name, content] : m_contents) m_folder.Write("game/" + name, content);
    }

    /// The bytes of a pack of the folder.
    std::string Build() {
        PakFileWriter writer;
        EXPECT_TRUE(writer.AddDirectory((m_folder / "game").c_str()));
        EXPECT_TRUE(writer.Write((m_folder / "pack").c_str(), "Sample"));
        return m_folder.Read("pack");
    }

    String Write(const std::string& content) { return m_folder.Write("pack", content).c_str(); }

    static std::string ReadEntry(const PakFile& pack, const std::string& name) {
        Buffer content;
        if (!pack.ReadEntry(name.c_str(), content)) return "none";
        return {reinterpret_cast<const char*>(content.GetData()), content.GetSize()};
    }

    Testing::TemporaryFolder m_folder;
    Testing::LogCapture m_log;
    std::map<std::string, std::string> m_contents;
};

TEST_F(PakFileTest, HoldsAFolder) {
    const std::string bytes = Build();
    EXPECT_LT(bytes.size(), 3000u);
    EXPECT_EQ(bytes.find("game"), std::string::npos);

    // The same pack, with something before it and behind it.
    for (const std::string& head : {std::string(), std::string("a cache header")}) {
        const String path = Write(head + bytes + "more");
        const auto offset = uint32_t(head.size());
        String gameName;
        PakFile pack;
        ASSERT_TRUE(PakFile::IsValid(path, offset));
        ASSERT_TRUE(pack.LoadPakFile(path, gameName, "gam", offset));
        EXPECT_STREQ(gameName.GetText(), "Games/Sample.gam");
        EXPECT_STREQ(pack.GetName().GetText(), "Sample");
        for (const auto& [name, content] : m_contents) {
            EXPECT_EQ(ReadEntry(pack, name), content) << name;
            EXPECT_EQ(pack.GetCRC(name.c_str()), Crc32::Compute(uint32_t(content.size()), content.data()));
        }
        EXPECT_EQ(ReadEntry(pack, "games/sample.gam"), "none");
        ASSERT_TRUE(pack.LoadPakFile(path, gameName, "scn", offset));
        EXPECT_TRUE(gameName.IsEmpty());
    }
    EXPECT_TRUE(m_log.Take().empty());
}

TEST_F(PakFileTest, KnowsEntriesBehindItsOwnName) {
    Build();
    String gameName;
    PakFile pack;
    ASSERT_TRUE(pack.LoadPakFile((m_folder / "pack").c_str(), gameName, "gam"));
    pack.SetName("http://host/Extra");
    EXPECT_TRUE(pack.Contains("http://host/Extra/Games/Sample.gam"));
    EXPECT_TRUE(pack.Contains("Games/Sample.gam"));
    EXPECT_FALSE(pack.Contains("http://host/ExtraGames/Sample.gam"));
    EXPECT_FALSE(pack.Contains("Sample/Games/Sample.gam"));
}

TEST_F(PakFileTest, RefusesASecondEntryOfAName) {
    PakFileWriter writer;
    EXPECT_TRUE(writer.AddEntry("a", Buffer()));
    EXPECT_FALSE(writer.AddEntry("./a", Buffer()));
    // Two names with the same CRC-32.
    EXPECT_TRUE(writer.AddEntry("plumless", Buffer()));
    EXPECT_FALSE(writer.AddEntry("buckeroo", Buffer()));
    EXPECT_FALSE(writer.AddDirectory("/no/such/folder"));
    EXPECT_EQ(m_log.Take().size(), 3u);
}

TEST_F(PakFileTest, RefusesWhatIsCutOff) {
    const std::string bytes = Build();
    for (size_t size = 0; size < bytes.size(); size += size < 400 ? 1 : 97) {
        const String path = Write(bytes.substr(0, size));
        String gameName;
        PakFile pack;
        EXPECT_FALSE(PakFile::IsValid(path)) << size;
        EXPECT_TRUE(m_log.Take().empty());
        EXPECT_FALSE(pack.LoadPakFile(path, gameName, "gam")) << size;
        EXPECT_EQ(m_log.Take().size(), 1u) << size;
    }
    EXPECT_FALSE(PakFile::IsValid((m_folder / "missing").c_str()));
    EXPECT_FALSE(PakFile::IsValid(m_folder.GetPath().c_str()));
    EXPECT_FALSE(PakFile::IsValid((m_folder / "pack").c_str(), 0xFFFFFFFF));
}

TEST_F(PakFileTest, NoDamageGoesUnseen) {
    const std::string bytes = Build();
    // Every byte of the header and the table, and some of the data.
    for (size_t i = 0; i < bytes.size(); i += i < 300 ? 1 : 29) {
        std::string damaged = bytes;
        damaged[i] ^= 0x10;
        String gameName;
        PakFile pack;
        bool isWhole = pack.LoadPakFile(Write(damaged), gameName, "gam");
        for (const auto& [name, content] : m_contents) isWhole = isWhole && ReadEntry(pack, name) == content;
        EXPECT_FALSE(isWhole) << i;
        EXPECT_EQ(m_log.Take().size(), 1u) << i;
    }
}

/// A table that lies has a right check value: whoever writes it can compute that too.
TEST_F(PakFileTest, ChecksWhatTheTableSays) {
    constexpr size_t kHeaderSize = 20;
    const std::string bytes = Build();
    uint32_t dataOffset;
    bytes.copy(reinterpret_cast<char*>(&dataOffset), 4, 16);
    std::mt19937 random;
    for (int i = 0; i < 1000; ++i) {
        std::string lie = bytes;
        const size_t at =
            random() % 2 ? 12 + random() % 4 : kHeaderSize + random() % (dataOffset - kHeaderSize);
        lie[at] = char(random());
        const uint32_t crc = Crc32::Compute(dataOffset - kHeaderSize, lie.data() + kHeaderSize);
        lie.replace(8, 4, reinterpret_cast<const char*>(&crc), 4);
        String gameName;
        PakFile pack;
        if (!pack.LoadPakFile(Write(lie), gameName, "gam")) continue;
        for (const auto& [name, content] : m_contents) ReadEntry(pack, name);
    }
}

}  // namespace Corvane::EngineCore
