#include "EngineCore/HighLevel/AI/AIModel.h"

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

using namespace std::string_literals;

/// Writes model files field by field, as the versions of old had them.
class ModelFile {
public:
    ModelFile(const Testing::TemporaryFolder& folder, uint8_t version) {
        m_file.OpenForSave(folder.Write("Resources/AIModels/M.aim", "").c_str());
        FileTag::Write(m_file, 3);
        m_file << version;
    }
    ~ModelFile() { m_file.Close(); }

    template <typename... Fields>
    ModelFile& Add(const Fields&... fields) {
        (m_file << ... << fields);
        return *this;
    }
    template <typename... Fields>
    ModelFile& AddSection(const Fields&... fields) {
        m_file.BeginWriteSection();
        Add(fields...);
        m_file.EndWriteSection();
        return *this;
    }

private:
    File m_file;
};

class AIModelTest : public Testing::AITest {
protected:
    // Files are saved in folders that are there.
    AIModelTest() { m_folder.Write("Resources/AIModels/x", ""); }

    static void UseEditor() { EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor; }
    void WriteScript(const std::string& name, const std::string& text) {
        m_folder.Write("Resources/Scripts/" + name + ".lua", text);
    }
    std::string ReadScript(const std::string& name) {
        return m_folder.Read("Resources/Scripts/" + name + ".lua");
    }
    /// Writes the script as packs have it.
    void WriteCompiledScript(const std::string& name, const std::string& text) {
        lua_State* lua = m_game->GetAIStack()->GetLuaState();
        ASSERT_EQ(luaL_loadbuffer(lua, text.data(), text.size(), name.c_str()), 0);
        std::string code;
        const auto append = [](lua_State*, const void* data, size_t size, void* result) {
            static_cast<std::string*>(result)->append(static_cast<const char*>(data), size);
            return 0;
        };
        lua_dump(lua, append, &code);
        lua_pop(lua, 1);
        m_folder.Write("Resources/Scripts/" + name + ".lub", code);
    }

    static Ref<AIModel> Get(const char* name) {
        return Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, name);
    }
};

}  // namespace

TEST_F(AIModelTest, ItsLuaNameFollowsTheLastSlash) {
    const struct {
        const char* name;
        const char* luaName;
        const char* space;
    } cases[] = {{"Player", "Player", ""}, {"AI/Player", "Player", "AI"}, {"A/B/C", "C", "A/B"}};
    for (const auto& c : cases) {
        const Ref<AIModel> model = CreateModel(c.name, {}, {});
        EXPECT_EQ(model->GetLuaName(), c.luaName);
        EXPECT_EQ(model->GetNamespace(), c.space);
    }
}

