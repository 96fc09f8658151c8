#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshSubset.h"
#include "tests/Support/DeviceTest.h"

namespace Corvane::EngineCore {
namespace {

using VB = GFXVertexBuffer;

class GFXMeshPicturesTest : public Testing::DeviceTest {
protected:
    /// A knotted tube with grooves along it, closed and of 24,000 triangles.
    static void FillWithKnot(GFXMeshSubset& subset) {
        constexpr uint32_t kAlong = 400, kAround = 30;
        const auto getCenter = [](float t) {
            const float reach = 2 + std::cos(3 * t);
            return Vector3(reach * std::cos(2 * t), reach * std::sin(2 * t), std::sin(3 * t));
        };
        const Ref<VB> vb = VB::Create(VB::kPNT, VB::kStatic, kAlong * kAround);
        vb->Lock(VB::kWrite);
        Array<uint32_t> indices;
        for (uint32_t i = 0; i < vb->GetCount(); ++i) {
            const uint32_t along = i / kAround, around = i % kAround;
            const float t = 2 * Math::kPi * float(along) / kAlong,
                        angle = 2 * Math::kPi * float(around) / kAround;
            const Vector3 center = getCenter(t),
                          direction = Vector3(getCenter(t + 0.01f) - center).Normalize();
            const Vector3 side = direction.Cross({0, 0, 1}).Normalize(), up = side.Cross(direction);
            const float radius = 0.5f + 0.06f * std::sin(5 * angle);
            vb->GetLocked<Vector3>(VB::kPosition, i) =
                center + side * (radius * std::cos(angle)) + up * (radius * std::sin(angle));
            const uint32_t next = (along + 1) % kAlong * kAround, beside = (around + 1) % kAround;
            const uint32_t corners[4] = {i, along * kAround + beside, next + beside, next + around};
            for (uint32_t corner : {0, 1, 2, 2, 3, 0}) indices.Add(corners[corner]);
        }
        vb->Unlock();
        subset.SetVB(vb);
        subset.SetIB(GFXIndexBuffer::Create(indices));
        subset.ComputeAverageNormals();
    }
};

TEST_F(GFXMeshPicturesTest, LowerLevelsLookLikeTheWhole) {
    GFXMeshSubset subset;
    FillWithKnot(subset);
    ASSERT_TRUE(subset.GenerateLOD(0.5f, 0.3f));
    ASSERT_TRUE(subset.GenerateLOD(0.25f, 0.1f));
    ASSERT_TRUE(subset.GenerateLOD(0.1f, 0.03f));

    device->BeginScene(false);
    device->Clear(true, true, true, GFXColor(0x203040FF));
    device->SetDepthBufferAccess(true, true);
    Matrix44 matrix;
    matrix.CreateOrtho({-9.6f, -7.2f}, {9.6f, 7.2f}, -9, 9);
    device->SetProjMatrix(matrix);
    device->SetVertexSource(subset.GetVB());
    device->SetPrimitiveType(subset.primitiveType);
    const GFXLight light = {GFXLight::kDirectional, {-0.36f, -0.48f, -0.8f}, 0, GFXColor(0xFFFFFFFF)};
    device->AddLight(&light);
    const Ref<GFXMaterial> material = GFXMaterial::Create();
    material->SetOption(GFXMaterial::kDynLightingReceiver, true);
    material->diffuse = GFXColor(0x706048FF);
    // From the whole in the upper left to the lowest level in the lower right quarter.
    for (int quarter = 0; quarter < 4; ++quarter) {
        device->SetIndexSource(quarter == 0 ? subset.GetIB() : subset.GetLODs()[quarter - 1].ib.Get());
        matrix.CreateTransfo({quarter % 2 ? 4.8f : -4.8f, quarter / 2 ? -3.6f : 3.6f, 0}, {}, 1);
        device->SetModelMatrix(matrix);
        EXPECT_TRUE(device->Draw({.material = material}));
    }
    device->EndScene();

    // The mean difference from the whole in red, of 255.
    const Testing::Picture picture = ReadPixels();
    constexpr int kHalfWidth = kWidth / 2, kHalfHeight = kHeight / 2;
    const int limits[] = {0, 3, 6, 14};
    for (int quarter = 1; quarter < 4; ++quarter) {
        int sum = 0;
        for (int y = 0; y < kHalfHeight; ++y) {
            for (int x = 0; x < kHalfWidth; ++x) {
                const uint32_t whole = picture.At(x, y + kHalfHeight);
                const uint32_t lower =
                    picture.At(x + quarter % 2 * kHalfWidth, y + (1 - quarter / 2) * kHalfHeight);
                sum += std::abs(int(whole >> 24) - int(lower >> 24));
            }
        }
        EXPECT_LE(sum / (kHalfWidth * kHalfHeight), limits[quarter]) << quarter;
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
