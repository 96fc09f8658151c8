#pragma once

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/HighLevel/Animation/AnimBank.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ResourceFolder.h"

namespace Corvane::Testing {

/// Fixture of tests with skeletons and animations.
class AnimationTest : public testing::Test, protected ResourceFolder {
protected:
    AnimationTest() {
        using namespace EngineCore;
        SetCreator<GFXSkeleton>(Resource::kSkeleton);
        SetCreator<AnimClip>(Resource::kAnimClip);
        SetCreator<AnimBank>(Resource::kAnimBank);
        // Files are saved in folders that are there.
        for (Resource::Type type : {Resource::kSkeleton, Resource::kAnimClip, Resource::kAnimBank})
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

    LogCapture log;
};

}  // namespace Corvane::Testing
