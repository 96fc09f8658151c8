#include "EngineCore/HighLevel/Game/MessageManager.h"

#include <sstream>
#include <vector>

#include "EngineCore/HighLevel/Scene/Scene.h"
#include "tests/Support/AITest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::EngineCore {

namespace {

class MessageManagerTest : public Testing::AITest {
protected:
    MessageManagerTest() : m_bus(*m_game->GetMessageManager()), m_user(m_game->CreatePlayer(0, true)) {
        m_game->SetOption(kOptionMaxEventBouncesPerFrame, 3, true);
        m_model = CreateModel("M", {"Idle", "Walk"}, {"a", "b", "c"});
        m_model->AddHandler("tell", "...", false, "",
                            "for i = 1, arg.n do trace ( tostring ( arg[i] ) ) end");
        m_model->AddHandler("again", "", false, "", "trace ( 'again' ) this.sendEvent ( 'again' )");
        m_model->AddHandler("first", "", false, "", "trace ( 'first' ) this.sendEvent ( 'c' )");
        m_model->AddHandler("call", "", false, "", "act ( )");
        m_model->AddVariable("count", AIVariable::kNumber);
        m_instance = m_user->GetAIController()->AddAIInstance(m_model);
        m_instance->CallHandler("a");
        TakeTrace();
    }

    /// An object whose AI model is the same.
    Ref<Object> CreateObject() {
        const Ref<Object> object = m_game->CreateRuntimeObject(nullptr, Game::kNextRuntimeObjectID);
        object->CreateAIController();
        object->GetAIController()->AddAIInstance(m_model);
        object->GetAIController()->GetAIInstance("M")->CallHandler("a");
        TakeTrace();
        return object;
    }

    template <typename... Arguments>
    bool Send(const char* name, Arguments... arguments) {
        m_bus.PushMessageArgument(name);
        (m_bus.PushMessageArgument(arguments), ...);
        return m_bus.SendAIMessage(m_user, "M", MessageManager::kUserEvent);
    }
    void Post(const char* name, float delay) {
        m_bus.PushMessageArgument(name);
        m_bus.PostAIMessage(m_user, "M", MessageManager::kUserEvent, delay);
    }
    std::string Flush() {
        m_bus.FlushAIMessages();
        return TakeTrace();
    }

    MessageManager& m_bus;
    GamePlayer* m_user;
    Ref<AIModel> m_model;
    AIInstance* m_instance;
};

}  // namespace

TEST_F(MessageManagerTest, DeliversEveryKindToUsersAndObjects) {
    const Ref<Object> object = CreateObject();
    const struct {
        const void* target;
        AIInstance* instance;
        int kindBit;
    } targets[] = {{m_user, m_instance, MessageManager::kUserBit},
                   {object.Get(), object->GetAIController()->GetAIInstance("M"), 0}};
    for (const auto& t : targets) {
        const auto send = [&](int kind) {
            return m_bus.SendAIMessage(t.target, "M", MessageManager::AIMessageType(kind | t.kindBit));
        };
        m_bus.PushMessageArgument("tell");
        m_bus.PushMessageArgument("text");
        m_bus.PushMessageArgument(2.5f);
        m_bus.PushMessageArgument(true);
        m_bus.PushMessageArgument(static_cast<const Object*>(nullptr));
        m_bus.PushMessageArgument(object.Get());
        EXPECT_TRUE(send(MessageManager::kObjectEvent));
        EXPECT_EQ(TakeTrace(), "");
        EXPECT_EQ(Flush().find("text 2.5 true nil userdata: "), 0u);

        m_bus.PushMessageArgument("Walk");
        EXPECT_TRUE(send(MessageManager::kObjectStateChange));
        EXPECT_EQ(Flush(), "Idle_onLeave Walk_onEnter");

        m_bus.PushMessageArgument("count");
        m_bus.PushMessageArgument(7.0f);
        EXPECT_TRUE(send(MessageManager::kObjectVariableSet));
        // The variable stays a number.
        m_bus.PushMessageArgument("count");
        m_bus.PushMessageArgument("text");
        EXPECT_TRUE(send(MessageManager::kObjectVariableSet));
        Flush();
        EXPECT_EQ(t.instance->GetVariable("count")->GetNumberValue(), 7);
    }
}

