#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"

#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/AttributesTest.h"

namespace Corvane::EngineCore {

namespace {

/// The object is a box of 2 x 2 x 2.
class ObjectColliderAttributesTest : public Testing::AttributesTest {
protected:
    ObjectColliderAttributesTest() {
        Scene::SetPartCreator(ScenePart::kDynamics, SceneDynamicsManager::Create);
        m_scene = Ref<Scene>::Adopt(new Scene);
        const auto mesh = MakeResource<GFXMesh>(Resource::kMesh, "Box");
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {2, 2, 2}, {});
        m_object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        m_object->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
    }

    /// Whether a ray down to the ground meets the object.
    bool IsAt(float x) const {
        SceneDynamicsManager::RayHit hit;
        return m_scene->GetDynamicsManager()->LaunchRayOnObjectStaticGeom({{x, 9, 0}, {x, 0, 0}}, hit);
    }

    Ref<Scene> m_scene;
    const Ref<Object> m_object = Create(Object::kTypeShape | Object::kTypeCollider);
    ObjectColliderAttributes& m_collider = *m_object->GetColliderAttributes();
};

TEST_F(ObjectColliderAttributesTest, HasShapesWhileItsObjectIsInAScene) {
    m_object->Update(true);
    EXPECT_FALSE(IsAt(0));
    m_object->SetScene(m_scene);
    EXPECT_TRUE(IsAt(0));
    m_object->GetTransform().SetTranslation({5, 0, 0}, Space::kGlobal);
    m_object->Update(false);
    EXPECT_FALSE(IsAt(0));
    EXPECT_TRUE(IsAt(5));
    m_object->GetTransform().SetScale({3, 1, 1});
    m_object->Update(false);
    EXPECT_TRUE(IsAt(7.5f));
    m_object->GetTransform().SetScale({1, 1, 1});
    m_object->Update(false);
    EXPECT_FALSE(IsAt(7.5f));
    m_object->SetScene(nullptr);
    EXPECT_FALSE(IsAt(5));
    EXPECT_TRUE(m_collider.GetSceneStaticGeomIDs().IsEmpty());

    m_object->SetScene(m_scene);
    EXPECT_TRUE(IsAt(5));
    m_object->DestroyAttributes(Object::kTypeCollider);
    EXPECT_FALSE(IsAt(5));
    m_object->SetScene(nullptr);
}

TEST_F(ObjectColliderAttributesTest, TakesOverTheShapeOfAnother) {
    const Ref<Object> other = Create(Object::kTypeShape | Object::kTypeCollider);
    const auto mesh = MakeResource<GFXMesh>(Resource::kMesh, "Wide");
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {8, 2, 2}, {});
    other->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
    other->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
    m_object->SetScene(m_scene);
    EXPECT_FALSE(IsAt(3));
    m_object->Copy(*other, false);
    EXPECT_TRUE(IsAt(3));
    m_object->SetScene(nullptr);
}

TEST_F(ObjectColliderAttributesTest, MayCollideOnlyWhileItsObjectIsActive) {
    m_object->SetScene(m_scene);
    m_object->OnDeactivate();
    EXPECT_TRUE(m_collider.AreSceneStaticGeomsEnabled());

    m_object->SetRuntime(Object::kRuntimeActive, false);
    m_collider.SetDisableWhenObjectInactive(true);
    EXPECT_FALSE(m_collider.AreSceneStaticGeomsEnabled());
    m_object->OnActivate();
    EXPECT_TRUE(m_collider.AreSceneStaticGeomsEnabled());
    m_object->OnDeactivate();
    EXPECT_FALSE(m_collider.AreSceneStaticGeomsEnabled());
    m_collider.SetDisableWhenObjectInactive(false);
    EXPECT_TRUE(m_collider.AreSceneStaticGeomsEnabled());
    m_object->SetScene(nullptr);
}

}  // namespace

}  // namespace Corvane::EngineCore
