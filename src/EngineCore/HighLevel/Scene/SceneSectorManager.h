#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"

namespace Corvane::EngineCore {

/// Cuts a scene's space into sectors, of which each object knows its own.
class SceneSectorManager : public ScenePart, public Allocated<Memory::kSectoring> {
public:
    /// Finds the sector that holds the object's bounds.
    virtual void UpdateObject(Object* object) = 0;
    /// Whether objects of the two sectors can meet.
    virtual bool AreSectorsOverlapping(int a, int b) const = 0;
    /// One bit for each sector, beginning with the lowest bit of the first byte: whether anything in it can
    /// be seen from a place. Null when nothing is hidden from there, or nothing is known.
    virtual const uint8_t* GetVisibleSectors(const Vector3& /*eye*/) const { return nullptr; }
};

}  // namespace Corvane::EngineCore
