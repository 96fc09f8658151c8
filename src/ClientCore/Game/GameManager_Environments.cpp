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
    Buffer file;
    FileUtils::LoadFileBuffer(GetEnvironmentFolder() + kAccountFile, file);
    m_lastAccountID = 0;
    if (file.GetSize() == sizeof(m_lastAccountID))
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

GameManager::EnvironmentPath GameManager::GetEnvironmentPath(const String& name) const {
    const String folder = GetEnvironmentFolder(), file = GetFileName(name) + ".qms";
    const uint32_t account = GetAccountID();
    const String accountFolder = account ? folder + String().Format("_%u/", account) : folder;
    return {accountFolder + file, folder + file};
}

bool GameManager::ReadEnvironment(const EnvironmentPath& path, SavedEnvironment& environment) const {
    const auto refused = m_refusedEnvironments.find(path.own.GetText());
    const bool isRefused = refused != m_refusedEnvironments.end();
    if (isRefused) environment = refused->second;
    if (isRefused || environment.Load(path.own)) return true;
    if (FileUtils::FileExists(path.own) || !environment.Load(path.former)) return false;
    // An account's server counts more than what was played without a login.
    environment.ForgetServer();
    return true;
}

SavedEnvironment GameManager::ChangeEnvironment(const EnvironmentPath& path,
                                                const std::function<void(SavedEnvironment&)>& change) {
    FileUtils::CreateDirectory(path.own.TrimAfterLastSlash());
    const SavedEnvironment::Lock lock(path.own);
    SavedEnvironment environment;
    ReadEnvironment(path, environment);
    change(environment);
    if (environment.Save(path.own))
        m_refusedEnvironments.erase(path.own.GetText());
    else
        m_refusedEnvironments[path.own.GetText()] = environment;
    return environment;
}

bool GameManager::SaveEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    const VariableNames names = {pattern ? pattern : "*"};
    auto& [savedNames, content] = m_unwrittenEnvironments[name.GetText()];
    savedNames.insert(names.begin(), names.end());
    content.TakeFromUser(user->GetEnvironment(), names);
    content.title = user->GetEnvironmentTitle();
    content.description = user->GetEnvironmentDescription();
    SetVariableStatus(*user, names, kSaving);
    return pattern || WriteEnvironment(name, m_unwrittenEnvironments.extract(name.GetText()).mapped());
}

void GameManager::WriteEnvironments() {
    if (m_game) WriteLastAccount();
    for (const auto& [name, environment] : std::exchange(m_unwrittenEnvironments, {}))
        WriteEnvironment(name.c_str(), environment);
}

bool GameManager::WriteEnvironment(const String& name, const UnwrittenEnvironment& unwritten) {
    const auto& [names, content] = unwritten;
    const EnvironmentPath path = GetEnvironmentPath(name);
    // The other variables stay as they were saved.
    const SavedEnvironment saved = ChangeEnvironment(path, [&](SavedEnvironment& environment) {
        environment.TakeFromUser(content.variables, names);
        environment.title = content.title;
        environment.description = content.description;
    });
    const bool isSaved = !m_refusedEnvironments.contains(path.own.GetText());
    GamePlayer* user = m_game->GetCurrentPlayer();
    if (!user) return isSaved;
    SetVariableStatus(*user, names, isSaved ? kReady : kNone);
    if (!saved.unsent.IsEmpty() && m_environmentServer && m_environmentServer->Save(name))
        SetVariableStatus(*user, saved.GetUnsentNames(), kSaving);
    return isSaved;
}

bool GameManager::LoadEnvironment(GamePlayer* user, const String& name, const char* pattern) {
    WriteEnvironments();
    const VariableNames names = {pattern ? pattern : "*"};
    SavedEnvironment saved;
    const bool isLoaded = ReadEnvironment(GetEnvironmentPath(name), saved);
    saved.GiveToUser(*user, names);
    if (isLoaded && !pattern) {
        user->SetEnvironmentTitle(saved.title);
        user->SetEnvironmentDescription(saved.description);
    }
    // What it answers comes later.
    if (!m_environmentServer || !m_environmentServer->Load(name, names)) return isLoaded;
    // Scripts may wait for one that isn't there yet.
    if (pattern && !String(pattern).Contains("*")) user->AddEnvironmentVariable(pattern);
    SetVariableStatus(*user, names, kLoading);
    return true;
}

SavedEnvironment GameManager::TakeFromServer(const EnvironmentPath& path,
                                             const SavedEnvironment::Variables& server,
                                             const VariableNames& names) {
    // What waits was made from what the device had until now, not from the server's.
    WriteEnvironments();
    SavedEnvironment former;
    const SavedEnvironment saved = ChangeEnvironment(path, [&](SavedEnvironment& environment) {
        former = environment;
        environment.TakeFromServer(server, names);
    });
    GamePlayer* user = m_game ? m_game->GetCurrentPlayer() : nullptr;
    // Another one may be played by now.
    if (!user || GetEnvironmentPath(user->GetEnvironmentName()).own != path.own) return saved;
    // An environment without variables gets one, by which scripts see that it is there.
    if (server.IsEmpty() && user->GetEnvironment().IsEmpty()) user->AddEnvironmentVariable("__Dummy__");
    for (uint32_t i = 0; i < server.GetCount(); ++i) {
        const String& name = server.GetKeyAt(i);
        const AIVariable* before = former.variables.Get(name);
        const AIVariable* now = saved.variables.Get(name);
        if (AreSame(before, now)) continue;
        // What was played since it was confirmed is newer, unless the game waits for the server's.
        const AIVariable* played = user->GetEnvironment().Get(name);
        const bool isLoading = played && played->GetStatus() == kLoading;
        const bool wasConfirmed = !AreSame(before, nullptr) && !former.unsent.Contains(name);
        if (wasConfirmed && !isLoading && !AreSame(played, before)) continue;
        if (now)
            user->SetEnvironmentVariable(name, *now);
        else
            user->RemoveEnvironmentVariable(name);
    }
    return saved;
}

void GameManager::EndTransfer(const EnvironmentPath& path, VariableStatus status) {
    const bool isPlayed = m_game && path.own.BeginsBy(GetEnvironmentFolder());
    GamePlayer* user = isPlayed ? m_game->GetCurrentPlayer() : nullptr;
    if (!user) return;
    SavedEnvironment saved;
    if (status == kSaving) ReadEnvironment(path, saved);
    SetVariableStatus(*user, saved.GetUnsentNames(), kNone, status);
    SetVariableStatus(*user, {"*"}, kReady, status);
}

void GameManager::TakeEnvironment(const XMLNode& environment) {
    GamePlayer* user = GetOwner(environment);
    if (!user) return;
    MessageBuilder::GamePlayerEnvironmentLoad(environment, *user);
    const String name = MessageBuilder::GetAttribute(environment, {"n", "name"});
    const bool hasServer = !m_game->GetCurrentPlayerEnvironmentURL().IsEmpty();
    if (!hasServer || name.IsEmpty() || user != m_game->GetCurrentPlayer()) return;
    // It comes with a login, and may be older than what its server still lacks.
    TakeFromServer(GetEnvironmentPath(name), MessageBuilder::ReadVariables(environment), {"*"})
        .GiveToUser(*user, {"*"});
}

}  // namespace Corvane::ClientCore
