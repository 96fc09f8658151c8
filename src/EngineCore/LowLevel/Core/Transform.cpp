#include "EngineCore/LowLevel/Core/Transform.h"

#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

namespace {

/// Scripts hide nodes by a scale of 0. A tiny one looks the same and still has an inverse.
Vector3 GetSolidScale(const Vector3& scale) {
    const auto makeSolid = [](float size) { return std::abs(size) < Math::kEpsilon ? Math::kEpsilon : size; };
    return {makeSolid(scale.x), makeSolid(scale.y), makeSolid(scale.z)};
}

}  // namespace

void Transform::SetFlags(uint32_t flags) {
    m_flags = (flags & ~uint32_t(kHasParent)) | (m_flags & kHasParent);
    MarkDirty();
}

void Transform::SetOption(uint32_t options, bool value) {
    options &= kInheritanceOptions;
    m_flags = value ? m_flags | options : m_flags & ~options;
    MarkDirty();
}

void Transform::SetParent(Transform* parent, bool keepGlobal, bool keepSize) {
    const Matrix44 global = keepGlobal ? GetGlobalMatrix() : Matrix44();
    const Quaternion globalRotation = keepGlobal ? ComputeGlobalRotation() : Quaternion();
    m_parent = parent;
    m_flags = parent ? m_flags | kHasParent : m_flags & ~kHasParent;
    MarkDirty();
    if (!keepGlobal) return;

    SetTranslation(global.GetTranslation(), Space::kGlobal);
    SetRotation(globalRotation, Space::kGlobal);
    if (!keepSize) return;
    // A parent that is scaled in one direction only leaves the node sheared.
    Matrix44 own;
    for (int axis = 0; axis < 3; ++axis) {
        const Vector3 column = global.GetColumn(axis);
        own.SetColumn(axis, parent ? parent->TurnGlobalToLocal(column, GetInheritedParts()) : column);
    }
    Vector3 translation, scale, shear;
    Quaternion rotation;
    if (!own.ExtractTransfo(translation, rotation, scale, shear)) return;
    // Rounding must not pile up in nodes that change their parents again and again.
    const auto tidy = [](float value, float exact) {
        return std::abs(value - exact) < Math::kEpsilon ? exact : value;
    };
    SetRotation(rotation, Space::kParent);
    SetScale({tidy(scale.x, 1), tidy(scale.y, 1), tidy(scale.z, 1)});
    SetShear({tidy(shear.x, 0), tidy(shear.y, 0), tidy(shear.z, 0)});
}

Vector3 Transform::GetTranslation(Space space) const {
    if (space == Space::kParent) return m_translation;
    if (space != Space::kGlobal) return {};
    return m_parent ? GetMatrices().global.GetTranslation() : m_translation;
}

Quaternion Transform::GetRotation(Space space) const {
    if (space == Space::kParent) return m_rotation;
    return space == Space::kGlobal ? ComputeGlobalRotation() : Quaternion();
}

Vector3 Transform::GetAxis(const Vector3& axis, Space space) const {
    return GetRotation(space).GetConjugate().TransformVector(axis);
}

void Transform::SetTranslation(const Vector3& translation, Space space) {
    if (space != Space::kGlobal && space != Space::kParent) return Translate(translation, space);
    m_translation = space == Space::kGlobal ? GetOwnTranslation(translation) : translation;
    m_flags |= kHasTranslation;
    MarkDirty();
}

void Transform::SetRotation(const Quaternion& rotation, Space space) {
    if (space != Space::kGlobal && space != Space::kParent) return Rotate(rotation, space);
    m_rotation =
        m_parent && space == Space::kGlobal ? GetInheritedRotation().GetConjugate() * rotation : rotation;
    const float squaredLength = m_rotation.Dot(m_rotation);
    if (std::abs(squaredLength - 1) > Math::kEpsilon) m_rotation.Normalize();
    // Damaged files hold rotations without a length.
    if (!(squaredLength > 1e-12f && std::isfinite(squaredLength))) m_rotation = {};
    m_flags |= kHasRotation;
    MarkDirty();
}

void Transform::SetScale(const Vector3& scale) {
    m_scale = scale;
    m_flags |= kHasScale;
    MarkDirty();
}

void Transform::SetShear(const Vector3& shear) {
    m_shear = shear;
    m_flags |= kHasShear;
    MarkDirty();
}

