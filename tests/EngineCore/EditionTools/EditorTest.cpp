#include <filesystem>
#include <functional>
#include <map>
#include <optional>

#include "EngineCore/EditionTools/EditionTools.h"
#include "EngineCore/EditionTools/SceneEditionManager.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/Mouse.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane {

using namespace EngineCore;

namespace {

using Edition = SceneEditionManager;

/// A small editor, as programs build it around the engine. It has the folder of the sample game open, and the
/// test is its user.
class EditorTest : public Testing::GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        if (IsSkipped() || HasFatalFailure()) return;
        std::filesystem::copy(CORVANE_SAMPLE_FOLDER, m_folder.GetPath(),
                              std::filesystem::copy_options::recursive);
        Open(Kernel::Mode::kEditor);
    }
    void TearDown() override {
        Close();
        GLTest::TearDown();
    }

    void Open(Kernel::Mode mode) {
        EditionTools::Install();
        Kernel* kernel = Kernel::GetInstance();
        ASSERT_TRUE(kernel->Init(mode));
        kernel->SetWorkPath(m_folder.GetPath().c_str());
        GFXDevice* device = GFXDevice::GetInstance();
        ASSERT_TRUE(device->Init({0, 0, kWidth, kHeight, false, GetWindow()}));
        // Names and numbers are written with it.
        device->SetDefaultFont(Resource::GetFactory()->Get<GFXFont>(Resource::kFont, "Comfortaa-Regular"));

        m_game = Ref<Game>::Adopt(kernel->GetGameFactory()->GetGame("HarbourLight"));
        ASSERT_TRUE(m_game);
        m_scene = Ref<Scene>::Adopt(
            kernel->GetSceneFactory()->GetScene(m_game->GetContent().referencedScenes[0].name));
        ASSERT_TRUE(m_scene && m_scene->Load());
        kernel->SetSceneToRenderOnMainRenderTarget(m_scene);
        kernel->WaitForPendingResources();
        m_edition = Edition::Get(m_scene);
        m_mouse.emplace(*m_scene);
    }
    void Close() {
        m_undo.clear();
        m_mouse.reset();
        m_scene = nullptr;
        m_game = nullptr;
        Kernel::GetInstance()->Shutdown();
    }
    bool Save() { return m_scene->Save() && m_game->Save(); }

    static Testing::Picture Draw() {
        // The sea mirrors the frame before.
        for (int i = 0; i < 2; ++i) Kernel::GetInstance()->Render(false);
        return ReadPixels();
    }
    static Testing::Picture Draw(const char* name) {
        const Testing::Picture picture = Draw();
        GLTest::Save(picture, std::string(".") + name);
        return picture;
    }
    /// So are the ends of handles that the mouse holds.
    static bool IsYellow(const Testing::Picture& picture, const Vector2& place) {
        const uint32_t color = picture.At(int((place.x + 1) / 2 * kWidth), int((place.y + 1) / 2 * kHeight));
        const int red = int(color >> 24), green = int(color >> 16 & 0xFF), blue = int(color >> 8 & 0xFF);
        return red > 2 * blue + 40 && std::abs(red - green) < 20;
    }
    /// Whether two pictures differ, but only where the box is seen.
    ::testing::AssertionResult DifferOnlyIn(const Box& box, const Testing::Picture& a,
                                            const Testing::Picture& b) const {
        Vector2 min = {1, 1}, max = {-1, -1};
        for (int i = 0; i < 8; ++i) {
            const Vector2 corner = m_mouse->GetPlace(box.GetCorner(i));
            min = {std::min(min.x, corner.x), std::min(min.y, corner.y)};
            max = {std::max(max.x, corner.x), std::max(max.y, corner.y)};
        }
        int inside = 0, outside = 0;
        for (int y = 0; y < kHeight; ++y) {
            for (int x = 0; x < kWidth; ++x) {
                if (a.At(x, y) == b.At(x, y)) continue;
                constexpr float kMargin = 0.02f;
                const Vector2 place = {(float(x) + 0.5f) / kWidth * 2 - 1,
                                       (float(y) + 0.5f) / kHeight * 2 - 1};
                const bool isInside = place.x > min.x - kMargin && place.x < max.x + kMargin &&
                                      place.y > min.y - kMargin && place.y < max.y + kMargin;
                ++(isInside ? inside : outside);
            }
        }
        if (inside > 0 && outside == 0) return ::testing::AssertionSuccess();
        return ::testing::AssertionFailure()
               << inside << " pixels changed inside and " << outside << " outside";
    }

    /// Selects what is there, and nothing else.
    Object* Click(const Vector3& point) {
        m_edition->SetMouseRay(m_mouse->GetRayTo(point));
        m_edition->ComputePickedObject();
        m_edition->ClearObjectSelection(false);
        m_edition->ToggleObjectSelection(m_edition->picked.object);
        return m_edition->GetLastSelectedObject(Object::kTypeAny, true);
    }

    /// Takes a handle of the tool, and moves it by a part of the screen.
    void Drag(Edition::ToolMode tool, Edition::Axis axis, const Vector2& way) {
        m_edition->SetToolMode(tool);
        m_edition->ComputeToolScale();
        Vector3 handle = m_edition->GetLastSelectedObject(Object::kTypeAny, false)
                             ->GetTransform()
                             .ComputeGlobalTranslation();
        if (axis != Edition::kAllAxes) handle[axis - Edition::kAxisX] += 0.8f * m_edition->GetToolScale();
        const Vector2 start = m_mouse->GetPlace(handle);
        m_edition->SetMouseRay(m_mouse->GetRay(start));
        m_edition->ComputeToolAxisOnMouseRay();
        ASSERT_EQ(m_edition->GetToolSelectedAxis(), axis);
        EXPECT_TRUE(axis == Edition::kAllAxes || IsYellow(Draw(), start));

        m_dragStart = m_edition->GetMouseRay();
        ForEachSelected([&](Object* object) {
            const Transform& transform = object->GetTransform();
            m_firstScales[object] = transform.GetScale();
            m_undo.push_back([=, place = transform.GetTranslation(Space::kParent),
                              rotation = transform.GetRotation(Space::kParent),
                              scale = transform.GetScale()] {
                object->GetTransform().SetTranslation(place, Space::kParent);
                object->GetTransform().SetRotation(rotation, Space::kParent);
                object->GetTransform().SetScale(scale);
            });
        });
        m_edition->StartToolUsage();
        constexpr int kFrameCount = 10;
        for (int i = 1; i <= kFrameCount; ++i) {
            m_edition->SetMouseRay(m_mouse->GetRay(start + way * (float(i) / kFrameCount)));
            UseTool(tool, m_edition->GetPreviousMouseRay(), m_edition->GetMouseRay());
        }
        m_edition->StopToolUsage();
        EXPECT_TRUE(tool != Edition::kTranslation || IsYellow(Draw(), start + way));
    }
    void UseTool(Edition::ToolMode tool, const Ray3& from, const Ray3& to) {
        const Vector3 right = m_mouse->GetCamera()->GetTransform().GetXAxis(Space::kGlobal);
        const Vector3 step = m_edition->ComputeTranslationVector(from, to);
        const Quaternion turn = m_edition->ComputeRotationQuaternion(from, to, {});
        const Vector3 growth = m_edition->ComputeScaleVector(m_dragStart, to, right);
        ForEachSelected([&](Object* object) {
            Transform& transform = object->GetTransform();
            if (tool == Edition::kTranslation) transform.Translate(step, Space::kGlobal);
            if (tool == Edition::kRotation) transform.Rotate(turn, Space::kLocal);
            if (tool == Edition::kScale) transform.SetScale(m_firstScales[object] * growth);
        });
    }

    void Paste(const Vector3& step) {
        m_edition->ClearObjectSelection(false);
        for (const Object* source : m_edition->GetCopyBuffer()) {
            Object* copy = m_scene->CreateObject(source);
            copy->SetName(m_scene->GenerateValidObjectName(source->GetName()));
            copy->GetTransform().Translate(step, Space::kGlobal);
            m_edition->SelectObject(copy, true);
            m_undo.push_back([=, this] { m_scene->RemoveObject(copy, true); });
        }
    }
    void Delete() {
        Array<Object*> objects;
        ForEachSelected([&](Object* object) { objects.Add(object); });
        for (Object* object : objects) {
            m_edition->SetObjectAsToBeDeleted(object);
            m_undo.push_back([this] { m_edition->RestoreLastToBeDeletedObject(); });
        }
    }
    void UndoAll() {
        for (; !m_undo.empty(); m_undo.pop_back()) m_undo.back()();
    }

    /// Members of groups move with them.
    template <typename Call>
    void ForEachSelected(Call call) const {
        for (Object* object = m_edition->GetFirstSelectedObject(Object::kTypeAny, true); object;
             object = m_edition->GetNextSelectedObject(object, Object::kTypeAny, true)) {
            call(object);
        }
    }
    Object* Find(const char* tag) const {
        const Ref<Object>* object = m_scene->GetObjectTags().Get(tag);
        return object ? object->Get() : nullptr;
    }

    /// What the user has made: a line for each object.
    std::map<uint32_t, std::string> Describe() const {
        std::map<uint32_t, std::string> lines;
        for (const Object* object : m_scene->GetObjectList(Object::kTypeAny)) {
            const Matrix44& matrix = object->GetTransform().GetGlobalMatrix();
            const uint32_t parent = object->GetParent() ? object->GetParent()->GetID() : 0;
            String line;
            line.Format("%s '%s' in %u:", object->GetName().GetText(),
                        m_scene->GetTagOfObject(object).GetText(), parent);
            for (const float number : matrix.m) line += String().Format(" %.3f", number + 0.0f);
            if (m_edition) line += String().Format(" layer %u", m_edition->GetObjectLayer(object));
            lines[object->GetID()] = line.GetText();
        }
        return lines;
    }

    const Testing::TemporaryFolder m_folder;
    Ref<Game> m_game;
    Ref<Scene> m_scene;
    Edition* m_edition = nullptr;
    std::optional<Testing::Mouse> m_mouse;
    std::vector<std::function<void()>> m_undo;
    Ray3 m_dragStart;
    std::map<Object*, Vector3> m_firstScales;
};

