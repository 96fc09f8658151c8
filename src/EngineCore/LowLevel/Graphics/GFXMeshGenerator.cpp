#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

#include "EngineCore/LowLevel/Core/ProgressData.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

namespace Corvane::EngineCore {

namespace {

using VB = GFXVertexBuffer;

/// Around circles and disks.
constexpr uint32_t kCircleSides = 32;
/// The base of a cone stays sharp.
constexpr float kConeSmoothAngle = 45 * Math::kDegreesToRadians;
constexpr Vector3 kX = {1, 0, 0}, kY = {0, 1, 0}, kZ = {0, 0, 1};

/// Collects vertices, which become a subset's at the end.
class Shape {
public:
    struct Vertex {
        Vector3 position;
        Vector2 texCoord;
    };

    void Add(const Vector3& position, const Vector2& texCoord = {0, 0}) {
        m_vertices.Add({position, texCoord});
    }
    void AddTriangle(const Vertex& a, const Vertex& b, const Vertex& c) {
        for (const Vertex* vertex : {&a, &b, &c}) m_vertices.Add(*vertex);
    }
    /// Counter-clockwise, as everything that is seen.
    void AddQuad(const Vertex& a, const Vertex& b, const Vertex& c, const Vertex& d) {
        AddTriangle(a, b, c);
        AddTriangle(c, d, a);
    }
    /// The side of a box on which the texture's axes lie along `u` and `v`. It is seen from outside, or from
    /// inside.
    void AddBoxSide(const Vector3& u, const Vector3& v, bool isInside, const Vector3& size,
                    const Vector3& center) {
        const Vector3 outwards = u.Cross(v) * (isInside ? -1.0f : 1.0f);
        const auto getCorner = [&](float texU, float texV) -> Vertex {
            const Vector3 corner = outwards + u * (2 * texU - 1) + v * (2 * texV - 1);
            return {center + corner * size * 0.5f, {texU, texV}};
        };
        AddQuad(getCorner(1, 0), getCorner(1, 1), getCorner(0, 1), getCorner(0, 0));
    }
    void AddBox(const Vector3& size, const Vector3& center) {
        AddBoxSide(kX, -kZ, false, size, center);
        AddBoxSide(kX, kZ, false, size, center);
        AddBoxSide(kZ, kY, false, size, center);
        AddBoxSide(-kZ, kY, false, size, center);
        AddBoxSide(kX, kY, false, size, center);
        AddBoxSide(-kX, kY, false, size, center);
    }

    bool MakeSubset(GFXMeshSubset* subset, GFXDrawingState::PrimitiveType type) const {
        const Ref<VB> vertices = VB::Create(VB::kPNT, VB::kStatic, m_vertices.GetCount());
        if (!subset || !vertices || !vertices->Lock(VB::kWrite)) return false;
        for (uint32_t i = 0; i < m_vertices.GetCount(); ++i) {
            vertices->GetLocked<Vector3>(VB::kPosition, i) = m_vertices[i].position;
            vertices->GetLocked<Vector2>(VB::kTexCoord0, i) = m_vertices[i].texCoord;
        }
        vertices->Unlock();
        subset->SetVB(vertices);
        subset->SetIB(nullptr);
        subset->primitiveType = type;
        subset->ComputeBoundingBox();
        return true;
    }
    /// Edges that are sharper than an angle stay sharp.
    bool MakeSolidSubset(GFXMeshSubset* subset, float smoothAngle = 0) const {
        if (!MakeSubset(subset, GFXDrawingState::kTriangleList)) return false;
        subset->ComputeNormals();
        subset->SmoothNormals(smoothAngle);
        if (subset->BuildIB()) subset->OptimizeIB();
        return true;
    }

private:
    Array<Vertex> m_vertices;
};

/// The side vectors of an axis: with it, they are as x and y are with z.
struct SideVectors {
    Vector3 x, y;

