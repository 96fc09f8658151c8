#include "EngineCore/HighLevel/Rendering/RendererShadowManager.h"

#include <GLES2/gl2.h>
#include <SDL.h>
#include <benchmark/benchmark.h>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "Platform/Host/Window.h"

namespace Corvane::EngineCore {
namespace {

constexpr uint16_t kWidth = 1280, kHeight = 720;

Object* Add(Scene& scene, Object::Type type, const Vector3& place, const Vector3& target) {
    Object* object = scene.CreateObject(type);
    object->SetStatus(Object::kStatusVisible, true);
    object->GetTransform().SetTranslation(place, Space::kGlobal);
    object->GetTransform().Target(target, {0, 1, 0}, 1, Space::kGlobal);
    return object;
}

void AddShape(Scene& scene, const Vector3& place, const Vector3& size, GFXMaterial* material) {
    GFXMesh* mesh;
    GFXMesh::Create(&mesh);
    GFXMeshGenerator::GenerateCylinder(mesh->CreateSubset(), size.x, size.y, {0, 1, 0}, {}, 12, 1, true,
                                       true);
    mesh->ComputeBoundingVolumes();
    auto instance = std::make_unique<GFXMeshInstance>();
    instance->SetMesh(Ref<GFXMesh>::Adopt(mesh));
    instance->SetMaterial(0, material);
    Object* object = Add(scene, Object::kTypeShape, place, place + Vector3(0, 0, -1));
    object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
}

/// A hundred pillars on a round place, from above. The driver may draw with many threads, all of which count.
void DrawPillars(benchmark::State& state) {
    SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
    const auto window = Host::Window::Open("Corvane benchmarks", kWidth, kHeight);
    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    GFXDevice* device = GFXDevice::GetInstance();
    if (!window || !device->Init({0, 0, kWidth, kHeight, false, window->GetSDLWindow()}))
        return state.SkipWithError("no GL");
    {
        const auto game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Benchmark"));
        const Kernel::CurrentGame current(game);
        const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene("Benchmark"));
        scene->SetActiveCamera(Add(*scene, Object::kTypeCamera, {0, 24, 28}, {}));
        ObjectLightAttributes& sun = *Add(*scene, Object::kTypeLight, {}, {-2, -3, -1})->GetLightAttributes();
        sun.type = ObjectLightAttributes::kDirectional;
        sun.flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive |
                    ObjectLightAttributes::kCastsShadows;
        GFXMaterial* created;
        GFXMaterial::Create(&created);
        const auto material = Ref<GFXMaterial>::Adopt(created);
        for (const auto option : {GFXMaterial::kDynLightingReceiver, GFXMaterial::kDynLightingShadowCaster,
                                  GFXMaterial::kDynLightingShadowReceiver})
            material->SetOption(option, true);
        AddShape(*scene, {0, -1, 0}, {25, 1, 0}, material);
        for (int i = 0; i < 100; ++i)
            AddShape(*scene, {float(i % 10) * 3 - 13.5f, 0, float(i / 10) * 3 - 13.5f}, {0.5f, 3, 0},
                     material);
        scene->UpdateAllObjects();

        Renderer renderer(*device);
        renderer.SetOptions({.shadows = state.range(0) > 0, .softShadows = state.range(0) > 1});
        for (auto _ : state) {
            renderer.Draw(scene, true);
            glFinish();
        }
    }
    kernel->Shutdown();
}
BENCHMARK(DrawPillars)
    ->ArgName("shadows")
    ->DenseRange(0, 2)
    ->MeasureProcessCPUTime()
    ->UseRealTime()
    ->Unit(benchmark::kMillisecond);

}  // namespace
}  // namespace Corvane::EngineCore
