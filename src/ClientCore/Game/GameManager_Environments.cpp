#include "ClientCore/Game/GameManager.h"

#include <cstdio>

#include "ClientCore/Network/EnvironmentServer.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Sha1.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

bool Fits(const String& name, const char* pattern) {
    return !pattern || name.Match(pattern);
}

/// No name leads to another folder, and each one to a file of its own. No encoded name has a '_'.
String GetFileName(const String& name) {
    // Of 255 bytes, the endings of our files and of unfinished ones need up to 34.
    constexpr uint32_t kLongest = 220;
    String encoded = name;
    encoded.URLEncode();
    if (encoded.IsEmpty()) return "_";
    return encoded.GetLength() > kLongest ? "_" + Sha1::Compute(name) : encoded;
}

/// A file that can't be read may be a later version's, or still be of use to somebody.
void KeepUnreadableFile(const String& path) {
    if (!FileUtils::FileExists(path) || SavedEnvironment().Load(path)) return;
    String kept = path + ".old";
    for (int i = 2; FileUtils::FileExists(kept); ++i) kept.Format("%s.old%i", path.GetText(), i);
    if (std::rename(path.GetText(), kept.GetText()) == 0)
        Log::WarningF(Log::kLoadSave, "It is kept as '%s'", kept.GetText());
}

}  // namespace

String GameManager::GetEnvironmentPath(const String& name) const {
    return m_savesRoot + GetFileName(m_game->GetName()) + '/' + GetFileName(name) + ".qms";
}

bool GameManager::SaveEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    const String path = GetEnvironmentPath(name);
    const auto [found, isNew] = m_unwrittenEnvironments.try_emplace(path.GetText());
    UnwrittenEnvironment& environment = found->second;
    SavedEnvironment& saved = environment.content;
    if (!pattern) {
        KeepUnreadableFile(path);
        saved.variables.RemoveAll(true);
    } else if (isNew && FileUtils::FileExists(path) && !saved.Load(path)) {
        m_unwrittenEnvironments.erase(found);
        Log::WarningF(Log::kLoadSave, "Could not write file '%s'", path.GetText());
        SetVariableStatus(*user, pattern, kNone);
        return false;
    }

    // The other variables stay as they were saved.
    for (uint32_t i = saved.variables.GetCount(); i-- > 0;) {
        if (Fits(saved.variables.GetKeyAt(i), pattern)) saved.variables.RemoveAt(i);
    }
    const GamePlayer::Environment& variables = user->GetEnvironment();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        if (Fits(variables.GetKeyAt(i), pattern))
            saved.variables.Add(variables.GetKeyAt(i), variables.GetValueAt(i));
    }
    saved.title = user->GetEnvironmentTitle();
    saved.description = user->GetEnvironmentDescription();
    environment.userID = user->GetID();
    environment.name = name;
    environment.isWhole = !pattern;
    if (!pattern) return WriteEnvironment(path, m_unwrittenEnvironments.extract(found).mapped());
    environment.patterns.insert(pattern);
    SetVariableStatus(*user, pattern, kSaving);
    return true;
}

void GameManager::WriteEnvironments() {
    for (const auto& [path, environment] : std::exchange(m_unwrittenEnvironments, {}))
        WriteEnvironment(path.c_str(), environment);
}

bool GameManager::WriteEnvironment(const String& path, const UnwrittenEnvironment& environment) {
    FileUtils::CreateDirectory(path.TrimAfterLastSlash());
    const bool isSaved = environment.content.Save(path);
    GamePlayer* user = m_game->GetPlayer(environment.userID);
    if (!user) return isSaved;
    const std::set<std::string>& patterns = environment.patterns;
    for (const std::string& pattern : patterns)
        SetVariableStatus(*user, pattern.c_str(), isSaved ? kReady : kNone);
    if (m_environmentServer) {
        const bool isOnePattern = !environment.isWhole && patterns.size() == 1;
        m_environmentServer->Save(*user, environment.name, environment.content.variables,
                                  isOnePattern ? patterns.begin()->c_str() : nullptr, path);
    }
    return isSaved;
}

bool GameManager::LoadEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    WriteEnvironments();
    SavedEnvironment saved;
    const bool isLoaded = saved.Load(GetEnvironmentPath(name));
    for (uint32_t i = 0; i < saved.variables.GetCount(); ++i) {
        if (Fits(saved.variables.GetKeyAt(i), pattern))
            user->SetEnvironmentVariable(saved.variables.GetKeyAt(i), saved.variables.GetValueAt(i));
    }
    if (isLoaded && !pattern) {
        user->SetEnvironmentTitle(saved.title);
        user->SetEnvironmentDescription(saved.description);
    }
    // What it answers comes later.
    const bool isRequested =
        m_environmentServer && m_environmentServer->Load(*user, name, pattern, GetEnvironmentPath(name));
    return isLoaded || isRequested;
}

}  // namespace Corvane::ClientCore
