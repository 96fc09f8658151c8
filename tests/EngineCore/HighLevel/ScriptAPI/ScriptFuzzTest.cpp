#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <map>
#include <random>
#include <sstream>

#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Object/ObjectSfxAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "tests/Support/Landscape.h"
#include "tests/Support/Navigation.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

/// Calls the functions of a package in any order and with any value in any place, from both sides. Whatever
/// scripts do, nothing may crash, hang or take much memory. Every package of the engine takes part by itself.
///
/// Many calls suit all the same, as the documentation says what a value is: a handle that a function gives as
/// "hComponent" goes to those that ask for one, until its object is gone and longer.
///
/// `CORVANE_FUZZ_RUNS=100` looks a hundred times as long. `CORVANE_FUZZ_TRACE=1` prints each call before it
/// is made: when the program dies, the last one is to blame.
class ScriptFuzzTest : public Testing::SceneTest, public testing::WithParamInterface<ScriptPackage*> {
protected:
    static constexpr int kCallsPerFrame = 500;
    static constexpr int kFramesPerRun = 20;
    static constexpr size_t kMostMemory = size_t(1) << 30;

    using Value = VRNX::AIVariable;
    using Names = std::vector<std::string>;
    /// Neither script nor plug-in should give one.
    static constexpr auto kForeignValue = Value::Type(99);

    ScriptFuzzTest() : m_model(CreateModel("Folder/Fuzz", {}, {})), m_results(1 << 16) {
        m_model->AddHandler("onFuzz", "", false, "", "act ( )");
        CreateResources();
    }

    /// Makes calls from a handler. Those before may have ended the game, and sent everybody away.
    void CallFromHandler() {
        PublishFunctions();
        m_game->AddReferencedScene("Level", 0);
        m_scene = m_game->GetReferencedScene("Level");
        Testing::LoadMap(*m_scene->GetNavigationManager(), {"...#.", "...#.", ".#..."});
        Terrain& terrain = Testing::AddLandscape(*m_scene, {}, [](float x, float) { return x; });
        terrain.settings.flags = Terrain::kIsCollider;
        terrain.GetVegetationLayers().AddEmpty();
        m_user = m_game->CreatePlayer(m_game->GetCurrentPlayerID(), true);
        m_remoteUser = m_game->CreatePlayer(1000, false);
        m_game->SetCurrentPlayerScene(m_scene);
        m_game->Run();
        m_user->GetAIController()->RemoveAIInstance(m_model);
        EXPECT_TRUE(m_user->GetAIController()->AddAIInstance(m_model)->CallHandler("onFuzz"));
    }

    template <typename T>
    Ref<T> CreateResource(Resource::Type type, const char* name) {
        Resource* resource = Resource::GetFactory()->CreatePersistantResource(type, name);
        m_resources.push_back(Ref<Resource>::Adopt(resource));
        return static_cast<T*>(resource);
    }
    /// Their names are among the texts that scripts give.
    void CreateResources() {
        const auto skeleton = CreateResource<GFXSkeleton>(Resource::kSkeleton, "a");
        GFXSkeleton::Joint joint;
        for (const char* name : {"a", "b", "c"}) {
            joint.name = name;
            skeleton->AddJoint(joint);
            joint.parentKey = GFXSkeleton::GetKey(name);
        }
        m_mesh = CreateResource<GFXMesh>(Resource::kMesh, "a");
        GFXMeshGenerator::GenerateBox(m_mesh->CreateSubset(), {1, 1, 1}, {});
        m_mesh->SetSkeleton(skeleton);
        m_animations = CreateResource<AnimBank>(Resource::kAnimBank, "a");
        const auto clip = CreateResource<AnimClip>(Resource::kAnimClip, "a");
        clip->AddKey("b", AnimChannel::kTranslation, 5, Vector3(1, 2, 3));
        m_animations->SetClip(0, clip);
        m_pixelMap = CreateResource<GFXPixelMap>(Resource::kPixelMap, "a");
        m_sparks = CreateResource<GFXParticleSystem>(Resource::kParticleSystem, "a");
        m_sparks->rotationSpeed = 100;
        m_sparks->SetOption(GFXParticleSystem::kCollidesWithColliders, true);
        m_sparks->SetOption(GFXParticleSystem::kCollidesWithTerrain, true);
        m_ribbon = CreateResource<GFXPolygonTrail>(Resource::kPolygonTrail, "a");
        CreateResource<GFXMaterial>(Resource::kMaterial, "a");
        CreateResource<GFXTexture>(Resource::kTexture, "a");
    }

    uint32_t Roll(uint32_t count) { return m_random() % count; }

