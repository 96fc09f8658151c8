#include "Content.h"
#include "Tools/InterfaceBuilder.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

constexpr auto kContainer = HUDProperties::kTypeContainer;
constexpr auto kPicture = HUDProperties::kTypePicture;
constexpr auto kButton = HUDProperties::kTypeButton;

constexpr const char* kThin = "Comfortaa-Light";
constexpr const char* kRegular = "Comfortaa-Regular";
constexpr const char* kBold = "Comfortaa-Bold";

constexpr GFXColor kCream{0x807B72FF};
constexpr GFXColor kLamp{0x806C48FF};
constexpr GFXColor kGlow{0x382C16FF};

const Component kComponents[] = {
    // Lets the texts stand out from the sky.
    {.name = "Shade",
     .type = kPicture,
     .place = {0, 1},
     .size = {2, 1.1f},
     .origin = HUDProperties::kOriginTop,
     .isBackground = true,
     .image = "Shade"},

    {.name = "Title", .type = kContainer, .opacity = 0},
    {.name = "Glow",
     .type = kPicture,
     .parent = "Title",
     .place = {0, 0.6f},
     .size = {1.6f, 1},
     .keepsShape = true,
     .isBackground = true,
     .color = kGlow,
     .image = "Glow",
     .blendMode = HUDProperties::kBlendModeAdd},
    {.name = "Harbour",
     .parent = "Title",
     .place = {0, 0.76f},
     .size = {2, 0.13f},
     .color = kCream,
     .text = "HARBOUR",
     .font = kRegular,
     .letterSpacing = 0.32f},
    {.name = "Light",
     .parent = "Title",
     .place = {0, 0.545f},
     .size = {2, 0.29f},
     .color = kCream,
     .text = "LIGHT",
     .font = kBold},
    {.name = "Best",
     .parent = "Title",
     .place = {0, 0.22f},
     .size = {2, 0.085f},
     .opacity = 210,
     .color = kCream,
     .font = kRegular},

    {.name = "Score", .place = {0, 0.78f}, .size = {2, 0.32f}, .opacity = 0, .color = kCream, .font = kThin},
    {.name = "Praise", .place = {0, 0.5f}, .size = {2, 0.14f}, .opacity = 0, .color = kLamp, .font = kBold},

    {.name = "Ending", .type = kContainer, .opacity = 0},
    {.name = "Floors",
     .parent = "Ending",
     .place = {0, 0.76f},
     .size = {2, 0.18f},
     .color = kCream,
     .font = kBold},
    {.name = "Boats",
     .parent = "Ending",
     .place = {0, 0.59f},
     .size = {2, 0.09f},
     .color = kCream,
     .font = kRegular},
    {.name = "Record",
     .parent = "Ending",
     .place = {0, 0.48f},
     .size = {2, 0.09f},
     .color = kLamp,
     .font = kRegular},

    {.name = "Invitation", .type = kContainer, .opacity = 0},
    {.name = "Tap", .parent = "Invitation", .size = {2, 0.09f}, .color = kCream, .font = kRegular},

    // The image shows the button with sounds on and off, side by side.
    {.name = "Sound",
     .type = kButton,
     .place = {1, 1},
     .size = {0.2f, 0.2f},
     .origin = HUDProperties::kOriginTopRight,
     .keepsShape = true,
     .image = "Sound",
     .imageScale = {0.5f, 1},
     .onClick = "ToggleSound"},
};

// What the caller of an action gives.
constexpr auto kText1 = HUDAction::kCallArgument0;
constexpr auto kText2 = HUDAction::RuntimeValue(kText1 + 1);
constexpr auto kText3 = HUDAction::RuntimeValue(kText1 + 2);

/// Each hides the other screens, at whatever point they are.
void AddScreens(InterfaceBuilder& interface) {
    interface.AddAction("Title")
        .Stop("Play")
        .Stop("Ending")
        .Call("HideInvitation")
        .FadeTo("Ending", 0, 250)
        .FadeTo("Score", 0, 250)
        .SetText("Best", kText1)
        .SetPlace("Title", {0, 0.08f})
        .Call("TitleSinks")
        .FadeTo("Title", 255, 800)
        .SetText("Tap", "Tap to build")
        .SetPlace("Invitation", {0, 0.34f})
        .FadeTo("Invitation", 255, 600);
    interface.AddAction("TitleSinks").MoveTo("Title", {0, 0}, 800, HUDAction::kRoot2);

    interface.AddAction("Play")
        .Stop("Title")
        .Stop("Ending")
        .SetText("Score", "0")
        .Call("HideInvitation")
        .FadeTo("Title", 0, 250)
        .FadeTo("Ending", 0, 250)
        .FadeTo("Score", 255, 400);

    interface.AddAction("Ending")
        .Stop("Title")
        .Stop("Play")
        .Call("HideInvitation")
        .FadeTo("Title", 0, 250)
        .FadeTo("Score", 0, 250)
        .SetText("Floors", kText1)
        .SetText("Boats", kText2)
        .SetText("Record", kText3)
        .SetOpacity("Boats", 0)
        .SetOpacity("Record", 0)
        .FadeTo("Ending", 255, 800)
        .FadeTo("Boats", 255, 600)
        .FadeTo("Record", 255, 600)
        .Wait(800)
        .SetText("Tap", "Tap to build again")
        .SetPlace("Invitation", {0, -0.8f})
        .FadeTo("Invitation", 255, 600);
}

void AddInvitation(InterfaceBuilder& interface) {
    interface.AddAction("HideInvitation").FadeTo("Invitation", 0, 250);
    interface.AddAction("Breathe").FadeTo("Tap", 140, 1000).FadeTo("Tap", 255, 1000);
    interface.AddTimer("Breath", 2200, "Breathe");
    interface.AddAction("Begin").StartTimer("Breath");
}

void AddScore(InterfaceBuilder& interface) {
    interface.AddAction("Score").SetText("Score", kText1).SetHeight("Score", 0.42f).Call("ScoreSettles");
    interface.AddAction("ScoreSettles").GrowTo("Score", 0.32f, 400, HUDAction::kSpring1);

    // A new word takes the place of the one before, whose motions need a frame to stop.
    interface.AddAction("Praise")
        .Stop("PraiseRises")
        .Stop("PraiseFades")
        .SetOpacity("Praise", 0)
        .SetText("Praise", kText1)
        .Call("PraiseBegins");
    interface.AddAction("PraiseBegins").Wait(1).Call("PraiseRises").Call("PraiseFades");
    interface.AddAction("PraiseRises")
        .SetPlace("Praise", {0, 0.38f})
        .MoveTo("Praise", {0, 0.54f}, 1000, HUDAction::kRoot2);
    interface.AddAction("PraiseFades").FadeTo("Praise", 255, 100).Wait(500).FadeTo("Praise", 0, 400);
}

void AddSound(InterfaceBuilder& interface) {
    interface.AddAction("ToggleSound").SendEvent("Main", "onToggleSound");
    interface.AddAction("SoundOn").ShiftImage("Sound", {0, 0});
    interface.AddAction("SoundOff").ShiftImage("Sound", {0.5f, 0});
}

}  // namespace

bool BuildInterface() {
    InterfaceBuilder interface("Interface");
    for (const Component& component : kComponents) interface.AddComponent(component);
    AddScreens(interface);
    AddInvitation(interface);
    AddScore(interface);
    AddSound(interface);
    return interface.Save("Begin");
}

}  // namespace HarbourLight
