#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

ResourceFactory* s_instance = nullptr;

struct Kind {
    const char* folder = nullptr;
    /// The first one is that of new files.
    const char* extensions[2] = {};
};

constexpr Kind kKinds[Resource::kTypeCount] = {
    {},
    {"Textures/"},  // those of images
    {"Meshes/", {"msh"}},
    {"Materials/", {"mat"}},
    {"Fonts/", {"fnt"}},
    {"Scripts/", {"lua", "lub"}},
    {},
    {},
    {"AIModels/", {"aim"}},
    {"AnimClips/", {"ani"}},
    {"AnimBanks/", {"anb"}},
    {"Skeletons/", {"ske"}},
    {"Sounds/", {"snd"}},
    {"Musics/", {"mus"}},
    {"Particles/", {"par"}},
    {"Cursors/", {"cur"}},
    {"Movies/", {"ogg"}},
    {"TextureClips/", {"txc"}},
    {"SoundBanks/", {"snb"}},
    {"HUD/", {"hud"}},
    {"Trails/", {"tra"}},
    {"TextureCubes/", {"tcm"}},
    {"RenderMaps/", {"rmp"}},
    {"HeightMaps/", {"hmp"}},
    {"PixelMaps/", {"pmp"}},
};

const Kind& GetKind(Resource::Type type) {
    if (type < Resource::kTypeCount && kKinds[type].folder) return kKinds[type];
    Log::Warning(Log::kGeneral, "Unknown resource type");
    return kKinds[Resource::kNoType];
}

bool HasFile(Resource::Type type, const String& name) {
    const EngineEnvironment& environment = EngineEnvironment::Get();
    for (uint32_t i = 0; i < ResourceFactory::GetExtensionCount(type); ++i) {
        const String path = ResourceFactory::GetFilePath(type, name, ResourceFactory::GetExtension(type, i));
        if (File::Exists(environment.workPath + path)) return true;
        if (!environment.overridePath.IsEmpty() && File::Exists(environment.overridePath + path)) return true;
    }
    return false;
}

}  // namespace

ResourceFactory::ResourceFactory() {
    s_instance = this;
}

ResourceFactory::~ResourceFactory() {
    m_pending.RemoveAll(true);
    s_instance = nullptr;
}

ResourceFactory* ResourceFactory::GetInstance() {
    return s_instance;
}

void ResourceFactory::SetCreator(Resource::Type type, Creator creator) {
    m_creators[type] = creator;
}

const char* ResourceFactory::GetFolder(Resource::Type type) {
    const char* folder = GetKind(type).folder;
    return folder ? folder : "";
}

uint32_t ResourceFactory::GetExtensionCount(Resource::Type type) {
    uint32_t count = 0;
    while (*GetExtension(type, count)) ++count;
    return count;
}

const char* ResourceFactory::GetExtension(Resource::Type type, uint32_t index) {
    if (type == Resource::kTexture) {
        const auto formats = ImageUtils::GetTextureFormats();
        return index < formats.size() ? formats[index].extension : "";
    }
    const Kind& kind = GetKind(type);
    const char* extension = index < std::size(kind.extensions) ? kind.extensions[index] : nullptr;
    return extension ? extension : "";
}

Resource::Type ResourceFactory::GetTypeByExtension(const String& extension) {
    for (const Kind& kind : kKinds) {
        const auto type = Resource::Type(&kind - kKinds);
        for (uint32_t i = 0; kind.folder && *GetExtension(type, i); ++i) {
            if (extension.Compare(ConstString(GetExtension(type, i)), false) == 0) return type;
        }
    }
    return Resource::kNoType;
}

String ResourceFactory::GetFilePath(Resource::Type type, const String& name, const char* extension) {
    String folder, file;
    if (!name.SplitAfterLastSlash(folder, file) || file.IsEmpty()) {
        folder.Empty();
        file = name;
    }
    return folder + GetRootFolder() + GetFolder(type) + file + "." +
           (extension ? extension : GetExtension(type));
}

