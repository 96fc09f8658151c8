#pragma once

#include "EngineCore/HighLevel/Game/PlayerInterface.h"
#include "EngineCore/HighLevel/HUD/HUDAction.h"
#include "EngineCore/HighLevel/HUD/HUDElement.h"
#include "EngineCore/HighLevel/HUD/HUDInput.h"
#include "EngineCore/HighLevel/HUD/HUDOutput.h"
#include "EngineCore/HighLevel/HUD/HUDTimer.h"
#include "EngineCore/HighLevel/Sound/SoundPlayer.h"
#include "EngineCore/LowLevel/Core/Ray3.h"

namespace Corvane::EngineCore {

class HUDTemplate;

/// A user's on-screen interface: components, the actions that change them, and timers. Each may have a tag,
/// which no other of its kind has.
class HUDTree final : public PlayerInterface, public SoundPlayer, public Allocated<Memory::kGeneral> {
public:
    using CursorShape = INPDevice::CursorShape;
    using enum INPDevice::CursorShape;
    /// The part of a list or slider that a point is on.
    enum SubElement : uint8_t {
        kNoSubElement,
        kListItems,
        kListScrollBarThumb,
        kListScrollBarTopArrow,
        kListScrollBarBottomArrow,
        kSliderThumb,
    };
    /// The events that scripts may forward; the numbers are theirs.
    enum InputEventType : uint8_t {
        kOnMouseMove = 0,
        kOnMouseButtonDown = 1,  ///< of the first button, as the next one
        kOnMouseButtonUp = 2,
        kNotForwarded = 3,
        kOnKeyboardKeyDown = 4,
        kOnKeyboardKeyUp = 5,
        kOnJoypadStickMove = 6,  ///< of the first joypad, as the next ones
        kOnJoypadButtonDown = 7,
        kOnJoypadButtonUp = 8,
    };
    enum InputEventTarget : uint32_t {
        kCurrentUserMainCamera = 0,
        kCurrentUserMainObject = 1,
        kCurrentUser = 255,
    };
    /// Input of which scripts have asked that it go to one AI model.
    struct InputEventMapping {
        uint8_t type;
        uint32_t code;
        uint32_t target;
        String aiModelName;
    };

    explicit HUDTree(GamePlayer& user);
    ~HUDTree() override;
    HUDTree(const HUDTree&) = delete;
    HUDTree& operator=(const HUDTree&) = delete;

    /// For `EngineServices::SetPlayerInterfaceCreator`.
    static PlayerInterface* Create(GamePlayer* user) { return new HUDTree(*user); }
    /// The user's tree, or null.
    static HUDTree* Get(const GamePlayer* user);

    GamePlayer& GetUser() const { return m_user; }

    void UpdateFromInput() override;
    /// Lets time pass for timers and actions. Actions that are called meanwhile run in the same frame, but
    /// one that has ended in it waits for the next.
    void RunOneFrame(float seconds) override;
    /// Destroys every member and output, and forgets the settings.
    void Reset() override;
    bool CallAction(const char* tag, const AIVariable* arguments, uint32_t count) override;
    bool IsVirtualKeyboardNeeded() const override;

    // Members. With a tag that is in use there is none, and a warning.

    const HUDMembers<HUDElement>& GetElements() const { return m_elements; }
    const HUDMembers<HUDAction>& GetActions() const { return m_actions; }
    const HUDMembers<HUDTimer>& GetTimers() const { return m_timers; }
    HUDElement* CreateElement(HUDElement::Type type, const char* tag = nullptr);
    HUDAction* CreateAction(const char* tag = nullptr);
    HUDTimer* CreateTimer(const char* tag = nullptr);
    /// Children go with their container. These ignore what is no member of this tree.
    void DestroyElement(HUDLink<HUDElement> element);
    void DestroyAction(HUDLink<HUDAction> action);
    void DestroyTimer(HUDLink<HUDTimer> timer);
    /// The member, or null when it is gone, or another tree's.
    HUDElement* Find(HUDLink<HUDElement> element) const { return m_elements.Find(element); }
    HUDAction* Find(HUDLink<HUDAction> action) const { return m_actions.Find(action); }
    HUDTimer* Find(HUDLink<HUDTimer> timer) const { return m_timers.Find(timer); }
    /// False, with a warning for each, when members call actions that are gone.
    bool CheckValidity() const;

    // Templates. The members of an instance have its name, "." and their names in the template as tags.

    bool InstanciateTemplate(const HUDTemplate* description, const char* instanceName);
    void DestroyTemplateInstance(const char* instanceName);

    // Actions.

    /// False when there is no such action, or it runs already.
    bool CallAction(HUDLink<HUDAction> action);
    /// Deferred, the action may have had its step in this frame, but has no other one.
    void StopAction(HUDLink<HUDAction> action, bool deferred = false);
    void StopAllActions();
    void PauseAllActions(bool paused);

    // What is on the screen, and in render maps.

    /// In the order in which they are drawn.
    const Array<HUDElement*>& GetTopLevelElements() const { return m_topLevelElements; }
    /// By the names of their render maps.
    StringHashTable<HUDOutput>& GetOffscreenOutputs() { return m_offscreenOutputs; }
    /// Moves a component without a parent into the render map of that name, or back to the screen when it is
    /// empty. False when it is there already, and when there is no such map.
    bool SetElementOffscreenOutput(HUDElement* element, const String& renderMapName);
    /// Width / height of the screen as the user sees it, and the inverse.
    float GetViewportAspectRatio() const { return m_viewportAspectRatio; }
    float GetViewportInverseAspectRatio() const { return m_viewportInverseAspectRatio; }
    /// For the components' waves.
    double GetWaveTime() const { return m_waveTime; }