TEST_F(AIModelTest, LoadsEveryNewerVersion) {
    for (uint8_t version = 5; version <= 10; ++version) {
        {
            ModelFile file(m_folder, version);
            const auto addVariable = [&](const char* name, uint32_t type, auto... value) {
                if (version >= 7)
                    file.AddSection(name, type, "What it is", value..., uint8_t(3), uint8_t(1), "view");
                else
                    file.AddSection(name, type, "What it is", value...);
            };
            file.Add(uint32_t(77), uint32_t(6));
            addVariable("number", 1, 2.5f);
            addVariable("number", 2, "a second one of that name");
            addVariable("hash", 6, uint32_t(0));
            if (version >= 6)
                addVariable("table", 4, uint32_t(1), uint32_t(5), uint8_t(1), 2.0f);
            else
                addVariable("table", 4);
            if (version >= 8)
                addVariable("xml", 7, "<a/>");
            else
                addVariable("xml", 7);
            addVariable("object", 5);
            file.Add(uint32_t(1)).AddSection("jump");
            file.Add(uint32_t(1));
            if (version >= 9)
                file.AddSection("Idle", uint8_t(5));
            else
                file.AddSection("Idle");
            file.Add("Idle")
                .Add(uint32_t(2))
                .AddSection("onInit", uint8_t(4))
                .AddSection("onBoom", uint8_t(2));
        }
        SCOPED_TRACE(int(version));
        Testing::LogCapture log;
        const Ref<AIModel> model = Get("M");
        ASSERT_TRUE(model);
        EXPECT_EQ(log.Take().size(), version > 9 ? 1u : 0u);
        EXPECT_FALSE(model->HasBeenModified());

        const auto& variables = model->GetVariables();
        ASSERT_EQ(variables.GetCount(), 5u);
        for (const AIVariableTemplate& variable : variables.GetValues()) {
            EXPECT_EQ(variable.description, "What it is");
            EXPECT_EQ(variable.designerViewType, version >= 7 ? 3 : 0);
            EXPECT_EQ(variable.designerFlags, version >= 7 ? 1 : 0);
            EXPECT_EQ(variable.designerViewParams, version >= 7 ? "view" : "");
        }
        EXPECT_EQ(variables.Get("number")->initialValue.GetNumberValue(), 2.5f);
        EXPECT_EQ(variables.Get("object")->initialValue.GetType(), AIVariable::kObject);
        EXPECT_TRUE(variables.Get("hash")->initialValue.GetHashTableValue()->IsEmpty());
        const AIVariable::Table* table = variables.Get("table")->initialValue.GetTableValue();
        ASSERT_EQ(table->GetCount(), version >= 6 ? 1u : 0u);
        if (version >= 6) {
            EXPECT_EQ(table->GetLast().GetNumberValue(), 2);
        }
        const XMLObject* xml = variables.Get("xml")->initialValue.GetXMLObjectValue();
        EXPECT_EQ(xml->GetDocument().RootElement()->GetName(), version >= 8 ? "a" : "xml");

        EXPECT_EQ(model->GetFunctions().Get("jump")->script->GetName(), "M_Function_jump");
        const AIState* idle = model->GetStates().Get("Idle");
        EXPECT_EQ(idle->flags, version >= 9 ? 5 : 0);
        EXPECT_EQ(idle->scripts[AIState::kOnLoop]->GetName(), "M_State_Idle_onLoop");
        EXPECT_EQ(model->GetInitialState(), "Idle");
        EXPECT_EQ(model->GetHandler("onInit")->flags, 4);
        EXPECT_EQ(model->GetHandler("onBoom")->flags, 2);
        EXPECT_EQ(model->GetHandler("onBoom")->script->GetName(), "M_Handler_onBoom");
    }
}

TEST_F(AIModelTest, LoadsTheOldLayout) {
    for (uint8_t version = 1; version <= 4; ++version) {
        {
            ModelFile file(m_folder, version);
            if (version >= 4) file.Add(uint32_t(77));
            const uint8_t ignored = 9;
            const auto addMember = [&](const char* name, auto... fields) {
                if (version < 2)
                    file.AddSection(name, fields..., "ignored");
                else
                    file.AddSection(name, fields...);
            };
            file.Add(uint32_t(3))
                .AddSection("number", uint32_t(1), "", ignored, 2.5f)
                .AddSection("yes", uint32_t(3), "", ignored, uint8_t(7))
                .AddSection("hash", uint32_t(6), "", ignored);
            file.Add(uint32_t(1));
            addMember("jump", ignored);
            file.Add(uint32_t(1));
            if (version < 2)
                file.AddSection("Idle", "", "", "", "");
            else
                file.AddSection("Idle");
            file.Add("Gone");
            file.Add(uint32_t(1)).AddSection("text", uint32_t(2), "", ignored, "hi");
            file.Add(uint32_t(1));
            addMember("run");
            file.Add(uint32_t(2));
            for (const char* name : {"onInit", "onBoom"}) {
                if (version >= 3)
                    addMember(name, uint8_t(4));
                else
                    addMember(name);
            }
        }
        SCOPED_TRACE(int(version));
        Testing::LogCapture log;
        const Ref<AIModel> model = Get("M");
        ASSERT_TRUE(model);
        EXPECT_THAT(log.Take(), testing::IsEmpty());
        EXPECT_EQ(model->GetVariables().GetCount(), 4u);
        EXPECT_EQ(model->GetVariables().Get("number")->initialValue.GetNumberValue(), 2.5f);
        EXPECT_TRUE(model->GetVariables().Get("yes")->initialValue.GetBooleanValue());
        EXPECT_EQ(model->GetVariables().Get("text")->initialValue.GetStringValue(), "hi");
        EXPECT_EQ(model->GetFunctions().Get("jump")->script->GetName(), "M_BaseFunction_jump");
        EXPECT_EQ(model->GetFunctions().Get("run")->script->GetName(), "M_MetaFunction_run");
        EXPECT_EQ(model->GetStates().Get("Idle")->scripts[AIState::kOnLeave]->GetName(),
                  "M_BaseState_Idle_onLeave");
        EXPECT_TRUE(model->GetInitialState().IsEmpty());
        EXPECT_EQ(model->GetHandler("onInit")->flags, version >= 3 ? 4 : 0);
        EXPECT_EQ(model->GetHandler("onBoom")->flags, version >= 3 ? 4 : 2);
        EXPECT_EQ(model->GetHandler("onBoom")->script->GetName(), "M_MetaHandler_onBoom");
    }
}

