#include "EngineCore/LowLevel/Core/Sha1.h"

#include <sha1.h>

#include <cstring>

namespace Corvane::EngineCore {

namespace {

const uint8_t* GetBytes(const String& text) {
    return reinterpret_cast<const uint8_t*>(text.GetText());
}

String ComputeBytes(const String& text) {
    SHA1_CTX context;
    SHA1Init(&context);
    SHA1Update(&context, GetBytes(text), text.GetLength());
    uint8_t digest[SHA1_DIGEST_LENGTH];
    SHA1Final(digest, &context);
    return String(reinterpret_cast<const char*>(digest), sizeof(digest));
}

/// The key, filled with zeros to a whole block, with every byte turned by the pad.
String PadKey(const String& key, char pad) {
    char block[SHA1_BLOCK_LENGTH] = {};
    std::memcpy(block, key.GetText(), key.GetLength());
    for (char& c : block) c ^= pad;
    return String(block, sizeof(block));
}

}  // namespace

String Sha1::Compute(const String& text) {
    char digits[SHA1_DIGEST_STRING_LENGTH];
    return SHA1Data(GetBytes(text), text.GetLength(), digits);
}

String Sha1::Compute(const String& message, const String& key) {
    const String blockKey = key.GetLength() > SHA1_BLOCK_LENGTH ? ComputeBytes(key) : key;
    return Compute(PadKey(blockKey, 0x5C) + ComputeBytes(PadKey(blockKey, 0x36) + message));
}

}  // namespace Corvane::EngineCore
