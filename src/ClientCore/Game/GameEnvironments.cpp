#include "ClientCore/Game/GameEnvironments.h"

#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <utility>

#include "ClientCore/Cache/GameFiles.h"
#include "ClientCore/Messaging/MessageBuilder.h"
#include "ClientCore/Network/EnvironmentServer.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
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

VariableNames GetNames(const GameEnvironments::Pattern& pattern) {
    return {pattern ? pattern->GetText() : "*"};
}

}  // namespace

void GameEnvironments::SetRoot(const String& path) {
    m_root = path;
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

void GameEnvironments::SetGame(Game* game) {
    WriteAll();
    for (auto& [path, known] : m_known) {
        // The disk may have room by now.
        if (known.isRefused) Change(path, [](SavedEnvironment&) {});
        known.missed.RemoveAll(true);
        known.sent.clear();
    }
    std::erase_if(m_known, [](const auto& one) { return !one.second.isRefused && !one.second.unwritten; });
    m_game = game;
    m_ownerID = 0;
    // What has come was for the former one.
    m_xml.Empty();
    if (!game) return;
    m_beginning = game->GetContent().playerInitialEnvironment;

    Buffer account;
    FileUtils::LoadFileBuffer(GetFolder() + kAccountFile, account);
    m_lastAccountID = 0;
    m_isAccountWritten = true;
    if (account.GetSize() == sizeof(m_lastAccountID))
        std::memcpy(&m_lastAccountID, account.GetData(), sizeof(m_lastAccountID));

    Game::HostCallbacks& callbacks = game->GetHostCallbacks();
    callbacks.saveEnvironment = [this](GamePlayer* user, const String& name) { return Save(user, name); };
    callbacks.loadEnvironment = [this](GamePlayer* user, const String& name) { return Load(user, name); };
    callbacks.saveEnvironmentVariable = std::bind_front(&GameEnvironments::Save, this);
    callbacks.loadEnvironmentVariable = std::bind_front(&GameEnvironments::Load, this);
}

void GameEnvironments::RunOneFrame() {
    if (m_xml.IsEmpty()) return;
    const XMLDoc& document = m_xml.GetDocument();
    for (const XMLNode* root = document.FirstChildElement(); root; root = root->NextSiblingElement()) {
        const XMLNode* environment = root->FirstChildElement("VE");
        if (environment && !TakeXML(*environment)) return;
    }
    m_xml.Empty();
}

void GameEnvironments::SetAccountID(uint32_t id) {
    // What waits is the former one's.
    WriteAll();
    m_accountID = id;
    UpdateAccount();
}

uint32_t GameEnvironments::GetAccountID() const {
    // A login may be for a session alone, in the middle of a game that goes on with what the device has.
    return m_accountID && HasServer() ? m_accountID : m_lastAccountID;
}

bool GameEnvironments::HasServer() const {
    return m_game && !m_game->GetCurrentPlayerEnvironmentURL().IsEmpty();
}

void GameEnvironments::UpdateAccount() {
    if (!m_game) return;
    const uint32_t id = GetAccountID(), former = m_ownerID;
    if (id != m_lastAccountID) WriteLastAccount();
    GamePlayer* user = m_game->GetCurrentPlayer();
    if (!user || former == id) return;
    // Whoever logs in goes on with what is nobody's.
    if (former || id == m_accountID) SetOwner(*user, id);
    if (!former) return;
    // Another one begins as in a new game.
    user->GetEnvironment() = m_beginning;
    SetVariableStatus(*user, {"*"}, kReady);
    user->SetEnvironmentTitle("");
    user->SetEnvironmentDescription("");
    LoadFile(*user, user->GetEnvironmentName(), {});
}

void GameEnvironments::SetOwner(GamePlayer& user, uint32_t id) {
    const SavedEnvironment::Variables& variables = user.GetEnvironment();
    if (m_known.empty()) m_beginning = variables;
    // What has come since counts as it is now.
    if (!m_ownerID && id) {
        // What was saved without a login comes from its file, for whoever has none of his own.
        const String path = GetPath(user.GetEnvironmentName()).former;
        const auto known = m_known.find({path, path});
        const bool isSaved = known != m_known.end() && known->second.saved;
        Array<std::pair<String, AIVariable>> added;
        for (uint32_t i = 0; i < variables.GetCount(); ++i) {
            const String& name = variables.GetKeyAt(i);
            if (!isSaved || !known->second.saved->variables.Contains(name))
                added.Add({name, variables.GetValueAt(i)});
        }
        m_beginning.AddAll(added);
    }
    m_ownerID = id;
}

void GameEnvironments::WriteLastAccount() {
    m_lastAccountID = GetAccountID();
    Buffer file;
    file.AddData(sizeof(m_lastAccountID), &m_lastAccountID);
    m_isAccountWritten = FileUtils::SaveFileBuffer(GetFolder() + kAccountFile, file);
}

String GameEnvironments::GetFolder() const {
    return m_root + GetFileName(GameFiles::GetFolderName(*m_game)) + '/';
}

GameEnvironments::Path GameEnvironments::GetPath(const String& name) const {
    const String folder = GetFolder(), file = GetFileName(name) + ".qms";
    const uint32_t account = GetAccountID();
    const String accountFolder = account ? folder + String().Format("_%u/", account) : folder;
    return {accountFolder + file, folder + file};
}

GamePlayer* GameEnvironments::GetPlayer(const Path& path) const {
    return m_game && path.own.BeginsBy(GetFolder()) ? m_game->GetCurrentPlayer() : nullptr;
}

SavedEnvironment::FileState GameEnvironments::Read(const Path& path) {
    using enum SavedEnvironment::FileState;
    Known& known = m_known[path];
    if (known.isRefused) return kThere;
    SavedEnvironment environment;
    auto state = environment.Load(path.own);
    const bool isDiskAway = state == kMissing && !FileUtils::CreateDirectory(path.own.TrimAfterLastSlash());
    if (known.saved && (state == kUnknown || isDiskAway)) return kThere;
    if (known.isRead && state == kThere)
        environment.NoteMissed(known.saved ? known.saved->variables : SavedEnvironment::Variables(),
                               known.missed);
    known.isRead = state != kUnknown;
    if (state == kMissing && path.own != path.former) {
        const Path former = {path.former, path.former};
        state = Read(former);
        if (state == kThere) environment = *m_known[former].saved;
        // An account's server counts more than what was played without a login.
        environment.ForgetServer();
    }
    known.saved.reset();
    if (state == kThere) known.saved = std::move(environment);
    return state;
}

bool GameEnvironments::Change(const Path& path, const std::function<void(SavedEnvironment&)>& change) {
    FileUtils::CreateDirectory(path.own.TrimAfterLastSlash());
    const SavedEnvironment::Lock lock(path.own);
    if (Read(path) == SavedEnvironment::kUnknown) return false;
    Known& known = m_known[path];
    if (!known.saved) known.saved.emplace();
    change(*known.saved);
    known.isRefused = !known.saved->Save(path.own);
    // The disk has room again.
    if (!known.isRefused && m_game && !m_isAccountWritten) WriteLastAccount();
    return true;
}

bool GameEnvironments::Save(GamePlayer* user, const String& name, const Pattern& pattern) {
    UpdateAccount();
    m_ownerID = GetAccountID();
    const VariableNames names = GetNames(pattern);
    Known& known = m_known[GetPath(name)];
    if (!known.unwritten) known.unwritten.emplace();
    Unwritten& unwritten = *known.unwritten;
    unwritten.name = name;
    unwritten.names.insert(names.begin(), names.end());
    SavedEnvironment::FormerValues nothingMissed;
    unwritten.content.TakeFromUser(user->GetEnvironment(), names, nothingMissed);
    unwritten.content.title = user->GetEnvironmentTitle();
    unwritten.content.description = user->GetEnvironmentDescription();
    SetVariableStatus(*user, names, kSaving);
    if (!pattern) WriteAll();
    return pattern || !(known.unwritten || known.isRefused);
}

void GameEnvironments::WriteAll() {
    UpdateAccount();
    for (auto& [path, known] : m_known) {
        if (!known.unwritten) continue;
        const Unwritten unwritten = *std::exchange(known.unwritten, std::nullopt);
        // The other variables stay as they were saved.
        const bool isKnown = Change(path, [&](SavedEnvironment& file) {
            // A new game begins without what others have saved here, too.
            if (unwritten.names.contains("*") && unwritten.content.variables.IsEmpty())
                known.missed.RemoveAll(true);
            file.TakeFromUser(unwritten.content.variables, unwritten.names, known.missed);
            if (path.own == path.former && !HasServer()) file.ForgetRemoved();
            file.title = unwritten.content.title;
            file.description = unwritten.content.description;
        });
        if (!isKnown) known.unwritten = unwritten;
        GamePlayer* user = GetPlayer(path);
        if (!user) continue;
        SetVariableStatus(*user, unwritten.names, isKnown && !known.isRefused ? kReady : kNone);
        const VariableNames unsent = isKnown ? known.saved->GetUnsentNames() : VariableNames();
        if (unsent.empty() || !m_server || !m_server->Save(unwritten.name)) continue;
        SetVariableStatus(*user, unsent, kSaving);
        // Of each variable, the game hears how its last save ends.
        for (auto& other : m_known)
            std::erase_if(other.second.sent, [&](const auto& name) { return unsent.contains(name); });
        m_known[GetPath(unwritten.name)].sent.insert(unsent.begin(), unsent.end());
    }
}

bool GameEnvironments::LoadFile(GamePlayer& user, const String& name, const Pattern& pattern) {
    // Even if it isn't there: then the account begins anew.
    SetOwner(user, GetAccountID());
    const Path path = GetPath(name);
    if (Read(path) != SavedEnvironment::kThere) return false;
    Known& known = m_known[path];
    known.saved->GiveToUser(user, GetNames(pattern), known.missed);
    if (pattern) return true;
    user.SetEnvironmentTitle(known.saved->title);
    user.SetEnvironmentDescription(known.saved->description);
    return true;
}

bool GameEnvironments::Load(GamePlayer* user, const String& name, const Pattern& pattern) {
    WriteAll();
    const bool isLoaded = LoadFile(*user, name, pattern);
    // What it answers comes later.
    const VariableNames names = GetNames(pattern);
    if (!m_server || !m_server->Load(name, names)) return isLoaded;
    // Scripts may wait for one that isn't there yet.
    if (pattern && !pattern->Contains("*")) user->AddEnvironmentVariable(*pattern);
    SetVariableStatus(*user, names, kLoading);
    return true;
}

bool GameEnvironments::TakeFromServer(const Path& path, const SavedEnvironment::Variables& server,
                                      const VariableNames& names) {
    // What waits was made from what the device had until now, not from the server's.
    WriteAll();
    Known& known = m_known[path];
    const bool isKnown = Change(path, [&](SavedEnvironment& environment) {
        environment.TakeFromServer(server, names, known.missed);
    });
    if (!isKnown) return false;
    GamePlayer* user = GetPlayer(path);
    // Another one may be played by now.
    if (user && GetPath(user->GetEnvironmentName()).own == path.own) {
        // An environment without variables gets one, by which scripts see that it is there.
        if (server.IsEmpty() && user->GetEnvironment().IsEmpty()) user->AddEnvironmentVariable("__Dummy__");
        known.saved->GiveMissed(user->GetEnvironment(), known.missed);
    }
    return !known.saved->unsent.IsEmpty();
}

void GameEnvironments::EndTransfer(const Path& path, VariableStatus status) {
    GamePlayer* user = GetPlayer(path);
    if (!user) return;
    if (status == kLoading) return SetVariableStatus(*user, {"*"}, kReady, status);
    Known& known = m_known[path];
    const VariableNames unsent = known.saved ? known.saved->GetUnsentNames() : known.sent;
    for (const std::string& name : std::exchange(known.sent, {}))
        SetVariableStatus(*user, {name}, unsent.contains(name) ? kNone : kReady, status);
}

bool GameEnvironments::TakeXML(const XMLNode& environment) {
    const String id = MessageBuilder::GetAttribute(environment, {"i", "userId"});
    const auto number = uint32_t(std::strtoul(id.GetText(), nullptr, 10));
    GamePlayer* user = number == m_accountID ? m_game->GetCurrentPlayer() : m_game->GetPlayer(number);
    if (id.IsEmpty() || !user) return true;
    const String name = MessageBuilder::GetAttribute(environment, {"n", "name"});
    if (!HasServer() || name.IsEmpty() || user != m_game->GetCurrentPlayer()) {
        MessageBuilder::GamePlayerEnvironmentLoad(environment, *user);
        // It may say which pack a loader is to launch, whoever logs in.
        if (!m_ownerID && user == m_game->GetCurrentPlayer()) m_beginning = user->GetEnvironment();
        return true;
    }
    // It comes with a login, and may be older than what its server still lacks.
    const Path path = GetPath(name);
    TakeFromServer(path, MessageBuilder::ReadVariables(environment), {"*"});
    Known& known = m_known[path];
    // Nobody knows what the disk has.
    if (!known.saved) return false;
    user->SetEnvironmentName(name);
    if (environment.GetChildCount() == 0) user->AddEnvironmentVariable("__Dummy__");
    known.saved->GiveToUser(*user, {"*"}, known.missed);
    return true;
}

}  // namespace Corvane::ClientCore
