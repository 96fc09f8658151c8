#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::EngineCore {

/// What every layer may know about the running engine. Set while there are no other threads, but for
/// `packNames`.
struct EngineEnvironment {
    enum class Mode : uint8_t { kEditor = 0, kRuntime = 1 };

    Mode mode = Mode::kRuntime;
    /// The tag of new resource files: 1 "NcP", 2 "NcI", 3 "NcX".
    uint8_t resourceHeaderKind = 3;
    /// The folder below which files are read and written; ends with '/' unless it is empty.
    String workPath;
    /// When set, a folder tried before the work path.
    String overridePath;
    /// The folders in which files look for what they name; that of the innermost load is last.
    Array<String> packNames;

    const String& GetPackName() const;
    /// The complete name of what a file names. That lies in the file's own folder or in one around it;
    /// `isThere` knows.
    template <typename Condition>
    String FindName(const String& name, Condition isThere) const {
        for (String folder = GetPackName(); !folder.IsEmpty();
             folder = folder.TrimAfterLastSlash(true).TrimAfterLastSlash()) {
            if (isThere(folder + name)) return folder + name;
        }
        return GetPackName().IsEmpty() || isThere(name) ? name : GetPackName() + name;
    }

    static const EngineEnvironment& Get() { return Edit(); }
    /// For the kernel, and for tests that run without one.
    static EngineEnvironment& Edit();
};

/// While it lives, what files name is looked for in the folder of this name first.
class OwnFolder {
public:
    explicit OwnFolder(const String& name);
    ~OwnFolder();
};

}  // namespace Corvane::EngineCore
