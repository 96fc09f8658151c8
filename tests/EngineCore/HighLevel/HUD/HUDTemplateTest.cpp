#include "EngineCore/HighLevel/HUD/HUDTemplate.h"

#include <gmock/gmock.h>

#include "EngineCore/LowLevel/Resource/FileTag.h"
#include "tests/Support/HUDTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Pair;
using testing::UnorderedElementsAre;

class HUDTemplateTest : public Testing::HUDTest {
protected:
    static constexpr const char* kPath = "Resources/HUD/Menu.hud";

    HUDTemplateTest() { m_folder.Write("Resources/HUD/x", ""); }

    static Ref<HUDTemplate> Create(const char* name = "Menu") {
        return Ref<HUDTemplate>::Adopt(static_cast<HUDTemplate*>(
            Resource::GetFactory()->CreatePersistantResource(Resource::kHUDTemplate, name)));
    }
    static Ref<HUDTemplate> Load() {
        return Resource::GetFactory()->Get<HUDTemplate>(Resource::kHUDTemplate, "Menu");
    }
    template <typename T>
    static Ref<T> AddResource(Resource::Type type, const char* name) {
        return Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreatePersistantResource(type, name)));
    }
    static HUDTemplate::ElementDesc& AddElement(HUDTemplate& menu, const char* name, HUDElement::Type type,
                                                const char* parent = "") {
        const auto element = std::make_shared<HUDTemplate::ElementDesc>();
        element->type = type;
        element->parent = parent;
        menu.elementDescs.Add(name, element);
        return *element;
    }
    /// Writes the sections of a file of that version.
    template <typename... Write>
    void WriteFile(uint8_t version, Write... write) {
        File file;
        file.OpenForSave((m_folder / kPath).c_str());
        FileTag::Write(file, 3);
        file << version;
        const auto writeSection = [&file](auto& content) {
            file.BeginWriteSection();
            content(file);
            file.EndWriteSection();
        };
        (writeSection(write), ...);
        file.Close();
    }
    HUDElement* Get(const char* tag) { return m_tree.GetElements().FindByTag(tag); }
};

constexpr auto WriteNoText = [](File& file) { file << ""; };
constexpr auto WriteNoMembers = [](File& file) { file << uint16_t(0); };

}  // namespace

TEST_F(HUDTemplateTest, SavesWhatItLoaded) {
    const auto image = AddResource<GFXTexture>(Resource::kTexture, "Image");
    const auto map = AddResource<GFXRenderMap>(Resource::kRenderMap, "Map");
    const Ref<HUDTemplate> menu = Create();
    menu->initialAction = "open";
    menu->actionDescs.Add("open", {{"<4><4,4>base<3,1>1", "<13><1,3>100"}, "a note"});
    menu->timerDescs.Add("tick", {1500, "open"});
    for (int type = 1; type <= 16; ++type) {
        HUDTemplate::ElementDesc& element =
            AddElement(*menu, String().Format("e%d", type).GetText(), HUDElement::Type(type));
        element.flags = 0x7B;
        element.position = {0.25f, -0.5f};
        element.backgroundImage = image;
        element.backgroundImageUVScale = {2, 3};
        element.onMouseLeave = "open";
    }
    HUDTemplate::ElementDesc& list = AddElement(*menu, "list", HUDElement::kTypeList, "e1");
    list.stateFlags = HUDElement::kSingleSelection | HUDElement::kFingerScrolling;
    list.listScrollBarForegroundBottomImage = image;
    list.listVScrollBarArrowsHeight = 0.25f;
    list.typeAction1 = "open";
    HUDTemplate::ElementDesc& slider = AddElement(*menu, "slider", HUDElement::kTypeSlider, "nobody");
    slider.sliderRangeMin = -50;
    slider.sliderValue = 7;
    slider.image = image;
    AddElement(*menu, "map", HUDElement::kTypeRenderMap).renderMap = map;
    HUDTemplate::ElementDesc& edit = AddElement(*menu, "edit", HUDElement::kTypeEdit);
    edit.text = "text";
    edit.stateFlags = HUDElement::kSecure;
    edit.textDirection = HUDElement::kDirectionRightToLeft;
    ASSERT_TRUE(menu->Save());
    const std::string file = m_folder.Read(kPath);

    ASSERT_TRUE(menu->Reload());
    EXPECT_THAT(m_log.Take(), IsEmpty());
    EXPECT_TRUE(menu->Save());
    EXPECT_EQ(m_folder.Read(kPath), file);
    const HUDTemplate::ElementDesc& loadedList = **menu->elementDescs.Get("list");
    EXPECT_EQ(loadedList.stateFlags, HUDElement::kSingleSelection | HUDElement::kFingerScrolling);
    EXPECT_EQ(loadedList.listScrollBarForegroundBottomImage, image);
    EXPECT_EQ(loadedList.listVScrollBarArrowsHeight, 0.25f);
    EXPECT_EQ(loadedList.parent, "e1");
    EXPECT_TRUE((*menu->elementDescs.Get("slider"))->parent.IsEmpty());
    EXPECT_EQ((*menu->elementDescs.Get("slider"))->sliderRangeMin, -50);
    EXPECT_EQ((*menu->elementDescs.Get("edit"))->textDirection, HUDElement::kDirectionRightToLeft);
    EXPECT_EQ((*menu->elementDescs.Get("map"))->renderMap, map);

    ResourceRefs refs;
    EXPECT_TRUE(menu->SearchReferencedResources(ResourceRef::kEveryType, refs, false));
    EXPECT_EQ(refs.GetCount(), 2u);
    EXPECT_FALSE(menu->SearchReferencedResources(Resource::kMovie, refs, false));
}