void Transform::Translate(const Vector3& translation, Space space) {
    const Vector3 step = space == Space::kGlobal   ? GetOwnStep(translation)
                         : space == Space::kParent ? translation
                                                   : TurnToParent(translation, kRotation);
    SetTranslation(m_translation + step, Space::kParent);
}

void Transform::Rotate(const Quaternion& rotation, Space space) {
    if (space == Space::kGlobal) return SetRotation(rotation * ComputeGlobalRotation(), Space::kGlobal);
    SetRotation(space == Space::kParent ? rotation * m_rotation : m_rotation * rotation, Space::kParent);
}

void Transform::RotateAround(const Vector3& point, const Quaternion& rotation, Space space) {
    if (space > Space::kLocal) return;
    const Vector3 fromPoint = GetTranslation(space) - point, axis(-rotation.x, -rotation.y, -rotation.z);
    // Only the step is rounded. With the whole place, what circles for hours would leave its orbit.
    Translate(axis.Cross(axis.Cross(fromPoint) + fromPoint * rotation.w) * 2, space);
}

void Transform::Target(const Vector3& point, const Vector3& up, float factor, Space space) {
    Vector3 target = point, upwards = up;
    if (space == Space::kParent) {
        ParentToGlobal(target, true, true, true, true);
        ParentToGlobal(upwards, false, true, false, true);
    } else if (space != Space::kGlobal) {
        LocalToGlobal(target, true, true, true, true);
        LocalToGlobal(upwards, false, true, false, true);
    }
    const Vector3 position = GetTranslation(Space::kGlobal);
    const bool isInPlace = (target - position).SquaredLength() <= 1e-10f;
    if (!(factor >= 0) || upwards == Vector3() || isInPlace) return;

    // The node looks against its Z axis, so this axis comes from the target.
    Matrix44 frame;
    frame.CreateLookAt(target, position, upwards);
    Quaternion rotation;
    rotation.SetAxis(frame.GetColumn(0), frame.GetColumn(1), frame.GetColumn(2));
    SetRotation(Quaternion::Interpolate(ComputeGlobalRotation(), rotation, factor), Space::kGlobal);
}

void Transform::InterpolateTranslation(const Vector3& from, const Vector3& to, Space space, float factor) {
    SetTranslation(from + (to - from) * Math::Saturate(factor), space);
}

void Transform::InterpolateRotation(const Quaternion& from, const Quaternion& to, Space space, float factor) {
    SetRotation(Quaternion::Interpolate(from, to, factor), space);
}

Quaternion Transform::ComputeGlobalRotation() const {
    return m_parent ? GetInheritedRotation() * m_rotation : m_rotation;
}

Quaternion Transform::GetInheritedRotation() const {
    return m_parent && HasFlags(kInheritsRotation) ? m_parent->ComputeGlobalRotation() : Quaternion();
}

Vector3 Transform::ComputeGlobalScale() const {
    return m_parent && HasFlags(kInheritsScale) ? m_parent->ComputeGlobalScale() * m_scale : m_scale;
}

float Transform::GetGlobalUniformScale() const {
    const Vector3 scale = ComputeGlobalScale();
    return (scale.x + scale.y + scale.z) / 3;
}

Vector3 Transform::TurnToParent(Vector3 v, uint32_t parts) const {
    if (parts & kScale) v *= GetSolidScale(m_scale);
    if (parts & kShear) v += Vector3(m_shear.x * v.y + m_shear.y * v.z, m_shear.z * v.z, 0);
    return parts & kRotation ? m_rotation.GetConjugate().TransformVector(v) : v;
}

Vector3 Transform::TurnToLocal(Vector3 v, uint32_t parts) const {
    if (parts & kRotation) v = m_rotation.TransformVector(v);
    if (parts & kShear) {
        v.y -= m_shear.z * v.z;
        v.x -= m_shear.x * v.y + m_shear.y * v.z;
    }
    if (!(parts & kScale)) return v;
    const Vector3 scale = GetSolidScale(m_scale);
    return {v.x / scale.x, v.y / scale.y, v.z / scale.z};
}

Vector3 Transform::TurnLocalToGlobal(const Vector3& v, uint32_t parts) const {
    if (parts == kAllParts) return GetMatrices().global.TransformVector33(v);
    const Vector3 turned = TurnToParent(v, parts);
    return m_parent ? m_parent->TurnLocalToGlobal(turned, parts & GetInheritedParts()) : turned;
}

