#include "ClientCore/Cache/CacheFileHeader.h"

#include <gtest/gtest.h>

#include <ctime>

#include "ClientCore/Network/HTTP/HTTPResponse.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr const char* kSite = "https://cdn.test:81";

std::string Encode(const char* name, const char* url, const std::string& fields) {
    const HTTPResponse response = {200, ("HTTP/1.1 200 OK\r\n" + fields + "\r\n").c_str(), kSite};
    const Buffer header = CacheFileHeader(CacheFileHeader::GetSource(name, url), response).Encode();
    return {reinterpret_cast<const char*>(header.GetData()), header.GetSize()};
}

}  // namespace

TEST(CacheFileHeaderTest, TellsWhereAFileCameFrom) {
    const Testing::TemporaryFolder folder;
    const std::string fields =
        "Last-Modified: Fri, 25 Dec 2026 14:38:56 GMT\r\netag: W/\"5\"\r\nContent-Length: 4\r\n";
    const std::string longURL = "https://h/" + std::string(300, 'x') + ".qmk";
    const struct {
        const char* name;
        const char* url;
        std::string fields;
        const char* tag;
    } kCases[] = {
        {"http://h/a.qmk", "http://h/a.qmk", fields, "W/\"5\""},
        {"Resources/Textures/Photo.jpg", "http://h/a.jpg", fields, "W/\"5\""},
        {longURL.c_str(), longURL.c_str(), fields, "W/\"5\""},
        {"https://me:secret@h/a", "https://me:secret@h/a", fields, "W/\"5\""},
        {"a\nb", "http://h/?key=secret", fields, "W/\"5\""},
        {"a", "http://h/a", "ETag: " + std::string(300, 'e') + "\r\nContent-Length: 4\r\n", ""},
    };
    for (const auto& file : kCases) {
        const std::string head = Encode(file.name, file.url, file.fields);
        EXPECT_LE(head.size(), CacheFileHeader::kMaxSize);
        EXPECT_EQ(head.find("secret"), head.npos);
        const CacheFileHeader header(folder.Write("file", head + "data").c_str());
        EXPECT_EQ(header.kind, CacheFileHeader::kWebFile) << file.name;
        EXPECT_EQ(header.size, head.size());
        EXPECT_EQ(header.source, CacheFileHeader::GetSource(file.name, file.url));
        EXPECT_EQ(header.site, kSite);
        EXPECT_TRUE(header.HasName(file.name));
        EXPECT_FALSE(header.HasName("other"));
        EXPECT_EQ(header.eTag, file.tag);
        EXPECT_FALSE(header.IsTooOld());
        for (size_t size = 0; size < head.size() + 4; ++size) {
            const CacheFileHeader cut(folder.Write("file", (head + "data").substr(0, size)).c_str());
            EXPECT_EQ(cut.kind, CacheFileHeader::kNone) << size;
        }
        for (size_t i = 0; i < head.size(); ++i) {
            std::string noise = head + "data";
            noise[i] = char(0xFF);
            const CacheFileHeader damaged(folder.Write("file", noise).c_str());
            EXPECT_LE(damaged.size, CacheFileHeader::kMaxSize);
        }
    }
}

TEST(CacheFileHeaderTest, ReadsWhatOtherPlayersWrite) {
    const Testing::TemporaryFolder folder;
    // They keep the blank behind a field's name.
    const std::string head("QMC2\5\0\0\0\x1D\0\3a/b\5 Fri,\4 \"5\"\2 4\n", 29);
    const CacheFileHeader header(folder.Write("file", head + "data").c_str());
    EXPECT_EQ(header.kind, CacheFileHeader::kWebFile);
    EXPECT_EQ(header.day, 5);
    EXPECT_EQ(header.lastModified + header.eTag, "Fri,\"5\"");
}

TEST(CacheFileHeaderTest, KnowsWhatIsOld) {
    CacheFileHeader header;
    const std::time_t now = std::time(nullptr);
    const int today = std::localtime(&now)->tm_yday;
    // The date may go back, as on a journey.
    for (const int age : {0, 1, 30, 31, 200, -1, -2}) {
        header.day = (today - age + 365) % 365;
        EXPECT_EQ(header.IsTooOld(), age > 30) << age;
    }
    for (const int32_t day : {INT32_MIN, INT32_MAX, 100000, -100000}) {
        header.day = day;
        EXPECT_TRUE(header.IsTooOld()) << day;
    }
}

}  // namespace Corvane::ClientCore
