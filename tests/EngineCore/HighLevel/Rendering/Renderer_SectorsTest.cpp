#include "tests/Support/House.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::EngineCore {

using RendererSectorsTest = Testing::RenderingTest;
using Testing::Picture;
using Testing::Screen;

/// Wherever one stands in a house, visibility sets leave out only what doesn't show.
TEST_F(RendererSectorsTest, PicturesLackNothing) {
    constexpr int kRooms = 5;
    constexpr float kRoomWidth = 16;
    Testing::Boxes(*m_scene).AddHouse(kRooms, kRoomWidth, 2, 8);
    m_scene->UpdateAllObjects();
    SceneSectorManager& sectors = *m_scene->GetSectorManager();
    sectors.SetMinLeafSize({8, 8, 8});
    ASSERT_TRUE(sectors.RebuildPVS());
    EXPECT_GT(sectors.ComputePVSAverageGain(), 0.3f);

    const Box everywhere = sectors.GetPVSComputationArea(), nowhere = Box::Around({0, -9999, 0}, 1);
    for (int i = 0; i < kRooms * kRooms; ++i) {
        const Vector3 eye((float(i % kRooms) + 0.4f) * kRoomWidth, 1.7f,
                          (float(i / kRooms) + 0.6f) * kRoomWidth);
        m_camera->GetTransform().SetTranslation(eye, Space::kGlobal);
        m_camera->GetTransform().Target(eye + Vector3(std::cos(float(i)), 0, std::sin(float(i))), {0, 1, 0},
                                        1, Space::kGlobal);
        sectors.SetPVSComputationArea(nowhere);
        const Picture expected = Draw();
        sectors.SetPVSComputationArea(everywhere);
        EXPECT_TRUE(Screen::IsSame(Draw(), expected, 0)) << i;
    }
}

}  // namespace Corvane::EngineCore
