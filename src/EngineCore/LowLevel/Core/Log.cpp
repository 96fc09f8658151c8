#include "EngineCore/LowLevel/Core/Log.h"

#include <cstdarg>
#include <cstdio>
#include <ctime>
#include <mutex>

#include "EngineCore/LowLevel/Core/SharedCallback.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

namespace {

struct Output {
    SharedCallback<void(int, const char*)> callback;
    std::mutex mutex;
    std::FILE* file = nullptr;
};

Output& GetOutput() {
    // Never destroyed: other objects may still log while the program ends.
    static Output& output = *new Output;
    return output;
}

constexpr struct {
    int category;
    const char* name;
} kCategories[] = {
    {Log::kDebug, "Debug"},         {Log::kRendering, "Rendering"},
    {Log::kLoadSave, "Load/Save"},  {Log::kImportExport, "Import/Export"},
    {Log::kScripting, "Scripting"}, {Log::kGame, "Game"},
    {Log::kSound, "Sound"},         {Log::kHUD, "HUD"},
    {Log::kAnimation, "Animation"}, {Log::kNetwork, "Network"},
};

void WriteLine(const char* mark, const char* text) {
    Output& output = GetOutput();
    std::lock_guard lock(output.mutex);
    if (!output.file) return;
    const std::time_t now = std::time(nullptr);
    std::tm time = {};
    localtime_r(&now, &time);
    std::fprintf(output.file, "[%.2d/%.2d %.2d:%.2d:%.2d] %s %s\n", time.tm_mon + 1, time.tm_mday,
                 time.tm_hour, time.tm_min, time.tm_sec, mark, text);
    std::fflush(output.file);
}

constexpr char kMessageMark[] = "...";
constexpr char kWarningMark[] = "!!!";
constexpr char kErrorMark[] = "XXX";

/// Of the line that the callback hears on this thread.
constinit thread_local const char* s_heardMark = kMessageMark;

void Write(const char* mark, int category, const char* text) {
    if (!text) text = "";
    // The callback doesn't hear lines of its own.
    auto& callback = GetOutput().callback;
    if (!callback.IsInside()) {
        s_heardMark = mark;
        callback(category, text);
    }
    WriteLine(mark, text);
}

void WriteFormatted(const char* mark, int category, const char* format, va_list arguments) {
    String text;
    text.FormatList(format, arguments);
    Write(mark, category, text.GetText());
}

}  // namespace

void Log::Message(int category, const char* text) {
    Write(kMessageMark, category, text);
}
void Log::Warning(int category, const char* text) {
    Write(kWarningMark, category, text);
}
void Log::Error(int category, const char* text) {
    Write(kErrorMark, category, text);
}

void Log::MessageF(int category, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    WriteFormatted(kMessageMark, category, format, arguments);
    va_end(arguments);
}

void Log::WarningF(int category, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    WriteFormatted(kWarningMark, category, format, arguments);
    va_end(arguments);
}

void Log::ErrorF(int category, const char* format, ...) {
    va_list arguments;
    va_start(arguments, format);
    WriteFormatted(kErrorMark, category, format, arguments);
    va_end(arguments);
}

void Log::SetCallback(Callback callback) {
    GetOutput().callback.Set(std::move(callback));
}

bool Log::IsTrouble() {
    return s_heardMark != kMessageMark;
}

bool Log::SetOutputFile(const char* path) {
    // "e": programs that we start don't inherit it.
    std::FILE* file = path ? std::fopen(path, "we") : nullptr;
    if (path && !file) return false;
    std::lock_guard lock(GetOutput().mutex);
    std::swap(file, GetOutput().file);
    if (file) std::fclose(file);
    return true;
}

const char* Log::GetCategoryName(int category) {
    for (const auto& known : kCategories) {
        if (known.category == category) return known.name;
    }
    static thread_local char number[16];
    std::snprintf(number, sizeof(number), "%d", category);
    return number;
}

}  // namespace Corvane::EngineCore
