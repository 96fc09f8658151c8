#pragma once

#include <memory>

#include "EngineCore/LowLevel/Core/Ray3.h"
#include "EngineCore/LowLevel/Core/ScriptTarget.h"
#include "EngineCore/LowLevel/Core/Sphere.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A shape that many objects may show, in subsets of which each can have another material.
class GFXMesh final : public Allocated<Memory::kMeshes>, public Resource, public ScriptTarget {
public:
    /// A triangle that a ray hits from its front.
    struct Hit {
        uint32_t subset = 0;
        uint32_t triangle = 0;
        float squaredDistance = 0;
    };

    static Ref<GFXMesh> Create();

    const Array<std::unique_ptr<GFXMeshSubset>>& GetSubsets() const { return m_subsets; }
    uint32_t GetSubsetCount() const { return m_subsets.GetCount(); }
    /// Null for an index beyond the last one.
    GFXMeshSubset* GetSubset(uint32_t index) const {
        return index < m_subsets.GetCount() ? m_subsets[index].get() : nullptr;
    }
    /// Appends an empty subset; null without memory.
    GFXMeshSubset* CreateSubset();
    void DestroySubsetAt(uint32_t index) { m_subsets.RemoveAt(index); }
    void DestroyAllSubsets() { m_subsets.RemoveAll(true); }

    /// Null for a mesh that doesn't bend.
    GFXSkeleton* GetSkeleton() const { return m_skeleton; }
    void SetSkeleton(GFXSkeleton* skeleton);

    const Box& GetBoundingBox() const { return m_boundingBox; }
    /// Around the mesh's origin.
    const Sphere& GetBoundingSphere() const { return m_boundingSphere; }
    /// To be called when vertices have changed.
    void ComputeBoundingVolumes();

    /// Appends all triangles that a ray in the mesh's space hits; tells whether there are any.
    bool SearchIntersectingSubsets(const Ray3& ray, Array<Hit>& hits) const;
    /// The same for one subset, with its own vertices or others in their place.
    void SearchIntersectingTriangles(const Ray3& ray, uint32_t subset, const GFXVertexBuffer* vertices,
                                     Array<Hit>& hits) const;
    /// Appends the corners of all triangles that a box in the mesh's space meets, three for each; tells
    /// whether there are any.
    bool SearchIntersectingTriangles(const Box& box, Array<Vector3>& triangles) const;

    /// Makes every subset as small and quick to draw as it can be.
    void Optimize();
    // The same for every subset as for one. False when there is one that can't.
    bool ComputeNormals() { return ChangeSubsets(&GFXMeshSubset::ComputeNormals); }
    bool ComputeAverageNormals() { return ChangeSubsets(&GFXMeshSubset::ComputeAverageNormals); }
    bool AverageNormals() { return ChangeSubsets(&GFXMeshSubset::AverageNormals); }
    bool ComputeTexCoordsCubic(float scale) {
        return ChangeSubsets(&GFXMeshSubset::ComputeTexCoordsCubic, scale);
    }

    uint32_t ComputeDeviceMemoryUsed() const override;
    /// Replaces the subsets and the skeleton.
    bool Load() override;
    bool Save() override;

private:
    GFXMesh();
    ~GFXMesh() override;

    template <typename... Parameters>
    bool ChangeSubsets(bool (GFXMeshSubset::*change)(Parameters...), Parameters... parameters) {
        bool succeeded = true;
        for (const auto& subset : m_subsets) succeeded &= (subset.get()->*change)(parameters...);
        SetFlag(kModified, true);
        return succeeded;
    }

    Array<std::unique_ptr<GFXMeshSubset>> m_subsets;
    Ref<GFXSkeleton> m_skeleton;
    Box m_boundingBox;
    Sphere m_boundingSphere;
};

}  // namespace Corvane::EngineCore
