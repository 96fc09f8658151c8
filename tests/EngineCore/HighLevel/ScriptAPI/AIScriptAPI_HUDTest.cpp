#include <gmock/gmock.h>

#include "EngineCore/HighLevel/HUD/HUDTemplate.h"
#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"
#include "tests/Support/SoundFiles.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;

/// The current user, a second one at this device, and a third one elsewhere.
class AIScriptAPI_HUDTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_HUDTest() : ScriptTest(AIScriptAPI_HUD) {
        Name("user", m_user);
        Name("other", m_other);
        Name("remote", m_remote);
        Name("action", m_action);
    }

    /// Makes a component that scripts know by its tag.
    HUDElement* Add(const char* tag, HUDElement::Type type) {
        HUDElement* component = m_tree.CreateElement(type, tag);
        Name(tag, component);
        return component;
    }
    /// Makes a resource that scripts can name.
    template <typename T>
    Ref<T> AddResource(Resource::Type type, const char* name) {
        auto resource =
            Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreatePersistantResource(type, name)));
        m_resources.push_back(resource.Get());
        return resource;
    }

    GamePlayer* const m_user = m_game->CreatePlayer(0, true);
    GamePlayer* const m_other = m_game->CreatePlayer(1, true);
    GamePlayer* const m_remote = m_game->CreatePlayer(2, false);
    HUDTree& m_tree = *HUDTree::Get(m_user);
    HUDTree& m_otherTree = *HUDTree::Get(m_other);
    HUDAction* const m_action = m_tree.CreateAction("action");
    std::vector<Ref<Resource>> m_resources;
    Testing::LogCapture m_log;
};
SCRIPT_TESTS(AIScriptAPI_HUDTest);

TEST_P(AIScriptAPI_HUDTest, MembersComeAndGo) {
    Name("theirs", m_otherTree.CreateElement(HUDElement::kTypeLabel, "a"));
    Expect({
        // Whoever is named, the current user's interface gets the new ones.
        {"hud.newComponent ( user, hud.kComponentTypeLabel, 'a' )", "handle"},
        {"hud.newComponent ( other, hud.kComponentTypeLabel, 'a' )", "nil"},
        {"hud.newComponent ( other, hud.kComponentTypeList, 'b' )", "handle"},
        {"hud.newComponent ( nil, hud.kComponentTypeList )", "handle"},
        {"hud.newComponent ( user, hud.kComponentTypeList, nil )", "handle"},
        {"hud.getComponentCount ( user ), hud.getComponentCount ( other )", "4, 1"},
        {"hud.getComponentCount ( remote ), hud.getComponentCount ( nil )", "0, 0"},
        {"hud.getComponentTag ( hud.getComponent ( other, 'b' ) )", "'b'"},
        {"hud.getComponentTag ( hud.getComponentAt ( user, 1 ) )", "'b'"},
        {"hud.getComponentTag ( hud.getComponentAt ( user, -1 ) )", "'a'"},
        {"hud.getComponentTag ( hud.getComponentAt ( user, 2 ) )", "nil"},
        {"hud.getComponentAt ( user, 4 ), hud.getComponentAt ( remote, 0 )", "nil, nil"},
        {"hud.getComponent ( user, 'c' )", "nil"},

        {"hud.newAction ( user, 'b' ), hud.newAction ( user, 'b' )", "handle, nil"},
        // A third argument takes the tag away.
        {"hud.newAction ( user, 'c', 1 ), hud.newAction ( user )", "handle, handle"},
        {"hud.getAction ( user, 'b' ), hud.getAction ( user, 'c' )", "handle, nil"},
        {"hud.getActionCount ( user ), hud.getActionAt ( user, 0 )", "4, action"},
        {"hud.getActionAt ( user, 4 )", "nil"},
        {"hud.newTimer ( user, 'b' ), hud.newTimer ( user, 'b' )", "handle, handle"},
        {"hud.getTimerCount ( user ), hud.getTimerAt ( user, 1 ), hud.getTimerAt ( user, 2 )",
         "2, handle, nil"},

        {"hud.destroyComponent ( theirs )", ""},
        {"hud.destroyComponent ( hud.getComponent ( user, 'a' ) )", ""},
        {"hud.destroyAction ( action )", ""},
        {"hud.destroyTimer ( hud.getTimerAt ( user, 0 ) )", ""},
        {"hud.getComponentCount ( user ), hud.getComponentCount ( other )", "3, 1"},
        {"hud.getActionCount ( user ), hud.getTimerCount ( user ), action", "3, 1, gone"},
    });
}

