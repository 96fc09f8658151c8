#pragma once

#include "EngineCore/HighLevel/Animation/AnimCurve.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

/// How one joint of a skeleton, or an object, moves in a clip.
class AnimChannel {
public:
    enum TrackType : uint32_t { kTranslation = 1, kRotation = 2, kScale = 3 };

    const String& GetName() const { return m_name; }
    void SetName(const String& name) { m_name = name; }

    const IntegerHashTable<AnimCurve, Memory::kAnimations>& GetTracks() const { return m_tracks; }
    /// Null when there is none.
    const AnimCurve* GetTrack(TrackType type) const { return m_tracks.Get(type); }
    AnimCurve* GetTrack(TrackType type) { return m_tracks.Get(type); }
    /// Adds a key to a track, which is made when there is none yet. See `AnimCurve::AddKey`.
    template <typename T>
    bool AddKey(TrackType type, uint32_t frame, const T& value) {
        m_tracks.AddEmpty(type);
        AnimCurve* track = m_tracks.Get(type);
        return track && track->AddKey(frame, value);
    }

    void RemoveAllTracks() { m_tracks.RemoveAll(true); }
    /// For a model of another size: only translations change.
    void Scale(float factor);
    void Optimize();

    uint32_t ComputeSystemMemoryUsed() const;
    /// `version` is that of the clip's file.
    bool Load(File& file, uint8_t version);
    bool Save(File& file) const;

private:
    String m_name;
    IntegerHashTable<AnimCurve, Memory::kAnimations> m_tracks;
};

}  // namespace Corvane::EngineCore
