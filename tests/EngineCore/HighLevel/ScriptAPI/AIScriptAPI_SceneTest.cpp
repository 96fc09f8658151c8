#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_SceneTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_SceneTest() : ScriptTest(AIScriptAPI_Scene) {
        m_folder.Write("Scenes/x", "");
        m_scene->Save();
        m_scene->Load();
        m_game->AddReferencedScene("Level", 0);
        Name("s", m_scene.Get());
    }

    /// One that scripts have made.
    Object* MakeObject() {
        Object* object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        m_scene->AddObject(object);
        return object;
    }

    const Ref<Scene> m_scene =
        Ref<Scene>::Adopt(Kernel::GetInstance()->GetSceneFactory()->CreatePersistantScene("Level"));
};
SCRIPT_TESTS(AIScriptAPI_SceneTest);

TEST_P(AIScriptAPI_SceneTest, ListsObjectsAndTags) {
    Object* old = m_scene->CreateObject(Object::kTypeDummy);
    Object *a = MakeObject(), *b = MakeObject();
    Name("old", old);
    Name("a", a);
    Name("b", b);
    Testing::LogCapture log;
    Expect({
        {"scene.getName ( s ), scene.getName ( nil )", "'Level', ''"},
        {"scene.getObjectCount ( s ), scene.getObjectAt ( s, -1 ), scene.getObjectAt ( s, 1.9 )",
         "3, old, a"},
        {"scene.getObjectAt ( s, 3 )", "nil"},
        {"scene.setRuntimeObjectTag ( s, old, 't' ), scene.setRuntimeObjectTag ( s, a, '' )", "false, true"},
        {"scene.setRuntimeObjectTag ( s, a, 'bb' ), scene.setRuntimeObjectTag ( s, b, 'c' )", "true, true"},
        {"scene.setRuntimeObjectTag ( s, b, 'bb' )", "false"},
        {"scene.getTaggedObjectCount ( s ), scene.getTaggedObjectTagAt ( s, 0 )", "2, 'c'"},
        {"scene.getTaggedObjectAt ( s, 1 ), scene.getTaggedObjectAt ( s, 2 )", "a, nil"},
        {"scene.getTaggedObject ( s, 'c' ), scene.getTaggedObject ( s, 'd' )", "b, nil"},
        {"scene.getObjectTag ( s, a ), scene.getObjectTag ( s, old )", "'bb', ''"},
        {"scene.setRuntimeObjectTag ( s, a, nil )", "true"},
        {"scene.getObjectTag ( s, a )", "''"},
    });
    EXPECT_EQ(log.Take().back().second, "Tag 'bb' already in use");
}

TEST_P(AIScriptAPI_SceneTest, MakesObjects) {
    Expect(
        {{"scene.createRuntimeObject ( s, '' ), scene.createRuntimeObject ( s, 'Missing' )", "handle, nil"}});
    Object* object = m_scene->GetObjectList(Object::kTypeAny)[0];
    EXPECT_TRUE(object->IsVisible());
    Object* parent = MakeObject();
    parent->CreateAttributes(Object::kTypeGroup);
    parent->GetGroupAttributes()->AddSubObject(object, true);
    Name("o", object);
    Expect({{"scene.destroyRuntimeObject ( s, o )", ""}});
    EXPECT_FALSE(parent->HasType(Object::kTypeGroup));
    EXPECT_TRUE(object->HasRuntime(Object::kRuntimeBeingDestroyed));
}

