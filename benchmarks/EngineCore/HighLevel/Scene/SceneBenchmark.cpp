#include "EngineCore/HighLevel/Scene/Scene.h"

#include <benchmark/benchmark.h>

#include <filesystem>
#include <memory>
#include <string>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kFrameTime = 1.0f / 60;

/// A running game with a scene.
class SceneBenchmark {
public:
    SceneBenchmark() {
        Kernel* kernel = Kernel::GetInstance();
        kernel->Init(Kernel::Mode::kRuntime);
        std::filesystem::create_directories(m_folder / "Scenes");
        kernel->SetWorkPath(m_folder.c_str());
        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Benchmark"));
        m_current = std::make_unique<Kernel::CurrentGame>(m_game);
        m_scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene("Benchmark"));
    }
    ~SceneBenchmark() {
        m_scene = nullptr;
        m_current.reset();
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
        std::filesystem::remove_all(m_folder);
    }

    Scene& GetScene() { return *m_scene; }
    void AddCamera() { m_scene->SetActiveCamera(m_scene->CreateObject(Object::kTypeCamera)); }
    /// Objects in a square around the origin, each on 4 by 4 meters.
    template <typename Prepare>
    void AddObjects(uint32_t count, uint32_t types, Prepare prepare) {
        const auto side = uint32_t(std::ceil(std::sqrt(float(count))));
        for (uint32_t i = 0; i < count; ++i) {
            Object* object = m_scene->CreateObject(Object::Type(types));
            const Vector3 cell(float(i % side) - float(side) / 2, 0, float(i / side) - float(side) / 2);
            object->GetTransform().SetTranslation(cell * 4, Space::kParent);
            prepare(object);
            object->Update(false);
        }
    }

private:
    const std::filesystem::path m_folder = std::filesystem::temp_directory_path() / "corvane-scene-benchmark";
    Ref<Game> m_game;
    std::unique_ptr<Kernel::CurrentGame> m_current;
    Ref<Scene> m_scene;
};

/// Of all objects, about 500 are near enough to the camera to be active.
void RunFrameOfFewActiveObjects(benchmark::State& state) {
    SceneBenchmark test;
    test.AddCamera();
    const auto count = uint32_t(state.range(0));
    test.AddObjects(count, Object::kTypeSensor, [](Object* object) {
        object->SetStatus(Object::kStatusActivatedByDistance, true);
        object->GetDistances().activation = 4 * std::sqrt(500 / Math::kPi);
        object->GetSensorAttributes()->CreateSensor();
    });
    float angle = 0;
    for (auto _ : state) {
        // The player walks.
        Object* camera = test.GetScene().GetActiveCamera();
        angle += 0.002f;
        camera->GetTransform().SetTranslation({20 * std::sin(angle), 0, 20 * std::cos(angle)},
                                              Space::kParent);
        test.GetScene().RunOneFrame(kFrameTime);
    }
    uint32_t active = 0;
    for (const Object* object : test.GetScene().GetObjectList(Object::kTypeAny))
        active += object->HasRuntime(Object::kRuntimeActive);
    state.counters["active"] = active;
}
BENCHMARK(RunFrameOfFewActiveObjects)->Arg(1000)->Arg(10000)->Arg(100000)->Unit(benchmark::kMicrosecond);

/// Every object moves, and may meet its neighbours.
void RunFrameOfMovingObjects(benchmark::State& state) {
    SceneBenchmark test;
    test.AddCamera();
    const auto model = Ref<AIModel>::Adopt(
        static_cast<AIModel*>(Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, "Model")));
    test.AddObjects(uint32_t(state.range(0)), Object::kTypeSensor, [&](Object* object) {
        object->GetSensorAttributes()->SetSensorLocalSphereAt(object->GetSensorAttributes()->CreateSensor(),
                                                              {{}, 2});
        object->CreateAIController();
        object->GetAIController()->AddAIInstance(model);
    });
    float sign = 1;
    for (auto _ : state) {
        sign = -sign;
        for (Object* object : test.GetScene().GetObjectList(Object::kTypeSensor))
            object->GetTransform().Translate({0.1f * sign, 0, 0}, Space::kParent);
        test.GetScene().UpdateAllObjects();
        test.GetScene().RunOneFrame(kFrameTime);
    }
}
BENCHMARK(RunFrameOfMovingObjects)->Arg(2000)->Unit(benchmark::kMicrosecond);

void UpdateStillObjects(benchmark::State& state) {
    SceneBenchmark test;
    test.AddObjects(uint32_t(state.range(0)), Object::kTypeDummy, [](Object*) {});
    for (auto _ : state) test.GetScene().UpdateAllObjects();
}
BENCHMARK(UpdateStillObjects)->Arg(10000)->Unit(benchmark::kMicrosecond);

/// As games have them: few objects are alike.
void LoadSceneOfManyModels(benchmark::State& state) {
    SceneBenchmark test;
    Array<Ref<ObjectModel>> models;
    for (int64_t i = 0; i < state.range(0); ++i) {
        models.Add(
            Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->CreateObjectModel(Object::kTypeSensor)));
        models.GetLast()->SetName(("Level/Model" + std::to_string(i)).c_str());
    }
    uint32_t next = 0;
    test.AddObjects(10'000, Object::kTypeSensor,
                    [&](Object* object) { object->SetModel(models[next++ % models.GetCount()]); });
    if (!test.GetScene().Save()) return state.SkipWithError("The scene can't be saved");
    for (auto _ : state) test.GetScene().Reload();
}
BENCHMARK(LoadSceneOfManyModels)->Arg(10)->Arg(2000)->Unit(benchmark::kMillisecond);

void LoadScene(benchmark::State& state) {
    SceneBenchmark test;
    test.AddCamera();
    test.AddObjects(uint32_t(state.range(0)), Object::kTypeSensor,
                    [](Object* object) { object->GetSensorAttributes()->CreateSensor(); });
    if (!test.GetScene().Save()) return state.SkipWithError("The scene can't be saved");
    for (auto _ : state) test.GetScene().Reload();
}
BENCHMARK(LoadScene)->Arg(10000)->Unit(benchmark::kMillisecond);

}  // namespace

}  // namespace Corvane::EngineCore
