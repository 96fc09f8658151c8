#include "EngineCore/HighLevel/Animation/AnimChannel.h"

namespace Corvane::EngineCore {

void AnimChannel::Scale(float factor) {
    if (AnimCurve* translation = GetTrack(kTranslation)) translation->Scale(factor);
}

void AnimChannel::Optimize() {
    for (AnimCurve& track : m_tracks.GetValues()) track.Optimize();
}

uint32_t AnimChannel::ComputeSystemMemoryUsed() const {
    uint32_t size = 0;
    for (const AnimCurve& track : m_tracks.GetValues()) size += track.ComputeSystemMemoryUsed();
    return size;
}

bool AnimChannel::Load(File& file, uint8_t version) {
    if (!file.BeginReadSection()) return false;
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) {
        TrackType type;
        file >> type;
        // The first one of a type counts.
        AnimCurve unused;
        AnimCurve* track = m_tracks.AddEmpty(type) ? m_tracks.Get(type) : &unused;
        track->Load(file, version);
    }
    file.EndReadSection();
    return true;
}

bool AnimChannel::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file << m_tracks.GetCount();
    for (uint32_t i = 0; i < m_tracks.GetCount(); ++i) {
        file << m_tracks.GetKeyAt(i);
        m_tracks.GetValueAt(i).Save(file);
    }
    file.EndWriteSection();
    return true;
}

}  // namespace Corvane::EngineCore