TEST_P(AIScriptAPI_SceneTest, CombinesAGroup) {
    const auto makeBox = [&](float x) {
        const auto mesh = Ref<GFXMesh>::Adopt(
            static_cast<GFXMesh*>(ResourceFactory::GetInstance()->CreateTemporaryResource(Resource::kMesh)));
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {0, 0, 0});
        Object* object = MakeObject();
        object->CreateAttributes(Object::kTypeShape);
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(mesh);
        object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
        object->GetTransform().SetTranslation({x, 0, 0}, Space::kGlobal);
        object->SetStatus(Object::kStatusVisible, true);
        return object;
    };
    Object* group = MakeObject();
    group->SetStatus(Object::kStatusVisible, true);
    group->CreateAttributes(Object::kTypeGroup);
    for (const float x : {-5.0f, 5.0f}) group->GetGroupAttributes()->AddSubObject(makeBox(x), true);
    Object* member = group->GetGroupAttributes()->GetSubObjects()[0];
    member->CreateAttributes(Object::kTypeSensor);
    member->GetSensorAttributes()->CreateSensor();
    Name("g", group);
    EXPECT_EQ(Call("scene.combineRuntimeObjectsGroup ( s, g )"), "handle");
    Object* combined = m_scene->GetObjectList(Object::kTypeShape).GetLast();
    const GFXMesh* mesh = combined->GetShapeAttributes()->GetMeshInstance()->GetMesh();
    EXPECT_EQ(mesh->GetSubsetCount(), 1u);
    EXPECT_FLOAT_EQ(mesh->GetBoundingBox().min.x, -5.5f);
    EXPECT_FLOAT_EQ(mesh->GetBoundingBox().max.x, 5.5f);
    const ObjectSensorAttributes& sensors = *combined->GetSensorAttributes();
    ASSERT_EQ(sensors.GetSensors().GetCount(), 1u);
    EXPECT_FLOAT_EQ(sensors.GetSensorSphereAt(0).center.x, -5);

    // What acts by itself, or looks different, can't become part of something else.
    GFXMeshInstance& look = *member->GetShapeAttributes()->GetMeshInstance();
    const std::function<void(bool)> changes[] = {
        [&](bool on) { on ? void(member->CreateAIController()) : member->DestroyAIController(); },
        [&](bool on) { look.SetOpacity(on ? 100 : 255); },
        [&](bool on) { look.SetOption(GFXMeshInstance::kPointBillboard, on); },
        [&](bool on) { member->SetStatus(Object::kStatusVisible, !on); }};
    for (const auto& change : changes) {
        change(true);
        Name("g", group);
        EXPECT_EQ(Call("scene.combineRuntimeObjectsGroup ( s, g )"), "nil");
        change(false);
    }
    // A group may be built out of sight, as a whole or by its members.
    for (const bool isHidden : {false, true}) {
        group->SetStatus(Object::kStatusVisible, !isHidden);
        group->GetGroupAttributes()->SetAllSubObjectsVisible(isHidden);
        Name("g", group);
        EXPECT_EQ(Call("scene.combineRuntimeObjectsGroup ( s, g )"), "handle");
        EXPECT_FALSE(m_scene->GetObjectList(Object::kTypeShape).GetLast()->IsVisible());
    }
    member->SetStatus(Object::kStatusVisible, false);
    Name("g", group);
    EXPECT_EQ(Call("scene.combineRuntimeObjectsGroup ( s, g )"), "nil");
}

TEST_P(AIScriptAPI_SceneTest, SendsEventsToAll) {
    const Ref<AIModel> guard = CreateModel("Guard", {}, {"onNoise"}),
                       sleeper = CreateModel("Sleeper", {}, {});
    for (AIModel* model : {guard.Get(), guard.Get(), sleeper.Get()}) {
        Object* object = MakeObject();
        object->CreateAIController();
        object->GetAIController()->AddAIInstance(model);
    }
    const auto send = [&](const char* model) {
        Name("s", m_scene.Get());
        Call(std::string("scene.sendEventToAllObjects ( s, '") + model + "', 'onNoise', 1 )");
        m_game->GetMessageManager()->FlushAIMessages();
        return TakeTrace();
    };
    send("");
    EXPECT_EQ(send("*"), "onNoise onNoise");
    EXPECT_EQ(send("Guard"), "onNoise onNoise");
    EXPECT_EQ(send("Sleeper"), "");
    EXPECT_EQ(send("**"), "");
}

