#pragma once

#include "EngineCore/HighLevel/XML/XMLDoc.h"

namespace Corvane::EngineCore {

/// The XML document that scripts and messages pass around.
class XMLObject : public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    XMLObject() = default;
    XMLObject(const XMLObject& other) : ScriptTarget() { m_document.Copy(other.m_document); }
    XMLObject& operator=(const XMLObject& other) {
        m_document.Copy(other.m_document);
        return *this;
    }

    XMLDoc& GetDocument() { return m_document; }
    const XMLDoc& GetDocument() const { return m_document; }

    bool IsEmpty() const { return m_document.GetChildCount() == 0; }
    void Empty() { m_document.RemoveAll(); }
    /// The document is empty after a failed parse. A null or empty text fails and changes nothing.
    bool CreateFromString(const char* text);
    bool CreateFromFile(const String& path);
    /// Appends the document's text, without a terminating zero.
    void DumpToBuffer(Buffer& buffer) const { m_document.GetXML(buffer); }
    void DumpToString(String& text) const;

private:
    bool Create(const char* text, uint32_t length);

    XMLDoc m_document;
};

}  // namespace Corvane::EngineCore
