#include "EngineCore/LowLevel/Core/Matrix44.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Plane.h"

namespace Corvane::EngineCore {

namespace {

/// The unit vector across two others; when these leave it open, any one across the unit vector `main`.
Vector3 GetAxisAcross(const Vector3& a, const Vector3& b, const Vector3& main) {
    const Vector3 axis = a.Cross(b).Normalize();
    if (axis != Vector3()) return axis;
    return main.Cross(std::abs(main.x) < 0.5f ? Vector3(1, 0, 0) : Vector3(0, 1, 0)).Normalize();
}

/// Not `Math::InvIfNotNull`: a view through a near window may be narrower than what counts as zero there.
float GetInverse(float value) {
    return value == 0 ? 0 : 1 / value;
}

template <typename Transform>
void Batch(uint32_t count, const Vector3* source, uint32_t sourceStride, Vector3* destination,
           uint32_t destinationStride, Transform transform) {
    auto from = reinterpret_cast<const char*>(source);
    auto to = reinterpret_cast<char*>(destination);
    for (; count > 0; --count, from += sourceStride, to += destinationStride) {
        *reinterpret_cast<Vector3*>(to) = transform(*reinterpret_cast<const Vector3*>(from));
    }
}

}  // namespace

Matrix44 Matrix44::operator*(const Matrix44& b) const {
    Matrix44 result;
    for (int column = 0; column < 16; column += 4) {
        for (int row = 0; row < 4; ++row) {
            result.m[column + row] = m[row] * b.m[column] + m[4 + row] * b.m[column + 1] +
                                     m[8 + row] * b.m[column + 2] + m[12 + row] * b.m[column + 3];
        }
    }
    return result;
}

bool Matrix44::SetInverse(const Matrix44& source) {
    // With the columns (a, x), (b, y), (c, z), (d, w), every minor is made of these four vectors.
    const Vector3 a = source.GetColumn(0), b = source.GetColumn(1), c = source.GetColumn(2),
                  d = source.GetColumn(3);
    const float x = source.m[3], y = source.m[7], z = source.m[11], w = source.m[15];
    const Vector3 ab = a.Cross(b), cd = c.Cross(d), xy = a * y - b * x, zw = c * w - d * z;

    const float factor = 1 / (ab.Dot(zw) + cd.Dot(xy));
    if (!std::isfinite(factor)) return false;

    const Vector3 rows[4] = {b.Cross(zw) + cd * y, zw.Cross(a) - cd * x, d.Cross(xy) + ab * w,
                             xy.Cross(c) - ab * z};
    const float last[4] = {-b.Dot(cd), a.Dot(cd), -d.Dot(ab), c.Dot(ab)};
    for (int row = 0; row < 4; ++row) {
        m[row] = rows[row].x * factor;
        m[4 + row] = rows[row].y * factor;
        m[8 + row] = rows[row].z * factor;
        m[12 + row] = last[row] * factor;
    }
    return true;
}

void Matrix44::CreateRotation(const Quaternion& q) {
    const float squaredLength = q.Dot(q);
    const float k = squaredLength > 0 ? 2 / squaredLength : 0;
    SetIdentity();
    SetColumn(0, {1 - k * (q.y * q.y + q.z * q.z), k * (q.x * q.y - q.w * q.z), k * (q.x * q.z + q.w * q.y)});
    SetColumn(1, {k * (q.x * q.y + q.w * q.z), 1 - k * (q.x * q.x + q.z * q.z), k * (q.y * q.z - q.w * q.x)});
    SetColumn(2, {k * (q.x * q.z - q.w * q.y), k * (q.y * q.z + q.w * q.x), 1 - k * (q.x * q.x + q.y * q.y)});
}

void Matrix44::CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale) {
    CreateRotation(rotation);
    Scale(scale);
    SetColumn(3, translation);
}

void Matrix44::CreateTransfo(const Vector3& translation, const Quaternion& rotation, float scale) {
    CreateTransfo(translation, rotation, Vector3(scale, scale, scale));
}

void Matrix44::CreateTransfo(const Vector3& translation, const Quaternion& rotation, const Vector3& scale,
                             const Vector3& shear) {
    CreateRotation(rotation);
    const Vector3 x = GetColumn(0), y = GetColumn(1);
    SetColumn(1, y + x * shear.x);
    SetColumn(2, GetColumn(2) + x * shear.y + y * shear.z);
    Scale(scale);
    SetColumn(3, translation);
}

void Matrix44::CreateLookAt(const Vector3& eye, const Vector3& target, const Vector3& up) {
    SetIdentity();
    const Vector3 z = Vector3(target - eye).Normalize();
    if (z != Vector3()) {
        const Vector3 x = GetAxisAcross(up, z, z);
        SetColumn(0, x);
        SetColumn(1, z.Cross(x));
        SetColumn(2, z);
    }
    SetColumn(3, eye);
}

void Matrix44::CreatePointBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& up,
                                           const Vector3& scale) {
    CreateLookAt(position, eye, up);
    Scale(scale);
}

void Matrix44::CreateAxisBillboardTransfo(const Vector3& position, const Vector3& eye, const Vector3& axis,
                                          const Vector3& scale) {
    const Vector3 y = Vector3(axis).Normalize();
    const Vector3 x = GetAxisAcross(y, eye - position, y);
    SetIdentity();
    SetColumn(0, x);
    SetColumn(1, y);
    SetColumn(2, x.Cross(y));
    SetColumn(3, position);
    Scale(scale);
}

