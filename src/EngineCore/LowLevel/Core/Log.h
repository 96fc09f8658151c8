#pragma once

#include <functional>

namespace Corvane::EngineCore {

/// The log file and the host's callback. Any thread may call all of it.
class Log {
public:
    enum Category {
        kGeneral = 0,
        kDebug = 1,
        kRendering = 2,
        kLoadSave = 3,
        kImportExport = 4,
        kScripting = 5,
        kGame = 6,
        kSound = 7,
        kHUD = 8,
        kAnimation = 9,
        // These two have no names.
        kTransfer = 102,
        kNetworkSetup = 115,
        kNetwork = 116,
    };
    /// Hears every line before the file does, on the thread that writes it: maybe on several at once.
    using Callback = std::function<void(int category, const char* text)>;

    static void Message(int category, const char* text);
    static void Warning(int category, const char* text);
    static void Error(int category, const char* text);
    static void MessageF(int category, const char* format, ...) __attribute__((format(printf, 2, 3)));
    static void WarningF(int category, const char* format, ...) __attribute__((format(printf, 2, 3)));
    static void ErrorF(int category, const char* format, ...) __attribute__((format(printf, 2, 3)));

    /// When this returns, no other thread is inside the old callback any more.
    static void SetCallback(Callback callback);
    /// For the callback: whether the line that it hears is a warning or an error.
    static bool IsTrouble();
    /// Starts a new log file; a null path closes the current one.
    static bool SetOutputFile(const char* path);

    /// The name, or the number as a text that holds until this thread asks again.
    static const char* GetCategoryName(int category);
};

}  // namespace Corvane::EngineCore
