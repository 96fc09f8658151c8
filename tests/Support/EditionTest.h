#pragma once

#include "EngineCore/EditionTools/EditionTools.h"
#include "EngineCore/EditionTools/SceneEditionManager.h"
#include "tests/Support/RenderingTest.h"

namespace Corvane::Testing {

/// Another fixture, but in an editor.
template <typename Fixture>
class InEditor : public Fixture {
protected:
    InEditor() : Fixture(Install()) {}

    EngineCore::SceneEditionManager& GetEdition() const {
        return *EngineCore::SceneEditionManager::Get(this->m_scene);
    }

private:
    static EngineCore::Kernel::Mode Install() {
        EngineCore::EditionTools::Install();
        return EngineCore::Kernel::Mode::kEditor;
    }
};

using EditionTest = InEditor<SceneTest>;
/// The renderer draws the overlays, too.
using EditionRenderingTest = InEditor<RenderingTest>;

}  // namespace Corvane::Testing
