#pragma once

#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// One chunk of an AI model: a function, a handler or a callback of a state. Compiled code, and in the editor
/// its text.
class Script : public Resource, public Allocated<Memory::kAI> {
public:
    static Ref<Script> Create();

    bool Load() override;
    bool Save() override;
    bool LoadByteCode(const String& path);

    const String& GetText() const { return m_text; }
    void SetText(const String& text);
    const Buffer& GetByteCode() const { return m_byteCode; }

    /// What the chunk's function definition says. Each also works on any text.
    bool FindFunctionName(String& name) const { return FindFunctionName(m_text, name); }
    bool FindFunctionMetatable(String& name) const { return FindFunctionMetatable(m_text, name); }
    bool FindFunctionParameters(Array<String>& names) const { return FindFunctionParameters(m_text, names); }
    bool FindLocalVariables(Array<String>& names) const { return FindLocalVariables(m_text, names); }
    bool FindFunctionReturns(uint32_t& count) const { return FindFunctionReturns(m_text, count); }
    bool FindIfBodyIsEmpty(bool& empty) const { return FindIfBodyIsEmpty(m_text, empty); }
    String BuildStrippedText() const { return BuildStrippedText(m_text); }
    static bool FindFunctionName(const String& text, String& name);
    static bool FindFunctionMetatable(const String& text, String& name);
    static bool FindFunctionParameters(const String& text, Array<String>& names);
    static bool FindLocalVariables(const String& text, Array<String>& names);
    static bool FindFunctionReturns(const String& text, uint32_t& count);
    static bool FindIfBodyIsEmpty(const String& text, bool& empty);
    static String BuildStrippedText(const String& text);

    bool ReplaceFunctionName(const String& name);
    bool ReplaceFunctionMetatable(const String& name);

    /// Adds the texts that the compiled code holds as constants; gives the size of the set.
    uint32_t FindStringsInByteCode(StringHashTable<uint32_t>& strings) const;
    /// The position of a text relative to `start`, or -1 as an unsigned number.
    uint32_t FindTextInByteCode(const String& text, uint32_t start, int length) const;

private:
    Script();

    String m_text;
    Buffer m_byteCode;
};

}  // namespace Corvane::EngineCore