TEST_F(EditorTest, EditsAndUndoes) {
    // These are painted over.
    m_edition->RemoveDisplayFilter(Edition::kDisplayFilterColliders);
    const auto before = Describe();
    const Testing::Picture first = Draw("01-opened");

    Object* gull = Find("Gull0");
    ASSERT_EQ(Click(gull->GetBoundingBox().GetCenter()), gull);
    EXPECT_TRUE(DifferOnlyIn(gull->GetBoundingBox(), first, Draw("02-selected")));
    Drag(Edition::kTranslation, Edition::kAxisY, {0, 0.3f});
    Draw("03-moved");
    Drag(Edition::kRotation, Edition::kAxisY, {0.3f, 0});
    Draw("04-turned");
    Drag(Edition::kScale, Edition::kAllAxes, {0.3f, 0});
    Draw("05-scaled");
    m_edition->BackupObjectSelection();
    Paste({4, 0, 0});
    Draw("06-copied");

    m_edition->SetToolMode(Edition::kNoTool);
    m_edition->ClearObjectSelection(false);
    m_edition->selectionMode = Edition::kSelectInRectangle;
    m_edition->rectangle = {{-1, 0.2f}, {0.9f, 0.6f}};
    m_edition->SelectObjectInRectangle(true);
    m_edition->AddDisplayFilter(Edition::kDisplayFilterTags | Edition::kDisplayFilterBoundingVolumes);
    Draw("07-rectangle");
    m_edition->selectionMode = Edition::kSelectOne;
    Delete();
    EXPECT_EQ(Find("Boat1"), nullptr);
    Draw("08-deleted");
    m_edition->RemoveDisplayFilter(Edition::kDisplayFilterTags | Edition::kDisplayFilterBoundingVolumes);

    Click({0, 0, 0});
    m_edition->measure = {Edition::kMeasureDistance, {-4, 2, 0}, {4, 2, 0}};
    Draw("09-measured");
    m_edition->measure.mode = Edition::kNoMeasure;

    UndoAll();
    EXPECT_EQ(Describe(), before);
    m_edition->ClearObjectSelection(true);
    EXPECT_TRUE(IsSame(Draw("10-undone"), first));
}

