#include "EngineCore/HighLevel/Object/StoredController.h"

#include <algorithm>
#include <functional>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::EngineCore {

bool StoredController::Load(File& file, uint8_t version) {
    m_version = version;
    return m_section.Load(file);
}

bool StoredController::Save(File& file) const {
    // Records are written in the newest form, which controllers have had since this version.
    constexpr uint8_t kOldestSameForm = 42;
    if (m_version >= kOldestSameForm) return m_section.Save(file);
    Log::Warning(Log::kLoadSave, "A controller of an old object record can't be saved");
    return StoredSection().Save(file);
}

bool StoredController::Copy(const ObjectController& source) {
    const auto& other = static_cast<const StoredController&>(source);
    m_section = other.m_section;
    m_version = other.m_version;
    return true;
}

bool StoredBankController::IsUseful() const {
    const uint8_t* content = GetContent().GetData();
    constexpr uint32_t kLengthSize = 4;
    return GetContent().GetSize() > kLengthSize &&
           std::any_of(content, content + kLengthSize, std::identity());
}

}  // namespace Corvane::EngineCore
