#include "EngineCore/LowLevel/Graphics/GFXPixelMap.h"

#include <algorithm>
#include <cstdlib>

namespace Corvane::EngineCore {

namespace {

constexpr GFXColor kWhite(0xFFFFFFFF);

uint8_t Mix(uint8_t pixel, uint8_t color, int alpha) {
    return uint8_t(pixel + alpha * (color - pixel) / 255);
}

/// Calls `plot` for every pixel of a line, from its first to its last one.
template <typename Plot>
void TraceLine(int x, int y, int endX, int endY, Plot plot) {
    const int width = std::abs(endX - x), height = std::abs(endY - y);
    const int stepX = endX < x ? -1 : 1, stepY = endY < y ? -1 : 1;
    const bool isSteep = height > width;
    const int length = std::max(width, height), rise = std::min(width, height);
    for (int i = 0, error = 0; i <= length; ++i) {
        plot(uint32_t(x), uint32_t(y));
        error += 2 * rise;
        const bool turns = error > length;
        if (turns) error -= 2 * length;
        if (turns || !isSteep) x += stepX;
        if (turns || isSteep) y += stepY;
    }
}

}  // namespace

void GFXPixelMap::WritePixel(uint32_t x, uint32_t y, GFXColor color) {
    Pixel& pixel = m_pixels[y * m_width + x];
    const int alpha = color.GetAlpha();
    switch (blendMode) {
        case kBlendModeReplace:
            pixel = color;
            return;
        case kBlendModeModulate:
            pixel = color * GFXColor(pixel);
            return;
        case kBlendModeAdd:
            pixel = color + GFXColor(pixel);
            return;
        case kBlendModeDecal:
            break;
        case kBlendModeDecalAddAlpha:
            pixel.alpha = uint8_t(std::min(pixel.alpha + alpha, 255));
            break;
        case kBlendModeDecalSubtractAlpha:
            pixel.alpha = uint8_t(std::max(pixel.alpha - alpha, 0));
            break;
        default:
            return;
    }
    pixel.red = Mix(pixel.red, color.GetRed(), alpha);
    pixel.green = Mix(pixel.green, color.GetGreen(), alpha);
    pixel.blue = Mix(pixel.blue, color.GetBlue(), alpha);
}

GFXPixelMap::Rectangle GFXPixelMap::GetRectangle(uint32_t x1, uint32_t y1, uint32_t x2, uint32_t y2) const {
    const uint32_t lastX = m_width - 1u, lastY = m_height - 1u;
    return {std::min({x1, x2, lastX}), std::min({y1, y2, lastY}), std::min(std::max(x1, x2), lastX),
            std::min(std::max(y1, y2), lastY)};
}

void GFXPixelMap::StampBrush(uint32_t x, uint32_t y, const Brush& brush) {
    // What the map cuts off at its left and bottom edges. The stamp of a point beyond the others still
    // touches them.
    const uint32_t skippedX = std::max<int>(brush.originX - int(x), 0);
    const uint32_t skippedY = std::max<int>(brush.originY - int(y), 0);
    const uint32_t startX = std::min<uint32_t>(x + skippedX - brush.originX, m_width - 1u);
    const uint32_t startY = std::min<uint32_t>(y + skippedY - brush.originY, m_height - 1u);
    const uint32_t columns = std::min<uint32_t>(brush.width - skippedX, m_width - startX);
    const uint32_t rows = std::min<uint32_t>(brush.height - skippedY, m_height - startY);
    for (uint32_t row = 0; row < rows; ++row) {
        const Pixel* source = &brush.pixels[(skippedY + row) * brush.width + skippedX];
        for (uint32_t column = 0; column < columns; ++column) {
            const GFXColor color = source[column];
            WritePixel(startX + column, startY + row, penColor == kWhite ? color : penColor * color);
        }
    }
}

void GFXPixelMap::DrawPoint(uint16_t x, uint16_t y) {
    if (!m_locked) return;
    if (penMode == kPenModeSolid) {
        // A point is stored as it is, whatever the blend mode.
        SetPixel(std::min<uint16_t>(x, m_width - 1), std::min<uint16_t>(y, m_height - 1), penColor);
    } else if (const Brush* brush = penMode == kPenModeBrush ? m_brushes.Get(penBrush) : nullptr) {
        StampBrush(x, y, *brush);
        m_needsUpload = true;
    }
}

void GFXPixelMap::DrawLine(uint16_t x1, uint16_t y1, uint16_t x2, uint16_t y2) {
    const Brush* brush = penMode == kPenModeBrush ? m_brushes.Get(penBrush) : nullptr;
    if (!m_locked || (penMode != kPenModeSolid && !brush)) return;
    const int lastX = m_width - 1, lastY = m_height - 1;
    TraceLine(std::min<int>(x1, lastX), std::min<int>(y1, lastY), std::min<int>(x2, lastX),
              std::min<int>(y2, lastY), [&](uint32_t x, uint32_t y) {
                  if (brush)
                      StampBrush(x, y, *brush);
                  else
                      WritePixel(x, y, penColor);
              });
    m_needsUpload = true;
}

void GFXPixelMap::DrawRectangle(uint16_t x1, uint16_t y1, uint16_t x2, uint16_t y2) {
    if (!m_locked) return;
    const Rectangle area = GetRectangle(x1, y1, x2, y2);
    FillRectangle(area);
    if (penMode == kPenModeSolid) {
        // Corners are written more than once, and blend each time.
        for (const uint32_t y : {area.minY, area.maxY}) {
            for (uint32_t x = area.minX; x <= area.maxX; ++x) WritePixel(x, y, penColor);
        }
        for (uint32_t y = area.minY; y <= area.maxY; ++y) {
            for (const uint32_t x : {area.minX, area.maxX}) WritePixel(x, y, penColor);
        }
    } else {
        const auto left = uint16_t(area.minX), right = uint16_t(area.maxX);
        const auto first = uint16_t(area.minY), last = uint16_t(area.maxY);
        DrawLine(left, first, left, last);
        DrawLine(left, last, right, last);
        DrawLine(right, last, right, first);
        DrawLine(right, first, left, first);
    }
    m_needsUpload = true;
}

void GFXPixelMap::FillRectangle(const Rectangle& area) {
    const Brush* brush = fillMode == kFillModeBrush ? m_brushes.Get(fillBrush) : nullptr;
    if (fillMode != kFillModeSolid && !brush) return;
    for (uint32_t y = area.minY; y <= area.maxY; ++y) {
        for (uint32_t x = area.minX; x <= area.maxX; ++x) {
            if (!brush) {
                WritePixel(x, y, fillColor);
                continue;
            }
            // The brush covers the whole map like tiles; the rectangle shows a part of it.
            const uint32_t column = (x + brush->originX) % brush->width;
            const uint32_t row = (y + brush->originY) % brush->height;
            WritePixel(x, y, fillColor * GFXColor(brush->pixels[row * brush->width + column]));
        }
    }
}

void GFXPixelMap::ApplyCustomKernel(uint16_t radius, const float* weights) {
    // All four channels at once.
    typedef float Channels __attribute__((vector_size(16)));

    if (!m_locked || !weights || radius > kMaxFilterRadius) return;
    const int width = m_width, height = m_height, side = 2 * radius + 1;
    // The rows around the current one as they were before the filter. Pixels outside the map are like those
    // at its edge.
    Array<Channels> rows;
    const uint32_t rowSize = uint32_t(width + 2 * radius);
    if (rows.AddEmpty(rowSize * uint32_t(side)) == rows.kNone) return;
    const auto getRow = [&](int y) { return &rows[uint32_t(y + radius) % uint32_t(side) * rowSize]; };
    const auto readRow = [&](int y) {
        const Pixel* source = &m_pixels[uint32_t(std::clamp(y, 0, height - 1) * width)];
        Channels* row = getRow(y);
        for (int x = -radius; x < width + radius; ++x) {
            const Pixel pixel = source[std::clamp(x, 0, width - 1)];
            *row++ = Channels{float(pixel.red), float(pixel.green), float(pixel.blue), float(pixel.alpha)} *
                     0.003921569f;
        }
    };
    for (int y = -radius; y < radius; ++y) readRow(y);

    const auto toByte = [](float channel) { return uint8_t(std::clamp(channel, 0.0f, 1.0f) * 255); };
    Pixel* pixel = m_pixels.GetData();
    for (int y = 0; y < height; ++y) {
        readRow(y + radius);
        for (int x = 0; x < width; ++x, ++pixel) {
            Channels sum = {};
            const float* weight = weights;
            for (int rowY = y - radius; rowY <= y + radius; ++rowY) {
                const Channels* neighbour = getRow(rowY) + x;
                for (int i = 0; i < side; ++i) sum += neighbour[i] * *weight++;
            }
            pixel->red = toByte(sum[0]);
            pixel->green = toByte(sum[1]);
            pixel->blue = toByte(sum[2]);
            pixel->alpha = toByte(sum[3]);
        }
    }
    m_needsUpload = true;
}

void GFXPixelMap::ApplyFilterSharpen() {
    constexpr float kWeights[] = {-0.125f, -0.125f, -0.125f, -0.125f, 2, -0.125f, -0.125f, -0.125f, -0.125f};
    ApplyCustomKernel(1, kWeights);
}

void GFXPixelMap::ApplyFilterLaplace() {
    constexpr float kWeights[] = {-1, -1, -1, -1, 8, -1, -1, -1, -1};
    ApplyCustomKernel(1, kWeights);
}

void GFXPixelMap::ApplyFilterBox(uint16_t radius) {
    // All four channels at once.
    typedef uint32_t Channels __attribute__((vector_size(16)));

    if (!m_locked || radius == 0 || radius > kMaxFilterRadius) return;
    const int width = m_width, height = m_height;
    const uint32_t count = (2u * radius + 1) * (2u * radius + 1);
    // As they were before the filter. Pixels outside the map are like those at its edge.
    const Array<Pixel> source = m_pixels;
    // Of each column, the sum of the pixels around the current row. On the way through the map, a sum only
    // wins a pixel at one end and loses one at the other.
    Array<Channels> columns;
    if (source.GetCount() != m_pixels.GetCount() || columns.AddEmpty(m_width) == columns.kNone) return;
    const auto getRow = [&](int y) { return &source[uint32_t(std::clamp(y, 0, height - 1) * width)]; };
    const auto getColumn = [&](int x) { return columns[uint32_t(std::clamp(x, 0, width - 1))]; };
    const auto toChannels = [](Pixel pixel) {
        return Channels{pixel.red, pixel.green, pixel.blue, pixel.alpha};
    };
    const auto addRow = [&](int y) {
        const Pixel* pixel = getRow(y);
        for (Channels& column : columns) column += toChannels(*pixel++);
    };
    for (int y = -radius; y < radius; ++y) addRow(y);

    Pixel* pixel = m_pixels.GetData();
    for (int y = 0; y < height; ++y) {
        addRow(y + radius);
        Channels sum = {};
        for (int x = -radius; x < radius; ++x) sum += getColumn(x);
        for (int x = 0; x < width; ++x, ++pixel) {
            sum += getColumn(x + radius);
            const Channels mean = sum / count;
            pixel->red = uint8_t(mean[0]);
            pixel->green = uint8_t(mean[1]);
            pixel->blue = uint8_t(mean[2]);
            pixel->alpha = uint8_t(mean[3]);
            sum -= getColumn(x - radius);
        }
        const Pixel* last = getRow(y - radius);
        for (Channels& column : columns) column -= toChannels(*last++);
    }
    m_needsUpload = true;
}

}  // namespace Corvane::EngineCore
