#pragma once

#include "EngineCore/HighLevel/Dynamics/DYNController.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::Testing {

/// Fixture of tests with bodies in a scene's physics world.
class DynamicsTest : public SceneTest {
protected:
    using Controller = EngineCore::DYNController;
    using Vector3 = EngineCore::Vector3;

    DynamicsTest() : m_world(*m_scene->GetDynamicsManager()) {}

    static Controller& GiveBody(EngineCore::Object* object) {
        object->CreateDYNController();
        Controller& controller = *object->GetDYNController();
        controller.CreateBoxBody({1, 1, 1});
        controller.Enable(Controller::kDynamics, true);
        controller.Enable(Controller::kCollisions, true);
        return controller;
    }
    /// An object with a box of 1 x 1 x 1 that moves and collides.
    Controller& AddBody(const Vector3& place) { return GiveBody(Add(0, place)); }
    /// A box that others collide with, in no scene yet.
    static EngineCore::Ref<EngineCore::Object> MakeCollider(const Vector3& size, const Vector3& place,
                                                            const Vector3& scale = {1, 1, 1}) {
        using namespace EngineCore;
        const Ref<Object> object = Make(Object::kTypeShape | Object::kTypeCollider, 0);
        const Ref<GFXMesh> mesh = GFXMesh::Create();
        GFXMeshGenerator::GenerateBox(mesh->CreateSubset(), size, {});
        mesh->ComputeBoundingVolumes();
        object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
        object->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
        object->GetTransform().SetTranslation(place, Space::kParent);
        object->GetTransform().SetScale(scale);
        return object;
    }
    EngineCore::Object* AddCollider(const Vector3& size, const Vector3& place,
                                    const Vector3& scale = {1, 1, 1}) {
        const EngineCore::Ref<EngineCore::Object> object = MakeCollider(size, place, scale);
        m_scene->AddObject(object);
        return object;
    }

    /// Frames of a 60th of a second.
    void Run(float seconds) {
        for (int i = 0; i < int(std::lround(seconds * 60)); ++i) m_world.RunOneFrame(1 / 60.0f);
    }
    static Vector3 GetPlace(const Controller& controller) { return GetPlace(controller.GetObject()); }
    static Vector3 GetPlace(const EngineCore::Object* object) {
        return object->GetTransform().GetTranslation(EngineCore::Space::kGlobal);
    }

    EngineCore::SceneDynamicsManager& m_world;
};

}  // namespace Corvane::Testing
