#include <cmath>

#include "Content.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "Tools/Sculpture.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

constexpr Paint kFeathers = {"Feathers", 0xFFF8EC, 0.1f};
constexpr Paint kMantle = {"Mantle", 0x93A3BA};
constexpr Paint kTips = {"Tips", 0x333A4B};
constexpr Paint kBeak = {"Beak", 0xFFA21F, 0.15f};
constexpr Paint kSpot = {"Spot", 0xE2452E, 0.1f};
constexpr Paint kEyes = {"Eyes", 0x1B1A24};
constexpr Paint kLids = {"Lids", 0xC9D0DC};
constexpr Paint kSparkle = {"Sparkle", 0xFFFFFF, 1};

/// The bird stands on the origin, spreads its wings and looks along the negative z axis.
struct JointPlace {
    const char* name;
    const char* parent;
    Vector3 place;
};
const JointPlace kJoints[] = {
    {"Body", nullptr, {0, 0.5f, 0}},
    {"Tail", "Body", {0, 0.52f, 0.4f}},
    {"Head", "Body", {0, 0.72f, -0.24f}},
    {"Beak", "Head", {0, 0.82f, -0.5f}},
    {"Eyes", "Head", {0, 0.9f, -0.42f}},
    {"RightWing", "Body", {0.18f, 0.6f, -0.05f}},
    {"LeftWing", "Body", {-0.18f, 0.6f, -0.05f}},
    {"RightTip", "RightWing", {0.62f, 0.6f, -0.05f}},
    {"LeftTip", "LeftWing", {-0.62f, 0.6f, -0.05f}},
    {"RightLeg", nullptr, {0.11f, 0.22f, 0}},
    {"LeftLeg", nullptr, {-0.11f, 0.22f, 0}},
    {"RightFoot", "RightLeg", {0.11f, 0.04f, 0}},
    {"LeftFoot", "LeftLeg", {-0.11f, 0.04f, 0}},
};

const JointPlace& FindJoint(const String& name) {
    return *std::find_if(std::begin(kJoints), std::end(kJoints),
                         [&](const JointPlace& joint) { return name == joint.name; });
}

/// How the bird holds itself. Places are steps from those of the joints, angles are in degrees. What it has
/// twice is given for the right side.
struct Pose {
    Vector3 body;
    Vector3 bodyAngles;
    float swelling = 0;  ///< of the body, in width; it loses as much height
    Vector3 head;
    Vector3 headAngles;
    float beak = 0;  ///< how far it is open
    float eyes = 1;  ///< 0 for closed
    float tail = 0;
    float wing = 0;     ///< above the horizon
    float sweep = 0;    ///< backwards
    float twist = 0;    ///< with the leading edge up
    float tip = 0;      ///< above the rest of the wing
    float folding = 0;  ///< 1 for wings at rest
    Vector3 leg;
    float legAngle = 0;
    float footAngle = 0;
};

class Clip {
public:
    explicit Clip(const char* name) : m_clip(MakeResource<AnimClip>(Resource::kAnimClip, name)) {}

    void AddPose(uint32_t frame, const Pose& pose) {
        const float width = 1 + pose.swelling;
        AddKey(frame, "Body", pose.body, GetRotation(pose.bodyAngles), {width, 2 - width, width});
        AddKey(frame, "Head", pose.head, GetRotation(pose.headAngles));
        AddKey(frame, "Beak", {}, GetRotation({-pose.beak, 0, 0}));
        AddKey(frame, "Eyes", {}, {}, {1, std::max(pose.eyes, 0.08f), 1});
        AddKey(frame, "Tail", {}, GetRotation({pose.tail, 0, 0}));

        // A folded wing points to the tail, with its upper side outwards.
        Quaternion foldedWing;
        foldedWing.SetAxis({0, 0, 1}, {1, 0, 0}, {0, 1, 0});
        foldedWing = foldedWing * GetRotation({10, 3, -14});
        const Quaternion wing = Quaternion::Interpolate(GetRotation({pose.twist, -pose.sweep, pose.wing}),
                                                        foldedWing, pose.folding);
        const Quaternion tip = Quaternion::Interpolate(GetRotation({0, -pose.sweep, pose.tip}),
                                                       GetRotation({0, 0, 6}), pose.folding);
        const float size = 1 - 0.2f * pose.folding;
        for (const float side : {1.f, -1.f}) {
            const auto mirror = [&](const Quaternion& q) {
                return Quaternion{q.x, q.y * side, q.z * side, q.w};
            };
            const auto name = [&](const char* joint) { return String(side > 0 ? "Right" : "Left") + joint; };
            const Vector3 shoulder = Vector3(0.155f * side, -0.05f, -0.1f) * pose.folding;
            AddKey(frame, name("Wing"), shoulder, mirror(wing), {size, 1, size});
            AddKey(frame, name("Tip"), {}, mirror(tip), {size, 1, size});
            AddKey(frame, name("Leg"), pose.leg * Vector3(side, 1, 1), GetRotation({pose.legAngle, 0, 0}));
            AddKey(frame, name("Foot"), {}, GetRotation({pose.footAngle, 0, 0}));
        }
    }

