#pragma once

#include "EngineCore/HighLevel/Animation/AnimBank.h"
#include "tests/Support/MeshTest.h"

namespace Corvane::Testing {

/// Fixture of tests with skeletons and animations.
class AnimationTest : public MeshTest {
protected:
    AnimationTest() {
        using namespace EngineCore;
        SetCreator<AnimClip>(Resource::kAnimClip);
        SetCreator<AnimBank>(Resource::kAnimBank);
        for (Resource::Type type : {Resource::kAnimClip, Resource::kAnimBank})
            folder.Write(GetPath(type, "x"), "");
    }
};

}  // namespace Corvane::Testing