TEST_F(EditorTest, ShowsEverythingWhereItIs) {
    // On the empty sea are some smoke, a gull, which is selected, and things that nobody sees in a game.
    for (Object* object : m_scene->GetObjectList(Object::kTypeAny))
        object->SetStatus(Object::kStatusVisible, false);
    const auto show = [](Object* object) {
        object->SetStatus(Object::kStatusVisible, true);
        return object;
    };
    const auto add = [&](uint32_t types, const Vector3& place) {
        Object* object = show(m_scene->CreateObject(Object::Type(types)));
        object->GetTransform().SetTranslation(place, Space::kGlobal);
        return object;
    };
    Object* gull = show(Find("Gull1"));
    m_edition->SelectObject(gull, true);
    Object* light = add(Object::kTypeLight, {-4, 2, 0});
    light->GetLightAttributes()->type = ObjectLightAttributes::kPoint;
    Object* sensor = add(Object::kTypeSensor, {4, 2, 0});
    sensor->GetSensorAttributes()->CreateSensor();
    const struct {
        Edition::DisplayFilter filter;
        const Object* object;
        float reach;
    } kCases[] = {
        {Edition::kDisplayFilterHelpers, add(0, {-8, 2, 0}), 0.5f},
        {Edition::kDisplayFilterCameras, add(Object::kTypeCamera, {-6, 2, 0}), 0.5f},
        {Edition::kDisplayFilterLights, light, 1},
        {Edition::kDisplayFilterGroups, add(Object::kTypeGroup, {0, 2, 0}), 0.5f},
        {Edition::kDisplayFilterSensors, sensor, 1},
        {Edition::kDisplayFilterReflectors, add(Object::kTypeReflector, {8, 2, 0}), 1},
        {Edition::kDisplayFilterSfx, show(Find("Smoke")), 1},
        {Edition::kDisplayFilterSkeletons, gull, 1},
        {Edition::kDisplayFilterSkeletonJoints, gull, 3},
        {Edition::kDisplayFilterBoundingVolumes, gull, 2},
        {Edition::kDisplayFilterTags, gull, 2},
        {Edition::kDisplayFilterGrid, Find("Island"), 20},
    };
    m_edition->SetDisplayFilter(Edition::kDisplayFilterShapes);
    const Testing::Picture plain = Draw("00-plain");
    int number = 0;
    for (const auto& [filter, object, reach] : kCases) {
        m_edition->SetDisplayFilter(Edition::kDisplayFilterShapes | filter);
        const Box where = Box::Around(object->GetTransform().ComputeGlobalTranslation(), reach);
        const Testing::Picture picture = Draw(String().Format("%02d-%06X", ++number, filter).GetText());
        EXPECT_TRUE(DifferOnlyIn(where, plain, picture)) << number;
    }
}