TEST_P(AIScriptAPI_HUDTest, ComponentsKeepTheirSettings) {
    m_tree.CreateElement(HUDElement::kTypeLabel, "tag");
    HUDElement* label = Add("label", HUDElement::kTypeLabel);
    Add("box", HUDElement::kTypeContainer);
    // Each is set, and then read back.
    const struct {
        const char* setting;
        const char* arguments;
        const char* results;
        const char* neutral;
    } settings[] = {
        {"ZOrder", "300", "44", "nil"},
        {"Origin", "hud.kOriginTopLeft", "5", "0"},
        {"Position", "25, 100", "25, 100", "50, 50"},
        {"Size", "50, 150", "50, 150", "0, 0"},
        {"Rotation", "90", "90", "0"},
        {"Opacity", "-5", "0", "0"},
        {"BackgroundColor", "300, -5, 128, 255", "44, 0, 128, 255", "0, 0, 0, 0"},
        {"ForegroundColor", "1, 2, 3, 4", "1, 2, 3, 4", "0, 0, 0, 0"},
        {"BorderColor", "5, 6, 7, 8", "5, 6, 7, 8", "0, 0, 0, 0"},
        {"FillMode", "hud.kFillModeVerticalGradient", "2", "0"},
        {"BlendMode", "hud.kBlendModeAdd", "2", "0"},
        {"ShapeType", "hud.kShapeTypeEllipsoid", "2", "0"},
        {"ShapeRoundRectangleCornerRadius", "80", "50", "0"},
        {"ShapeRoundRectangleCornerRadius", "12.7", "12", "0"},
        {"ShapeRoundRectangleCornerRadius", "256", "0", "0"},
        {"BackgroundImageUVOffset", "0.5, 2", "0.5, 2", "1, 1"},
        {"BackgroundImageUVScale", "3, 4", "3, 4", "1, 1"},
        {"BackgroundImageAddressingMode", "hud.kAddressingModeRepeat, 1", "0, 1", "1, 1"},
        {"Container", "box", "box", "nil"},
    };
    for (const auto& s : settings) {
        const std::string setting = s.setting, arguments = s.arguments;
        Call("hud.setComponent" + setting + " ( label, " + arguments + " )");
        Expect({{"hud.getComponent" + setting + " ( label )", s.results},
                {"hud.getComponent" + setting + " ( nil )", s.neutral}});
    }
    EXPECT_EQ(label->position, Vector2(-0.5f, 1));
    EXPECT_EQ(label->GetSize(), Vector2(1, 3));
    EXPECT_FLOAT_EQ(label->rotation, Math::kPi / 2);

    Expect({
        {"hud.getComponentType ( label ), hud.getComponentType ( nil )", "4, nil"},
        {"hud.setComponentVisible ( label, false )", ""},
        {"hud.setComponentActive ( label, true )", ""},
        {"hud.isComponentVisible ( label ), hud.isComponentActive ( label )", "false, true"},
        {"hud.isComponentVisible ( user ), hud.isComponentActive ( nil )", "false, false"},
        {"hud.setComponentAspectInvariant ( label, true )", ""},
        {"hud.setComponentIgnoredByMouse ( label, true )", ""},
        {"hud.setComponentAdjustedToNearestPixels ( label, true )", ""},
        {"hud.setComponentOpacityWaveModifier ( label, hud.kWaveTypeSquare, 1, 2, 3, 4 )", ""},
        // Only containers take others, and none that holds them.
        {"hud.setComponentContainer ( label, label ), hud.setComponentContainer ( label, nil )",
         "false, false"},
        {"hud.setComponentContainer ( label, box ), hud.setComponentContainer ( box, box )", "true, false"},
        {"hud.setComponentOffscreenOutput ( label, 'x' )", "false"},
    });
    for (const HUDElement::Flags flag :
         {HUDElement::kAspectInvariant, HUDElement::kIgnoredByMouse, HUDElement::kAdjustedToNearestPixels})
        EXPECT_TRUE(label->HasFlag(flag));
    EXPECT_EQ(label->opacityWave->type, Wave::kSquare);
    EXPECT_EQ(label->opacityWave->frequency, 4);
}

TEST_P(AIScriptAPI_HUDTest, ComponentsMeetOnTheScreen) {
    Add("a", HUDElement::kTypeLabel)->SetSize({1, 0.5f});
    Add("b", HUDElement::kTypeLabel);
    Expect({
        {"hud.getComponentScreenSpaceCenter ( a )", "50, 50"},
        {"hud.getComponentScreenSpaceBottomLeftCorner ( a )", "25, 37.5"},
        {"hud.getComponentScreenSpaceTopLeftCorner ( a )", "25, 62.5"},
        {"hud.getComponentScreenSpaceBottomRightCorner ( a )", "75, 37.5"},
        {"hud.getComponentScreenSpaceTopRightCorner ( a )", "75, 62.5"},
        {"hud.getComponentScreenSpaceTopRightCorner ( nil )", "nil, nil"},
        {"hud.matchComponentScreenSpaceCenter ( b, nil )", ""},
    });
    for (const std::string point :
         {"Center", "BottomLeftCorner", "TopLeftCorner", "BottomRightCorner", "TopRightCorner"}) {
        Call("hud.matchComponentScreenSpace" + point + " ( b, a )");
        EXPECT_EQ(Call("hud.getComponentPosition ( b )"),
                  Call("hud.getComponentScreenSpace" + point + " ( a )"));
    }
}

