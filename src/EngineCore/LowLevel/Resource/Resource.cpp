#include "EngineCore/LowLevel/Resource/Resource.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/EditionData.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

Resource::Resource(Type type) : m_type(type), m_headerKind(EngineEnvironment::Get().resourceHeaderKind) {
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    if (isEdited) m_editionData.reset(new EditionData);
}

Resource::~Resource() = default;

ResourceFactory* Resource::GetFactory() {
    return ResourceFactory::GetInstance();
}

void Resource::Release() {
    // Nobody may find the resource any more while it is being destroyed.
    if (GetRefCount() == 1 && GetFactory()) GetFactory()->Forget(this);
    RefCounter::Release();
}

String Resource::GetNameForSave() const {
    const ConstString marker(kImportMarker);
    return m_name.BeginsBy(marker) ? m_name.Mid(marker.GetLength()) : m_name;
}

void Resource::SetName(const String& name) {
    ResourceFactory* factory = HasFlag(kPersistent) ? GetFactory() : nullptr;
    const Resource* other = factory ? factory->SearchResource(m_type, name) : nullptr;
    if (other && other != this) {
        Log::WarningF(Log::kGeneral, "Not renaming '%s': there is another resource '%s'", m_name.GetText(),
                      name.GetText());
        return;
    }
    if (factory) factory->Forget(this);
    m_name = name;
    if (factory) factory->Register(this);
}

bool Resource::SearchReferencedResources(uint32_t, ResourceRefs&, bool) const {
    return false;
}

bool Resource::AddReference(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    if (type != ResourceRef::kEveryType && type != m_type) return false;
    return (!onlyModified || HasBeenModified()) && refs.AddIfNotPresent({m_type, m_name});
}

bool Resource::Duplicate(const String& newName) {
    if (!FileUtils::StaysInside(newName)) return false;
    const String& workPath = EngineEnvironment::Get().workPath;
    bool hasCopied = false;
    for (uint32_t i = 0; i < ResourceFactory::GetExtensionCount(m_type); ++i) {
        const char* extension = ResourceFactory::GetExtension(m_type, i);
        const String source = workPath + ResourceFactory::GetFilePath(m_type, m_name, extension);
        const String copy = workPath + ResourceFactory::GetFilePath(m_type, newName, extension);
        if (!FileUtils::FileExists(source)) continue;
        if (!FileUtils::CopyFile(source, copy)) return false;
        hasCopied = true;
    }
    // The editor may have changed it since. Scripts always tell, and may have no text to save.
    const bool mayDiffer = HasBeenModified() || (m_editionData && m_type != kScript);
    if (!mayDiffer || !HasFlag(kCanBeSaved)) return hasCopied;
    const String ownName = std::exchange(m_name, newName);
    const bool wasModified = HasFlag(kModified);
    const bool isSaved = Save();
    m_name = ownName;
    SetFlag(kModified, wasModified);
    return isSaved;
}

bool Resource::OpenForLoad(File& file, bool binary, const char* extension, bool streamed) const {
    if (m_name.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to load a resource file with an empty name");
        return false;
    }
    const EngineEnvironment& environment = EngineEnvironment::Get();
    const String path = ResourceFactory::GetFilePath(m_type, m_name, extension);
    const auto open = [&](const String& basePath) {
        return file.OpenForLoad(basePath + path, binary, "", streamed) && (streamed || file.GetSize() > 0);
    };
    if (!environment.overridePath.IsEmpty() && open(environment.overridePath)) return true;
    if (open(environment.workPath)) return true;
    file.Close();
    // Its place in the game says more than any folder in which the player has looked for it.
    Log::WarningF(Log::kLoadSave, "Cannot open resource file '%s' for load", path.GetText());
    return false;
}

bool Resource::OpenForSave(File& file, bool binary) const {
    if (m_name.IsEmpty()) {
        Log::Warning(Log::kLoadSave, "Trying to save a resource with no file name");
        return false;
    }
    // Scripts name what they save, and must not reach files outside of the work path.
    const String path = ResourceFactory::GetFilePath(m_type, GetNameForSave());
    if (!HasFlag(kCanBeSaved) || !FileUtils::StaysInside(path)) {
        Log::Warning(Log::kLoadSave, "Trying to save a resource that cannot be saved");
        return false;
    }
    return file.OpenForSave(EngineEnvironment::Get().workPath + path, binary);
}

bool Resource::OpenForLoadAndCheckHeader(File& file, uint8_t& version, uint8_t newestVersion) {
    if (!OpenForLoad(file, true)) return false;
    const bool hasTag = FileTag::Read(file, m_headerKind);
    file >> version;
    if (!hasTag || file.HasOverrun()) {
        Log::WarningF(Log::kLoadSave, "Trying to load corrupted resource file '%s'",
                      file.GetPath().GetText());
        file.Close();
        return false;
    }
    if (version > newestVersion) {
        Log::WarningF(Log::kLoadSave,
                      "Trying to load resource file '%s' which has been saved in a more recent format",
                      file.GetPath().GetText());
    }
    return true;
}

bool Resource::OpenForSaveAndSaveHeader(File& file, uint8_t version) const {
    if (!OpenForSave(file, true)) return false;
    FileTag::Write(file, m_headerKind);
    file << version;
    return true;
}

void Resource::LoadEditionData() {
    if (m_editionData) m_editionData->Load(GetEditionPath(m_name));
}

bool Resource::SaveEditionData() {
    if (!m_editionData) return false;
    const String path = GetEditionPath(GetNameForSave());
    if (m_editionData->GetEntries().IsEmpty())
        return !FileUtils::FileExists(path) || FileUtils::DeleteFile(path);
    return m_editionData->Save(path);
}

String Resource::GetEditionPath(const String& name) const {
    const char* folder = ResourceFactory::GetFolder(m_type);
    return EngineEnvironment::Get().workPath + ResourceFactory::GetRootFolder() + folder + name + ".edf";
}

}  // namespace Corvane::EngineCore
