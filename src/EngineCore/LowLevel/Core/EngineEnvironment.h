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
    /// Prefixes of resource names read from files; the innermost load is last.
    Array<String> packNames;

    const String& GetPackName() const;
    /// The name without the pack name that was put before it; empty when there is none.
    String GetStoredName(const String& name) const;

    static const EngineEnvironment& Get() { return Edit(); }
    /// For the kernel, and for tests that run without one.
    static EngineEnvironment& Edit();
};

}  // namespace Corvane::EngineCore
