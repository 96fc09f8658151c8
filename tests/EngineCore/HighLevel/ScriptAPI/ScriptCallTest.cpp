#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

/// The variable is read when a game begins.
struct Hints {
    Hints() { setenv("CORVANE_HINTS", "1", true); }
    ~Hints() { unsetenv("CORVANE_HINTS"); }
};

struct ScriptHintsTest : private Hints, Testing::AITest {
    ScriptHintsTest() {
        m_game->CreatePlayer(0, true);
        for (ScriptPackage* package :
             {&AIScriptAPI_Application, &AIScriptAPI_Cache, &AIScriptAPI_Dynamics, &AIScriptAPI_HashTable,
              &AIScriptAPI_HUD, &AIScriptAPI_Network, &AIScriptAPI_Object, &AIScriptAPI_Scene,
              &AIScriptAPI_Server, &AIScriptAPI_Shape, &AIScriptAPI_Sound, &AIScriptAPI_Table,
              &AIScriptAPI_XML})
            m_game->GetAIStack()->RegisterScriptAPIPackage(package);
    }

    /// What is logged while an object's model does something twice, in the lines behind its first ten.
    std::vector<std::string> Run(const char* body) {
        const Ref<AIModel> model = CreateModel("M", {}, {});
        model->AddVariable("nCount", AIVariable::kNumber);
        model->AddVariable("tList", AIVariable::kTable);
        model->AddVariable("htMap", AIVariable::kHashTable);
        model->AddVariable("xDocument", AIVariable::kXMLObject);
        model->AddHandler("run", "", false, "", body);
        const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        object->CreateAIController();
        object->CreateSoundController();
        AIInstance* instance = object->GetAIController()->AddAIInstance(model);
        m_game->GetAIStack()->RegisterAIModel(model);
        Testing::LogCapture log;
        for (int i = 0; i < 2; ++i) {
            instance->CallHandler("run");
            m_game->GetMessageManager()->FlushAIMessages();
            HUDTree::Get(m_game->GetCurrentPlayer())->RunOneFrame(0.1f);
        }
        std::vector<std::string> lines;
        for (const auto& [category, text] : log.Take()) lines.push_back(text);
        return lines;
    }
};

}  // namespace

