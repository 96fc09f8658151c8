#include "EngineCore/HighLevel/Object/ObjectProjectorAttributes.h"
#include "tests/Support/FakeMovie.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ScriptTest.h"

namespace Corvane::EngineCore {

namespace {

class AIScriptAPI_ProjectorTest : public Testing::ScriptTest {
protected:
    AIScriptAPI_ProjectorTest() : ScriptTest(AIScriptAPI_Projector) {
        m_object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        m_object->CreateAttributes(Object::kTypeProjector);
        Name("object", m_object.Get());
    }

    Ref<Object> m_object;
    Testing::LogCapture m_log;
};
SCRIPT_TESTS(AIScriptAPI_ProjectorTest);

TEST_P(AIScriptAPI_ProjectorTest, LensAndColorHaveLimits) {
    Expect({
        {"projector.setColor ( object, 1, 0.2, 0 )", ""},
        {"projector.setOpacity ( object, 0.5 )", ""},
        {"projector.getColor ( object )", "1, 0.2, 0"},
        {"projector.getOpacity ( object )", "0.498039"},
        {"projector.setColor ( object, 0, 0, 2 )", ""},
        {"projector.getColor ( object )", "0, 0, 1"},
        {"projector.getOpacity ( object )", "0.498039"},
        {"projector.setFieldOfView ( object, 0 )", ""},
        {"projector.getFieldOfView ( object )", "0.0572958"},
        {"projector.setFieldOfView ( object, 400 )", ""},
        {"projector.getFieldOfView ( object )", "360"},
        {"projector.setMinClipDistance ( object, -5 )", ""},
        {"projector.setMaxClipDistance ( object, -5 )", ""},
        {"projector.getMinClipDistance ( object ), projector.getMaxClipDistance ( object )", "0.001, -5"},
        {"projector.setFieldOfView ( object, 0 / 0 )", ""},
        {"projector.getFieldOfView ( object )", "0.0572958"},
    });
    m_object->DestroyAttributes(Object::kTypeProjector);
    Expect({
        {"projector.setOpacity ( object, 0.5 )", ""},
        {"projector.getOpacity ( object ), projector.getFieldOfView ( object )", "0, 0"},
        {"projector.getColor ( object )", "0, 0, 0"},
    });
}

TEST_P(AIScriptAPI_ProjectorTest, ShowsWhatScriptsName) {
    Resource::GetFactory()->SetCreator(Resource::kMovie,
                                       []() -> Resource* { return new Testing::FakeMovie; });
    const auto movie = Resource::GetFactory()->Get<Testing::FakeMovie>(Resource::kMovie, "Film");
    const auto texture =
        Ref<Resource>::Adopt(Resource::GetFactory()->CreatePersistantResource(Resource::kTexture, "Picture"));
    const GFXTextureMap& map = m_object->GetProjectorAttributes()->map;

    Expect({
        {"projector.setMap ( object, 'Picture', projector.kMapTypeTexture )", ""},
        {"projector.playMapMovie ( object )", ""},
    });
    EXPECT_EQ(map, texture.Get());
    // Neither a type that there isn't nor a missing resource changes anything.
    Expect({{"projector.setMap ( object, 'Film', 9 )", ""}, {"projector.setMap ( object, 'None', 1 )", ""}});
    EXPECT_EQ(map, texture.Get());

    // The low byte counts.
    Expect({
        {"projector.setMap ( object, 'Film', 256 + projector.kMapTypeMovie )", ""},
        {"projector.playMapMovie ( object )", ""},
        {"projector.pauseMapMovie ( object )", ""},
        {"projector.stopMapMovie ( object )", ""},
    });
    EXPECT_EQ(movie->notes, "play pause stop ");
    Expect({{"projector.setMap ( object, '', 9 )", ""}, {"projector.playMapMovie ( object )", ""}});
    EXPECT_EQ(map, nullptr);
    EXPECT_EQ(movie->notes, "play pause stop ");
}

}  // namespace

}  // namespace Corvane::EngineCore