    bool Save(AnimBank& bank, uint32_t number) { return bank.SetClip(number, m_clip) && m_clip->Save(); }

private:
    void AddKey(uint32_t frame, const String& joint, const Vector3& step, const Quaternion& rotation,
                const Vector3& scale = {1, 1, 1}) {
        const JointPlace& place = FindJoint(joint);
        const Vector3 parent = place.parent ? FindJoint(place.parent).place : Vector3();
        m_clip->AddKey(joint, AnimChannel::kTranslation, frame, place.place - parent + step);
        m_clip->AddKey(joint, AnimChannel::kRotation, frame, rotation);
        m_clip->AddKey(joint, AnimChannel::kScale, frame, scale);
    }

    Ref<AnimClip> m_clip;
};

/// A wave from -1 to 1 that is there so many times in a clip, which is as long as `time` goes from 0 to 1.
float GetWave(float time, float count, float delay = 0) {
    return std::sin(2 * Math::kPi * (time * count - delay));
}
/// From 0 to 1 and back between two times.
float GetBump(float time, float begin, float end) {
    const float place = Math::Saturate((time - begin) / (end - begin));
    return 0.5f - 0.5f * std::cos(2 * Math::kPi * place);
}

/// Wing beats, with feet that hold something.
Pose GetFlight(float time, float beats, float strength) {
    Pose pose;
    pose.wing = 12 + 42 * strength * GetWave(time, beats);
    pose.tip = 30 * strength * GetWave(time, beats, 0.2f) - 4;
    pose.sweep = 5 - 5 * GetWave(time, beats, 0.2f);
    pose.twist = -10 * GetWave(time, beats, -0.25f);
    pose.body.y = -0.08f * strength * GetWave(time, beats, 0.06f);
    pose.bodyAngles.x = 3 * GetWave(time, beats, 0.3f);
    // Birds keep their heads still.
    pose.head.y = -0.6f * pose.body.y;
    pose.headAngles.x = -pose.bodyAngles.x;
    pose.tail = 8 * GetWave(time, beats, 0.15f) - 4;
    pose.leg.y = 0.4f * pose.body.y;
    pose.footAngle = -40 + 12 * GetWave(time, beats, 0.3f);
    return pose;
}

Pose Fly(float time) {
    Pose pose = GetFlight(time, 4, 1);
    pose.headAngles.z = 5 * GetWave(time, 1);
    pose.eyes = 1 - GetBump(time, 0.6f, 0.7f);
    return pose;
}

Pose Strain(float time) {
    constexpr float kBeats = 6;
    Pose pose = GetFlight(time, kBeats, 0.95f);
    pose.body += {0.015f * GetWave(time, 2), -0.05f, 0};
    pose.bodyAngles.x += 6;
    pose.headAngles += {-34 - 5 * GetWave(time, kBeats, 0.2f), 7 * GetWave(time, 1), 6 * GetWave(time, 2)};
    pose.beak = 12 + 7 * GetWave(time, 3);
    pose.eyes = 0.8f - 0.7f * GetBump(time, 0.3f, 0.6f);
    return pose;
}

Pose Glide(float time) {
    Pose pose;
    pose.wing = 9 + 2 * GetWave(time, 2);
    pose.tip = 7 + 3 * GetWave(time, 2, 0.1f);
    pose.sweep = 4;
    pose.body.y = 0.02f * GetWave(time, 1, 0.2f);
    pose.bodyAngles = {-8, 0, 5 * GetWave(time, 1)};
    pose.headAngles = {8, 6 * GetWave(time, 1, 0.3f), -4 * GetWave(time, 1)};
    // Tucked in below the tail.
    pose.leg = {-0.02f, 0.03f, 0.14f};
    pose.legAngle = -80;
    pose.footAngle = -75;
    pose.eyes = 1 - GetBump(time, 0.45f, 0.52f);
    return pose;
}