TEST_F(MessageManagerTest, OnlyThoseWhoListenHear) {
    const Ref<Object> object = CreateObject();
    const auto sendToObject = [&] {
        m_bus.PushMessageArgument("a");
        m_bus.SendAIMessage(object, "M", MessageManager::kObjectEvent);
        return Flush();
    };
    object->SetRuntime(Object::kRuntimeActive, false);
    EXPECT_EQ(sendToObject(), "");
    object->SetStatus(Object::kStatusHearsMessagesInactive, true);
    EXPECT_EQ(sendToObject(), "a");

    Send("a");
    m_instance->Enable(false);
    EXPECT_EQ(Flush(), "");
    m_bus.PushMessageArgument("a");
    m_bus.SendAIMessage(m_user, "Other", MessageManager::kUserEvent);
    m_bus.PushMessageArgument("a");
    EXPECT_FALSE(m_bus.SendAIMessage(nullptr, "M", MessageManager::kUserEvent));
    EXPECT_EQ(Flush(), "");
}

TEST_F(MessageManagerTest, DelayedMessagesWaitForTheirTime) {
    Post("c", 2);
    Post("a", 1);
    Post("b", 1);
    Post("first", std::numeric_limits<float>::quiet_NaN());
    EXPECT_EQ(Flush(), "");
    m_bus.UpdateDelayedMessages(0.5f);
    EXPECT_EQ(Flush(), "first c");
    m_bus.UpdateDelayedMessages(0.5f);
    EXPECT_EQ(Flush(), "a b");
    m_bus.UpdateDelayedMessages(5);
    EXPECT_EQ(Flush(), "c");
}

TEST_F(MessageManagerTest, FollowsAUserWhoJoinsASession) {
    Post("a", 1);
    Send("b");
    m_game->SetDefaultPlayerID(6);
    // Whoever holds the session has this identifier now.
    m_game->CreatePlayer(0, false)->GetAIController()->AddAIInstance(m_model);
    EXPECT_EQ(Flush(), "b");
    m_bus.UpdateDelayedMessages(1);
    EXPECT_EQ(Flush(), "a");
    EXPECT_EQ(m_game->GetCurrentPlayer(), m_user);
}

TEST_F(MessageManagerTest, BouncesAreLimited) {
    Send("again");
    EXPECT_EQ(Flush(), "again again again again");
    EXPECT_EQ(Flush(), "again again again again");
    m_game->SetOption(kOptionMaxEventBouncesPerFrame, 0, true);
    EXPECT_EQ(Flush(), "again");
    // A handler that flushes its own message calls itself, but not for ever.
    m_bus.RemoveAllMessages();
    m_game->SetOption(kOptionMaxEventBouncesPerFrame, 0xFFFFFFFF, true);
    uint32_t calls = 0;
    m_act = [&] {
        ++calls;
        Send("call");
        m_bus.FlushAIMessages();
    };
    Send("call");
    Flush();
    EXPECT_EQ(calls, MessageManager::kMostBounces + 1);
}

TEST_F(MessageManagerTest, BouncesMayGoFirst) {
    for (const bool bouncesFirst : {false, true}) {
        m_game->SetOption(kOptionPrioritizeEventBounces, bouncesFirst, true);
        Send("first");
        Send("a");
        EXPECT_EQ(Flush(), bouncesFirst ? "first c a" : "first a c");
    }
}