    template <typename T>
    void Offer(const char* name, T* object) {
        m_handles[name].push_back(Handle::Create(Handle::Kind(kHandleKind<T>), object));
    }
    /// Handles last as long as the outermost call.
    void OfferObjects() {
        m_handles.clear();
        Offer("hUser", m_user.Get());
        Offer("hUser", m_remoteUser.Get());
        Offer("hScene", m_scene.Get());
        for (uint32_t type = 0; type < Object::kTypeCount; ++type) Offer("hObject", Add(1u << type));
        Offer("hObject", AddCharacter());
        Offer("hObject", AddEffects());
        Offer("hMesh", m_mesh.Get());
        Offer("hPixelMap", m_pixelMap.Get());
        Offer("hTable", &m_table);
        Offer("hHashTable", &m_hashTable);
        Offer("hXML", &m_document);
    }

    /// An object with a skeleton that moves.
    Object* AddCharacter() {
        Object* object = Add(Object::kTypeShape);
        object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        object->GetShapeAttributes()->GetMeshInstance()->SetMesh(m_mesh);
        object->CreateAnimController();
        object->GetAnimController()->SetAnimBank(m_animations);
        return object;
    }

    /// An object with sparks that meet whatever there is, and a ribbon.
    Object* AddEffects() {
        Object* object = Add(Object::kTypeSfx);
        object->GetSfxAttributes()->CreateParticleEmitter(m_sparks);
        object->GetSfxAttributes()->CreatePolygonTrail(m_ribbon);
        return object;
    }

    static Names Split(const char* names) {
        Names split;
        std::istringstream stream(names);
        for (std::string name; std::getline(stream >> std::ws, name, ',');) split.push_back(name);
        return split;
    }

    Value GetNumber() {
        static constexpr float kNumbers[] = {
            0.5f,  -1,     100,    255,      256,       65536, 1e9f,
            1e20f, -1e20f, 1e-30f, INFINITY, -INFINITY, NAN,   float(INT32_MAX)};
        return Value::Number(Roll(2) ? float(Roll(5)) : kNumbers[Roll(std::size(kNumbers))]);
    }
    Value GetText() {
        Value value;
        value.type = Value::kString;
        value.text = m_texts[Roll(uint32_t(m_texts.size()))].c_str();
        return value;
    }
    Value GetBoolean() {
        Value value;
        value.type = Value::kBoolean;
        value.boolean = Roll(2);
        return value;
    }
    /// One of those with the longest ending in common: an "hOtherComponent" can be any component.
    Value GetHandle(const std::string& wanted) {
        const std::vector<uint32_t>* handles = &std::next(m_handles.begin(), Roll(m_handles.size()))->second;
        for (const auto& [name, found] : m_handles) {
            if (wanted.ends_with(name.substr(1))) handles = &found;
        }
        Value value;
        value.type = Value::kHandle;
        value.handle = (*handles)[Roll(uint32_t(handles->size()))];
        return value;
    }
    Value GetAny() {
        Value value;
        switch (Roll(7)) {
            case 0:
                return GetNumber();
            case 1:
                return GetText();
            case 2:
                return GetBoolean();
            case 3:
                return GetHandle("");
            case 4:  // A handle to nothing.
                value.type = Value::kHandle;
                value.handle = Roll(2) ? 0 : 0xFFFFFFFF - Roll(2);
                return value;
            case 5:
                value.type = kForeignValue;
                return value;
            default:
                return value;
        }
    }
    Value GetArgument(const std::string& name) {
        // Scripts know the nodes of the navigation mesh by their numbers.
        const bool hasLetter = name.size() > 1 && std::isupper(name[1]) && name != "hNode";
        const char letter = hasLetter ? name[0] : 'n';
        if (Roll(10) == 0 || name[0] == '.' || letter == 'v') return GetAny();
        return letter == 's'   ? GetText()
               : letter == 'b' ? GetBoolean()
               : letter == 'h' ? GetHandle(name)
                               : GetNumber();
    }

    static std::string Describe(const Value& value) {
        switch (value.type) {
            case Value::kNil:
                return "nil";
            case Value::kHandle:
                return "handle " + std::to_string(value.handle);
            case Value::kBoolean:
                return value.boolean ? "true" : "false";
            case Value::kNumber:
                return std::to_string(value.number);
            case Value::kString:
                return "'" + std::string(value.text).substr(0, 50) + "'";
            default:
                return "{ }";
        }
    }

    void Announce(const std::string& text) const {
        if (m_isTraced) std::fprintf(stderr, "%s\n", text.c_str());
    }

