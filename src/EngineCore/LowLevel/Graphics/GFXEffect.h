#pragma once

#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/Transform.h"
#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// What stands in the way of effects: nothing, unless a layer that has the scene knows better.
class GFXObstacles {
public:
    virtual ~GFXObstacles() = default;

    /// Whether something is hit on a way, whose direction has length 1.
    virtual bool FindCollider(const Vector3& /*start*/, const Vector3& /*direction*/, float /*length*/,
                              Vector3& /*normal*/) const {
        return false;
    }
    /// The ground below or above a place; false when there is none.
    virtual bool FindGround(const Vector3& /*place*/, float& /*height*/, Vector3& /*normal*/) const {
        return false;
    }
};

/// Base of what runs by itself around one object: particle emitters and polygon trails. A resource tells what
/// is seen of them.
class GFXEffect : public Allocated<Memory::kMeshes> {
public:
    GFXEffect(const GFXEffect&) = delete;
    GFXEffect& operator=(const GFXEffect&) = delete;
    virtual ~GFXEffect() = default;

    /// The object's placement, which outlives the effect.
    void SetTransform(const Transform* transform) { m_transform = transform; }
    const Transform& GetTransform() const { return *m_transform; }

    /// While it is paused nothing new appears, but what is there goes on.
    void Play() { m_isPaused = false; }
    virtual void Pause() { m_isPaused = true; }
    /// Pauses it, with nothing left to be seen. It begins anew in the next frame: who plays it before then
    /// sees all of the beginning.
    void Stop();

    /// One section. False when the resource that it names can't be found; the section is read all the same.
    bool Load(File& file);
    bool Save(File& file) const;
    /// Becomes like another effect of the same class, at its beginning.
    virtual void Copy(const GFXEffect& source) { SetResource(source.m_resource); }
    /// Appends the resource and what it uses; tells whether it added any.
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const;

    /// False when there is nothing to be seen any more.
    virtual bool RunOneFrame(float seconds, const GFXObstacles& obstacles) = 0;
    virtual void Reinit() = 0;
    /// Extends a box in the world by the places where the effect begins, and by all that is to be seen of it.
    virtual void ExtendBoundingBox(Box& box) const = 0;

protected:
    explicit GFXEffect(Resource::Type type) : m_type(type) {}

    Resource* GetResource() const { return m_resource; }
    /// A new one is stopped unless it starts by itself.
    void SetResource(Resource* resource);
    bool IsPaused() const { return m_isPaused; }
    /// Whether it was stopped since the last time.
    bool TakeRestart() { return std::exchange(m_mustRestart, false); }

    virtual bool StartsByItself() const = 0;
    /// Removes all that is to be seen.
    virtual void Clear() = 0;
    /// Where it begins, in its object.
    virtual void LoadPlace(File& file) = 0;
    virtual void SavePlace(File& file) const = 0;

private:
    const Transform* m_transform = nullptr;
    const Resource::Type m_type;
    Ref<Resource> m_resource;
    bool m_isPaused = false;
    bool m_mustRestart = false;
};

}  // namespace Corvane::EngineCore