TEST_F(HUDTemplateTest, EditorsChangeIt) {
    const Ref<HUDTemplate> menu = Create();
    const auto hasChanged = [&menu] {
        const bool changed = menu->HasBeenModified();
        menu->SetFlag(Resource::kModified, false);
        return changed;
    };
    // Two hold each other, as damaged files have it.
    const std::pair<const char*, const char*> kElements[] = {
        {"menu", ""},  {"list", "menu"}, {"a", "list"},    {"z", "list"},
        {"b", "menu"}, {"other", ""},    {"loop", "pool"}, {"pool", "loop"}};
    for (const auto& [name, parent] : kElements) {
        HUDTemplate::ElementDesc* element = menu->CreateElement(name, HUDElement::kTypeContainer);
        ASSERT_TRUE(element);
        element->parent = parent;
        EXPECT_TRUE(hasChanged());
    }
    EXPECT_TRUE(menu->CreateAction("open") && hasChanged());
    EXPECT_TRUE(menu->CreateTimer("tick") && hasChanged());
    EXPECT_FALSE(menu->CreateElement("a", HUDElement::kTypeLabel) || menu->CreateAction("open") ||
                 menu->CreateTimer(""));
    EXPECT_FALSE(menu->RemoveElement("") || menu->RemoveAction("close") || menu->RemoveTimer("tock"));
    EXPECT_FALSE(hasChanged());

    EXPECT_TRUE(menu->RemoveElement("menu") && hasChanged());
    EXPECT_EQ(menu->elementDescs.GetCount(), 3u);
    EXPECT_TRUE(menu->RemoveElement("pool"));
    ASSERT_EQ(menu->elementDescs.GetCount(), 1u);
    EXPECT_EQ(menu->elementDescs.GetKeyAt(0), "other");
    EXPECT_TRUE(menu->RemoveAction("open") && menu->RemoveTimer("tick") && hasChanged());
}

