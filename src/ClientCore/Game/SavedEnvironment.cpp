#include "ClientCore/Game/SavedEnvironment.h"

#include <unistd.h>

#include <cstdio>

#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr uint32_t kMagic = 'C' | 'V' << 8 | 'E' << 16 | 'N' << 24;
constexpr uint32_t kVersion = 1;
/// Deflate makes no data shorter than this fraction.
constexpr uint64_t kHighestRatio = 1040;

/// Puts the content in place of the compressed file.
bool Unpack(File& file) {
    uint32_t magic, version, size;
    file >> magic >> version >> size;
    if (magic != kMagic || version != kVersion) return false;
    Buffer content;
    const bool isPossible = size > 0 && size <= kHighestRatio * file.GetBytesLeft();
    if (!isPossible || !content.SetDataSize(size) || !file.ReadCompressedBuffer(content.GetData(), size))
        return false;
    file.GetStream().Swap(content);
    file.SetPosition(0);
    return true;
}

/// A damaged file may be a later version's, or still be of use to somebody. Gives the new name of one.
String MoveUnreadableFile(const String& path) {
    if (!FileUtils::FileExists(path) || SavedEnvironment().Load(path)) return {};
    // It may only be that too many files are open.
    const bool isDamaged = Buffer().LoadFromFile(path.GetText()) || access(path.GetText(), R_OK) != 0;
    String kept = path + ".old";
    for (int i = 2; FileUtils::FileExists(kept); ++i) kept.Format("%s.old%i", path.GetText(), i);
    return isDamaged && std::rename(path.GetText(), kept.GetText()) == 0 ? kept : String();
}

}  // namespace

void SetVariableStatus(GamePlayer& user, const char* pattern, VariableStatus status) {
    GamePlayer::Environment& variables = user.GetEnvironment();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        AIVariable& variable = variables.GetValueAt(i);
        const bool isEmpty = variable.GetType() == AIVariable::kNil;
        if (variables.GetKeyAt(i).Match(pattern))
            variable.SetStatus(status == kReady && isEmpty ? kNone : status);
    }
}

void SetVariableStatus(GamePlayer& user, const std::set<std::string>& patterns, VariableStatus status) {
    for (const std::string& pattern : patterns) SetVariableStatus(user, pattern.c_str(), status);
}

bool SavedEnvironment::Save(const String& path) const {
    File file;
    file.OpenForSave(path);
    file << title << description << variables.GetCount();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        file << variables.GetKeyAt(i);
        variables.GetValueAt(i).Save(file);
    }
    Buffer content;
    content.Swap(file.GetStream());
    file << kMagic << kVersion << content.GetSize();
    file.WriteCompressedBuffer(content.GetData(), content.GetSize());

    const String kept = MoveUnreadableFile(path);
    const bool isSaved = file.Close();
    if (kept.IsEmpty()) return isSaved;
    if (isSaved)
        Log::WarningF(Log::kLoadSave, "What was in its place is kept as '%s'", kept.GetText());
    else
        std::rename(kept.GetText(), path.GetText());
    return isSaved;
}

bool SavedEnvironment::Load(const String& path) {
    File file;
    if (!FileUtils::FileExists(path) || !file.OpenForLoad(path)) return false;
    // The user's file counts, even where a pack has one of the same name.
    file.GetStream().LoadFromFile(path.GetText());

    if (!Unpack(file)) {
        // What is cut off has been told.
        if (!file.HasOverrun())
            Log::WarningF(Log::kLoadSave, "File '%s' is no saved environment", path.GetText());
        return false;
    }
    SavedEnvironment loaded;
    Array<std::pair<String, AIVariable>> variables;
    uint32_t count;
    for (file >> loaded.title >> loaded.description >> count; count > 0 && !file.HasOverrun(); --count) {
        if (variables.AddEmpty() == variables.kNone) return false;
        file >> variables.GetLast().first;
        variables.GetLast().second.Load(file);
    }
    if (file.HasOverrun()) return false;
    loaded.variables.AddAll(variables);
    *this = std::move(loaded);
    return true;
}

}  // namespace Corvane::ClientCore
