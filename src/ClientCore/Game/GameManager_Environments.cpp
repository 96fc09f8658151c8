#include "ClientCore/Game/GameManager.h"

#include <chrono>
#include <cstdlib>
#include <filesystem>

#include "ClientCore/Cache/GameFiles.h"
#include "ClientCore/Messaging/MessageBuilder.h"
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

}  // namespace

void GameManager::SetSavesRoot(const String& path) {
    m_savesRoot = path;
    // A younger one may be what another player writes right now.
    const auto youngest = std::filesystem::file_time_type::clock::now() - std::chrono::hours(1);
    std::error_code error;
    std::filesystem::recursive_directory_iterator file(path.GetText(), error);
    for (; !error && file != std::filesystem::recursive_directory_iterator(); file.increment(error)) {
        std::error_code fileError;
        if (file->path().extension() == ".tmp" && file->last_write_time(fileError) < youngest && !fileError)
            std::filesystem::remove(file->path(), fileError);
    }
}

void GameManager::SetAccountID(uint32_t id) {
    // What waits is the former one's.
    WriteEnvironments();
    m_accountID = id;
}

uint32_t GameManager::GetAccountID() const {
    // A login may be for a session alone, in the middle of a game that goes on with what the device has.
    const bool hasServer = m_game && !m_game->GetCurrentPlayerEnvironmentURL().IsEmpty();
    return hasServer ? m_accountID : 0;
}

GamePlayer* GameManager::GetOwner(const XMLNode& environment) const {
    const String id = MessageBuilder::GetAttribute(environment, {"i", "userId"});
    if (!m_game || id.IsEmpty()) return nullptr;
    const auto number = uint32_t(std::strtoul(id.GetText(), nullptr, 10));
    return number == m_accountID ? m_game->GetCurrentPlayer() : m_game->GetPlayer(number);
}

String GameManager::GetEnvironmentFolder() const {
    return m_savesRoot + GetFileName(GameFiles::GetFolderName(*m_game)) + '/';
}

String GameManager::GetEnvironmentPath(const String& name, uint32_t accountID) const {
    const String account = accountID ? String().Format("_%u/", accountID) : String();
    return GetEnvironmentFolder() + account + GetFileName(name) + ".qms";
}

String GameManager::FindEnvironment(const String& name) const {
    const String path = GetEnvironmentPath(name, GetAccountID());
    return FileUtils::FileExists(path) ? path : GetEnvironmentPath(name, 0);
}

bool GameManager::SaveEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    const String path = GetEnvironmentPath(name, GetAccountID());
    const auto [found, isNew] = m_unwrittenEnvironments.try_emplace(path.GetText());
    UnwrittenEnvironment& environment = found->second;
    SavedEnvironment& saved = environment.content;
    const String former = pattern && isNew ? FindEnvironment(name) : String();
    if (FileUtils::FileExists(former) && !saved.Load(former)) {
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
    environment.name = name;
    environment.patterns.insert(pattern ? pattern : "*");
    if (!pattern) return WriteEnvironment(path, m_unwrittenEnvironments.extract(found).mapped());
    SetVariableStatus(*user, pattern, kSaving);
    return true;
}

void GameManager::WriteEnvironments() {
    for (const auto& [path, environment] : std::exchange(m_unwrittenEnvironments, {}))
        WriteEnvironment(path.c_str(), environment);
}

bool GameManager::WriteEnvironment(const String& path, const UnwrittenEnvironment& environment) {
    FileUtils::CreateDirectory(path.TrimAfterLastSlash());
    // What the server still lacks goes with it.
    EnvironmentServer::Patterns patterns = EnvironmentServer::GetUnsent(path);
    patterns.insert(environment.patterns.begin(), environment.patterns.end());
    const SavedEnvironment& content = environment.content;
    const bool isSaved =
        m_environmentServer ? m_environmentServer->Write(content, patterns, path) : content.Save(path);
    GamePlayer* user = m_game->GetCurrentPlayer();
    if (!user) return isSaved;
    SetVariableStatus(*user, patterns, isSaved ? kReady : kNone);
    if (m_environmentServer)
        m_environmentServer->Save(*user, environment.name, content.variables, patterns, path);
    return isSaved;
}

bool GameManager::LoadEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    WriteEnvironments();
    SavedEnvironment saved;
    const bool isLoaded = saved.Load(FindEnvironment(name));
    Array<std::pair<String, AIVariable>> variables;
    for (uint32_t i = 0; i < saved.variables.GetCount(); ++i) {
        if (Fits(saved.variables.GetKeyAt(i), pattern))
            variables.Add({saved.variables.GetKeyAt(i), saved.variables.GetValueAt(i)});
    }
    user->SetEnvironmentVariables(variables);
    if (isLoaded && !pattern) {
        user->SetEnvironmentTitle(saved.title);
        user->SetEnvironmentDescription(saved.description);
    }
    // What it answers comes later.
    const bool isRequested = m_environmentServer && m_environmentServer->Load(*user, name, pattern);
    return isLoaded || isRequested;
}

}  // namespace Corvane::ClientCore
