#include "EngineCore/LowLevel/Resource/FileTag.h"

namespace Corvane::EngineCore {

namespace {

constexpr const char* kTags[] = {"NcP", "NcI", "NcX"};

}  // namespace

void FileTag::Write(File& file, uint8_t headerKind) {
    const bool isKnown = headerKind >= 1 && headerKind <= 3;
    file << kTags[isKnown ? headerKind - 1 : 2];
}

bool FileTag::Read(File& file, uint8_t& headerKind) {
    String tag;
    file >> tag;
    for (uint8_t kind = 1; kind <= 3; ++kind) {
        if (!(tag == kTags[kind - 1])) continue;
        headerKind = kind;
        return true;
    }
    return false;
}

}  // namespace Corvane::EngineCore
