#include "EngineCore/HighLevel/Scene/Scene.h"

#include "Content.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "Tools/Sculpture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

/// From the lamp, once it shines.
void AddLampLight(Scene& scene) {
    Object& light = Place(scene, scene.CreateObject(Object::kTypeLight), "LampLight", {});
    light.GetTransform().SetScale({16, 16, 16});
    light.GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    light.GetLightAttributes()->color = GFXColor(0xFFC878FF);
    light.GetLightAttributes()->flags = ObjectLightAttributes::kDynamic;
}

void AddSea(Scene& scene) {
    SceneOcean& ocean = *scene.GetOcean();
    ocean.CreateOcean(64, 1.5f, 8);
    ocean.settings.wavesFrequency = 0.6f;
    ocean.settings.underwaterFogDensity = 0.8f;
    ocean.settings.underwaterFogColor = GFXColor(0x295C80FF);
    GFXOcean& surface = ocean.settings.surface;
    surface.wavesAmplitude = 0.5f;
    surface.surfaceColor = GFXColor(0xFFCCBF7F);
    surface.fresnelBias = 0.2f;
    surface.fresnelPower = 4;
}

}  // namespace

bool BuildScene() {
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreatePersistantScene("Harbour"));
    Place(*scene, "Island", "Island", {});
    Place(*scene, "Night", "Night", {}).SetStatus(Object::kStatusVisible, false);
    AddLogic(Place(*scene, "Sunset", "Sunset", {}), "Sunset");
    // They go on below the sea, where nobody sees them.
    for (const char* tag : {"Night", "Sunset"})
        scene->GetObjectTags().Get(tag)->Get()->SetStatus(Object::kStatusNotRefractable, true);
    Place(*scene, "Smoke", "Smoke", {-2.9f, 2.9f, 1.1f});
    Place(*scene, "Ropes", "Ropes", {}).SetStatus(Object::kStatusVisible, false);
    Place(*scene, "Gull", "Gull0", {0, 1.04f, 0});
    Place(*scene, "Gull", "Gull1", {0, 3, 8});
    constexpr Vector2 kBoats[] = {{-28, -22}, {20, -34},  {-40, -4}, {-6, -48},
                                  {46, -20},  {-52, -30}, {28, -66}, {-30, -74}};
    int number = 0;
    for (const Vector2& place : kBoats) {
        Object* boat = scene->CreateObject(Object::kTypeGroup);
        AddLogic(Place(*scene, boat, String().Format("Boat%d", ++number).GetText(), {}), "Boat");
        const bool isSailing = number % 3 != 0;
        const Vector3 lantern = isSailing ? Vector3(0, 3.5f, -0.25f) : Vector3(0, 2.5f, -0.35f);
        boat->GetGroupAttributes()->AddSubObject(
            &Place(*scene, isSailing ? "Boat" : "FishingBoat", nullptr, {}), true);
        Object& glow = Place(*scene, "Glow", nullptr, lantern);
        glow.GetTransform().SetScale({3, 3, 3});
        glow.SetStatus(Object::kStatusVisible, false);
        boat->GetGroupAttributes()->AddSubObject(&glow, true);
        boat->GetTransform().SetTranslation({place.x, 0, place.y}, Space::kGlobal);
    }

    AddSea(*scene);
    Object& camera = AddCamera(*scene, {16.7f, 8.7f, 19.9f}, {0, 3, 0});
    camera.GetCameraAttributes()->minViewDistance = 1;
    camera.GetCameraAttributes()->maxViewDistance = 4000;
    AddLogic(camera, "Camera");

    AddDaylight(*scene, "Sun", {0.4f, -0.45f, -0.75f}, 0xFFD9A8);
    AddDaylight(*scene, "Sky", {-0.5f, -0.4f, 0.2f}, 0x5A6AA0, false);
    AddLampLight(*scene);
    scene->GetSettings().ambientColor = GFXColor(0x6A6478FF);
    scene->GetSettings().background.color = GFXColor(0xF2B49CFF);
    scene->GetSettings().bloom.threshold = 0.85f;
    return scene->Save();
}

}  // namespace HarbourLight
