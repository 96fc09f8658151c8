#pragma once

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

class Object;

/// What the editor keeps for an object. The player has none.
struct ObjectEditionData : Allocated<Memory::kGeneral> {
    /// The steps that the editor's tools may take with the object.
    enum ToolConstraints : uint16_t {
        kTranslateX = 0x001,
        kTranslateY = 0x002,
        kTranslateZ = 0x004,
        kRotateX = 0x008,
        kRotateY = 0x010,
        kRotateZ = 0x020,
        kScaleX = 0x040,
        kScaleY = 0x080,
        kScaleZ = 0x100,
        kEveryStep = 0x1FF,
        kScaleAllAxesAtOnce = 0x200,
    };
    enum Flags : uint32_t { kSelected = 0x1, kSelectedInGroup = 0x2, kImported = 0x4 };
    static constexpr uint16_t kNoLayer = 0xFFFF;

    /// How the object's mesh was prepared.
    struct Shape {
        struct LODInfo {
            uint8_t screenSize = 127;
            uint8_t factor = 127;
        };
        enum Flags : uint32_t { kCustomLightmapTexCoords = 0x1 };

        Array<LODInfo> levelsOfDetail;
        uint32_t flags = 0;
        uint16_t customLightmapWidth = 0;
        uint16_t customLightmapHeight = 0;

        /// Adds levels, or removes the last ones.
        void SetLODCount(uint8_t count);
    };

    uint16_t toolConstraints = kEveryStep;
    uint16_t layer = kNoLayer;
    uint32_t flags = 0;
    Shape shape;
    /// The name of the object's model while that can't be loaded; stored in its place.
    String missingModel;

    /// `Object::SetName` changes it.
    const String& GetName() const { return m_name; }
    /// A copy is not imported. Whether it is selected, and its layer, are matters of its own scene. Models
    /// are the object's concern.
    void Copy(const ObjectEditionData& other);
    /// Tool constraints, layer and missing model are not stored.
    void Save(File& file) const;
    void Load(File& file);

private:
    friend Object;  // which tells its scene
    String m_name = "Unknown";
};

}  // namespace Corvane::EngineCore
