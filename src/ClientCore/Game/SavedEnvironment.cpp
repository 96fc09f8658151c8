#include "ClientCore/Game/SavedEnvironment.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <sstream>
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

/// The variables that fit.
std::vector<String> Find(const SavedEnvironment::Variables& variables, const VariableNames& names) {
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

void Set(SavedEnvironment::Variables& variables, const String& name, const AIVariable& value) {
    variables.AddEmpty(name);
    AIVariable* variable = variables.Get(name);
    if (!variable) return;
    *variable = value;
    variable->SetStatus(kReady);
}

void Write(File& file, const SavedEnvironment::Variables& variables) {
    file << variables.GetCount();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        file << variables.GetKeyAt(i);
        variables.GetValueAt(i).Save(file);
    }
}

void Read(File& file, SavedEnvironment::Variables& variables) {
    Array<std::pair<String, AIVariable>> read;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        if (read.AddEmpty() == read.kNone) return;
        file >> read.GetLast().first;
        read.GetLast().second.Load(file);
    }
    variables.AddAll(read);
}

/// Earlier players wrote the names of what was unsent into a file beside the environment, each with a zero
/// behind it, or nothing for all.
String GetOldMark(const String& path) {
    return path + ".unsent";
}

/// What the server had isn't known.
SavedEnvironment::Variables LoadOldMark(const String& path, const SavedEnvironment::Variables& variables) {
    SavedEnvironment::Variables unsent;
    Buffer text;
    if (!FileUtils::FileExists(GetOldMark(path)) || !FileUtils::LoadFileBuffer(GetOldMark(path), text))
        return unsent;
    VariableNames names;
    std::istringstream stream(std::string(reinterpret_cast<const char*>(text.GetData()), text.GetSize()));
    for (std::string name; std::getline(stream, name, '\0');) names.insert(name);
    if (names.empty()) names = {"*"};
    AIVariable unknown;
    unknown.SetStringValue("?");
    for (const String& name : Find(variables, names)) unsent.Add(name, unknown);
    // Those that are gone.
    for (const std::string& name : names)
        if (name.find('*') == name.npos) unsent.Add(name.c_str(), unknown);
    return unsent;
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

/// Opens the content of a user's file; with a warning when it is damaged.
bool Open(File& file, const String& path) {
    if (!FileUtils::FileExists(path) || !file.OpenForLoad(path)) return false;
    // The user's file counts, even where a pack has one of the same name.
    file.GetStream().LoadFromFile(path.GetText());
    if (Unpack(file)) return true;
    // What is cut off has been told.
    if (!file.HasOverrun())
        Log::WarningF(Log::kLoadSave, "File '%s' is no saved environment", path.GetText());
    return false;
}

/// A damaged file may be a later version's, or still be of use to somebody. Gives the new name, if there is
/// one.
String MoveAway(const String& path) {
    if (!FileUtils::FileExists(path)) return {};
    // It may only be that too many files are open.
    const bool isDamaged = Buffer().LoadFromFile(path.GetText()) || access(path.GetText(), R_OK) != 0;
    String kept = path + ".old";
    for (int i = 2; FileUtils::FileExists(kept); ++i) kept.Format("%s.old%i", path.GetText(), i);
    return isDamaged && std::rename(path.GetText(), kept.GetText()) == 0 ? kept : String();
}

}  // namespace

void SetVariableStatus(GamePlayer& user, const VariableNames& names, VariableStatus status,
                       std::optional<VariableStatus> former) {
    for (const String& name : Find(user.GetEnvironment(), names)) {
        AIVariable& variable = *user.GetEnvironment().Get(name);
        const bool isEmpty = variable.GetType() == AIVariable::kNil;
        if (!former || former == variable.GetStatus())
            variable.SetStatus(status == kReady && isEmpty ? kNone : status);
    }
}

bool AreSame(const AIVariable* a, const AIVariable* b) {
    static const AIVariable none;
    if (!a) a = &none;
    if (!b) b = &none;
    if (a->GetType() != b->GetType()) return false;
    // Most are, and their XML takes long.
    const bool isEqual = a->GetNumberValue() == b->GetNumberValue() &&
                         a->GetStringValue() == b->GetStringValue() &&
                         a->GetBooleanValue() == b->GetBooleanValue();
    if (isEqual && a->GetType() <= AIVariable::kBoolean) return true;
    String xml, otherXML;
    MessageBuilder::AiVariableValueToXML(*a, {}, xml);
    MessageBuilder::AiVariableValueToXML(*b, {}, otherXML);
    return xml == otherXML;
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
    file << title << description;
    for (const Variables* list : {&variables, &unsent}) Write(file, *list);
    for (const AIVariable& former : unsent.GetValues()) file << former.GetStatus();
    Buffer content;
    content.Swap(file.GetStream());

    // The disk is slow, and a server seldom has news.
    File old;
    const bool isOpen = Open(old, path);
    if (isOpen && old.GetStream().GetSize() == content.GetSize() &&
        std::memcmp(old.GetStream().GetData(), content.GetData(), content.GetSize()) == 0)
        return true;

    const String kept = isOpen && SavedEnvironment().Load(old) ? String() : MoveAway(path);
    file << kMagic << kVersion << content.GetSize();
    file.WriteCompressedBuffer(content.GetData(), content.GetSize());
    const bool isSaved = file.Close();
    if (isSaved) FileUtils::DeleteFile(GetOldMark(path));
    if (kept.IsEmpty()) return isSaved;
    if (isSaved)
        Log::WarningF(Log::kLoadSave, "What was in its place is kept as '%s'", kept.GetText());
    else
        std::rename(kept.GetText(), path.GetText());
    return isSaved;
}