TEST_F(EditorTest, KeepsWhatWasSaved) {
    Click(Find("Gull0")->GetBoundingBox().GetCenter());
    Drag(Edition::kTranslation, Edition::kAxisY, {0, 0.3f});
    m_edition->BackupObjectSelection();
    Paste({4, 0, 0});
    uint16_t layer;
    m_edition->AddLayer(layer);
    m_edition->SetLayerName(layer, "Fleet");
    m_edition->SetLayerFreeze(layer, true);
    for (const char* boat : {"Boat2", "Boat3"}) m_edition->SetObjectLayer(Find(boat), layer);
    m_edition->ClearObjectSelection(false);
    m_edition->SelectObject(Find("Boat1"), true);
    Delete();
    m_edition->grid.cellSize = 4;
    const auto saved = Describe();
    ASSERT_TRUE(Save());
    Close();

    Open(Kernel::Mode::kEditor);
    EXPECT_EQ(Describe(), saved);
    EXPECT_EQ(Find("Boat1"), nullptr);
    EXPECT_EQ(m_edition->GetLayer(layer)->name, "Fleet");
    EXPECT_TRUE(m_edition->IsObjectFrozen(Find("Boat2")));
    EXPECT_EQ(m_edition->grid.cellSize, 4);
    Draw("1-editor");
    const size_t count = saved.size();
    const Vector3 place = Find("Gull0")->GetTransform().ComputeGlobalTranslation();
    Close();

    // Who plays the game sees what was made, but none of the tools.
    Open(Kernel::Mode::kRuntime);
    EXPECT_EQ(m_edition, nullptr);
    EXPECT_EQ(m_scene->GetObjectList(Object::kTypeAny).GetCount(), count);
    EXPECT_EQ(Find("Gull0")->GetTransform().ComputeGlobalTranslation(), place);
    Draw("2-player");
}

TEST_F(EditorTest, KeepsTheLinksToWhatIsMissing) {
    ASSERT_TRUE(m_scene->Save());
    const std::string saved = m_folder.Read("Scenes/Harbour.scn");
    Close();
    const auto rename = [this](const std::string& from, const std::string& to) {
        for (const char* folder : {"Models", "Resources"})
            std::filesystem::rename(m_folder / folder + from, m_folder / folder + to);
    };
    rename("", "Away");
    Open(Kernel::Mode::kEditor);
    Draw();
    ASSERT_TRUE(m_scene->Save());
    Close();
    rename("Away", "");
    Open(Kernel::Mode::kEditor);
    ASSERT_TRUE(m_scene->Save());
    EXPECT_TRUE(m_folder.Read("Scenes/Harbour.scn") == saved);
}

}  // namespace
}  // namespace Corvane