TEST_P(AIScriptAPI_HUDTest, ComponentsHaveActions) {
    HUDElement* label = Add("label", HUDElement::kTypeLabel);
    // Without an action, some setters leave the old one, and others clear it.
    const struct {
        std::string call;
        HUDLink<HUDAction>& link;
        bool clears;
    } cases[] = {
        {"hud.addComponentEventHandler ( label, 1, ", label->eventActions[HUDElement::kEventKeyUp], true},
        {"hud.addComponentEventHandler ( label, hud.kEventTypeLooseFocus, ",
         label->eventActions[HUDElement::kEventLoseFocus], true},
        {"hud.setEditOnChangedAction ( label, ", label->typeAction2, false},
        {"hud.setCheckOnCheckedAction ( label, ", label->typeAction1, false},
        {"hud.setCheckOnUncheckedAction ( label, ", label->typeAction2, false},
        {"hud.setButtonOnClickAction ( label, ", label->typeAction1, false},
        {"hud.setButtonOnClickedAction ( label, ", label->typeAction2, false},
        {"hud.setListOnSelectionChangedAction ( label, ", label->typeAction1, true},
        {"hud.setSliderOnChangedAction ( label, ", label->typeAction2, true},
    };
    for (const auto& c : cases) {
        c.link = {};
        Expect({{c.call + "action )", ""}});
        EXPECT_EQ(c.link, HUDLink<HUDAction>(m_action)) << c.call;
        Expect({{c.call + "nil )", ""}});
        EXPECT_EQ(c.link.IsSet(), !c.clears) << c.call;
    }

    Expect({
        {"hud.addComponentEventHandler ( label, 5, action )", ""},
        {"hud.addComponentEventHandler ( label, 0, action )", ""},
        {"hud.addComponentEventHandler ( label, 9, action )", ""},
        {"hud.removeComponentEventHandler ( label, 5 )", ""},
        {"hud.checkValidity ( user ), hud.checkValidity ( remote )", "true, false"},
    });
    for (const HUDLink<HUDAction>& link : label->eventActions) EXPECT_FALSE(link.IsSet());
    label->typeAction1 = m_action;
    Expect({{"hud.destroyAction ( action )", ""}, {"hud.checkValidity ( user )", "false"}});
}

TEST_P(AIScriptAPI_HUDTest, TextsAreAlikeForAll) {
    for (const std::string kind : {"Label", "Edit", "Check", "Button"}) {
        const std::string set = "hud.set" + kind, get = "hud.get" + kind;
        Name("edit", m_tree.CreateElement(HUDElement::kTypeEdit));
        Expect({
            {get + "Text ( edit ), " + get + "Text ( nil )", "'', ''"},
            {set + "Text ( edit, 'abc' )", ""},
            {get + "Text ( edit )", "'abc'"},
            {set + "TextHeight ( edit, 5 )", ""},
            {set + "TextLetterSpacing ( edit, 6 )", ""},
            {set + "TextLineSpacing ( edit, 7 )", ""},
            {get + "TextHeight ( edit ), " + get + "TextLetterSpacing ( edit )", "5, 6"},
            {get + "TextLineSpacing ( edit ), " + get + "TextHeight ( nil )", "7, 0"},
            {set + "TextAlignment ( edit, hud.kAlignRight, 300 )", ""},
            {get + "TextAlignment ( edit )", "2, 44"},
            {get + "TextAlignment ( nil )", "0, 0"},
            {set + "TextCase ( edit, hud.kCaseFixed )", ""},
            {set + "TextEncoding ( edit, hud.kEncodingUTF8 )", ""},
            {set + "TextDirection ( edit, hud.kDirectionRightToLeft )", ""},
            {get + "TextCase ( edit ), " + get + "TextEncoding ( edit )", "1, 1"},
            {get + "TextDirection ( edit ), " + get + "TextCase ( nil )", "1, 0"},
            {"hud.enable" + kind + "TextAntialiasing ( edit, true )", ""},
            {"hud.is" + kind + "TextAntialiasingEnabled ( edit )", "true"},
            {"hud.is" + kind + "TextAntialiasingEnabled ( nil )", "false"},
            {get + "TextTotalLineCount ( edit )", "0"},
        });
    }
    Expect({
        {"hud.getEditTextMaxLength ( edit ), hud.getEditTextMaxLength ( nil )", "1024, 0"},
        {"hud.setEditTextMaxLength ( edit, 70000 )", ""},
        {"hud.getEditTextMaxLength ( edit )", "4464"},
        {"hud.setEditTextMaxLength ( edit, 2 )", ""},
        {"hud.setEditText ( edit, 'xyz' )", ""},
        {"hud.getEditText ( edit )", "'xy'"},
        {"hud.isEditSecure ( edit ), hud.getCheckState ( edit )", "false, false"},
        {"hud.setEditSecure ( edit, true )", ""},
        // Each type has its own use for the same bit.
        {"hud.isEditSecure ( edit ), hud.getCheckState ( edit )", "true, true"},
        {"hud.setCheckState ( edit, false )", ""},
        {"hud.isEditSecure ( edit ), hud.getCheckState ( nil )", "false, false"},
    });
}