TEST_P(AIScriptAPI_SceneTest, KeepsItsLook) {
    Expect({
        {"scene.setBackgroundOpacity ( s, 0.2 )", ""},
        {"scene.setBackgroundColor ( s, 1, 2, -1 )", ""},
        {"scene.getBackgroundColor ( s )", "1, 1, 0"},
        {"scene.getBackgroundOpacity ( s ), scene.getBackgroundOpacity ( nil )", "0.2, 1"},
        {"scene.setColorLevels ( s, 3, 3, 3, 3 )", ""},
        {"scene.getColorLevels ( s )", "2, 2, 2, 1"},
        {"scene.setColorContrast ( s, 500 )", ""},
        {"scene.getColorContrast ( s )", "100"},
        {"scene.setFogDensity ( s, -3 )", ""},
        {"scene.getFogDensity ( s ), scene.getFogDensity ( nil )", "-3, 0"},
        {"scene.setBackgroundTexture ( s, 'Missing' )", ""},
        {"scene.setSkyBoxFaceMap ( s, 256, 'Missing' )", ""},
        {"scene.getDynamicShadowsMaxDistance ( nil )", "3.40282e+38"},
    });
}

TEST_P(AIScriptAPI_SceneTest, HasAnOcean) {
    Expect({
        {"scene.setOceanSurfaceColor ( s, 1, 0, 0 )", ""},
        {"scene.getOceanSurfaceColor ( s )", "0, 0, 0"},
        {"scene.getOceanHeight ( s, 1, 2 )", "0"},
        {"scene.getOceanNormal ( s, 1, 2 )", "0, 1, 0"},
        {"scene.createOcean ( nil, 64, 1, 4 ), scene.createOcean ( s, 48, 1, 4 )", "false, false"},
        {"scene.createOcean ( s, 65600, 1, 4 )", "true"},
        {"scene.getOceanSurfaceColor ( s )", "1, 1, 1"},
        {"scene.setOceanSurfaceColor ( s, 1, 0, 0 )", ""},
        {"scene.setOceanSurfaceColorFactor ( s, 0.2 )", ""},
        {"scene.getOceanSurfaceColorFactor ( s )", "0.2"},
        {"scene.setOceanSurfaceColorFactor ( s, 7 )", ""},
        {"scene.getOceanSurfaceColor ( s )", "1, 0, 0"},
        {"scene.getOceanSurfaceColorFactor ( s )", "1"},
        {"scene.setOceanWavesAmplitude ( s, 0 )", ""},
        {"scene.setOceanWavesMeanHeight ( s, -3 )", ""},
        {"scene.getOceanHeight ( s, 1, 2 ), scene.getOceanHeight ( nil, 1, 2 )", "-3, 0"},
        {"scene.setOceanReflectorBias ( s, 0.5 )", ""},
        {"scene.setOceanFoamMap ( s, 'Missing' )", ""},
        {"scene.destroyOcean ( s )", ""},
        {"scene.getOceanWavesMeanHeight ( s ), scene.getOceanReflectorBias ( s )", "-3, 0.5"},
        {"scene.getOceanSurfaceColorMaxDistance ( s )", "0"},
    });
}

TEST_P(AIScriptAPI_SceneTest, SetsUpItsPhysics) {
    Expect({
        {"scene.getDynamicsTimeStep ( nil ), scene.getDynamicsIterationsPerStep ( nil )", "0.00833333, 10"},
        {"scene.setDynamicsIterationsPerStep ( s, 250 )", ""},
        {"scene.getDynamicsIterationsPerStep ( s )", "100"},
        {"scene.setDynamicsGravity ( s, 0, -5, 0 )", ""},
        {"scene.getDynamicsGravity ( s )", "0, -5, 0"},
        {"scene.getFirstHitColliderEx ( s, 0, 0, 0, 0, -1, 0, 10 )", "nil, 0, 0, 0, 0, 0, 0, 0, 0"},
        {"scene.getFirstHitSensor ( s, 0, 0, 0, 0, -1, 0, 10 )", "nil, 0, 0"},
        {"scene.getFirstHitColliderWithIDEx ( nil, 0, 0, 0, 0, -1, 0, 10, 1 )", "nil, 0, 0, 0, 0, 0, 0, 0"},
        {"scene.launchRay ( s, 0, 0, 0, 0, -1, 0, 10 )", "false, 0, 0, 0, 0, 0, 0, 0"},
    });
}

