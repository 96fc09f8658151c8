#pragma once

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Resource/RefCounter.h"

namespace Corvane::EngineCore {

/// One level of a game.
class Scene : public RefCounter, public Allocated<Memory::kGeneral> {
public:
    const String& GetName() const { return m_name; }
    /// The CRC-32 of the name; 0 while the scene is temporary.
    uint32_t GetID() const { return m_id; }

private:
    String m_name;
    uint32_t m_id = 0;
};

}  // namespace Corvane::EngineCore
