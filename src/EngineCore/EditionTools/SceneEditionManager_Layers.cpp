#include "EngineCore/EditionTools/SceneEditionManager.h"

#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

/// Names are written in the colours of layers, and must be seen on light and on dark ground.
GFXColor MakeReadable(GFXColor color) {
    const auto [min, max] = std::minmax({color.GetRed(), color.GetGreen(), color.GetBlue()});
    const int lightness = (240 * (max + min) + 256) >> 9;
    const int step = lightness <= 14 ? 16 : lightness > 220 ? -16 : 0;
    return GFXColor::FromBytes(uint8_t(color.GetRed() + step), uint8_t(color.GetGreen() + step),
                               uint8_t(color.GetBlue() + step), 255);
}

}  // namespace

GFXColor SceneEditionManager::GetLayerColor(uint16_t layer) const {
    return GetLayer(layer) ? GetLayer(layer)->color : GFXColor(0x808080FF);
}

bool SceneEditionManager::SetLayerName(uint16_t layer, const String& name) {
    if (!GetLayer(layer)) return false;
    m_layers[layer].name = name;
    return true;
}

bool SceneEditionManager::SetLayerColor(uint16_t layer, GFXColor color) {
    if (!GetLayer(layer)) return false;
    m_layers[layer].color = MakeReadable(color);
    return true;
}

bool SceneEditionManager::SetLayerFlag(uint16_t layer, Layer::Flags flag, bool value) {
    if (!GetLayer(layer)) return false;
    uint32_t& flags = m_layers[layer].flags;
    flags = value ? flags | flag : flags & ~flag;
    return true;
}

bool SceneEditionManager::SetLayerHide(uint16_t layer, bool hide) {
    return SetLayerFlag(layer, Layer::kHidden, hide);
}

bool SceneEditionManager::SetLayerFreeze(uint16_t layer, bool freeze) {
    return SetLayerFlag(layer, Layer::kFrozen, freeze);
}

void SceneEditionManager::SetDefaultLayer(uint16_t layer) {
    if (GetLayer(layer)) m_defaultLayer = layer;
}

bool SceneEditionManager::AddLayer(uint16_t& layer) {
    if (m_layers.size() == ObjectEditionData::kNoLayer) return false;
    layer = GetLayerCount();
    constexpr uint32_t kColors[] = {0x575757FF, 0x57CC57FF, 0x5757CCFF, 0x575700FF};
    const GFXColor color(kColors[layer % 4]);
    const int round = layer / 4;
    Layer& added = m_layers.emplace_back();
    added.color = GFXColor::FromBytes(color.GetRed(), uint8_t(color.GetGreen() + 0x23 * round),
                                      uint8_t(color.GetBlue() + 0x33 * round), 255);
    // Whoever undoes the removal of a layer adds one: deleted objects then come back into it.
    if (m_removedLayerIDs.empty()) m_removedLayerIDs.push_back(m_nextLayerID++);
    added.id = m_removedLayerIDs.back();
    m_removedLayerIDs.pop_back();
    return true;
}

void SceneEditionManager::RemoveLayer(uint16_t layer) {
    if (layer == m_defaultLayer || !GetLayer(layer)) return;
    for (Object* object : m_layers[layer].objects) {
        m_layers[m_defaultLayer].objects.Add(object);
        object->GetEditionData()->layer = m_defaultLayer;
    }
    m_removedLayerIDs.push_back(m_layers[layer].id);
    m_layers.erase(m_layers.begin() + layer);
    if (m_defaultLayer > layer) --m_defaultLayer;
    for (uint16_t i = layer; i < GetLayerCount(); ++i) RecordLayer(i);
}

void SceneEditionManager::RemoveAllLayers() {
    // Backwards, so that the others seldom get new numbers.
    for (uint16_t i = GetLayerCount(); i-- > 0;) RemoveLayer(i);
}

void SceneEditionManager::SwapLayers(uint16_t a, uint16_t b) {
    if (a == b || !GetLayer(a) || !GetLayer(b)) return;
    std::swap(m_layers[a], m_layers[b]);
    RecordLayer(a);
    RecordLayer(b);
}

void SceneEditionManager::RecordLayer(uint16_t layer) {
    for (const Object* object : m_layers[layer].objects) object->GetEditionData()->layer = layer;
}

uint16_t SceneEditionManager::GetObjectLayer(const Object* object) const {
    return object && object->GetEditionData() ? object->GetEditionData()->layer : m_defaultLayer;
}

bool SceneEditionManager::SetObjectLayer(Object* object, uint16_t layer) {
    if (!IsOfScene(object)) return false;
    if (GetObjectLayer(object) != layer) MoveToLayer(object, layer, kNone);
    return true;
}

void SceneEditionManager::MoveToLayer(Object* object, uint16_t layer, uint32_t place) {
    uint16_t& recorded = object->GetEditionData()->layer;
    if (GetLayer(recorded)) m_layers[recorded].objects.Remove(object);
    // Otherwise the object would seem to be in a layer that is added later.
    recorded = GetLayer(layer) ? layer : ObjectEditionData::kNoLayer;
    if (!GetLayer(layer)) return;
    Array<Object*>& objects = m_layers[layer].objects;
    objects.InsertAt(std::min(place, objects.GetCount()), object);
}

bool SceneEditionManager::IsObjectFrozen(const Object* object) const {
    const Layer* layer = GetLayer(GetObjectLayer(object));
    return layer && layer->flags & Layer::kFrozen;
}

}  // namespace Corvane::EngineCore
