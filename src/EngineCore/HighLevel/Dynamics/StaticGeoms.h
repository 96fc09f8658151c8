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
    /// That of the material there, -1 without one.
    int GetSurfaceID() const;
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
/// each step: only what moves looks for them here, box by box.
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
    const Box& GetBox(uint32_t id) const { return m_boxes[0][id]; }
    /// To be called when the shape has moved.
    void UpdateBox(uint32_t id);

    /// Calls a function for all shapes whose boxes meet a box, until it answers false.
    template <typename Call>
    void ForEachIn(const Box& box, Call call) const {
        constexpr uint32_t kTop = kLevelCount - 1;
        ForEachIn(box, call, kTop, 0, m_boxes[kTop].GetCount());
    }
    bool LaunchRay(const Ray3& ray, const RayFilter& filter, RayHit& hit) const;

private:
    static constexpr uint32_t kLevelCount = 3, kBunchSize = 16;

    /// Goes through some boxes of a level. False when the function has answered so.
    template <typename Call>
    bool ForEachIn(const Box& box, Call& call, uint32_t level, uint32_t first, uint32_t end) const {
        for (uint32_t i = first; i < std::min(end, m_boxes[level].GetCount()); ++i) {
            if (!m_boxes[level][i].Intersect(box)) continue;
            const bool goesOn = level == 0
                                    ? call(*m_geoms[i])
                                    : ForEachIn(box, call, level - 1, i * kBunchSize, (i + 1) * kBunchSize);
            if (!goesOn) return false;
        }
        return true;
    }
    void SetBox(uint32_t id, const Box& box);

    /// In the order of the identifiers.
    Array<std::unique_ptr<StaticGeom>, Memory::kDynamics> m_geoms;
    /// Those of the shapes, and then around some that follow each other in the level before: what is made
    /// together mostly stands together. Where there is no shape, nothing meets the box.
    Array<Box, Memory::kDynamics> m_boxes[kLevelCount];
    Array<uint32_t, Memory::kDynamics> m_freeIDs;
    dxGeom* m_ray;
};

}  // namespace Corvane::EngineCore
