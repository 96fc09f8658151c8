#include "EngineCore/LowLevel/Core/EngineEnvironment.h"

namespace Corvane::EngineCore {

const String& EngineEnvironment::GetPackName() const {
    static const String none;
    return packNames.IsEmpty() ? none : packNames.GetLast();
}

String EngineEnvironment::GetStoredName(const String& name) const {
    const String& packName = GetPackName();
    return !packName.IsEmpty() && name.BeginsBy(packName) ? name.Mid(packName.GetLength()) : String();
}

EngineEnvironment& EngineEnvironment::Edit() {
    static EngineEnvironment environment;
    return environment;
}

}  // namespace Corvane::EngineCore
