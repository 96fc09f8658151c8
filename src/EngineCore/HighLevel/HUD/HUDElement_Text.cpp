#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

bool HUDElement::IsWithinCharacter(uint32_t position) const {
    return textEncoding == kEncodingUTF8 && position < text.GetLength() &&
           (uint8_t(text[position]) & 0xC0) == 0x80;
}

void HUDElement::SetText(const String& newText) {
    if (text == newText) return;
    text = newText;
    if (type != kTypeEdit) return;
    m_editCursorPos = std::min<uint32_t>(text.GetLength(), editTextMaxLength);
    while (m_editCursorPos > 0 && IsWithinCharacter(m_editCursorPos)) --m_editCursorPos;
    text.RemoveData(m_editCursorPos, text.GetLength() - m_editCursorPos);
}

uint32_t HUDElement::ComputeTextTotalLineCount() const {
    GFXFont* usedFont = font ? font : GetTree().defaultFont;
    if (!usedFont || text.IsEmpty()) return 0;
    const Vector2 box = LocalToGlobal({1, 1}) - LocalToGlobal({-1, -1});
    const float width = box.x * Math::InvIfNotNull(box.y) * GetTree().GetViewportAspectRatio();
    return usedFont->CountLines(text.GetText(), GetTextStyle(), width);
}

void HUDElement::EditSetCursorPos(uint32_t cursor) {
    m_editCursorPos = std::min(cursor, text.GetLength());
}

void HUDElement::EditIncreaseCursorPos() {
    if (m_editCursorPos < text.GetLength()) ++m_editCursorPos;
    while (IsWithinCharacter(m_editCursorPos)) ++m_editCursorPos;
}

void HUDElement::EditDecreaseCursorPos() {
    if (m_editCursorPos > 0) --m_editCursorPos;
    while (m_editCursorPos > 0 && IsWithinCharacter(m_editCursorPos)) --m_editCursorPos;
}

void HUDElement::EditAddCharAfterCursor(const String& character) {
    if (text.GetLength() + character.GetLength() > editTextMaxLength) return;
    text.InsertData(character.GetText(), m_editCursorPos);
    m_editCursorPos += character.GetLength();
}

void HUDElement::EditRemoveCharAfterCursor() {
    const uint32_t start = m_editCursorPos;
    EditIncreaseCursorPos();
    text.RemoveData(start, m_editCursorPos - start);
    m_editCursorPos = start;
}

void HUDElement::EditRemoveCharBeforeCursor() {
    if (m_editCursorPos == 0) return;
    EditDecreaseCursorPos();
    EditRemoveCharAfterCursor();
}

}  // namespace Corvane::EngineCore