TEST_P(AIScriptAPI_HUDTest, ListsHaveRowsAndColumns) {
    HUDElement* list = Add("list", HUDElement::kTypeList);
    Expect({
        {"hud.addListItem ( list, 'a' ), hud.addListItem ( list, 'b' ), hud.addListItem ( nil, 'c' )",
         "0, 1, nil"},
        {"hud.getListItemCount ( list ), hud.getListItemCount ( nil )", "2, 0"},
        {"hud.getListColumnCount ( list ), hud.addListColumn ( list )", "1, 1"},
        {"hud.addListColumn ( nil ), hud.getListColumnCount ( nil )", "-1, 0"},
        {"hud.setListItemTextAt ( list, 1, 1, 'B' )", ""},
        {"hud.setListItemTextAt ( list, 2, 0, 'C' )", ""},
        {"hud.getListItemTextAt ( list, 1, 1 ), hud.getListItemTextAt ( list, -1, 0 )", "'B', 'a'"},
        {"hud.getListItemTextAt ( list, 0, 1 ), hud.getListItemTextAt ( list, 2, 0 )", "'', ''"},
        {"hud.setListColumnWidthAt ( list, 1, 30 )", ""},
        {"hud.setListColumnWidthAt ( list, 2, 30 )", ""},
        {"hud.setListColumnTextAlignmentAt ( list, 1, hud.kAlignLeft, hud.kAlignTop )", ""},
        {"hud.removeListColumnAt ( list, 1 )", ""},
        {"hud.getListColumnCount ( list )", "2"},

        {"hud.getListSelectedItemCount ( list ), hud.getListSelectedItemAt ( list, 0 )", "0, -1"},
        {"hud.getListSelectedItemAt ( nil, 0 )", "0"},
        {"hud.selectListAllItems ( list, true )", ""},
        {"hud.selectListItemAt ( list, 0, false )", ""},
        {"hud.getListSelectedItemCount ( list ), hud.getListSelectedItemAt ( list, 0 )", "1, 1"},
        {"hud.enableListSingleSelection ( list, true )", ""},
        {"hud.enableListSingleSelectionToggling ( list, false )", ""},
        {"hud.selectListItemAt ( list, 0, true )", ""},
        {"hud.selectListItemAt ( list, 0, false )", ""},
        {"hud.getListSelectedItemCount ( list ), hud.getListSelectedItemAt ( list, 0 )", "1, 0"},
        {"hud.enableListSelection ( list, false )", ""},
        {"hud.getListSelectedItemCount ( list )", "0"},

        {"hud.setListVerticalScrollPos ( list, 50 )", ""},
        {"hud.getListVerticalScrollPos ( list )", "0"},
        {"hud.setListItemsHeight ( list, 100 )", ""},
        {"hud.setListVerticalScrollPos ( list, 50 )", ""},
        {"hud.getListVerticalScrollPos ( list )", "50"},
        {"hud.removeListItemAt ( list, 0 )", ""},
        {"hud.getListItemTextAt ( list, 0, 0 )", "'b'"},
        {"hud.removeListAllItems ( list )", ""},
        {"hud.getListItemCount ( list )", "0"},
    });
    EXPECT_THAT(m_log.Take(), ElementsAre(Pair(Log::kScripting, "TODO")));
    const HUDElement::ListColumn& column = *list->ListGetColumnAt(1);
    EXPECT_FLOAT_EQ(column.width, 0.3f);
    EXPECT_EQ(column.alignmentH, HUDElement::kAlignLeft);
    EXPECT_EQ(column.alignmentV, HUDElement::kAlignTop);

    for (const std::string size : {"ItemsHeight", "TextLeftMargin", "TextRightMargin", "TextHeight",
                                   "TextLetterSpacing", "TextLineSpacing"}) {
        Call("hud.setList" + size + " ( list, 20 )");
        Expect({{"hud.getList" + size + " ( list ), hud.getList" + size + " ( nil )", "20, 0"}});
    }
    Call("hud.setListItemsBackgroundColor ( list, 1, 2, 3, 4 )");
    Expect({{"hud.getListItemsBackgroundColorOdd ( list )", "1, 2, 3, 4"},
            {"hud.getListItemsBackgroundColorEven ( list )", "1, 2, 3, 4"}});
    for (const std::string color : {"ItemsBackgroundColorOdd", "ItemsBackgroundColorEven",
                                    "ItemsBackgroundColorSelected", "ItemsForegroundColorSelected"}) {
        Call("hud.setList" + color + " ( list, 5, 6, 7, 8 )");
        Expect({{"hud.getList" + color + " ( list )", "5, 6, 7, 8"},
                {"hud.getList" + color + " ( nil )", "0, 0, 0, 0"}});
    }

    const struct {
        std::string call;
        float HUDProperties::*size;
        GFXColor HUDProperties::*color;
    } scrollBar[] = {
        {"VerticalScrollBarWidth ( list, 20 )", &HUDElement::listVScrollBarWidth, nullptr},
        {"VerticalScrollBarArrowHeight ( list, 20 )", &HUDElement::listVScrollBarArrowsHeight, nullptr},
        {"ScrollBarBackgroundColor ( list, 1, 2, 3, 4 )", nullptr, &HUDElement::listScrollBarBackgroundColor},
        {"ScrollBarForegroundColor ( list, 1, 2, 3, 4 )", nullptr, &HUDElement::listScrollBarForegroundColor},
        {"ScrollBarArrowColor ( list, 1, 2, 3, 4 )", nullptr, &HUDElement::listScrollBarArrowColor},
    };
    for (const auto& s : scrollBar) {
        Expect({{"hud.setList" + s.call, ""}});
        EXPECT_TRUE(s.size ? std::abs(list->*s.size - 0.2f) < 1e-6f : (list->*s.color).value == 0x01020304u)
            << s.call;
    }

    const struct {
        std::string function;
        HUDElement::StateFlags flag;
    } switches[] = {{"SmoothScrolling", HUDElement::kSmoothScrolling},
                    {"FingerScrolling", HUDElement::kFingerScrolling},
                    {"MouseWheelHandling", HUDElement::kMouseWheelScrolling}};
    for (const auto& s : switches) {
        Expect({{"hud.enableList" + s.function + " ( list, true )", ""}});
        EXPECT_TRUE(list->HasState(s.flag)) << s.function;
        Expect({{"hud.enableList" + s.function + " ( list, false )", ""}});
        EXPECT_FALSE(list->HasState(s.flag)) << s.function;
    }
}

