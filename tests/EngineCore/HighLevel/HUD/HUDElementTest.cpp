#include "EngineCore/HighLevel/HUD/HUDElement.h"

#include <gmock/gmock.h>

#include <thread>

#include "tests/Support/HUDTest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

constexpr float kTolerance = 1e-5f;

MATCHER_P2(IsNear, x, y, "") {
    return std::abs(arg.x - x) < kTolerance && std::abs(arg.y - y) < kTolerance;
}

class HUDElementTest : public Testing::HUDTest {
protected:
    HUDElement* AddList(int rows, float height) {
        HUDElement* list = Add(HUDElement::kTypeList);
        list->listItemsHeight = height;
        for (int i = 0; i < rows; ++i) list->ListAddItem(String().Format("%d", i));
        return list;
    }
    HUDElement* AddEdit(const char* text, HUDElement::Encoding encoding = HUDElement::kEncodingUTF8) {
        HUDElement* edit = Add(HUDElement::kTypeEdit);
        edit->textEncoding = encoding;
        edit->SetText(text);
        return edit;
    }
    static std::string GetSelection(const HUDElement* list) {
        std::string rows;
        for (const HUDElement::ListItem& item : list->GetListItems()) rows += item.isSelected ? 'x' : '.';
        return rows;
    }
};

}  // namespace

TEST_F(HUDElementTest, TypesBringTheirFlags) {
    struct Row {
        int type;
        uint32_t flags;
    };
    constexpr uint32_t kTakesInput = HUDElement::kVisible | HUDElement::kActive | HUDElement::kCanTakeFocus;
    for (const Row& row : {Row{HUDElement::kTypeContainer, HUDElement::kVisible | HUDElement::kActive},
                           {HUDElement::kTypeButton, kTakesInput},
                           {HUDElement::kTypeList, kTakesInput},
                           {HUDElement::kTypeEdit, kTakesInput},
                           {HUDElement::kTypeSlider, kTakesInput},
                           {HUDElement::kTypeCheck, kTakesInput},
                           {HUDElement::kTypeLabel, HUDElement::kVisible},
                           {HUDElement::kTypeWebView, HUDElement::kVisible},
                           {99, HUDElement::kVisible}}) {
        const HUDElement* element = m_tree.CreateElement(HUDElement::Type(row.type));
        EXPECT_EQ(element->HUDProperties::flags, row.flags) << row.type;
        EXPECT_EQ(element->GetListColumns().GetCount(), row.type == HUDElement::kTypeList);
    }
}

TEST_F(HUDElementTest, IsPlacedByItsOrigin) {
    HUDElement* container = Add(HUDElement::kTypeContainer);
    container->position = {0.5f, 0.5f};
    HUDElement* element = Add(HUDElement::kTypePicture);
    element->SetSize({2, 2});
    element->origin = HUDElement::kOriginTopLeft;
    EXPECT_THAT(element->LocalToGlobal({-1, 1}), IsNear(0, 0));
    EXPECT_THAT(element->LocalToGlobal({0, 0}), IsNear(1, -1));
    container->ContainerAddChild(element);
    EXPECT_THAT(element->LocalToGlobal({-1, 1}), IsNear(0.5f, 0.5f));
    EXPECT_THAT(element->LocalToGlobal({1, -1}), IsNear(1.5f, -0.5f));
    EXPECT_THAT(element->GlobalToLocal({1.5f, -0.5f}), IsNear(1, -1));
    element->origin = HUDElement::Origin(200);
    EXPECT_THAT(element->LocalToGlobal({0, 0}), IsNear(0.5f, 0.5f));
    element->SetSize({0, 0});
    EXPECT_THAT(element->GlobalToLocal({1, 1}), IsNear(0, 0));
}

