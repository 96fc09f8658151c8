#pragma once

#include <vector>

#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"
#include "tests/Support/AnimationTest.h"

namespace Corvane::Testing {

/// Fixture of tests with meshes and what they refer to.
class MeshTest : public AnimationTest {
protected:
    using VB = EngineCore::GFXVertexBuffer;
    using IB = EngineCore::GFXIndexBuffer;

    MeshTest() {
        using namespace EngineCore;
        SetCreator<GFXMesh>(Resource::kMesh);
        SetCreator<GFXMaterial>(Resource::kMaterial);
        folder.Write(GetPath(Resource::kMesh, "x"), "");
    }

    EngineCore::Ref<EngineCore::GFXMesh> CreateMesh(const char* name = "Mesh") {
        return Create<EngineCore::GFXMesh>(EngineCore::Resource::kMesh, name);
    }
    static EngineCore::Ref<VB> MakeVB(const std::vector<EngineCore::Vector3>& positions,
                                      VB::VertexFormat format = VB::kPNT) {
        EngineCore::Ref<VB> vb = VB::Create(format, VB::kStatic, uint32_t(positions.size()));
        vb->Lock(VB::kWrite);
        for (uint32_t i = 0; i < positions.size(); ++i)
            vb->GetLocked<EngineCore::Vector3>(VB::kPosition, i) = positions[i];
        vb->Unlock();
        return vb;
    }
    static EngineCore::Ref<IB> MakeIB(std::initializer_list<uint32_t> indices) {
        return IB::Create(EngineCore::Array<uint32_t>(indices));
    }
    static std::vector<uint32_t> GetIndices(const IB* ib) {
        const EngineCore::Array<uint32_t> indices = ib->GetIndices();
        return {indices.begin(), indices.end()};
    }
};

}  // namespace Corvane::Testing
