#pragma once

#include <SDL.h>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "Platform/Host/Window.h"

namespace Corvane::EngineCore {

/// A device that draws without a display; null where there is no GL. It stays until the program ends.
inline GFXDevice* GetBenchmarkDevice() {
    static GFXDevice* const device = []() -> GFXDevice* {
        SDL_SetHint(SDL_HINT_VIDEODRIVER, "offscreen");
        Host::Window* window = Host::Window::Open("Corvane benchmarks", 64, 64).release();
        auto* device = new GFXDevice;
        return device->Init({0, 0, 64, 64, false, window}) ? device : nullptr;
    }();
    return device;
}

}  // namespace Corvane::EngineCore