Pose Sit(float time) {
    Pose pose;
    pose.folding = 1;
    pose.body.y = -0.05f;
    pose.bodyAngles.x = 10;
    const float breath = GetWave(time, 4);
    pose.swelling = 0.01f * breath;
    // It looks to one side, then, with its head on one side, to the other.
    const float left = GetStep(time, 0.1f, 0.135f) - GetStep(time, 0.27f, 0.31f);
    const float right = GetStep(time, 0.4f, 0.435f) - GetStep(time, 0.62f, 0.66f);
    const float puzzled = GetStep(time, 0.48f, 0.5f) - GetStep(time, 0.6f, 0.64f);
    pose.headAngles = {-4 + 2 * breath, 50 * left - 42 * right, 20 * puzzled};
    pose.eyes = 1 - GetBump(time, 0.19f, 0.21f) - GetBump(time, 0.53f, 0.55f) - GetBump(time, 0.56f, 0.58f);
    // Then it ruffles its feathers.
    const float ruffling = GetBump(time, 0.75f, 0.9f), shake = ruffling * GetWave(time, 40);
    pose.swelling += 0.09f * ruffling;
    pose.bodyAngles.z = 3 * shake;
    pose.headAngles.z += 16 * shake;
    pose.tail = 14 * shake;
    pose.eyes -= 0.9f * ruffling;
    return pose;
}

Pose Cheer(float time) {
    constexpr float kHops = 3;
    const float hop = time < 1 ? time * kHops - std::floor(time * kHops) : 0;
    const float air = Math::Saturate((hop - 0.25f) / 0.6f), height = 4 * air * (1 - air);
    const float crouch = GetBump(hop, 0, 0.3f) + 0.8f * GetBump(hop, 0.8f, 1);
    const float joy = GetStep(time, 0.02f, 0.15f) - GetStep(time, 0.85f, 1);

    Pose pose = Sit(0);
    pose.folding = 1 - joy;
    pose.wing = 28 + 38 * GetWave(time, 2 * kHops, 0.05f);
    pose.tip = 28 * GetWave(time, 2 * kHops, 0.25f);
    pose.body.y += 0.3f * height - 0.06f * crouch;
    pose.swelling = -0.08f * height + 0.08f * crouch;
    pose.leg.y = 0.3f * height;
    pose.footAngle = -50 * height;
    pose.headAngles = {-4 + 22 * joy, 0, 10 * joy * GetWave(time, kHops / 2)};
    pose.beak = joy * (20 + 14 * GetWave(time, 2 * kHops));
    pose.tail = 12 * joy * GetWave(time, 2 * kHops);
    return pose;
}

template <typename Function>
bool BuildClip(AnimBank& bank, uint32_t number, const char* name, uint32_t length, Function getPose) {
    constexpr uint32_t kStep = 2;
    Clip clip(name);
    for (uint32_t frame = 0; frame <= length; frame += kStep)
        clip.AddPose(frame, getPose(float(frame) / float(length)));
    return clip.Save(bank, number);
}

constexpr Sculpture::Finish GetSoftFinish(const char* joint, int sides = 16) {
    return {.sides = sides, .smoothAngle = 75, .joint = joint};
}

void AddBody(Sculpture& gull) {
    gull.Place({0, 0.5f, 0}, {102, 0, 0}, {1.08f, 1, 1.03f});
    gull.Turn(kFeathers,
              {{0, -0.42f},
               {0.15f, -0.39f},
               {0.25f, -0.31f},
               {0.31f, -0.18f},
               {0.325f, -0.03f},
               {0.3f, 0.12f},
               {0.24f, 0.27f},
               {0.16f, 0.4f},
               {0.08f, 0.48f},
               {0, 0.52f}},
              GetSoftFinish("Body", 20));
    // The grey of its wings goes on over its back.
    gull.Place({0, 0.555f, 0.05f}, {100, 0, 0}, {0.97f, 1, 0.95f});
    gull.Turn(kMantle,
              {{0, -0.3f},
               {0.15f, -0.26f},
               {0.25f, -0.17f},
               {0.3f, -0.03f},
               {0.29f, 0.1f},
               {0.22f, 0.25f},
               {0.12f, 0.36f},
               {0, 0.41f}},
              GetSoftFinish("Body", 20));
    gull.Place({0, 0.54f, 0.34f}, {92, 0, 0}, {1, 1, 0.22f});
    gull.Turn(kFeathers, {{0.08f, 0}, {0.15f, 0.15f}, {0.18f, 0.28f}, {0.12f, 0.35f}, {0, 0.37f}},
              GetSoftFinish("Tail", 12));
    gull.Place({0, 0.6f, -0.16f}, {-18, 0, 0});
    gull.Turn(kFeathers, {{0.2f, -0.1f}, {0.225f, 0.02f}, {0.225f, 0.12f}, {0.2f, 0.24f}},
              {.sides = 16, .smoothAngle = 75, .joint = "Body", .nextJoint = "Head", .bend = 0.2f});
}

