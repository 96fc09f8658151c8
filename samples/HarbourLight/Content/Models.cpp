#include "Content.h"
#include "Tools/Sculpture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

constexpr Paint kStone = {"Stone", 0xF6ECDC};
constexpr Paint kRed = {"Red", 0xD9483B};
constexpr Paint kRoof = {"Roof", 0xB93E36};
constexpr Paint kWood = {"Wood", 0x8A5F3F};
constexpr Paint kPlanks = {"Planks", 0xB98254};
constexpr Paint kShutter = {"Shutter", 0x3F8C94};
constexpr Paint kRock = {"Rock", 0x857B7D};
constexpr Paint kSand = {"Sand", 0xEBCB94};
constexpr Paint kGrass = {"Grass", 0x8FB05C};
constexpr Paint kLeaves = {"Leaves", 0x56834F};
constexpr Paint kLight = {"Light", 0xFFD98A, 1};
constexpr Paint kIron = {"Iron", 0x3D4350};
constexpr Paint kGlass = {"Glass", 0xB9D3DE, 0.3f};
constexpr Paint kGlow = {"Glow", 0xFFC670, 1, 0, "Glow"};
constexpr Paint kBeam = {"Beam", 0xFFE0A0, 1, 0, "Beam", true};
constexpr Paint kRing = {"Ring", 0xFFD98A, 1, 0, "Beam"};
constexpr Paint kRope = {"Rope", 0xD8B27A};

constexpr Sculpture::Finish kRough = {.sides = 14, .smoothAngle = 0, .roughness = 0.12f};

/// A floor of the tower: one meter around its axis, 60 centimeters high.
void AddFloor(Sculpture& floor, const Paint& paint) {
    floor.Turn(paint, {{0, 0}, {0.96f, 0}, {1, 0.04f}, {1, 0.56f}, {0.96f, 0.6f}, {0, 0.6f}}, {.sides = 40});
}

bool BuildFloors() {
    // One that misses the tower falls as its crumbs do.
    constexpr Sculpture::Life kFloor = {.aiModel = "Crumb"};
    Sculpture red, white;
    AddFloor(red, kRed);
    AddFloor(white, kStone);
    for (const float angle : {20.f, 140.f, 260.f}) {
        const float radians = angle * Math::kDegreesToRadians;
        white.Place({std::sin(radians) * 0.98f, 0.32f, std::cos(radians) * 0.98f}, {0, angle, 0});
        white.Box(kIron, {0.26f, 0.36f, 0.06f});
        white.Box(kLight, {0.18f, 0.28f, 0.1f});
    }
    return red.Save("FloorRed", kFloor) && white.Save("FloorWhite", kFloor);
}

bool BuildLamp() {
    Sculpture lamp;
    lamp.Turn(kIron, {{0, 0}, {0.9f, 0}, {1.25f, 0.12f}, {1.25f, 0.2f}, {0, 0.2f}}, {.sides = 40});
    for (int i = 0; i < 12; ++i) {
        const float angle = float(i) * 30 * Math::kDegreesToRadians;
        lamp.Place({std::sin(angle) * 1.2f, 0.4f, std::cos(angle) * 1.2f});
        lamp.Box(kIron, {0.04f, 0.4f, 0.04f});
        if (i % 2 == 0) {
            lamp.Place({std::sin(angle) * 0.62f, 0.7f, std::cos(angle) * 0.62f}, {0, float(i) * 30, 0});
            lamp.Box(kIron, {0.05f, 1, 0.05f});
        }
    }
    lamp.Place({0, 0.6f, 0});
    lamp.Turn(kIron, {{1.18f, -0.02f}, {1.22f, -0.02f}, {1.22f, 0.02f}, {1.18f, 0.02f}, {1.18f, -0.02f}});
    lamp.Place({0, 0.2f, 0});
    lamp.Turn(kGlass, {{0.62f, 0}, {0.62f, 0.95f}});
    // Its top is a good place for a bird, 1.8 meters up.
    lamp.Turn(
        kRed,
        {{0, 0.95f}, {0.85f, 0.95f}, {0.8f, 1.05f}, {0.5f, 1.38f}, {0.24f, 1.52f}, {0.24f, 1.6f}, {0, 1.6f}});
    return lamp.Save("Lamp");
}

bool BuildLights() {
    Sculpture beam, glow, ring;
    beam.Turn(kLight, {{0.66f, -0.35f}, {0.66f, 0.35f}});
    for (const float angle : {90.f, -90.f}) {
        beam.Place({}, {angle, 0, 0});
        beam.Turn(kBeam, {{0.3f, 0.4f}, {5, 46}});
    }
    glow.Sheet(kGlow, {{-0.5f, -0.5f, 0}, {0.5f, -0.5f, 0}, {0.5f, 0.5f, 0}, {-0.5f, 0.5f, 0}});
    ring.Turn(kRing, {{1, 0.05f}, {0.75f, 0.05f}}, {.sides = 48});
    return beam.Save("Beam", {.aiModel = "Beam"}) && glow.Save("Glow", {.isBillboard = true}) &&
           ring.Save("Ring", {.aiModel = "Ring"});
}

