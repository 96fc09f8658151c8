#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"

#include <cctype>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "EngineCore/LowLevel/Core/Log.h"

namespace VRNX {

using Corvane::EngineCore::Log;

namespace {

char stringPool[AIVariable::iStringPoolSize];
unsigned stringPoolCursor = 0;

struct LinkedPlugin {
    void* plugin;
    const char* name;
};

// Plug-ins register before the program's own static objects need to exist.
constexpr unsigned kMaxLinkedPlugins = 64;
constinit LinkedPlugin linkedPlugins[kMaxLinkedPlugins] = {};
constinit unsigned linkedPluginCount = 0;

}  // namespace

AIEngineAPI* __pVRNXEAPIMI = nullptr;

// For packages without public constants. One that has some defines its own object, which goes before these.
[[gnu::weak]] extern constinit const AIConstants camera{}, debug{}, group{}, hashtable{}, log{}, microphone{},
    music{}, navigation{}, sfx{}, sound{}, string{}, table{}, user{}, video{}, xml{};

bool AIVariable::StringToFloat(const char* text, float* value) {
    if (!text) return false;
    char* end;
    const float number = std::strtof(text, &end);
    if (end == text) return false;
    while (std::isspace(static_cast<unsigned char>(*end))) ++end;
    if (*end) return false;
    *value = number;
    return true;
}

float AIVariable::GetNumberValue() const {
    float value = 0;
    if (type == kNumber) return number;
    if (type == kString) StringToFloat(text, &value);
    return value;
}

const char* AIVariable::GetStringValue() const {
    if (type == kString) return text ? text : "";
    if (type != kNumber) return nullptr;

    constexpr unsigned kNumberSize = 32;
    char* buffer = GetStringPoolBuffer(kNumberSize);
    if (!buffer) return "";
    std::snprintf(buffer, kNumberSize, "%g", number);
    return buffer;
}

char* AIVariable::GetStringPoolBuffer(unsigned size) {
    if (size > iStringPoolSize) {
        Log::ErrorF(Log::kDebug,
                    "VRNX::AIVariable::StringPool overflow: %d bytes requested, only %d available", size,
                    iStringPoolSize);
        return nullptr;
    }
    if (size > iStringPoolSize - stringPoolCursor) stringPoolCursor = 0;
    char* buffer = stringPool + stringPoolCursor;
    stringPoolCursor += size;
    return buffer;
}

char* AIVariable::GetStringPoolBufferAndCopy(unsigned size, const char* text) {
    char* buffer = text && size ? GetStringPoolBuffer(size) : nullptr;
    if (!buffer) return nullptr;
    std::memcpy(buffer, text, size - 1);
    buffer[size - 1] = 0;
    return buffer;
}

char* AIVariable::GetStringPoolBufferAndCopy(const char* text) {
    return text ? GetStringPoolBufferAndCopy(unsigned(std::strlen(text)) + 1, text) : nullptr;
}

}  // namespace VRNX

bool RegisterStaticallyLinkedPlugin(void* plugin, const char* name) {
    if (VRNX::linkedPluginCount == VRNX::kMaxLinkedPlugins) return false;
    VRNX::linkedPlugins[VRNX::linkedPluginCount++] = {plugin, name};
    return true;
}

unsigned GetStaticallyLinkedPluginCount() {
    return VRNX::linkedPluginCount;
}

void* GetStaticallyLinkedPluginAt(unsigned index) {
    return index < VRNX::linkedPluginCount ? VRNX::linkedPlugins[index].plugin : nullptr;
}

const char* GetStaticallyLinkedPluginNameAt(unsigned index) {
    return index < VRNX::linkedPluginCount ? VRNX::linkedPlugins[index].name : nullptr;
}

bool RegisterDynamicallyLinkedPlugin() {
    return true;
}
