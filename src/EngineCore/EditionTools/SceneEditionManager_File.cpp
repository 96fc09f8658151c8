#include "EngineCore/EditionTools/SceneEditionManager.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 8;

/// Faces are those of a preview object, which nobody keeps.
SceneEditionManager::SelectionFilter GetStoredFilter(SceneEditionManager::SelectionFilter filter) {
    return filter == SceneEditionManager::kSelectFaces ? SceneEditionManager::kSelectAll : filter;
}

}  // namespace

template <typename Call>
void SceneEditionManager::ForEachStoredSetting(Call call) {
    Prelighting& light = prelighting;
    call(1, grid.cellCount, grid.cellSize);
    call(2, light.clipDistance, light.skylightColor, light.useAmbientOcclusion, light.ambientOcclusionQuality,
         light.ambientOcclusionSurfaceOffset, light.ambientOcclusionDistance,
         light.ambientOcclusionUseDistanceAttenuation, light.lightmapResolution, light.lightmapCompression,
         light.lightmapSubsampling, light.lightmapUseQuantizer, light.lightmapQuantizerDecimals,
         light.lightmapUseBlur);
    call(3, light.lightmapSurfaceOffset);
    call(4, light.ambientOcclusionAmount);
    call(7, light.terrainAmbientOcclusionAmount, light.terrainAmbientOcclusionDistance);
}

bool SceneEditionManager::Save(File& file) {
    file << kVersion << GetStoredFilter(m_selectionFilter) << m_displayFilter;
    ForEachStoredSetting([&](int, const auto&... settings) { (file << ... << settings); });
    file << m_defaultLayer << GetLayerCount();
    for (const Layer& layer : m_layers) {
        file << layer.name << layer.color << layer.flags << layer.objects.GetCount();
        for (const Object* object : layer.objects) file << object->GetID();
    }
    file << prelighting.useBackfaceRayCasting;
    return true;
}

bool SceneEditionManager::Load(File& file, uint8_t) {
    uint8_t version;
    file >> version >> m_selectionFilter >> m_displayFilter;
    m_selectionFilter = GetStoredFilter(m_selectionFilter);
    m_displayFilter |= kDisplayFilterBottomLeftAxis;
    ForEachStoredSetting([&](int firstVersion, auto&... settings) {
        if (version >= firstVersion) (file >> ... >> settings);
    });
    if (version >= 5 && !LoadLayers(file)) {
        Log::WarningF(Log::kLoadSave, "The layers in '%s' are damaged", file.GetPath().GetText());
        return true;
    }
    if (version >= 8) file >> prelighting.useBackfaceRayCasting;
    return true;
}

Object* SceneEditionManager::FindObject(uint32_t id) const {
    return GetScene() ? GetScene()->GetObjectWithID(id) : nullptr;
}

bool SceneEditionManager::LoadLayers(File& file) {
    uint16_t defaultLayer, layerCount;
    file >> defaultLayer >> layerCount;
    for (uint32_t i = 0; i < layerCount; ++i) {
        uint16_t index = 0;
        if (i > 0 && !AddLayer(index)) return false;
        GFXColor color;
        uint32_t objectCount;
        file >> m_layers[index].name >> color >> m_layers[index].flags >> objectCount;
        if (file.HasOverrun() || !file.CanHold(objectCount, sizeof(uint32_t))) return false;
        SetLayerColor(index, color);
        for (uint32_t k = 0; k < objectCount; ++k) {
            uint32_t id;
            file >> id;
            SetObjectLayer(FindObject(id), index);
        }
    }
    SetDefaultLayer(defaultLayer);
    return true;
}

bool SceneEditionManager::Copy(const ScenePart& source) {
    const auto& other = static_cast<const SceneEditionManager&>(source);
    m_selectionFilter = GetStoredFilter(other.m_selectionFilter);
    m_displayFilter = other.m_displayFilter;
    grid = other.grid;
    prelighting = other.prelighting;
    for (uint16_t i = 0; i < other.GetLayerCount(); ++i) {
        uint16_t index = 0;
        if (i > 0) AddLayer(index);
        Layer& layer = m_layers[index];
        layer.name = other.m_layers[i].name;
        layer.color = other.m_layers[i].color;
        layer.flags = other.m_layers[i].flags;
        for (const Object* object : other.m_layers[i].objects)
            SetObjectLayer(FindObject(object->GetID()), index);
    }
    SetDefaultLayer(other.m_defaultLayer);
    return true;
}

}  // namespace Corvane::EngineCore
