#include <cmath>

#include "Content.h"
#include "Tools/Sculpture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

constexpr Paint kRedHull = {"RedHull", 0xC9463B, 0.08f};
constexpr Paint kBlueHull = {"BlueHull", 0x2F7F93, 0.08f};
constexpr Paint kStrake = {"Strake", 0xFFF3DF, 0.15f};
constexpr Paint kPlanks = {"Planks", 0xB98254};
constexpr Paint kSpars = {"Spars", 0x7A5236};
constexpr Paint kCanvas = {"Canvas", 0xFFF1D6, 0.35f};
constexpr Paint kPennant = {"Pennant", 0xF2653C, 0.3f};
constexpr Paint kLantern = {"Lantern", 0xFFE29A, 1};

struct Hull {
    float length;
    float width;

    /// `way` goes from the stern to the bow, `height` from the keel to the rim, `side` is 1 to starboard.
    Vector3 GetPoint(float way, float height, float side) const {
        const float ahead = std::max((way - 0.35f) / 0.65f, 0.f),
                    behind = std::max((0.35f - way) / 0.35f, 0.f);
        const float half = width / 2 * (1 - std::pow(ahead, 2.2f)) * (1 - 0.25f * behind * behind);
        const float keel = -0.35f + 0.3f * std::pow(way, 5.f);
        const float rim = 0.36f + 0.3f * ahead * ahead * ahead + 0.06f * behind;
        return {side * half * std::pow(height, 0.4f), keel + (rim - keel) * height,
                length * (0.5f - way) - 0.25f * ahead * ahead * height};
    }
};

void AddHull(Sculpture& boat, const Hull& hull, const Paint& paint) {
    constexpr float kStrakeHeight = 0.72f, kDeckHeight = 0.8f;
    constexpr Sculpture::Finish kFair = {.smoothAngle = 50};
    /// A skin from one height to another, in as many steps. Seen from the deck when they go down.
    const auto addSide = [&](const Paint& paint, float from, float to, float side) {
        constexpr int kStations = 12, kSteps = 4;
        std::vector<Sculpture::Row> rows;
        for (int station = 0; station <= kStations; ++station) {
            Sculpture::Row& row = rows.emplace_back();
            for (int i = 0; i <= kSteps; ++i) {
                const float share = float(side > 0 ? i : kSteps - i) / kSteps;
                row.push_back(hull.GetPoint(float(station) / kStations, from + (to - from) * share, side));
            }
        }
        boat.Skin(paint, rows, kFair);
    };
    boat.Place({});
    std::vector<Sculpture::Row> deck;
    for (float way = 0; way < 1.01f; way += 0.1f)
        deck.push_back({hull.GetPoint(way, kDeckHeight, 1), hull.GetPoint(way, kDeckHeight, -1)});
    boat.Skin(kPlanks, deck, kFair);
    Sculpture::Row stern;
    for (const float side : {1.f, -1.f}) {
        addSide(paint, 0, kStrakeHeight, side);
        addSide(kStrake, kStrakeHeight, 1, side);
        addSide(kPlanks, 1, kDeckHeight, side);
        for (int i = 0; i <= 4; ++i) stern.push_back(hull.GetPoint(0, float(side > 0 ? 4 - i : i) / 4, side));
    }
    boat.Sheet(paint, stern);
}

/// A sail between its lower corners and its upper one, which the wind fills to starboard.
void AddSail(Sculpture& boat, const Vector3& front, const Vector3& back, const Vector3& top, float belly) {
    constexpr int kSteps = 6;
    std::vector<Sculpture::Row> right, left;
    for (int i = 0; i <= kSteps; ++i) {
        const float height = float(i) / kSteps;
        Sculpture::Row& row = right.emplace_back();
        for (int k = 0; k <= kSteps; ++k) {
            const float width = float(k) / kSteps;
            const Vector3 foot = Vector3::Interpolate(back, front, width);
            const float bulge = belly * std::sin(width * Math::kPi) * (1 - height) * (0.5f + height);
            row.push_back(Vector3::Interpolate(foot, top, height) + Vector3(bulge, 0, 0));
        }
        left.push_back({row.rbegin(), row.rend()});
    }
    boat.Place({});
    boat.Skin(kCanvas, right, {.smoothAngle = 60});
    boat.Skin(kCanvas, left, {.smoothAngle = 60});
}

