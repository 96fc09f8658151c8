#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 37;

template <typename Content>
void WriteSection(File& file, Content writeContent) {
    if (!file.BeginWriteSection()) return;
    writeContent();
    file.EndWriteSection();
}

template <typename Content>
bool ReadSection(File& file, Content readContent) {
    if (!file.BeginReadSection()) return false;
    const bool isRead = readContent();
    file.EndReadSection();
    return isRead;
}

template <typename Records>
void SaveRecords(File& file, Records& records) {
    file << uint16_t(records.GetCount());
    for (auto& record : records) record.Save(file);
}

template <typename Records>
bool LoadRecords(File& file, Records& records, uint8_t version) {
    uint16_t count;
    file >> count;
    for (uint32_t i = 0; i < count; ++i) {
        // Every record has some bytes.
        if (!file.CanHold(1, 1) || records.AddEmpty() == Records::kNone) return false;
        if (!records.GetLast().Load(file, version)) return false;
    }
    return true;
}

}  // namespace

bool Terrain::GeometryModifier::Load(File& file, uint8_t version) {
    file >> type >> operatorType;
    if (version > 18) file >> options;
    file >> amount;
    if (version > 13) file >> softness;
    file >> heightMin >> heightMax >> dotMin >> dotMax;
    for (float& parameter : parameters) file >> parameter;
    if (version > 9) {
        for (Ref<Resource>& resource : resources) {
            uint8_t kind;
            file >> kind;
            if (kind == Resource::kNoType) continue;
            String name;
            file >> name;
            if (kind >= Resource::kTypeCount) return false;
            // These names are complete, unlike others.
            const OwnFolder none{String()};
            resource = Resource::GetFactory()->GetReferenced<Resource>(Resource::Type(kind), name);
        }
    }
    return masks.Load(file, version > 12);
}

void Terrain::GeometryModifier::Save(File& file) {
    file << type << operatorType << options << amount << softness << heightMin << heightMax << dotMin
         << dotMax;
    for (const float parameter : parameters) file << parameter;
    for (const Ref<Resource>& resource : resources) {
        file << uint8_t(resource ? resource->GetType() : Resource::kNoType);
        if (resource) file << resource->GetNameForSave();
    }
    masks.Save(file);
}

bool Terrain::Save(File& file) {
    file << kVersion;
    WriteSection(file, [&] {
        UnifyChunksBorders();
        for (TerrainChunk& chunk : m_chunks) {
            chunk.geometryMap.RoundHeights();
            chunk.FitBoundingBox();
        }
        ComputeBoundingBox();
        if (m_columnCount * m_rowCount != m_chunks.GetCount())
            Log::Warning(Log::kLoadSave, "The terrain's chunks are no full grid, and can't be loaded again");
        m_tree.UpdateBoundingVolumes();
        file << m_boundingBox.min << m_boundingBox.max << uint16_t(m_chunks.GetCount())
             << uint16_t(m_columnCount) << uint16_t(m_rowCount) << settings.chunkSize
             << settings.chunkTextureSize;
        for (TerrainChunk& chunk : m_chunks) {
            EngineServices::GetInstance()->RefreshEditorUI();
            chunk.geometryMap.SetStoresBorderNormalsOnly(HasFlag(kStoresBorderNormalsOnly));
            chunk.Save(file);
        }
    });
    WriteSection(file, [&] { SaveRecords(file, m_geometryModifiers); });
    WriteSection(file, [&] {
        file << settings.emissive << settings.ambient << settings.diffuse << settings.specular;
        SaveRecords(file, m_materialLayers);
    });
    WriteSection(file, [&] { SaveRecords(file, m_vegetationLayers); });
    WriteSection(file, [&] { SaveRecords(file, m_roadLayers); });
    WriteSection(file, [&] { m_tree.Save(file); });
    file << settings.flags;
    return true;
}

bool Terrain::Load(File& file, uint8_t) {
    uint8_t version;
    file >> version;
    const bool isLoaded = LoadContent(file, version) && !file.HasOverrun();
    if (isLoaded) {
        Log::MessageF(Log::kLoadSave, "Terrain loaded (%u chunks, %u nodes, %u levels)", m_chunks.GetCount(),
                      m_tree.GetNodes().GetCount(), m_tree.GetTotalDepth());
        return true;
    }
    // Who reads too far has said so already.
    if (!file.HasOverrun())
        Log::WarningF(Log::kLoadSave, "The terrain in file '%s' is damaged", file.GetPath().GetText());
    Clear();
    return false;
}

bool Terrain::LoadContent(File& file, uint8_t version) {
    Clear();
    // The player has no use for what the ground was made from.
    const bool isEdited = EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor;
    const auto loadChunks = [&] {
        Box box;
        uint16_t columnCount, rowCount, count;
        if (version > 10) file >> box.min >> box.max;
        file >> count;
        if (version > 10) file >> columnCount >> rowCount;
        if (version > 30) file >> settings.chunkSize;
        if (version > 33) file >> settings.chunkTextureSize;
        constexpr uint32_t kSmallestRecord = 64;
        if (!file.CanHold(count, kSmallestRecord) || !m_chunks.Reserve(count)) return false;
        for (uint32_t i = 0; i < count; ++i) {
            if (AddChunk() != i || !m_chunks[i].Load(file, version)) return false;
        }
        // What the file tells of them may be wrong.
        ComputeBoundingBox();
        return m_columnCount * m_rowCount == count;
    };
    const auto loadMaterialLayers = [&] {
        if (version > 25) file >> settings.emissive;
        if (version > 3) file >> settings.ambient >> settings.diffuse >> settings.specular;
        return !isEdited || LoadRecords(file, m_materialLayers, version);
    };
    const auto loadVegetationLayers = [&] {
        if (!LoadRecords(file, m_vegetationLayers, version)) return false;
        for (uint32_t layer = 0; layer < m_vegetationLayers.GetCount(); ++layer) {
            const TerrainMasks& masks = m_vegetationLayers[layer].masks;
            for (uint32_t i = 0; i < masks.GetCount(); ++i) {
                const uint32_t chunk = masks.GetKeyAt(i);
                if (chunk < m_chunks.GetCount()) m_chunks[chunk].vegetation.AddEmpty(layer);
            }
        }
        return true;
    };
    const auto loadGeometryModifiers = [&] {
        return !isEdited || LoadRecords(file, m_geometryModifiers, version);
    };
    if (!ReadSection(file, loadChunks) || !ReadSection(file, loadGeometryModifiers)) return false;
    if (!ReadSection(file, loadMaterialLayers) || !ReadSection(file, loadVegetationLayers)) return false;
    if (version > 31 && !ReadSection(file, [&] { return LoadRecords(file, m_roadLayers, version); }))
        return false;
    if (version <= 11)
        RebuildChunkTree();
    else if (!ReadSection(file, [&] { return m_tree.Load(file, version); }))
        return false;
    if (version > 16) file >> settings.flags;
    if (version < 22) settings.flags |= kIsDynamicallyLit;
    return true;
}

}  // namespace Corvane::EngineCore
