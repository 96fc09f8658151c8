#include "ClientCore/Game/GameManager.h"

#include "ClientCore/Game/SavedEnvironment.h"
#include "ClientCore/Network/EnvironmentServer.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

bool Fits(const String& name, const char* pattern) {
    return !pattern || name.Match(pattern);
}

}  // namespace

String GameManager::GetEnvironmentPath(const String& name) const {
    // Encoded, no name leads to another folder, and each one to a file of its own. No encoded name is "_".
    String folder = m_game->GetName(), file = name;
    if (file.URLEncode().IsEmpty()) file = "_";
    return m_savesRoot + folder.URLEncode() + '/' + file + ".qms";
}

bool GameManager::SaveEnvironment(GamePlayer* user, const String& name, const char* pattern) const {
    const String path = GetEnvironmentPath(name);
    SavedEnvironment saved;
    // The other variables stay as they were saved.
    if (pattern) saved.Load(path);
    for (uint32_t i = saved.variables.GetCount(); i-- > 0;) {
        if (Fits(saved.variables.GetKeyAt(i), pattern)) saved.variables.RemoveAt(i);
    }

    saved.title = user->GetEnvironmentTitle();
    saved.description = user->GetEnvironmentDescription();
    const GamePlayer::Environment& variables = user->GetEnvironment();
    for (uint32_t i = 0; i < variables.GetCount(); ++i) {
        if (Fits(variables.GetKeyAt(i), pattern))
            saved.variables.Add(variables.GetKeyAt(i), variables.GetValueAt(i));
    }
    FileUtils::CreateDirectory(path.TrimAfterLastSlash());
    const bool isSaved = saved.Save(path);
    if (m_environmentServer) m_environmentServer->Save(*user, name, saved.variables, pattern, path);
    return isSaved;
}

bool GameManager::LoadEnvironment(GamePlayer* user, const String& name, const char* pattern) const {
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