Resource* ResourceFactory::GetResource(Resource::Type type, const String& name) {
    if (Resource* resource = SearchResource(type, name)) {
        resource->AddRef();
        return resource;
    }
    // It is known before it has loaded, so that one that refers to itself is not loaded twice.
    Resource* resource = CreatePersistantResource(type, name);
    if (const OwnFolder folder(name); resource && resource->Load()) return resource;
    if (!name.IsEmpty()) Log::WarningF(Log::kLoadSave, "Cannot load Resource '%s'", name.GetText());
    if (resource) {
        Forget(resource);
        resource->Release();
    }
    return nullptr;
}

String ResourceFactory::GetReferencedName(Resource::Type type, const String& name) const {
    return EngineEnvironment::Get().FindName(name, [&](const String& fullName) {
        return SearchResource(type, fullName) || HasFile(type, fullName);
    });
}

Resource* ResourceFactory::SearchResource(Resource::Type type, const String& name) const {
    Resource* const* resource = type < Resource::kTypeCount ? m_persistent[type].Get(name) : nullptr;
    return resource ? *resource : nullptr;
}

Resource* ResourceFactory::CreateTemporaryResource(Resource::Type type) {
    Resource* resource = Create(type);
    if (!resource) return nullptr;
    resource->SetName("Temporary resource");
    m_temporary[type].Add(resource);
    return resource;
}

Resource* ResourceFactory::CreatePersistantResource(Resource::Type type, const String& name) {
    // Names come from games and their scripts, and must not reach files outside of their folders.
    if (name.IsEmpty() || !FileUtils::StaysInside(name)) {
        Log::Warning(Log::kLoadSave, "Bad resource file name");
        return nullptr;
    }
    Resource* resource = SearchResource(type, name) ? nullptr : Create(type);
    if (!resource) return nullptr;
    resource->SetFlag(Resource::kPersistent, true);
    resource->SetName(name);
    return resource;
}

Resource* ResourceFactory::DuplicatePersistantResource(Resource::Type type, const String& oldName,
                                                       const String& newName) {
    if (SearchResource(type, newName)) return nullptr;
    const auto original = Ref<Resource>::Adopt(GetResource(type, oldName));
    return original && original->Duplicate(newName) ? GetResource(type, newName) : nullptr;
}

bool ResourceFactory::SaveInCache(Resource::Type type, const String& name, const String& fileName,
                                  const Buffer& file) {
    if (!m_cacheWriter || !m_cacheWriter(fileName, file)) return false;
    const Ref<Resource> resource = SearchResource(type, name);
    if (!resource) return true;
    const OwnFolder folder(name);
    return resource->Reload();
}

void ResourceFactory::AddPendingResource(Resource* resource) {
    m_pending.AddIfNotPresent(resource);
}

void ResourceFactory::UpdatePendingResources(std::chrono::milliseconds time) {
    const auto start = std::chrono::steady_clock::now();
    for (uint32_t i = 0; i < m_pending.GetCount();) {
        // The list may grow meanwhile.
        const Ref<Resource> resource = m_pending[i];
        const bool isWanted = resource->GetRefCount() > 2;
        if (isWanted && !resource->FinishLoading()) {
            ++i;
            continue;
        }
        m_pending.RemoveAt(i);
        if (std::chrono::steady_clock::now() - start > time) return;
    }
}

void ResourceFactory::Register(Resource* resource) {
    m_persistent[resource->GetType()].Add(resource->GetName(), resource);
}

void ResourceFactory::Forget(Resource* resource) {
    if (!resource->HasFlag(Resource::kPersistent)) {
        m_temporary[resource->GetType()].Remove(resource);
    } else if (SearchResource(resource->GetType(), resource->GetName()) == resource) {
        m_persistent[resource->GetType()].Remove(resource->GetName());
    }
}

Resource* ResourceFactory::CreateMissingResource(Resource::Type type, const String& name) const {
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    Resource* resource = isEdited && !name.IsEmpty() ? Create(type) : nullptr;
    if (!resource) return nullptr;
    // As it stands in the file: nobody knows in which folder it will be.
    resource->SetName(name);
    resource->SetFlag(Resource::kMissing, true);
    resource->SetFlag(Resource::kCanBeSaved, false);
    return resource;
}

Resource* ResourceFactory::Create(Resource::Type type) const {
    const Creator creator = type < Resource::kTypeCount ? m_creators[type] : nullptr;
    return creator ? creator() : nullptr;
}

}  // namespace Corvane::EngineCore
