#pragma once

#include "EngineCore/HighLevel/XML/XMLNode.h"

namespace Corvane::EngineCore {

/// The root of a tree, with the error of the last parse.
class XMLDoc : public XMLNode {
public:
    XMLDoc() : XMLNode(kDocument) {}

    /// Elements may lie this deep in each other.
    static constexpr uint32_t kMaxDepth = 256;

    /// Appends what the text holds; false at the first error. References such as "&amp;" stay as they are.
    bool Parse(const char* text, uint32_t length);
    /// Puts a copy of the source's tree in place of this one.
    void Copy(const XMLDoc& source);
    /// The first child that is an element.
    XMLNode* RootElement() const;

    bool HasError() const { return !m_errorText.IsEmpty(); }
    const String& GetErrorText() const { return m_errorText; }
    void ClearError() { m_errorText.Empty(); }

private:
    class Parser;

    String m_errorText;
};

}  // namespace Corvane::EngineCore
