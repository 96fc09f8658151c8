#include <gmock/gmock.h>

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;

/// The scene is seen through a camera at the origin that looks against the Z axis.
class SceneFrameTest : public Testing::SceneTest {
protected:
    SceneFrameTest() {
        m_camera = Add(Object::kTypeCamera);
        m_camera->GetCameraAttributes()->ComputeMatrices(1, 0);
        m_scene->SetActiveCamera(m_camera);
    }

    void Place(Object* object, const Vector3& place) {
        object->GetTransform().SetTranslation(place, Space::kParent);
        object->Update(false);
    }
    bool RunAndAskIfActive(const Object* object) {
        m_scene->RunOneFrame(0.1f);
        return object->HasRuntime(Object::kRuntimeActive);
    }
    std::string RunAndTrace() {
        m_scene->RunOneFrame(0.1f);
        return TakeTrace();
    }

    Object* m_camera;
};

}  // namespace

TEST_F(SceneFrameTest, ActivatesByDistanceAndFrustum) {
    constexpr uint32_t kDistance = Object::kStatusActivatedByDistance,
                       kFrustum = Object::kStatusActivatedByFrustum;
    const struct {
        uint32_t status;
        Vector3 place;
        bool isActive;
    } rows[] = {
        {0, {0, 0, 5000}, true},
        {kDistance, {0, 0, 99.9f}, true},
        {kDistance, {0, 0, 100}, false},
        {kFrustum, {0, 0, -500}, true},
        {kFrustum, {0, 0, 5}, false},
        {kDistance | kFrustum, {0, 0, -500}, false},
        {kDistance | kFrustum, {0, 0, 5}, false},
        {kDistance | kFrustum, {0, 0, -5}, true},
    };
    Object* object = Add();
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.status << " " << row.place.z);
        object->SetStatus(kDistance | kFrustum, false);
        object->SetStatus(row.status, true);
        Place(object, row.place);
        EXPECT_EQ(RunAndAskIfActive(object), row.isActive);
        EXPECT_EQ(RunAndAskIfActive(object), row.isActive);
    }
}

TEST_F(SceneFrameTest, TellsScriptsOfActivation) {
    const Ref<AIModel> model =
        CreateModel("Model", {}, {"onInit", "onActivate", "onDeactivate", "onEnterFrame"});
    Object* object = Add(0, {0, 0, 50});
    object->SetStatus(Object::kStatusActivatedByDistance, true);
    AddAI(object, model);
    EXPECT_EQ(RunAndTrace(), "onInit onActivate");
    EXPECT_EQ(RunAndTrace(), "onEnterFrame");
    Place(object, {0, 0, 150});
    EXPECT_EQ(RunAndTrace(), "onDeactivate");
    EXPECT_EQ(RunAndTrace(), "");
    Place(m_camera, {0, 0, 60});
    EXPECT_EQ(RunAndTrace(), "onActivate onEnterFrame");
    m_scene->DeactivateAllObjects();
    EXPECT_EQ(TakeTrace(), "onDeactivate");
    EXPECT_EQ(RunAndTrace(), "onActivate onEnterFrame");
    m_scene->SetPaused(true);
    EXPECT_EQ(RunAndTrace(), "");
    m_scene->SetPaused(false);
    object->SetRuntime(Object::kRuntimeBeingDestroyed, true);
    EXPECT_EQ(RunAndTrace(), "");
}

TEST_F(SceneFrameTest, WithoutACameraEverybodyActs) {
    const Ref<AIModel> model = CreateModel("Model", {}, {"onActivate", "onEnterFrame"});
    Object *object = Add(0, {0, 0, 500}), *still = Add(0, {0, 0, 500});
    for (Object* each : {object, still}) each->SetStatus(Object::kStatusActivatedByDistance, true);
    AddAI(object, model);
    RunAndTrace();
    EXPECT_FALSE(object->HasRuntime(Object::kRuntimeActive));
    m_scene->SetActiveCamera(nullptr);
    RunAndTrace();
    EXPECT_EQ(RunAndTrace(), "onEnterFrame");
    EXPECT_TRUE(still->HasRuntime(Object::kRuntimeActive));
    m_scene->SetActiveCamera(m_camera);
    EXPECT_FALSE(RunAndAskIfActive(still));
}

/// Objects come, go and stop acting while the scene runs them.
TEST_F(SceneFrameTest, ScriptsChangeTheSceneMeanwhile) {
    const Ref<AIModel> model = CreateModel("Model", {}, {});
    model->AddHandler("onEnterFrame", "", false, "", "act ( )");
    std::vector<uint32_t> ran;
    Object* objects[5];
    for (Object*& object : objects) {
        object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        m_scene->AddObject(object);
        AddAI(object, model);
    }
    const uint32_t first = objects[0]->GetID();
    m_act = [&] {
        const uint32_t id = AIInstance::GetRunningInstance()->GetObject()->GetID();
        ran.push_back(id - first);
        if (id == first + 1) {
            // Itself, one that has run and one that hasn't.
            for (uint32_t gone : {id, first, first + 3}) m_game->DestroyRuntimeObject(gone, false, true);
            Object* late = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
            m_scene->AddObject(late);
            AddAI(late, model);
        }
    };
    m_scene->RunOneFrame(0.1f);  // onInit
    ran.clear();
    m_scene->RunOneFrame(0.1f);
    EXPECT_THAT(ran, ElementsAre(0, 1, 2, 4));
    ran.clear();
    m_scene->RunOneFrame(0.1f);
    m_scene->RunOneFrame(0.1f);
    EXPECT_THAT(ran, ElementsAre(2, 4, 2, 4, 5));
}

