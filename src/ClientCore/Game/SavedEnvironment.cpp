#include "ClientCore/Game/SavedEnvironment.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>

#include "ClientCore/Messaging/MessageBuilder.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr uint32_t kMagic = 'C' | 'V' << 8 | 'E' << 16 | 'N' << 24;
constexpr uint32_t kVersion = 2;
/// Once there was such a file beside one of which the server lacked something.
constexpr const char* kOldMark = ".unsent";
/// Deflate makes no data shorter than this fraction.
constexpr uint64_t kHighestRatio = 1040;

/// Puts the content in place of the compressed file.
bool Unpack(File& file, uint32_t& version) {
    uint32_t magic, size;
    file >> magic >> version >> size;
    if (magic != kMagic || version < 1 || version > kVersion) return false;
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

bool AreSame(const AIVariable* a, const AIVariable* b) {
    const auto write = [](const AIVariable* variable) {
        String xml;
        MessageBuilder::AiVariableValueToXML(variable ? *variable : AIVariable(), {}, xml);
        return xml;
    };
    return write(a) == write(b);
}

bool Fits(const String& name, const VariableNames& names) {
    const auto fits = [&](const std::string& pattern) {
        return pattern.find('*') != pattern.npos && name.Match(pattern.c_str());
    };
    return names.contains("*") || names.contains(name.GetText()) || std::ranges::any_of(names, fits);
}

void SetVariableStatus(GamePlayer& user, const VariableNames& names, VariableStatus status) {
    GamePlayer::Environment& variables = user.GetEnvironment();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        AIVariable& variable = variables.GetValueAt(i);
        const bool isEmpty = variable.GetType() == AIVariable::kNil;
        if (Fits(variables.GetKeyAt(i), names))
            variable.SetStatus(status == kReady && isEmpty ? kNone : status);
    }
}

SavedEnvironment::Lock::Lock(const String& path)
    : m_folder(open(path.TrimAfterLastSlash().GetText(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    flock(m_folder, LOCK_EX);
}

SavedEnvironment::Lock::~Lock() {
    close(m_folder);
}

bool SavedEnvironment::Save(const String& path) const {
    File file;
    file.OpenForSave(path);
    GamePlayer::Environment all = variables;
    for (const std::string& name : unsent) all.AddEmpty(name.c_str());
    file << title << description << isAnswered << all.GetCount();
    for (uint32_t i = 0; i < all.GetCount(); ++i) {
        file << all.GetKeyAt(i);
        all.GetValueAt(i).Save(file);
        file << uint8_t(unsent.contains(all.GetKeyAt(i).GetText()));
    }
    Buffer content;
    content.Swap(file.GetStream());
    file << kMagic << kVersion << content.GetSize();
    file.WriteCompressedBuffer(content.GetData(), content.GetSize());

    const String kept = MoveUnreadableFile(path);
    const bool isSaved = file.Close();
    if (isSaved) FileUtils::DeleteFile(path + kOldMark);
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

    uint32_t version;
    if (!Unpack(file, version)) {
        // What is cut off has been told.
        if (!file.HasOverrun())
            Log::WarningF(Log::kLoadSave, "File '%s' is no saved environment", path.GetText());
        return false;
    }
    SavedEnvironment loaded;
    Variables variables;
    uint8_t isUnsent = version == 1 && FileUtils::FileExists(path + kOldMark);
    file >> loaded.title >> loaded.description;
    loaded.isAnswered = true;
    if (version > 1) file >> loaded.isAnswered;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        if (variables.AddEmpty() == variables.kNone) return false;
        auto& [name, value] = variables.GetLast();
        file >> name;
        value.Load(file);
        if (version > 1) file >> isUnsent;
        if (isUnsent) loaded.unsent.insert(name.GetText());
        if (isUnsent && value.GetType() == AIVariable::kNil) variables.RemoveAt(variables.GetCount() - 1);
    }
    if (file.HasOverrun()) return false;
    loaded.variables.AddAll(variables);
    *this = std::move(loaded);
    return true;
}

void SavedEnvironment::GiveToUser(GamePlayer& user, const VariableNames& names) const {
    Variables given;
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        if (Fits(variables.GetKeyAt(i), names)) given.Add({variables.GetKeyAt(i), variables.GetValueAt(i)});
    }
    user.SetEnvironmentVariables(given);
}

void SavedEnvironment::TakeFromUser(const GamePlayer::Environment& user, const VariableNames& names) {
    Variables taken;
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        const String& name = variables.GetKeyAt(i);
        if (!Fits(name, names))
            taken.Add({name, variables.GetValueAt(i)});
        else if (!user.Contains(name))
            unsent.insert(name.GetText());
    }
    for (uint32_t i = 0; i < user.GetCount(); ++i) {
        const String& name = user.GetKeyAt(i);
        if (!Fits(name, names)) continue;
        if (!AreSame(variables.Get(name), &user.GetValueAt(i))) unsent.insert(name.GetText());
        taken.Add({name, user.GetValueAt(i)});
    }
    variables.RemoveAll(true);
    variables.AddAll(taken);
}

SavedEnvironment::Variables SavedEnvironment::TakeFromServer(const Variables& server,
                                                             const VariableNames& names) {
    const bool isFirst = !std::exchange(isAnswered, true);
    Variables changes;
    for (const auto& [name, value] : server) {
        const bool isTaken = unsent.contains(name.GetText()) ? isFirst : Fits(name, names);
        if (!isTaken) continue;
        unsent.erase(name.GetText());
        if (AreSame(variables.Get(name), &value)) continue;
        variables.Remove(name);
        if (value.GetType() != AIVariable::kNil) variables.Add(name, value);
        changes.Add({name, value});
    }
    return changes;
}

void SavedEnvironment::Confirm(const SavedEnvironment& sent) {
    for (const std::string& name : sent.unsent) {
        if (AreSame(variables.Get(name.c_str()), sent.variables.Get(name.c_str()))) unsent.erase(name);
    }
}

}  // namespace Corvane::ClientCore