TEST_F(HUDTemplateTest, ReadsOldFiles) {
    const auto writeElements = [](uint8_t version) {
        return [version](File& file) {
            const auto writeCommon = [&](const char* name, uint8_t type) {
                file << name << type << "" << 0x03u << Vector2(1, 0) << Vector2(0.5f, 0.25f) << 0.0f << 0.0f
                     << uint8_t(200) << uint8_t(0) << uint8_t(2) << uint8_t(9);
                for (const uint32_t color : {1, 2, 3}) file << GFXColor(color);
                file << "";
                if (version >= 2)
                    file << ""
                         << ""
                         << ""
                         << "";
            };
            file << 2u;
            writeCommon("button", HUDElement::kTypeButton);
            file << "Press" << 0.5f << 0.25f << uint8_t(1) << uint8_t(2) << uint8_t(4);
            if (version >= 1) file << "";
            if (version >= 3) file << "click";
            if (version >= 1) file << "clicked";
            writeCommon("list", HUDElement::kTypeList);
            file << uint8_t(1) << 0.75f << 0.0f << uint8_t(0) << 0.1f << 0.2f << ""
                 << "changed" << 0.5f;
        };
    };
    for (const uint8_t version : {0, 1, 3}) {
        SCOPED_TRACE(version);
        WriteFile(
            version, [](File& file) { file << "first"; }, writeElements(version),
            [](File& file) {
                file << uint16_t(1) << "open" << uint16_t(2) << "<13>"
                     << "";
            },
            [](File& file) { file << uint16_t(1) << "tick" << 20u << "open"; });
        const Ref<HUDTemplate> menu = Load();
        ASSERT_TRUE(menu);
        const HUDTemplate::ElementDesc& button = **menu->elementDescs.Get("button");
        EXPECT_EQ(button.zOrder, 9);
        EXPECT_EQ(button.shapeType, HUDElement::kShapeTypeEllipsoid);
        EXPECT_EQ(button.cornerRadius, 0.05f);
        EXPECT_EQ(button.textLineSpacing, 0.05f);
        EXPECT_EQ(button.textAlignmentV, HUDElement::kAlignTop);
        EXPECT_EQ(button.backgroundImageUVScale, Vector2(1, 1));
        EXPECT_EQ(button.typeAction1, version >= 3 ? "click" : "");
        EXPECT_EQ(button.typeAction2, version >= 1 ? "clicked" : "");
        const HUDTemplate::ElementDesc& list = **menu->elementDescs.Get("list");
        EXPECT_EQ(list.stateFlags, HUDElement::kSingleSelection);
        EXPECT_EQ(list.listItemsHeight, 0.5f);
        EXPECT_EQ(list.listItemsForegroundColorSelected, GFXColor(0xFFFF00FF));
        EXPECT_EQ(menu->actionDescs.Get("open")->commands.GetCount(), 1u);
        EXPECT_EQ(menu->timerDescs.Get("tick")->period, 20u);
    }
}

TEST_F(HUDTemplateTest, NamesStayUnique) {
    WriteFile(
        12, WriteNoText,
        [](File& file) {
            file << 4u;
            for (const char* name : {"a", "a", "a", ""}) {
                file << name << HUDElement::kTypePicture << "" << 0x03u << uint8_t(0) << Vector2()
                     << Vector2() << 0.0f << 0.0f << uint8_t(0) << uint8_t(0) << uint8_t(0) << uint8_t(0)
                     << uint8_t(0) << 0.0f << GFXColor() << GFXColor() << GFXColor() << "Missing" << Vector2()
                     << Vector2() << uint8_t(0) << uint8_t(0) << ""
                     << ""
                     << ""
                     << "";
            }
        },
        WriteNoMembers, WriteNoMembers);
    const Ref<HUDTemplate> menu = Create();
    menu->Load();
    std::vector<std::string> names;
    for (uint32_t i = 0; i < menu->elementDescs.GetCount(); ++i)
        names.push_back(menu->elementDescs.GetKeyAt(i).GetText());
    EXPECT_THAT(names, UnorderedElementsAre("a", "a0", "a00", "0"));
    EXPECT_THAT(m_log.Take(), Contains(Pair(3, "Could not load texture : 'Missing'")));
}