TEST_F(MessageManagerTest, TakesAMessageOf255Arguments) {
    Testing::LogCapture log;
    m_bus.PushMessageArgument("tell");
    for (int i = 1; i < 255; ++i) m_bus.PushMessageArgument("x");
    EXPECT_TRUE(log.Take().empty());
    m_bus.PushMessageArgument("too much");
    EXPECT_EQ(log.Take().at(0).second, "Too many message arguments (max 255)");
    EXPECT_TRUE(m_bus.SendAIMessage(m_user, "M", MessageManager::kUserEvent));
    EXPECT_EQ(Flush().size(), 254 * 2 - 1u);

    // A record tells its size in 16 bits.
    EXPECT_FALSE(Send("tell", std::string(66000, 'x').c_str()));
    EXPECT_EQ(Flush(), "");
}

TEST_F(MessageManagerTest, TheFlushCallbackMayConsumeMessages) {
    std::vector<std::string> records;
    m_bus.SetFlushCallback([&](const uint8_t* record, uint32_t size) {
        records.emplace_back(reinterpret_cast<const char*>(record), size);
        return records.size() == 1;
    });
    Send("a", 1.0f);
    Send("b");
    EXPECT_EQ(Flush(), "b");
    using namespace std::string_literals;
    EXPECT_EQ(records.at(0),
              "\x18\0"
              "\x11\0\0\0\0"
              "\2\0\0\0M\0"
              "\2"
              "\x09\2\0\0\0a\0"
              "\x08\0\0\x80\x3f"s);

    // What a player gets is what the other one sent.
    m_bus.SetFlushCallback(nullptr);
    CommandBuffer run;
    for (const std::string& record : records) run.AddData(uint32_t(record.size()), record.data());
    EXPECT_TRUE(m_bus.SendAIMessageBuffer(&run));
    EXPECT_EQ(Flush(), "a b");

    // Some may leave before it is time.
    EXPECT_TRUE(m_bus.SendAIMessageBuffer(&run));
    m_bus.PassOn([](const uint8_t* record, uint32_t) { return record[19] == 'a'; });
    EXPECT_EQ(Flush(), "b");
}

TEST_F(MessageManagerTest, SurvivesDamagedRecords) {
    const Ref<Object> object = CreateObject();
    std::string good;
    m_bus.SetFlushCallback([&](const uint8_t* record, uint32_t size) {
        good.append(reinterpret_cast<const char*>(record), size);
        return true;
    });
    Send("tell", "text", 1.0f, false, object.Get());
    m_bus.PushMessageArgument("a");
    m_bus.SendAIMessage(object, "M", MessageManager::kObjectEvent);
    Flush();
    m_bus.SetFlushCallback(nullptr);

    const auto deliver = [&](const std::string& bytes) {
        CommandBuffer run;
        run.AddData(uint32_t(bytes.size()), bytes.data());
        const bool isWhole = m_bus.SendAIMessageBuffer(&run);
        Flush();
        return isWhole;
    };
    for (size_t i = 0; i < good.size(); ++i) {
        deliver(good.substr(0, i));
        deliver(good.substr(i));
        for (const int value : {0, 1, 0x7f, 0xff}) {
            std::string bad = good;
            bad[i] = char(value);
            deliver(bad);
        }
    }
    EXPECT_FALSE(deliver(good.substr(0, good.size() - 1)));
    EXPECT_TRUE(deliver(good));
}

TEST_F(MessageManagerTest, ADamagedRecordHarmsNoOther) {
    std::string first, last;
    std::string* record = &first;
    m_bus.SetFlushCallback([&](const uint8_t* data, uint32_t size) {
        record->assign(reinterpret_cast<const char*>(data), size);
        record = &last;
        return true;
    });
    Send("a", "text");
    Send("b");
    Flush();
    m_bus.SetFlushCallback(nullptr);

    const struct {
        const char* what;
        size_t position;
        std::string bytes;
    } lies[] = {
        {"size of the model's name", 7, "\xff\xff\xff\xff"},
        {"a name that reaches into the next record", 7, "\x20"},
        {"count of arguments", 13, "\xff"},
        {"kind of an argument", 14, "\x77"},
        {"size of a text", 15, "\xfe\xff\xff\xff"},
        {"a text without its end", 20, "x"},
    };
    for (const auto& lie : lies) {
        std::string run = first;
        run.replace(lie.position, lie.bytes.size(), lie.bytes);
        run += last;
        CommandBuffer records;
        records.AddData(uint32_t(run.size()), run.data());
        EXPECT_TRUE(m_bus.SendAIMessageBuffer(&records));
        EXPECT_EQ(Flush(), "b") << lie.what;
    }
}