TEST_P(AIScriptAPI_HUDTest, OnlySlidersSlide) {
    Add("slider", HUDElement::kTypeSlider);
    Add("bar", HUDElement::kTypeProgress);
    Expect({
        {"hud.getSliderRange ( slider )", "0, 255"},
        {"hud.getSliderRange ( bar )", "nil, nil"},
        {"hud.setSliderValue ( slider, 300 )", ""},
        {"hud.getSliderValue ( slider ), hud.getSliderValue ( bar )", "255, 0"},
        {"hud.setSliderValue ( slider, 12.9 )", ""},
        {"hud.setSliderRange ( slider, 40000, -3.5 )", ""},
        {"hud.getSliderRange ( slider )", "-25536, -3"},
        {"hud.getSliderValue ( slider )", "12"},
        {"hud.setSliderRange ( slider, 10, 5 )", ""},
        {"hud.setSliderValue ( slider, 7 )", ""},
        {"hud.getSliderValue ( slider )", "10"},
        {"hud.setSliderType ( slider, hud.kSliderTypeBottomToTop )", ""},
        {"hud.setProgressType ( slider, 1 )", ""},
        {"hud.getSliderType ( slider ), hud.getProgressType ( slider )", "2, 2"},

        {"hud.setProgressValue ( bar, 300 )", ""},
        {"hud.setProgressValue ( slider, 5 )", ""},
        {"hud.getProgressValue ( bar ), hud.getProgressValue ( slider )", "44, 0"},
        {"hud.setProgressType ( bar, hud.kProgressTypeTopToBottom )", ""},
        {"hud.setSliderType ( bar, 1 )", ""},
        {"hud.getProgressType ( bar ), hud.getSliderType ( bar )", "3, 0"},
        {"hud.setSliderThumbImage ( slider, '' ), hud.setSliderThumbImage ( bar, '' )", "true, false"},
    });
}

