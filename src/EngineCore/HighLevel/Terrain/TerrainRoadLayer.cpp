#include "EngineCore/HighLevel/Terrain/TerrainRoadLayer.h"

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

bool TerrainRoadLayer::Load(File& file, uint8_t version) {
    file >> name >> reserved >> flags >> mapNames[0] >> mapNames[1] >> extra >> color;
    if (version > 34) file >> innerWidth >> outerWidth;
    uint16_t count;
    file >> count;
    if (!file.CanHold(count, sizeof(uint8_t) + sizeof(uint16_t))) return false;
    for (uint32_t i = 0; i < count; ++i) {
        uint8_t type;
        uint16_t pointCount;
        file >> type >> pointCount;
        if (!file.CanHold(pointCount, sizeof(Vector3))) return false;
        Curve3& curve = AddCurve();
        for (uint32_t k = 0; k < pointCount; ++k) {
            Vector3 point;
            file >> point;
            curve.AddPoint(point);
        }
    }
    file >> count;
    if (!file.CanHold(count, sizeof(uint16_t))) return false;
    for (uint32_t i = 0; i < count; ++i) {
        uint16_t chunk;
        file >> chunk;
        affectedChunks.Add(chunk);
    }
    return true;
}

void TerrainRoadLayer::Save(File& file) {
    file << name << reserved << flags << mapNames[0] << mapNames[1] << extra << color << innerWidth
         << outerWidth << uint16_t(curves.GetCount());
    for (const Curve3& curve : curves) {
        file << curve.GetType() << uint16_t(curve.GetPointCount());
        for (const Vector3& point : curve.GetPoints()) file << point;
    }
    file << uint16_t(affectedChunks.GetCount());
    for (const uint32_t chunk : affectedChunks) file << uint16_t(chunk);
}

Curve3& TerrainRoadLayer::AddCurve() {
    curves.AddEmpty();
    curves.GetLast().SetType(Curve3::kCatmullRom);
    return curves.GetLast();
}

}  // namespace Corvane::EngineCore
