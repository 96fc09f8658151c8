#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

static String GetFullName(const String& texture) {
    return Resource::GetFactory()->GetReferencedName(Resource::kTexture, texture);
}

uint8_t TerrainChunkTree::GetQuality() {
    const GameFactory* games = EngineServices::GetInstance()->GetGameFactory();
    const Game* game = games ? games->GetFirstGame() : nullptr;
    constexpr uint32_t kBest = 4;
    return uint8_t(std::min(game ? game->GetOption(kOptionTerrainsQuality) : 0, kBest));
}

bool TerrainChunkTree::WantsTextures(const Node& node) const {
    return node.parent == kNone || node.chunk != kNone || node.level % (5 - m_quality) == 0;
}

bool TerrainChunkTree::IsMapMissing(const Node& node, uint32_t map) {
    return !node.textures[map] && !node.mapNames[map].IsEmpty() &&
           !(node.flags & kAlbedoMapUnavailable << map);
}

bool TerrainChunkTree::HasMissingMaps(const Node& node) {
    return IsMapMissing(node, TerrainChunk::kAlbedoMap) || IsMapMissing(node, TerrainChunk::kNormalMap) ||
           IsMapMissing(node, TerrainChunk::kLightMap);
}

void TerrainChunkTree::UpdateTextures() {
    const uint8_t quality = GetQuality();
    if (quality != m_quality) {
        m_quality = quality;
        for (Node& node : m_nodes) {
            if (!WantsTextures(node)) UnloadNodeTextures(node);
        }
    }

    UpdateDownload();
    // The whole land must have something to show at once.
    for (const uint32_t root : m_roots) {
        if (HasMissingMaps(m_nodes[root])) LoadNodeTextures(root);
    }
    // The nearest come first, and of each the coarsest level that is missing. Few files at a time: what is
    // read ahead must not be gone before its turn comes.
    constexpr uint32_t kMaxLoadingNodes = 4;
    uint32_t loading[kMaxLoadingNodes], loadingCount = 0, missingCount = 0;
    bool hasLoaded = false;
    for (const ActiveNode& active : m_activeNodes) {
        uint32_t next = kNone;
        for (uint32_t i = active.node; i != kNone; i = m_nodes[i].parent) {
            const Node& node = m_nodes[i];
            if (!WantsTextures(node)) continue;
            if (HasMissingMaps(node))
                next = i;
            else if (node.textures[TerrainChunk::kAlbedoMap])
                break;
        }
        if (next == kNone) continue;
        ++missingCount;
        const bool isKnown = std::find(loading, loading + loadingCount, next) != loading + loadingCount;
        if (hasLoaded || isKnown || loadingCount == kMaxLoadingNodes) continue;
        loading[loadingCount++] = next;
        hasLoaded = LoadNodeTextures(next);
    }
    if (missingCount > 0) m_loadingProgress = 1 - float(missingCount) / float(m_activeNodes.GetCount());
    for (const ActiveNode& active : m_activeNodes) ShowMaps(active.node);
}

bool TerrainChunkTree::LoadNodeTextures(uint32_t index) {
    Node& node = m_nodes[index];
    if (!node.isHeld) m_heldNodes.Add(index);
    node.isHeld = true;
    // The maps are named as in the scene's file.
    const Scene* scene = m_terrain.GetScene();
    const OwnFolder folder(scene ? scene->GetName() : String());
    bool hasLoaded = false;
    for (uint32_t map = 0; map < kMapCount; ++map) {
        if (!IsMapMissing(node, map)) continue;
        if (node.parent == kNone)
            hasLoaded |= TakeTexture(node, map, GetFullName(node.mapNames[map]), 0);
        else if (m_terrain.GetDatasURL().IsEmpty() ? LoadNodeTexture(node, map)
                                                   : DownloadNodeTexture(index, map))
            return true;
    }
    return hasLoaded;
}

bool TerrainChunkTree::TakeTexture(Node& node, uint32_t map, const String& name, uint32_t crc) {
    const auto texture = Resource::GetFactory()->Get<GFXTexture>(Resource::kTexture, name);
    if (texture)
        SetNodeTexture(node, map, texture, crc);
    else
        node.flags |= kAlbedoMapUnavailable << map;
    return texture;
}

/// Reads the file ahead, and takes the texture when that is done. Many nodes may have the same content, such
/// as water, which packs know by its check value.
bool TerrainChunkTree::LoadNodeTexture(Node& node, uint32_t map) {
    const String name = GetFullName(node.mapNames[map]);
    const auto getPath = [&](const char* extension) {
        return EngineEnvironment::Get().workPath +
               ResourceFactory::GetFilePath(Resource::kTexture, name, extension);
    };
    String path = getPath("dds");
    uint32_t crc = 0;
    for (const ImageUtils::FileFormat* format : GFXTexture::GetFileFormats()) {
        crc = File::GetCRC(getPath(format->extension));
        if (!crc) continue;
        path = getPath(format->extension);
        break;
    }
    if (const SharedTexture* shared = crc ? m_sharedTextures.Get(crc) : nullptr) {
        SetNodeTexture(node, map, shared->texture, crc);
        return true;
    }
    if (FileManager* manager = FileManager::GetInstance()) {
        if (manager->IsFilePreloading(path)) return false;
        const FileManager::FileEntry* entry = manager->GetPreloadedFile(path);
        if (!entry || entry->stale) {
            manager->PreloadFile(path);
            return false;
        }
    }
    return TakeTexture(node, map, name, crc);
}

