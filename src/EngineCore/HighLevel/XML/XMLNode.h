#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Buffer.h"
#include "EngineCore/LowLevel/Core/Memory.h"
#include "EngineCore/LowLevel/Core/ScriptTarget.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

struct XMLAttr : ScriptTarget, Allocated<Memory::kGeneral> {
    String name;
    String value;
};

/// A node of an XML tree; owns its attributes and children. A node with a value takes no children.
class XMLNode : public ScriptTarget, public Allocated<Memory::kGeneral> {
public:
    enum Type : uint8_t {
        kElement = 1,
        kProcessingInstruction = 2,
        kComment = 3,
        kCDATA = 4,
        kDocumentType = 5,
        kDocument = 6,
    };

    explicit XMLNode(Type type = kElement) : m_type(type) {}
    XMLNode(const XMLNode&) = delete;
    XMLNode& operator=(const XMLNode&) = delete;
    ~XMLNode() { RemoveAll(); }

    /// A new element; null texts are empty.
    static XMLNode* CreateNode(const char* name, const char* value = nullptr);
    /// A deep copy without a parent.
    XMLNode* CopyBranch() const;

    Type GetType() const { return m_type; }
    const String& GetName() const { return m_name; }
    const String& GetValue() const { return m_value; }
    void SetName(const char* name) { m_name = name; }
    void SetValue(const char* value) { m_value = value; }

    XMLNode* Parent() const { return m_parent; }
    uint32_t GetIndex() const { return m_parent ? m_index - m_parent->m_firstIndex : 0; }
    uint32_t GetChildCount() const { return m_children.GetCount(); }
    XMLNode* GetChild(uint32_t index) const;
    XMLNode* GetChild(const char* name) const;
    /// Without a name, the first child of any type.
    XMLNode* FirstChildElement(const char* name = nullptr) const;
    XMLNode* NextSiblingElement(const char* name = nullptr) const;

    /// These take the node over and give it back, or give null and leave it with the caller when refused.
    XMLNode* AppendChild(XMLNode* node) { return InsertAt(m_children.GetCount(), node); }
    XMLNode* InsertBeforeChild(const XMLNode* child, XMLNode* node);
    XMLNode* InsertAfterChild(const XMLNode* child, XMLNode* node);
    /// These insert a new element or a deep copy.
    XMLNode* AppendChild(const char* name, const char* value = nullptr);
    XMLNode* AppendChild(const XMLNode& node);
    XMLNode* InsertBeforeChild(const XMLNode* child, const XMLNode& node);
    XMLNode* InsertAfterChild(const XMLNode* child, const XMLNode& node);

    void RemoveChildAt(uint32_t index);
    bool RemoveChild(XMLNode* node);
    /// Children and attributes.
    void RemoveAll();

    uint32_t GetAttrCount() const { return m_attributes.GetCount(); }
    XMLAttr* GetAttr(uint32_t index) const;
    XMLAttr* GetAttr(const char* name) const;
    /// The value of the attribute, or null.
    const char* Attribute(const char* name) const;
    /// Does not look for an attribute of the same name.
    XMLAttr* AppendAttr(const char* name, const char* value);
    void RemoveAttrAt(uint32_t index);
    bool RemoveAttr(XMLAttr* attribute);

    /// Appends the node as XML text; each line is indented by one tab per level from `indentation` on.
    void GetXML(Buffer& text, uint32_t indentation = 0) const;

private:
    friend class XMLDoc;

    /// What stands around the value of a node that is no element.
    struct Frame {
        Type type;
        const char* begin;
        const char* end;
    };
    static constexpr Frame kFrames[] = {
        {kProcessingInstruction, "<?", "?>"},
        {kComment, "<!--", "-->"},
        {kCDATA, "<![CDATA[", "]]>"},
        {kDocumentType, "<!DOCTYPE", ">"},
    };

    bool TakesChildren() const { return m_value.IsEmpty() && (m_type == kElement || m_type == kDocument); }
    XMLNode* InsertAt(uint32_t index, XMLNode* node) {
        return TakesChildren() ? Place(index, node) : nullptr;
    }
    /// Inserts the node even beside a value, as texts may hold both.
    XMLNode* Place(uint32_t index, XMLNode* node);
    void UpdateIndices(uint32_t first);
    /// A copy without the children.
    XMLNode* CopyNode() const;
    /// All of the node up to its children, or all of it when it has none.
    void WriteBegin(Buffer& text, uint32_t indentation) const;
    /// What follows the children.
    void WriteEnd(Buffer& text, uint32_t indentation) const;

    Type m_type;
    uint32_t m_index = 0;
    /// From it on the children are numbered, so that one can be taken from the front without a look at the
    /// others.
    uint32_t m_firstIndex = 0;
    XMLNode* m_parent = nullptr;
    String m_name;
    String m_value;
    Array<XMLAttr*> m_attributes;
    Array<XMLNode*> m_children;
};

}  // namespace Corvane::EngineCore