TEST_P(AIScriptAPI_HUDTest, ResourcesComeByName) {
    Add("list", HUDElement::kTypeList);
    Add("slider", HUDElement::kTypeSlider);
    const auto image = AddResource<GFXTexture>(Resource::kTexture, "Image");
    AddResource<GFXFont>(Resource::kFont, "Font");
    AddResource<GFXRenderMap>(Resource::kRenderMap, "Map");
    AddResource<GFXPixelMap>(Resource::kPixelMap, "Pixels");
    // A missing one changes nothing, and an empty name clears. Some functions keep their success to
    // themselves.
    const struct {
        std::string setter;
        std::string getter;
        std::string name;
        bool answers;
    } cases[] = {
        {"setDefaultFont ( user", "getDefaultFontName ( user )", "Font", true},
        {"setLabelFont ( list", "getLabelFontName ( list )", "Font", true},
        {"setEditFont ( list", "getEditFontName ( list )", "Font", true},
        {"setCheckFont ( list", "getCheckFontName ( list )", "Font", true},
        {"setButtonFont ( list", "getButtonFontName ( list )", "Font", true},
        {"setListTextFont ( list", "getListTextFontName ( list )", "Font", true},
        {"setComponentBackgroundImage ( list", "getComponentBackgroundImageName ( list )", "Image", true},
        {"setListItemsBackgroundImage ( list", "getListItemsBackgroundImageName ( list )", "Image", false},
        {"setListItemsBackgroundImageSelected ( list", "getListItemsBackgroundImageSelectedName ( list )",
         "Image", false},
        {"setListItemIconAt ( list, 0, 1", "getListItemIconAt ( list, 0, 1 )", "Image", false},
        {"setRenderMap ( list", "getRenderMapName ( list )", "Map", false},
        {"setPixelMap ( list", "getPixelMapName ( list )", "Pixels", false},
    };
    Call("hud.addListItem ( list, '' )");
    for (const auto& c : cases) {
        const std::string set = "hud." + c.setter + ", '", get = "hud." + c.getter;
        const std::string yes = c.answers ? "true" : "", no = c.answers ? "false" : "";
        Expect({{get, "''"},
                {set + c.name + "' )", yes},
                {set + "missing' )", no},
                {get, "'" + c.name + "'"},
                {set + "' )", yes},
                {get, "''"}});
    }
    Expect({
        {"hud.getPixelMap ( list )", "nil"},
        {"hud.setPixelMap ( list, 'Pixels' )", ""},
        {"hud.getPixelMap ( list )", "handle"},

        {"hud.setCheckIcons ( list, 'missing', 'Image' ), hud.setCheckIcons ( list, 'Image', '' )",
         "true, true"},
        {"hud.setCheckIcons ( list, '', '' ), hud.setCheckIcons ( nil, 'Image', 'Image' )", "false, false"},
        {"hud.setListScrollBarArrowImages ( list, '', 'missing' )", "true"},
        {"hud.setListScrollBarArrowImages ( list, 'missing', 'missing' )", "false"},
        {"hud.setListScrollBarBackgroundImages ( list, 'missing', 'missing', 'Image' )", "true"},
        {"hud.setListScrollBarForegroundImages ( nil, '', '', '' )", "false"},
        {"hud.setSliderThumbImage ( slider, 'Image' )", "true"},

        {"hud.setComponentOffscreenOutput ( list, 'missing' )", "false"},
        {"hud.setComponentOffscreenOutput ( list, 'Map' )", "true"},
        {"hud.setComponentOffscreenOutput ( list, '' )", "true"},
    });
    EXPECT_EQ(m_tree.GetElements().FindByTag("list")->listScrollBarBackgroundBottomImage, image.Get());
}

TEST_P(AIScriptAPI_HUDTest, TemplatesHaveInstances) {
    const auto menu = AddResource<HUDTemplate>(Resource::kHUDTemplate, "Menu");
    menu->actionDescs.Add("open", {});
    Expect({
        {"hud.newTemplateInstance ( user, 'Menu', 'a' )", "true"},
        // The instance is the current user's all the same.
        {"hud.newTemplateInstance ( other, 'Menu', 'b' )", "true"},
        {"hud.newTemplateInstance ( remote, 'Menu', 'c' ), hud.newTemplateInstance ( user, '', 'c' )",
         "false, false"},
        {"hud.newTemplateInstance ( user, 'missing', 'c' )", "false"},
        {"hud.getAction ( user, 'a.open' ), hud.getAction ( user, 'b.open' )", "handle, handle"},
        {"hud.destroyTemplateInstance ( user, 'a' )", ""},
        {"hud.destroyTemplateInstance ( other, 'b' )", ""},
        {"hud.getAction ( user, 'a.open' ), hud.getAction ( user, 'b.open' )", "nil, handle"},
    });
}