    explicit SideVectors(const Vector3& axis) {
        const Vector3 side = axis.Cross(std::abs(axis.y) > 0.5f ? Vector3(0, 0, 1) : Vector3(0, 1, 0));
        y = side.Cross(axis).Normalize();
        x = y.Cross(axis);
    }
};

/// A cylinder, or a cone whose upper radius is 0.
struct Tube {
    Vector3 origin;
    Vector3 axis;
    float lowerRadius;
    float upperRadius;
    float height;
    uint32_t sides;
    uint32_t stacks;
    bool lowerCap;
    bool upperCap;
};

void AddTube(Shape& shape, const Tube& tube) {
    const Vector3 axis = Vector3(tube.axis).Normalize();
    const SideVectors across(axis);
    const auto getDirection = [&](uint32_t side) -> Vector2 {
        const float angle = 2 * Math::kPi * float(side) / float(tube.sides);
        return {std::cos(angle), std::sin(angle)};
    };
    const auto getVertex = [&](uint32_t side, uint32_t stack) -> Shape::Vertex {
        const float share = float(stack) / float(tube.stacks);
        const Vector2 reach =
            getDirection(side) * (tube.lowerRadius + (tube.upperRadius - tube.lowerRadius) * share);
        return {tube.origin + across.x * reach.x + across.y * reach.y + axis * (tube.height * share),
                {float(side) / float(tube.sides), 1 - share}};
    };
    const auto addCapPart = [&](uint32_t firstSide, uint32_t secondSide, uint32_t stack) {
        Shape::Vertex first = getVertex(firstSide, stack), second = getVertex(secondSide, stack);
        first.texCoord = Vector2(0.5f, 0.5f) + getDirection(firstSide) * Vector2(0.5f, -0.5f);
        second.texCoord = Vector2(0.5f, 0.5f) + getDirection(secondSide) * Vector2(0.5f, -0.5f);
        const Vector3 center = tube.origin + axis * (stack == 0 ? 0 : tube.height);
        shape.AddTriangle(first, second, {center, {0.5f, 0.5f}});
    };
    for (uint32_t side = 0; side < tube.sides; ++side) {
        for (uint32_t stack = 0; stack < tube.stacks; ++stack) {
            const Shape::Vertex a = getVertex(side, stack), b = getVertex(side + 1, stack);
            const Shape::Vertex c = getVertex(side + 1, stack + 1), d = getVertex(side, stack + 1);
            shape.AddTriangle(a, b, c);
            // At the tip, both upper corners are one.
            if (tube.upperRadius > 0 || stack + 1 < tube.stacks) shape.AddTriangle(c, d, a);
        }
        if (tube.lowerCap) addCapPart(side + 1, side, 0);
        if (tube.upperCap) addCapPart(side, side + 1, tube.stacks);
    }
}

Vector3 GetPointOnCircle(uint32_t side, float radius) {
    const float angle = 2 * Math::kPi * float(side) / kCircleSides;
    return {radius * std::cos(angle), radius * std::sin(angle), 0};
}

}  // namespace

bool GFXMeshGenerator::GenerateLine(GFXMeshSubset* subset) {
    Shape shape;
    shape.Add({0, 0, 0});
    shape.Add({1, 1, 1});
    return shape.MakeSubset(subset, GFXDrawingState::kLineList);
}

bool GFXMeshGenerator::GenerateCircle(GFXMeshSubset* subset, float radius) {
    Shape shape;
    for (uint32_t side = 0; side <= kCircleSides; ++side)
        shape.Add(GetPointOnCircle(side % kCircleSides, radius));
    return shape.MakeSubset(subset, GFXDrawingState::kLineStrip);
}

bool GFXMeshGenerator::GenerateBoxCorners(GFXMeshSubset* subset, const Vector3& size, const Vector3& center) {
    const Box box = {center - size * 0.5f, center + size * 0.5f};
    Shape shape;
    for (int i = 0; i < 8; ++i) {
        const Vector3 corner = box.GetCorner(i);
        for (int axis = 0; axis < 3; ++axis) {
            Vector3 end = corner;
            end[axis] = (corner[axis] + center[axis]) / 2;
            shape.Add(corner);
            shape.Add(end);
        }
    }
    return shape.MakeSubset(subset, GFXDrawingState::kLineList);
}

bool GFXMeshGenerator::GenerateBox(GFXMeshSubset* subset, const Vector3& size, const Vector3& center) {
    Shape shape;
    shape.AddBox(size, center);
    return shape.MakeSolidSubset(subset);
}

bool GFXMeshGenerator::GeneratePlane(GFXMeshSubset* subset, const Vector3& origin, const Vector3& u,
                                     const Vector3& v, float width, float height, float cellSize) {
    cellSize = std::min({cellSize, width, height});
    if (!(cellSize > 0)) return false;
    const Vector3 across = Vector3(u).Normalize(), up = Vector3(v).Normalize();
    const auto getPoint = [&](float a, float b) {
        return origin + across * (a - width / 2) + up * (b - height / 2);
    };
    Shape shape;
    // What is left beside the last whole cell becomes a narrower one.
    for (float a = 0; width - a > Math::kEpsilon; a += cellSize) {
        for (float b = 0; height - b > Math::kEpsilon; b += cellSize) {
            const float endA = std::min(a + cellSize, width), endB = std::min(b + cellSize, height);
            const Shape::Vertex corners[4] = {{getPoint(a, b), {0, 0}},
                                              {getPoint(endA, b), {1, 0}},
                                              {getPoint(endA, endB), {1, 1}},
                                              {getPoint(a, endB), {0, 1}}};
            const Shape::Vertex center = {getPoint((a + endA) / 2, (b + endB) / 2), {0.5f, 0.5f}};
            for (int i = 0; i < 4; ++i) shape.AddTriangle(corners[(i + 1) % 4], center, corners[i]);
        }
    }
    return shape.MakeSolidSubset(subset);
}

bool GFXMeshGenerator::GenerateDisk(GFXMeshSubset* subset, float radius) {
    Shape shape;
    for (uint32_t side = 0; side < kCircleSides; ++side)
        shape.AddTriangle({}, {GetPointOnCircle(side, radius), {}}, {GetPointOnCircle(side + 1, radius), {}});
    return shape.MakeSolidSubset(subset);
}

bool GFXMeshGenerator::GenerateSphere(GFXMeshSubset* subset, const Vector3& center, float radius,
                                      uint8_t tessellation) {
    const auto getVertex = [&](uint32_t longitude, uint32_t latitude) -> Shape::Vertex {
        const float u = float(longitude) / tessellation, v = float(latitude) / tessellation;
        const float around = 2 * Math::kPi * u, down = Math::kPi * v;
        const Vector3 direction = {std::cos(around) * std::sin(down), std::cos(down),
                                   std::sin(around) * std::sin(down)};
        return {center + direction * radius, {u, v}};
    };
    Shape shape;
    for (uint32_t i = 0; i < tessellation; ++i) {
        for (uint32_t k = 0; k < tessellation; ++k)
            shape.AddQuad(getVertex(i, k), getVertex(i + 1, k), getVertex(i + 1, k + 1), getVertex(i, k + 1));
    }
    return shape.MakeSolidSubset(subset, Math::kPi);
}

bool GFXMeshGenerator::GenerateCylinder(GFXMeshSubset* subset, float radius, float height,
                                        const Vector3& axis, const Vector3& origin, uint8_t sides,
                                        uint8_t stacks, bool bottomCap, bool topCap) {
    Shape shape;
    AddTube(shape, {origin, axis, radius, radius, height, sides, stacks, bottomCap, topCap});
    return shape.MakeSolidSubset(subset);
}

bool GFXMeshGenerator::GenerateCone(GFXMeshSubset* subset, float radius, float height, const Vector3& axis,
                                    const Vector3& origin, uint8_t sides, uint8_t stacks, bool cap) {
    Shape shape;
    AddTube(shape, {origin, axis, radius, 0, height, sides, stacks, cap, false});
    return shape.MakeSolidSubset(subset, kConeSmoothAngle);
}

bool GFXMeshGenerator::GenerateVRCube(GFXMesh* mesh, const Vector3& size) {
    for (const auto& [u, v] : {std::pair(kX, kY), {kZ, kY}, {-kX, kY}, {-kZ, kY}, {kX, kZ}, {kX, -kZ}}) {
        Shape shape;
        shape.AddBoxSide(u, v, true, size, {});
        if (!shape.MakeSolidSubset(mesh->CreateSubset())) return false;
    }
    return true;
}

bool GFXMeshGenerator::GenerateCameraGizmo(GFXMesh* mesh) {
    Shape shape;
    shape.AddBox({0.4f, 0.6f, 1}, {0, 0.3f, 0});
    AddTube(shape, {{0, 0.3f, -0.5f}, {0, 0, -1}, 0.12f, 0.25f, 0.4f, 16, 1, false, true});
    for (float z : {-0.3f, 0.3f})
        AddTube(shape, {{-0.1f, 0.9f, z}, {1, 0, 0}, 0.3f, 0.3f, 0.2f, 24, 1, true, true});
    return shape.MakeSolidSubset(mesh->CreateSubset(), kConeSmoothAngle);
}

bool GFXMeshGenerator::GenerateQuad(GFXMesh* mesh) {
    return GeneratePlane(mesh->CreateSubset(), {}, kX, kY, 1, 1, 1);
}

bool GFXMeshGenerator::GeneratePerspectiveCorrectionPlane(GFXMesh* mesh) {
    constexpr int kCells = 16;
    const auto getVertex = [](int column, int row) -> Shape::Vertex {
        const auto getPlace = [](int line) {
            const float place = float(line - kCells / 2);
            return place + std::sin(2 * Math::kPi * place / kCells);
        };
        return {{getPlace(column), getPlace(row), 0}, {float(column) / kCells, 1 - float(row) / kCells}};
    };
    Shape shape;
    for (int x = 0; x < kCells; ++x) {
        for (int y = 0; y < kCells; ++y)
            shape.AddQuad(getVertex(x + 1, y + 1), getVertex(x, y + 1), getVertex(x, y), getVertex(x + 1, y));
    }
    return shape.MakeSolidSubset(mesh->CreateSubset());
}

bool GFXMeshGenerator::GenerateHeightMap(GFXMesh* mesh, const Vector3& scale, uint32_t width, uint32_t depth,
                                         const uint8_t* heights, uint32_t tileSize, ProgressData* progress) {
    if (!mesh || !heights || width == 0 || depth == 0 || tileSize == 0) return false;
    if (progress) progress->ResetProgress(width * depth);
    const auto getHeight = [&](uint32_t x, uint32_t z) -> float {
        return heights[size_t(std::min(z, depth - 1)) * width + std::min(x, width - 1)];
    };
    // Corners lie between four samples, those on the border between fewer.
    const auto getPoint = [&](uint32_t x, uint32_t z) {
        const uint32_t left = std::max(x, 1u) - 1, back = std::max(z, 1u) - 1;
        const float sum = getHeight(left, back) + getHeight(x, back) + getHeight(left, z) + getHeight(x, z);
        return Vector3(float(x) - float(width) / 2, sum / 4, float(z) - float(depth) / 2) * scale;
    };
    const float share = 1 / float(tileSize);
    for (uint32_t tileX = 0; tileX < width; tileX += std::min(tileSize, width - tileX)) {
        for (uint32_t tileZ = 0; tileZ < depth; tileZ += std::min(tileSize, depth - tileZ)) {
            const auto getVertex = [&](uint32_t x, uint32_t z) -> Shape::Vertex {
                return {getPoint(x, z), Vector2(float(z - tileZ), float(x - tileX)) * share};
            };
            Shape shape;
            for (uint32_t x = tileX; x < width && x - tileX < tileSize; ++x) {
                for (uint32_t z = tileZ; z < depth && z - tileZ < tileSize; ++z) {
                    shape.AddQuad(getVertex(x, z), getVertex(x, z + 1), getVertex(x + 1, z + 1),
                                  getVertex(x + 1, z));
                    if (progress) progress->SetProgressStep(progress->GetProgressStep() + 1);
                }
            }
            const bool isStopped = progress && progress->IsProgressStopped();
            if (isStopped || !shape.MakeSolidSubset(mesh->CreateSubset(), Math::kPi)) return false;
        }
    }
    mesh->ComputeBoundingVolumes();
    return true;
}

}  // namespace Corvane::EngineCore
