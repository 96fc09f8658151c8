#include "EngineCore/HighLevel/XML/XMLObject.h"

#include <cstring>

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

bool XMLObject::CreateFromString(const char* text) {
    return text && *text && Create(text, uint32_t(std::strlen(text)));
}

bool XMLObject::CreateFromFile(const String& path) {
    m_document.RemoveAll();
    m_document.ClearError();
    File file;
    if (!file.OpenForLoad(path) || file.GetSize() == 0) return false;
    const char* text = reinterpret_cast<const char*>(file.GetStream().GetData());
    return Create(text, uint32_t(strnlen(text, file.GetSize())));
}

bool XMLObject::Create(const char* text, uint32_t length) {
    m_document.RemoveAll();
    if (m_document.Parse(text, length)) return true;
    m_document.RemoveAll();
    return false;
}

void XMLObject::DumpToString(String& text) const {
    Buffer buffer;
    DumpToBuffer(buffer);
    text = String(reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize());
}

}  // namespace Corvane::EngineCore
