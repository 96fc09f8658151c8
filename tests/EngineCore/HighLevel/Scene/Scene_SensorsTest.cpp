#include <gmock/gmock.h>

#include <algorithm>
#include <set>

#include "EngineCore/HighLevel/Object/ObjectSensorAttributes.h"
#include "tests/Support/Geometry.h"
#include "tests/Support/House.h"
#include "tests/Support/SceneTest.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;

class SceneSensorsTest : public Testing::SceneTest {
protected:
    SceneSensorsTest() {
        m_model =
            CreateModel("Model", {}, {"onSensorCollisionBegin", "onSensorCollision", "onSensorCollisionEnd"});
    }

    Object* AddSensor(uint32_t id, uint8_t sensorID, const Vector3& place, bool hasAI = true) {
        const Ref<Object> object = Make(Object::kTypeSensor, id);
        object->GetTransform().SetTranslation(place, Space::kParent);
        AddSphere(object, sensorID);
        EXPECT_TRUE(m_scene->AddObject(object, false));
        if (hasAI) AddAI(object, m_model);
        return object;
    }
    static void AddSphere(Object* object, uint8_t sensorID, float radius = 1) {
        ObjectSensorAttributes* sensors = object->GetSensorAttributes();
        const uint32_t index = sensors->CreateSensor();
        sensors->SetSensorIDAt(index, sensorID);
        sensors->SetSensorLocalSphereAt(index, {{}, radius});
    }
    static void Move(Object* object, const Vector3& place) {
        object->GetTransform().SetTranslation(place, Space::kParent);
        object->Update(false);
    }

    /// The messages of one frame, such as "7 Begin 3 12 1": the receiver, the event and its arguments.
    std::vector<std::string> RunFrame() {
        std::vector<std::string> events;
        m_game->GetMessageManager()->SetFlushCallback([&](const uint8_t* bytes, uint32_t size) {
            CommandBuffer record;
            record.AddData(size, bytes);
            EXPECT_EQ(record.Read_uint16(), size - 2);
            EXPECT_EQ(record.Read_uint8(), MessageManager::kObjectEvent);
            EXPECT_EQ(record.Read_uint32(), m_scene->GetID());
            std::string event = std::to_string(record.Read_uint32());
            EXPECT_STREQ(record.Read_string(), "Model");
            EXPECT_EQ(record.Read_uint8(), 4);
            record.Read_uint8();
            const std::string name = record.Read_string();
            event += " " + name.substr(std::string("onSensorCollision").size());
            record.Read_uint8();
            event += " " + std::to_string(int(record.Read_float()));
            record.Read_uint8();
            record.Read_uint32();
            event += " " + std::to_string(record.Read_uint32());
            record.Read_uint8();
            event += " " + std::to_string(int(record.Read_float()));
            events.push_back(event);
            return true;
        });
        m_scene->RunOneFrame(0.1f);
        m_game->GetMessageManager()->FlushAIMessages();
        m_game->GetMessageManager()->SetFlushCallback(nullptr);
        return events;
    }

    Ref<AIModel> m_model;
};

}  // namespace

TEST_F(SceneSensorsTest, TellsBothSides) {
    Object* second = AddSensor(12, 1, {5, 0, 0});
    AddSensor(7, 3, {4, 0, 0});
    EXPECT_THAT(RunFrame(), ElementsAre("7 Begin 3 12 1", "7  3 12 1", "12 Begin 1 7 3", "12  1 7 3"));
    EXPECT_THAT(RunFrame(), ElementsAre("7  3 12 1", "12  1 7 3"));
    m_scene->SetPaused(true);
    Move(second, {50, 0, 0});
    EXPECT_THAT(RunFrame(), ElementsAre());
    m_scene->SetPaused(false);
    EXPECT_THAT(RunFrame(), ElementsAre("7 End 3 12 1", "12 End 1 7 3"));
    EXPECT_THAT(RunFrame(), ElementsAre());
}

TEST_F(SceneSensorsTest, TellsAContactOfASingleFrame) {
    Object* runner = AddSensor(7, 3, {-3.5f, 0, 0});
    AddSensor(12, 1, {}, false);
    EXPECT_THAT(RunFrame(), ElementsAre());
    // Scripts move objects before the sensors are asked, and nothing has been drawn since.
    runner->GetTransform().SetTranslation({}, Space::kParent);
    EXPECT_THAT(RunFrame(), ElementsAre("7 Begin 3 12 1", "7  3 12 1"));
    runner->GetTransform().SetTranslation({3.5f, 0, 0}, Space::kParent);
    EXPECT_THAT(RunFrame(), ElementsAre("7 End 3 12 1"));
}

TEST_F(SceneSensorsTest, TellsOnlyThoseWhoListen) {
    // Numbers of any size are told apart.
    Object* object = AddSensor(0x80000008, 255, {});
    AddSensor(0x7FFFFFFF, 255, {}, false);
    const Ref<AIModel> custom = CreateModel("Custom", {}, {});
    custom->AddHandler("onSensorCollision", "", true, "", "");
    AddAI(object, custom);
    EXPECT_THAT(RunFrame(),
                ElementsAre("2147483656 Begin 255 2147483647 255", "2147483656  255 2147483647 255"));
    object->GetAIController()->GetAIInstance("Model")->Enable(false);
    EXPECT_THAT(RunFrame(), ElementsAre());
    object->GetAIController()->GetAIInstance("Model")->Enable(true);

    // One that has left can't be named any more.
    m_scene->RemoveObject(m_scene->GetObjectWithID(0x7FFFFFFF), true);
    EXPECT_THAT(RunFrame(), ElementsAre("2147483656 End 255 0 255"));
}

