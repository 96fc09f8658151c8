#pragma once

#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

/// What the client asks of the system it runs on.
class SystemInfo {
public:
    /// The program's own folder. Ends with '/'.
    static EngineCore::String GetWorkDirectory();
    /// A file name of 17 characters for any name, such as a web address.
    static EngineCore::String ComputeKeyFileName(const EngineCore::String& name);
};

}  // namespace Corvane::ClientCore
