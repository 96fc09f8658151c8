#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"

#include <algorithm>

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
    SetDepthBufferAccess(testsDepth, false);
    SetPrimitiveType(kLineList);
    EndLines(*GFXDeviceContext::GetCurrent());
    DrawCurveEnd();
    return true;
}

bool GFXDevice::DrawGrid(float cellSize, uint32_t cellCount, GFXColor minorColor, GFXColor majorColor,
                         bool showAxes) {
    constexpr uint32_t kMaxCells = 0xFFFF;
    cellCount = std::min(cellCount, kMaxCells);
    const bool isBegun = DrawCurveBegin();
    LineVertex* vertex = isBegun ? BeginLines(8 * cellCount + 10) : nullptr;
    if (!vertex) return false;
    const float end = cellSize * float(cellCount);
    const auto addLine = [&](const Vector3& from, const Vector3& to, GFXColor color) {
        *vertex++ = {from, GFX2DCanvas::PackColor(color)};
        *vertex++ = {to, GFX2DCanvas::PackColor(color)};
    };
    // The major lines lie over the others.
    for (const bool isMajor : {false, true}) {
        for (uint32_t i = 1; i <= cellCount; ++i) {
            if ((i % 10 == 0) != isMajor) continue;
            for (const float place : {cellSize * float(i), -cellSize * float(i)}) {
                addLine({-end, 0, place}, {end, 0, place}, isMajor ? majorColor : minorColor);
                addLine({place, 0, -end}, {place, 0, end}, isMajor ? majorColor : minorColor);
            }
        }
    }
    addLine({}, {-end, 0, 0}, majorColor);
    addLine({}, {0, 0, -end}, majorColor);
    addLine({}, {end, 0, 0}, showAxes ? GFXColor(0xFF0000FF) : majorColor);
    addLine({}, {0, 0, end}, showAxes ? GFXColor(0x0000FFFF) : majorColor);
    addLine({}, {0, showAxes ? end : 0, 0}, showAxes ? GFXColor(0x00FF00FF) : GFXColor());
    SetDepthBufferAccess(true, true);
    SetPrimitiveType(kLineList);
    EndLines(*GFXDeviceContext::GetCurrent());
    DrawCurveEnd();
    return true;
}

}  // namespace Corvane::EngineCore
