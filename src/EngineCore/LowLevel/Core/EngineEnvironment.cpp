#include "EngineCore/LowLevel/Core/EngineEnvironment.h"

namespace Corvane::EngineCore {

const String& EngineEnvironment::GetPackName() const {
    static const String none;
    return packNames.IsEmpty() ? none : packNames.GetLast();
}

EngineEnvironment& EngineEnvironment::Edit() {
    static EngineEnvironment environment;
    return environment;
}

}  // namespace Corvane::EngineCore
