#pragma once

#include <memory>

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXCurve.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

namespace Corvane::EngineCore {

/// What is seen of an object: a mesh, and curves that scripts draw.
class ObjectShapeAttributes : public ObjectAttributes {
public:
    using Hit = GFXMeshInstance::Hit;

    /// Null for none.
    GFXMeshInstance* GetMeshInstance() const { return m_meshInstance.get(); }
    void SetMeshInstance(std::unique_ptr<GFXMeshInstance> instance) { m_meshInstance = std::move(instance); }
    /// Becomes like that of another shape. Without a source, nothing changes.
    bool CopyMeshInstance(const GFXMeshInstance* source);

    /// Not stored.
    const Array<GFXCurve>& GetCurves() const { return m_curves; }
    Array<GFXCurve>& GetCurves() { return m_curves; }
    /// Null without memory.
    GFXCurve* AddCurve();
    void RemoveCurveAt(uint32_t index) { m_curves.RemoveAt(index); }

    /// Appends the subsets of the mesh that a ray hits; tells whether there are any.
    bool SearchIntersectingMeshSubsets(const Ray3& ray, Array<Hit>& hits) const;
    bool SearchNearestIntersectingMeshSubset(const Ray3& ray, Hit& hit) const;

    /// Appends the corners of a subset's triangles, as they stand in the world. Those without an area are
    /// left out.
    void GetTriangles(uint32_t subset, Array<Vector3>& corners) const;

    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    void OnObjectReinit() override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    std::unique_ptr<GFXMeshInstance> m_meshInstance;
    Array<GFXCurve> m_curves;
};

}  // namespace Corvane::EngineCore
