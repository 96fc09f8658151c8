#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>
#include <vector>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLine.h"

namespace Corvane::EngineCore {

bool GFXDevice::DrawLines(std::span<const GFXLine> lines, bool testsDepth) {
    LineVertex* vertex = DrawCurveBegin() ? BeginLines(uint32_t(2 * lines.size())) : nullptr;
    if (!vertex) return false;
    for (const GFXLine& line : lines) {
        const uint32_t color = GFX2DCanvas::PackColor(line.color);
        *vertex++ = {line.from, color};
        *vertex++ = {line.to, color};
    }
    SetDepthBufferAccess(testsDepth, testsDepth);
    SetPrimitiveType(kLineList);
    EndLines(*GFXDeviceContext::GetCurrent());
    DrawCurveEnd();
    return true;
}

bool GFXDevice::DrawGrid(float cellSize, uint32_t cellCount, GFXColor minorColor, GFXColor majorColor,
                         bool showAxes) {
    constexpr uint32_t kMaxCells = 0xFFFF;
    cellCount = std::min(cellCount, kMaxCells);
    const float end = cellSize * float(cellCount);
    std::vector<GFXLine> lines;
    // The major lines lie over the others.
    for (const bool isMajor : {false, true}) {
        const GFXColor color = isMajor ? majorColor : minorColor;
        for (uint32_t i = 1; i <= cellCount; ++i) {
            if ((i % 10 == 0) != isMajor) continue;
            for (const float place : {cellSize * float(i), -cellSize * float(i)}) {
                lines.push_back({{-end, 0, place}, {end, 0, place}, color});
                lines.push_back({{place, 0, -end}, {place, 0, end}, color});
            }
        }
    }
    lines.push_back({{}, {-end, 0, 0}, majorColor});
    lines.push_back({{}, {0, 0, -end}, majorColor});
    lines.push_back({{}, {end, 0, 0}, showAxes ? GFXColor(0xFF0000FF) : majorColor});
    lines.push_back({{}, {0, 0, end}, showAxes ? GFXColor(0x0000FFFF) : majorColor});
    if (showAxes) lines.push_back({{}, {0, end, 0}, GFXColor(0x00FF00FF)});
    return DrawLines(lines, true);
}

}  // namespace Corvane::EngineCore
