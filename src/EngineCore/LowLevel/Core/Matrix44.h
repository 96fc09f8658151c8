#pragma once

#include <cstdint>

#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Core/Vector4.h"

namespace Corvane::EngineCore {

struct Plane;

/// 16 floats stored by columns (the translation in 12 to 14), applied to column vectors: `A * B` acts with B first.
struct Matrix44 {
    float m[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

    float& operator[](int index) { return m[index]; }
    float operator[](int index) const { return m[index]; }
    Matrix44 operator*(const Matrix44& b) const;
    bool operator==(const Matrix44&) const = default;

    void SetIdentity() { *this = Matrix44(); }
    /// Unchanged, with the result false, when there is no inverse.
    bool Invert();
    bool SetInverse(const Matrix44& source);
    Matrix44 GetTransposed() const;

    void CreateRotation(const Quaternion& rotation);
    /// Scale first, then rotation, then translation.
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale);
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, float scale);
    void CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale,
                       const Vector3& shear);
    void CreateLookAt(const Vector3& eye, const Vector3& target, const Vector3& up);
    void CreatePointBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& up,
                                     const Vector3& scale);
    void CreateAxisBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& axis,
                                    const Vector3& scale);

    void CreateFrustum(float left, float right, float bottom, float top, float near, float far);
    /// `angle` is half the vertical opening; the width is the height times `angle` / `aspect`.
    void CreatePersp(float aspect, float angle, float near, float far);
    void CreatePerspStereo(float aspect, float angle, float near, float far, float eyeOffset, float focalDistance);
    /// The part of the view between two corners given in 0..1 from the bottom left.
    void CreatePerspTile(float aspect, float angle, float near, float far, const Vector2& tileMin,
                         const Vector2& tileMax);
    void CreateOrtho(const Vector2& min, const Vector2& max, float near, float far);
    /// A correction that, put before a projection, makes a world-space plane the near clip plane.
    void CreateOblique(const Matrix44& viewProjection, const Plane& plane);

    void Translate(const Vector3& translation);
    void Rotate(const Quaternion& rotation);
    void Scale(float x, float y, float z);
    void Scale(const Vector3& scale) { Scale(scale.x, scale.y, scale.z); }

    /// Splits an affine matrix; false when it cannot be split.
    bool ExtractTransfo(Vector3& translation, Quaternion& rotation, Vector3& scale, Vector3& shear) const;
    Vector3 GetTranslation() const { return {m[12], m[13], m[14]}; }

    /// Directions, points, and points through a projection.
    Vector3 TransformVector33(const Vector3& v) const;
    Vector3 TransformVector34(const Vector3& v) const;
    Vector3 TransformVector44(const Vector3& v) const;
    Vector4 TransformVector44(const Vector4& v) const;
    /// The same for many vectors, read and written every `stride` bytes.
    void BatchTransformVector33(uint32_t count, const Vector3* source, uint32_t sourceStride, Vector3* destination,
                                uint32_t destinationStride) const;
    void BatchTransformVector34(uint32_t count, const Vector3* source, uint32_t sourceStride, Vector3* destination,
                                uint32_t destinationStride) const;
};

}  // namespace Corvane::EngineCore
