#include "EngineCore/HighLevel/Scene/SceneFactory.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Crc32.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

String SceneFactory::GetFilePath(const String& name) {
    const String savePath = GetSavePath(name), folder = name.TrimAfterLastSlash();
    if (folder.IsEmpty() || File::Exists(EngineEnvironment::Get().workPath + savePath)) return savePath;
    return folder + GetSavePath(name.Mid(folder.GetLength()));
}

Scene* SceneFactory::SearchScene(const String& name) const {
    for (Scene* scene : m_scenes) {
        if (scene->GetName() == name) return scene;
    }
    return nullptr;
}

Scene* SceneFactory::GetScene(const String& name) {
    Scene* scene = SearchScene(name);
    if (!scene) return CreatePersistantScene(name);
    scene->AddRef();
    return scene;
}

Scene* SceneFactory::CreatePersistantScene(const String& name) {
    Scene* scene = SearchScene(name) ? nullptr : new Scene;
    if (!scene) return nullptr;
    SetScenePersistant(scene, name);
    m_scenes.Add(scene);
    return scene;
}

Scene* SceneFactory::CreateTemporaryScene(const String& name) {
    Scene* scene = new Scene;
    if (scene) scene->SetName(name, 0);
    return scene;
}

bool SceneFactory::SetScenePersistant(Scene* scene, const String& name) {
    if (SearchScene(name)) return false;
    scene->SetName(name, Crc32::Compute(name.GetText()));
    return true;
}

void SceneFactory::OnSceneLoaded(const Scene& scene) const {
    if (m_sceneLoaded) m_sceneLoaded(scene.GetName());
}

void SceneFactory::OnSceneUnloaded(const Scene& scene) const {
    if (m_sceneUnloaded) m_sceneUnloaded(scene.GetName());
}

void SceneFactory::DumpContent() const {
    constexpr const char* kLine = "========================";
    for (const char* text : {kLine, "Dumping Scene Factory :", kLine}) Log::Message(Log::kGeneral, text);
    Log::MessageF(Log::kGeneral, "Scenes (%u) :", m_scenes.GetCount());
    for (const Scene* scene : m_scenes) {
        const char* name = scene->GetName().IsEmpty() ? "Unknown" : scene->GetName().GetText();
        Log::MessageF(Log::kGeneral, "    -> '%s' (%u)", name, scene->GetRefCount());
    }
    Log::Message(Log::kGeneral, kLine);
}

}  // namespace Corvane::EngineCore