TEST_F(HUDElementTest, FollowsOthersOnTheScreen) {
    HUDElement* container = Add(HUDElement::kTypeContainer);
    container->position = {-0.5f, 0};
    HUDElement* element = Add(HUDElement::kTypePicture);
    container->ContainerAddChild(element);
    HUDElement* target = Add(HUDElement::kTypePicture);
    target->position = {0.5f, 0.5f};
    target->SetSize({0.5f, 0.25f});

    element->MatchElementScreenSpaceWidth(*target);
    EXPECT_THAT(element->GetSize(), IsNear(1, 1));
    element->MatchElementScreenSpaceHeight(*target);
    EXPECT_THAT(element->GetSize(), IsNear(1, 0.5f));
    element->MatchElementScreenSpacePoint(*target, {0, 0});
    EXPECT_THAT(element->LocalToGlobal({-1, -1}), IsNear(0.25f, 0.375f));
    element->origin = HUDElement::kOriginTopLeft;
    element->MatchElementScreenSpacePoint(*target, {1, -1});
    EXPECT_THAT(element->LocalToGlobal({-1, 1}), IsNear(0.75f, 0.375f));
}

TEST_F(HUDElementTest, ContainersLieInEachOtherUpToALimit) {
    Testing::LogCapture log;
    HUDElement* inner = Add(HUDElement::kTypeContainer);
    HUDElement* outer = inner;
    for (int i = 1; i < 256; ++i) {
        HUDElement* container = Add(HUDElement::kTypeContainer);
        ASSERT_TRUE(container->ContainerAddChild(outer));
        outer = container;
    }
    EXPECT_FALSE(Add(HUDElement::kTypeContainer)->ContainerAddChild(outer));
    EXPECT_FALSE(inner->ContainerAddChild(Add(HUDElement::kTypePicture)));
    EXPECT_EQ(log.Take().size(), 2u);
}

TEST_F(HUDElementTest, ScrollsByRows) {
    HUDElement* list = AddList(10, 0.25f);
    float hidden;
    EXPECT_NEAR(list->ListGetVScrollRange(), 0.6f, kTolerance);
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), 0);
    EXPECT_EQ(list->ListGetLastVisibleItem(hidden), 4);
    EXPECT_EQ(hidden, 1) << "The fifth row lies just below the list";
    list->ListScrollDown();
    EXPECT_NEAR(list->ListGetVScrollPos(), 0.1f, kTolerance);
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), 1);
    list->ListSetVScrollPos(0.25f);
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), 2);
    EXPECT_NEAR(hidden, 0.5f, kTolerance);
    EXPECT_EQ(list->ListGetLastVisibleItem(hidden), 6);
    EXPECT_NEAR(hidden, 0.5f, kTolerance);
    list->ListSetVScrollPos(5);
    EXPECT_EQ(list->ListGetLastVisibleItem(hidden), 9);
    EXPECT_EQ(hidden, 0);
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), 6);

    // The thumb is at the bottom.
    EXPECT_NEAR(list->ListGetVScrollBarForegroundArea().min.y, list->ListGetVScrollBarBackgroundArea().min.y,
                kTolerance);
    // After some rows have gone, the first step up is a whole one.
    for (int i = 0; i < 2; ++i) list->ListRemoveItemAt(0);
    EXPECT_NEAR(list->ListGetVScrollPos(), 0.5f, kTolerance);
    list->ListScrollUp();
    EXPECT_NEAR(list->ListGetVScrollPos(), 0.375f, kTolerance);
    for (int i = 0; i < 2; ++i) list->ListAddItem("item");
    list->ListSetVScrollPos(5);

    // Rows that go take the rest along, but a list that is filled again stands where it was.
    for (int i = 0; i < 7; ++i) list->ListRemoveItemAt(0);
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), 0);
    EXPECT_EQ(list->ListGetLastVisibleItem(hidden), 2);
    list->ListScrollDown();
    EXPECT_EQ(list->ListGetVScrollPos(), 0);
    list->ListRemoveAllItems();
    EXPECT_EQ(list->ListGetFirstVisibleItem(hidden), -1);
    EXPECT_EQ(list->ListGetLastVisibleItem(hidden), -1);
}

