#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Core/Vector4.h"

namespace Corvane::EngineCore {

struct Plane;

/// 16 floats stored by columns (the translation in 12 to 14), applied to column vectors: A * B begins with B.
struct Matrix44 {
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    float& operator[](int index) { return m[index]; }
    float operator[](int index) const { return m[index]; }
    Matrix44 operator*(const Matrix44& b) const;
    bool operator==(const Matrix44&) const = default;

    void SetIdentity() { *this = Matrix44(); }
    /// Unchanged, with the result false, when there is no inverse.
    bool Invert() { return SetInverse(*this); }
    bool SetInverse(const Matrix44& source);

    void CreateRotation(const Quaternion& rotation);
    /// Scale first, then rotation, then translation.
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale);
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, float scale);
    /// The shear acts between scale and rotation: x grows by `shear.x` times y and `shear.y` times z, and y
    /// by `shear.z` times z.
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale,
                       const Vector3& shear);
    /// Places a model at `eye`, its Z axis towards `target` and its Y axis as near to `up` as possible.
    void CreateLookAt(const Vector3& eye, const Vector3& target, const Vector3& up);
    /// Places a model with its Z axis towards `eye`; the second one turns it around `axis` only, its Y axis.
    void CreatePointBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& up,
                                     const Vector3& scale);
    void CreateAxisBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& axis,
                                    const Vector3& scale);

    void CreateFrustum(float left, float right, float bottom, float top, float near, float far);
    /// `angleY` lies between the view axis and the upper edge. `angleX` only gives the shape: the view's
    /// width is its height × angleY / angleX, so callers pass angleY × height / width.
    void CreatePersp(float angleX, float angleY, float near, float far);
    /// For an eye left of the middle, by `eyeOffset` / `near`. Both eyes see the same window at the focal
    /// distance.
    void CreatePerspStereo(float angleX, float angleY, float near, float far, float eyeOffset,
                           float focalDistance);
    /// The part of the view between two corners given in 0..1 from the bottom left.
    void CreatePerspTile(float angleX, float angleY, float near, float far, const Vector2& tileMin,
                         const Vector2& tileMax);
    void CreateOrtho(const Vector2& min, const Vector2& max, float near, float far);
    /// A correction that, put before a projection, makes a world-space plane the near clip plane: what lies
    /// on its positive side stays visible.
    void CreateOblique(const Matrix44& viewProjection, const Plane& plane);

    /// Each acts before this matrix, in the model's own frame.
    void Translate(const Vector3& translation);
    void Rotate(const Quaternion& rotation);
    void Scale(float x, float y, float z);
    void Scale(const Vector3& scale) { Scale(scale.x, scale.y, scale.z); }

    /// Splits an affine matrix into what `CreateTransfo` takes; false when it is flat.
    bool ExtractTransfo(Vector3& translation, Quaternion& rotation, Vector3& scale, Vector3& shear) const;
    Vector3 GetTranslation() const { return GetColumn(3); }
    Vector3 GetColumn(int column) const { return {m[column * 4], m[column * 4 + 1], m[column * 4 + 2]}; }
    void SetColumn(int column, const Vector3& v) {
        m[column * 4] = v.x;
        m[column * 4 + 1] = v.y;
        m[column * 4 + 2] = v.z;
    }

    /// Directions, points, and points through a projection.
    Vector3 TransformVector33(const Vector3& v) const {
        return {m[0] * v.x + m[4] * v.y + m[8] * v.z, m[1] * v.x + m[5] * v.y + m[9] * v.z,
                m[2] * v.x + m[6] * v.y + m[10] * v.z};
    }
    Vector3 TransformVector34(const Vector3& v) const { return TransformVector33(v) + GetTranslation(); }
    Vector3 TransformVector44(const Vector3& v) const;
    Vector4 TransformVector44(const Vector4& v) const;
    /// The same for many vectors, read and written every `stride` bytes.
    void BatchTransformVector33(uint32_t count, const Vector3* source, uint32_t sourceStride,
                                Vector3* destination, uint32_t destinationStride) const;
    void BatchTransformVector34(uint32_t count, const Vector3* source, uint32_t sourceStride,
                                Vector3* destination, uint32_t destinationStride) const;
};

}  // namespace Corvane::EngineCore
