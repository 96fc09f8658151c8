#include "ClientCore/Engine/ClientEngine.h"

#include <unistd.h>

#include <algorithm>

#include "ClientCore/Cache/GameFiles.h"
#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

void AddVariable(XMLNode* environment, const char* name, const String& value) {
    XMLNode* variable = environment->AppendChild("V", value.GetText());
    variable->AppendAttr("t", "2");
    variable->AppendAttr("n", name);
}

}  // namespace

void ClientEngine::RestartLoading() {
    m_restartRequested = false;
    ReleaseGame();
    m_kernel->SetEmbedded(m_clientType == kEmbedded);
    m_state = kLoadingPackDownloading;
    // Another game has other servers, and doesn't wait for what the last one was still to get.
    m_kernel->NetworkDisconnect();
    m_network->SetHTTPRootURL(m_packURI);
    m_cache->InitGame("", "");
    RequestPack(m_packURI);
}

String ClientEngine::CompleteAddress(const String& uri) const {
    return uri.IsEmpty() ? uri : m_network->BuildValidUrl(uri);
}

void ClientEngine::RequestPack(const String& uri) {
    if (HTTPClient::IsWebAddress(uri)) m_cache->RequestPack(uri);
}

float ClientEngine::GetLoadingProgress() const {
    if (m_state != kLoadingPackDownloading && m_state != kApplicationPackRequested) return 1;
    const String& uri = m_state == kLoadingPackDownloading ? m_packURI : m_applicationPackURI;
    const bool isOnItsWay = !m_restartRequested && HTTPClient::IsWebAddress(uri);
    return isOnItsWay ? std::clamp(m_cache->GetCacheFileProgress(uri), 0.0f, 1.0f) : 1;
}

void ClientEngine::UpdateLoadingPack() {
    Pack pack;
    const MessageTable::Message fault = FindPack(m_packURI, pack);
    if (fault != MessageTable::kNoMessage) return Fail(fault, pack.path);
    if (!pack.file) return;

    if (!LoadGame(pack)) return;
    PassStartUpOptions();
    StartGame(kLoadingPackRunning);
}

void ClientEngine::UpdateApplicationPack() {
    Pack pack;
    const String uri = HTTPClient::IsWebAddress(m_applicationPackURI) ? m_applicationPackURI
                                                                      : FindGameFile(m_applicationPackURI);
    const MessageTable::Message fault = FindPack(uri, pack);
    if (fault != MessageTable::kNoMessage) {
        // The game that wanted it goes on.
        m_state = m_stateBeforeLaunch;
        return Log::Warning(Log::kGeneral,
                            MessageTable::Get(fault, m_applicationPackURI.GetText()).GetText());
    }
    if (!pack.file) return;

    const String configPath = FindGameFile(m_applicationConfigURI);
    // What a site's games save goes where that site says, or somebody whom the user trusts with it.
    const String site = HTTPClient::GetSite(pack.path);
    const bool isStartUp =
        m_stateBeforeLaunch == kLoadingPackRunning && m_applicationPackURI == m_startUpPackURI;
    const bool isSameSite = HTTPClient::GetSite(m_game->GetPackDirectory()) == site;
    const bool isTrusted = m_game->IsInstalled() || isStartUp || isSameSite;
    ReleaseGame();
    if (!isTrusted) m_kernel->NetworkDisconnect();
    // Where the first pack is on the disk, each site's games find their own files.
    if (!isSameSite && !HTTPClient::IsWebAddress(m_packURI)) m_network->SetHTTPRootURL(pack.path);
    if (!LoadGame(pack)) return;
    m_state = kWaitingForEnvironment;
    RequestEnvironment(configPath, isTrusted ? String() : site);
}

