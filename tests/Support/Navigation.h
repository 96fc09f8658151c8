#pragma once

#include <string>
#include <vector>

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// Lets a mesh read what a function writes.
template <typename Write>
bool LoadMesh(EngineCore::SceneNavigationManager& mesh, Write write) {
    const TemporaryFolder folder;
    EngineCore::File file;
    file.OpenForSave((folder / "mesh").c_str());
    write(file);
    file.Close();
    return file.OpenForLoad((folder / "mesh").c_str()) && mesh.Load(file, 0);
}

/// Loads bare nodes, which the mesh links itself.
inline bool LoadNodes(EngineCore::SceneNavigationManager& mesh,
                      const std::vector<EngineCore::Vector3>& positions, float precision = 1) {
    return LoadMesh(mesh, [&](EngineCore::File& file) {
        file << uint8_t(3) << precision << uint32_t(positions.size());
        for (const EngineCore::Vector3& position : positions)
            file << uint16_t(0) << position << 0u << 0u << 0u << 0u;
    });
}

/// Loads a map of nodes one unit apart, and of walls "#". X goes along the lines, Z down.
inline void LoadMap(EngineCore::SceneNavigationManager& mesh, const std::vector<std::string>& lines) {
    std::vector<EngineCore::Vector3> positions;
    for (size_t z = 0; z < lines.size(); ++z) {
        for (size_t x = 0; x < lines[z].size(); ++x) {
            if (lines[z][x] != '#') positions.emplace_back(float(x), 0.0f, float(z));
        }
    }
    LoadNodes(mesh, positions);
}

}  // namespace Corvane::Testing
