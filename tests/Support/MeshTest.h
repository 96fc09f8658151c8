#pragma once

#include <gmock/gmock.h>

#include <string>
#include <vector>

#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ResourceFolder.h"

namespace Corvane::Testing {

/// Fixture of tests with meshes, skeletons and what they refer to.
class MeshTest : public testing::Test, protected ResourceFolder {
protected:
    using VB = EngineCore::GFXVertexBuffer;
    using IB = EngineCore::GFXIndexBuffer;

    MeshTest() {
        using namespace EngineCore;
        SetCreator<GFXMesh>(Resource::kMesh);
        SetCreator<GFXMaterial>(Resource::kMaterial);
        SetCreator<GFXSkeleton>(Resource::kSkeleton);
        // Files are saved in folders that are there.
        for (Resource::Type type : {Resource::kMesh, Resource::kSkeleton})
            folder.Write(GetPath(type, "x"), "");
    }

    /// An empty resource that can be saved.
    template <typename T>
    EngineCore::Ref<T> Create(EngineCore::Resource::Type type, const char* name) {
        return EngineCore::Ref<T>::Adopt(static_cast<T*>(factory.CreatePersistantResource(type, name)));
    }
    /// Writes a resource's file: its header, then what the function writes.
    template <typename Write>
    void WriteFile(EngineCore::Resource::Type type, const char* name, uint8_t version, Write write) {
        EngineCore::File file;
        file.OpenForSave((folder / GetPath(type, name)).c_str());
        file << "NcX" << version;
        write(file);
        file.Close();
    }

    /// Joints one unit above each other, each the parent of the next.
    EngineCore::Ref<EngineCore::GFXSkeleton> CreateChain(std::initializer_list<const char*> names) {
        using namespace EngineCore;
        const auto skeleton = Create<GFXSkeleton>(Resource::kSkeleton, *names.begin());
        GFXSkeleton::Joint joint;
        for (const char* name : names) {
            joint.name = name;
            skeleton->AddJoint(joint);
            joint.parentKey = GFXSkeleton::GetKey(name);
            joint.translation = {0, 1, 0};
        }
        return skeleton;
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

    LogCapture log;
};

}  // namespace Corvane::Testing
