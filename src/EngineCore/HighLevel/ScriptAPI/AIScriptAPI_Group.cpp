#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

namespace {

Object* GetSubObject(const ObjectGroupAttributes& group, uint32_t index) {
    const Array<Object*>& members = group.GetSubObjects();
    return index < members.GetCount() ? members[index] : nullptr;
}

constexpr ScriptFunction kFunctions[] = {
    {"getSubObjectCount", "nCount", "hObject",
     [](const ObjectGroupAttributes& group) { return group.GetSubObjects().GetCount(); }},
    {"getSubObjectAt", "hObject", "hObject, nIndex", Call<GetSubObject>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Group("group", kFunctions);

}  // namespace Corvane::EngineCore