    /// Gives the number of results, which are in `m_results`.
    int CallFromScript(const ScriptAPIFunction& function, const std::vector<Value>& arguments) {
        lua_State* lua = m_game->GetAIStack()->GetLuaState();
        lua_settop(lua, 0);
        lua_checkstack(lua, int(arguments.size()) + LUA_MINSTACK);
        lua_pushcfunction(lua, function.luaFunction);
        for (const Value& value : arguments) {
            if (value.type == kForeignValue)
                lua_newtable(lua);
            else
                ScriptCall(lua).PushValue(value);
        }
        // Functions of Lua's own library may raise errors.
        if (lua_pcall(lua, int(arguments.size()), LUA_MULTRET, 0) != 0) return 0;
        const ScriptCall results(lua);
        const int count = std::min(int(results.GetArgumentCount()), int(m_results.size()));
        for (int i = 0; i < count; ++i) m_results[i] = results.GetValue(i + 1);
        return count;
    }

    /// Often one that may give a handle: the others need them.
    const ScriptAPIFunction& GetFunction(const ScriptPackage& package) {
        const ScriptAPIFunction* function = nullptr;
        for (uint32_t i = Roll(5) ? 1 : 20; i > 0 && !(function && function->results[0] == 'h'); --i)
            function = package.GetFunctionAt(Roll(package.GetFunctionsCount()));
        return *function;
    }

    void Call(const ScriptPackage& package) {
        const ScriptAPIFunction& function = GetFunction(package);
        std::vector<Value> arguments;
        for (const std::string& name : Split(function.arguments)) arguments.push_back(GetArgument(name));
        if (Roll(10) == 0) arguments.resize(Roll(uint32_t(arguments.size()) + 1));
        for (uint32_t i = Roll(8) ? 0 : Roll(5); i > 0; --i) arguments.push_back(GetAny());

        std::string text = std::string(package.GetName()) + "." + function.name + " (";
        for (const Value& value : arguments) text += (&value == &arguments[0] ? " " : ", ") + Describe(value);
        Announce(text += " )");

        const auto start = std::chrono::steady_clock::now();
        const int count =
            function.nativeFunction && Roll(2)
                ? function.nativeFunction(int(arguments.size()), arguments.data(), m_results.data())
                : CallFromScript(function, arguments);
        ASSERT_LT(std::chrono::steady_clock::now() - start, std::chrono::seconds(5)) << text;
        ASSERT_LT(Memory::GetAllocSize(), kMostMemory) << text;

        const Names names = Split(function.results);
        for (int i = 0; i < count; ++i) {
            const Value& result = m_results[i];
            if (result.type == Value::kHandle)
                m_handles[i < int(names.size()) ? names[i] : "h"].push_back(result.handle);
            // The first texts stay.
            if (result.type == Value::kString && result.text && *result.text)
                m_texts[m_texts.size() / 2 + Roll(uint32_t(m_texts.size() / 2))] = result.text;
        }
    }

    const Ref<AIModel> m_model;
    Ref<GamePlayer> m_user;
    Ref<GamePlayer> m_remoteUser;
    AIVariable::Table m_table;
    AIVariable::VariableHashTable m_hashTable;
    XMLObject m_document;
    std::vector<Ref<Resource>> m_resources;
    Ref<GFXMesh> m_mesh;
    Ref<AnimBank> m_animations;
    Ref<GFXPixelMap> m_pixelMap;
    Ref<GFXParticleSystem> m_sparks;
    Ref<GFXPolygonTrail> m_ribbon;

    std::mt19937 m_random{1};
    std::map<std::string, std::vector<uint32_t>> m_handles;
    std::vector<std::string> m_texts{
        "", "a", "b", "a.b", "12", "-0.5e3 ", "%s%n", "Level", "../x", "\xFF\xC3", std::string(5000, 'x'),
        "c"};
    std::vector<Value> m_results;
    const bool m_isTraced = std::getenv("CORVANE_FUZZ_TRACE");
    Testing::LogCapture m_log;
};
INSTANTIATE_TEST_SUITE_P(, ScriptFuzzTest, testing::ValuesIn(AIScriptAPI::GetEnginePackages()),
                         [](const auto& info) { return std::string(info.param->GetName()); });

TEST_P(ScriptFuzzTest, TakesAnyValueInAnyPlace) {
    const auto packages = AIScriptAPI::GetEnginePackages();
    int frames = 0;
    m_act = [&] {
        ++frames;
        OfferObjects();
        for (int i = 0; i < kCallsPerFrame && !HasFatalFailure(); ++i)
            Call(Roll(4) ? *GetParam() : *packages[Roll(uint32_t(packages.size()))]);
    };
    const char* runs = std::getenv("CORVANE_FUZZ_RUNS");
    for (int i = 1; i <= kFramesPerRun * (runs ? std::atoi(runs) : 1) && !HasFailure(); ++i) {
        CallFromHandler();
        EXPECT_EQ(frames, i);
        Announce("a frame");
        m_game->RunOneFrame();
        m_log.Take();
    }
}

}  // namespace

}  // namespace Corvane::EngineCore