TEST_F(AIModelTest, TheEditorConvertsTheOldLayout) {
    ModelFile(m_folder, 4)
        .Add(uint32_t(77), uint32_t(0), uint32_t(1))
        .AddSection("jump")
        .Add(uint32_t(0), "", uint32_t(0), uint32_t(0), uint32_t(1))
        .AddSection("onInit", uint8_t(0));
    WriteScript("M_BaseFunction_jump", "function M.jump ( ) end");
    WriteScript("M_MetaHandler_onInit", "function M.onInit ( ) x = 1 end");
    UseEditor();
    const Ref<AIModel> model = Get("M");
    ASSERT_TRUE(model);
    EXPECT_FALSE(model->HasBeenModified());
    EXPECT_EQ(model->GetFunctions().Get("jump")->script->GetName(), "M_Function_jump");
    EXPECT_EQ(model->GetHandler("onInit")->script->GetText(), "function M.onInit ( ) x = 1 end");
    // The header, the kept word, and no variables.
    EXPECT_EQ(m_folder.Read("Resources/AIModels/M.aim").substr(7, 9), "\x09\x4d\0\0\0\0\0\0\0"s);
    EXPECT_EQ(ReadScript("M_Handler_onInit"), "function M.onInit ( ) x = 1 end");
}

TEST_F(AIModelTest, SurvivesDamagedFiles) {
    Testing::LogCapture log;
    ModelFile(m_folder, 9).Add(uint32_t(0), uint32_t(0xFFFFFFFF)).AddSection("a", uint32_t(1), "", 1.0f);
    UseEditor();
    const Ref<AIModel> model = Get("M");
    ASSERT_TRUE(model);
    EXPECT_EQ(model->GetVariables().GetCount(), 1u);
    EXPECT_THAT(log.Take(), testing::ElementsAre(testing::Pair(3, testing::HasSubstr("M.aim"))));

    // Half a model never takes the place of a damaged old one.
    const std::string damaged = "\x03\0\0\0NcX\x03\x02\0\0\0"s;
    m_folder.Write("Resources/AIModels/Old.aim", damaged);
    EXPECT_TRUE(Get("Old"));
    EXPECT_EQ(m_folder.Read("Resources/AIModels/Old.aim"), damaged);
}

