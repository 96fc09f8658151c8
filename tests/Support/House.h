#pragma once

#include <random>

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

namespace Corvane::Testing {

/// Puts boxes into a scene, and houses made of them.
class Boxes {
public:
    explicit Boxes(EngineCore::Scene& scene) : m_scene(scene) {
        using namespace EngineCore;
        const Ref<GFXMesh> mesh = m_mesh = GFXMesh::Create();
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), {1, 1, 1}, {});
        mesh->ComputeBoundingVolumes();
    }

    /// A box that can hide what is behind it.
    EngineCore::Object* AddWall(const EngineCore::Vector3& center, const EngineCore::Vector3& size) {
        EngineCore::Object* object = Add(center, size, EngineCore::GFXColor(0x404040FF));
        object->GetShapeAttributes()->GetMeshInstance()->SetOption(EngineCore::GFXMeshInstance::kIsInSectors,
                                                                   true);
        return object;
    }
    EngineCore::Object* Add(const EngineCore::Vector3& center, const EngineCore::Vector3& size,
                            EngineCore::GFXColor color) {
        using namespace EngineCore;
        const Ref<GFXMaterial> material = GFXMaterial::Create();
        material->emissive = color;
        material->ambient = GFXColor(0x000000FF);
        auto instance = std::make_unique<GFXMeshInstance>();
        instance->SetMesh(m_mesh);
        instance->SetMaterial(0, material);
        Object* object = m_scene.CreateObject(Object::kTypeShape);
        object->SetStatus(Object::kStatusVisible, true);
        object->GetShapeAttributes()->SetMeshInstance(std::move(instance));
        object->GetTransform().SetTranslation(center, Space::kGlobal);
        object->GetTransform().SetScale(size);
        object->Update(true);
        return object;
    }

    /// A house with rows of rooms from the origin on, 4 metres high. In each inner wall is a door somewhere,
    /// and in each room are some things.
    void AddHouse(int rows, float roomWidth, float doorWidth, int thingsInRoom) {
        std::minstd_rand random(7);
        const auto getNumber = [&](float min, float max) {
            return std::uniform_real_distribution<float>(min, max)(random);
        };
        const float width = float(rows) * roomWidth;
        for (float y : {-0.1f, 4.1f}) AddWall({width / 2, y, width / 2}, {width, 0.2f, width});
        for (int line = 0; line <= rows; ++line) {
            for (int room = 0; room < rows; ++room) {
                for (const bool isAlongX : {false, true}) {
                    const auto add = [&](float from, float to, float bottom) {
                        EngineCore::Vector3 center(float(line) * roomWidth, (bottom + 4) / 2,
                                                   float(room) * roomWidth + (from + to) / 2),
                            size(0.3f, 4 - bottom, to - from);
                        if (isAlongX) std::swap(center.x, center.z), std::swap(size.x, size.z);
                        AddWall(center, size);
                    };
                    const float door = getNumber(0.5f, roomWidth - doorWidth - 0.5f);
                    if (line == 0 || line == rows) {
                        add(0, roomWidth, 0);
                        continue;
                    }
                    add(0, door, 0);
                    add(door, door + doorWidth, 2.2f);
                    add(door + doorWidth, roomWidth, 0);
                }
            }
        }
        for (int i = 0; i < rows * rows * thingsInRoom; ++i) {
            const float height = getNumber(0.5f, 1.5f);
            Add({getNumber(1, width - 1), height / 2, getNumber(1, width - 1)}, {1, height, 1},
                EngineCore::GFXColor(uint32_t(random()) << 8 | 0xFF));
        }
    }

private:
    EngineCore::Scene& m_scene;
    EngineCore::Ref<EngineCore::GFXMesh> m_mesh;
};

}  // namespace Corvane::Testing
