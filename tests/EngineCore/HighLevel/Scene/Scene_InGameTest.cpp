#include <gtest/gtest.h>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectColliderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Core/Ray3.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kBody = 1, kKnob = 2, kThreshold = 3;

/// A level that the game plays from its file: a hero walks up to a door.
class SceneInGameTest : public Testing::SceneTest {
protected:
    SceneInGameTest() {
        m_hero = CreateListener("Hero");
        m_door = CreateListener("Door");
        BuildLevel();
        m_scene->UpdateAllObjects();
        m_scene->GetSectorManager()->Sectorize();
        EXPECT_TRUE(m_scene->Save());
    }

    /// Its handlers note which sensors meet.
    Ref<AIModel> CreateListener(const std::string& name) {
        const Ref<AIModel> model = CreateModel(name.c_str(), {}, {});
        for (const std::string event : {"Begin", "", "End"}) {
            const std::string body =
                "if hOther then trace ( '" + name + event + "' .. nSensorID .. nOtherSensorID ) end";
            model->AddHandler(("onSensorCollision" + event).c_str(), "nSensorID, hOther, nOtherSensorID",
                              false, "", body.c_str());
        }
        return model;
    }
    static void AddSensor(Object* object, uint8_t id, const Sphere& sphere) {
        ObjectSensorAttributes* sensors = object->GetSensorAttributes();
        const uint32_t index = sensors->CreateSensor();
        sensors->SetSensorIDAt(index, id);
        sensors->SetSensorLocalSphereAt(index, sphere);
    }

    void BuildLevel() {
        Object* hero = Add(Object::kTypeGroup | Object::kTypeSensor, {0, 0, 10});
        AddSensor(hero, kBody, {{}, 1});
        AddAI(hero, m_hero);
        m_scene->AddObjectTag("hero", hero->GetID());
        Object* eyes = Add(Object::kTypeCamera, {0, 1, 10});
        eyes->GetCameraAttributes()->fieldOfView = 0.5f;
        hero->GetGroupAttributes()->AddSubObject(eyes, true);
        m_scene->SetActiveCamera(eyes);

        Object* door = Add(Object::kTypeShape | Object::kTypeCollider | Object::kTypeSensor);
        door->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        door->GetColliderAttributes()->SetDisableWhenObjectInactive(true);
        AddSensor(door, kThreshold, {{0, 0, 1}, 2});
        AddSensor(door, kKnob, {{0.5f, 1, 0}, 0.1f});
        AddAI(door, m_door);
        m_scene->AddObjectTag("door", door->GetID());

        // What else there is in a level.
        Object* lamp = Add(Object::kTypeLight | Object::kTypeSfx | Object::kTypeProjector, {0, 5, 0});
        lamp->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
        lamp->GetLightAttributes()->color = GFXColor(0x12345678);
        lamp->GetProjectorAttributes()->SetAspect(2);
        Object* pond = Add(Object::kTypeReflector | Object::kTypeOccluder, {5, 0, 0});
        pond->GetReflectorAttributes()->refraction.viewDistance = 12;
        pond->GetOccluderAttributes()->AddTriangle({0, 0, 0}, {1, 0, 0}, {0, 0, 1});
        pond->GetOccluderAttributes()->ComputeLocalBoundingBox();
    }

    Object* GetObject(const char* tag) { return m_scene->GetObjectTags().Get(ConstString(tag))->Get(); }
    std::string RunFrame() {
        Kernel::GetInstance()->RunOneFrame();
        return TakeTrace();
    }
    /// The sensor that lies under a point of the screen, from -1 to 1 on both axes.
    int Touch(float x, float y) {
        ObjectCameraAttributes* lens = m_scene->GetActiveCamera()->GetCameraAttributes();
        lens->ComputeMatrices(1, 0);
        Ray3 ray;
        lens->UnProjectPoint(ray.origin, {x, y, -1});
        lens->UnProjectPoint(ray.end, {x, y, 1});
        Object* object;
        float distance;
        uint8_t id;
        return m_scene->GetFirstHitSensorObjectWithIDInRange(ray, object, distance, id, kKnob, kThreshold)
                   ? id
                   : 0;
    }

    Ref<AIModel> m_hero;
    Ref<AIModel> m_door;
};

}  // namespace

TEST_F(SceneInGameTest, PlaysALevelFromItsFile) {
    const std::string file = m_folder.Read("Scenes/Level.scn");
    ASSERT_TRUE(m_scene->Reload());
    EXPECT_EQ(m_scene->SearchObjectCount(Object::kTypeAny), 5u);
    const Object* lamp = m_scene->GetObjectList(Object::kTypeLight)[0];
    EXPECT_EQ(lamp->GetLightAttributes()->color.value, 0x12345678u);
    EXPECT_EQ(lamp->GetProjectorAttributes()->GetLens().aspect, 2);
    const Object* pond = m_scene->GetObjectList(Object::kTypeReflector)[0];
    EXPECT_EQ(pond->GetReflectorAttributes()->refraction.viewDistance, 12);
    EXPECT_EQ(pond->GetOccluderAttributes()->GetTriangles().GetCount(), 1u);
    EXPECT_TRUE(GetObject("door")->GetColliderAttributes()->IsDisabledWhenObjectInactive());
    EXPECT_TRUE(GetObject("door")->GetShapeAttributes()->GetMeshInstance());
    EXPECT_TRUE(m_scene->Save());
    EXPECT_TRUE(m_folder.Read("Scenes/Level.scn") == file);

    ASSERT_TRUE(m_game->Run());
    m_game->SetCurrentPlayerScene(m_scene);
    EXPECT_EQ(RunFrame() + RunFrame(), "");
    // From ten meters away, at the height of the knob.
    EXPECT_EQ(Touch(0, 0), kThreshold);
    EXPECT_EQ(Touch(0.9f, 0.9f), 0);

    // A script moves the door to the hero, who then walks away.
    const auto move = [this](const char* tag, float z) {
        GetObject(tag)->GetTransform().SetTranslation({0, 0, z}, Space::kParent);
        std::string events;
        for (int frame = 0; frame < 4; ++frame) events += RunFrame() + "|";
        return events;
    };
    EXPECT_EQ(move("door", 6.5f), "|HeroBegin13 Hero13 DoorBegin31 Door31|Hero13 Door31|Hero13 Door31|");
    EXPECT_EQ(Touch(0, 0), kThreshold);
    EXPECT_EQ(move("hero", 12), "Hero13 Door31|HeroEnd13 DoorEnd31|||");
}

TEST_F(SceneInGameTest, OnlyWhatIsInViewActs) {
    Object* door = GetObject("door");
    door->SetStatus(Object::kStatusActivatedByFrustum, true);
    ASSERT_TRUE(m_game->Run());
    m_game->SetCurrentPlayerScene(m_scene);
    const auto isActiveAt = [&](float z) {
        door->GetTransform().SetTranslation({0, 0, z}, Space::kParent);
        for (int frame = 0; frame < 2; ++frame) RunFrame();
        return door->HasRuntime(Object::kRuntimeActive);
    };
    EXPECT_TRUE(isActiveAt(0));
    EXPECT_FALSE(isActiveAt(20)) << "behind the hero";
    EXPECT_FALSE(isActiveAt(-5000)) << "beyond what the camera sees";
    m_scene->GetActiveCamera()->GetCameraAttributes()->maxViewDistance = 10'000;
    EXPECT_TRUE(isActiveAt(-5000));
}

}  // namespace Corvane::EngineCore
