#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <cfloat>
#include <cmath>

#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/AIModelFunctions.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_Scene.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/Terrain/Terrain.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

/// Functions may ask for the physics of a scene in its place.
static SceneDynamicsManager* ReadArgument(ArgumentType<SceneDynamicsManager&>, const ScriptCall& call,
                                          uint32_t& position) {
    const Scene* scene = ReadArgument(ArgumentType<Scene*>(), call, position);
    return scene ? scene->GetDynamicsManager() : nullptr;
}

/// Or for its terrain.
static Terrain* ReadArgument(ArgumentType<Terrain&>, const ScriptCall& call, uint32_t& position) {
    const Scene* scene = ReadArgument(ArgumentType<Scene*>(), call, position);
    return scene ? scene->GetTerrain() : nullptr;
}

namespace {

// Settings, each found through one member after the other.

template <auto kFirst, auto... kOthers>
auto& Find(auto& whole) {
    if constexpr (sizeof...(kOthers) > 0)
        return Find<kOthers...>(whole.*kFirst);
    else
        return whole.*kFirst;
}
template <typename T, auto... kPath>
constexpr auto Set = [](Scene& scene, T value) { Find<kPath...>(scene.GetSettings()) = value; };
template <typename T, auto... kPath>
constexpr auto Get = [](const Scene& scene) -> T { return Find<kPath...>(scene.GetSettings()); };

/// A colour and how much it counts.
template <auto kEffect>
constexpr auto SetEffect = [](Scene& scene, float red, float green, float blue, float factor) {
    auto& effect = scene.GetSettings().*kEffect;
    effect.master = factor;
    effect.red = red;
    effect.green = green;
    effect.blue = blue;
};
template <auto kEffect>
constexpr auto GetEffect = [](const Scene& scene) {
    const auto& effect = scene.GetSettings().*kEffect;
    return std::tuple<float, float, float, float>(effect.red, effect.green, effect.blue, effect.master);
};

using Settings = SceneSettings;
using TextureName = NamedResource<GFXTexture, Resource::kTexture>;

void SetBackgroundAddressing(Scene& scene, uint8_t modeU, uint8_t modeV) {
    scene.GetSettings().background.wrapU = modeU;
    scene.GetSettings().background.wrapV = modeV;
}

void SetSkyBoxFace(Scene& scene, uint8_t face, const TextureName& texture) {
    constexpr Settings::SkyBox::Face kFaces[] = {Settings::SkyBox::kNegativeZ, Settings::SkyBox::kPositiveX,
                                                 Settings::SkyBox::kPositiveZ, Settings::SkyBox::kNegativeX,
                                                 Settings::SkyBox::kPositiveY, Settings::SkyBox::kNegativeY};
    if (face < std::size(kFaces)) scene.GetSettings().skyBox.textures[kFaces[face]] = texture.resource;
}

// Users, objects and tags.

GamePlayer* GetUserAt(const Scene& scene, uint32_t index, Game& game) {
    return index < scene.GetPlayers().GetCount() ? game.GetPlayer(scene.GetPlayers().GetKeyAt(index))
                                                 : nullptr;
}

Object* GetObjectAt(const Scene& scene, uint32_t index) {
    const Array<Object*>& objects = scene.GetObjectList(Object::kTypeAny);
    return index < objects.GetCount() ? objects[index] : nullptr;
}

Object* GetTaggedObjectAt(const Scene& scene, uint32_t index) {
    const auto& tags = scene.GetObjectTags();
    return index < tags.GetCount() ? tags.GetValueAt(index).Get() : nullptr;
}
String GetTagAt(const Scene& scene, uint32_t index) {
    const auto& tags = scene.GetObjectTags();
    return index < tags.GetCount() ? tags.GetKeyAt(index) : String();
}
Object* GetTaggedObject(const Scene& scene, const String& tag) {
    const Ref<Object>* object = scene.GetObjectTags().Get(tag);
    return object ? object->Get() : nullptr;
}
String GetTag(const Scene& scene, const Object& object) {
    return object.GetScene() == &scene ? scene.GetTagOfObject(&object) : String();
}

bool IsRuntimeObject(const Object& object) {
    return object.GetID() & Object::kRuntimeIDBit;
}

void RemoveTag(Scene& scene, const Object& object) {
    const String tag = scene.GetTagOfObject(&object);
    if (!tag.IsEmpty()) scene.RemoveObjectTag(tag);
}
bool SetTag(Scene& scene, const Object& object, const String& tag) {
    if (!IsRuntimeObject(object) || object.GetScene() != &scene) return false;
    if (!tag.IsEmpty()) return scene.AddObjectTag(tag, object.GetID());
    RemoveTag(scene, object);
    return true;
}

// Objects that scripts make.

Object* AddToScene(Scene& scene, Object* object) {
    if (object) scene.AddObject(object);
    return object;
}

Object* CreateObject(Scene& scene, const String& modelName, Game& game) {
    if (modelName.IsEmpty()) {
        Object* object = game.CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        if (object) object->SetStatus(Object::kStatusVisible, true);
        return AddToScene(scene, object);
    }
    ObjectModelFactory* models = ObjectModel::GetFactory();
    const auto model = Ref<ObjectModel>::Adopt(models->GetObjectModel(BuildFullResourceName(modelName)));
    return model ? AddToScene(scene, game.CreateRuntimeObject(model, Game::kNextRuntimeObjectID)) : nullptr;
}

void DestroyObject(Scene& scene, Object& object, Game& game, const ScriptCall& call) {
    if (!IsRuntimeObject(object))
        return call.Hint("did nothing: the object belongs to the scene; object.setVisible hides it");
    RemoveTag(scene, object);
    object.LeaveParent(false);
    game.DestroyRuntimeObject(object.GetID(), true, true);
}

Object* CombineGroup(Scene& scene, Object& group, Game& game) {
    if (!IsRuntimeObject(group)) return nullptr;
    return AddToScene(scene, game.CombineRuntimeObjectGroup(&group, Game::kNextRuntimeObjectID));
}

// Events.

void SendToAllUsers(Scene& scene, const char* model, const char* event, MoreArguments arguments, Game& game) {
    BeginEvent(game, event, arguments, Log::Warning)
        .SendAIMessage(&scene, model, MessageManager::kSceneUsersEvent);
}

void SendToAllObjects(const Scene& scene, const String& model, const char* event, MoreArguments arguments,
                      Game& game) {
    const bool isForAll = model == "*";
    for (Object* object : scene.GetControllerObjectList(Object::kStatusAIController)) {
        for (const Ref<AIInstance>& instance : object->GetAIController()->GetAIInstances()) {
            const AIModel& candidate = *instance->GetModel();
            if (isForAll ? !candidate.GetHandler(event) : candidate.GetName() != model) continue;
            BeginEvent(game, event, arguments, Log::Warning)
                .SendAIMessage(object, candidate.GetLuaName().GetText(), MessageManager::kObjectEvent);
        }
    }
}

// Rays.

/// A position, a direction and a length.
struct RayArgument {
    static constexpr const char* kLetters = "nnnnnnn";
    Ray3 ray;
    float length;
};
RayArgument ReadArgument(ArgumentType<RayArgument>, const ScriptCall& call, uint32_t& position) {
    const Vector3 origin = ReadArgument(ArgumentType<Vector3>(), call, position);
    const Vector3 direction = ReadArgument(ArgumentType<Vector3>(), call, position);
    const float length = call.GetNumber(position++);
    return {Ray3(origin, direction, length), length};
}

using ColliderHit = SceneDynamicsManager::RayHit;

ColliderHit HitCollider(const SceneDynamicsManager& dynamics, const RayArgument& ray) {
    ColliderHit hit;
    return dynamics.LaunchRayOnObjectStaticGeom(ray.ray, hit) ? hit : ColliderHit();
}
ColliderHit HitColliderWithID(const SceneDynamicsManager& dynamics, const RayArgument& ray,
                              uint8_t surfaceID) {
    ColliderHit hit;
    return dynamics.LaunchRayOnObjectStaticGeomWithSurfaceID(ray.ray, surfaceID, hit) ? hit : ColliderHit();
}

using ShortHit = std::tuple<Object*, float>;
using HitWithID = std::tuple<Object*, float, uint8_t>;
using HitWithPoint = std::tuple<Object*, float, Vector3, Vector3>;
using FullHit = std::tuple<Object*, float, uint8_t, Vector3, Vector3>;

HitWithID GetFirstHitCollider(const SceneDynamicsManager& dynamics, const RayArgument& ray) {
    const ColliderHit hit = HitCollider(dynamics, ray);
    return {hit.object, hit.distance, hit.surfaceID};
}
FullHit GetFirstHitColliderEx(const SceneDynamicsManager& dynamics, const RayArgument& ray) {
    const ColliderHit hit = HitCollider(dynamics, ray);
    return {hit.object, hit.distance, hit.surfaceID, hit.point, hit.normal};
}
ShortHit GetFirstHitColliderWithID(const SceneDynamicsManager& dynamics, const RayArgument& ray,
                                   uint8_t surfaceID) {
    const ColliderHit hit = HitColliderWithID(dynamics, ray, surfaceID);
    return {hit.object, hit.distance};
}
HitWithPoint GetFirstHitColliderWithIDEx(const SceneDynamicsManager& dynamics, const RayArgument& ray,
                                         uint8_t surfaceID) {
    const ColliderHit hit = HitColliderWithID(dynamics, ray, surfaceID);
    return {hit.object, hit.distance, hit.point, hit.normal};
}
std::tuple<bool, Vector3, Vector3, float> LaunchRay(const SceneDynamicsManager& dynamics,
                                                    const RayArgument& ray) {
    const ColliderHit hit = HitCollider(dynamics, ray);
    return {hit.object != nullptr, hit.point, hit.normal, hit.distance};
}

HitWithID GetFirstHitSensorInRange(const Scene& scene, const RayArgument& ray, uint8_t minID, uint8_t maxID) {
    Object* object;
    float distance;
    uint8_t id;
    if (!scene.GetFirstHitSensorObjectWithIDInRange(ray.ray, object, distance, id, minID, maxID)) return {};
    distance = std::sqrt(distance);
    // The ray is longer than this when its direction is.
    return distance <= ray.length ? HitWithID(object, distance, id) : HitWithID();
}
HitWithID GetFirstHitSensor(const Scene& scene, const RayArgument& ray) {
    return GetFirstHitSensorInRange(scene, ray, 0, 255);
}
ShortHit GetFirstHitSensorWithID(const Scene& scene, const RayArgument& ray, uint8_t id) {
    const auto [object, distance, hitID] = GetFirstHitSensorInRange(scene, ray, id, id);
    return {object, distance};
}

std::tuple<std::optional<uint32_t>, float, uint8_t> GetFirstHitTerrainChunk(
    const SceneDynamicsManager& dynamics, const RayArgument& ray) {
    ColliderHit hit;
    if (!dynamics.LaunchRayOnTerrainStaticGeom(ray.ray, hit) || hit.distance > ray.length) return {};
    return {hit.index, hit.distance, hit.surfaceID};
}

// The terrain.

std::optional<float> GetTerrainHeight(const Terrain& terrain, float x, float z) {
    float height;
    return terrain.GetHeight(x, z, height) ? std::optional(height) : std::nullopt;
}
std::optional<Vector3> GetTerrainNormal(const Terrain& terrain, float x, float z) {
    Vector3 normal;
    return terrain.GetNormal(x, z, normal) ? std::optional(normal) : std::nullopt;
}

TerrainVegetationLayer* FindVegetationLayer(Terrain& terrain, uint32_t index) {
    auto& layers = terrain.GetVegetationLayers();
    return index < layers.GetCount() ? &layers[index] : nullptr;
}
using VegetationLayer = Found<FindVegetationLayer>;

void SetVegetationLayerVisible(const VegetationLayer& layer, bool visible) {
    constexpr uint8_t kHidden = TerrainVegetationLayer::kHidden;
    layer->flags = uint8_t(visible ? layer->flags & ~kHidden : layer->flags | kHidden);
}

constexpr ScriptFunction kFunctions[] = {
    {"getName", "sName", "hScene", Call<&Scene::GetName>},
    {"getUserCount", "nCount", "hScene", [](const Scene& scene) { return scene.GetPlayers().GetCount(); }},
    {"getUserAt", "hUser", "hScene, nIndex", Call<GetUserAt>},
    {"sendEventToAllUsers", "", "hScene, sAIModel, sEvent, ...", Call<SendToAllUsers>},
    {"sendEventToAllObjects", "", "hScene, sAIModel, sEvent, ...", Call<SendToAllObjects>},
    {"getTaggedObjectCount", "nCount", "hScene",
     [](const Scene& scene) { return scene.GetObjectTags().GetCount(); }},
    {"getTaggedObjectAt", "hObject", "hScene, nIndex", Call<GetTaggedObjectAt>},
    {"getTaggedObjectTagAt", "sTag", "hScene, nIndex", Call<GetTagAt>},
    {"getTaggedObject", "hObject", "hScene, sTag", Call<GetTaggedObject>},
    {"getObjectTag", "sTag", "hScene, hObject", Call<GetTag>},
    {"setRuntimeObjectTag", "bOK", "hScene, hObject, sTag", Call<SetTag>},
    {"createRuntimeObject", "hObject", "hScene, sModel", Call<CreateObject>},
    {"destroyRuntimeObject", "", "hScene, hObject", Call<DestroyObject>,
     "those of the scene itself stay: object.setVisible hides them"},
    {"combineRuntimeObjectsGroup", "hObject", "hScene, hGroupObject", Call<CombineGroup>},

    {"setBackgroundColor", "", "hScene, r, g, b",
     [](Scene& scene, GFXColor color) { SetRGB(scene.GetSettings().background.color, color); }},
    {"getBackgroundColor", "r, g, b", "hScene",
     Get<GFXColor, &Settings::background, &Settings::Background::color>},
    {"setBackgroundOpacity", "", "hScene, nOpacity",
     [](Scene& scene, float opacity) { SetAlpha(scene.GetSettings().background.color, opacity); }},
    {"getBackgroundOpacity", "nOpacity", "hScene",
     [](const Scene& scene) { return scene.GetSettings().background.color.GetAlpha() * (1 / 255.0f); },
     Else<1>},
    {"setBackgroundTexture", "", "hScene, sTexture",
     [](Scene& scene, const TextureName& texture) {
         if (texture.found) scene.GetSettings().background.texture = texture.resource;
     }},
    {"setBackgroundTextureUVOffset", "", "hScene, nOffsetU, nOffsetV",
     Set<Vector2, &Settings::background, &Settings::Background::uvOffset>},
    {"setBackgroundTextureUVScale", "", "hScene, nScaleU, nScaleV",
     Set<Vector2, &Settings::background, &Settings::Background::uvScale>},
    {"setBackgroundTextureAddressingMode", "", "hScene, kAddressingModeU, kAddressingModeV",
     Call<SetBackgroundAddressing>},
    {"setBackgroundTextureFilteringMode", "", "hScene, kFilteringMode",
     Set<uint8_t, &Settings::background, &Settings::Background::filteringMode>},
    {"setSkyBoxColor", "", "hScene, r, g, b", Set<GFXColor, &Settings::skyBox, &Settings::SkyBox::color>},
    {"getSkyBoxColor", "r, g, b", "hScene", Get<GFXColor, &Settings::skyBox, &Settings::SkyBox::color>},
    {"setSkyBoxFaceMap", "", "hScene, kFace, sMapName", Call<SetSkyBoxFace>,
     "the front is towards -z, the right towards x; top and bottom join it upright"},
    {"setAmbientColor", "", "hScene, r, g, b", Set<GFXColor, &Settings::ambientColor>},
    {"getAmbientColor", "r, g, b", "hScene", Get<GFXColor, &Settings::ambientColor>},
    {"setShadowAmbientColor", "", "hScene, r, g, b",
     Set<GFXColor, &Settings::shadows, &Settings::Shadows::ambientColor>,
     "multiplies all light in a shadow, that of lamps, too"},
    {"getShadowAmbientColor", "r, g, b", "hScene",
     Get<GFXColor, &Settings::shadows, &Settings::Shadows::ambientColor>},
    {"setFogDensity", "", "hScene, nDensity", Set<float, &Settings::fog, &Settings::Fog::density>,
     "the sea takes none"},
    {"getFogDensity", "nDensity", "hScene", Get<float, &Settings::fog, &Settings::Fog::density>},
    {"setFogColor", "", "hScene, r, g, b", Set<GFXColor, &Settings::fog, &Settings::Fog::color>},
    {"getFogColor", "r, g, b", "hScene", Get<GFXColor, &Settings::fog, &Settings::Fog::color>},
};

constexpr const char* kOldPlaces = "what has just moved is still met at its old place";

constexpr ScriptFunction kFunctionsBehindOcean[] = {
    {"setColorLevels", "", "hScene, r, g, b, nFactor", SetEffect<&Settings::levels>},
    {"getColorLevels", "r, g, b, nFactor", "hScene", GetEffect<&Settings::levels>},
    {"setColorSaturation", "", "hScene, r, g, b, nFactor", SetEffect<&Settings::saturation>,
     "adds the colour to the picture"},
    {"getColorSaturation", "r, g, b, nFactor", "hScene", GetEffect<&Settings::saturation>},
    {"setColorContrast", "", "hScene, nContrast", Set<float, &Settings::contrast>},
    {"getColorContrast", "nContrast", "hScene", Get<float, &Settings::contrast>},
    {"setMonochromeFilter", "", "hScene, r, g, b, nFactor", SetEffect<&Settings::monochrome>},
    {"getMonochromeFilter", "r, g, b, nFactor", "hScene", GetEffect<&Settings::monochrome>},
    {"setBloomIntensity", "", "hScene, nIntensity", Set<float, &Settings::bloom, &Settings::Bloom::exposure>},
    {"getBloomIntensity", "nIntensity", "hScene", Get<float, &Settings::bloom, &Settings::Bloom::exposure>},
    {"setBloomThreshold", "", "hScene, nThreshold",
     Set<float, &Settings::bloom, &Settings::Bloom::threshold>},
    {"getBloomThreshold", "nThreshold", "hScene", Get<float, &Settings::bloom, &Settings::Bloom::threshold>},
    {"setBloomColoring", "", "hScene, nColoring", Set<float, &Settings::bloom, &Settings::Bloom::coloring>},
    {"getBloomColoring", "nColoring", "hScene", Get<float, &Settings::bloom, &Settings::Bloom::coloring>},
    {"setBloomMotionBlurFactor", "", "hScene, nFactor",
     Set<float, &Settings::bloom, &Settings::Bloom::motionBlur>},
    {"getBloomMotionBlurFactor", "nFactor", "hScene",
     Get<float, &Settings::bloom, &Settings::Bloom::motionBlur>},

    {"getObjectCount", "nCount", "hScene",
     [](const Scene& scene) { return scene.GetObjectList(Object::kTypeAny).GetCount(); }},
    {"getObjectAt", "hObject", "hScene, nIndex", Call<GetObjectAt>},

#define RAY "hScene, nRayPosX, nRayPosY, nRayPosZ, nRayDirX, nRayDirY, nRayDirZ, nRayLength"
    {"getFirstHitCollider", "hHitColliderObject, nHitColliderDist, nHitColliderSurfaceID", RAY,
     Call<GetFirstHitCollider>, kOldPlaces},
    {"getFirstHitColliderEx", "hHitColliderObject, nHitColliderDist, nHitColliderSurfaceID, x, y, z, i, j, k",
     RAY, Call<GetFirstHitColliderEx>, kOldPlaces},
    {"getFirstHitColliderWithID", "hHitColliderObject, nHitColliderDist", RAY ", nSurfaceID",
     Call<GetFirstHitColliderWithID>, kOldPlaces},
    {"getFirstHitColliderWithIDEx", "hHitColliderObject, nHitColliderDist, x, y, z, i, j, k",
     RAY ", nSurfaceID", Call<GetFirstHitColliderWithIDEx>, kOldPlaces},
    {"getFirstHitSensor", "hHitSensorObject, nHitSensorDist, nHitSensorID", RAY, Call<GetFirstHitSensor>},
    {"getFirstHitSensorWithID", "hHitSensorObject, nHitSensorDist", RAY ", nSensorID",
     Call<GetFirstHitSensorWithID>},
    {"getFirstHitSensorWithIDInRange", "hHitSensorObject, nHitSensorDist, nHitSensorID",
     RAY ", nMinSensorID, nMaxSensorID", Call<GetFirstHitSensorInRange>},
    {"getFirstHitTerrainChunk", "nHitChunk, nHitChunkDist, nHitChunkSurfaceID", RAY,
     Call<GetFirstHitTerrainChunk>},

    {"getTerrainHeight", "nHeight", "hScene, x, z", Call<GetTerrainHeight>},
    {"getTerrainNormal", "i, j, k", "hScene, x, z", Call<GetTerrainNormal>, Else<0, 1, 0>},
    {"getTerrainStatus", "nStatus", "hScene", Call<&Terrain::GetLoadingProgress>, Else<-1>},
    {"setTerrainTextureFilteringMode", "", "hScene, kFilteringMode",
     [](Terrain& terrain, uint8_t mode) { terrain.settings.textureFilteringMode = mode; }},
    {"setTerrainLODSwitchThreshold", "", "hScene, nThreshold",
     [](Terrain& terrain, float threshold) { terrain.settings.nodeScreenSizeThreshold = threshold; }},
    {"setTerrainVegetationLayerMaxVisibleInstances", "", "hScene, nLayer, nCount",
     [](const VegetationLayer& layer, uint32_t count) { layer->maxVisibleInstances = count; }},
    {"setTerrainVegetationLayerVisible", "", "hScene, nLayer, bVisible", Call<SetVegetationLayerVisible>,
     "grass keeps its colours at night: show a darker layer in its place"},
    {"setTerrainVegetationLayerTextureFilteringMode", "", "hScene, nLayer, kFilteringMode",
     [](const VegetationLayer& layer, uint8_t mode) { layer->textureFilteringMode = mode; }},
    {"getTerrainVegetationLayerCount", "nCount", "hScene",
     [](const Terrain& terrain) { return terrain.GetVegetationLayers().GetCount(); }},

    {"setDynamicsTimeStep", "", "hScene, nTimeStep", Call<&SceneDynamicsManager::SetFixedTimeStep>},
    {"getDynamicsTimeStep", "nTimeStep", "hScene", Call<&SceneDynamicsManager::GetFixedTimeStep>,
     Else<1 / 120.0f>},
    {"setDynamicsIterationsPerStep", "", "hScene, nIterations",
     Call<&SceneDynamicsManager::SetIterationsPerStep>},
    {"getDynamicsIterationsPerStep", "nIterations", "hScene",
     Call<&SceneDynamicsManager::GetIterationsPerStep>, Else<10>},
    {"setDynamicsGravity", "", "hScene, x, y, z", Call<&SceneDynamicsManager::SetGlobalGravity>},
    {"getDynamicsGravity", "x, y, z", "hScene", Call<&SceneDynamicsManager::GetGlobalGravity>},
    {"setPaused", "", "hScene, bPaused", Call<&Scene::SetPaused>, "sounds of objects go on"},

    {"setPerPixelLightingMinScreenSize", "", "hScene, nSize",
     Set<float, &Settings::screenSizes, &Settings::ScreenSizes::perPixelLightingMin>},
    {"getPerPixelLightingMinScreenSize", "nSize", "hScene",
     Get<float, &Settings::screenSizes, &Settings::ScreenSizes::perPixelLightingMin>},
    {"setNormalMappingMinScreenSize", "", "hScene, nSize",
     Set<float, &Settings::screenSizes, &Settings::ScreenSizes::normalMappingMin>},
    {"getNormalMappingMinScreenSize", "nSize", "hScene",
     Get<float, &Settings::screenSizes, &Settings::ScreenSizes::normalMappingMin>},
    {"setNormalMappingFadeScreenSize", "", "hScene, nSize",
     Set<float, &Settings::screenSizes, &Settings::ScreenSizes::normalMappingFade>},
    {"getNormalMappingFadeScreenSize", "nSize", "hScene",
     Get<float, &Settings::screenSizes, &Settings::ScreenSizes::normalMappingFade>},
    {"setSpecularLightingMinScreenSize", "", "hScene, nSize",
     Set<float, &Settings::screenSizes, &Settings::ScreenSizes::specularLightingMin>},
    {"getSpecularLightingMinScreenSize", "nSize", "hScene",
     Get<float, &Settings::screenSizes, &Settings::ScreenSizes::specularLightingMin>},
    {"setSpecularLightingFadeScreenSize", "", "hScene, nSize",
     Set<float, &Settings::screenSizes, &Settings::ScreenSizes::specularLightingFade>},
    {"getSpecularLightingFadeScreenSize", "nSize", "hScene",
     Get<float, &Settings::screenSizes, &Settings::ScreenSizes::specularLightingFade>},
    {"setDynamicShadowsFadeDistance", "", "hScene, nDistance",
     Set<float, &Settings::shadows, &Settings::Shadows::fadeDistance>},
    {"getDynamicShadowsFadeDistance", "nDistance", "hScene",
     Get<float, &Settings::shadows, &Settings::Shadows::fadeDistance>, Else<FLT_MAX>},
    {"setDynamicShadowsMaxDistance", "", "hScene, nDistance",
     Set<float, &Settings::shadows, &Settings::Shadows::maxDistance>},
    {"getDynamicShadowsMaxDistance", "nDistance", "hScene",
     Get<float, &Settings::shadows, &Settings::Shadows::maxDistance>, Else<FLT_MAX>},
    {"launchRay", "bHit, x, y, z, i, j, k, d", RAY, Call<LaunchRay>, kInternal},
#undef RAY
};

constexpr ScriptConstant kConstants[] = {
    {"kAddressingModeClamp", 1},   {"kAddressingModeRepeat", 0},   {"kFilteringModeNearest", 0},
    {"kFilteringModeBilinear", 1}, {"kFilteringModeTrilinear", 2}, {"kSkyBoxFaceFront", 0},
    {"kSkyBoxFaceRight", 1},       {"kSkyBoxFaceBack", 2},         {"kSkyBoxFaceLeft", 3},
    {"kSkyBoxFaceTop", 4},         {"kSkyBoxFaceBottom", 5},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constexpr ScriptPackage::Functions kTables[] = {kFunctions, kSceneOceanFunctions, kFunctionsBehindOcean};
constinit ScriptPackage AIScriptAPI_Scene("scene", kTables, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::scene = Corvane::EngineCore::kPublicConstants;