MessageTable::Message ClientEngine::FindPack(const String& uri, Pack& pack) const {
    pack.path = uri;
    if (!HTTPClient::IsWebAddress(uri)) {
        FileUtils::ConvertToValidFileName(pack.path);
        return OpenPack(pack.path, 0, pack);
    }
    pack.path = HTTPClient::GetPublicPart(uri);
    const float progress = m_cache->GetCacheFileProgress(uri);
    if (progress < 0) return m_cache->GetCacheFileFault(uri);
    if (progress < 1) return MessageTable::kNoMessage;
    // A game is that of whoever has sent it, wherever it was asked for.
    pack.path = m_cache->GetCacheFileSite(uri) + pack.path.Mid(HTTPClient::GetSite(pack.path).GetLength());
    return OpenPack(m_cache->GetCacheFileLocalPath(uri), m_cache->GetCacheFileHeaderSize(uri), pack);
}

MessageTable::Message ClientEngine::OpenPack(const String& path, uint32_t offset, Pack& pack) {
    if (!FileUtils::FileExists(path)) return MessageTable::kNoPack;
    if (access(path.GetText(), R_OK) != 0) return MessageTable::kForbiddenPack;
    auto file = std::make_unique<PakFile>();
    String gameFile;
    if (!file->LoadPakFile(path, gameFile, "gam", offset)) return MessageTable::kDamagedPack;
    if (gameFile.IsEmpty()) return MessageTable::kPackWithoutGame;
    pack.file = std::move(file);
    pack.gameName = GameFactory::GetGameName(gameFile);
    return MessageTable::kNoMessage;
}

bool ClientEngine::LoadGame(Pack& pack) {
    StartDevices();
    const bool isInstalled = GameFiles::IsFromUser(pack.path);
    m_cache->InitGame(m_state == kLoadingPackDownloading ? "" : pack.file->GetName(),
                      isInstalled ? "" : pack.path);
    m_kernel->GetFileManager()->AddPakFile(pack.file.release());
    m_game = Ref<Game>::Adopt(m_kernel->GetGameFactory()->GetGame(pack.gameName));
    if (!m_game) {
        Fail(MessageTable::kDamagedGame, pack.path);
        return false;
    }
    m_game->SetPackPath(pack.path);
    m_game->SetInstalled(isInstalled);
    m_gameManager.SetGame(m_game);
    return true;
}

void ClientEngine::StartGame(State state) {
    m_state = state;
    ApplyGameOptions();
    m_game->Run();
    m_game->Pause(m_pausers != 0);
}

void ClientEngine::ReleaseGame() {
    if (m_game) m_game->Stop();
    // What it has recorded still belongs into its own cache, and the next one hasn't asked for a microphone.
    m_kernel->ResetDevices();
    m_gameManager.SetGame(nullptr);
    m_game = nullptr;
    // The next game may have resources of the same names, and must find none of the old ones.
    m_kernel->SetLastAIErrorScript(nullptr);
    m_kernel->WaitForPendingResources();
    m_kernel->GetFileManager()->RemoveAllPakFiles();
}

void ClientEngine::RequestEnvironment(const String& path, const String& site) {
    const String& uri = m_applicationConfigURI;
    if (uri.IsEmpty()) return;
    if (HTTPClient::IsWebAddress(uri)) return m_network->RequestEnvironment(uri, site);
    if (site.IsEmpty() && m_gameManager.GetEnvironments().GetXML().CreateFromFile(path)) return;
    Log::WarningF(Log::kGeneral, "The configuration '%s' can't be read", uri.GetText());
}

void ClientEngine::PassStartUpOptions() {
    if (m_startUpPackURI.IsEmpty() && m_startUpConfigURI.IsEmpty()) return;
    XMLDoc& document = m_gameManager.GetEnvironments().GetXML().GetDocument();
    XMLNode* environment = document.AppendChild("VRNStartUp")->AppendChild("VE");
    environment->AppendAttr("i", String().Format("%u", m_game->GetCurrentPlayerID()).GetText());
    AddVariable(environment, "VRNStartUpOptions.PackURI", m_startUpPackURI);
    AddVariable(environment, "VRNStartUpOptions.ConfigURI", m_startUpConfigURI);
}

String ClientEngine::FindGameFile(const String& uri) const {
    String path = uri;
    FileUtils::ConvertToValidFileName(path);
    const bool isFromHost = uri == m_startUpPackURI || uri == m_startUpConfigURI;
    return isFromHost && FileUtils::FileExists(path) ? path : GameFiles::Find(*m_game, uri);
}

}  // namespace Corvane::ClientCore