TEST_F(MessageManagerTest, ThousandsOfMessagesKeepTheirOrder) {
    constexpr int kCount = 300;
    std::vector<Ref<Object>> objects;
    for (int i = 0; i < kCount; ++i) objects.push_back(CreateObject());
    // Each object gets ten messages, the later half of them after a second, and names itself in each.
    for (int message = 0; message < 10; ++message) {
        for (int i = 0; i < kCount; ++i) {
            m_bus.PushMessageArgument("tell");
            m_bus.PushMessageArgument(float(message * kCount + i));
            m_bus.PushMessageArgument(objects[(i + 1) % kCount]);
            if (message < 5)
                m_bus.SendAIMessage(objects[i], "M", MessageManager::kObjectEvent);
            else
                m_bus.PostAIMessage(objects[i], "M", MessageManager::kObjectEvent, 1);
        }
    }
    // Every third one is gone before it hears anything.
    for (int i = 0; i < kCount; i += 3) m_game->DestroyRuntimeObject(objects[i]->GetID(), i % 2, true);

    for (const int first : {0, 5 * kCount}) {
        std::istringstream heard(Flush());
        for (int i = first; i < first + 5 * kCount; ++i) {
            if (i % 3 == 0) continue;
            std::string number, other;
            heard >> number >> other;
            ASSERT_EQ(number, std::to_string(i));
            ASSERT_EQ(other, (i + 1) % 3 ? "userdata:" : "nil");
            if (other != "nil") heard >> other;
        }
        EXPECT_TRUE((heard >> std::ws).eof());
        m_bus.UpdateDelayedMessages(1);
    }
}

TEST_F(MessageManagerTest, ForgetsObjectsThatAreDestroyed) {
    for (const bool deferred : {true, false}) {
        const uint32_t id = CreateObject()->GetID();
        const Object* object = m_game->GetObject(id, 0);
        m_bus.PushMessageArgument("tell");
        m_bus.PushMessageArgument(object);
        m_bus.PostAIMessage(m_user, "M", MessageManager::kUserEvent, 1);
        m_bus.PushMessageArgument("a");
        m_bus.PostAIMessage(object, "M", MessageManager::kObjectEvent, 1);
        m_game->DestroyRuntimeObject(id, deferred, false);
        m_bus.UpdateDelayedMessages(1);
        EXPECT_EQ(Flush(), "nil");
    }
}

TEST_F(MessageManagerTest, ObjectsOfASceneThatBeginsAnewHearNothingOld) {
    m_folder.Write("Scenes/x", "");
    m_game->Run();
    m_game->AddReferencedScene("Level", 0);
    Scene* scene = m_game->GetReferencedScene("Level");
    ASSERT_TRUE(scene->Save());
    const auto begin = [&] {
        scene->Load();
        Object* object = scene->CreateObject(Object::kTypeDummy);
        object->SetStatus(Object::kStatusHearsMessagesInactive, true);
        object->CreateAIController();
        object->GetAIController()->AddAIInstance(m_model);
        return object;
    };
    m_bus.PushMessageArgument("a");
    m_bus.PostAIMessage(begin(), "M", MessageManager::kObjectEvent, 2);
    Post("b", 2);
    m_game->UnloadReferencedScene(scene->GetID());
    m_game->RunOneFrame();
    PublishFunctions();
    TakeTrace();

    begin();
    m_bus.UpdateDelayedMessages(2);
    EXPECT_EQ(Flush(), "b");
}

}  // namespace Corvane::EngineCore
