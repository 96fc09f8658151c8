#include "ClientCore/Game/SavedEnvironment.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ranges>
#include <thread>
#include <vector>

#include "ClientCore/Messaging/MessageBuilder.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr uint32_t kMagic = 'C' | 'V' << 8 | 'E' << 16 | 'N' << 24;
constexpr uint32_t kVersion = 1;
/// Deflate makes no data shorter than this fraction.
constexpr uint64_t kHighestRatio = 1040;

/// The variables that fit, in order.
template <typename Value>
std::vector<String> Find(const StringHashTable<Value>& variables, const VariableNames& names) {
    std::vector<String> found;
    for (const std::string& name : names) {
        const bool isPattern = name.find('*') != name.npos;
        if (!isPattern && variables.Contains(name.c_str())) found.emplace_back(name.c_str());
        for (uint32_t i = 0; isPattern && i < variables.GetCount(); ++i) {
            const String& variable = variables.GetKeyAt(i);
            if (name == "*" || variable.Match(name.c_str())) found.push_back(variable);
        }
    }
    return found;
}

/// Null removes it.
void Set(SavedEnvironment::Variables& variables, const String& name, const AIVariable* value) {
    if (!value) variables.Remove(name);
    if (value) variables.AddEmpty(name);
    AIVariable* variable = variables.Get(name);
    if (!variable) return;
    *variable = *value;
    variable->SetStatus(kReady);
}

void Write(File& file, const String& name, const AIVariable& value) {
    file << name;
    value.Save(file);
}

Array<std::pair<String, AIVariable>> Read(File& file) {
    Array<std::pair<String, AIVariable>> read;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        if (read.AddEmpty() == read.kNone) break;
        file >> read.GetLast().first;
        read.GetLast().second.Load(file);
    }
    return read;
}

bool IsNone(const AIVariable& value) {
    return value.GetType() == AIVariable::kNil;
}

/// None for a variable that isn't there.
const AIVariable& GetValue(const SavedEnvironment::Variables& variables, const String& name) {
    static const AIVariable none;
    const AIVariable* variable = variables.Get(name);
    return variable ? *variable : none;
}

/// Many at once, in the order of their names, which is faster. None removes one.
void SetAll(SavedEnvironment::Variables& variables, const Array<std::pair<String, AIVariable>>& values) {
    variables.AddAll(values);
    for (uint32_t i = values.GetCount(); i-- > 0;) {
        const auto& [name, value] = values[i];
        Set(variables, name, IsNone(value) ? nullptr : &value);
    }
}

/// Whether a server can't tell them apart.
bool AreSame(const AIVariable& a, const AIVariable& b) {
    if (a.GetType() != b.GetType()) return false;
    // Most are, and their XML takes long.
    if (a.GetType() <= AIVariable::kBoolean && a.GetNumberValue() == b.GetNumberValue() &&
        a.GetStringValue() == b.GetStringValue() && a.GetBooleanValue() == b.GetBooleanValue())
        return true;
    String xml, otherXML;
    MessageBuilder::AiVariableValueToXML(a, {}, xml);
    MessageBuilder::AiVariableValueToXML(b, {}, otherXML);
    return xml == otherXML;
}

/// Whether somebody who tells this value is behind.
bool IsFormer(const SavedEnvironment::FormerValues& values, const String& name, const AIVariable& value) {
    const Array<AIVariable>* former = values.Get(name);
    return former && std::ranges::any_of(*former, [&](const AIVariable& one) { return AreSame(one, value); });
}

void AddFormerValue(Array<AIVariable>& former, const AIVariable& value) {
    if (AreSame(former.GetLast(), value)) return;
    former.Add(value);
    // What a server never takes doesn't pile up.
    if (former.GetCount() > 10) former.RemoveAt(1);
}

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

/// Opens the content of a user's file.
SavedEnvironment::FileState Open(File& file, const String& path) {
    if (access(path.GetText(), R_OK) != 0 && errno != ENOENT)
        return errno == EACCES ? SavedEnvironment::kDamaged : SavedEnvironment::kUnknown;
    if (!FileUtils::FileExists(path)) return SavedEnvironment::kMissing;
    // The user's file counts, even where a pack has one of the same name.
    if (!file.OpenForLoad(path) || !FileUtils::LoadFileBuffer(path, file.GetStream()))
        return SavedEnvironment::kUnknown;
    if (Unpack(file)) return SavedEnvironment::kThere;
    // What is cut off has been told.
    if (!file.HasOverrun())
        Log::WarningF(Log::kLoadSave, "File '%s' is no saved environment", path.GetText());
    return SavedEnvironment::kDamaged;
}