/// A cut through the beak: its place, half its width, and how far it goes up and down.
struct BeakRing {
    float y, z, width, up, down;
};
void AddBeak(Sculpture& gull, const char* joint, std::initializer_list<BeakRing> rings) {
    constexpr int kSides = 12;
    std::vector<Sculpture::Row> rows;
    for (const BeakRing& ring : rings) {
        Sculpture::Row& row = rows.emplace_back();
        for (int side = 0; side <= kSides; ++side) {
            const float angle = 2 * Math::kPi * float(side % kSides) / kSides;
            const float height = std::sin(angle) * (std::sin(angle) > 0 ? ring.up : ring.down);
            row.push_back({ring.width * std::cos(angle), ring.y + height, ring.z});
        }
    }
    gull.Place({});
    gull.Skin(kBeak, rows, {.smoothAngle = 55, .joint = joint});
}

void AddHead(Sculpture& gull) {
    gull.Place({0, 0.84f, -0.29f}, {}, {1, 0.97f, 1});
    gull.Ball(kFeathers, 0.25f, GetSoftFinish("Head", 20));
    // Two feathers that never lie flat.
    for (const float angle : {28.f, 52.f}) {
        gull.Place({0, 1.05f, -0.26f}, {angle, angle - 40, 0}, {1, 1, 0.6f});
        gull.Turn(kFeathers, {{0.03f, 0}, {0.03f, 0.06f}, {0, 0.14f}}, GetSoftFinish("Head", 8));
    }

    AddBeak(gull, "Head",
            {{0.85f, -0.46f, 0.095f, 0.1f, 0.03f},
             {0.85f, -0.58f, 0.085f, 0.095f, 0.03f},
             {0.845f, -0.69f, 0.065f, 0.085f, 0.03f},
             {0.82f, -0.78f, 0.045f, 0.08f, 0.03f},
             {0.79f, -0.825f, 0.025f, 0.05f, 0.03f},
             {0.755f, -0.825f, 0, 0, 0}});
    AddBeak(gull, "Beak",
            {{0.835f, -0.46f, 0.08f, 0, 0.075f},
             {0.83f, -0.6f, 0.07f, 0, 0.07f},
             {0.825f, -0.72f, 0.045f, 0, 0.05f},
             {0.82f, -0.77f, 0, 0, 0}});
    gull.Place({0, 0.79f, -0.66f}, {}, {2.7f, 1, 1.3f});
    gull.Turn(kSpot, {{0, -0.024f}, {0.024f, -0.01f}, {0.024f, 0.01f}, {0, 0.024f}},
              GetSoftFinish("Beak", 10));

    for (const float side : {-1.f, 1.f}) {
        gull.Place({0.166f * side, 0.91f, -0.42f}, {}, {0.8f, 1.12f, 0.95f});
        gull.Ball(kEyes, 0.075f, GetSoftFinish("Eyes"));
        gull.Place({0.2f * side, 0.928f, -0.472f});
        gull.Ball(kSparkle, 0.023f, GetSoftFinish("Eyes", 8));
        // The lids of a bird of some importance.
        gull.Place({0.163f * side, 0.92f, -0.415f}, {-4, 0, 3 * side}, {0.85f, 1, 1});
        gull.Turn(kLids, {{0.08f, 0.05f}, {0.072f, 0.064f}, {0.045f, 0.086f}, {0, 0.096f}},
                  GetSoftFinish("Head"));
    }
}

