// An evening at the sea with everything that a scene can hold.

#include "HarbourLight/Content/Content.h"

#include <cmath>

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/Scene/SceneOcean.h"
#include "EngineCore/LowLevel/Graphics/GFXMovie.h"
#include "EngineCore/LowLevel/Graphics/GFXRenderMap.h"
#include "Tools/InterfaceBuilder.h"
#include "Tools/Landscape.h"
#include "Tools/Sculpture.h"
#include "Tools/SoundWave.h"

using namespace GameTools;

namespace {

/// Of the square above the sea.
constexpr float kGround = 2;
/// Where the camera stands, and what it looks at.
constexpr Vector3 kEye = {0, 6.5f, 17}, kTarget = {0, 3.2f, 0};

constexpr Paint kPaving = {"Paving", 0xC9B79C}, kPlaster = {"Plaster", 0xF3E6CF}, kRoof = {"Roof", 0xB5533C},
                kWood = {"Wood", 0x7A5238}, kStone = {"Stone", 0x9A9490}, kSkin = {"Skin", 0xF0C8A0},
                kGlass = {"Mirror", 0}, kScreen = {"Film", 0};

/// A bay between hills.
float GetHeight(float x, float z) {
    const float rough = std::sin(x * 0.21f + 2 * std::sin(z * 0.13f)) + std::sin(z * 0.27f + x * 0.11f);
    const float hills = GetStep(std::abs(x), 15, 45) * 9 + GetStep(z, 20, 60) * 8;
    const float inland = kGround + hills + rough * 0.12f * hills;
    return inland + (-5 - inland) * GetStep(-z - std::abs(x) * 0.25f, 12, 42);
}

void AddGround(Scene& scene) {
    constexpr LandscapeSize kSize = {.columns = 4, .rows = 4, .cells = 32, .chunkWidth = 32};
    Terrain& terrain = AddLandscape(scene, kSize, GetHeight);
    PaintLandscape(terrain, "Ground", [](float x, float z) {
        const float grain = 0.94f + 0.06f * std::sin(x * 7.1f + 3 * std::sin(z * 5.3f));
        const float grass = GetStep(GetHeight(x, z), 0.9f, 1.8f);
        const Vector3 color =
            (Vector3(0.74f, 0.64f, 0.44f) * (1 - grass) + Vector3(0.36f, 0.46f, 0.18f) * grass) * grain;
        return Color{color.x, color.y, color.z};
    });

    TerrainVegetationLayer& grass = terrain.GetVegetationLayers()[terrain.GetVegetationLayers().AddEmpty()];
    grass.grassTexture = PaintTexture("Blades", 64, 64, [](float x, float y) {
        const float blade = std::abs(std::fmod(x * 7 + 0.6f * y * y, 1.f) - 0.5f);
        const float height = 0.6f + 0.35f * std::sin(std::floor(x * 7 + 0.6f * y * y) * 5);
        const float shade = 0.35f + 0.24f * y;
        return Color{shade * 0.75f, shade, shade / 3, blade < 0.4f * (1 - y / height) ? 1.f : 0.f};
    });
    grass.size = {1.2f, 0.8f};
    grass.viewDistance = 60;
    grass.alphaReference = 0.4f;
    SowPlants(terrain, 0, 2,
              [](const Vector3& place) { return place.y > 1.7f && std::hypot(place.x, place.z) > 10; });
}

void AddSea(Scene& scene) {
    SceneOcean& ocean = *scene.GetOcean();
    ocean.CreateOcean(64, 1.5f, 6);
    ocean.settings.underwaterFogColor = GFXColor(0x205870FF);
    ocean.settings.underwaterFogDensity = 0.4f;
    ocean.settings.surface.wavesAmplitude = 0.4f;
    ocean.settings.surface.surfaceColor = GFXColor(0x3070907F);
}

/// A surface that shines by itself and shows a film, or what a mirror sees. To be held until a model has it.
Ref<GFXMaterial> MakeDisplay(const Paint& paint, Resource* shown) {
    const Ref<GFXMaterial> material = MakeResource<GFXMaterial>(Resource::kMaterial, paint.name);
    material->emissive = GFXColor(0x808080FF);
    material->ambient = material->diffuse = GFXColor(0x000000FF);
    material->baseMapAlphaMode = GFXMaterial::kAlphaIsIgnored;
    material->maps[GFXMaterial::kBaseMap] = shown;
    return material;
}

bool MakeMirror() {
    using Mapping = GFXTextureMappingModifier;
    const Ref<GFXRenderMap> map = MakeResource<GFXRenderMap>(Resource::kRenderMap, "Mirror");
    map->SetDesiredWidth(1024);
    map->SetDesiredHeight(1024);
    const Ref<GFXMaterial> glass = MakeDisplay(kGlass, map);
    // The picture of what is behind the mirror stands on its head.
    Mapping& mapping = glass->modifiers[GFXMaterial::kBaseMap].emplace();
    mapping.mappingType = Mapping::kScreen;
    mapping.animationFlags = 1 << Mapping::kScaleV | 1 << Mapping::kTranslationV;
    mapping.waves[Mapping::kScaleV].offset = -1;
    mapping.waves[Mapping::kTranslationV].offset = 1;
    Sculpture mirror;
    mirror.Box(kGlass, {3, 3.6f, 0.02f});
    return map->Save() && glass->Save() && mirror.Save("Mirror");
}

/// The sun sinks, and rises again.
bool MakeScreen() {
    using Mapping = GFXTextureMappingModifier;
    const Ref<GFXMaterial> canvas = MakeDisplay(kScreen, MakeResource<GFXMovie>(Resource::kMovie, "Film"));
    // The film has 160 by 96 pixels. Its texture has sides of powers of two, and is black beside it.
    Mapping& mapping = canvas->modifiers[GFXMaterial::kBaseMap].emplace();
    mapping.animationFlags = 1 << Mapping::kScaleU | 1 << Mapping::kScaleV;
    mapping.waves[Mapping::kScaleU].offset = 160 / 256.f;
    mapping.waves[Mapping::kScaleV].offset = 96 / 128.f;
    Sculpture screen;
    screen.Box(kScreen, {5, 3, 0.02f});
    return canvas->Save() && screen.Save("Screen");
}

/// A house without rooms. Its front, which something hangs on, looks along the z axis.
void AddHouse(Sculpture& house) {
    house.Place({0, 2.5f, -2.5f});
    house.Box(kPlaster, {7, 5, 5});
    for (const float side : {-1.f, 1.f}) {
        house.Place({0, 5.7f, -2.5f + 1.5f * side}, {30 * side, 0, 0});
        house.Box(kRoof, {7.6f, 0.2f, 3.7f});
        house.Place({3.4f * side, 2.5f, 0.05f});
        house.Box(kWood, {0.25f, 5, 0.2f});
    }
}

constexpr int kCoatCount = 3;
bool MakeGuests() {
    constexpr Paint kCoats[kCoatCount] = {{"Blue", 0x3F7C94}, {"Green", 0x5F8A4A}, {"Red", 0xA84A50}};
    bool succeeded = true;
    for (int i = 0; i < kCoatCount; ++i) {
        Sculpture guest;
        guest.Turn(kCoats[i], {{0.34f, 0}, {0.3f, 0.3f}, {0.14f, 1.1f}, {0, 1.15f}});
        guest.Place({0, 1.35f, 0});
        guest.Ball(kSkin, 0.24f);
        succeeded &= guest.Save(String().Format("Guest%d", i).GetText(), {.aiModel = "Guest"});
    }
    return succeeded;
}

bool MakeModels() {
    Sculpture square, fountain, house, ball, balloon;
    square.Turn(kPaving, {{9.5f, -0.6f}, {9.5f, 0.1f}, {0, 0.1f}}, {.sides = 48});
    fountain.Turn(kStone, {{1.7f, 0}, {1.8f, 0.6f}, {1.5f, 0.6f}, {1.45f, 0.3f}, {0, 0.3f}});
    fountain.Turn(kStone, {{0.2f, 0.3f}, {0.12f, 1.1f}, {0, 1.1f}});
    AddHouse(house);
    ball.Ball({"Ball", 0xE8483B}, 0.4f);
    balloon.Ball({"Balloon", 0xE030D0, 0.6f}, 1.5f);
    balloon.Place({0, -1.9f, 0});
    balloon.Box(kWood, {0.8f, 0.6f, 0.8f});
    return square.Save("Square", {.isCollider = true}) && fountain.Save("Fountain", {.isCollider = true}) &&
           house.Save("House", {.isCollider = true}) && MakeGuests() && ball.Save("Ball") &&
           balloon.Save("Balloon") && HarbourLight::BuildGull();
}

bool MakeMusic() {
    constexpr int kMelody[] = {62, 69, 66, 69, 64, 71, 67, 71, 62, 69, 66, 69, 61, 64, 69, 73};
    const Instrument pluck = {{{1, 1}, {2, 0.5f}, {3, 0.25f}, {4, 0.12f}}, 0.004f, 0.7f, 0.8f};
    SoundWave wave(8);
    for (int i = 0; i < 16; ++i) wave.Play(pluck, 0.5f * float(i), kMelody[i], 0.5f);
    wave.AddEchoes(0.05f);
    wave.SetPeak(0.2f);
    return wave.Save(Resource::kMusic, "Waltz", 0);
}

/// On the front of a house that looks at the camera.
Object& AddHouse(Scene& scene, const char* tag, const char* front, const Vector3& place) {
    const float angle = std::atan2(kEye.x - place.x, kEye.z - place.z);
    Object& house = Place(scene, "House", tag, place, angle * Math::kRadiansToDegrees);
    house.GetShapeAttributes()->GetMeshInstance()->SetOption(GFXMeshInstance::kIsInSectors, true);
    const Vector3 wall = place + Vector3(std::sin(angle) * 0.1f, 2.7f, std::cos(angle) * 0.1f);
    return Place(scene, front, front, wall, angle * Math::kRadiansToDegrees);
}

void AddMirror(Scene& scene, const Vector3& house) {
    Object& glass = AddHouse(scene, "House1", "Mirror", house);
    glass.SetStatus(Object::kStatusNotReflectable | Object::kStatusNotRefractable, true);
    Object& plane = Place(scene, scene.CreateObject(Object::kTypeReflector), "Reflector",
                          glass.GetTransform().GetTranslation(Space::kGlobal));
    plane.GetTransform().SetRotation(
        glass.GetTransform().GetRotation(Space::kGlobal) * GetRotation({0, 180, 0}), Space::kGlobal);
    plane.GetReflectorAttributes()->reflection.renderMap =
        MakeResource<GFXRenderMap>(Resource::kRenderMap, "Mirror").Get();
    plane.GetReflectorAttributes()->reflection.clearColor = GFXColor(0xA0C8E8FF);
}

/// Upwards.
Ref<GFXParticleSystem> AddParticles(Scene& scene, const char* name, const Vector3& place) {
    const auto particles = MakeResource<GFXParticleSystem>(Resource::kParticleSystem, name);
    particles->emitterType = GFXParticleSystem::kCone;
    Place(scene, scene.CreateObject(Object::kTypeSfx), name, place)
        .GetSfxAttributes()
        ->CreateParticleEmitter(particles)
        ->rotation = GetRotation({90, 0, 0}).GetConjugate();
    return particles;
}

bool AddWaterAndSmoke(Scene& scene, const Vector3& fountain) {
    const Ref<GFXParticleSystem> water = AddParticles(scene, "Water", fountain + Vector3(0, 1.2f, 0));
    water->SetOption(GFXParticleSystem::kGeneratesIsosurface, true);
    water->emitterParameters[0] = 0.25f;
    water->maxCount = 90;
    water->generationRate = 255;
    water->initialSpeed = 140;
    water->initialSpeedRandom = 20;
    water->lifeTime = 8;
    water->gravity = 127;
    std::fill_n(water->colors, GFXParticleSystem::kKeyCount, GFXColor(0x3878A0FF));
    std::fill_n(water->sizes, GFXParticleSystem::kKeyCount, 0.16f);

    const Ref<GFXParticleSystem> smoke = AddParticles(scene, "Smoke", {6.5f, kGround + 6.2f, -9});
    smoke->texture = PaintTexture("Puff", 32, 32, [](float x, float y) {
                         return Color{1, 1, 1, std::max(1 - 2 * std::hypot(x - 0.5f, y - 0.5f), 0.f)};
                     }).Get();
    smoke->maxCount = 60;
    smoke->emitterParameters[0] = 0.2f;
    smoke->initialSpeed = 50;
    smoke->lifeTime = 32;
    constexpr uint32_t kColors[] = {0x606060FF, 0x707070C0, 0x78787860, 0x80808000};
    for (uint32_t i = 0; i < GFXParticleSystem::kKeyCount; ++i) {
        smoke->colors[i] = GFXColor(kColors[i]);
        smoke->sizes[i] = 0.3f + 0.3f * float(i);
    }
    return water->Save() && smoke->Save();
}

void AddSun(Scene& scene) {
    AddDaylight(scene, "Sun", {0.7f, -0.75f, -0.5f}, 0xFFE8C0);
    scene.GetSettings().shadows.ambientColor = GFXColor(0x7880A0FF);
    scene.GetSettings().shadows.maxDistance = 80;
    scene.GetSettings().shadows.fadeDistance = 60;
}

bool MakeScene() {
    const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->CreatePersistantScene("Fair"));
    constexpr Vector3 kFountain = {0, kGround, -1};
    AddGround(*scene);
    AddSea(*scene);
    Object& square = Place(*scene, "Square", "Square", {0, kGround, 0});
    Object& fountain = Place(*scene, "Fountain", "Fountain", kFountain);
    AddHouse(*scene, "House0", "Screen", {-6.5f, kGround, -4});
    AddMirror(*scene, {6.5f, kGround, -4});
    Place(*scene, "Balloon", "Balloon", kEye + Vector3(-2, -1.5f, 6));
    Place(*scene, "Gull", "Gull", {0, 9, 0});
    // In a hill, where nobody can see it.
    Place(*scene, "Ball", "Treasure", {56, -2, 40});
    const bool hasParticles = AddWaterAndSmoke(*scene, kFountain);
    AddSun(*scene);
    ObjectCameraAttributes& camera = *AddCamera(*scene, kEye, kTarget).GetCameraAttributes();
    camera.fieldOfView = 26 * Math::kDegreesToRadians;
    camera.minViewDistance = 0.5f;
    camera.maxViewDistance = 2000;
    scene->GetSettings().background.color = GFXColor(0xA0C8E8FF);
    scene->GetSettings().fog = {.density = 0.002f, .color = GFXColor(0xA0C8E8FF)};

