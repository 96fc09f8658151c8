#pragma once

#include "EngineCore/HighLevel/Dynamics/StaticGeoms.h"
#include "EngineCore/LowLevel/Core/HashTable.h"

namespace Corvane::EngineCore {

class Terrain;

/// The ground of a terrain, as bodies meet it. It is cut into blocks: each gets its mesh when somebody first
/// comes there, and may lose it when nobody has been there for a while.
class TerrainGround {
public:
    /// To be called before each frame; null for no ground. True when it isn't the same ground any more.
    bool Update(const Terrain* terrain);
    /// Where there is ground.
    const Box& GetBox() const { return m_box; }

    /// The blocks that a box comes near to. The list holds until the next call.
    const Array<dxGeom*>& GetGeomsIn(const Box& box);

private:
    struct Block {
        std::shared_ptr<StaticGeom> geom;
        uint32_t lastFrame;  ///< in which somebody was there
    };

    void AddGeomsIn(const Box& box, uint32_t chunk);
    std::shared_ptr<StaticGeom> MakeBlock(uint32_t chunk, uint32_t blockX, uint32_t blockZ) const;
    void DropUnusedBlocks();

    const Terrain* m_terrain = nullptr;
    uint32_t m_revision = 0;
    Box m_box;
    uint32_t m_frame = 0;
    IntegerHashTable<Block, Memory::kDynamics> m_blocks;
    Array<dxGeom*> m_found;
};

}  // namespace Corvane::EngineCore
