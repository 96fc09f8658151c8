#pragma once

#include <algorithm>
#include <cmath>
#include <ostream>

#include "tests/Support/EditionTest.h"

namespace Corvane::Testing {

/// Where there is something before the background, in the metres that the camera of `RenderingTest` sees.
struct Extent {
    static constexpr uint32_t kBackground = 0x404040FF;

    float left = 0, bottom = 0, right = 0, top = 0;

    Extent() = default;
    Extent(float left, float bottom, float right, float top)
        : left(left), bottom(bottom), right(right), top(top) {}
    explicit Extent(const Picture& picture) {
        int minX = picture.width, minY = picture.height, maxX = -1, maxY = -1;
        for (int y = 0; y < picture.height; ++y) {
            for (int x = 0; x < picture.width; ++x) {
                if (picture.At(x, y) >> 8 == kBackground >> 8) continue;
                minX = std::min(minX, x), maxX = std::max(maxX, x);
                minY = std::min(minY, y), maxY = std::max(maxY, y);
            }
        }
        if (maxX < 0) return;
        const float metre = float(picture.width) / 10;
        const auto toMetres = [=](int pixel, int size) { return (float(pixel) - float(size) / 2) / metre; };
        *this = {toMetres(minX, picture.width), toMetres(minY, picture.height),
                 toMetres(maxX + 1, picture.width), toMetres(maxY + 1, picture.height)};
    }

    /// What lies before the middle seems a little larger.
    bool operator==(const Extent& other) const {
        const auto isNear = [](float a, float b) { return std::abs(a - b) < 0.12f; };
        return isNear(left, other.left) && isNear(bottom, other.bottom) && isNear(right, other.right) &&
               isNear(top, other.top);
    }
    friend std::ostream& operator<<(std::ostream& stream, const Extent& extent) {
        return stream << "from (" << extent.left << ", " << extent.bottom << ") to (" << extent.right << ", "
                      << extent.top << ")";
    }
};

/// Fixture of tests that look at what an editor draws over a scene, which shows nothing at first.
class OverlayTest : public EditionRenderingTest {
protected:
    void SetUp() override {
        using namespace EngineCore;
        EditionRenderingTest::SetUp();
        if (IsSkipped()) return;
        m_scene->GetSettings().background.color = GFXColor(Extent::kBackground);
        GetEdition().groupMode = SceneEditionManager::kSingleObjects;
        GetEdition().SetDisplayFilter(0);
    }
    void TearDown() override {
        EngineCore::GFXDevice::GetInstance()->SetDefaultFont(nullptr);
        EditionRenderingTest::TearDown();
    }

    /// For names and numbers, which aren't seen without one.
    static void ChooseFont() { EngineCore::GFXDevice::GetInstance()->SetDefaultFont(CreateFont()); }
    /// Where the next picture shows something.
    Extent DrawExtent() { return Extent(Draw()); }
    /// Whether there is a colour, which may be that of a thin line.
    static bool HasColor(const Picture& picture, float x, float y, uint32_t color) {
        const float metre = float(picture.width) / 10;
        const int column = picture.width / 2 + int(std::floor(x * metre)),
                  row = picture.height / 2 + int(std::floor(y * metre));
        for (int i = 0; i < 9; ++i) {
            const uint32_t pixel = picture.At(column + i % 3 - 1, row + i / 3 - 1);
            if (Screen::IsColor({1, 1, {pixel}}, color)) return true;
        }
        return false;
    }
    /// From ten metres above. What lies at x and z is seen at x and -z.
    void LookAtGround() {
        using namespace EngineCore;
        m_camera->GetTransform().SetTranslation({0, 10, 0}, Space::kGlobal);
        m_camera->GetTransform().Target({0, 0, 0}, {0, 0, -1}, 1, Space::kGlobal);
    }
};

}  // namespace Corvane::Testing