TEST_P(AIScriptAPI_HUDTest, ActionsAreBuiltAndCalled) {
    const HUDElement* label = Add("label", HUDElement::kTypeLabel);
    Expect({
        {"hud.beginActionCommand ( action, hud.kCommandTypeSetPosition )", ""},
        {"hud.pushActionCommandArgument ( action, label )", ""},
        {"hud.pushActionCommandRuntimeArgument ( action, hud.kRuntimeValueCallArgument1 )", ""},
        {"hud.pushActionCommandArgument ( action, 100 )", ""},
        {"hud.endActionCommand ( action )", ""},
        {"hud.beginActionCommand ( action, hud.kCommandTypeSetLabelText )", ""},
        {"hud.pushActionCommandArgument ( action, label )", ""},
        {"hud.pushActionCommandRuntimeArgument ( action, hud.kRuntimeValueCallArgument0 )", ""},
        {"hud.endActionCommand ( action )", ""},
        {"hud.callAction ( nil, 'action', 'hello', { }, 25 )", "true"},
        {"hud.isActionRunning ( user, 'action' ), hud.isActionPaused ( user, 'action' )", "true, false"},
        {"hud.callAction ( user, 'action', 'bye' )", "false"},
        {"hud.pauseAction ( user, 'action' )", ""},
        {"hud.isActionRunning ( user, 'action' ), hud.isActionPaused ( user, 'action' )", "true, true"},
    });
    EXPECT_THAT(m_log.Take(),
                ElementsAre(Pair(Log::kScripting, "Unsupported argument type"),
                            Pair(Log::kScripting, "hud.callAction : action 'action' already running")));
    m_tree.RunOneFrame(0.1f);
    EXPECT_EQ(label->GetText(), "");
    Expect({{"hud.resumeAction ( user, 'action' )", ""}});
    m_tree.RunOneFrame(0.1f);
    EXPECT_EQ(label->GetText(), "hello");
    EXPECT_EQ(label->position, Vector2(-0.5f, 1));

    Expect({
        {"hud.callAction ( user, 'action' ), hud.stopAction ( user, 'action' )", "true"},
        {"hud.isActionRunning ( user, 'action' )", "false"},
        {"hud.setInitialAction ( user, action )", ""},
        {"hud.pauseAllActions ( remote )", ""},
        {"hud.isActionPaused ( user, 'action' )", "false"},
        {"hud.pauseAllActions ( user )", ""},
        {"hud.isActionPaused ( user, 'action' )", "true"},
        {"hud.resumeAllActions ( user )", ""},
        {"hud.isActionPaused ( user, 'action' )", "false"},
        {"hud.stopAllActions ( user )", ""},
        {"hud.isActionRunning ( user, 'action' )", "false"},
    });

    EXPECT_THAT(m_log.Take(), IsEmpty());
    for (const std::string function :
         {"callAction", "stopAction", "pauseAction", "resumeAction", "isActionRunning", "isActionPaused"}) {
        const bool asks = function == "callAction" || function.starts_with("is");
        Expect({{"hud." + function + " ( user, 'x' )", asks ? "false" : ""}});
        EXPECT_THAT(m_log.Take(),
                    ElementsAre(Pair(Log::kScripting, "hud." + function + " : action 'x' not found")));
    }

    Name("timer", m_tree.CreateTimer());
    Expect({
        {"hud.setTimerOnTickAction ( timer, action )", ""},
        {"hud.setTimerOnTickAction ( timer, nil )", ""},
        {"hud.setTimerTickTime ( timer, 2.5 )", ""},
    });
    EXPECT_EQ(m_tree.GetTimers().GetAt(0)->action, HUDLink<HUDAction>(m_action));
    EXPECT_EQ(m_tree.GetTimers().GetAt(0)->period, 2.5f);
}

TEST_P(AIScriptAPI_HUDTest, InputGoesWhereScriptsSay) {
    Add("edit", HUDElement::kTypeEdit);
    Add("label", HUDElement::kTypeLabel);
    HUDElement* theirs = m_otherTree.CreateElement(HUDElement::kTypeEdit);
    Name("theirs", theirs);
    Expect({
        {"hud.getFocusedComponent ( user )", "nil"},
        {"hud.setFocus ( edit ), hud.setFocus ( label ), hud.setFocus ( nil )", "true, false, false"},
        {"hud.getFocusedComponent ( user ), hud.getFocusedComponent ( remote )", "edit, nil"},
        {"hud.setFocus ( theirs ), hud.getFocusedComponent ( other )", "true, theirs"},
        {"hud.enterModalMode ( edit ), hud.enterModalMode ( edit )", "true, false"},
        {"hud.leaveModalMode ( edit )", ""},
        {"hud.enterModalMode ( edit ), hud.enterModalMode ( theirs )", "true, false"},
        {"hud.getUnderCursorComponent ( user ), hud.getUnderCursorListItem ( user )", "nil, nil"},
        {"hud.setComponentPosition ( label, 75, 75 )", ""},
        {"hud.setComponentSize ( label, 10, 10 )", ""},
        {"hud.getComponentAtPoint ( user, 79, 71 ), hud.getComponentAtPoint ( user, 81, 71 )", "label, nil"},
        {"hud.getComponentAtPoint ( remote, 75, 75 )", "nil"},
        {"hud.setCursorVisible ( user, false )", ""},
        {"hud.forceCursorShape ( user, 258 )", ""},
        {"hud.getCursorPosition ( remote )", "50, 50"},
        {"hud.setDefaultTextShadowColor ( nil, 1, 2, 3, 260 )", ""},
        {"hud.getDefaultTextShadowColor ( nil )", "1, 2, 3, 4"},
        {"hud.setDefaultOnClickAction ( user, action )", ""},
        {"hud.setDefaultOnClickedAction ( nil, action )", ""},
    });
    EXPECT_FALSE(m_tree.isCursorVisible);
    EXPECT_EQ(m_tree.forcedCursorShape, HUDTree::kCursorShapeHandPointing);
    EXPECT_TRUE(m_tree.defaultOnClickAction.IsSet());
    EXPECT_TRUE(m_tree.defaultOnClickedAction.IsSet());
}

