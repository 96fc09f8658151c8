#include "EngineCore/HighLevel/Scripting/Script.h"

#include <algorithm>
#include <cctype>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

Ref<Script> Script::Create() {
    return TakeNew(new Script, "script");
}

Script::Script() : Resource(kScript) {
    SetFlag(kCanBeSaved, true);
}

bool Script::Load() {
    const EngineEnvironment& environment = EngineEnvironment::Get();
    m_text.Empty();
    File file;
    // Players run compiled code only.
    if (environment.mode == EngineEnvironment::Mode::kEditor &&
        file.OpenForLoad(environment.workPath + ResourceFactory::GetFilePath(kScript, GetName()), false,
                         "")) {
        file >> m_text;
    }
    LoadByteCode(environment.workPath + ResourceFactory::GetFilePath(kScript, GetName(), "lub"));
    // A script without files has nothing to run, which is no failure.
    return true;
}

bool Script::LoadByteCode(const String& path) {
    m_byteCode.Empty(true);
    File file;
    if (!file.OpenForLoad(path)) return false;
    m_byteCode = std::move(file.GetStream());
    return true;
}

bool Script::Save() {
    File file;
    const bool isOpen = OpenForSave(file, false);
    if (isOpen) file << m_text;
    if (!isOpen || !file.Close()) {
        Log::WarningF(Log::kLoadSave, "Could not save script '%s'", GetName().GetText());
        return false;
    }
    SetFlag(kModified, false);
    return true;
}

void Script::SetText(const String& text) {
    m_text = text;
    SetFlag(kModified, true);
}

uint32_t Script::FindStringsInByteCode(StringHashTable<uint32_t>& strings) const {
    constexpr uint32_t kMaxLength = 510;
    String word;
    for (uint32_t i = 0; i < m_byteCode.GetSize(); ++i) {
        const uint8_t byte = m_byteCode.GetData()[i];
        if (byte == 0) {
            if (!word.IsEmpty()) strings.Add(word, 0);
            word.Empty();
        } else if (std::isalnum(byte) && word.GetLength() < kMaxLength) {
            word += char(byte);
        }
    }
    return strings.GetCount();
}

uint32_t Script::FindTextInByteCode(const String& text, uint32_t start, int length) const {
    if (start >= m_byteCode.GetSize()) return Buffer::kNotFound;
    const uint8_t* first = m_byteCode.GetData() + start;
    const uint8_t* last = first + std::min(uint32_t(length), m_byteCode.GetSize() - start);
    const uint8_t* found = std::search(first, last, text.GetText(), text.GetText() + text.GetLength());
    return found == last ? Buffer::kNotFound : uint32_t(found - first);
}

}  // namespace Corvane::EngineCore