TEST_F(HUDTemplateTest, InstancesAreIndependent) {
    const Ref<HUDTemplate> menu = Create();
    AddElement(*menu, "base", HUDElement::kTypeContainer).size = {2, 2};
    HUDTemplate::ElementDesc& button = AddElement(*menu, "button", HUDElement::kTypeButton, "base");
    button.text = "Press";
    button.zOrder = 200;
    button.typeAction2 = "close";
    button.onGainFocus = "missing";
    HUDTemplate::ElementDesc& edit = AddElement(*menu, "edit", HUDElement::kTypeEdit, "base");
    edit.text = "write";
    HUDTemplate::ElementDesc& slider = AddElement(*menu, "slider", HUDElement::kTypeSlider);
    slider.sliderRangeMax = 10;
    slider.sliderValue = 99;
    slider.flags = 0;
    menu->timerDescs.Add("tick", {1500, "close"});
    menu->initialAction = "open";
    menu->actionDescs.Add("open", {{"<7><4,6>button<1,4>25.0<7,2>75", "<34><4,6>button<2,9>a <1,1> b",
                                    "<15><5,4>tick", "<5><4,6>slider<3,1>1"},
                                   ""});
    menu->actionDescs.Add("close", {{"<4><4,4>base<3,1>0"}, ""});

    ASSERT_TRUE(m_tree.InstanciateTemplate(menu, "a"));
    ASSERT_TRUE(m_tree.InstanciateTemplate(menu, "b"));
    EXPECT_THAT(m_log.Take(), IsEmpty());
    EXPECT_EQ(GetTags(m_tree.GetTopLevelElements()), "a.basea.sliderb.baseb.slider");
    EXPECT_EQ(GetTags(Get("a.base")->GetChildren()), "a.edita.button");
    EXPECT_EQ(Get("a.button")->GetZOrder(), 200);
    EXPECT_TRUE(Get("a.button")->HasFlag(HUDElement::kCanTakeFocus));
    EXPECT_FALSE(Get("a.slider")->HasFlag(HUDElement::kVisible));
    EXPECT_EQ(Get("a.slider")->sliderValue, 10);
    EXPECT_EQ(Get("a.edit")->EditGetCursorPos(), 5u);

    m_tree.StopAction(m_tree.GetActions().FindByTag("b.open"));
    RunFrames(1);
    EXPECT_FLOAT_EQ(Get("a.button")->position.x, -0.5f);
    EXPECT_FLOAT_EQ(Get("a.button")->position.y, 0.5f);
    EXPECT_EQ(Get("a.button")->GetText(), "a <1,1> b");
    EXPECT_TRUE(Get("a.slider")->HasFlag(HUDElement::kActive));
    EXPECT_EQ(Get("b.button")->GetText(), "Press");
    RunFrames(1, 1.4f);
    EXPECT_TRUE(Get("a.base")->HasFlag(HUDElement::kVisible));
    RunFrames(1, 0.2f);
    EXPECT_FALSE(Get("a.base")->HasFlag(HUDElement::kVisible));
    EXPECT_TRUE(Get("b.base")->HasFlag(HUDElement::kVisible));
    m_tree.CallAction(Get("b.button")->typeAction2);
    RunFrames(1);
    EXPECT_FALSE(Get("b.base")->HasFlag(HUDElement::kVisible));
}

TEST_F(HUDTemplateTest, ASecondInstanceOfTheSameNameChangesNothing) {
    const Ref<HUDTemplate> menu = Create();
    AddElement(*menu, "e", HUDElement::kTypeProgress);
    menu->actionDescs.Add("turn", {{"<59><4,1>e<1,3>100<1,1>1<1,4>1000", "<13><1,4>1000"}, ""});
    menu->timerDescs.Add("t", {});
    m_tree.InstanciateTemplate(menu, "a");
    EXPECT_TRUE(m_tree.InstanciateTemplate(menu, "a"));
    EXPECT_THAT(m_log.Take(), ElementsAre(Pair(0, "Could not create component : tag 'a.e' already in use"),
                                          Pair(0, "Could not create action : tag 'a.turn' already in use"),
                                          Pair(0, "Could not create timer : tag 'a.t' already in use")));
    HUDAction* turn = m_tree.GetActions().FindByTag("a.turn");
    m_tree.CallAction(turn);
    RunFrames(3, 1);
    EXPECT_FALSE(turn->IsRunning()) << "Its commands must not be there twice";
}

