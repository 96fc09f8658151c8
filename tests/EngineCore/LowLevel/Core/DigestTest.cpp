#include <gtest/gtest.h>

#include "EngineCore/LowLevel/Core/Base64.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/Md5.h"
#include "EngineCore/LowLevel/Core/Sha1.h"

namespace Corvane::EngineCore {

namespace {

String Repeat(char character, uint32_t count) {
    String text;
    for (uint32_t i = 0; i < count; ++i) text += character;
    return text;
}

}  // namespace

// Lengths around the end of a block, where the padding needs another one.
TEST(Digest, Md5AndSha1) {
    const struct {
        String text;
        const char *md5, *sha1;
    } cases[] = {
        {"", "d41d8cd98f00b204e9800998ecf8427e", "da39a3ee5e6b4b0d3255bfef95601890afd80709"},
        {"abc", "900150983cd24fb0d6963f7d28e17f72", "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {Repeat('a', 55), "ef1772b6dff9a122358552954ad0df65", "c1c8bbdc22796e28c0e15163d20899b65621d65a"},
        {Repeat('a', 56), "3b0c8ac703f828b04c6c197006d17218", "c2db330f6083854c99d4b5bfb6e8f29f201be699"},
        {Repeat('a', 63), "b06521f39153d618550606be297466d5", "03f09f5b158a7a8cdad920bddc29b81c18a551f5"},
        {Repeat('a', 64), "014842d480b571495a4a0363793f7367", "0098ba824b5c16427bd7a1122a5a442a25ec644d"},
        {Repeat('a', 65), "c743a45e0d2e6a95cb859adae0248435", "11655326c708d70319be2610e8a57d9a5b959d3b"},
        {Repeat('a', 1000), "cabe45dcc9ae5b66ba86600cca6b8ba8", "291e9a6c66994949b57ba5e650361e98fc36b1ba"},
    };
    for (const auto& c : cases) {
        EXPECT_STREQ(Md5::Compute(c.text).GetText(), c.md5);
        EXPECT_STREQ(Sha1::Compute(c.text).GetText(), c.sha1);
    }
}

TEST(Digest, HmacSha1) {
    const struct {
        String message, key;
        const char* expected;
    } cases[] = {
        {"Hi There", Repeat('\x0B', 20), "b617318655057264e28bc0b6fb378c8ef146be00"},
        {"what do ya want for nothing?", "Jefe", "effcdf6ae5eb2fa2d27416d5f184df9c259a7c79"},
        {"", "", "fbdb1d1b18aa6c08324b7d64b71fb76370690e1d"},
        {"message", Repeat('k', 64), "0a0b7a314b101739c3557f6b5e1dd6ab55658970"},
        {"message", Repeat('k', 65), "9e8b701143a82cdc059a72a86230df264354cdb0"},
        // A long message.
        {Repeat('m', 20000), "key", "719ee9543ef70472a07237c7f7ee2ebb7bc054e3"},
    };
    for (const auto& c : cases) EXPECT_STREQ(Sha1::Compute(c.message, c.key).GetText(), c.expected);
}

TEST(Base64, Encodes) {
    const struct {
        const char *text, *expected;
    } cases[] = {{"", ""},
                 {"f", "Zg=="},
                 {"fo", "Zm8="},
                 {"foo", "Zm9v"},
                 {"foob", "Zm9vYg=="},
                 {"foobar", "Zm9vYmFy"},
                 {"\xFF\xFE\xFD", "//79"}};
    for (const auto& c : cases) EXPECT_EQ(Base64::Encode(uint32_t(strlen(c.text)), c.text), c.expected);
}

TEST(Crc32, IsTheStandardOne) {
    EXPECT_EQ(Crc32::Compute("123456789"), 0xCBF43926u);
    EXPECT_EQ(Crc32::Compute(9, "123456789"), 0xCBF43926u);
    EXPECT_EQ(Crc32::Compute(""), 0u);
    EXPECT_EQ(Crc32::Compute(nullptr), 0u);
    EXPECT_EQ(Crc32::Compute(0, nullptr), 0u);
}

}  // namespace Corvane::EngineCore
