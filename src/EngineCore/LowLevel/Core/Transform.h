#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::EngineCore {

enum class Space : uint32_t { kGlobal = 0, kParent = 1, kLocal = 2 };

/// Where a node stands relative to its parent. Any space above `kLocal` counts as local.
///
/// What is read from a node is always current: its matrices are computed when somebody asks for them after a
/// change of the node or a parent. `Update` marks such a change as seen. So even the const functions write,
/// and belong to the main thread; work for another thread takes a copy of the matrix along.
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
    /// For stored flags: `kHasParent` keeps its value, and the node is dirty afterwards.
    void SetFlags(uint32_t flags);
    /// Changes inheritance options.
    void SetOption(uint32_t options, bool value);

    /// The parent must outlive the link. With `keepGlobal` the node stays where it is in the world, and with
    /// `keepSize` as large.
    void SetParent(Transform* parent, bool keepGlobal, bool keepSize = true);
    Transform* GetParent() const { return m_parent; }

    Vector3 GetTranslation(Space space) const;
    Quaternion GetRotation(Space space) const;
    const Vector3& GetScale() const { return m_scale; }
    const Vector3& GetShear() const { return m_shear; }
    Vector3 GetXAxis(Space space) const { return GetAxis({1, 0, 0}, space); }
    Vector3 GetYAxis(Space space) const { return GetAxis({0, 1, 0}, space); }
    Vector3 GetZAxis(Space space) const { return GetAxis({0, 0, 1}, space); }
    /// Where the node looks: against its Z axis.
    Vector3 GetDirection(Space space) const { return GetAxis({0, 0, -1}, space).Normalize(); }

    void SetTranslation(const Vector3& translation, Space space);
    void SetRotation(const Quaternion& rotation, Space space);
    void SetScale(const Vector3& scale);
    /// As in `Matrix44::CreateTransfo`.
    void SetShear(const Vector3& shear);
    void Translate(const Vector3& translation, Space space);
    void Rotate(const Quaternion& rotation, Space space);
    /// Moves the node around a point; its own orientation stays.
    void RotateAround(const Vector3& point, const Quaternion& rotation, Space space);
    /// Turns the node's negative Z axis towards a point, by a fraction of the way; 1 or more is all of it.
    void Target(const Vector3& point, const Vector3& up, float factor, Space space);
    void InterpolateTranslation(const Vector3& from, const Vector3& to, Space space, float factor);
    void InterpolateRotation(const Quaternion& from, const Quaternion& to, Space space, float factor);

    Vector3 ComputeGlobalTranslation() const { return GetTranslation(Space::kGlobal); }
    Quaternion ComputeGlobalRotation() const;
    Vector3 ComputeGlobalScale() const;
    /// The mean of the three global scales.
    float GetGlobalUniformScale() const;

    /// Convert in place between the node's spaces, applying only the parts that are asked for. The
    /// translation is the node's place in the other space, whatever the other switches say.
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

    /// Makes `IsUpToDate` false until the next `Update`, for this node and those below it.
    void MarkDirty();
    /// Neither this node nor a parent has changed since this node's last `Update`.
    bool IsUpToDate() const { return GetMatrices().stamp == m_seenStamp; }
    void Update();
    const Matrix44& GetGlobalMatrix() const { return GetMatrices().global; }
    const Matrix44& GetInverseGlobalMatrix() const;

private:
    /// What a direction goes through on its way from one space to another.
    enum Parts : uint32_t { kRotation = 1, kScale = 2, kShear = 4, kAllParts = 7 };

    struct Matrices {
        Matrix44 global;
        /// Of few nodes anybody wants to know it.
        Matrix44 inverse;
        /// That of the global matrix from which it was computed.
        uint64_t inverseStamp = 0;
        /// Belongs to this content alone, among all nodes; 0 when the matrices must be computed.
        uint64_t stamp = 0;
        /// The parent's stamp when they were computed.
        uint64_t parentStamp = 0;
    };

    const Matrices& GetMatrices() const {
        if (m_matrices.stamp == 0 || (m_parent && m_parent->GetMatrices().stamp != m_matrices.parentStamp)) {
            ComputeMatrices();
        }
        return m_matrices;
    }
    void ComputeMatrices() const;

    static uint32_t GetParts(bool rotation, bool scale, bool shear) {
        return uint32_t(rotation) * kRotation | uint32_t(scale) * kScale | uint32_t(shear) * kShear;
    }
    /// What the node's axes go through in the parent. Shear comes with rotation and scale together only.
    uint32_t GetInheritedParts() const {
        const bool rotation = HasFlags(kInheritsRotation), scale = HasFlags(kInheritsScale);
        return GetParts(rotation, scale, rotation && scale);
    }
    /// The same for the node's translation.
    uint32_t GetTranslationParts() const {
        const bool rotation = HasFlags(kTranslationAffectedByParentRotation);
        const bool scale = HasFlags(kTranslationAffectedByParentScale);
        return GetParts(rotation, scale, rotation && scale);
    }

    Vector3 TurnToParent(Vector3 v, uint32_t parts) const;
    Vector3 TurnToLocal(Vector3 v, uint32_t parts) const;
    Vector3 TurnLocalToGlobal(const Vector3& v, uint32_t parts) const;
    Vector3 TurnGlobalToLocal(const Vector3& v, uint32_t parts) const;
    /// A step in the world, as a step of the node's translation.
    Vector3 GetOwnStep(const Vector3& globalStep) const;
    /// A place in the world, as a translation of the node.
    Vector3 GetOwnTranslation(const Vector3& globalTranslation) const;
    Quaternion GetInheritedRotation() const;
    Vector3 GetAxis(const Vector3& axis, Space space) const;

    uint32_t m_flags = kInheritanceOptions | kDirty;
    Transform* m_parent = nullptr;
    Vector3 m_translation;
    Quaternion m_rotation;  ///< of length 1
    Vector3 m_scale = {1, 1, 1};
    Vector3 m_shear;
    uint64_t m_seenStamp = 0;  ///< that of the matrices at the last `Update`
    mutable Matrices m_matrices;
};

}  // namespace Corvane::EngineCore