/// A damaged file may be a later version's, or still be of use to somebody. Gives the new name, if there is
/// one.
String MoveAway(const String& path) {
    String kept = path + ".old";
    for (int i = 2; FileUtils::FileExists(kept); ++i) kept.Format("%s.old%i", path.GetText(), i);
    return std::rename(path.GetText(), kept.GetText()) == 0 ? kept : String();
}

}  // namespace

void SetVariableStatus(GamePlayer& user, const VariableNames& names, VariableStatus status,
                       std::optional<VariableStatus> former) {
    for (const String& name : Find(user.GetEnvironment(), names)) {
        AIVariable& variable = *user.GetEnvironment().Get(name);
        if (!former || former == variable.GetStatus())
            variable.SetStatus(status == kReady && IsNone(variable) ? kNone : status);
    }
}

SavedEnvironment::Lock::Lock(const String& path)
    : m_folder(open(path.TrimAfterLastSlash().GetText(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    // A player that hangs with the lock is waited for once, and not for ever.
    constexpr int kMostTries = 200;
    static int triesLeft = kMostTries;
    while (flock(m_folder, LOCK_EX | LOCK_NB) != 0) {
        if (errno != EWOULDBLOCK || triesLeft == 0) return;
        --triesLeft;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    triesLeft = kMostTries;
}

SavedEnvironment::Lock::~Lock() {
    close(m_folder);
}

bool SavedEnvironment::Save(const String& path) const {
    File file;
    file.OpenForSave(path);
    file << title << description << variables.GetCount();
    for (uint32_t i = 0; i < variables.GetCount(); ++i)
        Write(file, variables.GetKeyAt(i), variables.GetValueAt(i));
    uint32_t formerCount = 0;
    for (const Array<AIVariable>& former : unsent.GetValues()) formerCount += former.GetCount();
    file << formerCount;
    for (uint32_t i = 0; i < unsent.GetCount(); ++i)
        for (const AIVariable& former : unsent.GetValueAt(i)) Write(file, unsent.GetKeyAt(i), former);
    Buffer content;
    content.Swap(file.GetStream());

    // The disk is slow, and a server seldom has news.
    File old;
    const FileState state = Open(old, path);
    if (state == kUnknown) return false;
    if (state == kThere && old.GetStream().GetSize() == content.GetSize() &&
        std::memcmp(old.GetStream().GetData(), content.GetData(), content.GetSize()) == 0)
        return true;

    const String kept = state == kDamaged ? MoveAway(path) : String();
    file << kMagic << kVersion << content.GetSize();
    file.WriteCompressedBuffer(content.GetData(), content.GetSize());
    const bool isSaved = file.Close();
    if (!isSaved && !kept.IsEmpty()) std::rename(kept.GetText(), path.GetText());
    if (isSaved && !kept.IsEmpty())
        Log::WarningF(Log::kLoadSave, "What was in its place is kept as '%s'", kept.GetText());
    return isSaved;
}

SavedEnvironment::FileState SavedEnvironment::Load(const String& path) {
    File file;
    const FileState state = Open(file, path);
    if (state != kThere) return state;
    SavedEnvironment loaded;
    file >> loaded.title >> loaded.description;
    loaded.variables.AddAll(Read(file));
    if (file.GetBytesLeft() > 0) {
        for (const auto& [name, former] : Read(file)) {
            loaded.unsent.AddEmpty(name);
            loaded.unsent.Get(name)->Add(former);
        }
    }
    if (file.HasOverrun()) return kDamaged;
    *this = std::move(loaded);
    return kThere;
}

void SavedEnvironment::GiveToUser(GamePlayer& user, const VariableNames& names, FormerValues& missed) const {
    Array<std::pair<String, AIVariable>> given;
    for (const String& name : Find(variables, names)) {
        given.Add({name, *variables.Get(name)});
        AIVariable& value = given.GetLast().second;
        value.SetStatus(IsNone(value) ? kNone : kReady);
    }
    user.SetEnvironmentVariables(given);
    // What is gone here goes there, too.
    for (const String& name : Find(missed, names) | std::views::reverse) {
        const bool isBehind = IsFormer(missed, name, GetValue(user.GetEnvironment(), name));
        if (isBehind && !variables.Contains(name)) user.RemoveEnvironmentVariable(name);
        missed.Remove(name);
    }
}

void SavedEnvironment::GiveMissed(Variables& user, FormerValues& missed) const {
    Array<std::pair<String, AIVariable>> given;
    FormerValues left;
    for (uint32_t i = 0; i < missed.GetCount(); ++i) {
        const String& name = missed.GetKeyAt(i);
        const bool isNew = IsNone(missed.GetValueAt(i)[0]);
        if (isNew || IsFormer(missed, name, GetValue(user, name)))
            given.Add({name, GetValue(variables, name)});
        else
            left.Add(name, missed.GetValueAt(i));
    }
    SetAll(user, given);
    missed = std::move(left);
}

void SavedEnvironment::TakeFromUser(const Variables& user, const VariableNames& names, FormerValues& missed) {
    std::vector<String> all = Find(user, names);
    for (String& name : Find(variables, names))
        if (!user.Contains(name)) all.push_back(std::move(name));
    // What is gone on both sides isn't missed any more.
    for (String& name : Find(missed, names))
        if (!user.Contains(name) && !variables.Contains(name)) all.push_back(std::move(name));
    for (const String& name : all) {
        const AIVariable &value = GetValue(user, name), &own = GetValue(variables, name);
        if (IsFormer(missed, name, value)) continue;
        missed.Remove(name);
        if (!AreSame(value, own)) {
            unsent.Add(name, {own});
            Array<AIVariable>& former = *unsent.Get(name);
            // Other devices begin with the same as this one.
            if (former.GetCount() == 1 && IsNone(former[0])) AddFormerValue(former, own);
        }
        Set(variables, name, user.Get(name));
    }
}

void SavedEnvironment::NoteMissed(const Variables& former, FormerValues& missed) const {
    for (uint32_t i = 0; i < former.GetCount(); ++i) {
        const AIVariable& value = former.GetValueAt(i);
        if (!AreSame(value, GetValue(variables, former.GetKeyAt(i)))) missed.Add(former.GetKeyAt(i), {value});
    }
    for (uint32_t i = 0; i < variables.GetCount(); ++i)
        if (!former.Contains(variables.GetKeyAt(i))) missed.Add(variables.GetKeyAt(i), {AIVariable()});
}

void SavedEnvironment::TakeFromServer(const Variables& server, const VariableNames& names,
                                      FormerValues& missed) {
    Array<std::pair<String, AIVariable>> changed;
    for (const String& name : Find(server, names)) {
        const AIVariable &told = GetValue(server, name), &own = GetValue(variables, name);
        if (AreSame(told, own)) continue;
        if (Array<AIVariable>* former = unsent.Get(name)) {
            AIVariable* known = std::ranges::find_if(*former, [&](auto& one) { return AreSame(one, told); });
            if (known != former->end()) {
                // What the server has isn't forgotten, however often it refuses what is newer.
                std::rotate(former->begin(), known, known + 1);
                continue;
            }
            const bool isNew = IsNone((*former)[0]), hasGoneOut = AreSame(former->GetLast(), own);
            if (!isNew && !hasGoneOut) {
                AddFormerValue(*former, told);
                continue;
            }
        }
        missed.Add(name, {own});
        changed.Add({name, told});
    }
    SetAll(variables, changed);
    // The server has what is the same there, or gone on both sides.
    for (uint32_t i = unsent.GetCount(); i-- > 0;) {
        const String& name = unsent.GetKeyAt(i);
        const AIVariable& own = GetValue(variables, name);
        const bool isSame = AreSame(GetValue(server, name), own);
        // Of one that was set back, the value between may still be on its way there.
        const bool isSetBack = IsFormer(unsent, name, own) && !AreSame(unsent.GetValueAt(i).GetLast(), own);
        if (isSame && !isSetBack && (server.Contains(name) || !variables.Contains(name))) unsent.RemoveAt(i);
    }
}

void SavedEnvironment::NoteSent() {
    for (uint32_t i = 0; i < unsent.GetCount(); ++i)
        AddFormerValue(unsent.GetValueAt(i), GetValue(variables, unsent.GetKeyAt(i)));
}

void SavedEnvironment::ForgetRemoved() {
    for (uint32_t i = unsent.GetCount(); i-- > 0;)
        if (!variables.Contains(unsent.GetKeyAt(i)) && IsNone(unsent.GetValueAt(i)[0])) unsent.RemoveAt(i);
}

void SavedEnvironment::ForgetServer() {
    for (uint32_t i = 0; i < variables.GetCount(); ++i) unsent.Add(variables.GetKeyAt(i), {AIVariable()});
    for (Array<AIVariable>& former : unsent.GetValues())
        if (!IsNone(former[0])) former = {AIVariable()};
}

VariableNames SavedEnvironment::GetUnsentNames() const {
    VariableNames names;
    for (uint32_t i = 0; i < unsent.GetCount(); ++i) names.insert(unsent.GetKeyAt(i).GetText());
    return names;
}

}  // namespace Corvane::ClientCore
