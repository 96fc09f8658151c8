#include "EngineCore/EditionTools/EditionTools.h"

#include "EngineCore/EditionTools/RendererEditionManager.h"

namespace Corvane::EngineCore {

void EditionTools::Install() {
    Scene::SetPartCreator(ScenePart::kEdition, SceneEditionManager::Create);
    Renderer::SetOverlayCreator(RendererEditionManager::Create);
}

}  // namespace Corvane::EngineCore