TEST_F(ScriptHintsTest, TellsOnceOfEachCallThatGoesWrong) {
    const std::vector<std::string> lines = {
        "[Handler] M.run (line 12): dynamics.setMass ( hObject, nMass ) did nothing: argument 1 lacks what "
        "it needs",
        "[Handler] M.run (line 13): object.setVisible ( hObject, bVisible ) did nothing: argument 1 is nil "
        "or gone",
        "[Handler] M.run (line 16): sound.play ( hObject, nSoundIndex, nVolume, bLoop, nPriority ) did "
        "nothing: the object has no sound of that number",
        "[Handler] M.run (line 17): dynamics.setMass ( hObject, nMass ) did nothing: argument 1 lacks what "
        "it needs",
        "[Handler] M.run (line 18): object.setVisible ( hObject, bVisible ) lacks arguments, which count as "
        "0, false or nil",
        "[Handler] M.run (line 19): the variable 'nCount' can't hold such a value",
        "[Handler] M.run (line 20): hud.setLabelText ( hComponent, sText ) is for components of another type",
        "[Handler] M.run (line 21): dynamics.addConstantForce did nothing: argument 1 lacks what it needs",
        // When the handler runs again.
        "[Handler] M.run (line 23): object.isVisible ( hObject ) got a handle that has ended with its event: "
        "keep objects in a table, or by their tags",
    };
    // Whoever asks for a result learns it from that.
    EXPECT_EQ(Run("local hSelf = this.getObject ( )\n"
                  "dynamics.setMass ( hSelf, 1 ) dynamics.setMass ( hSelf, 2 )\n"
                  "object.setVisible ( nil, true )\n"
                  "object.setVisible ( hSelf, true )\n"
                  "dynamics.getMass ( hSelf )\n"
                  "sound.play ( hSelf, 0, 1, false, 0 )\n"
                  "dynamics.setMass ( hSelf, 3 )\n"
                  "object.setVisible ( hSelf )\n"
                  "this.nCount ( hSelf )\n"
                  "hud.setLabelText ( hud.newComponent ( nil, hud.kComponentTypePicture ), '' )\n"
                  "dynamics.addConstantForce ( hSelf, 0, 1, 0, object.kGlobalSpace )\n"
                  "hKept = hKept or hSelf\n"
                  "object.isVisible ( hKept )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsMistakesFromQuestions) {
    const std::vector<std::string> lines = {
        "[Handler] M.run (line 14): object.getTranslation ( hObject, kSpace ) found nothing: argument 1 is "
        "nil or gone",
        "[Handler] M.run (line 15): object.getTranslation ( hObject, kSpace ) found nothing: argument 1 is "
        "of another kind",
        "[Handler] M.run (line 16): hud.getSliderValue ( hComponent ) found nothing: argument 1 is of "
        "another kind",
    };
    EXPECT_EQ(Run("local hBar = hud.newComponent ( nil, hud.kComponentTypeProgress )\n"
                  "object.isVisible ( nil ) object.getParent ( nil ) hud.getLabelText ( nil )\n"
                  "dynamics.getMass ( this.getObject ( ) ) hud.getProgressValue ( hBar ) "
                  "server.getSessionCount ( network.getCurrentServer ( ) )\n"
                  "object.getTranslation ( hud.getComponent ( nil, 'typo' ), object.kGlobalSpace )\n"
                  "object.getTranslation ( application.getCurrentUser ( ), object.kGlobalSpace )\n"
                  "hud.getSliderValue ( hBar )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsOfValuesThatGetLost) {
    const std::vector<std::string> lines = {
        "Unsupported argument : please contact support (because it should be)",
        "[Handler] M.run (line 11): lost argument 3: only numbers, texts, booleans and objects can be sent",
        "application.setCurrentUserEnvironmentVariable : invalid variable type.",
        "[Handler] M.run (line 12): application.setCurrentUserEnvironmentVariable ( sName, vValue ) did "
        "nothing: only numbers, texts and booleans can be saved",
        // When the handler runs again.
        "Unsupported argument : please contact support (because it should be)",
        "application.setCurrentUserEnvironmentVariable : invalid variable type.",
    };
    EXPECT_EQ(Run("this.postEvent ( 9, 'run', { 1 } )\n"
                  "application.setCurrentUserEnvironmentVariable ( 'Best', { 1 } )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsOfCallsThatChangeNothing) {
    m_folder.Write("Scenes/x", "");
    const auto scene =
        Ref<Scene>::Adopt(Kernel::GetInstance()->GetSceneFactory()->CreatePersistantScene("Hill"));
    scene->Save();
    scene->Load();
    scene->CreateObject(Object::kTypeDummy);
    m_game->AddReferencedScene("Hill", 0);
    m_game->SetCurrentPlayerScene(scene);

    const std::vector<std::string> lines = {
        "application.setCurrentUserScene ( sName, sStreamingURL=\"\" ) did nothing: to begin the current "
        "scene anew, leave it by \"\" and enter it a frame later",
        "application.startCurrentUserScenePreloading ( sName ) did nothing: the game has no scene of that "
        "name",
        "scene.destroyRuntimeObject ( hScene, hObject ) did nothing: the object belongs to the scene; "
        "object.setVisible hides it",
        "hud.addComponentEventHandler ( hComponent, kEventType, hAction ) waits in vain: only buttons, "
        "checks, edits, lists and sliders have events",
        "hud.addComponentEventHandler ( hComponent, kEventType, hAction ) did nothing: there is no such "
        "event",
        "dynamics.setHingeJointAnchor ( hObject, sJointName, x, y, z, kSpace ) did nothing: the object has "
        "no joint of that name and kind",
        "dynamics.setHingeJointAxisAngleLimitMin ( hObject, sJointName, nAngle ) did nothing: the object has "
        "no joint of that name and kind",
        "hashtable.set ( hHashTable, sKey, vValue ) did nothing: there is no such key yet; hashtable.add "
        "makes one",
        "table.add ( hTable, vValue ) lost the value: elements are numbers, texts, booleans and objects",
        "xml.createFromString ( hXML, sValue ) failed: line 2: an element has no end tag",
    };
    std::vector<std::string> found = Run(
        "application.setCurrentUserScene ( 'Hill' )\n"
        "application.startCurrentUserScenePreloading ( 'Dale' )\n"
        "local hScene = application.getCurrentUserScene ( )\n"
        "scene.destroyRuntimeObject ( hScene, scene.getObjectAt ( hScene, 0 ) )\n"
        "local hAction, hLabel = hud.newAction ( nil ), hud.newComponent ( nil, hud.kComponentTypeLabel )\n"
        "hud.addComponentEventHandler ( hLabel, hud.kEventTypeMouseEnter, hAction )\n"
        "hud.addComponentEventHandler ( hud.newComponent ( nil, hud.kComponentTypeButton ), 9, hAction )\n"
        "local hSelf, kSpace = this.getObject ( ), object.kGlobalSpace\n"
        "dynamics.createSphereBody ( hSelf, 1 ) dynamics.createBallJoint ( hSelf, nil, 'Rope' )\n"
        "dynamics.setBallJointAnchor ( hSelf, 'Rope', 0, 1, 0, kSpace )\n"
        "dynamics.setHingeJointAnchor ( hSelf, 'Rope', 0, 1, 0, kSpace )\n"
        "dynamics.setHingeJointAxisAngleLimitMin ( hSelf, 'Hinge', 0 )\n"
        "hashtable.add ( this.htMap ( ), 'a', 1 ) hashtable.set ( this.htMap ( ), 'a', nil )\n"
        "hashtable.set ( this.htMap ( ), 'b', 1 )\n"
        "table.add ( this.tList ( ), { 1 } )\n"
        "xml.createFromString ( this.xDocument ( ), '<a>\\n<b/>' )");
    for (std::string& line : found) line.erase(0, line.find("): ") + 3);
    EXPECT_EQ(found, lines);
}

TEST_F(ScriptHintsTest, TellsOfTextsInAnotherEncoding) {
    const std::vector<std::string> lines = {
        "[Handler] M.run (line 13): hud.setLabelText ( hComponent, sText ) shows other letters: set the "
        "component's text encoding to hud.kEncodingUTF8 before",
    };
    EXPECT_EQ(Run("local hLabel = hud.newComponent ( nil, hud.kComponentTypeLabel )\n"
                  "hud.setLabelText ( hLabel, 'Gr\\252n' )\n"
                  "hud.setLabelText ( hLabel, 'Gr\u00fcn' )\n"
                  "hud.setLabelTextEncoding ( hLabel, hud.kEncodingUTF8 )\n"
                  "hud.setLabelText ( hLabel, 'Gr\u00fcn' )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsOfCommandsThatLackArguments) {
    const std::vector<std::string> lines = {
        "HUD action 'a', command 2: hud.kCommandTypeSendEventToUser ( hUser, sAIModel, sHandler, ... ) lacks "
        "argument 1, or got something else for it",
        "HUD action 'a', command 3: hud.kCommandTypeSetLabelText ( hComponent, sText ) lacks argument 2, or "
        "got something else for it",
    };
    EXPECT_EQ(
        Run("if hud.getAction ( nil, 'a' ) then return end\n"
            "local hAction = hud.newAction ( nil, 'a' )\n"
            "local function add ( kCommand, ... )\n"
            "    hud.beginActionCommand ( hAction, kCommand )\n"
            "    for i = 1, arg.n do hud.pushActionCommandArgument ( hAction, arg[i] ) end\n"
            "end\n"
            "add ( hud.kCommandTypeSetFocus )\n"
            "add ( hud.kCommandTypeSendEventToUser, 'M', 'run' )\n"
            "add ( hud.kCommandTypeSetLabelText, hud.newComponent ( nil, hud.kComponentTypeLabel ), 5 )\n"
            "add ( hud.kCommandTypeSleep, 1 )\n"
            "hud.callAction ( nil, 'a' )"),
        lines);
}

TEST_F(ScriptHintsTest, SomeArgumentsMayBeLeftOut) {
    std::vector<std::string> lines =
        Run("cache.addFile ( 'a.tga', '' ) xml.receive ( nil, '' )\n"
            "shape.overrideMeshMaterialNormalMap ( nil, '' )\n"
            "shape.overrideMeshMaterialNormalMap ( nil )");
    std::erase_if(lines, [](const std::string& line) { return line.find("lacks arg") == line.npos; });
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_NE(lines[0].find("(line 13)"), std::string::npos) << lines[0];
}

TEST_F(ScriptHintsTest, TellsOfEventsThatNobodyHandles) {
    const std::vector<std::string> lines = {"AI model 'M' has no handler 'onTypo'",
                                            "An AI message went to somebody without the AI model 'N'",
                                            "AI model 'M' has no state 'Typo'"};
    EXPECT_EQ(Run("this.sendEvent ( 'onTypo' ) object.sendEvent ( this.getObject ( ), 'N', 'run' )\n"
                  "this.sendStateChange ( 'Typo' )"),
              lines);
}

TEST_F(ScriptHintsTest, TellsOfHandlersThatNoEventHas) {
    const Ref<AIModel> model = CreateModel("M", {}, {});
    for (const char* name : {"oninit", "onMouseDown", "onMouseButtonUp", "onUp", "onMove", "onMouse"})
        model->AddHandler(name, "", AIModel::IsValidCustomHandlerName(name), "", "");
    Testing::LogCapture log;
    m_game->GetAIStack()->RegisterAIModel(model);
    std::vector<std::string> lines;
    for (const auto& [category, text] : log.Take()) lines.push_back(text);
    EXPECT_EQ(lines, (std::vector<std::string>{
                         "AI model 'M' handles 'oninit', but the event is 'onInit'",
                         "AI model 'M' handles 'onMouseDown', but the event is 'onMouseButtonDown'",
                         "Registered AIModel 'M'",
                     }));
}

}  // namespace Corvane::EngineCore
