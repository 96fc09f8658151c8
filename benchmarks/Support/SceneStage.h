#pragma once

#include <GLES2/gl2.h>
#include <SDL.h>
#include <benchmark/benchmark.h>

#include <memory>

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

/// An empty scene without a display, and what benchmarks put into it. One at a time.
class SceneStage {
public:
    SceneStage() {
        constexpr uint16_t kWidth = 1280, kHeight = 720;
        SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
        m_window = Host::Window::Open("Corvane benchmarks", kWidth, kHeight);
        Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
        if (!m_window ||
            !GFXDevice::GetInstance()->Init({0, 0, kWidth, kHeight, false, m_window->GetSDLWindow()}))
            return;
        m_game = Ref<Game>::Adopt(Kernel::GetInstance()->GetGameFactory()->CreateGame("Benchmark"));
        m_current = std::make_unique<Kernel::CurrentGame>(m_game);
        m_scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene("Benchmark"));
        m_renderer = std::make_unique<Renderer>(*GFXDevice::GetInstance());
    }
    ~SceneStage() {
        m_renderer.reset();
        m_scene = nullptr;
        m_current.reset();
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
    }
    /// False without anything to draw with.
    bool IsReady() const { return m_renderer != nullptr; }
    Scene& GetScene() { return *m_scene; }
    Renderer& GetRenderer() { return *m_renderer; }

    Object* Add(Object::Type type, const Vector3& place, const Vector3& target) {
        Object* object = m_scene->CreateObject(type);
        object->SetStatus(Object::kStatusVisible, true);
        object->GetTransform().SetTranslation(place, Space::kGlobal);
        object->GetTransform().Target(target, {0, 1, 0}, 1, Space::kGlobal);
        return object;
    }
    Object* AddShape(const Vector3& place, GFXMesh* mesh, GFXMaterial* material) {
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(mesh);
        instance->SetMaterial(0, material);
        Object* object = Add(Object::kTypeShape, place, place + Vector3(0, 0, -1));
        object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
        return object;
    }
    ObjectLightAttributes& AddLight(ObjectLightAttributes::LightType type, const Vector3& place,
                                    const Vector3& target) {
        ObjectLightAttributes& light = *Add(Object::kTypeLight, place, target)->GetLightAttributes();
        light.type = type;
        light.flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive |
                      ObjectLightAttributes::kCastsShadows;
        return light;
    }
    template <typename Generate>
    static Ref<GFXMesh> CreateMesh(Generate generate) {
        Ref<GFXMesh> mesh = GFXMesh::Create();
        generate(mesh->CreateSubset());
        mesh->ComputeBoundingVolumes();
        return mesh;
    }
    static Ref<GFXMaterial> CreateMaterial() {
        Ref<GFXMaterial> material = GFXMaterial::Create();
        for (const auto option : {GFXMaterial::kDynLightingReceiver, GFXMaterial::kDynLightingShadowCaster,
                                  GFXMaterial::kDynLightingShadowReceiver})
            material->SetOption(option, true);
        return material;
    }

    /// The driver may draw with many threads, which all count when the benchmark measures the process.
    void Draw() {
        m_renderer->Draw(m_scene, true);
        glFinish();
    }

private:
    std::unique_ptr<Host::Window> m_window;
    Ref<Game> m_game;
    std::unique_ptr<Kernel::CurrentGame> m_current;
    Ref<Scene> m_scene;
    std::unique_ptr<Renderer> m_renderer;
};

}  // namespace Corvane::EngineCore
