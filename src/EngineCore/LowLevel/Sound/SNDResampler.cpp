#include "EngineCore/LowLevel/Sound/SNDResampler.h"

#include <array>
#include <numbers>

namespace Corvane::EngineCore {

const float* SNDResampler::GetShape() {
    static const auto s_shape = [] {
        std::array<float, kReach* kFineness + 1> shape = {1};
        for (uint32_t i = 1; i < shape.size(); ++i) {
            const float angle = std::numbers::pi_v<float> * float(i) / kFineness;
            shape[i] = std::sin(angle) / angle * (0.5f + 0.5f * std::cos(angle / kReach));
        }
        return shape;
    }();
    return s_shape.data();
}

}  // namespace Corvane::EngineCore
