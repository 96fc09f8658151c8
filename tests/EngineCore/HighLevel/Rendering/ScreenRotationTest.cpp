#include "EngineCore/LowLevel/Core/ScreenRotation.h"

#include "EngineCore/HighLevel/Game/GameOptions.h"
#include "EngineCore/HighLevel/Game/MessageManager.h"
#include "EngineCore/LowLevel/Input/INPDevice.h"
#include "tests/Support/InputEvents.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

namespace {

using Testing::Picture;
using Testing::Screen;

/// Joins the kernel before it starts.
struct InputDevice {
    InputDevice() { Kernel::SetDeviceCreator(Kernel::kInputDevice, INPDevice::Create); }
    ~InputDevice() { Kernel::SetDeviceCreator(Kernel::kInputDevice, nullptr); }
};

/// What the user sees at one place of a turned screen: an object, a component in front of it, and a script
/// that is told where the user clicks.
class ScreenRotationTest : public InputDevice, public Testing::RenderingTest {
protected:
    struct Spot {
        int pixels = 0;
        int x = 0;  ///< of the middle
        int y = 0;
    };
    static Spot Find(const Picture& picture, uint32_t color) {
        Spot spot;
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                if (picture.At(x, y) != color) continue;
                ++spot.pixels;
                spot.x += x;
                spot.y += y;
            }
        }
        if (spot.pixels > 0) spot.x /= spot.pixels, spot.y /= spot.pixels;
        return spot;
    }
    /// Tells whether the frame's input calls the action.
    bool RunFrame(const HUDAction* action) {
        INPDevice::GetInstance()->Update();
        m_tree->UpdateFromInput();
        const bool isCalled = action->IsRunning();
        m_tree->RunOneFrame(0.1f);
        m_game->GetMessageManager()->FlushAIMessages();
        return isCalled;
    }

    HUDTree* m_tree = nullptr;
};

}  // namespace

TEST_F(ScreenRotationTest, SceneInterfaceAndTouchesAgree) {
    SDL_Window* window = Screen::GetWindow()->GetSDLWindow();
    INPDevice::GetInstance()->SetWindow(window, 0, 0, Screen::kWidth, Screen::kHeight);
    const Testing::InputEvents events(window);
    m_user = m_game->CreatePlayer(0, true);
    m_user->SetMainCamera(m_camera);
    m_tree = HUDTree::Get(m_user);
    const Ref<AIModel> model = CreateModel("Model", {}, {});
    model->AddHandler("onMouseButtonDown", "nButton, nX, nY, nRayX, nRayY, nRayZ, nDirX, nDirY, nDirZ", false,
                      "", "trace ( nRayX - nDirX * nRayZ / nDirZ ) trace ( nRayY - nDirY * nRayZ / nDirZ )");
    m_user->GetAIController()->AddAIInstance(model);

    const Vector3 place(1, 2.5f, 0);
    AddShape(CreateBox({0.5f, 0.5f, 0}), CreateMaterial(GFXColor(0x800000FF)), place);
    HUDElement* button = m_tree->CreateElement(HUDElement::kTypeButton);
    button->backgroundColor = GFXColor(0x008000FF);
    button->borderColor = GFXColor(0u);
    HUDAction* click = m_tree->CreateAction("click");
    button->typeAction2 = click;

    // What the user sees at the device's lower edge: the lower, left, upper and right one.
    const Vector2 downwards[] = {{0, -1}, {-1, 0}, {0, 1}, {1, 0}};
    for (uint32_t option = 0; option < 4; ++option) {
        SCOPED_TRACE(option);
        m_game->SetOption(kOptionViewportRotation, option, true);
        // The view is 7.5 meters high.
        const Vector2 scale(option % 2 ? 1 / 2.8125f : 1 / 5.f, 1 / 3.75f);
        button->position = scale * Vector2(place.x, place.y);
        button->SetSize(scale * 0.8f);

        button->SetFlag(HUDElement::kVisible, false);
        const Spot box = Find(Draw(), 0xFF0000FF);
        ASSERT_GT(box.pixels, 100);
        EXPECT_EQ(
            box.y<Screen::kHeight / 2, place.x * downwards[option].x + place.y * downwards[option].y> 0);

        // The component hides the object.
        button->SetFlag(HUDElement::kVisible, true);
        const Picture picture = Draw();
        EXPECT_EQ(Find(picture, 0xFF0000FF).pixels, 0);
        const Spot cover = Find(picture, 0x00FF00FF);
        EXPECT_NEAR(cover.x, box.x, 1);
        EXPECT_NEAR(cover.y, box.y, 1);

        events.SetMouseButton(true, box.x, Screen::kHeight - 1 - box.y);
        RunFrame(click);
        float x = 0, y = 0;
        EXPECT_EQ(std::sscanf(TakeTrace().c_str(), "%f %f", &x, &y), 2);
        EXPECT_NEAR(x, place.x, 0.1f);
        EXPECT_NEAR(y, place.y, 0.1f);
        events.SetMouseButton(false, box.x, Screen::kHeight - 1 - box.y);
        EXPECT_TRUE(RunFrame(click));
    }
}

}  // namespace Corvane::EngineCore
