#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"

namespace Corvane::EngineCore {

/// Triangles that hide what lies behind them, in the object's own space.
class ObjectOccluderAttributes : public ObjectAttributes {
public:
    struct Triangle {
        Vector3 corners[3];
    };

    const Array<Triangle>& GetTriangles() const { return m_triangles; }
    /// The bounds follow with the next `ComputeLocalBoundingBox`.
    void AddTriangle(const Vector3& a, const Vector3& b, const Vector3& c) { m_triangles.Add({{a, b, c}}); }
    void ComputeLocalBoundingBox();

    bool Copy(const Object* source) override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    Array<Triangle> m_triangles;
    Box m_localBox;
};

}  // namespace Corvane::EngineCore
