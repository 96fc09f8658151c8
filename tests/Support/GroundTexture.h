#pragma once

#include <algorithm>
#include <cstring>
#include <string>

#include "EngineCore/LowLevel/Core/Vector3.h"

namespace Corvane::Testing {

/// The content of a texture's file, for "Resources/Textures/NAME.dds". The function tells the colour at U and
/// V.
template <typename GetColor>
std::string MakeGroundTexture(uint32_t side, GetColor getColor) {
    std::string file(128, '\0');
    const auto set = [&](size_t offset, uint32_t value) { std::memcpy(&file[offset], &value, 4); };
    std::memcpy(file.data(), "DDS ", 4);
    set(12, side);
    set(16, side);
    set(28, 1);
    set(80, 0x40);
    set(88, 24);
    for (uint32_t i = 0; i < side * side; ++i) {
        const EngineCore::Vector3 color =
            getColor((float(i % side) + 0.5f) / float(side), (float(i / side) + 0.5f) / float(side));
        for (const float channel : {color.z, color.y, color.x})
            file += char(std::clamp(int(channel * 255), 0, 255));
    }
    return file;
}

}  // namespace Corvane::Testing
