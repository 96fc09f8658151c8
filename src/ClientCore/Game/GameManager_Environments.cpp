#include "ClientCore/Game/GameManager.h"

#include <chrono>
#include <cstdlib>
#include <cstring>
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

/// Beside the environments of a game: who had one of these last, as a u32.
constexpr const char* kAccountFile = "account";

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
    const bool hasServer = !m_game->GetCurrentPlayerEnvironmentURL().IsEmpty();
    return m_accountID && hasServer ? m_accountID : m_lastAccountID;
}

void GameManager::ReadLastAccount() {
    const String path = GetEnvironmentFolder() + kAccountFile;
    m_lastAccountID = 0;
    Buffer file;
    if (FileUtils::FileExists(path) && file.LoadFromFile(path.GetText()) &&
        file.GetSize() == sizeof(m_lastAccountID))
        std::memcpy(&m_lastAccountID, file.GetData(), sizeof(m_lastAccountID));
}

void GameManager::WriteLastAccount() {
    const uint32_t id = GetAccountID();
    if (id == m_lastAccountID) return;
    m_lastAccountID = id;
    Buffer file;
    file.AddData(sizeof(id), &id);
    FileUtils::CreateDirectory(GetEnvironmentFolder());
    FileUtils::SaveFileBuffer(GetEnvironmentFolder() + kAccountFile, file);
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

bool GameManager::ReadEnvironment(const String& name, SavedEnvironment& environment) const {
    const String path = FindEnvironment(name);
    const bool isRead = environment.Load(path);
    // An account's server counts more than what was played without a login.
    if (path != GetEnvironmentPath(name, GetAccountID())) environment.isAnswered = false;
    return isRead;
}

bool GameManager::SaveEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    const VariableNames names = {pattern ? pattern : "*"};
    const String path = GetEnvironmentPath(name, GetAccountID());
    UnwrittenEnvironment& environment = m_unwrittenEnvironments[path.GetText()];
    environment.name = name;
    environment.names.insert(names.begin(), names.end());
    environment.content.TakeFromUser(user->GetEnvironment(), names);
    environment.content.title = user->GetEnvironmentTitle();
    environment.content.description = user->GetEnvironmentDescription();
    SetVariableStatus(*user, names, kSaving);
    return pattern || WriteEnvironment(path, m_unwrittenEnvironments.extract(path.GetText()).mapped());
}

void GameManager::WriteEnvironments() {
    if (m_game) WriteLastAccount();
    for (const auto& [path, environment] : std::exchange(m_unwrittenEnvironments, {}))
        WriteEnvironment(path.c_str(), environment);
}

bool GameManager::WriteEnvironment(const String& path, const UnwrittenEnvironment& environment) {
    const auto& [name, names, content] = environment;
    const bool isWhole = names.contains("*");
    FileUtils::CreateDirectory(path.TrimAfterLastSlash());
    SavedEnvironment saved;
    bool isSaved = false;
    {
        const SavedEnvironment::Lock lock(path);
        const bool isRead = isWhole ? saved.Load(path) : ReadEnvironment(name, saved);
        saved.TakeFromUser(content.variables, names);
        saved.title = content.title;
        saved.description = content.description;
        // The other variables stay as they were saved, also where they can't be read.
        if (isRead || isWhole || !FileUtils::FileExists(FindEnvironment(name)))
            isSaved = saved.Save(path);
        else
            Log::WarningF(Log::kLoadSave, "Could not write file '%s'", path.GetText());
    }
    GamePlayer* user = m_game->GetCurrentPlayer();
    if (user) SetVariableStatus(*user, names, isSaved ? kReady : kNone);
    if (user && m_environmentServer) m_environmentServer->Save(name, saved);
    return isSaved;
}

bool GameManager::LoadEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    WriteEnvironments();
    SavedEnvironment saved;
    const bool isLoaded = ReadEnvironment(name, saved);
    const VariableNames names = {pattern ? pattern : "*"};
    saved.GiveToUser(*user, names);
    if (isLoaded && !pattern) {
        user->SetEnvironmentTitle(saved.title);
        user->SetEnvironmentDescription(saved.description);
    }
    // What it answers comes later.
    const bool isRequested = m_environmentServer && m_environmentServer->Load(name, names, saved);
    return isLoaded || isRequested;
}

void GameManager::TakeFromServer(const String& path, const SavedEnvironment& known,
                                 const SavedEnvironment::Variables& server, const VariableNames& names) {
    FileUtils::CreateDirectory(path.TrimAfterLastSlash());
    SavedEnvironment::Variables changes;
    SavedEnvironment former;
    {
        const SavedEnvironment::Lock lock(path);
        SavedEnvironment saved;
        if (!saved.Load(path)) saved = known;
        former = saved;
        changes = saved.TakeFromServer(server, names);
        if (!changes.IsEmpty() || !former.isAnswered) saved.Save(path);
    }
    GamePlayer* user = m_game ? m_game->GetCurrentPlayer() : nullptr;
    // Another one may be played by now.
    if (!user || GetEnvironmentPath(user->GetEnvironmentName(), GetAccountID()) != path) return;
    // What was played since the last save is newer.
    const auto isNewer = [&](const auto& change) {
        const AIVariable* played = user->GetEnvironment().Get(change.first);
        return former.isAnswered && played && played->GetStatus() != kLoading &&
               !AreSame(played, former.variables.Get(change.first));
    };
    for (uint32_t i = changes.GetCount(); i-- > 0;) {
        if (isNewer(changes[i])) changes.RemoveAt(i);
    }
    user->SetEnvironmentVariables(changes);
    for (const auto& [name, value] : changes) {
        if (value.GetType() == AIVariable::kNil) user->RemoveEnvironmentVariable(name);
    }
}

void GameManager::TakeEnvironment(const XMLNode& environment) {
    GamePlayer* user = GetOwner(environment);
    if (!user) return;
    const String name = MessageBuilder::GetAttribute(environment, {"n", "name"});
    const bool hasServer = !m_game->GetCurrentPlayerEnvironmentURL().IsEmpty();
    const bool isKept = hasServer && !name.IsEmpty() && user == m_game->GetCurrentPlayer();
    if (!isKept || environment.GetChildCount() == 0)
        MessageBuilder::GamePlayerEnvironmentLoad(environment, *user);
    if (!isKept) return;
    // It comes with a login, and may be older than what its server still lacks.
    user->SetEnvironmentName(name);
    SavedEnvironment saved;
    ReadEnvironment(name, saved);
    saved.GiveToUser(*user, {"*"});
    TakeFromServer(GetEnvironmentPath(name, GetAccountID()), saved,
                   MessageBuilder::ReadVariables(environment, true), {"*"});
}

}  // namespace Corvane::ClientCore
