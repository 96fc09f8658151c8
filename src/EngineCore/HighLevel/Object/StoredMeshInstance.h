#pragma once

#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

namespace Corvane::EngineCore {

/// Stands for mesh instances, which the engine can't show yet: nothing is seen of it, but it keeps its
/// record.
class StoredMeshInstance : public GFXMeshInstance {
public:
    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) override;
    bool Copy(const GFXMeshInstance& source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const override;
    bool GetBoundingBox(Box&) const override { return false; }
    bool IsBillboard() const override { return false; }
    bool SearchIntersectingSubsets(const Ray3&, Array<Hit>&) const override { return false; }
    void SetInitialPose() override {}

private:
    void LoadNames(File& file, uint8_t version);

    uint32_t m_options = 0;
    uint8_t m_opacity = 255;
    String m_meshName;
    Array<String> m_materialNames;  ///< for each subset; empty for none
    Buffer m_vertexData;            ///< colours and texture coordinates of lightmaps
};

}  // namespace Corvane::EngineCore
