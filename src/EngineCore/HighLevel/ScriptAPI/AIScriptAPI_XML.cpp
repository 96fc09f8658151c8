#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/HighLevel/XML/XMLObject.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

namespace {

constexpr const char* kRootName = "xml";

// Elements.

XMLNode* GetParent(const XMLNode& element) {
    XMLNode* parent = element.Parent();
    return parent && parent->GetType() == XMLNode::kElement ? parent : nullptr;
}

/// Without a name, any will do.
template <XMLNode* (XMLNode::*kFind)(const char*) const>
XMLNode* FindByName(const XMLNode& element, AnyArgument name) {
    return (element.*kFind)(name.call.GetText(name.position));
}

/// Takes the new element. At 0 it goes before the first child, elsewhere behind the child of that index, and
/// to the end when there is none.
XMLNode* InsertAt(XMLNode& element, uint32_t index, std::unique_ptr<XMLNode> child) {
    const XMLNode* neighbour = element.GetChild(index);
    XMLNode* inserted = !neighbour   ? element.AppendChild(child.get())
                        : index == 0 ? element.InsertBeforeChild(neighbour, child.get())
                                     : element.InsertAfterChild(neighbour, child.get());
    if (inserted) child.release();
    return inserted;
}

String ToString(const XMLNode& element) {
    Buffer text;
    element.GetXML(text);
    return String(reinterpret_cast<const char*>(text.GetData()), text.GetSize());
}

// Documents.

void Empty(XMLObject& xml) {
    xml.Empty();
    xml.GetDocument().AppendChild(kRootName);
}

bool CreateFromString(XMLObject& xml, const char* text, const ScriptCall& call) {
    const bool isParsed = xml.CreateFromString(text);
    const char* reason = *text ? xml.GetDocument().GetErrorText().GetText() : "there is no text";
    if (!isParsed) call.Hint(String().Format("failed: %s", reason).GetText());
    // Scripts can always begin at the root.
    if (xml.IsEmpty()) xml.GetDocument().AppendChild(kRootName);
    return isParsed;
}

/// Each document travels in a file of its own.
String GetCacheFile(const XMLObject& xml) {
    return String().Format("temp/%p.xml", static_cast<const void*>(&xml));
}

bool Send(const XMLObject& xml, const String& uri) {
    Buffer text;
    xml.DumpToBuffer(text);
    EngineServices* services = EngineServices::GetInstance();
    const String file = GetCacheFile(xml);
    return services->CreateCacheFile(file, text) && services->SendCacheFile(file, uri);
}

bool Receive(const XMLObject& xml, const String& uri, std::optional<const char*> header) {
    EngineServices* services = EngineServices::GetInstance();
    const String file = GetCacheFile(xml);
    if (!services->CreateCacheFile(file, Buffer())) return false;
    services->AddCacheFile(file, uri, header.value_or(""), false);
    return true;
}

/// Takes over the document that has arrived.
float GetReceiveStatus(XMLObject& xml) {
    constexpr int kParserCategory = 102;
    constexpr float kArrived = 1, kNoXML = -3;
    const String file = GetCacheFile(xml);
    const float status = EngineServices::GetInstance()->GetCacheFileStatus(file);
    if (status != kArrived || xml.CreateFromFile(file)) return status;
    const XMLDoc& document = xml.GetDocument();
    Log::WarningF(kParserCategory, "Parse XML failed : %s",
                  document.HasError() ? document.GetErrorText().GetText() : "unknown error");
    return kNoXML;
}

constexpr ScriptFunction kFunctions[] = {
    {"getRootElement", "hXMLElement", "hXML",
     [](const XMLObject& xml) { return xml.GetDocument().RootElement(); }},
    {"getElementName", "sName", "hXMLElement", Call<&XMLNode::GetName>},
    {"setElementName", "", "hXMLElement, sName", Call<&XMLNode::SetName>},
    {"getElementValue", "sValue", "hXMLElement", Call<&XMLNode::GetValue>,
     "a CDATA section is a child, by xml.getElementChildAt, with a value of its own"},
    {"setElementValue", "", "hXMLElement, sValue", Call<&XMLNode::SetValue>},
    {"getElementChildCount", "nCount", "hXMLElement", Call<&XMLNode::GetChildCount>},
    {"getElementChildAt", "hXMLElement", "hXMLElement, nChild",
     [](const XMLNode& element, uint32_t index) { return element.GetChild(index); }},
    {"getElementAttributeCount", "nCount", "hXMLElement", Call<&XMLNode::GetAttrCount>},
    {"getElementAttributeAt", "hXMLAttribute", "hXMLElement, nAttribute",
     [](const XMLNode& element, uint32_t index) { return element.GetAttr(index); }},
    {"getElementAttributeWithName", "hXMLAttribute", "hXMLElement, sName",
     [](const XMLNode& element, const char* name) { return element.GetAttr(name); }},
    {"getElementParent", "hXMLElement", "hXMLElement", Call<GetParent>},
    {"getElementFirstChild", "hXMLElement", "hXMLElement",
     [](const XMLNode& element) { return element.FirstChildElement(); }},
    {"getElementNextSibling", "hXMLElement", "hXMLElement",
     [](const XMLNode& element) { return element.NextSiblingElement(); }},
    {"getElementFirstChildWithName", "hXMLElement", "hXMLElement, sName",
     Call<FindByName<&XMLNode::FirstChildElement>>},
    {"getElementNextSiblingWithName", "hXMLElement", "hXMLElement, sName",
     Call<FindByName<&XMLNode::NextSiblingElement>>},
    {"appendElementChild", "hXMLElement", "hXMLElement, sName, sValue",
     [](XMLNode& element, const char* name, const char* value) { return element.AppendChild(name, value); }},
    {"insertElementChildAt", "hXMLElement", "hXMLElement, nIndex, sName, sValue",
     [](XMLNode& element, uint32_t index, const char* name, const char* value) {
         return InsertAt(element, index, std::unique_ptr<XMLNode>(XMLNode::CreateNode(name, value)));
     }},
    {"appendElementChildElement", "hXMLElement", "hXMLElement, hChild",
     [](XMLNode& element, const XMLNode& child) { return element.AppendChild(child); }},
    {"insertElementChildElementAt", "hXMLElement", "hXMLElement, nIndex, hChild",
     [](XMLNode& element, uint32_t index, const XMLNode& child) {
         return InsertAt(element, index, std::unique_ptr<XMLNode>(child.CopyBranch()));
     }},
    {"removeElementChildAt", "", "hXMLElement, nIndex", Call<&XMLNode::RemoveChildAt>},
    {"removeElementChild", "", "hXMLElement, hChild",
     [](XMLNode& element, XMLNode& child) { element.RemoveChild(&child); }},
    {"appendElementAttribute", "hXMLAttribute", "hXMLElement, sName, sValue", Call<&XMLNode::AppendAttr>},
    {"removeElementAttributeAt", "", "hXMLElement, nIndex", Call<&XMLNode::RemoveAttrAt>},
    {"removeElementAttribute", "", "hXMLElement, hAttribute",
     [](XMLNode& element, XMLAttr& attribute) { element.RemoveAttr(&attribute); }},
    {"getAttributeName", "sName", "hXMLAttribute", [](const XMLAttr& attribute) { return attribute.name; }},
    {"setAttributeName", "", "hXMLAttribute, sName",
     [](XMLAttr& attribute, const String& name) { attribute.name = name; }},
    {"getAttributeValue", "sValue", "hXMLAttribute",
     [](const XMLAttr& attribute) { return attribute.value; }},
    {"setAttributeValue", "", "hXMLAttribute, sValue",
     [](XMLAttr& attribute, const String& value) { attribute.value = value; }},
    {"empty", "", "hXML", Call<Empty>},
    {"toString", "sValue", "hXMLElement", Call<ToString>},
    {"createFromString", "bOK", "hXML, sValue", Call<CreateFromString>,
     "references such as &amp; stay as they are"},
    {"send", "bOK", "hXML, sURI", Call<Send>, "a server gets it by POST, as the form's field \"QMContent\""},
    {"receive", "bOK", "hXML, sURI, sOptionalHeader", Call<Receive>},
    {"getSendStatus", "nStatus", "hXML",
     [](const XMLObject& xml) {
         return EngineServices::GetInstance()->GetCacheFileSendStatus(GetCacheFile(xml));
     },
     Else<-1>, "as cache.getFileSendStatus"},
    {"getReceiveStatus", "nStatus", "hXML", Call<GetReceiveStatus>, Else<-1>,
     "as cache.getFileStatus, or -3 when it is no XML; once it is 1, each call reads all anew"},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_XML("xml", kFunctions);

}  // namespace Corvane::EngineCore