void AddTree(Sculpture& island, const Vector3& place, float size) {
    island.Place(place, {0, place.x * 40, 0}, {size, size, size});
    island.Turn(kWood, {{0.1f, 0}, {0.08f, 0.5f}}, {.sides = 6});
    constexpr Sculpture::Finish kNeedles = {.sides = 9, .smoothAngle = 0, .roughness = 0.08f};
    island.Turn(kLeaves,
                {{0, 0.35f}, {0.62f, 0.4f}, {0.3f, 1}, {0.5f, 1}, {0.2f, 1.6f}, {0.34f, 1.6f}, {0, 2.3f}},
                kNeedles);
}

void AddCottage(Sculpture& island) {
    island.SetOrigin({-3.3f, 0.85f, 1.6f}, 30);
    island.Box(kRock, {2.1f, 0.34f, 1.5f});
    island.Place({0, 0.45f, 0});
    island.Box(kStone, {1.9f, 1, 1.3f});
    island.Place({});
    for (const float end : {-0.95f, 0.95f})
        island.Sheet(kStone, {{end, 0.95f, 0.65f}, {end, 0.95f, -0.65f}, {end, 1.55f, 0}});
    for (const float side : {-1.f, 1.f}) {
        island.Place({0, 1.22f, 0.43f * side}, {44 * side, 0, 0});
        island.Box(kRoof, {2.3f, 0.1f, 1.2f});
    }
    island.Place({0.6f, 1.5f, -0.25f});
    island.Box(kRock, {0.28f, 0.9f, 0.28f});
    island.Place({0.6f, 1.96f, -0.25f});
    island.Box(kRock, {0.38f, 0.08f, 0.38f});

    island.Place({0, 0.52f, 0.65f});
    island.Box(kStone, {0.46f, 0.8f, 0.08f});
    island.Box(kWood, {0.34f, 0.72f, 0.12f});
    island.Place({0, 0.08f, 0.85f});
    island.Box(kRock, {0.6f, 0.16f, 0.4f});
    for (const float side : {-1.f, 1.f}) {
        island.Place({0.57f * side, 0.56f, 0.65f});
        island.Box(kLight, {0.3f, 0.34f, 0.06f});
        island.Box(kShutter, {0.56f, 0.36f, 0.05f});
        island.Box(kStone, {0.04f, 0.34f, 0.08f});
        island.Place({0.95f * side, 0.6f, 0});
        island.Box(kLight, {0.06f, 0.32f, 0.32f});
        island.Box(kShutter, {0.05f, 0.34f, 0.58f});
    }
    island.SetOrigin({});
}

void AddJetty(Sculpture& island) {
    constexpr float kHalf = 2.2f;
    island.SetOrigin({2.4f, 0.42f, 7.2f}, 18);
    for (const float side : {-0.4f, 0.4f}) {
        island.Place({side, -0.1f, 0});
        island.Box(kWood, {0.12f, 0.14f, 2 * kHalf});
    }
    for (int i = 0; i < 11; ++i) {
        const float crooked = std::sin(float(i) * 7);
        island.Place({0.04f * crooked, 0, kHalf - 0.2f - 0.4f * float(i)}, {0, 2 * crooked, crooked});
        island.Box(kPlanks, {1.15f, 0.07f, 0.34f});
    }
    for (const float end : {-0.3f, 1.f}) {
        for (const float side : {-0.56f, 0.56f}) {
            const bool hasLamp = end == 1 && side > 0;
            island.Place({side, 0, end * (kHalf - 0.1f)});
            island.Turn(kWood,
                        {{0.09f, -1.4f}, {0.08f, hasLamp ? 1.5f : 0.35f}, {0, hasLamp ? 1.52f : 0.38f}},
                        {.sides = 8});
        }
    }
    island.Place({0.56f, 1.63f, kHalf - 0.1f});
    island.Ball(kLight, 0.13f, {.sides = 10});
    island.Place({0.56f, 1.73f, kHalf - 0.1f});
    island.Turn(kIron, {{0, 0}, {0.17f, 0}, {0, 0.12f}}, {.sides = 8});
    island.SetOrigin({});
}

/// From the jetty to the cottage.
void AddPath(Sculpture& island) {
    for (const Vector3 step :
         {Vector3(1.2f, 0.87f, 4.15f), Vector3(0.5f, 0.92f, 3.7f), Vector3(-0.3f, 0.96f, 3.45f),
          Vector3(-1.1f, 0.9f, 3.3f), Vector3(-1.85f, 0.88f, 3.05f)}) {
        island.Place(step, {0, step.x * 200, 0}, {1, 1, 0.8f});
        island.Turn(kSand, {{0.32f, -0.1f}, {0.3f, 0.05f}, {0, 0.06f}},
                    {.sides = 7, .smoothAngle = 0, .roughness = 0.08f});
    }
}

