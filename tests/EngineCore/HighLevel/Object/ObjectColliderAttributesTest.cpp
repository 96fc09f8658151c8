#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/AttributesTest.h"

namespace Corvane::EngineCore {

namespace {

/// Makes two shapes for each object, and notes what it is told.
class FakeDynamicsManager : public SceneDynamicsManager {
public:
    explicit FakeDynamicsManager(std::string& notes) : m_notes(notes) {}

    void CreateObjectStaticGeom(Object* object) override {
        for (uint32_t id : {7, 8}) object->GetColliderAttributes()->AddSceneStaticGeomID(id);
        m_notes += "create ";
    }
    void RemoveObjectStaticGeom(Object* object) override {
        for (uint32_t id : {7, 8}) object->GetColliderAttributes()->RemoveSceneStaticGeomID(id);
        m_notes += "remove ";
    }
    void UpdateStaticGeom(uint32_t id) override { m_notes += "move" + std::to_string(id) + " "; }
    void EnableStaticGeom(uint32_t id, bool enable) override {
        m_notes += (enable ? "on" : "off") + std::to_string(id) + " ";
    }

private:
    std::string& m_notes;
};

class ObjectColliderAttributesTest : public Testing::AttributesTest {
protected:
    ObjectColliderAttributesTest() {
        m_scene->SetDynamicsManager(std::make_unique<FakeDynamicsManager>(m_notes));
    }
    std::string TakeNotes() { return std::exchange(m_notes, {}); }

    std::string m_notes;
    const Ref<Scene> m_scene = Ref<Scene>::Adopt(new Scene);
    const Ref<Object> m_object = Create(Object::kTypeCollider);
    ObjectColliderAttributes& m_collider = *m_object->GetColliderAttributes();
};

TEST_F(ObjectColliderAttributesTest, HasShapesWhileItsObjectIsInAScene) {
    m_object->Update(true);
    EXPECT_EQ(TakeNotes(), "");
    m_object->SetScene(m_scene);
    EXPECT_EQ(TakeNotes(), "create ");
    m_object->Update(true);
    EXPECT_EQ(TakeNotes(), "move7 move8 ");
    m_object->SetScene(nullptr);
    EXPECT_EQ(TakeNotes(), "remove ");
    EXPECT_TRUE(m_collider.GetSceneStaticGeomIDs().IsEmpty());
}

TEST_F(ObjectColliderAttributesTest, MayCollideOnlyWhileItsObjectIsActive) {
    m_object->SetScene(m_scene);
    m_object->OnDeactivate();
    EXPECT_EQ(TakeNotes(), "create ");

    m_object->SetRuntime(Object::kRuntimeActive, false);
    m_collider.SetDisableWhenObjectInactive(true);
    EXPECT_EQ(TakeNotes(), "off7 off8 ");
    EXPECT_FALSE(m_collider.AreSceneStaticGeomsEnabled());
    m_collider.SetDisableWhenObjectInactive(true);
    EXPECT_EQ(TakeNotes(), "");
    m_object->OnActivate();
    EXPECT_EQ(TakeNotes(), "on7 on8 ");
    m_object->OnDeactivate();
    EXPECT_EQ(TakeNotes(), "off7 off8 ");
    m_collider.SetDisableWhenObjectInactive(false);
    EXPECT_EQ(TakeNotes(), "on7 on8 ");
    m_object->SetScene(nullptr);
}

}  // namespace

}  // namespace Corvane::EngineCore