    SceneNavigationManager& paths = *scene->GetNavigationManager();
    paths.Add(&square);
    for (const char* tag : {"House0", "House1"}) paths.Remove(scene->GetObjectTags().Get(tag)->Get());
    paths.Remove(&fountain);
    for (int i = 0; i < 6; ++i)
        Place(*scene, String().Format("Guest%d", i % kCoatCount).GetText(),
              String().Format("Guest%d", i).GetText(), {-6 + 2.4f * float(i), kGround, 5});
    SceneSectorManager& sectors = *scene->GetSectorManager();
    sectors.SetMinLeafSize({16, 4, 16});
    sectors.SetPVSComputationArea(Box::Around(kEye, 4));
    sectors.SetPVSComputationResolution(4);
    return hasParticles && sectors.RebuildPVS() && scene->Save();
}

bool MakeInterface() {
    InterfaceBuilder interface("Interface");
    constexpr const char* kFont = "Comfortaa-Bold";
    const Component components[] = {
        {.name = "Title", .place = {0, 0.82f}, .size = {2, 0.2f}, .text = "The fair", .font = kFont},
        {.name = "Bar", .type = HUDProperties::kTypeContainer, .place = {0, -0.86f}, .size = {1.9f, 0.16f}},
        {.name = "Players", .parent = "Bar", .size = {1, 1.5f}, .font = kFont},
        {.name = "Film",
         .type = HUDProperties::kTypeButton,
         .parent = "Bar",
         .place = {1, 0},
         .size = {0.3f, 1.5f},
         .origin = HUDProperties::kOriginRight,
         .text = "Film",
         .font = kFont,
         .onClick = "Film"},
    };
    for (const Component& component : components) interface.AddComponent(component);
    interface.AddAction("Film").SendEvent("Main", "onFilmButton");
    return interface.Save("");
}

}  // namespace

bool BuildContent(Game& game, const std::filesystem::path&) {
    game.GetContent().referencedScenes.Add({"Fair", 0});
    return MakeMirror() && MakeScreen() && MakeModels() && MakeMusic() && MakeInterface() && MakeScene();
}