bool BuildIsland() {
    Sculpture island;
    island.Turn(kRock, {{8.4f, -2}, {7.2f, -0.3f}, {6.6f, 0.25f}, {5.8f, 0.35f}}, kRough);
    island.Turn(kSand, {{7.6f, -0.5f}, {6.5f, 0.2f}, {5.2f, 0.5f}},
                {.sides = 22, .smoothAngle = 0, .roughness = 0.05f});
    island.Turn(kGrass, {{5.9f, 0.2f}, {5.2f, 0.75f}, {3.8f, 0.9f}, {0, 0.95f}},
                {.sides = 18, .smoothAngle = 0, .roughness = 0.06f});
    // The foundation.
    island.Place({0, 0.7f, 0});
    island.Turn(kRock, {{2.3f, 0}, {2.2f, 0.3f}, {2.1f, 0.34f}, {0, 0.34f}}, {.sides = 40});
    AddCottage(island);
    AddTree(island, {-4.2f, 0.8f, -0.9f}, 1);
    AddTree(island, {-2.6f, 0.85f, -2.9f}, 1.25f);
    AddTree(island, {-3.5f, 0.85f, -2.1f}, 0.8f);
    AddTree(island, {2.9f, 0.85f, -3.1f}, 1.1f);
    AddTree(island, {3.9f, 0.8f, -1.9f}, 0.75f);
    for (const Vector3 place : {Vector3(5.6f, 0.1f, 3.2f), Vector3(6.6f, 0, 0.8f), Vector3(-6.2f, 0, 3.4f),
                                Vector3(-1.8f, 0, 7), Vector3(4.2f, 0.8f, 1.1f)}) {
        island.Place(place, {0, place.x * 90, 0},
                     Vector3(1, 0.8f, 0.8f) * (0.4f + std::abs(place.z) * 0.06f));
        island.Turn(kRock, {{0, -1}, {0.9f, -0.5f}, {0.95f, 0.2f}, {0.5f, 0.75f}, {0, 0.85f}},
                    {.sides = 7, .smoothAngle = 0, .roughness = 0.2f});
    }
    AddPath(island);
    AddJetty(island);
    return island.Save("Island", {.isCollider = true});
}

/// From the feet of the gull to the edge of a floor that is one meter wide around its axis.
bool BuildRopes() {
    constexpr float kDrop = 1.6f, kGrip = 0.1f;
    Sculpture ropes;
    for (const float side : {-1.f, 1.f}) {
        for (const float end : {-1.f, 1.f}) {
            const Vector3 way = {(std::sqrt(0.5f) - kGrip) * side, -kDrop, std::sqrt(0.5f) * end};
            const float yaw = std::atan2(way.x, way.z), pitch = std::acos(way.y / way.Length());
            ropes.Place({kGrip * side, 0, 0},
                        {pitch * Math::kRadiansToDegrees, yaw * Math::kRadiansToDegrees, 0});
            ropes.Turn(kRope, {{0.025f, 0}, {0.025f, way.Length()}}, {.sides = 6});
            ropes.Place({std::sqrt(0.5f) * side, -kDrop, std::sqrt(0.5f) * end});
            ropes.Turn(kRope, {{0, -0.06f}, {0.06f, 0}, {0, 0.06f}}, {.sides = 8});
        }
    }
    return ropes.Save("Ropes");
}

bool BuildCrumb() {
    Sculpture crumb;
    crumb.Turn(kStone, {{0, -0.5f}, {0.5f, -0.35f}, {0.55f, 0.3f}, {0.3f, 0.5f}, {0, 0.5f}},
               {.sides = 6, .smoothAngle = 0, .roughness = 0.2f});
    return crumb.Save("Crumb", {.aiModel = "Crumb"});
}

/// Seen from inside, and far away.
bool BuildSky(const char* name) {
    Sculpture sky;
    sky.Place({}, {}, {-3000, 3000, 3000});
    sky.Turn({name, 0xFFFFFF, 1, 1, name},
             {{1, -0.15f},
              {1, 0},
              {0.97f, 0.24f},
              {0.87f, 0.5f},
              {0.7f, 0.7f},
              {0.5f, 0.87f},
              {0.24f, 0.97f},
              {0, 1}},
             {.sides = 48});
    return sky.Save(name);
}

}  // namespace

bool BuildModels() {
    return BuildSky("Sunset") && BuildSky("Night") && BuildFloors() && BuildLamp() && BuildLights() &&
           BuildIsland() && BuildRopes() && BuildCrumb();
}

}  // namespace HarbourLight
