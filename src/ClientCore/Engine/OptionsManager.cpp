#include "ClientCore/Engine/OptionsManager.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <string_view>

#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

/// In the order of `OptionsManager::Option`.
constexpr struct {
    const char* name;
    uint32_t standard;
    uint32_t max;
} kOptions[] = {
    {"Fullscreen", 0, 1},     {"ViewportRotation", 0, 3},       {"RenderLevel", 2, 2},
    {"ForcedFailsafe", 0, 1}, {"BackgroundColor", 0, 0xFFFFFF}, {"SoundLevel", 100, 100},
    {"MusicLevel", 100, 100}, {"DownloadChannels", 1, 8},       {"ClearCacheOnQuit", 0, 1},
    {"ValidateCache", 1, 1},
};
static_assert(std::size(kOptions) == OptionsManager::kOptionCount);

/// A configuration of 64 lines is never larger.
constexpr uint32_t kMaxFileSize = 65536;

bool IsNumber(const String& text, uint32_t& number) {
    char* end;
    const unsigned long long value = std::strtoull(text.GetText(), &end, 0);
    number = uint32_t(std::min<unsigned long long>(value, UINT32_MAX));
    return std::isdigit(static_cast<unsigned char>(text.GetText()[0])) && *end == 0;
}

}  // namespace

OptionsManager::OptionsManager() {
    for (int i = 0; i < kOptionCount; ++i) m_values[i] = kOptions[i].standard;
}

void OptionsManager::Set(Option option, uint32_t value) {
    value = std::min(value, kOptions[option].max);
    m_modified |= value != m_values[option];
    m_values[option] = value;
}

OptionsManager::Option OptionsManager::Find(const String& name) {
    const auto* option = std::find_if(std::begin(kOptions), std::end(kOptions),
                                      [&](const auto& option) { return name == option.name; });
    return Option(option - kOptions);
}

OptionsManager::Option OptionsManager::Set(const String& name, const String& value) {
    const Option option = Find(name);
    uint32_t number;
    if (option == kOptionCount || !IsNumber(value, number)) return kOptionCount;
    Set(option, number);
    return option;
}

bool OptionsManager::ParseLine(const String& text, Line& line) {
    const int separator = text.FindFirst("=");
    if (separator <= 0) return false;
    line.name = text.Left(uint32_t(separator));
    line.value = text.Mid(uint32_t(separator) + 1);
    const auto isNameCharacter = [](unsigned char c) { return std::isalnum(c) || c == '_' || c == '.'; };
    const auto isPrintable = [](unsigned char c) { return c >= ' ' && c != 127; };
    const std::string_view name = line.name.GetText(), value = line.value.GetText();
    return std::all_of(name.begin(), name.end(), isNameCharacter) &&
           std::all_of(value.begin(), value.end(), isPrintable);
}

void OptionsManager::Load(const String& path) {
    m_path = path;
    // A first file shows the user what options there are.
    m_modified = !FileUtils::FileExists(path);
    uint32_t size;
    if (!FileUtils::GetFileSize(path, size) || size == 0) return;
    Buffer content;
    if (size <= kMaxFileSize) content.LoadFromFile(path.GetText());

    bool isClean = !content.IsEmpty();
    std::string_view rest(reinterpret_cast<const char*>(content.GetData()), content.GetSize());
    while (!rest.empty()) {
        const size_t end = std::min(rest.find('\n'), rest.size());
        isClean &= LoadLine(String(rest.data(), uint32_t(end)).TrimRight(" \t\r"));
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    m_modified = false;
    if (isClean) return;
    Log::WarningF(Log::kLoadSave, "Ignored what is no option in the configuration file '%s'", path.GetText());
}

bool OptionsManager::LoadLine(const String& text) {
    Line line;
    if (text.IsEmpty()) return true;
    if (!ParseLine(text, line)) return false;
    if (Find(line.name) != kOptionCount) return Set(line.name, line.value) != kOptionCount;
    const bool hasRoom = m_foreignLines.GetCount() < kMaxLines - kOptionCount;
    return hasRoom && m_foreignLines.AddIfNotPresent(line);
}

bool OptionsManager::Save() {
    if (!m_modified || m_path.IsEmpty()) return true;
    Buffer content;
    const auto write = [&content](const char* name, const char* value) {
        const String line = String().Format("%s=%s\n", name, value);
        content.AddData(line.GetLength(), line.GetText());
    };
    for (int i = 0; i < kOptionCount; ++i) {
        const char* format = i == kBackgroundColor ? "0x%06X" : "%u";
        write(kOptions[i].name, String().Format(format, m_values[i]).GetText());
    }
    for (const Line& line : m_foreignLines) write(line.name.GetText(), line.value.GetText());
    m_modified = !FileUtils::SaveFileBuffer(m_path, content);
    return !m_modified;
}

}  // namespace Corvane::ClientCore