TEST_F(AIModelTest, SavesWhatWasEdited) {
    UseEditor();
    {
        const Ref<AIModel> model = CreateModel("M", {}, {});
        ASSERT_TRUE(model->AddVariable("sName", AIVariable::kString));
        ASSERT_TRUE(model->AddVariable("hList", AIVariable::kHashTable));
        ASSERT_FALSE(model->AddVariable("hList", AIVariable::kNumber));
        model->SetVariableStringInitValue(1, "Bob");
        model->SetVariableDescription(1, "Who");
        model->SetVariableExposedToDesigners(1, false);
        ASSERT_TRUE(model->AddFunction("jump", "Ann", "x = 1"));
        ASSERT_TRUE(model->AddState("Idle", "Ann", "", "x = 1", "-- later"));
        ASSERT_FALSE(model->AddState("Idle", "Ann", "", "", ""));
        ASSERT_TRUE(model->AddHandler("onBoom", "a, b", true, "Ann", ""));
        ASSERT_FALSE(model->AddHandler("", "", true, "Ann", ""));
        model->SetStateAsInitial(0);
        EXPECT_TRUE(model->HasBeenModified());
        ASSERT_TRUE(model->Save());
        EXPECT_FALSE(model->HasBeenModified());
        model->SetStateAsInitial(0);
        EXPECT_FALSE(model->HasBeenModified());
    }
    const Ref<AIModel> model = Get("M");
    EXPECT_EQ(model->GetVariables().GetKeyAt(0), "hList");
    const AIVariableTemplate* name = model->GetVariables().Get("sName");
    ASSERT_TRUE(name);
    EXPECT_EQ(name->initialValue.GetStringValue(), "Bob");
    EXPECT_EQ(name->description, "Who");
    EXPECT_EQ(name->designerFlags, 1);
    EXPECT_EQ(model->GetInitialState(), "Idle");
    // The callbacks without code are the first and the last.
    EXPECT_EQ(model->GetStates().Get("Idle")->flags, 5);
    EXPECT_EQ(model->GetHandler("onBoom")->flags, AIHandler::kCustom | AIHandler::kEmpty);

    const std::string line = std::string(80, '-') + "\n";
    EXPECT_EQ(ReadScript("M_Function_jump"),
              line + "--  Function......... : jump\n--  Author........... : Ann\n--  Description...... : \n" +
                  line + "\n" + line + "function M.jump ( )\n" + line + "\t\nx = 1\t\n" + line + "end\n" +
                  line);
    EXPECT_THAT(ReadScript("M_Handler_onBoom"),
                testing::AllOf(testing::HasSubstr("--  Handler.......... : onBoom\n"),
                               testing::HasSubstr("function M.onBoom ( a, b )\n")));
    EXPECT_THAT(
        ReadScript("M_State_Idle_onLeave"),
        testing::AllOf(testing::HasSubstr("--  State............ : Idle\n"),
                       testing::HasSubstr("function M.Idle_onLeave ( )\n"), testing::HasSubstr("-- later")));
}

TEST_F(AIModelTest, ListsItsScripts) {
    UseEditor();
    const Ref<AIModel> model = CreateModel("M", {}, {});
    model->AddState("Idle", "", "", "x = 1", "");
    model->AddFunction("jump", "", "");
    model->AddHandler("onInit", "", false, "", "");
    model->Optimize();

    Array<Script*> scripts;
    EXPECT_TRUE(model->SearchReferencedScripts(scripts));
    ASSERT_EQ(scripts.GetCount(), 2u);
    EXPECT_EQ(scripts[0]->GetName(), "M_State_Idle_onLoop");
    EXPECT_EQ(scripts[1]->GetName(), "M_Function_jump");

    ResourceRefs refs;
    EXPECT_FALSE(model->SearchReferencedResources(Resource::kTexture, refs, false));
    EXPECT_FALSE(model->SearchReferencedResources(Resource::kScript, refs, true));
    EXPECT_TRUE(model->SearchReferencedResources(ResourceRef::kEveryType, refs, false));
    EXPECT_EQ(refs.GetCount(), 5u);
    EXPECT_FALSE(model->SearchReferencedResources(Resource::kScript, refs, false));

    model->SetFlag(Resource::kModified, false);
    EXPECT_FALSE(model->HasBeenModified());
    scripts[0]->SetText("");
    EXPECT_TRUE(model->HasBeenModified());
}