TEST_F(HUDTemplateTest, InstancesGoByTheirPrefix) {
    const Ref<HUDTemplate> menu = Create();
    AddElement(*menu, "base", HUDElement::kTypeContainer);
    AddElement(*menu, "picture", HUDElement::kTypePicture, "base");
    menu->actionDescs.Add("open", {});
    menu->timerDescs.Add("tick", {});
    for (const char* name : {"a", "a.b", "ab", "A"}) m_tree.InstanciateTemplate(menu, name);
    m_tree.DestroyTemplateInstance("a");
    EXPECT_EQ(GetTags(m_tree.GetTopLevelElements()), "ab.baseA.base");
    EXPECT_EQ(m_tree.GetElements().GetCount(), 4u);
    EXPECT_EQ(m_tree.GetActions().GetCount(), 2u);
    EXPECT_EQ(m_tree.GetTimers().GetCount(), 2u);
    EXPECT_FALSE(m_tree.InstanciateTemplate(nullptr, "a"));
    EXPECT_FALSE(m_tree.InstanciateTemplate(menu, nullptr));
}

TEST_F(HUDTemplateTest, SurvivesWhatMakesNoSense) {
    const Ref<HUDTemplate> menu = Create();
    AddElement(*menu, "a", HUDElement::Type(77), "b");
    AddElement(*menu, "b", HUDElement::kTypeContainer, "c").typeAction1 = "missing";
    AddElement(*menu, "c", HUDElement::kTypeContainer, "b");
    AddElement(*menu, "d", HUDElement::kTypeContainer, "d");
    menu->initialAction = "missing";
    menu->timerDescs.Add("t", {0, "missing"});
    HUDTemplate::ActionDesc action;
    for (const char* command :
         {"", "4", "<", "<4", "<4>", "<x>", "<999>", "<-1>", "<99999999999>", "<4><4,1", "<4><4,9999>a",
          "<4><4,-5>a", "<4><4,1>a<99,3>abc<3,1>0", "<7><1,0><1,3>xyz", "<2><6,6>action<3,1>1<8,3>999<8,1>8"})
        action.commands.Add(command);
    AddElement(*menu, "l", HUDElement::kTypeLabel);
    action.commands.Add(String("<29><4,1>l<2,2000>") + String().Format("%02000d", 0) + "<3,1>1");
    menu->actionDescs.Add("action", action);
    ASSERT_TRUE(m_tree.InstanciateTemplate(menu, "i"));
    EXPECT_TRUE(m_tree.CallAction("i.action", nullptr, 0));
    RunFrames(3);
    EXPECT_FALSE(Get("i.a")->HasFlag(HUDElement::kVisible));
    EXPECT_EQ(Get("i.l")->GetText().GetLength(), 1023u);
    // Of two containers that hold each other, one does.
    EXPECT_EQ(Get("i.b")->GetParent(), Get("i.c"));
    EXPECT_FALSE(Get("i.c")->GetParent());
    m_tree.DestroyTemplateInstance("i");
    EXPECT_EQ(m_tree.GetElements().GetCount(), 0u);
}

TEST_F(HUDTemplateTest, SurvivesDamagedFiles) {
    const Ref<HUDTemplate> menu = Create();
    menu->initialAction = "open";
    for (int type = 1; type <= 16; ++type)
        AddElement(*menu, String().Format("e%d", type).GetText(), HUDElement::Type(type), "e1");
    menu->actionDescs.Add("open", {{"<4><4,2>e2<3,1>0", "<13><1,3>100"}, "a note"});
    menu->timerDescs.Add("tick", {1500, "open"});
    ASSERT_TRUE(menu->Save());
    const std::string file = m_folder.Read(kPath);

    for (size_t size = 0; size < file.size(); size += 7) {
        m_folder.Write(kPath, file.substr(0, size));
        EXPECT_FALSE(menu->Load()) << size;
    }
    uint32_t random = 1;
    for (int round = 0; round < 500; ++round) {
        std::string damaged = file;
        for (int i = 0; i < 5; ++i) {
            random = random * 1664525 + 1013904223;
            damaged[(random >> 8) % damaged.size()] = char(random >> 4);
        }
        m_folder.Write(kPath, damaged);
        menu->Load();
        m_tree.InstanciateTemplate(menu, "i");
        RunFrames(1);
        m_tree.Reset();
    }
}

}  // namespace Corvane::EngineCore
