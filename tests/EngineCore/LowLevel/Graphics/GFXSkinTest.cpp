#include "EngineCore/LowLevel/Graphics/GFXSkin.h"

#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "tests/Support/DeviceTest.h"
#include "tests/Support/Geometry.h"

namespace Corvane::EngineCore {
namespace {

using Testing::IsNear;
using Buffer = GFXVertexBuffer;

/// A tube along the y axis from 0 to 4, whose upper half follows the second joint; in the middle, both pull.
class GFXSkinTest : public Testing::DeviceTest {
protected:
    static constexpr int kRings = 33, kSpokes = 25;

    void SetUp() override {
        DeviceTest::SetUp();
        m_vertices = Buffer::Create(Buffer::kPNTTW, GFXBuffer::kStatic, kRings * kSpokes);
        m_tangents = Buffer::Create(Buffer::kG, GFXBuffer::kStatic, kRings * kSpokes);
        m_vertices->Lock(GFXBuffer::kWrite);
        m_tangents->Lock(GFXBuffer::kWrite);
        for (uint32_t i = 0; i < kRings * kSpokes; ++i) {
            const float height = float(i / kSpokes) / (kRings - 1);
            const float angle = 2 * Math::kPi * float(i % kSpokes) / (kSpokes - 1);
            const Vector3 normal = {std::sin(angle), 0, std::cos(angle)};
            m_vertices->GetLocked<Vector3>(Buffer::kPosition, i) = normal * 0.5f + Vector3(0, height * 4, 0);
            m_vertices->GetLocked<Vector3>(Buffer::kNormal, i) = normal;
            m_vertices->GetLocked<Vector2>(Buffer::kTexCoord0, i) = {angle, height};
            m_vertices->GetLocked<Vector2>(Buffer::kTexCoord1, i) = {height, angle};
            const auto weight = uint8_t(255 * Math::Saturate(4 * height - 1.5f));
            uint8_t* weights = &m_vertices->GetLocked<uint8_t>(Buffer::kWeights, i);
            uint8_t* joints = &m_vertices->GetLocked<uint8_t>(Buffer::kJoints, i);
            weights[0] = std::max<uint8_t>(weight, 255 - weight);
            weights[1] = 255 - weights[0];
            joints[0] = weight > 127;
            joints[1] = weight <= 127;
            m_tangents->GetLocked<Vector4>(Buffer::kTangent, i) = {normal.z, 0, -normal.x, -1};
        }
        m_vertices->Unlock();
        m_tangents->Unlock();

        // A quarter turn around the middle of the tube.
        m_bend.CreateTransfo({0, 2, 0}, Quaternion(), 1);
        Quaternion turn;
        turn.SetAxisAngle({0, 0, 1}, -Math::kPi / 2);
        m_bend.Rotate(turn);
        m_bend.Translate({0, -2, 0});
    }