TEST_P(AIScriptAPI_HUDTest, MoviesPlay) {
    HUDElement* component = Add("screen", HUDElement::kTypeMovie);
    Add("label", HUDElement::kTypeLabel);
    const auto movie = Ref<Testing::FakeMovie>::Adopt(new Testing::FakeMovie);
    component->movie = movie.Get();
    m_tree.GetElements().FindByTag("label")->movie = movie.Get();
    Expect({
        {"hud.playMovie ( screen )", ""},
        {"hud.pauseMovie ( screen )", ""},
        {"hud.stopMovie ( screen )", ""},
        {"hud.playMovie ( label )", ""},
        {"hud.getMoviePlaybackCursor ( screen ), hud.getMoviePlaybackCursor ( label )", "2500, 0"},
        {"hud.getMoviePlaybackProgress ( screen ), hud.getMovieBufferingProgress ( screen )", "127.5, 255"},
        {"hud.setMovieTransparentColor ( screen, 0, 255, 0, 10 )", ""},
    });
    EXPECT_EQ(movie->notes, "play pause stop ");
    EXPECT_EQ(movie->transparentColor, GFXColor(0x00FF000Au));
    Expect({
        {"hud.setMovieTransparentColor ( screen, 0, 255, 0, -1 )", ""},
        // The old movie goes in any case.
        {"hud.setMovieClip ( screen, 'missing' ), hud.setMovieExternalClip ( label, '../x.ogg' )",
         "false, false"},
        {"hud.getMoviePlaybackProgress ( screen )", "0"},
    });
    EXPECT_FALSE(movie->transparentColor);
    EXPECT_EQ(movie->GetRefCount(), 1u);

    // The same one again begins anew.
    Resource::GetFactory()->SetCreator(Resource::kMovie,
                                       []() -> Resource* { return new Testing::FakeMovie; });
    const auto getNotes = [&] { return static_cast<Testing::FakeMovie*>(component->movie.Get())->notes; };
    Expect({{"hud.setMovieClip ( screen, 'Film' )", "true"}, {"hud.playMovie ( screen )", ""}});
    EXPECT_EQ(getNotes(), "play ");
    Expect({{"hud.setMovieClip ( screen, 'Film' )", "true"}});
    EXPECT_EQ(getNotes(), "");
}

/// Joins the kernel before it starts.
struct SoundDevice {
    SoundDevice() { Kernel::SetDeviceCreator(Kernel::kSoundDevice, SNDDevice::Create); }
    ~SoundDevice() { Kernel::SetDeviceCreator(Kernel::kSoundDevice, nullptr); }
};
class AIScriptAPI_HUDSoundTest : SoundDevice, public AIScriptAPI_HUDTest {};
SCRIPT_TESTS(AIScriptAPI_HUDSoundTest);

TEST_P(AIScriptAPI_HUDSoundTest, SoundsPlay) {
    ASSERT_TRUE(SNDDevice::GetInstance()->Init());
    m_folder.Write("Resources/Sounds/Click.snd", Testing::MakeWav(Testing::Tone(441)));
    AddResource<SoundBank>(Resource::kSoundBank, "Bank")
        ->SetSound(3, Resource::GetFactory()->Get<SNDSound>(Resource::kSound, "Click"));
    Expect({
        {"hud.getSoundBankName ( user )", "''"},
        {"hud.setSoundBank ( nil, 'Bank' ), hud.setSoundBank ( user, 'missing' )", "true, false"},
        {"hud.getSoundBankName ( other )", "'Bank'"},

        {"hud.playSound ( remote, 3, 255, true )", ""},
        {"hud.playSound ( user, 2, 255, true )", ""},
        {"hud.isSoundPlaying ( user, 3 ), hud.isSoundPlaying ( user, 2 )", "false, false"},
        {"hud.playSound ( user, 3, 510, true )", ""},
        {"hud.setSoundVolume ( user, 3, -20 )", ""},
        {"hud.isSoundPlaying ( user, 3 ), hud.isSoundPaused ( user, 3 )", "true, false"},
        {"hud.isSoundPlaying ( remote, 3 ), hud.getSoundPlaybackProgress ( remote, 3 )", "false, 0"},
        {"hud.pauseSound ( user, 3 )", ""},
        {"hud.isSoundPlaying ( user, 3 ), hud.isSoundPaused ( user, 3 )", "true, true"},
        {"hud.resumeSound ( user, 3 )", ""},
        {"hud.isSoundPaused ( user, 3 )", "false"},
        {"hud.stopSound ( user, 3 )", ""},
        {"hud.isSoundPlaying ( user, 3 )", "false"},

        {"hud.playSound ( user, 3, 255, true )", ""},
        {"hud.stopAllSounds ( user )", ""},
        {"hud.isSoundPlaying ( user, 3 )", "false"},
        {"hud.setSoundBank ( user, '' ), hud.getSoundBankName ( user )", "true, ''"},
    });
}

TEST(AIScriptAPI_HUDTableTest, PluginsFindTheFunctions) {
    VRNX::AIEngineFunctions functions;
    EXPECT_EQ(AIScriptAPI_HUD.RegisterNatives(&functions), 307u);
    // These have identifiers of their own.
    EXPECT_TRUE(functions.GetCallback(0x4CD93A47));
    EXPECT_TRUE(functions.GetCallback(0x84408136));
    EXPECT_FALSE(functions.GetCallback(VRNX::GetFunctionIdentifier("hud", "setSliderThumbImage")));
}

}  // namespace

}  // namespace Corvane::EngineCore