TEST_F(SceneSensorsTest, SensorsOfOneNumberCountAsOne) {
    Object* object = AddSensor(7, 3, {});
    AddSphere(object, 3);
    AddSphere(object, 4);
    AddSensor(12, 1, {}, false);
    EXPECT_THAT(RunFrame(), ElementsAre("7 Begin 3 12 1", "7  3 12 1", "7 Begin 4 12 1", "7  4 12 1"));
    object->GetSensorAttributes()->SetSensorActiveAt(2, false);
    EXPECT_THAT(RunFrame(), ElementsAre("7  3 12 1", "7 End 4 12 1"));
    object->GetSensorAttributes()->SetSensorTypeAt(0, ObjectSensorType(1));
    object->GetSensorAttributes()->SetSensorTypeAt(1, ObjectSensorType(1));
    EXPECT_THAT(RunFrame(), ElementsAre("7 End 3 12 1"));
}

TEST_F(SceneSensorsTest, ShapesMeetWhereTheyAre) {
    constexpr auto kSphere = kSensorShapeSphere, kBox = kSensorShapeBox;
    // The first stands at the origin, a sphere of radius 1 or a box of 2 by 2 by 2. The second is like it,
    // but turned by 45 degrees around Y, so that its box reaches 1.41 along the X axis.
    const struct {
        ObjectSensorShapeType first, second;
        Vector3 place;
        bool doMeet;
    } rows[] = {
        {kSphere, kSphere, {1.99f, 0, 0}, true},
        {kSphere, kSphere, {2, 0, 0}, false},
        {kSphere, kBox, {2.4f, 0, 0}, true},
        {kSphere, kBox, {2.42f, 0, 0}, false},
        {kSphere, kBox, {1.4f, 0, 1.4f}, true},
        {kSphere, kBox, {1.42f, 0, 1.42f}, false},
        {kBox, kSphere, {1.99f, 0, 0}, true},
        {kBox, kSphere, {2.01f, 0, 0}, false},
        {kBox, kSphere, {1.7f, 0, 1.7f}, true},
        {kBox, kSphere, {1.72f, 0, 1.72f}, false},
        {kBox, kBox, {2.4f, 0, 0}, true},
        {kBox, kBox, {2.42f, 0, 0}, false},
        {kBox, ObjectSensorShapeType(3), {}, false},
    };
    Object *first = AddSensor(1, 0, {}), *second = AddSensor(2, 0, {});
    Quaternion turn;
    turn.SetAngles(0, Math::kPi / 4, 0);
    second->GetTransform().SetRotation(turn, Space::kParent);
    for (const auto& row : rows) {
        SCOPED_TRACE(testing::Message() << row.first << row.second << " " << row.place.x);
        for (Object* each : {first, second}) {
            each->GetSensorAttributes()->SetSensorShapeTypeAt(0, each == first ? row.first : row.second);
            const Box box = {{-1, -1, -1}, {1, 1, 1}};
            if (each->GetSensorAttributes()->GetSensors()[0].shape == kBox)
                each->GetSensorAttributes()->SetSensorLocalBoxAt(0, box);
            else
                each->GetSensorAttributes()->SetSensorLocalSphereAt(0, {{}, 1});
        }
        Move(second, row.place);
        const std::vector<std::string> events = RunFrame();
        EXPECT_EQ(std::count(events.begin(), events.end(), "1  0 2 0"), row.doMeet);
    }
}

TEST_F(SceneSensorsTest, SectorsKeepThemApart) {
    Testing::Boxes(*m_scene).AddWall({}, {40, 4, 4});
    m_scene->GetSectorManager()->Sectorize();
    Object *object = AddSensor(11, 0, {}), *other = AddSensor(12, 0, {}, false);
    // These are the two halves of the first one.
    object->SetSector(1);
    other->SetSector(2);
    EXPECT_THAT(RunFrame(), ElementsAre());
    other->SetSector(0);
    EXPECT_THAT(RunFrame(), ElementsAre("11 Begin 0 12 0", "11  0 12 0"));
}

/// However the objects are scattered, all pairs are found, in the same order.
TEST_F(SceneSensorsTest, FindsEveryPair) {
    Testing::RandomGeometry random;
    std::vector<Object*> objects;
    for (uint32_t i = 0; i < 200; ++i) objects.push_back(AddSensor(i + 1, 0, {}, i % 3 == 0));
    for (const Vector3& extent :
         {Vector3(50, 1, 1), Vector3(1, 50, 1), Vector3(4, 4, 50), Vector3(10, 10, 10)}) {
        for (Object* object : objects) Move(object, random.Vector(-1, 1) * extent);
        std::vector<std::string> expected;
        for (const Object* a : objects) {
            for (const Object* b : objects) {
                const bool doMeet = a->GetID() < b->GetID() &&
                                    a->GetBoundingSphere().center.DistTo(b->GetBoundingSphere().center) < 2;
                const std::string ids[] = {std::to_string(a->GetID()), std::to_string(b->GetID())};
                if (doMeet && a->GetAIController()) expected.push_back(ids[0] + "  0 " + ids[1] + " 0");
                if (doMeet && b->GetAIController()) expected.push_back(ids[1] + "  0 " + ids[0] + " 0");
            }
        }
        std::vector<std::string> events = RunFrame();
        std::erase_if(events, [](const std::string& event) { return event.find("  ") == event.npos; });
        EXPECT_GT(events.size(), 30u);
        EXPECT_EQ(events, expected);
    }
}

}  // namespace Corvane::EngineCore
