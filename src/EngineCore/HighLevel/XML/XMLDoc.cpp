#include "EngineCore/HighLevel/XML/XMLDoc.h"

#include <algorithm>
#include <cstring>
#include <string_view>

namespace Corvane::EngineCore {

/// Takes a document from the front of the text, piece by piece. The functions give null, or what is wrong.
class XMLDoc::Parser {
public:
    Parser(XMLDoc& document, std::string_view text) : m_document(document), m_open(&document), m_rest(text) {}

    const char* Run() {
        Take("\xEF\xBB\xBF");  // the mark of UTF-8 files
        while (!m_rest.empty()) {
            if (const char* error = ReadNext()) return error;
        }
        if (m_open != &m_document) return "an element has no end tag";
        return m_document.RootElement() ? nullptr : "there is no element";
    }

    const char* GetPosition() const { return m_rest.data(); }

private:
    static constexpr std::string_view kSpaces = " \t\r\n";
    static constexpr std::string_view kNameEnds = " \t\r\n/<>=\"'";

    static String ToString(std::string_view text) { return String(text.data(), uint32_t(text.size())); }

    std::string_view TakeFirst(size_t count) {
        const std::string_view taken = m_rest.substr(0, count);
        m_rest.remove_prefix(taken.size());
        return taken;
    }
    std::string_view TakeName() { return TakeFirst(m_rest.find_first_of(kNameEnds)); }
    void SkipSpaces() { TakeFirst(m_rest.find_first_not_of(kSpaces)); }
    bool Take(std::string_view text) {
        if (!m_rest.starts_with(text)) return false;
        m_rest.remove_prefix(text.size());
        return true;
    }
    XMLNode* AddNode(Type type) {
        XMLNode* node = new XMLNode(type);
        return m_open->Place(m_open->GetChildCount(), node);
    }

    const char* ReadNext() {
        if (m_rest[0] != '<') return ReadText();
        if (Take("</")) return ReadEndTag();
        for (const Frame& frame : kFrames) {
            if (Take(frame.begin)) return ReadFramed(frame);
        }
        Take("<");
        return ReadElement();
    }

    const char* ReadText() {
        std::string_view text = TakeFirst(m_rest.find('<'));
        const bool isBlank = text.find_first_not_of(kSpaces) == text.npos;
        if (m_open == &m_document) return isBlank ? nullptr : "there is text outside of the elements";

        // The text of an element without children counts to the blank, but a line break alone is layout.
        const bool isWhole = m_open->m_children.IsEmpty() && m_rest.starts_with("</");
        if (isBlank && !(isWhole && text.find('\n') == text.npos)) return nullptr;
        if (!isWhole) {
            text = text.substr(text.find_first_not_of(kSpaces));
            text = text.substr(0, text.find_last_not_of(kSpaces) + 1);
            if (!m_open->m_value.IsEmpty()) m_open->m_value += ' ';
        }
        m_open->m_value.AddData(uint32_t(text.size()), text.data());
        return nullptr;
    }

    const char* ReadFramed(const Frame& frame) {
        size_t end = m_rest.find(frame.end);
        // A document type may hold declarations between brackets.
        if (frame.type == kDocumentType && m_rest.substr(0, end).find('[') != m_rest.npos) {
            end = m_rest.find(frame.end, m_rest.find(']'));
        }
        if (end == m_rest.npos) return "a comment, section or declaration has no end";
        XMLNode* node = AddNode(frame.type);
        if (!node) return "there is not enough memory";
        node->m_value = ToString(TakeFirst(end));
        Take(frame.end);
        return nullptr;
    }

    const char* ReadElement() {
        const std::string_view name = TakeName();
        if (name.empty()) return "a tag has no name";
        XMLNode* element = AddNode(kElement);
        if (!element) return "there is not enough memory";
        element->m_name = ToString(name);

        for (SkipSpaces(); !Take("/>"); SkipSpaces()) {
            if (Take(">")) {
                m_open = element;
                return ++m_depth > kMaxDepth ? "too many elements lie in each other" : nullptr;
            }
            if (const char* error = ReadAttribute(*element)) return error;
        }
        return nullptr;
    }

    const char* ReadAttribute(XMLNode& element) {
        const std::string_view name = TakeName();
        SkipSpaces();
        if (name.empty() || !Take("=")) return "a tag is not well formed";
        SkipSpaces();
        const std::string_view quote = TakeFirst(1);
        if (quote != "\"" && quote != "'") return "the value of an attribute has no quotation marks";
        const size_t end = m_rest.find(quote);
        if (end == m_rest.npos) return "the value of an attribute has no end";
        XMLAttr* attribute = element.AppendAttr(nullptr, nullptr);
        if (!attribute) return "there is not enough memory";
        attribute->name = ToString(name);
        attribute->value = ToString(TakeFirst(end));
        Take(quote);
        return nullptr;
    }

    const char* ReadEndTag() {
        const std::string_view name = TakeName();
        SkipSpaces();
        if (m_open == &m_document || !Take(">") || !(m_open->m_name == ToString(name))) {
            return "an end tag does not fit its element";
        }
        m_open = m_open->m_parent;
        --m_depth;
        return nullptr;
    }

    XMLDoc& m_document;
    XMLNode* m_open;
    std::string_view m_rest;
    uint32_t m_depth = 0;
};

bool XMLDoc::Parse(const char* text, uint32_t length) {
    ClearError();
    Parser parser(*this, {text, length});
    const char* error = parser.Run();
    if (!error) return true;
    m_errorText.Format("line %d: %s", 1 + int(std::count(text, parser.GetPosition(), '\n')), error);
    return false;
}

void XMLDoc::Copy(const XMLDoc& source) {
    if (&source == this) return;
    RemoveAll();
    ClearError();
    for (const XMLNode* child : source.m_children) AppendChild(*child);
}

XMLNode* XMLDoc::RootElement() const {
    for (XMLNode* child : m_children) {
        if (child->m_type == kElement) return child;
    }
    return nullptr;
}

}  // namespace Corvane::EngineCore