TEST_F(SceneFrameTest, ADestroyedCameraActsNoMore) {
    Object* camera = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
    camera->CreateAttributes(Object::kTypeCamera);
    m_scene->AddObject(camera);
    AddAI(camera, CreateModel("Eye", {}, {"onEnterFrame"}));
    m_scene->SetActiveCamera(camera);
    RunAndTrace();
    EXPECT_EQ(RunAndTrace(), "onEnterFrame");
    m_game->DestroyRuntimeObject(camera->GetID(), true, true);
    EXPECT_EQ(RunAndTrace(), "");
}

TEST_F(SceneFrameTest, ScriptsChangeTheSceneWhileItIsDeactivated) {
    const Ref<AIModel> model = CreateModel("Model", {}, {"onInit"});
    model->AddHandler("onDeactivate", "", false, "", "act ( )");
    for (int i = 0; i < 5; ++i) AddAI(Add(), model);
    RunAndTrace();
    int calls = 0;
    m_act = [&] {
        m_scene->RemoveObject(AIInstance::GetRunningInstance()->GetObject(), true);
        for (int i = 0; i < 10; ++i) Add();
        ++calls;
    };
    m_scene->DeactivateAllObjects();
    EXPECT_EQ(calls, 5);
}

/// What the frame passes over must be just what wouldn't change. Each object has a twin outside the scene.
TEST_F(SceneFrameTest, IdleObjectsMissNothing) {
    Testing::RandomGeometry random;
    std::vector<std::pair<Object*, Ref<Object>>> pairs;
    const auto changeAnything = [&](Object* object, Object* twin) {
        const Vector3 place = random.Vector(-300, 300);
        const Object::Distances distances = {random.Number(0, 300), random.Number(0, 150),
                                             random.Number(150, 300), random.Number(0, 2)};
        constexpr Object::Status kStatuses[] = {Object::kStatusActivatedByDistance,
                                                Object::kStatusDistanceClipping,
                                                Object::kStatusActivatedByFrustum};
        const uint32_t change = random.Below(3), status = kStatuses[random.Below(3)];
        const bool value = random.Below(2);
        for (Object* each : {object, twin}) {
            if (change == 0) Place(each, place);
            if (change == 1) each->SetStatus(status, value);
            if (change == 2) each->GetDistances() = distances;
        }
    };
    for (uint32_t i = 0; i < 60; ++i) {
        const uint32_t types = i % 5 ? uint32_t(Object::kTypeDummy) : uint32_t(Object::kTypeSensor);
        pairs.emplace_back(Add(types), Make(types, 0));
        for (int changes = 0; changes < 10; ++changes)
            changeAnything(pairs.back().first, pairs.back().second);
    }

    uint32_t idleCount = 0;
    Vector3 step;
    for (int frame = 0; frame < 2000; ++frame) {
        SCOPED_TRACE(frame);
        if (frame % 10 == 0) {
            const auto& [object, twin] = pairs[random.Below(uint32_t(pairs.size()))];
            changeAnything(object, twin);
        }
        // The camera walks, and jumps from time to time. Time may stand still.
        if (frame % 100 == 0) step = random.Vector(-2, 2);
        const Vector3 oldEye = m_camera->GetTransform().ComputeGlobalTranslation();
        const Vector3 eye = frame % 500 == 0 ? random.Vector(-300, 300) : oldEye + step;
        const float seconds = frame % 3 ? 0.1f : 0;
        Place(m_camera, eye);
        const Frustum& frustum = m_camera->GetCameraAttributes()->GetFrustum();
        for (const auto& [object, twin] : pairs) idleCount += object->HasRuntime(Object::kRuntimeIdle);
        m_scene->RunOneFrame(seconds);

        for (const auto& [object, twin] : pairs) {
            const float distance = eye.DistTo(twin->GetBoundingSphere().center);
            twin->UpdateDistanceClipping(distance, seconds);
            const bool isNear = !twin->HasStatus(Object::kStatusActivatedByDistance) ||
                                distance < twin->GetDistances().activation;
            const bool isInView =
                !twin->HasStatus(Object::kStatusActivatedByFrustum) || twin->IsInFrustum(frustum);
            ASSERT_EQ(object->HasRuntime(Object::kRuntimeActive), isNear && isInView);
            ASSERT_EQ(object->GetClippingFactor(), twin->GetClippingFactor());
        }
    }
    EXPECT_GT(idleCount, 2000u * 60 / 2);
}

}  // namespace Corvane::EngineCore