void AddSpar(Sculpture& boat, const Vector3& from, float length, float pitch) {
    boat.Place(from, {pitch, 0, 0});
    boat.Turn(kSpars, {{0.05f, 0}, {0.035f, length}, {0, length + 0.02f}}, {.sides = 8});
}

void AddLantern(Sculpture& boat, const Vector3& place) {
    boat.Place(place);
    boat.Ball(kLantern, 0.13f, {.sides = 10});
}

bool BuildSailingBoat() {
    Sculpture boat;
    AddHull(boat, {3.4f, 1.25f}, kRedHull);
    AddSpar(boat, {0, 0, -0.25f}, 3.4f, 0);
    AddSpar(boat, {0, 0.75f, -0.2f}, 1.6f, 86);
    AddSpar(boat, {0, 0.5f, -1.6f}, 0.6f, -75);
    AddSail(boat, {0, 0.85f, -0.2f}, {0, 0.95f, 1.35f}, {0, 3.25f, -0.22f}, 0.35f);
    AddSail(boat, {0, 0.7f, -2.1f}, {0.1f, 0.75f, -0.4f}, {0, 2.9f, -0.3f}, 0.3f);
    boat.Place({});
    boat.Sheet(kPennant, {{0, 3.3f, -0.25f}, {0, 3.1f, -0.25f}, {0.12f, 3.2f, 0.2f}});
    AddLantern(boat, {0, 3.5f, -0.25f});
    return boat.Save("Boat");
}

bool BuildFishingBoat() {
    Sculpture boat;
    AddHull(boat, {3.6f, 1.6f}, kBlueHull);
    // The wheelhouse.
    boat.Place({0, 0.65f, 0.45f});
    boat.Box(kStrake, {0.85f, 0.95f, 0.9f});
    boat.Place({0, 0.85f, 0.45f});
    boat.Box(kLantern, {0.87f, 0.26f, 0.66f});
    boat.Box(kLantern, {0.61f, 0.26f, 0.92f});
    boat.Place({0, 1.17f, 0.42f});
    boat.Box(kRedHull, {1.05f, 0.1f, 1.15f});
    boat.Place({0.25f, 1.2f, 0.7f});
    boat.Turn(kSpars, {{0.08f, 0}, {0.08f, 0.4f}, {0, 0.4f}}, {.sides = 8});
    // The mast and its derrick, and what it has caught.
    AddSpar(boat, {0, 0.2f, -0.35f}, 2.2f, 0);
    AddSpar(boat, {0, 0.9f, -0.4f}, 1.5f, -50);
    for (const Vector3 crate : {Vector3(0.25f, 0.4f, -0.75f), Vector3(-0.2f, 0.42f, -0.9f)}) {
        boat.Place(crate, {0, crate.x * 60, 0});
        boat.Box(kPlanks, {0.36f, 0.26f, 0.36f});
    }
    for (const float way : {0.3f, 0.5f, 0.68f}) {
        for (const float side : {-1.f, 1.f}) {
            boat.Place(Hull{3.6f, 1.75f}.GetPoint(way, 0.75f, side));
            boat.Ball(kPennant, 0.12f, {.sides = 10});
        }
    }
    AddLantern(boat, {0, 2.5f, -0.35f});
    return boat.Save("FishingBoat");
}

}  // namespace

bool BuildBoats() {
    return BuildSailingBoat() && BuildFishingBoat();
}

}  // namespace HarbourLight
