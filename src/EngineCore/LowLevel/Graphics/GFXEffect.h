#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Transform.h"
#include "EngineCore/LowLevel/Resource/ResourceRef.h"

namespace Corvane::EngineCore {

/// Base of what runs by itself around one object: particle emitters and polygon trails.
class GFXEffect : public Allocated<Memory::kMeshes> {
public:
    GFXEffect() = default;
    GFXEffect(const GFXEffect&) = delete;
    GFXEffect& operator=(const GFXEffect&) = delete;
    virtual ~GFXEffect() = default;

    /// The object's placement, which outlives the effect.
    void SetTransform(const Transform* transform) { m_transform = transform; }
    const Transform& GetTransform() const { return *m_transform; }

    /// One section. False when the resource that it names can't be found; the section is read all the same.
    virtual bool Load(File& file) = 0;
    virtual bool Save(File& file) = 0;
    /// Becomes like another effect of the same class, at its beginning.
    virtual bool Copy(const GFXEffect& source) = 0;
    /// Appends the resource and what it uses; tells whether it added any.
    virtual bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const = 0;

    /// False when there is nothing to be seen any more.
    virtual bool RunOneFrame(float seconds) = 0;
    virtual void Reinit() = 0;
    /// Extends a box in the world by the places where the effect begins, and by all that is to be seen of it.
    virtual void ExtendBoundingBox(Box& box) const = 0;

private:
    const Transform* m_transform = nullptr;
};

}  // namespace Corvane::EngineCore
