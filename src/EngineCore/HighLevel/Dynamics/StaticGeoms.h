#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

struct dxGeom;
struct dxTriMeshData;

namespace Corvane::EngineCore {

class Object;

/// A mesh of triangles that bodies and rays collide with.
class StaticGeom : public Allocated<Memory::kDynamics> {
public:
    using Vertices = Array<Vector3, Memory::kDynamics>;
    using Indices = Array<uint32_t, Memory::kDynamics>;

    /// Of the object, its mesh's subset counts; without one, it is the ground of a terrain. The indices are
    /// good ones.
    StaticGeom(Object* object, uint32_t index, Vertices&& vertices, Indices&& indices);
    StaticGeom(const StaticGeom&) = delete;
    StaticGeom& operator=(const StaticGeom&) = delete;
    ~StaticGeom();

    Object* GetObject() const { return m_object; }
    uint32_t GetIndex() const { return m_index; }
    dxGeom* GetGeom() const { return m_geom; }
    const Vector3& GetTranslation() const { return m_translation; }
    const Quaternion& GetRotation() const { return m_rotation; }
    /// Whether the body of an object collides with it.
    bool Stops(const Object* body) const;
    /// That of the material there.
    uint8_t GetSurfaceID() const;
    /// False when it is there already, or can't be.
    bool Place(const Vector3& translation, const Quaternion& rotation);

private:
    Object* m_object;
    uint32_t m_index;
    Vertices m_vertices;
    Indices m_indices;
    dxTriMeshData* m_data;
    dxGeom* m_geom;
    Vector3 m_translation;
    Quaternion m_rotation;
};

/// The static shapes of a scene. They stay out of the library's spaces, which would look at all of them in
/// each step: only what moves looks for them here, along one row of boxes.
class StaticGeoms {
public:
    struct RayHit {
        Object* object = nullptr;  ///< null for the terrain
        uint32_t index = 0;        ///< that of the mesh's subset or the terrain's chunk
        Vector3 point;
        Vector3 normal;
        float distance = 0;
        uint8_t surfaceID = 0;
    };

    /// What a ray looks for.
    struct RayFilter {
        int surfaceID = -1;   ///< -1 for any
        bool nearest = true;  ///< or else just any
        /// Only what stops the body of this object: no shape that is off, none of its own, and no back.
        const Object* body = nullptr;
    };

    StaticGeoms();
    ~StaticGeoms();

    /// Gives an identifier that no other one has at this time.
    uint32_t Add(std::unique_ptr<StaticGeom> geom);
    void Remove(uint32_t id);
    /// Null when there is none.
    StaticGeom* Get(uint32_t id) const { return id < m_geoms.GetCount() ? m_geoms[id].get() : nullptr; }
    const Box& GetBox(uint32_t id) const { return m_boxes[id]; }
    /// To be called when the shape has moved.
    void UpdateBox(uint32_t id);

    /// Calls a function for all shapes whose boxes meet a box, until it answers false.
    template <typename Call>
    void ForEachIn(const Box& box, Call call) const {
        for (uint32_t bunch = 0; bunch < m_bunchBoxes.GetCount(); ++bunch) {
            if (!m_bunchBoxes[bunch].Intersect(box)) continue;
            for (uint32_t i = bunch * kBunchSize; i < GetBunchEnd(bunch); ++i) {
                if (m_boxes[i].Intersect(box) && !call(*m_geoms[i])) return;
            }
        }
    }
    bool LaunchRay(const Ray3& ray, const RayFilter& filter, RayHit& hit) const;

private:
    static constexpr uint32_t kBunchSize = 32;

    uint32_t GetBunchEnd(uint32_t bunch) const {
        return std::min((bunch + 1) * kBunchSize, m_boxes.GetCount());
    }
    void SetBox(uint32_t id, const Box& box);

    // Both in the order of the identifiers. Where there is no shape, nothing meets the box.
    Array<Box, Memory::kDynamics> m_boxes;
    Array<std::unique_ptr<StaticGeom>, Memory::kDynamics> m_geoms;
    /// Around some that follow each other: what is made together mostly stands together.
    Array<Box, Memory::kDynamics> m_bunchBoxes;
    Array<uint32_t, Memory::kDynamics> m_freeIDs;
    dxGeom* m_ray;
};

}  // namespace Corvane::EngineCore
