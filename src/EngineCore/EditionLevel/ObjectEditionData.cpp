#include "EngineCore/EditionLevel/ObjectEditionData.h"

namespace Corvane::EngineCore {

void ObjectEditionData::Shape::SetLODCount(uint8_t count) {
    while (levelsOfDetail.GetCount() > count) levelsOfDetail.RemoveAt(count);
    levelsOfDetail.AddEmpty(count - levelsOfDetail.GetCount());
}

void ObjectEditionData::Copy(const ObjectEditionData& other) {
    constexpr uint32_t kOwnFlags = kSelected | kSelectedInGroup;
    const uint32_t ownFlags = flags & kOwnFlags;
    const uint16_t ownLayer = layer;
    const String ownModel = missingModel;
    *this = other;
    missingModel = ownModel;
    flags = ownFlags | (flags & ~(kOwnFlags | kImported));
    layer = ownLayer;
}

void ObjectEditionData::Save(File& file) const {
    constexpr uint8_t kVersion = 3, kShapeVersion = 3;
    const uint8_t levelCount = uint8_t(std::min(shape.levelsOfDetail.GetCount(), 255u));
    file << kVersion << flags << m_name << kShapeVersion << levelCount;
    file.WriteBuffer(shape.levelsOfDetail.GetData(), sizeof(Shape::LODInfo), levelCount);
    file << shape.flags << shape.customLightmapWidth << shape.customLightmapHeight;
}

void ObjectEditionData::Load(File& file) {
    uint8_t version, shapeVersion = 0, levelCount;
    file >> version >> flags;
    if (version >= 2) file >> m_name;
    if (version >= 3) file >> shapeVersion;
    if (shapeVersion >= 2) {
        file >> levelCount;
        shape.levelsOfDetail.RemoveAll(false);
        shape.levelsOfDetail.AddEmpty(levelCount);
        file.ReadBuffer(shape.levelsOfDetail.GetData(), sizeof(Shape::LODInfo), levelCount);
    }
    if (shapeVersion >= 3) file >> shape.flags >> shape.customLightmapWidth >> shape.customLightmapHeight;
}

}  // namespace Corvane::EngineCore