TEST_F(HUDElementTest, ScrollsSmoothlyToRest) {
    HUDElement* list = AddList(10, 0.25f);
    list->SetState(HUDElement::kSmoothScrolling, true);
    list->ListSetVScrollPos(0.5f);
    EXPECT_EQ(list->ListGetVScrollPos(), 0);
    float last = 0;
    for (int i = 0; i < 200 && last < 0.49f; ++i) {
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
        list->ListUpdateVScrollPos();
        EXPECT_GT(list->ListGetVScrollPos(), last);
        EXPECT_LE(list->ListGetVScrollPos(), 0.5f);
        last = list->ListGetVScrollPos();
    }
    EXPECT_GE(last, 0.49f);

    // After a rest it begins gently, too.
    list = AddList(10, 0.25f);
    list->SetState(HUDElement::kSmoothScrolling, true);
    std::this_thread::sleep_for(std::chrono::milliseconds(150));
    Timer timer;
    list->ListSetVScrollPos(0.5f);
    list->ListUpdateVScrollPos();
    timer.Update();
    EXPECT_LE(list->ListGetVScrollPos(), 0.5f * 5 * timer.GetElapsed());
}

TEST_F(HUDElementTest, SelectsRows) {
    HUDElement* list = AddList(4, 0.25f);
    list->ListSelectAllItems(true);
    EXPECT_FALSE(list->ListSelectItemAt(4, true));
    EXPECT_TRUE(list->ListToggleSelectItemAt(1));
    EXPECT_EQ(GetSelection(list), "x.xx");
    EXPECT_EQ(list->ListGetSelectedItemCount(), 3u);
    EXPECT_EQ(list->ListGetSelectedItemAt(1), 2);
    EXPECT_EQ(list->ListGetSelectedItemAt(3), -1);

    list->SetState(HUDElement::kSingleSelection, true);
    EXPECT_EQ(GetSelection(list), "x.xx");
    EXPECT_TRUE(list->ListSelectItemAt(1, true));
    EXPECT_EQ(GetSelection(list), ".x..");
    list->SetState(HUDElement::kSingleSelectionTogglingDisabled, true);
    EXPECT_FALSE(list->ListToggleSelectItemAt(1));
    EXPECT_TRUE(list->ListToggleSelectItemAt(2));
    EXPECT_EQ(GetSelection(list), "..x.");
    list->ListEnableSelection(false);
    EXPECT_EQ(GetSelection(list), "....");
}

TEST_F(HUDElementTest, CellsAreMadeWhenTheyAreSet) {
    HUDElement* list = AddList(1, 0.25f);
    list->ListSetItemTextAt(0, 2, "c");
    list->ListSetItemTextAt(1, 0, "no such row");
    list->ListSetItemTextAt(0, 0xFFFFFFFF, "no such column");
    list->ListSetItemIconAt(0, 0xFFFFFFFF, nullptr);
    const Array<String>& texts = list->GetListItems()[0].texts;
    ASSERT_EQ(texts.GetCount(), 3u);
    EXPECT_EQ(texts[0], "0");
    EXPECT_EQ(texts[2], "c");
    EXPECT_EQ(list->ListAddColumn(), 1u);
    EXPECT_TRUE(list->ListGetColumnAt(1));
    EXPECT_FALSE(list->ListGetColumnAt(2));
}

TEST_F(HUDElementTest, CountsTheLinesOfItsText) {
    HUDElement* label = Add(HUDElement::kTypeLabel);
    label->SetText("one two six");
    EXPECT_EQ(label->ComputeTextTotalLineCount(), 0u);
    const Ref<GFXFont> font = GFXFont::Create();
    for (int slot = 0; slot < 256; ++slot) font->StaticFontSetGlyphWidth(uint8_t(slot), 0.5f);
    m_tree.defaultFont = font;
    label->textHeight = 0.1f;
    EXPECT_EQ(label->ComputeTextTotalLineCount(), 1u);
    label->SetSize({0.25f, 1});
    EXPECT_EQ(label->ComputeTextTotalLineCount(), 3u);
    label->SetText("");
    EXPECT_EQ(label->ComputeTextTotalLineCount(), 0u);
}