Vector3 Transform::TurnGlobalToLocal(const Vector3& v, uint32_t parts) const {
    if (parts == kAllParts) return GetInverseGlobalMatrix().TransformVector33(v);
    return TurnToLocal(m_parent ? m_parent->TurnGlobalToLocal(v, parts & GetInheritedParts()) : v, parts);
}

Vector3 Transform::GetOwnStep(const Vector3& globalStep) const {
    if (!m_parent || !HasFlags(kInheritsTranslation)) return globalStep;
    return m_parent->TurnGlobalToLocal(globalStep, GetTranslationParts());
}

Vector3 Transform::GetOwnTranslation(const Vector3& globalTranslation) const {
    if (!m_parent || !HasFlags(kInheritsTranslation)) return globalTranslation;
    return GetOwnStep(globalTranslation - m_parent->GetTranslation(Space::kGlobal));
}

void Transform::LocalToGlobal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    v = TurnLocalToGlobal(v, GetParts(rotation, scale, shear));
    if (translation) v += GetTranslation(Space::kGlobal);
}

void Transform::LocalToParent(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    v = TurnToParent(v, GetParts(rotation, scale, shear));
    if (translation) v += m_translation;
}

void Transform::ParentToGlobal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    if (m_parent) m_parent->LocalToGlobal(v, translation, rotation, scale, shear);
}

void Transform::ParentToLocal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    if (translation) v -= m_translation;
    v = TurnToLocal(v, GetParts(rotation, scale, shear));
}

void Transform::GlobalToParent(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    if (m_parent) m_parent->GlobalToLocal(v, translation, rotation, scale, shear);
}

void Transform::GlobalToLocal(Vector3& v, bool translation, bool rotation, bool scale, bool shear) const {
    if (translation) v -= GetTranslation(Space::kGlobal);
    v = TurnGlobalToLocal(v, GetParts(rotation, scale, shear));
}

void Transform::LocalToGlobal(Quaternion& rotation) const {
    rotation = ComputeGlobalRotation() * rotation;
}

void Transform::LocalToParent(Quaternion& rotation) const {
    rotation = m_rotation * rotation;
}

void Transform::ParentToGlobal(Quaternion& rotation) const {
    if (m_parent) m_parent->LocalToGlobal(rotation);
}

void Transform::ParentToLocal(Quaternion& rotation) const {
    rotation = m_rotation.GetConjugate() * rotation;
}

void Transform::GlobalToParent(Quaternion& rotation) const {
    if (m_parent) m_parent->GlobalToLocal(rotation);
}

void Transform::GlobalToLocal(Quaternion& rotation) const {
    rotation = ComputeGlobalRotation().GetConjugate() * rotation;
}

void Transform::MarkDirty() {
    m_flags |= kDirty;
    m_matrices.stamp = 0;
}

void Transform::Update() {
    m_seenStamp = GetMatrices().stamp;
    m_flags &= ~uint32_t(kDirty);
}

const Matrix44& Transform::GetInverseGlobalMatrix() const {
    const uint64_t stamp = GetMatrices().stamp;
    if (m_matrices.inverseStamp != stamp) m_matrices.inverse.SetInverse(m_matrices.global);
    m_matrices.inverseStamp = stamp;
    return m_matrices.inverse;
}

void Transform::ComputeMatrices() const {
    Matrix44& global = m_matrices.global;
    global.CreateTransfo(m_translation, m_rotation, GetSolidScale(m_scale), m_shear);
    if (m_parent) {
        const Matrices& parent = m_parent->GetMatrices();
        for (int axis = 0; axis < 3; ++axis) {
            global.SetColumn(axis, m_parent->TurnLocalToGlobal(global.GetColumn(axis), GetInheritedParts()));
        }
        if (HasFlags(kInheritsTranslation)) {
            global.SetColumn(3, m_parent->TurnLocalToGlobal(m_translation, GetTranslationParts()) +
                                    parent.global.GetTranslation());
        }
        m_matrices.parentStamp = parent.stamp;
    }
    static uint64_t lastStamp = 0;
    m_matrices.stamp = ++lastStamp;
}

}  // namespace Corvane::EngineCore