    Ref<GFXFont> defaultFont;
    GFXColor defaultTextShadowColor;
    /// Called when the mouse is pressed, or released, where no component takes it.
    HUDLink<HUDAction> defaultOnClickAction;
    HUDLink<HUDAction> defaultOnClickedAction;

    // Input. Points are in the screen's space, from -1 to 1 with y upwards.

    /// Null when the component can't take it, and false then.
    bool SetFocusedElement(HUDLink<HUDElement> element);
    HUDElement* GetFocusedElement() const { return m_focusedElement; }
    enum Direction : uint8_t { kUp, kDown, kRight, kLeft };
    /// The nearest component on the screen that lies in a direction from another one or, without one, from
    /// where a user begins to go there. Null when there is none.
    HUDElement* FindNextFocusableElement(const HUDElement* from, Direction direction) const;
    HUDElement* FindUnderCoordElement(const Vector2& point) const;
    HUDElement* GetUnderCursorElement() const { return m_underCursorElement; }
    SubElement GetUnderCursorSubElement() const { return m_underCursorSubElement; }
    /// -1 for none.
    int GetUnderCursorListItem() const { return m_underCursorListItem; }

    /// Only the component that entered last, and what is in it, takes input. False when it has entered
    /// already.
    bool EnterModalLoop(HUDLink<HUDElement> element);
    void LeaveModalLoop(HUDLink<HUDElement> element);

    void ForwardInputEvent(uint8_t type, uint32_t code, uint32_t target, const String& aiModelName);

    const Vector2& GetCursorPosition() const { return m_input.cursorPosition; }
    /// Where the first button was pressed the last time.
    const Vector2& GetLastClickPosition() const { return m_input.clickPosition; }
    /// Moves the mouse.
    void SetCursorPosition(const Vector2& position);
    CursorShape GetCursorShape() const { return m_cursorShape; }
    void SetCursorShape(uint8_t shape) override;
    /// `kCursorShapeNone` leaves the choice to the input.
    CursorShape forcedCursorShape = kCursorShapeNone;
    bool isCursorVisible = true;

    /// Stops the sounds of the old one.
    void SetSoundBank(SoundBank* bank);

private:
    friend class HUDElement;

    void UpdateCurrentViewportInfos();
    void RunActions(float seconds);
    /// Frees a component without children.
    void Destroy(HUDElement* element);
    /// Takes a component out of its container, the screen or its output.
    void Detach(HUDElement* element);
    // Siblings on the screen and in containers are always sorted by their z-order.

    static void AddInOrder(Array<HUDElement*>& siblings, HUDElement* element);
    /// Called when the component's z-order has changed.
    void UpdateOrder(HUDElement* element);
    /// Moves the one component that may stand in the wrong place.
    static void MoveInOrder(Array<HUDElement*>& siblings, uint32_t index);

    // Reactions to input. A component that takes none of it is null here.

    bool CanKeepFocus() const;
    void CallFocusActions();
    void UpdateFromKeyboard(HUDElement& element);
    void EnterText(HUDElement& edit) const;
    static void EnterCharacter(HUDElement& edit, uint32_t character);
    void UpdateFromMouse();
    void UpdateCursorRay();
    void UpdateCursorShape(const HUDElement* element);
    bool TakesInput(const HUDElement* element) const;
    void UpdateHoveredElement(HUDElement* element);
    void Press(HUDElement* element);
    void Drag();
    void Release(HUDElement* element);
    void PressList(HUDElement& list);
    void ToggleListItem(HUDElement& list);
    /// How far a finger has scrolled the list since it was pressed.
    float GetDraggedDistance(const HUDElement& list) const;
    void DragListThumb(HUDElement& list) const;
    void PressSlider(HUDElement& slider);
    void DragSlider(HUDElement& slider);
    void SendInputEvents();

    // Points within a component are in fractions of its box, as its areas.

    Vector2 GetPointIn(const HUDElement& element, const Vector2& point) const;
    HUDElement::Area GetSliderThumbArea(const HUDElement& slider) const;
    SubElement FindSubElement(const HUDElement& element, const Vector2& point) const;
    static int FindListItem(const HUDElement& list, const Vector2& point);

    GamePlayer& m_user;
    HUDMembers<HUDElement> m_elements;
    HUDMembers<HUDAction> m_actions;
    HUDMembers<HUDTimer> m_timers;
    Array<HUDElement*> m_topLevelElements;
    StringHashTable<HUDOutput> m_offscreenOutputs;
    /// Null where one has ended in this frame.
    Array<HUDAction*> m_runningActions;
    uint32_t m_frame = 0;
    double m_waveTime = 0;
    float m_viewportAspectRatio = 1;
    float m_viewportInverseAspectRatio = 1;

    // Input. The components are null when they are gone.
    HUDElement* m_hoveredElement = nullptr;
    HUDElement* m_previousFocusedElement = nullptr;
    HUDElement* m_focusedElement = nullptr;
    /// The one that the mouse button was pressed on, until it is released.
    HUDElement* m_capturedElement = nullptr;
    SubElement m_capturedSubElement = kNoSubElement;
    /// Of a list, where it was scrolled to; of a thumb, how far it was from the cursor.
    float m_dragAnchor = 0;
    HUDElement* m_underCursorElement = nullptr;
    SubElement m_underCursorSubElement = kNoSubElement;
    int m_underCursorListItem = -1;
    Array<HUDElement*> m_modalStack;
    Array<InputEventMapping> m_inputEventMappings;
    HUDInput m_input;
    /// From the camera into the scene, through the cursor.
    Ray3 m_cursorRay;
    CursorShape m_cursorShape = kCursorShapeDefault;
    bool m_hasWarnedOfInput = false;
};

}  // namespace Corvane::EngineCore
