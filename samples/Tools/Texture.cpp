#include "Texture.h"

#include <algorithm>
#include <vector>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "GameBuilder.h"

namespace GameTools {

Ref<GFXTexture> PaintTexture(const char* name, uint32_t width, uint32_t height,
                             const std::function<Color(float x, float y)>& paint) {
    std::vector<Color> colors;
    for (uint32_t row = 0; row < height; ++row) {
        for (uint32_t column = 0; column < width; ++column)
            colors.push_back(
                paint((float(column) + 0.5f) / float(width), (float(row) + 0.5f) / float(height)));
    }
    // What has no alpha is never blended, which is faster.
    const bool hasAlpha =
        std::any_of(colors.begin(), colors.end(), [](const Color& color) { return color.alpha < 1; });
    const uint32_t channelCount = hasAlpha ? 4 : 3;
    std::vector<uint8_t> pixels;
    for (const Color& color : colors) {
        const float channels[] = {color.red, color.green, color.blue, color.alpha};
        for (uint32_t i = 0; i < channelCount; ++i)
            pixels.push_back(uint8_t(std::clamp(channels[i], 0.f, 1.f) * 255 + 0.5f));
    }
    const String path = ResourceFactory::GetFilePath(Resource::kTexture, name, "tga");
    if (!ImageUtils::WriteTGA(EngineEnvironment::Get().workPath + path, width, height, channelCount,
                              pixels.data(), true))
        return nullptr;
    return MakeResource<GFXTexture>(Resource::kTexture, name);
}

}  // namespace GameTools
