#include "EngineCore/HighLevel/Animation/AnimController.h"

#include <benchmark/benchmark.h>

#include <vector>

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"

namespace Corvane::EngineCore {
namespace {

constexpr uint32_t kObjectCount = 100;
constexpr uint32_t kJointCount = 50;

String GetName(uint32_t joint) {
    return String().Format("Joint %u", joint);
}

Ref<GFXSkeleton> MakeSkeleton() {
    Ref<GFXSkeleton> skeleton = GFXSkeleton::Create();
    GFXSkeleton::Joint joint;
    for (uint32_t i = 0; i < kJointCount; ++i) {
        joint.name = GetName(i);
        if (i > 0) joint.parentKey = GFXSkeleton::GetKey(GetName((i - 1) / 2));
        joint.translation = {0, 1, 0};
        skeleton->AddJoint(joint);
    }
    return skeleton;
}

/// All joints turn and move for two seconds, with a key at every `step`th frame or, for 0, here and there.
Ref<AnimClip> MakeClip(uint32_t step, float angle) {
    Ref<AnimClip> clip = AnimClip::Create();
    for (uint32_t i = 0; i < kJointCount; ++i) {
        for (uint32_t frame = 0, k = 0; frame <= 120; frame += step ? step : 1 + (i + k * k) % 7, ++k) {
            Quaternion turn;
            turn.SetAxisAngle({1, 0, float(i % 3)}, angle * std::sin(float(frame) / 120 * 2 * Math::kPi));
            clip->AddKey(GetName(i), AnimChannel::kRotation, frame, turn);
            clip->AddKey(GetName(i), AnimChannel::kTranslation, frame, Vector3(0, 1, float(frame) / 100));
        }
    }
    return clip;
}

}  // namespace

/// A crowd of characters, each in the middle of a change from one clip to another.
void PoseSkeletons(benchmark::State& state) {
    ObjectFactory objects;
    const Ref<GFXMesh> mesh = GFXMesh::Create();
    mesh->SetSkeleton(MakeSkeleton());
    const Ref<AnimBank> bank = AnimBank::Create();
    bank->SetClip(0, MakeClip(uint32_t(state.range(0)), 0.5f));
    bank->SetClip(1, MakeClip(uint32_t(state.range(0)), 1));
    std::vector<Ref<Object>> crowd;
    for (uint32_t i = 0; i < kObjectCount; ++i) {
        crowd.push_back(Ref<Object>::Adopt(objects.CreateObject(Object::kTypeShape, i + 1)));
        crowd[i]->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        crowd[i]->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
        crowd[i]->CreateAnimController();
        AnimController* controller = crowd[i]->GetAnimController();
        controller->SetAnimBank(bank);
        controller->ChangeClip(1, 1);
        controller->ChangePlaybackLevel(1, 0.5f);
        controller->ChangePlaybackCursor(0, float(i));
        controller->ChangePlaybackCursor(1, float(i * 7 % 100));
    }
    for (auto _ : state) {
        for (Object* object : crowd) {
            object->GetShapeAttributes()->GetMeshInstance()->UpdateRenderingTime();
            object->GetAnimController()->RunOneFrame(0.017f, nullptr);
        }
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(PoseSkeletons)->ArgName("step")->Arg(1)->Arg(4)->Arg(0)->Unit(benchmark::kMicrosecond);

}  // namespace Corvane::EngineCore
