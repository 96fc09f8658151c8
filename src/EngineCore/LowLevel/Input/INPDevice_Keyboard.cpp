#include "EngineCore/LowLevel/Input/INPDevice.h"

#include <SDL.h>

#include <algorithm>
#include <cstring>
#include <iterator>

#include "EngineCore/LowLevel/Core/Unicode.h"

namespace Corvane::EngineCore {

namespace {

/// What the keys from `kFirstSign` on type, in Latin-1.
constexpr char kSigns[] = ",!:;<=>?@[]{}()_.#/\\$\x80&-+*'`\"|\xE8\xE9\xE0\xE7\xF9";
constexpr uint8_t kFirstSign = 77;
constexpr uint8_t kPercentSign = 114;

/// Keys that type nothing, or can't be told by it.
constexpr struct {
    SDL_Keycode symbol;
    INPDevice::Key key;
} kOtherKeys[] = {
    {SDLK_LCTRL, INPDevice::kKeyLControl},
    {SDLK_RCTRL, INPDevice::kKeyRControl},
    {SDLK_LSHIFT, INPDevice::kKeyLShift},
    {SDLK_RSHIFT, INPDevice::kKeyRShift},
    {SDLK_UP, INPDevice::kKeyUp},
    {SDLK_DOWN, INPDevice::kKeyDown},
    {SDLK_RIGHT, INPDevice::kKeyRight},
    {SDLK_LEFT, INPDevice::kKeyLeft},
    {SDLK_ESCAPE, INPDevice::kKeyEscape},
    {SDLK_RETURN, INPDevice::kKeyReturn},
    {SDLK_KP_ENTER, INPDevice::kKeyReturn},
    {SDLK_PAGEUP, INPDevice::kKeyPageUp},
    {SDLK_PAGEDOWN, INPDevice::kKeyPageDown},
    {SDLK_HOME, INPDevice::kKeyHome},
    {SDLK_END, INPDevice::kKeyEnd},
    {SDLK_INSERT, INPDevice::kKeyInsert},
    {SDLK_DELETE, INPDevice::kKeyDelete},
    {SDLK_TAB, INPDevice::kKeyTab},
    {SDLK_BACKSPACE, INPDevice::kKeyBackspace},
    {SDLK_LALT, INPDevice::kKeyLAlt},
    {SDLK_RALT, INPDevice::kKeyRAlt},
    {SDLK_APPLICATION, INPDevice::kKeyMenu},
};

bool CanType(INPDevice::Key key) {
    return std::none_of(std::begin(kOtherKeys), std::end(kOtherKeys),
                        [key](const auto& other) { return other.key == key; });
}

INPDevice::Key GetKeyOf(uint32_t scancode, SDL_Keycode symbol) {
    if (symbol >= SDLK_F1 && symbol <= SDLK_F12) return INPDevice::Key(INPDevice::kKeyF1 + symbol - SDLK_F1);
    for (const auto& other : kOtherKeys) {
        if (other.symbol == symbol) return other.key;
    }
    // A letter of another alphabet shares its key with a Latin one. Latin ones such as "ü" and "ı", which end
    // before the Greek, don't: what they displace has a key elsewhere.
    const bool isForeign = symbol >= 0x370 && symbol < SDLK_SCANCODE_MASK;
    if (isForeign && scancode >= SDL_SCANCODE_A && scancode <= SDL_SCANCODE_Z)
        return INPDevice::Key(INPDevice::kKeyA + scancode - SDL_SCANCODE_A);
    // The others are named by the character that they type alone.
    return INPDevice::GetKey(uint32_t(symbol));
}

}  // namespace

INPDevice::Key INPDevice::GetKey(uint32_t character) {
    if (character >= 'a' && character <= 'z') return Key(kKeyA + character - 'a');
    if (character >= 'A' && character <= 'Z') return Key(kKeyA + character - 'A');
    if (character >= '0' && character <= '9') return Key(kKey0 + character - '0');
    if (character == ' ') return kKeySpace;
    if (character == '%') return Key(kPercentSign);
    if (character == 0 || character > 0xFF) return kKeyUnknown;
    const char* sign = std::strchr(kSigns, char(character));
    return sign ? Key(kFirstSign + (sign - kSigns)) : kKeyUnknown;
}

const INPDevice::KeyboardEvent* INPDevice::PeekNextKeyboardEvent() {
    m_areKeysTaken = true;
    if (m_keyboardEvents.GetCount() == 0) return nullptr;
    const KeyboardEvent& event = m_keyboardEvents[0];
    m_currentKeyboardEvent = event;
    if (event.onlyTypes) {
        PopKeyboardEvent();
        return &m_currentKeyboardEvent;
    }
    // A second change waits for the next frame, and what comes behind it as well.
    if (m_changedKeys.Get(event.key)) return nullptr;
    m_changedKeys.Set(event.key, true);
    m_keysDown.Set(event.key, event.isDown);
    PopKeyboardEvent();
    return &m_currentKeyboardEvent;
}

void INPDevice::DropKeyboardEvents() {
    for (; m_keyboardEvents.GetCount() > 0; PopKeyboardEvent()) {
        const KeyboardEvent& event = m_keyboardEvents[0];
        if (!event.onlyTypes) m_keysDown.Set(event.key, event.isDown);
    }
}

void INPDevice::PushText(uint32_t character, Key key) {
    m_keyboardEvents.Push({character, key, true, true});
    ++m_queuedTextCount;
}

void INPDevice::PopKeyboardEvent() {
    m_queuedTextCount -= m_keyboardEvents[0].onlyTypes;
    m_keyboardEvents.Pop();
}

bool INPDevice::TakesKeyPress() const {
    const uint32_t waitingKeys = m_keyboardEvents.GetCount() - m_queuedTextCount;
    return !m_isPaused && waitingKeys + m_pressedKeys.GetCount() + 1 < kQueueCapacity &&
           m_queuedTextCount < kTextCapacity;
}

void INPDevice::NoteKeyPress(uint32_t scancode, int32_t symbol) {
    if (!TakesKeyPress()) return;
    const Key* pressed = m_pressedKeys.Get(scancode);
    m_newScancode = pressed ? 0 : scancode;
    // A key that repeats stays what it was. There may be several repeats in a frame, and nothing waits for
    // them.
    if (pressed) return PushText(0, *pressed);
    const Key key = GetKeyOf(scancode, symbol);
    m_pressedKeys.Add(scancode, key);
    m_keyboardEvents.Push({0, key, true});
}

void INPDevice::NoteKeyRelease(uint32_t scancode) {
    const Key* key = m_pressedKeys.Get(scancode);
    if (!key) return;
    m_keyboardEvents.Push({0, *key, false});
    m_pressedKeys.Remove(scancode);
}

void INPDevice::NoteText(const char* text) {
    uint32_t character;
    auto* next = reinterpret_cast<const uint8_t*>(text);
    const uint32_t firstSize = *next ? Unicode::UTF8toUCS4(next, character) : 0;
    if (firstSize == 0 || m_isPaused) return;
    if (!next[firstSize]) {
        if (TakesKeyPress()) NoteCharacter(character);
        return;
    }
    // No key types several characters.
    while (*next && m_queuedTextCount < kTextCapacity) {
        const uint32_t size = Unicode::UTF8toUCS4(next, character);
        if (size == 0) return;
        next += size;
        PushText(character, GetKey(character));
    }
}

void INPDevice::NoteCharacter(uint32_t character) {
    const Key key = GetKey(character);
    const uint32_t count = m_keyboardEvents.GetCount();
    KeyboardEvent* last = count > 0 ? &m_keyboardEvents[count - 1] : nullptr;
    if (!last || !last->isDown || last->character || !CanType(last->key)) {
        // It comes from no key, but from an input method.
        m_keyboardEvents.Push({character, key, true});
        m_keyboardEvents.Push({0, key, false});
        return;
    }
    // The key was pressed just before, and only now tells what it types.
    last->character = character;
    Key* pressed = m_pressedKeys.Get(m_newScancode);
    if (pressed && key != kKeyUnknown) *pressed = last->key = key;
}

}  // namespace Corvane::EngineCore