void Matrix44::CreateFrustum(float left, float right, float bottom, float top, float near, float far) {
    const float width = GetInverse(right - left);
    const float height = GetInverse(top - bottom);
    const float depth = GetInverse(far - near);
    SetIdentity();
    m[0] = 2 * near * width;
    m[5] = 2 * near * height;
    SetColumn(2, {(right + left) * width, (top + bottom) * height, -(far + near) * depth});
    m[11] = -1;
    m[14] = -2 * near * (far * depth);
    m[15] = 0;
}

void Matrix44::CreatePersp(float angleX, float angleY, float near, float far) {
    CreatePerspStereo(angleX, angleY, near, far, 0, 0);
}

void Matrix44::CreatePerspStereo(float angleX, float angleY, float near, float far, float eyeOffset,
                                 float focalDistance) {
    const float top = near * std::tan(angleY);
    const float right = top * angleY * GetInverse(angleX);
    const float shift = eyeOffset * GetInverse(focalDistance);
    CreateFrustum(shift - right, shift + right, -top, top, near, far);
}

void Matrix44::CreatePerspTile(float angleX, float angleY, float near, float far, const Vector2& tileMin,
                               const Vector2& tileMax) {
    const float top = near * std::tan(angleY);
    const float right = top * angleY * GetInverse(angleX);
    CreateFrustum(right * (2 * tileMin.x - 1), right * (2 * tileMax.x - 1), top * (2 * tileMin.y - 1),
                  top * (2 * tileMax.y - 1), near, far);
}

void Matrix44::CreateOrtho(const Vector2& min, const Vector2& max, float near, float far) {
    const float width = Math::InvIfNotNull(max.x - min.x);
    const float height = Math::InvIfNotNull(max.y - min.y);
    const float depth = Math::InvIfNotNull(far - near);
    SetIdentity();
    Scale(2 * width, 2 * height, -2 * depth);
    SetColumn(3, {-(max.x + min.x) * width, -(max.y + min.y) * height, -(far + near) * depth});
}

void Matrix44::CreateOblique(const Matrix44& viewProjection, const Plane& plane) {
    SetIdentity();
    Matrix44 inverse;
    if (!inverse.SetInverse(viewProjection)) return;
    const Plane clip = plane.GetTransformed(inverse);
    const float depth = std::abs(clip.normal.z);
    const float factor = depth < Math::kEpsilon ? 1 : 1 / depth;
    // Depth becomes the distance to the plane less w, which is what the near clip plane compares with -w.
    m[2] = clip.normal.x * factor;
    m[6] = clip.normal.y * factor;
    m[10] = clip.normal.z * factor;
    m[14] = clip.distance * factor - 1;
}

void Matrix44::Translate(const Vector3& translation) {
    const Vector4 column = TransformVector44(Vector4(translation, 1));
    SetColumn(3, {column.x, column.y, column.z});
    m[15] = column.w;
}

void Matrix44::Rotate(const Quaternion& rotation) {
    if (rotation.IsIdentity()) return;
    Matrix44 other;
    other.CreateRotation(rotation);
    *this = *this * other;
}

void Matrix44::Scale(float x, float y, float z) {
    for (int row = 0; row < 4; ++row) {
        m[row] *= x;
        m[4 + row] *= y;
        m[8 + row] *= z;
    }
}

bool Matrix44::ExtractTransfo(Vector3& translation, Quaternion& rotation, Vector3& scale,
                              Vector3& shear) const {
    // Straightens the axes one after the other: what has to be taken off them is the shear.
    Vector3 x = GetColumn(0), y = GetColumn(1), z = GetColumn(2);
    Vector3 sizes, leans;
    const auto straighten = [](Vector3& axis, float& size) {
        size = axis.Length();
        if (size <= 2 * Math::kEpsilon) return false;
        axis = axis / size;
        return true;
    };
    if (!straighten(x, sizes.x)) return false;
    leans.x = x.Dot(y);
    y -= x * leans.x;
    if (!straighten(y, sizes.y)) return false;
    leans.y = x.Dot(z);
    leans.z = y.Dot(z);
    z -= x * leans.y + y * leans.z;
    if (!straighten(z, sizes.z)) return false;

    // A mirrored matrix has its X axis turned round.
    if (x.Cross(y).Dot(z) < 0) {
        x = -x;
        sizes.x = -sizes.x;
        leans.x = -leans.x;
        leans.y = -leans.y;
    }
    translation = GetTranslation();
    rotation.SetAxis(x, y, z);
    scale = sizes;
    shear = {leans.x / sizes.y, leans.y / sizes.z, leans.z / sizes.z};
    return true;
}

Vector3 Matrix44::TransformVector44(const Vector3& v) const {
    const Vector4 result = TransformVector44(Vector4(v, 1));
    const Vector3 point(result.x, result.y, result.z);
    return result.w == 0 ? point : point / result.w;
}

Vector4 Matrix44::TransformVector44(const Vector4& v) const {
    return {m[0] * v.x + m[4] * v.y + m[8] * v.z + m[12] * v.w,
            m[1] * v.x + m[5] * v.y + m[9] * v.z + m[13] * v.w,
            m[2] * v.x + m[6] * v.y + m[10] * v.z + m[14] * v.w,
            m[3] * v.x + m[7] * v.y + m[11] * v.z + m[15] * v.w};
}

void Matrix44::BatchTransformVector33(uint32_t count, const Vector3* source, uint32_t sourceStride,
                                      Vector3* destination, uint32_t destinationStride) const {
    Batch(count, source, sourceStride, destination, destinationStride,
          [this](const Vector3& v) { return TransformVector33(v); });
}

void Matrix44::BatchTransformVector34(uint32_t count, const Vector3* source, uint32_t sourceStride,
                                      Vector3* destination, uint32_t destinationStride) const {
    Batch(count, source, sourceStride, destination, destinationStride,
          [this](const Vector3& v) { return TransformVector34(v); });
}

}  // namespace Corvane::EngineCore