bool SavedEnvironment::Load(const String& path) {
    File file;
    return Open(file, path) && Load(file);
}

bool SavedEnvironment::Load(File& file) {
    SavedEnvironment loaded;
    file >> loaded.title >> loaded.description;
    Read(file, loaded.variables);
    if (file.GetBytesLeft() > 0) {
        Read(file, loaded.unsent);
        for (AIVariable& former : loaded.unsent.GetValues()) {
            uint16_t status;
            file >> status;
            former.SetStatus(status);
        }
    } else {
        loaded.unsent = LoadOldMark(file.GetPath(), loaded.variables);
    }
    if (file.HasOverrun()) return false;
    *this = std::move(loaded);
    return true;
}

void SavedEnvironment::GiveToUser(GamePlayer& user, const VariableNames& names) const {
    Array<std::pair<String, AIVariable>> given;
    for (const String& name : Find(variables, names)) given.Add({name, *variables.Get(name)});
    user.SetEnvironmentVariables(given);
}

void SavedEnvironment::TakeFromUser(const Variables& user, const VariableNames& names) {
    for (const String& name : Find(user, names)) {
        if (variables.AddEmpty(name)) unsent.AddEmpty(name);
    }
    for (const String& name : Find(variables, names)) {
        const AIVariable* saved = variables.Get(name);
        const AIVariable* value = user.Get(name);
        if (!AreSame(saved, value)) {
            // If it was unsent before, what the server had stands there already.
            unsent.Add(name, *saved);
            AIVariable* former = unsent.Get(name);
            if (former && former->GetStatus() == kSaving) former->SetStatus(kReady);
        }
        if (value)
            Set(variables, name, *value);
        else
            variables.Remove(name);
    }
}

void SavedEnvironment::ForgetServer() {
    unsent.RemoveAll(true);
    for (uint32_t i = 0; i < variables.GetCount(); ++i) unsent.AddEmpty(variables.GetKeyAt(i));
}

void SavedEnvironment::NoteSent() {
    for (uint32_t i = 0; i < unsent.GetCount(); ++i) {
        AIVariable& former = unsent.GetValueAt(i);
        const AIVariable* value = variables.Get(unsent.GetKeyAt(i));
        if (former.GetType() == AIVariable::kNil && value) {
            // The server may have this from now on.
            former = *value;
            former.SetStatus(kNone);
        } else if (former.GetStatus() != kNone) {
            former.SetStatus(kSaving);
        }
    }
}

void SavedEnvironment::TakeFromServer(const Variables& server, const VariableNames& names) {
    for (const String& name : Find(server, names)) {
        const AIVariable& told = *server.Get(name);
        if (AreSame(&told, variables.Get(name))) continue;
        if (const AIVariable* former = unsent.Get(name)) {
            // What is here hasn't arrived.
            if (AreSame(&told, former)) continue;
            // Another device has changed it: after this one, if what is here had gone out, or before this one
            // had it at all.
            const bool isNewer = former->GetStatus() != kReady || former->GetType() == AIVariable::kNil;
            if (!isNewer) {
                Set(unsent, name, told);
                continue;
            }
        }
        if (told.GetType() == AIVariable::kNil)
            variables.Remove(name);
        else
            Set(variables, name, told);
    }
    // The server has what is the same there, or gone on both sides.
    for (uint32_t i = unsent.GetCount(); i-- > 0;) {
        const String& name = unsent.GetKeyAt(i);
        const AIVariable* told = server.Get(name);
        const AIVariable* own = variables.Get(name);
        if (told ? AreSame(told, own) : !own) unsent.RemoveAt(i);
    }
}

VariableNames SavedEnvironment::GetUnsentNames() const {
    VariableNames names;
    for (uint32_t i = 0; i < unsent.GetCount(); ++i) names.insert(unsent.GetKeyAt(i).GetText());
    return names;
}

}  // namespace Corvane::ClientCore
