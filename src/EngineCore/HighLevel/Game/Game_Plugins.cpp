#include "EngineCore/HighLevel/Game/Game.h"

#include <algorithm>

#include "EngineCore/HighLevel/XML/XMLObject.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

#if defined(__aarch64__)
constexpr const char* kPlatform = "linux-aarch64";
#else
constexpr const char* kPlatform = "linux-x86_64";
#endif

/// What a plug-in's "Manifest.xml" names for this platform, or an empty text:
///   <plugin><library platform="linux-x86_64" file="libSample.so"/></plugin>
String FindLibrary(const String& folder) {
    Buffer text;
    XMLDoc manifest;
    // Only from the disk: a pack brings no native code.
    if (!text.LoadFromFile((folder + "Manifest.xml").GetText())) return {};
    if (!manifest.Parse(reinterpret_cast<const char*>(text.GetData()), text.GetSize())) return {};
    const XMLNode* root = manifest.RootElement();
    const XMLNode* library = root ? root->FirstChildElement("library") : nullptr;
    while (library && !(ConstString(library->Attribute("platform")) == kPlatform)) {
        library = library->NextSiblingElement("library");
    }
    const String file = library ? library->Attribute("file") : nullptr;
    return !file.IsEmpty() && FileUtils::StaysInside(file) ? folder + file : String();
}

}  // namespace

String Game::GetPluginFolder(const String& name) const {
    String folder = m_packDirectory;
    FileUtils::ConvertToValidDirectoryName(folder);
    return folder + "Plugins/" + name + "/";
}

bool Game::RegisterAllNativePlugins() {
    bool succeeded = true;
    for (uint32_t i = 0; i < GetStaticallyLinkedPluginCount(); ++i) {
        succeeded &= RegisterStaticallyLinkedNativePluginAt(i);
    }
    for (const String& name : m_content.nativePlugins) succeeded &= RegisterNativePlugin(name);
    return succeeded;
}

bool Game::RegisterStaticallyLinkedNativePluginAt(uint32_t index) {
    const char* name = GetStaticallyLinkedPluginNameAt(index);
    if (!name) {
        Log::WarningF(Log::kLoadSave,
                      "Failed to register statically linked native plugin %d : no identifier found.", index);
        return false;
    }
    auto* plugin = static_cast<VRNX::Plugin*>(GetStaticallyLinkedPluginAt(index));
    if (!plugin) {
        Log::WarningF(Log::kLoadSave,
                      "Failed to register statically linked native plugin %d (%s) : no instance found.",
                      index, name);
        return false;
    }
    if (plugin->GetSDKVersion() > VRNX::Plugin::kSDKVersion) {
        Log::WarningF(
            Log::kLoadSave,
            "Statically linked native plugin file %d (%s) has been compiled with a more recent SDK version",
            index, name);
    }
    plugin->SetContentsDirectory((GetPluginFolder(name) + "Contents").GetText());
    if (!m_aiStack.RegisterNativePlugin(plugin)) {
        Log::WarningF(Log::kLoadSave, "Could not register statically linked native plugin %d (%s)", index,
                      name);
        return false;
    }
    Log::MessageF(Log::kLoadSave, "Registered statically linked native plugin %d (%s)", index, name);
    return true;
}

bool Game::RegisterNativePlugin(const String& name) {
    const auto warn = [&](const char* text) {
        Log::WarningF(Log::kLoadSave, "%s : %s", text, name.GetText());
        return false;
    };
    for (const LoadedPlugin& plugin : m_plugins) {
        if (plugin.name == name) return plugin.isRegistered;
    }
    if (!m_isInstalled) return warn("Native plugins are only for games that are installed here");

    const String folder = GetPluginFolder(name);
    const bool isInside = !name.IsEmpty() && FileUtils::StaysInside(name);
    const String path = isInside ? FindLibrary(folder) : String();
    if (isInside && path.IsEmpty())
        Log::WarningF(Log::kLoadSave, "There is no '%sManifest.xml' that names a library for %s",
                      folder.GetText(), kPlatform);
    SharedLibrary library;
    if (path.IsEmpty() || !library.Open(path.GetText())) return warn("Could not open native plugin file");

    using GetPlugin = VRNX::Plugin* (*)();
    const auto getPlugin = reinterpret_cast<GetPlugin>(library.GetSymbol("GetPlugin"));
    VRNX::Plugin* plugin = getPlugin ? getPlugin() : nullptr;
    if (!plugin) return warn("Could not find valid entry point in native plugin file");
    if (plugin->GetSDKVersion() > VRNX::Plugin::kSDKVersion) {
        warn("Native plugin file has been compiled with a more recent SDK version");
    }
    plugin->SetContentsDirectory((folder + "Contents").GetText());
    const bool isRegistered = m_aiStack.RegisterNativePlugin(plugin);
    // The library stays open in any case: the AI stack may know the plug-in.
    m_plugins.Add({name, std::move(library), isRegistered});
    if (!isRegistered) return warn("Could not register native plugin");
    Log::MessageF(Log::kLoadSave, "Registered native plugin : %s", name.GetText());
    return true;
}

void Game::UnregisterAllNativePlugins() {
    m_aiStack.UnregisterAllNativePlugins();
    for (const LoadedPlugin& plugin : m_plugins) {
        Log::MessageF(Log::kLoadSave, "Unregistered native plugin file : %s", plugin.name.GetText());
    }
    m_plugins.RemoveAll(true);
    m_hasRegisteredPlugins = false;
}

}  // namespace Corvane::EngineCore
