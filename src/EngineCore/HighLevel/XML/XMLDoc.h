#pragma once

#include "EngineCore/HighLevel/XML/XMLNode.h"

namespace Corvane::EngineCore {

/// The root of a tree, with the error of the last parse.
class XMLDoc : public XMLNode {
public:
    XMLDoc() : XMLNode(kDocument) {}

    /// Appends what the text holds; false at the first error.
    bool Parse(const char* text, uint32_t length);
    void Copy(const XMLDoc& source);
    /// The first child that is an element.
    XMLNode* RootElement() const;

    bool HasError() const { return m_hasError; }
    const String& GetErrorText() const { return m_errorText; }
    void ClearError();

private:
    bool m_hasError = false;
    String m_errorText;
};

}  // namespace Corvane::EngineCore
