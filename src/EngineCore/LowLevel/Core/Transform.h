#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

enum class Space : uint32_t { kGlobal = 0, kParent = 1, kLocal = 2 };

/// Where a node stands relative to its parent. Any space above `kLocal` counts as local.
class Transform {
public:
    enum Flags : uint32_t {
        kHasParent = 0x1,
        kDirty = 0x2,
        kHasTranslation = 0x4,
        kHasRotation = 0x8,
        kHasScale = 0x10,
        kHasShear = 0x20,
        kInheritsTranslation = 0x10000,
        kInheritsRotation = 0x20000,
        kInheritsScale = 0x40000,
        kTranslationAffectedByParentRotation = 0x80000,
        kTranslationAffectedByParentScale = 0x100000,
        kInheritanceOptions = 0x1F0000,
    };

    uint32_t GetFlags() const { return m_flags; }
    bool HasFlags(uint32_t flags) const { return (m_flags & flags) == flags; }
    /// Changes inheritance options.
    void SetOption(uint32_t options, bool value);

    /// The parent must outlive the link. With `keepGlobal` the node stays where it is in the world.
    void SetParent(Transform* parent, bool keepGlobal);
    Transform* GetParent() const { return m_parent; }

    Vector3 GetTranslation(Space space) const;
    Quaternion GetRotation(Space space) const;
    const Vector3& GetScale() const { return m_scale; }
    const Vector3& GetShear() const { return m_shear; }
    Vector3 GetXAxis(Space space) const { return GetRotation(space).TransformVector({1, 0, 0}); }
    Vector3 GetYAxis(Space space) const { return GetRotation(space).TransformVector({0, 1, 0}); }
    Vector3 GetZAxis(Space space) const { return GetRotation(space).TransformVector({0, 0, 1}); }
    /// Where the node looks: against its Z axis.
    Vector3 GetDirection(Space space) const { return -GetZAxis(space); }

    void SetTranslation(const Vector3& translation, Space space);
    void SetRotation(const Quaternion& rotation, Space space);
    void SetScale(const Vector3& scale);
    void SetShear(const Vector3& shear);
    void Translate(const Vector3& translation, Space space);
    void Rotate(const Quaternion& rotation, Space space);
    /// Moves the node around a point; its own orientation stays.
    void RotateAround(const Vector3& point, const Quaternion& rotation, Space space);
    /// Turns the node's negative Z axis towards a point, at once for a factor of 1 or more, else by that fraction.
    void Target(const Vector3& point, const Vector3& up, float factor, Space space);
    void InterpolateTranslation(const Vector3& from, const Vector3& to, Space space, float factor);
    void InterpolateRotation(const Quaternion& from, const Quaternion& to, Space space, float factor);

    Vector3 ComputeGlobalTranslation() const;
    Quaternion ComputeGlobalRotation() const;
    Vector3 ComputeGlobalScale() const;
    float GetGlobalUniformScale() const;

    /// Convert in place between the node's spaces, applying only the parts that are asked for.
    void LocalToGlobal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void LocalToParent(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void ParentToGlobal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void ParentToLocal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void GlobalToParent(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void GlobalToLocal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const;
    void LocalToGlobal(Quaternion& rotation) const;
    void LocalToParent(Quaternion& rotation) const;
    void ParentToGlobal(Quaternion& rotation) const;
    void ParentToLocal(Quaternion& rotation) const;
    void GlobalToParent(Quaternion& rotation) const;
    void GlobalToLocal(Quaternion& rotation) const;

    /// Neither this node nor a parent has changed since the matrices were computed.
    bool IsUpToDate() const;
    /// Recomputes the matrices, parents first.
    void Update();
    const Matrix44& GetGlobalMatrix() const { return m_globalMatrix; }
    const Matrix44& GetInverseGlobalMatrix() const { return m_inverseGlobalMatrix; }

private:
    uint32_t m_flags = kInheritanceOptions | kDirty;
    Transform* m_parent = nullptr;
    Vector3 m_translation;
    Quaternion m_rotation;
    Vector3 m_scale = {1, 1, 1};
    Vector3 m_shear;
    Matrix44 m_globalMatrix;
    Matrix44 m_inverseGlobalMatrix;
};

}  // namespace Corvane::EngineCore
