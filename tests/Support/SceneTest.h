#pragma once

#include <string>
#include <vector>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::Testing {

/// Fixture of tests with a scene of the game, "Level", which is empty.
class SceneTest : public AITest {
protected:
    explicit SceneTest(EngineCore::Kernel::Mode mode = EngineCore::Kernel::Mode::kRuntime) : AITest(mode) {
        // Scenes are saved in a folder that is there.
        m_folder.Write("Scenes/x", "");
        m_game->AddReferencedScene("Level", 0);
        m_scene = m_game->GetReferencedScene("Level");
    }

    /// A new object of the scene.
    EngineCore::Object* Add(uint32_t types = 0, const EngineCore::Vector3& place = {}) {
        EngineCore::Object* object = m_scene->CreateObject(EngineCore::Object::Type(types));
        object->GetTransform().SetTranslation(place, EngineCore::Space::kParent);
        object->Update(false);
        return object;
    }
    /// An object that is in no scene yet.
    static EngineCore::Ref<EngineCore::Object> Make(uint32_t types, uint32_t id) {
        return EngineCore::Ref<EngineCore::Object>::Adopt(
            EngineCore::Object::GetFactory()->CreateObject(types, id));
    }
    static void AddAI(EngineCore::Object* object, EngineCore::AIModel* model) {
        object->CreateAIController();
        object->GetAIController()->AddAIInstance(model);
    }

    static std::vector<uint32_t> GetIDs(const EngineCore::Array<EngineCore::Object*>& objects) {
        std::vector<uint32_t> ids;
        for (const EngineCore::Object* object : objects) ids.push_back(object->GetID());
        return ids;
    }

    EngineCore::Ref<EngineCore::Scene> m_scene;
};

}  // namespace Corvane::Testing
