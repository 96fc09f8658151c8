#pragma once

#include <memory>

#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

namespace Corvane::EngineCore {

struct GFXParticle;

/// The surface of a liquid that consists of particles. On its own, each of them is a ball; near ones flow
/// together.
class GFXIsosurface final : public Allocated<Memory::kMeshes> {
public:
    /// Any thread may do it, while no other one uses the surface.
    void Update(const Array<GFXParticle, Memory::kMeshes>& particles);
    void Clear();

    // In the space of the particles.

    bool IsEmpty() const { return m_corners.IsEmpty(); }
    /// Around a surface that isn't empty.
    const Box& GetBoundingBox() const { return m_bounds; }
    /// Null when there is nothing to be seen.
    GFXMeshInstance* GetMeshInstance();

private:
    static constexpr int kPoints = 32;

    /// Where a particle is, and how far its field reaches.
    struct Ball {
        Vector3 center;
        float reach;
    };
    /// As `GFXVertexBuffer::kPNT` has it.
    struct Vertex {
        Vector3 position;
        Vector3 normal;
        float u = 0, v = 0;
    };
    struct Point {
        int x, y, z;
    };
    /// Those of the vertices on the edges that go from the points of one x along each axis.
    using EdgeVertices = uint16_t[kPoints][kPoints][3];

    void FindBalls(const Array<GFXParticle, Memory::kMeshes>& particles);
    /// Gives how many points of the grid it has gone through.
    uint32_t AddField(const Ball& ball);
    void FindInside();
    /// Goes through the cells between two planes of the grid. False without room for more.
    bool AddTriangles(int x, EdgeVertices* const (&vertices)[2]);
    uint16_t AddVertex(const Point& point, int axis);
    Vector3 GetNormal(const Point& point) const;
    bool CreateMesh();
    bool UpdateMesh();

    Array<Ball, Memory::kMeshes> m_balls;
    /// The mean of all balls.
    GFXColor m_color;
    /// The first point of the grid, and the way to the next ones.
    Vector3 m_origin;
    Vector3 m_step;
    float m_field[kPoints][kPoints][kPoints];
    /// A bit for each z, set where the field is strong.
    uint32_t m_inside[kPoints][kPoints];

    Box m_bounds;
    Array<Vertex, Memory::kMeshes> m_vertices;
    /// Three for each triangle.
    Array<uint16_t, Memory::kMeshes> m_corners;
    /// Whether the mesh has the surface as it is now.
    bool m_isInMesh = false;
    std::unique_ptr<GFXMeshInstance> m_instance;
};

}  // namespace Corvane::EngineCore
