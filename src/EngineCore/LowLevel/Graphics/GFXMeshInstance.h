#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "EngineCore/LowLevel/Resource/ResourceRef.h"

namespace Corvane::EngineCore {

/// What one object shows: a mesh, with materials, colours and a pose of the object's own.
class GFXMeshInstance : public Allocated<Memory::kMeshes> {
public:
    struct Hit {
        uint32_t subset = 0;
        uint32_t triangle = 0;
        float squaredDistance = 0;
    };

    GFXMeshInstance() = default;
    GFXMeshInstance(const GFXMeshInstance&) = delete;
    GFXMeshInstance& operator=(const GFXMeshInstance&) = delete;
    virtual ~GFXMeshInstance() = default;

    /// The rest of a section in the record of an object, whose version decides what is in it.
    virtual bool Load(File& file, uint8_t version) = 0;
    virtual bool Save(File& file) = 0;
    virtual bool Copy(const GFXMeshInstance& source) = 0;
    /// Appends the mesh, its skeleton, the materials and what they use; tells whether it added any.
    virtual bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const = 0;

    /// Around the mesh and its pose, in the object's space; false without a mesh.
    virtual bool GetBoundingBox(Box& box) const = 0;
    /// Whether it is turned towards the camera, however the object stands.
    virtual bool IsBillboard() const = 0;
    /// Appends the subsets that a ray in the object's space hits; tells whether there are any.
    virtual bool SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits) const = 0;
    /// Back to the pose in which the skeleton was bound to the mesh.
    virtual void SetInitialPose() = 0;
};

}  // namespace Corvane::EngineCore
