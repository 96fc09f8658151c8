#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

class GFXMesh;
class GFXMeshSubset;
class ProgressData;

/// Fills subsets with simple shapes, whose vertices have normals and texture coordinates. False without
/// memory.
class GFXMeshGenerator {
public:
    // Lines.

    /// From (0, 0, 0) to (1, 1, 1).
    static bool GenerateLine(GFXMeshSubset* subset);
    /// In the x-y plane around the origin.
    static bool GenerateCircle(GFXMeshSubset* subset, float radius);
    /// The beginnings of a box's edges.
    static bool GenerateBoxCorners(GFXMeshSubset* subset, const Vector3& size, const Vector3& center);

    // Triangles, seen from outside.

    static bool GenerateBox(GFXMeshSubset* subset, const Vector3& size, const Vector3& center);
    /// A rectangle around its origin, between two directions, in cells that have the whole texture each.
    static bool GeneratePlane(GFXMeshSubset* subset, const Vector3& origin, const Vector3& u,
                              const Vector3& v, float width, float height, float cellSize);
    /// In the x-y plane around the origin.
    static bool GenerateDisk(GFXMeshSubset* subset, float radius);
    /// Its poles are up and down; `tessellation` counts the parts of a circle around it.
    static bool GenerateSphere(GFXMeshSubset* subset, const Vector3& center, float radius,
                               uint8_t tessellation);
    /// From its origin along an axis.
    static bool GenerateCylinder(GFXMeshSubset* subset, float radius, float height, const Vector3& axis,
                                 const Vector3& origin, uint8_t sides, uint8_t stacks, bool bottomCap,
                                 bool topCap);
    static bool GenerateCone(GFXMeshSubset* subset, float radius, float height, const Vector3& axis,
                             const Vector3& origin, uint8_t sides, uint8_t stacks, bool cap);

    /// Appends the sides of a box, seen from inside: -z, +x, +z, -x, +y, -y.
    static bool GenerateVRCube(GFXMesh* mesh, const Vector3& size);
    /// Appends a small film camera.
    static bool GenerateCameraGizmo(GFXMesh* mesh);
    /// Appends a square of size 1 in the x-y plane around the origin.
    static bool GenerateQuad(GFXMesh* mesh);
    /// Appends a square from -8 to 8 in the x-y plane, whose cells are widest in its middle.
    static bool GeneratePerspectiveCorrectionPlane(GFXMesh* mesh);
    /// Appends a landscape around the origin, from rows of heights along x: a cell for each, with a subset
    /// for every `tileSize` cells in both directions, which has the whole texture. `progress` counts the
    /// cells, and may be stopped.
    static bool GenerateHeightMap(GFXMesh* mesh, const Vector3& scale, uint32_t width, uint32_t depth,
                                  const uint8_t* heights, uint32_t tileSize,
                                  ProgressData* progress = nullptr);
};

}  // namespace Corvane::EngineCore