TEST_P(AIScriptAPI_SceneTest, HasATerrain) {
    const std::vector<Row> none = {
        {"scene.getTerrainHeight ( s, 0, 0 ), scene.getTerrainNormal ( s, 0, 0 )", "nil, 0, 1, 0"},
        {"scene.getTerrainStatus ( s ), scene.getTerrainStatus ( nil )", "-1, -1"},
        {"scene.getTerrainVegetationLayerCount ( s )", "0"},
        {"scene.setTerrainVegetationLayerVisible ( s, 0, false )", ""},
        {"scene.getFirstHitTerrainChunk ( s, 0, 9, 0, 0, -1, 0, 20 )", "nil, 0, 0"},
    };
    Expect(none);
    Terrain& terrain = Testing::AddLandscape(*m_scene, {.columns = 2}, [](float x, float) { return x; });
    for (int i = 0; i < 2; ++i) terrain.GetVegetationLayers().AddEmpty();
    terrain.settings.flags = Terrain::kIsCollider;
    Expect({
        {"scene.getTerrainHeight ( s, 2, 0 ), scene.getTerrainHeight ( s, 17, 0 )", "2, nil"},
        {"scene.getTerrainNormal ( s, 17, 0 )", "0, 1, 0"},
        {"scene.getTerrainStatus ( s )", "1"},
        {"scene.getTerrainVegetationLayerCount ( s )", "2"},
        {"scene.getFirstHitTerrainChunk ( s, 1, 9, 1, 0, -1, 0, 20 )", "1, 8, 0"},
        {"scene.getFirstHitTerrainChunk ( s, 1, 9, 1, 0, -2, 0, 5 )", "nil, 0, 0"},
        {"scene.setTerrainTextureFilteringMode ( s, 258 )", ""},
        {"scene.setTerrainLODSwitchThreshold ( s, -3 )", ""},
        {"scene.setTerrainVegetationLayerVisible ( s, -1, false )", ""},
        {"scene.setTerrainVegetationLayerVisible ( s, 2, false )", ""},
        {"scene.setTerrainVegetationLayerMaxVisibleInstances ( s, 1, -5 )", ""},
        {"scene.setTerrainVegetationLayerTextureFilteringMode ( s, 1, 0 )", ""},
    });
    EXPECT_NEAR(std::stof(Call("scene.getTerrainNormal ( s, 2, 0 )")), -0.707f, 0.01f);
    EXPECT_EQ(terrain.settings.textureFilteringMode, 2);
    EXPECT_EQ(terrain.settings.nodeScreenSizeThreshold, -3);
    const auto& layers = terrain.GetVegetationLayers();
    EXPECT_EQ(layers[0].flags, TerrainVegetationLayer::kHidden);
    EXPECT_EQ(layers[0].maxVisibleInstances, 1000000u);
    EXPECT_EQ(layers[1].flags, 0);
    EXPECT_EQ(layers[1].maxVisibleInstances, 0u);
    EXPECT_EQ(layers[1].textureFilteringMode, 0);
    Expect({{"scene.setTerrainVegetationLayerVisible ( s, 0, true )", ""}});
    EXPECT_EQ(layers[0].flags, 0);
    m_scene->DestroyTerrain();
    Expect(none);
}

}  // namespace

}  // namespace Corvane::EngineCore