TEST_F(AIModelTest, DuplicatesItsScriptsToo) {
    UseEditor();
    const Ref<AIModel> model = CreateModel("Player", {}, {});
    model->AddFunction("jump", "", "this.x ( 1 )");
    model->AddState("Idle", "", "", "x = 1", "");
    ASSERT_TRUE(model->Save());
    model->AddVariable("speed", AIVariable::kNumber);
    const auto copy = Ref<AIModel>::Adopt(static_cast<AIModel*>(
        Resource::GetFactory()->DuplicatePersistantResource(Resource::kAIModel, "Player", "Enemy")));
    ASSERT_TRUE(copy);
    EXPECT_THAT(copy->GetFunctions().Get("jump")->script->GetText().GetText(),
                testing::HasSubstr("function Enemy.jump ( )"));
    EXPECT_THAT(ReadScript("Enemy_State_Idle_onLoop"), testing::HasSubstr("function Enemy.Idle_onLoop ( )"));
    EXPECT_THAT(ReadScript("Player_Function_jump"), testing::HasSubstr("function Player.jump ( )"));
    EXPECT_TRUE(copy->GetVariables().Contains("speed")) << "though it isn't saved yet";
    EXPECT_TRUE(model->HasBeenModified());
}

TEST_F(AIModelTest, TakesItsScriptsToANewName) {
    UseEditor();
    Ref<AIModel> model = CreateModel("Guard", {}, {"onInit"});
    model->SetName("Watch");
    ASSERT_TRUE(model->Save());
    model = nullptr;
    model = Get("Watch");
    ASSERT_TRUE(model && model->GetHandler("onInit"));
    EXPECT_THAT(model->GetHandler("onInit")->script->GetText().GetText(),
                testing::HasSubstr("function Watch.onInit ("));
    EXPECT_THAT(ReadScript("Guard_Handler_onInit"), testing::HasSubstr("function Guard.onInit ("));

    // Compiled code knows the old one.
    WriteCompiledScript("Watch_Handler_onInit", "function Watch.onInit ( ) end");
    std::filesystem::remove(m_folder / "Resources/Scripts/Watch_Handler_onInit.lua");
    model = nullptr;
    model = Get("Watch");
    model->SetName("Guard");
    EXPECT_EQ(model->GetName(), "Watch");
}

TEST_F(AIModelTest, FindsTheScriptFunctionsThatItUses) {
    class Package : public ScriptAPIPackage {
    public:
        const char* GetName() const override { return "object"; }
        uint32_t GetFunctionsCount() const override { return 3; }
        uint32_t GetConstantsCount() const override { return 1; }
        const ScriptAPIFunction* GetFunctionAt(uint32_t index) const override { return &m_functions[index]; }
        const ScriptAPIConstant* GetConstantAt(uint32_t) const override { return &m_constant; }

    private:
        const ScriptAPIFunction m_functions[3] = {{"getX", nullptr, nullptr, "", "", "", 0},
                                                  {"getY", nullptr, nullptr, "", "", "", 0},
                                                  {nullptr, nullptr, nullptr, "", "", "", 0}};
        const ScriptAPIConstant m_constant = {"kAny", ScriptAPIConstant::kNumber, 1, nullptr, 0};
    } package;
    ScriptAPI api;
    EXPECT_TRUE(api.RegisterPackage(&package));
    EXPECT_FALSE(api.RegisterPackage(&package));

    ModelFile(m_folder, 9)
        .Add(uint32_t(0), uint32_t(0), uint32_t(2))
        .AddSection("a")
        .AddSection("b")
        .Add(uint32_t(0), "", uint32_t(0));
    m_folder.Write("Resources/Scripts/M_Function_a.lub", "object\0getX\0"s);
    m_folder.Write("Resources/Scripts/M_Function_b.lub", "kAny\0"s);
    const Ref<AIModel> model = Get("M");
    EXPECT_TRUE(model->RebuildAPIDependencies(&api));
    ASSERT_EQ(model->GetFunctionDependencies().GetCount(), 1u);
    EXPECT_EQ(model->GetFunctionDependencies().Get("object.getX")->function, package.GetFunctionAt(0));
    EXPECT_EQ(model->GetConstantDependencies().Get("object.kAny")->package, &package);

    EXPECT_TRUE(model->RebuildAPIDependencies(nullptr));
    EXPECT_TRUE(model->GetFunctionDependencies().IsEmpty());

    m_folder.Write("Resources/Scripts/M_Function_a.lub", "getX\0"s);
    const_cast<Script*>(model->GetFunctions().Get("a")->script.Get())->Reload();
    EXPECT_TRUE(model->RebuildAPIDependencies(&api));
    EXPECT_TRUE(model->GetFunctionDependencies().IsEmpty());
}