/// One file at a time comes into the cache, from where it is loaded.
bool TerrainChunkTree::DownloadNodeTexture(uint32_t index, uint32_t map) {
    if (!m_download.file.IsEmpty()) return false;
    Node& node = m_nodes[index];
    EngineServices* services = EngineServices::GetInstance();
    const String fileThere = node.mapNames[map] + ".dds";
    const String name = services->GetPackName() + node.mapNames[map], file = name + ".dds";
    const float status = services->GetCacheFileStatus(file);
    if (status >= 1) return TakeTexture(node, map, name, 0);
    m_download = {file, index, map};
    if (status >= 0) return false;
    const String folder =
        String(ResourceFactory::GetRootFolder()) + ResourceFactory::GetFolder(Resource::kTexture);
    services->AddCacheFile(file, m_terrain.GetDatasURL() + folder + fileThere, {}, false);
    return false;
}

void TerrainChunkTree::UpdateDownload() {
    if (m_download.file.IsEmpty()) return;
    const float status = EngineServices::GetInstance()->GetCacheFileStatus(m_download.file);
    if (status >= 0 && status < 1) return;
    if (status < 0) m_nodes[m_download.node].flags |= kAlbedoMapUnavailable << m_download.map;
    m_download.file.Empty();
}

void TerrainChunkTree::SetNodeTexture(Node& node, uint32_t map, GFXTexture* texture, uint32_t crc) {
    if (node.crcs[map]) {
        SharedTexture& shared = *m_sharedTextures.Get(node.crcs[map]);
        if (--shared.useCount == 0) m_sharedTextures.Remove(node.crcs[map]);
    }
    node.textures[map] = texture;
    node.crcs[map] = texture ? crc : 0;
    if (!node.crcs[map]) return;
    m_sharedTextures.AddEmpty(crc);
    SharedTexture& shared = *m_sharedTextures.Get(crc);
    shared.texture = texture;
    ++shared.useCount;
}

void TerrainChunkTree::SetNodeMapNameAt(uint32_t node, TerrainChunk::Map map, const String& name) {
    if (node >= m_nodes.GetCount() || m_nodes[node].mapNames[map] == name) return;
    m_nodes[node].mapNames[map] = name;
    // Files have those of leaves with the chunks.
    if (m_nodes[node].chunk < m_terrain.GetChunks().GetCount())
        m_terrain.GetChunks()[m_nodes[node].chunk].mapNames[map] = name;
    SetNodeTexture(m_nodes[node], map, nullptr, 0);
    m_nodes[node].flags &= ~(kAlbedoMapUnavailable << map);
}

void TerrainChunkTree::UnloadNodeTextures(Node& node) {
    for (uint32_t map = 0; map < kMapCount; ++map) SetNodeTexture(node, map, nullptr, 0);
}

/// A node that still lacks textures shows a part of those of a coarser one.
void TerrainChunkTree::ShowMaps(uint32_t index) {
    Node& node = m_nodes[index];
    GFXMeshInstance* instance = node.object ? node.object->GetShapeAttributes()->GetMeshInstance() : nullptr;
    GFXMaterialOverrides* overrides = instance ? instance->EditOverrides(0) : nullptr;
    if (!overrides) return;
    uint32_t sourceIndex = index;
    while (sourceIndex != kNone &&
           (HasMissingMaps(m_nodes[sourceIndex]) || !m_nodes[sourceIndex].textures[TerrainChunk::kAlbedoMap]))
        sourceIndex = m_nodes[sourceIndex].parent;
    if (sourceIndex == kNone) sourceIndex = index;

    const Node& source = m_nodes[sourceIndex];
    GFXTexture* const lightMap = source.textures[TerrainChunk::kLightMap];
    if (node.shownMaps == sourceIndex && instance->GetLightMapTexture() == lightMap &&
        overrides->maps[GFXMaterial::kBaseMap] == source.textures[TerrainChunk::kAlbedoMap].Get() &&
        overrides->maps[GFXMaterial::kNormalMap] == source.textures[TerrainChunk::kNormalMap].Get()) {
        return;
    }
    node.shownMaps = sourceIndex;
    // Textures go along Z first, as do the coordinates of the meshes.
    const Vector2 offset(float(node.row - source.row) / float(source.rowCount),
                         float(node.column - source.column) / float(source.columnCount));
    const Vector2 scale(float(node.rowCount) / float(source.rowCount),
                        float(node.columnCount) / float(source.columnCount));
    overrides->maps[GFXMaterial::kBaseMap] = source.textures[TerrainChunk::kAlbedoMap];
    overrides->maps[GFXMaterial::kNormalMap] = source.textures[TerrainChunk::kNormalMap];
    // Light maps have no mapping of their own, but the land has no effect map either.
    const GFXMaterialOverrides::Mapping mapping = {.offset = offset, .scale = scale};
    overrides->mappings[GFXMaterial::kBaseMap] = mapping;
    overrides->mappings[GFXMaterial::kEffectMap] =
        m_terrain.HasFlag(Terrain::kMovesLightMaps) ? mapping : GFXMaterialOverrides::Mapping();
    instance->SetLightMapTexture(lightMap);
    instance->SetMaterial(0, m_materials[lightMap != nullptr]);
}

}  // namespace Corvane::EngineCore
