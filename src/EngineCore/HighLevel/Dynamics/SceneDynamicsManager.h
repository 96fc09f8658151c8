#pragma once

#include "EngineCore/HighLevel/Scene/ScenePart.h"

namespace Corvane::EngineCore {

/// The physics world of one scene, as the colliders in it see it.
class SceneDynamicsManager : public ScenePart, public Allocated<Memory::kDynamics> {
public:
    /// Makes and removes the static shapes of an object with a mesh and a collider, which learns their
    /// identifiers.
    virtual void CreateObjectStaticGeom(Object* object) = 0;
    virtual void RemoveObjectStaticGeom(Object* object) = 0;
    /// Moves a shape to where its object is.
    virtual void UpdateStaticGeom(uint32_t id) = 0;
    virtual void EnableStaticGeom(uint32_t id, bool enable) = 0;
};

}  // namespace Corvane::EngineCore