TEST_F(AIModelTest, OldModelsRunInAGame) {
    ModelFile(m_folder, 2)
        .Add(uint32_t(1))
        .AddSection("nCount", uint32_t(1), "", uint8_t(0), 5.0f)
        .Add(uint32_t(1))
        .AddSection("next", uint8_t(0))
        .Add(uint32_t(2))
        .AddSection("Idle")
        .AddSection("Walk")
        .Add("Idle")
        .Add(uint32_t(1))
        .AddSection("sName", uint32_t(2), "", uint8_t(0), "Bob")
        .Add(uint32_t(0), uint32_t(2))
        .AddSection("onInit")
        .AddSection("onBoom");
    WriteCompiledScript("M_BaseFunction_next",
                        "function M.next ( ) this.nCount ( this.nCount ( ) + 1 ) return this.nCount ( ) end");
    for (const std::string state : {"Idle", "Walk"}) {
        for (const std::string callback : {"_onEnter", "_onLoop", "_onLeave"}) {
            WriteCompiledScript(
                "M_BaseState_" + state + callback,
                "function M." + state + callback + " ( ) trace ( '" + state + callback + "' ) end");
        }
    }
    WriteCompiledScript("M_MetaHandler_onInit", "function M.onInit ( ) trace ( this.sName ( ) ) end");
    WriteCompiledScript("M_MetaHandler_onBoom",
                        "function M.onBoom ( ) trace ( this.next ( ) ) this.Walk ( ) end");

    m_game->GetContent().playerMainAIModels.Add("M");
    ASSERT_TRUE(m_game->Run());
    const auto runFrame = [this] {
        m_game->RunOneFrame();
        return TakeTrace();
    };
    EXPECT_EQ(runFrame(), "Bob Idle_onEnter");
    EXPECT_EQ(runFrame(), "Idle_onLoop");
    const auto sendBoom = [this] {
        m_game->GetMessageManager()->PushMessageArgument("onBoom");
        m_game->GetMessageManager()->SendAIMessage(m_game->GetCurrentPlayer(), "M",
                                                   MessageManager::kUserEvent);
    };
    sendBoom();
    EXPECT_EQ(runFrame(), "6 Idle_onLeave Walk_onEnter Walk_onLoop");

    // Neither a new Lua state nor a new version of the model's code touches the variables.
    m_game->GetAIStack()->Reinit();
    PublishFunctions();
    sendBoom();
    EXPECT_EQ(runFrame(), "7 Walk_onLoop");
    WriteCompiledScript("M_BaseFunction_next", "function M.next ( ) return this.nCount ( ) * 10 end");
    ASSERT_TRUE(m_game->GetCurrentPlayer()->GetAIController()->GetAIInstance("M")->GetModel()->Reload());
    sendBoom();
    EXPECT_EQ(runFrame(), "70 Walk_onLoop");
}

}  // namespace Corvane::EngineCore
