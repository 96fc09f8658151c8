#include "EngineCore/HighLevel/Terrain/Terrain.h"

#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

bool Terrain::FindClosestRoad(const Vector3& point, uint32_t& layer, uint32_t& curve, Vector3& position,
                              float precision, bool ignoreHeight) const {
    constexpr float kFar = Math::kLargest;
    layer = curve = Chunks::kNone;
    position = {kFar, kFar, kFar};
    float nearest = kFar;
    for (uint32_t i = 0; i < m_roadLayers.GetCount(); ++i) {
        if (m_roadLayers[i].flags & TerrainRoadLayer::kIsNeverClosest) continue;
        for (uint32_t k = 0; k < m_roadLayers[i].curves.GetCount(); ++k) {
            const Curve3& road = m_roadLayers[i].curves[k];
            const Array<Vector3>& points = road.GetPoints();
            if (points.GetCount() < 2) continue;
            float length = 0;
            for (uint32_t p = 1; p < points.GetCount(); ++p) length += points[p].DistTo(points[p - 1]);
            if (!(length > 0 && length < kFar)) continue;

            // First along the whole road, then ever closer around the nearest place.
            float roadNearest = kFar, best = 0;
            Vector3 bestPosition;
            const auto look = [&](float t) {
                const Vector3 place = road.Evaluate(t);
                Vector3 way = place - point;
                if (ignoreHeight) way.y = 0;
                const float distance = way.SquaredLength();
                if (distance < roadNearest) roadNearest = distance, best = t, bestPosition = place;
            };
            constexpr uint32_t kStepsPerSpan = 8;
            const uint32_t stepCount = kStepsPerSpan * (points.GetCount() - 1);
            for (uint32_t p = 0; p <= stepCount; ++p) look(float(p) / float(stepCount));
            constexpr float kFinest = 1e-3f;
            const float end = std::max(precision, kFinest) / 2;
            for (float step = 0.5f / float(stepCount); step * length > end; step /= 2) {
                const float middle = best;
                look(std::max(middle - step, 0.f));
                look(std::min(middle + step, 1.f));
            }
            if (roadNearest < nearest) nearest = roadNearest, layer = i, curve = k, position = bestPosition;
        }
    }
    return layer != Chunks::kNone;
}

bool Terrain::SearchNearestActiveNodeIntersection(const Ray3& ray, float* squaredDistance) const {
    uint32_t chunk;
    Vector3 point, normal;
    float distance;
    if (!LaunchRay(ray, chunk, point, normal, distance)) return false;
    if (squaredDistance) *squaredDistance = distance * distance;
    return true;
}

bool Terrain::SearchActiveNodeProjectedCirclePoints(const Vector3& center, float radius, uint32_t count,
                                                    Array<Vector3>& points) const {
    if (count < 3) return false;
    for (uint32_t i = 0; i < count; ++i) {
        const float angle = float(i) * 2 * Math::kPi / float(count);
        Vector3 point = center + Vector3(std::cos(angle), 0, std::sin(angle)) * radius;
        GetHeight(point.x, point.z, point.y);
        points.Add(point);
    }
    return true;
}

void Terrain::ComputeSplatVertices(const Vector2& center, const Vector2& size, Array<SplatVertex>& vertices) {
    vertices.RemoveAll(false);
    for (const Vector2& uv : {Vector2(-1, -1), Vector2(-1, 1), Vector2(1, 1), Vector2(1, -1)}) {
        const Vector2 place = center + size * uv * 0.5f;
        vertices.Add({{place.y, 0, place.x}, uv});
    }
}

}  // namespace Corvane::EngineCore
