#include "EngineCore/HighLevel/Object/StoredMeshInstance.h"

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kHasMaterial = 255;

}  // namespace

bool StoredMeshInstance::Load(File& file, uint8_t version) {
    if (version >= 2) file >> m_options;
    // Only the two ways to turn towards the camera had their bits from the beginning.
    if (version <= 32) m_options &= 0x12;
    if (version == 9 || version == 10) {
        float opacity, unused;
        file >> opacity >> unused;
        m_opacity = uint8_t(Math::Saturate(opacity) * 255);
    } else if (version >= 11) {
        file >> m_opacity;
    }
    uint8_t unused;
    if (version >= 11 && version <= 13) file >> unused;
    if (version >= 11 && version <= 14) file >> unused;
    LoadNames(file, version);

    const uint32_t size = file.GetBytesLeft();
    m_vertexData.Empty(false);
    // At first, the colours had no section of their own.
    if (version < 4) m_vertexData.AddData(sizeof(size), &size);
    const uint32_t start = m_vertexData.GetSize();
    if (!m_vertexData.AddData(size, nullptr)) return false;
    file.ReadBuffer(m_vertexData.GetData() + start, 1, size);
    constexpr uint32_t kNoLightmaps[] = {sizeof(uint32_t), 0};
    if (version < 23) m_vertexData.AddData(sizeof(kNoLightmaps), kNoLightmaps);
    return true;
}

void StoredMeshInstance::LoadNames(File& file, uint8_t version) {
    const String& packName = EngineEnvironment::Get().GetPackName();
    if (version >= 5 && file.BeginReadSection()) {
        file >> m_meshName;
        if (!m_meshName.IsEmpty()) m_meshName = packName + m_meshName;
        file.EndReadSection();
    }
    if (version < 4 || !file.BeginReadSection()) return;
    uint32_t count;
    file >> count;
    m_materialNames.RemoveAll(false);
    for (; count > 0 && file.GetBytesLeft() > 0; --count) {
        uint8_t marker;
        String name;
        file >> marker;
        if (marker == kHasMaterial) file >> name;
        m_materialNames.Add(name.IsEmpty() ? name : packName + name);
    }
    file.EndReadSection();
}

bool StoredMeshInstance::Save(File& file) {
    file << m_options << m_opacity;
    if (!file.BeginWriteSection()) return false;
    file << m_meshName;
    file.EndWriteSection();
    if (!file.BeginWriteSection()) return false;
    file << m_materialNames.GetCount();
    for (const String& name : m_materialNames) {
        file << uint8_t(name.IsEmpty() ? 0 : kHasMaterial);
        if (!name.IsEmpty()) file << name;
    }
    file.EndWriteSection();
    return file.WriteBuffer(m_vertexData.GetData(), 1, m_vertexData.GetSize());
}

bool StoredMeshInstance::Copy(const GFXMeshInstance& source) {
    const auto& other = static_cast<const StoredMeshInstance&>(source);
    m_options = other.m_options;
    m_opacity = other.m_opacity;
    m_meshName = other.m_meshName;
    m_materialNames = other.m_materialNames;
    m_vertexData = other.m_vertexData;
    return true;
}

bool StoredMeshInstance::SearchReferencedResources(uint32_t type, ResourceRefs& refs,
                                                   bool onlyModified) const {
    const uint32_t oldCount = refs.GetCount();
    const auto add = [&](Resource::Type kind, const String& name) {
        const bool isWanted = (type == ResourceRef::kEveryType || type == kind) && !onlyModified;
        if (isWanted && !name.IsEmpty()) refs.AddIfNotPresent({kind, name});
    };
    add(Resource::kMesh, m_meshName);
    for (const String& name : m_materialNames) add(Resource::kMaterial, name);
    return refs.GetCount() > oldCount;
}

}  // namespace Corvane::EngineCore
