#include "EngineCore/HighLevel/XML/XMLNode.h"

#include <algorithm>
#include <initializer_list>
#include <string_view>

namespace Corvane::EngineCore {

namespace {

std::string_view View(const String& text) {
    return {text.GetText(), text.GetLength()};
}

void Append(Buffer& text, std::initializer_list<std::string_view> parts) {
    for (const std::string_view part : parts) {
        text.AddData(uint32_t(part.size()), part.data());
    }
}

void AppendLineBreak(Buffer& text, uint32_t indentation) {
    Append(text, {"\r\n"});
    for (uint32_t i = 0; i < indentation; ++i) Append(text, {"\t"});
}

}  // namespace

XMLNode* XMLNode::CreateNode(const char* name, const char* value) {
    XMLNode* node = new XMLNode;
    if (!node) return nullptr;
    node->m_name = name;
    node->m_value = value;
    return node;
}

XMLNode* XMLNode::CopyNode() const {
    XMLNode* copy = new XMLNode(m_type);
    if (!copy) return nullptr;
    copy->m_name = m_name;
    copy->m_value = m_value;
    for (const XMLAttr* attribute : m_attributes) {
        copy->AppendAttr(attribute->name.GetText(), attribute->value.GetText());
    }
    return copy;
}

XMLNode* XMLNode::CopyBranch() const {
    XMLNode* branch = CopyNode();
    // No recursion, here and below: scripts build trees of any depth.
    const XMLNode* source = this;
    XMLNode* copy = branch;
    while (copy) {
        const uint32_t copied = copy->m_children.GetCount();
        if (copied < source->m_children.GetCount()) {
            source = source->m_children[copied];
            copy = copy->Place(copied, source->CopyNode());
        } else if (source == this) {
            return branch;
        } else {
            source = source->m_parent;
            copy = copy->m_parent;
        }
    }
    // Out of memory.
    delete branch;
    return nullptr;
}

XMLNode* XMLNode::GetChild(uint32_t index) const {
    return index < m_children.GetCount() ? m_children[index] : nullptr;
}

XMLNode* XMLNode::GetChild(const char* name) const {
    for (XMLNode* child : m_children) {
        if (child->m_name == name) return child;
    }
    return nullptr;
}

XMLNode* XMLNode::FirstChildElement(const char* name) const {
    return name ? GetChild(name) : GetChild(0u);
}

XMLNode* XMLNode::NextSiblingElement(const char* name) const {
    if (!m_parent) return nullptr;
    for (uint32_t i = GetIndex() + 1; i < m_parent->m_children.GetCount(); ++i) {
        XMLNode* sibling = m_parent->m_children[i];
        if (!name || sibling->m_name == name) return sibling;
    }
    return nullptr;
}

XMLNode* XMLNode::InsertBeforeChild(const XMLNode* child, XMLNode* node) {
    const uint32_t index = m_children.Search(const_cast<XMLNode*>(child));
    return InsertAt(std::min(index, m_children.GetCount()), node);
}

XMLNode* XMLNode::InsertAfterChild(const XMLNode* child, XMLNode* node) {
    const uint32_t index = m_children.Search(const_cast<XMLNode*>(child));
    return InsertAt(index < m_children.GetCount() ? index + 1 : m_children.GetCount(), node);
}

XMLNode* XMLNode::AppendChild(const char* name, const char* value) {
    return TakesChildren() ? AppendChild(CreateNode(name, value)) : nullptr;
}

XMLNode* XMLNode::AppendChild(const XMLNode& node) {
    return TakesChildren() ? AppendChild(node.CopyBranch()) : nullptr;
}

XMLNode* XMLNode::InsertBeforeChild(const XMLNode* child, const XMLNode& node) {
    return TakesChildren() ? InsertBeforeChild(child, node.CopyBranch()) : nullptr;
}

XMLNode* XMLNode::InsertAfterChild(const XMLNode* child, const XMLNode& node) {
    return TakesChildren() ? InsertAfterChild(child, node.CopyBranch()) : nullptr;
}

XMLNode* XMLNode::Place(uint32_t index, XMLNode* node) {
    // A node has one owner.
    if (!node || node->m_parent) return nullptr;
    if (!m_children.InsertAt(index, node)) return nullptr;
    node->m_parent = this;
    UpdateIndices(index);
    return node;
}

void XMLNode::UpdateIndices(uint32_t first) {
    for (uint32_t i = first; i < m_children.GetCount(); ++i) m_children[i]->m_index = m_firstIndex + i;
}

void XMLNode::RemoveChildAt(uint32_t index) {
    if (index >= m_children.GetCount()) return;
    delete m_children[index];
    m_children.RemoveAt(index);
    if (index == 0)
        ++m_firstIndex;
    else
        UpdateIndices(index);
}

bool XMLNode::RemoveChild(XMLNode* node) {
    const uint32_t index = m_children.Search(node);
    RemoveChildAt(index);
    return index != m_children.kNone;
}

void XMLNode::RemoveAll() {
    for (XMLAttr* attribute : m_attributes) delete attribute;
    m_attributes.RemoveAll(true);

    // Always the last leaf, so that no node has children when it goes.
    for (XMLNode* node = this; !m_children.IsEmpty();) {
        if (!node->m_children.IsEmpty()) {
            node = node->m_children.GetLast();
            continue;
        }
        node = node->m_parent;
        delete node->m_children.GetLast();
        node->m_children.RemoveAt(node->m_children.GetCount() - 1);
    }
    m_children.RemoveAll(true);
}

XMLAttr* XMLNode::GetAttr(uint32_t index) const {
    return index < m_attributes.GetCount() ? m_attributes[index] : nullptr;
}

XMLAttr* XMLNode::GetAttr(const char* name) const {
    for (XMLAttr* attribute : m_attributes) {
        if (attribute->name == name) return attribute;
    }
    return nullptr;
}

const char* XMLNode::Attribute(const char* name) const {
    const XMLAttr* attribute = GetAttr(name);
    return attribute ? attribute->value.GetText() : nullptr;
}

XMLAttr* XMLNode::AppendAttr(const char* name, const char* value) {
    XMLAttr* attribute = new XMLAttr;
    if (!attribute || m_attributes.Add(attribute) == m_attributes.kNone) {
        delete attribute;
        return nullptr;
    }
    attribute->name = name;
    attribute->value = value;
    return attribute;
}

void XMLNode::RemoveAttrAt(uint32_t index) {
    if (index >= m_attributes.GetCount()) return;
    delete m_attributes[index];
    m_attributes.RemoveAt(index);
}

bool XMLNode::RemoveAttr(XMLAttr* attribute) {
    const uint32_t index = m_attributes.Search(attribute);
    RemoveAttrAt(index);
    return index != m_attributes.kNone;
}

void XMLNode::GetXML(Buffer& text, uint32_t indentation) const {
    const XMLNode* node = this;
    while (true) {
        node->WriteBegin(text, indentation);
        if (!node->m_children.IsEmpty()) {
            if (node->m_type != kDocument) ++indentation;
            node = node->m_children[0];
            continue;
        }
        // Up from last children, to the next node that has a sibling.
        while (node != this && node == node->m_parent->m_children.GetLast()) {
            node = node->m_parent;
            if (node->m_type == kDocument) continue;
            --indentation;
            node->WriteEnd(text, indentation);
        }
        if (node == this) return;
        node = node->m_parent->m_children[node->GetIndex() + 1];
    }
}

void XMLNode::WriteBegin(Buffer& text, uint32_t indentation) const {
    if (m_type == kDocument) return;
    AppendLineBreak(text, indentation);
    for (const Frame& frame : kFrames) {
        if (frame.type == m_type) return Append(text, {frame.begin, View(m_value), frame.end});
    }

    Append(text, {"<", View(m_name), m_attributes.IsEmpty() ? "" : " "});
    for (const XMLAttr* attribute : m_attributes) {
        if (attribute->name.IsEmpty() && attribute->value.IsEmpty()) continue;
        // Nothing is escaped here, so a value with the usual quotation marks in it takes the other ones.
        const char* quote = View(attribute->value).find('"') == std::string_view::npos ? "\"" : "'";
        Append(text, {View(attribute->name), "=", quote, View(attribute->value), quote, " "});
    }
    if (m_children.IsEmpty() && m_value.IsEmpty()) return Append(text, {"/>"});
    Append(text, {">"});
    if (m_children.IsEmpty()) WriteEnd(text, indentation);
}

void XMLNode::WriteEnd(Buffer& text, uint32_t indentation) const {
    Append(text, {View(m_value)});
    if (!m_children.IsEmpty()) AppendLineBreak(text, indentation);
    Append(text, {"</", View(m_name), ">"});
}

}  // namespace Corvane::EngineCore