/// A point of a wing's skin: `span` goes from the shoulder to the tip, `chord` from the trailing edge
/// forwards.
Vector3 GetWingPoint(float span, float chord, float height) {
    const auto getRound = [](float place) {
        return std::sqrt(std::max(1 - std::pow(std::max(place, 0.f), 2.5f), 0.f));
    };
    const float round = getRound((span - 0.5f) / 0.5f) * getRound((0.16f - span) / 0.16f);
    const float middle = -0.03f - 0.12f * std::sin(span * 2.2f) + 0.2f * span * span;
    const float width = (0.46f - 0.12f * span) * round;
    // The trailing edge shows the ends of the feathers.
    const float feathers =
        0.05f * std::abs(std::sin(span * 8 * Math::kPi)) * round * (1 - chord) * (1 - chord);
    const float thickness =
        0.055f * (1 - 0.5f * span) * std::sqrt(std::max(4 * chord * (1 - chord), 0.f)) * round;
    return {0.06f + 1.14f * span, 0.6f + 0.05f * std::sin(span * Math::kPi) + thickness * height,
            middle + width * (0.5f - chord) + feathers};
}

void AddWing(Sculpture& gull, float side) {
    const auto add = [&](const Paint& paint, const Vector2& span, const Vector2& chord, float height) {
        const int rowCount = int(32 * (span.y - span.x)), columnCount = 5;
        std::vector<Sculpture::Row> rows;
        for (int row = 0; row <= rowCount; ++row) {
            Sculpture::Row& points = rows.emplace_back();
            for (int i = 0; i <= columnCount; ++i) {
                const int column = side * height > 0 ? i : columnCount - i;
                const Vector3 point =
                    GetWingPoint(span.x + (span.y - span.x) * float(row) / float(rowCount),
                                 chord.x + (chord.y - chord.x) * float(column) / float(columnCount), height);
                points.push_back(point * Vector3(side, 1, 1));
            }
        }
        gull.Skin(paint, rows,
                  {.smoothAngle = 60,
                   .joint = side > 0 ? "RightWing" : "LeftWing",
                   .nextJoint = side > 0 ? "RightTip" : "LeftTip",
                   .bend = 0.25f});
    };
    constexpr float kTip = 0.6875f;
    gull.Place({});
    add(kFeathers, {0, kTip}, {0, 0.25f}, 1);
    add(kMantle, {0, kTip}, {0.25f, 1}, 1);
    add(kFeathers, {0, kTip}, {0, 1}, -1);
    add(kTips, {kTip, 1}, {0, 1}, 1);
    add(kTips, {kTip, 1}, {0, 1}, -1);
}

void AddFoot(Sculpture& gull, float side) {
    const char* const leg = side > 0 ? "RightLeg" : "LeftLeg";
    const char* const foot = side > 0 ? "RightFoot" : "LeftFoot";
    gull.Place({0.11f * side, 0, 0});
    gull.Turn(kBeak, {{0.026f, 0.03f}, {0.026f, 0.12f}, {0.03f, 0.3f}},
              {.sides = 8, .joint = leg, .nextJoint = foot, .bend = 0.06f});
    gull.Sheet(kBeak,
               {{0, 0.03f, 0.06f},
                {-0.1f, 0.01f, -0.12f},
                {-0.045f, 0.015f, -0.12f},
                {0, 0.01f, -0.17f},
                {0.045f, 0.015f, -0.12f},
                {0.1f, 0.01f, -0.12f}},
               {.joint = foot});
}

}  // namespace

bool BuildGull() {
    const auto skeleton = MakeResource<GFXSkeleton>(Resource::kSkeleton, "Gull");
    for (const JointPlace& place : kJoints) {
        GFXSkeleton::Joint joint;
        joint.name = place.name;
        joint.translation = place.place;
        if (place.parent) {
            joint.parentKey = GFXSkeleton::GetKey(place.parent);
            joint.translation -= FindJoint(place.parent).place;
        }
        skeleton->AddJoint(joint);
    }

    const auto bank = MakeResource<AnimBank>(Resource::kAnimBank, "Gull");
    const bool hasClips = BuildClip(*bank, 0, "Fly", 104, Fly) &&
                          BuildClip(*bank, 1, "Strain", 108, Strain) &&
                          BuildClip(*bank, 2, "Glide", 240, Glide) && BuildClip(*bank, 3, "Sit", 480, Sit) &&
                          BuildClip(*bank, 4, "Cheer", 120, Cheer);

    Sculpture gull;
    AddBody(gull);
    AddHead(gull);
    for (const float side : {-1.f, 1.f}) {
        AddWing(gull, side);
        AddFoot(gull, side);
    }
    return hasClips && skeleton->Save() && bank->Save() &&
           gull.Save("Gull", {.aiModel = "Gull", .skeleton = skeleton, .clips = bank});
}

}  // namespace HarbourLight
