#include <functional>
#include <ostream>

#include "EngineCore/HighLevel/Object/ObjectOccluderAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "tests/Support/OverlayTest.h"

namespace Corvane::EngineCore {

using Edition = SceneEditionManager;
using Testing::Extent;
using Testing::Picture;

namespace {

/// A kind of objects, and where one that stands at (2, 1, 0) is seen.
struct Kind {
    const char* name;
    Object::Type type;
    std::function<void(Object&)> setUp;
    Extent extent;
};

void SetUpEmitter(Object& object, GFXParticleSystem::EmitterType type, float first, float second) {
    const Ref<GFXParticleSystem> system = GFXParticleSystem::Create();
    system->emitterType = type;
    system->emitterParameters[0] = first;
    system->emitterParameters[1] = second;
    system->maxCount = 0;
    object.GetSfxAttributes()->CreateParticleEmitter(system);
}

void SetUpSensor(Object& object, ObjectSensorShapeType shape) {
    ObjectSensorAttributes& sensors = *object.GetSensorAttributes();
    sensors.CreateSensor();
    sensors.SetSensorShapeTypeAt(0, shape);
    sensors.SetSensorLocalBoxAt(0, shape == kSensorShapeBox ? Box{{0, 0, -0.1f}, {1, 0.5f, 0.1f}} : Box{});
}

/// Turns the object so that its direction, which goes away from the viewer, goes down.
void LookDown(Object& object) {
    object.GetTransform().Target(object.GetTransform().ComputeGlobalTranslation() - Vector3(0, 1, 0),
                                 {0, 0, 1}, 1, Space::kGlobal);
}

const Kind kKinds[] = {
    {"Helper", Object::kTypeDummy, [](Object&) {}, {1.95f, 0.95f, 2.05f, 1.05f}},
    {"Camera", Object::kTypeCamera, [](Object&) {}, {1.8f, 1, 2.15f, 1.6f}},
    {"Group", Object::kTypeGroup, [](Object&) {}, {1.9f, 0.9f, 2.1f, 1.1f}},
    {"PointLight",
     Object::kTypeLight,
     [](Object& object) {
         object.GetLightAttributes()->type = ObjectLightAttributes::kPoint;
         object.GetTransform().SetScale({0.5f, 0.5f, 0.5f});
     },
     {1.5f, 0.5f, 2.5f, 1.5f}},
    {"DirectionalLight",
     Object::kTypeLight,
     [](Object& object) {
         object.GetLightAttributes()->type = ObjectLightAttributes::kDirectional;
         LookDown(object);
     },
     {1.8f, 0, 2.2f, 1}},
    {"Cone",
     Object::kTypeSfx,
     [](Object& object) {
         SetUpEmitter(object, GFXParticleSystem::kCone, std::atan(0.5f), 0);
         LookDown(object);
     },
     {1.5f, 0, 2.5f, 1.1f}},
    {"Disc",
     Object::kTypeSfx,
     [](Object& object) { SetUpEmitter(object, GFXParticleSystem::kDisc, 0, 0.7f); },
     {1.3f, 0.3f, 2.7f, 1.7f}},
    {"Trail",
     Object::kTypeSfx,
     [](Object& object) {
         object.GetSfxAttributes()->CreatePolygonTrail(nullptr)->anchors[1] = {1, 0.5f, 0};
     },
     {2, 1, 3, 1.5f}},
    {"SphereSensor",
     Object::kTypeSensor,
     [](Object& object) { SetUpSensor(object, kSensorShapeSphere); },
     {1, 0, 3, 2}},
    {"BoxSensor",
     Object::kTypeSensor,
     [](Object& object) { SetUpSensor(object, kSensorShapeBox); },
     {2, 1, 3, 1.5f}},
    {"CylinderSensor",
     Object::kTypeSensor,
     [](Object& object) {
         SetUpSensor(object, kSensorShapeCylinder);
         object.GetTransform().SetScale({0.3f, 0.3f, 1});
         LookDown(object);
     },
     {1.7f, 0.5f, 2.3f, 1.5f}},
    {"Occluder",
     Object::kTypeOccluder,
     [](Object& object) {
         object.GetOccluderAttributes()->AddTriangle({0, 0, 0}, {1, 0, 0}, {0, 1, 0});
         object.GetOccluderAttributes()->ComputeLocalBoundingBox();
     },
     {2, 1, 3, 2}},
    {"Reflector", Object::kTypeReflector, [](Object&) {}, {1, 0, 3, 2}},
    {"Projector",
     Object::kTypeProjector,
     [](Object& object) {
         object.GetProjectorAttributes()->SetPerspFov(std::atan(0.5f));
         object.GetProjectorAttributes()->SetClipMax(1);
         LookDown(object);
     },
     {1.45f, 0, 2.6f, 1}},
};

void PrintTo(const Kind& kind, std::ostream* stream) {
    *stream << kind.name;
}

/// How much a picture differs from one without anything.
float GetDifference(const Picture& picture) {
    float sum = 0;
    for (const uint32_t pixel : picture.pixels) {
        for (const int shift : {24, 16, 8})
            sum += std::abs(float(pixel >> shift & 0xFF) - float(Extent::kBackground >> shift & 0xFF));
    }
    return sum;
}

class RendererEditionManagerObjectsTest : public Testing::OverlayTest,
                                          public ::testing::WithParamInterface<Kind> {};

}  // namespace

TEST_P(RendererEditionManagerObjectsTest, ShowsThemWhereTheyAre) {
    const Kind& kind = GetParam();
    Object* object = AddVisible(kind.type, {2, 1, 0});
    kind.setUp(*object);
    object->Update(true);
    const uint32_t filter = kind.type ? kind.type << 1 : Edition::kDisplayFilterHelpers;

    GetEdition().SetDisplayFilter(filter);
    const Picture picture = Draw();
    EXPECT_EQ(Extent(picture), kind.extent);
    GetEdition().SelectObject(object, true);
    EXPECT_GT(GetDifference(Draw()), GetDifference(picture) * 1.1f);

    constexpr uint32_t kKinds = 0x7FF;
    GetEdition().SetDisplayFilter(kKinds & ~filter);
    EXPECT_EQ(Extent(Draw()), Extent());
    GetEdition().SetDisplayFilter(filter);
    object->SetStatus(Object::kStatusVisible, false);
    EXPECT_EQ(Extent(Draw()), Extent());
}

INSTANTIATE_TEST_SUITE_P(Kinds, RendererEditionManagerObjectsTest, ::testing::ValuesIn(kKinds),
                         [](const auto& info) { return info.param.name; });

}  // namespace Corvane::EngineCore