    Ref<Buffer> m_vertices;
    Ref<Buffer> m_tangents;
    const Matrix44 m_rest;
    Matrix44 m_bend;
};

TEST_F(GFXSkinTest, BendsAllThatVerticesHave) {
    GFXSkin skin;
    const Matrix44* joints[] = {&m_rest, &m_bend};
    ASSERT_TRUE(skin.Update(m_vertices, m_tangents, joints, 1));
    for (const uint32_t i : {0u, 7u, uint32_t(kRings - 1) * kSpokes + 7}) {
        const Matrix44& matrix = i < kSpokes ? m_rest : m_bend;
        EXPECT_TRUE(IsNear(skin.GetVertices()->Get<Vector3>(Buffer::kPosition, i),
                           matrix.TransformVector34(m_vertices->Get<Vector3>(Buffer::kPosition, i))));
        EXPECT_TRUE(IsNear(skin.GetVertices()->Get<Vector3>(Buffer::kNormal, i),
                           matrix.TransformVector33(m_vertices->Get<Vector3>(Buffer::kNormal, i))));
        EXPECT_TRUE(IsNear(skin.GetTangents()->Get<Vector3>(Buffer::kTangent, i),
                           matrix.TransformVector33(m_tangents->Get<Vector3>(Buffer::kTangent, i))));
        EXPECT_EQ(skin.GetTangents()->Get<Vector4>(Buffer::kTangent, i).w, -1);
        for (const Buffer::Component component : {Buffer::kTexCoord0, Buffer::kTexCoord1})
            EXPECT_EQ(skin.GetVertices()->Get<Vector2>(component, i), m_vertices->Get<Vector2>(component, i));
    }
}

TEST_F(GFXSkinTest, RoundedWeightsLeaveNoCracks) {
    m_vertices->Lock(GFXBuffer::kWrite);
    constexpr uint8_t kWeights[][4] = {{85, 85, 84, 0}, {0, 200, 0, 0}, {0, 0, 0, 0}};
    for (uint32_t i = 0; i < std::size(kWeights); ++i)
        std::copy_n(kWeights[i], 4, &m_vertices->GetLocked<uint8_t>(Buffer::kWeights, i));
    m_vertices->Unlock();
    GFXSkin skin;
    const Matrix44* joints[] = {&m_rest, &m_rest};
    skin.Update(m_vertices, nullptr, joints, 1);
    for (uint32_t i = 0; i < std::size(kWeights); ++i) {
        EXPECT_TRUE(IsNear(skin.GetVertices()->Get<Vector3>(Buffer::kPosition, i),
                           m_vertices->Get<Vector3>(Buffer::kPosition, i)));
    }
}

TEST_F(GFXSkinTest, ComputesOncePerPose) {
    GFXSkin skin;
    const Matrix44* joints[] = {&m_bend};
    const auto getFirst = [&] { return skin.GetVertices()->Get<Vector3>(Buffer::kPosition, 0); };
    const Vector3 atRest = m_vertices->Get<Vector3>(Buffer::kPosition, 0);
    skin.Update(m_vertices, nullptr, joints, 1);
    const Vector3 bent = getFirst();
    EXPECT_FALSE(IsNear(bent, atRest));
    // Without its joint, a vertex stays where it is.
    joints[0] = nullptr;
    skin.Update(m_vertices, nullptr, joints, 1);
    EXPECT_EQ(getFirst(), bent);
    skin.Update(m_vertices, nullptr, joints, 2);
    EXPECT_TRUE(IsNear(getFirst(), atRest));
    skin.Update(m_vertices, nullptr, {}, 3);
    EXPECT_TRUE(IsNear(getFirst(), atRest));

    // Scripts change meshes while they are drawn.
    m_vertices->Lock(GFXBuffer::kWrite);
    m_vertices->GetLocked<Vector3>(Buffer::kPosition, 0) = {7, 8, 9};
    m_vertices->Unlock();
    skin.Update(m_vertices, nullptr, joints, 3);
    EXPECT_TRUE(IsNear(getFirst(), Vector3(7, 8, 9)));
    skin.Update(m_vertices, m_tangents, joints, 3);
    EXPECT_TRUE(skin.GetTangents());
    skin.Update(m_vertices, nullptr, joints, 4);
    EXPECT_FALSE(skin.GetTangents());
}

TEST_F(GFXSkinTest, LooksBent) {
    const Ref<GFXIndexBuffer> indices =
        GFXIndexBuffer::Create(2, GFXBuffer::kStatic, (kRings - 1) * (kSpokes - 1) * 6);
    indices->Lock(GFXBuffer::kWrite);
    auto* index = reinterpret_cast<uint16_t*>(indices->GetLocked());
    for (int ring = 0; ring < kRings - 1; ++ring) {
        for (int spoke = 0; spoke < kSpokes - 1; ++spoke) {
            const int corner = ring * kSpokes + spoke, above = corner + kSpokes;
            for (int i : {corner, corner + 1, above + 1, corner, above + 1, above}) *index++ = uint16_t(i);
        }
    }
    indices->Unlock();
    GFXSkin skin;
    const Matrix44* joints[] = {&m_rest, &m_bend};
    skin.Update(m_vertices, nullptr, joints, 1);

    const GFXLight light = {GFXLight::kDirectional, {-1, -1, -1}, 0, GFXColor(0xFFE0C0FF)};
    device->BeginScene(true);
    device->SetDepthBufferAccess(true, true);
    Matrix44 projection;
    projection.CreateOrtho({-3.5f, -0.75f}, {1.5f, 3}, -5, 5);
    device->SetProjMatrix(projection);
    device->AddLight(&light);
    device->SetVertexSource(skin.GetVertices());
    device->SetIndexSource(indices);
    device->SetPrimitiveType(GFXDevice::kTriangleList);
    device->Draw({.material = device->GetDummyMaterial()});
    const Testing::Picture picture = ReadPixels();
    const auto isThere = [&](float x, float y) {
        return picture.At(int((x + 3.5f) / 5 * kWidth), int((y + 0.75f) / 3.75f * kHeight)) != 0x000000FF;
    };
    EXPECT_TRUE(isThere(0, 0.5f)) << "the lower half stands";
    EXPECT_TRUE(isThere(-1.5f, 2)) << "the upper half lies";
    EXPECT_FALSE(isThere(0, 2.9f));
    EXPECT_FALSE(isThere(-1.5f, 0.5f));
    device->EndScene();
}

}  // namespace
}  // namespace Corvane::EngineCore
