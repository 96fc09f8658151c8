#pragma once

#include <type_traits>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Sound/SoundController.h"

namespace Corvane::EngineCore {

/// What the engine knows of a class of controllers.
struct ObjectControllerKind {
    Object::Status status;  ///< the bit of the objects that have one
    const char* name;
    ObjectController* (*create)(Object*);
    bool acts;  ///< does something in every frame

    template <typename T>
    static constexpr ObjectControllerKind Of(Object::Status status, const char* name) {
        using Inherited = decltype(&ObjectController::RunOneFrame);
        return {status, name, [](Object* object) -> ObjectController* { return new T(object); },
                !std::is_same_v<decltype(&T::RunOneFrame), Inherited>};
    }
};

/// All of them, in the order of their status bits. A new controller is a row here and its bit there.
inline constexpr ObjectControllerKind kObjectControllerKinds[] = {
    ObjectControllerKind::Of<AIController>(Object::kStatusAIController, "AIController"),
    ObjectControllerKind::Of<AnimController>(Object::kStatusAnimController, "AnimController"),
    ObjectControllerKind::Of<NAVController>(Object::kStatusNAVController, "NAVController"),
    ObjectControllerKind::Of<DYNController>(Object::kStatusDYNController, "DYNController"),
    ObjectControllerKind::Of<SoundController>(Object::kStatusSoundController, "SoundController"),
};

/// The bits of the controllers that act in every frame.
inline constexpr uint32_t kActingControllers = [] {
    uint32_t bits = 0;
    for (const ObjectControllerKind& kind : kObjectControllerKinds) bits |= kind.status * kind.acts;
    return bits;
}();

static_assert(
    [] {
        uint32_t left = Object::kStatusControllers;
        for (const ObjectControllerKind& kind : kObjectControllerKinds) {
            if (kind.status != (left & -left)) return false;
            left &= left - 1;
        }
        return left == 0;
    }(),
    "each bit of Object::kStatusControllers has its row");

}  // namespace Corvane::EngineCore