TEST_F(HUDElementTest, EditsWholeCharacters) {
    HUDElement* edit = AddEdit("aé€");
    EXPECT_EQ(edit->EditGetCursorPos(), 6u);
    edit->EditDecreaseCursorPos();
    EXPECT_EQ(edit->EditGetCursorPos(), 3u);
    edit->EditRemoveCharBeforeCursor();
    EXPECT_EQ(edit->GetText(), "a€");
    edit->EditAddCharAfterCursor("ü");
    EXPECT_EQ(edit->GetText(), "aü€");
    edit->EditRemoveCharAfterCursor();
    EXPECT_EQ(edit->GetText(), "aü");
    edit->EditRemoveCharAfterCursor();
    edit->EditIncreaseCursorPos();
    EXPECT_EQ(edit->EditGetCursorPos(), 3u);
    edit->EditSetCursorPos(0);
    edit->EditDecreaseCursorPos();
    edit->EditRemoveCharBeforeCursor();
    EXPECT_EQ(edit->GetText(), "aü");

    HUDElement* ascii = AddEdit("\xE9\x80", HUDElement::kEncodingASCII);
    ascii->EditRemoveCharBeforeCursor();
    EXPECT_EQ(ascii->GetText(), "\xE9");

    // Bytes that are no characters don't hold the cursor.
    HUDElement* broken = AddEdit("\x80\x80z");
    broken->EditSetCursorPos(0);
    for (int i = 0; i < 3; ++i) broken->EditRemoveCharAfterCursor();
    EXPECT_TRUE(broken->GetText().IsEmpty());
}

TEST_F(HUDElementTest, EditsHoldAsMuchAsTheyMay) {
    HUDElement* edit = AddEdit("");
    edit->editTextMaxLength = 4;
    edit->SetText("abcdef");
    EXPECT_EQ(edit->GetText(), "abcd");
    EXPECT_EQ(edit->EditGetCursorPos(), 4u);
    edit->EditAddCharAfterCursor("e");
    EXPECT_EQ(edit->GetText(), "abcd");
    edit->SetText("ab€");
    EXPECT_EQ(edit->GetText(), "ab") << "Half a character is none";
    edit->EditAddCharAfterCursor("€");
    edit->EditAddCharAfterCursor("é");
    EXPECT_EQ(edit->GetText(), "abé");
}

TEST_F(HUDElementTest, SlidersKeepToTheirRange) {
    HUDElement* slider = Add(HUDElement::kTypeSlider);
    slider->SliderSetValue(300);
    EXPECT_EQ(slider->sliderValue, 255);
    EXPECT_NEAR(slider->SliderGetThumbArea(0.1f).max.x, 1, kTolerance);
    slider->orientation = HUDElement::kRightToLeft;
    EXPECT_NEAR(slider->SliderGetThumbArea(0.1f).min.x, 0, kTolerance);
    slider->orientation = HUDElement::kBottomToTop;
    EXPECT_NEAR(slider->SliderGetThumbArea(4).min.y, 0.75f, kTolerance);
    slider->orientation = HUDElement::kTopToBottom;
    EXPECT_NEAR(slider->SliderGetThumbArea(4).max.y, 0.25f, kTolerance);
    slider->sliderRangeMax = 100;
    EXPECT_NEAR(slider->SliderGetThumbArea(4).min.y, 0, kTolerance) << "the value is too large now";

    slider->sliderRangeMin = 10;
    slider->sliderRangeMax = 5;
    slider->SliderSetValue(7);
    EXPECT_EQ(slider->sliderValue, 10);
    slider->sliderRangeMax = 10;
    slider->orientation = HUDElement::kLeftToRight;
    EXPECT_EQ(slider->SliderGetThumbArea(0.1f).min.x, 0);
}

}  // namespace Corvane::EngineCore
