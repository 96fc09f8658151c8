// A yardstick for whole frames: N cubes, each turned by a script of its own, drawn as fast as it goes. Takes
// N from the environment, and writes a line "#" after each frame.

#include <SDL.h>
#include <unistd.h>

#include <cstdio>
#include <cstdlib>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "Platform/Host/Window.h"

using namespace Corvane;
using namespace Corvane::EngineCore;

namespace {

constexpr int kWidth = 320, kHeight = 480;

Ref<GFXMesh> CreateCube(float edge) {
    Ref<GFXMesh> mesh = GFXMesh::Create();
    GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {edge, edge, edge}, {});
    mesh->Optimize();
    mesh->ComputeBoundingVolumes();
    return mesh;
}

Ref<GFXMaterial> CreateMaterial() {
    Ref<GFXMaterial> material = GFXMaterial::Create();
    material->SetOption(GFXMaterial::kDynLightingReceiver, true);
    // It is drawn twice as bright.
    material->ambient = material->diffuse = GFXColor(0.4f, 0.25f, 0.1f, 1);
    return material;
}

Object* AddObject(Scene& scene, Object::Type type) {
    Object* object = scene.CreateObject(type);
    object->SetStatus(Object::kStatusVisible, true);
    return object;
}

void AddCamera(Scene& scene) {
    Object* camera = AddObject(scene, Object::kTypeCamera);
    camera->GetTransform().SetTranslation({0, 14, 9}, Space::kGlobal);
    camera->GetTransform().Target({0, 0, 0}, {0, 1, 0}, 1, Space::kGlobal);
    ObjectCameraAttributes& lens = *camera->GetCameraAttributes();
    lens.fieldOfView = 30 * Math::kDegreesToRadians;
    lens.minViewDistance = 1;
    lens.maxViewDistance = 50;
    scene.SetActiveCamera(camera);
}

void AddSun(Scene& scene) {
    Object* sun = AddObject(scene, Object::kTypeLight);
    sun->GetTransform().Target({-1, -3, -2}, {0, 1, 0}, 1, Space::kGlobal);
    sun->GetLightAttributes()->type = ObjectLightAttributes::kDirectional;
    sun->GetLightAttributes()->flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive;
}

void AddCubes(Scene& scene, int count, AIModel* model) {
    const int side = int(std::ceil(std::sqrt(float(count))));
    const float spacing = 10.f / float(side), first = -float(side - 1) / 2;
    const Ref<GFXMesh> mesh = CreateCube(spacing / 2);
    const Ref<GFXMaterial> material = CreateMaterial();
    for (int i = 0; i < count; ++i) {
        Object* cube = AddObject(scene, Object::kTypeShape);
        cube->GetTransform().SetTranslation(
            Vector3(first + float(i % side), 0, first + float(i / side)) * spacing, Space::kParent);
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(mesh);
        instance->SetMaterial(0, material);
        cube->GetShapeAttributes()->SetMeshInstance(std::move(instance));
        cube->CreateAIController();
        cube->GetAIController()->AddAIInstance(model);
    }
}

/// Plays until the window is closed.
void Play(int count) {
    Kernel* kernel = Kernel::GetInstance();
    const auto game = Ref<Game>::Adopt(kernel->GetGameFactory()->CreateGame("Cubes"));
    game->Run();
    const Kernel::CurrentGame current(game);
    game->AddReferencedScene("Cubes", 0);
    const Ref<Scene> scene = game->GetReferencedScene("Cubes");
    scene->GetSettings().background.color = GFXColor(0.1f, 0.1f, 0.2f, 1);
    scene->GetSettings().ambientColor = GFXColor(0.2f, 0.2f, 0.2f, 1);
    AddCamera(*scene);
    AddSun(*scene);
    AddCubes(*scene, count, Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, "Cube"));
    game->SetCurrentPlayerScene(scene);

    while (!SDL_QuitRequested()) {
        kernel->RunOneFrame();
        if (write(STDOUT_FILENO, "#\n", 2) < 0) return;
    }
}

}  // namespace

int main() {
    const char* count = std::getenv("N");
    const auto window = Host::Window::Open("Cubes", kWidth, kHeight);
    if (!count || !window) {
        std::fprintf(stderr, "cubes: needs a number of cubes in the environment variable N, and a window\n");
        return 1;
    }
    SDL_GL_SetSwapInterval(0);

    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    kernel->SetWorkPath(CORVANE_CUBES_FOLDER);
    GFXDevice::GetInstance()->Init({0, 0, kWidth, kHeight, false, window->GetSDLWindow()});
    Play(std::atoi(count));
    kernel->Shutdown();
    return 0;
}
