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

OwnFolder::OwnFolder(const String& name) {
    EngineEnvironment::Edit().packNames.Add(name.TrimAfterLastSlash());
}

OwnFolder::~OwnFolder() {
    Array<String>& names = EngineEnvironment::Edit().packNames;
    names.RemoveAt(names.GetCount() - 1);
}

}  // namespace Corvane::EngineCore
