#include "EngineCore/HighLevel/Scene/Scene.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

/// Whether loading the resource won't wait for the disk. Asks for its file when it would.
bool IsReadAhead(Resource::Type type, const String& name) {
    // Only a resource with one kind of file is known to have that file.
    FileManager* manager = FileManager::GetInstance();
    if (!manager || ResourceFactory::GetExtensionCount(type) != 1) return true;
    const String path = EngineEnvironment::Get().workPath + ResourceFactory::GetFilePath(type, name);
    if (manager->IsFilePreloading(path)) return false;
    const FileManager::FileEntry* entry = manager->GetPreloadedFile(path);
    if (entry && !entry->stale) return true;
    manager->PreloadFile(path);
    return false;
}

}  // namespace

bool Scene::StartPreloading() {
    File file;
    uint8_t version;
    if (m_loaded || !OpenForLoadAndCheckHeader(file, version)) return false;
    // Older files have no list.
    return version < 24 || LoadReferencedResources(file);
}

bool Scene::LoadReferencedResources(File& file) {
    if (!file.BeginReadSection()) return false;
    StopPreloading();
    uint32_t count;
    file >> count;
    for (uint32_t i = 0; i < count && file.GetBytesLeft() > 0; ++i) {
        ResourceRef ref;
        file >> ref.type >> ref.name;
        if (ref.type < Resource::kTypeCount) m_preloadRefs.Add(ref);
    }
    file.EndReadSection();
    return true;
}

float Scene::StepPreloading() {
    if (m_preloadRefs.IsEmpty()) return GetPreloadingStatus();
    const OwnFolder folder(m_name);
    const auto type = Resource::Type(m_preloadRefs.GetLast().type);
    const String name = Resource::GetFactory()->GetReferencedName(type, m_preloadRefs.GetLast().name);
    if (IsReadAhead(type, name)) {
        if (const auto resource = Ref<Resource>::Adopt(Resource::GetFactory()->GetResource(type, name)))
            m_preloadedResources.Add(resource);
        m_preloadRefs.RemoveAt(m_preloadRefs.GetCount() - 1);
    }
    return GetPreloadingStatus();
}

void Scene::StopPreloading() {
    m_preloadRefs.RemoveAll(true);
    m_preloadedResources.RemoveAll(true);
}

float Scene::GetPreloadingStatus() const {
    if (m_loaded || m_preloadRefs.IsEmpty()) return 1;
    const float done = float(m_preloadedResources.GetCount());
    return std::min(0.99f, done / (done + float(m_preloadRefs.GetCount())));
}

}  // namespace Corvane::EngineCore
