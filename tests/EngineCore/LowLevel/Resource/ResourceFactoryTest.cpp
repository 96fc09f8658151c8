#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <functional>
#include <string>
#include <thread>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Resource/EditionData.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

namespace {

using testing::ElementsAre;
using testing::Pair;

class TestMesh : public Resource, public Allocated<Memory::kGeneral> {
public:
    TestMesh() : Resource(kMesh) {
        SetFlag(kCanBeSaved, true);
        ++s_alive;
    }
    ~TestMesh() override { --s_alive; }

    bool Load() override {
        ++loadCount;
        return !s_onLoad || s_onLoad(*this);
    }
    bool FinishLoading() override {
        std::this_thread::sleep_for(finishingTime);
        return --framesLeft <= 0;
    }

    int loadCount = 0;
    int framesLeft = 0;
    std::chrono::milliseconds finishingTime{0};

    static inline int s_alive = 0;
    static inline std::function<bool(TestMesh&)> s_onLoad;
};

class ResourceFactoryTest : public testing::Test {
protected:
    ResourceFactoryTest() {
        m_factory.SetCreator(Resource::kMesh, []() -> Resource* { return new TestMesh; });
        EngineEnvironment::Edit().workPath = m_folder.GetPath().c_str();
    }
    ~ResourceFactoryTest() override {
        TestMesh::s_onLoad = nullptr;
        EngineEnvironment::Edit() = {};
    }

    Ref<TestMesh> Get(const char* name) { return m_factory.Get<TestMesh>(Resource::kMesh, name); }

    const Testing::TemporaryFolder m_folder;
    ResourceFactory m_factory;
};

}  // namespace

TEST_F(ResourceFactoryTest, SharesALoadedResourceUntilItsLastReleaseGoes) {
    Ref<TestMesh> first = Get("a"), second = Get("a");
    EXPECT_EQ(first.Get(), second.Get());
    EXPECT_EQ(first->loadCount, 1);
    EXPECT_EQ(first->GetRefCount(), 2u);
    EXPECT_TRUE(first->HasFlag(Resource::kPersistent));
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), first);
    EXPECT_EQ(m_factory.SearchResource(Resource::kMaterial, "a"), nullptr);

    first = nullptr;
    EXPECT_NE(m_factory.SearchResource(Resource::kMesh, "a"), nullptr);
    second = nullptr;
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), nullptr);
    EXPECT_EQ(TestMesh::s_alive, 0);
}

TEST_F(ResourceFactoryTest, TellsWhyThereIsNoResource) {
    Testing::LogCapture log;
    TestMesh::s_onLoad = [](TestMesh&) { return false; };
    EXPECT_EQ(Get(""), nullptr);
    EXPECT_EQ(Get("../../a"), nullptr);
    EXPECT_EQ(Get("a"), nullptr);
    EXPECT_EQ(m_factory.GetResource(Resource::kFont, "b"), nullptr);
    EXPECT_EQ(m_factory.GetResource(Resource::Type(200), "c"), nullptr);
    EXPECT_THAT(log.Take(),
                ElementsAre(Pair(3, "Bad resource file name"), Pair(3, "Bad resource file name"),
                            Pair(3, "Cannot load Resource '../../a'"), Pair(3, "Cannot load Resource 'a'"),
                            Pair(3, "Cannot load Resource 'b'"), Pair(3, "Cannot load Resource 'c'")));
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), nullptr);
    EXPECT_EQ(TestMesh::s_alive, 0);
}

TEST_F(ResourceFactoryTest, LoadsAResourceThatRefersToItselfOnce) {
    Ref<TestMesh> inner;
    TestMesh::s_onLoad = [&](TestMesh&) {
        inner = Get("a");
        return true;
    };
    const Ref<TestMesh> outer = Get("a");
    EXPECT_EQ(outer.Get(), inner.Get());
    EXPECT_EQ(outer->loadCount, 1);
    EXPECT_EQ(outer->GetRefCount(), 2u);
}

TEST_F(ResourceFactoryTest, FilesNameWhatLiesNearestToThem) {
    for (const char* path : {"Resources/Meshes/cup.msh", "Resources/Meshes/spoon.msh",
                             "props/Resources/Meshes/cup.msh", "props/Resources/Meshes/jug.msh",
                             "props/old/Resources/Meshes/jug.msh", "other/Resources/Meshes/cup.msh"}) {
        m_folder.Write(path, "");
    }
    const std::pair<const char*, const char*> rows[] = {{"jug", "props/old/jug"},
                                                        {"old/jug", "props/old/jug"},
                                                        {"cup", "props/cup"},
                                                        {"spoon", "spoon"},
                                                        {"props/cup", "props/cup"},
                                                        {"other/cup", "other/cup"},
                                                        {"missing", "props/old/missing"}};
    for (const auto& [storedName, found] : rows) {
        Ref<TestMesh> cup;
        TestMesh::s_onLoad = [&](TestMesh& mesh) {
            if (mesh.GetName() == "props/old/table")
                cup = m_factory.GetReferenced<TestMesh>(Resource::kMesh, storedName);
            return true;
        };
        const Ref<TestMesh> table = Get("props/old/table");
        ASSERT_TRUE(cup) << storedName;
        EXPECT_EQ(cup->GetName(), found);
    }
}

TEST_F(ResourceFactoryTest, AFailedResourceIsNotFoundThoughItIsStillHeld) {
    Ref<TestMesh> held;
    TestMesh::s_onLoad = [&](TestMesh& mesh) {
        held = &mesh;
        return false;
    };
    EXPECT_EQ(Get("a"), nullptr);
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), nullptr);

    // Its end does not take the next one of its name out of the lists.
    TestMesh::s_onLoad = nullptr;
    const Ref<TestMesh> next = Get("a");
    held = nullptr;
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), next);
}

TEST_F(ResourceFactoryTest, KeepsTemporaryResourcesApart) {
    const auto first = Ref<Resource>::Adopt(m_factory.CreateTemporaryResource(Resource::kMesh));
    auto second = Ref<Resource>::Adopt(m_factory.CreateTemporaryResource(Resource::kMesh));
    EXPECT_EQ(first->GetName(), "Temporary resource");
    EXPECT_EQ(first->GetRefCount(), 1u);
    EXPECT_FALSE(first->HasFlag(Resource::kPersistent));
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "Temporary resource"), nullptr);
    EXPECT_EQ(m_factory.GetTemporaryResources(Resource::kMesh).GetCount(), 2u);
    second = nullptr;
    ASSERT_EQ(m_factory.GetTemporaryResources(Resource::kMesh).GetCount(), 1u);
    EXPECT_EQ(m_factory.GetTemporaryResources(Resource::kMesh)[0], first);
    EXPECT_EQ(m_factory.CreateTemporaryResource(Resource::kFont), nullptr);
}

TEST_F(ResourceFactoryTest, CreatesAndRenamesPersistentResources) {
    const auto mesh = Ref<Resource>::Adopt(m_factory.CreatePersistantResource(Resource::kMesh, "a"));
    ASSERT_NE(mesh, nullptr);
    EXPECT_EQ(m_factory.CreatePersistantResource(Resource::kMesh, "a"), nullptr);
    mesh->SetName("b");
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "a"), nullptr);
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "b"), mesh);
    const auto other = Ref<Resource>::Adopt(m_factory.CreatePersistantResource(Resource::kMesh, "a"));
    other->SetName("b");
    EXPECT_EQ(other->GetName(), "a") << "the name is taken";
}

TEST_F(ResourceFactoryTest, TheEditorKeepsTheNamesOfWhatIsMissing) {
    const auto get = [this] { return m_factory.GetReferenced<TestMesh>(Resource::kMesh, "a"); };
    TestMesh::s_onLoad = [](TestMesh&) { return false; };
    EXPECT_EQ(get(), nullptr);
    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    EngineEnvironment::Edit().packNames.Add("pack/");
    const Ref<TestMesh> missing = get();
    ASSERT_TRUE(missing && missing->HasFlag(Resource::kMissing));
    EXPECT_EQ(missing->GetNameForSave(), "a");
    File file;
    EXPECT_FALSE(missing->OpenForSave(file, true));
    EXPECT_EQ(Get("a"), nullptr);
    TestMesh::s_onLoad = nullptr;
    EXPECT_FALSE(get()->HasFlag(Resource::kMissing)) << "it is looked for each time";
}

TEST_F(ResourceFactoryTest, DuplicatesFilesUnderANewName) {
    m_folder.Write("Resources/Meshes/a.msh", "content");
    const auto copy = Ref<Resource>::Adopt(m_factory.DuplicatePersistantResource(Resource::kMesh, "a", "b"));
    ASSERT_NE(copy, nullptr);
    EXPECT_EQ(copy->GetName(), "b");
    EXPECT_EQ(m_folder.Read("Resources/Meshes/b.msh"), "content");
    EXPECT_EQ(m_factory.DuplicatePersistantResource(Resource::kMesh, "a", "b"), nullptr);
    EXPECT_EQ(m_factory.DuplicatePersistantResource(Resource::kMesh, "missing", "c"), nullptr);
    EXPECT_EQ(m_factory.DuplicatePersistantResource(Resource::kMesh, "a", "../a"), nullptr);
}

TEST_F(ResourceFactoryTest, AsksPendingResourcesUntilTheyAreDone) {
    Ref<TestMesh> slow = Get("slow"), quick = Get("quick");
    slow->framesLeft = 2;
    quick->framesLeft = 1;
    m_factory.AddPendingResource(slow);
    m_factory.AddPendingResource(slow);
    m_factory.AddPendingResource(quick);
    m_factory.UpdatePendingResources();
    EXPECT_EQ(quick->GetRefCount(), 1u);
    EXPECT_TRUE(m_factory.HasPendingResources());
    m_factory.UpdatePendingResources();
    EXPECT_EQ(slow->GetRefCount(), 1u);

    // Nobody waits for what the others have given up, however long it takes.
    slow->framesLeft = 1000;
    m_factory.AddPendingResource(slow);
    slow = nullptr;
    m_factory.UpdatePendingResources();
    EXPECT_FALSE(m_factory.HasPendingResources());
    EXPECT_EQ(m_factory.SearchResource(Resource::kMesh, "slow"), nullptr);
}

TEST_F(ResourceFactoryTest, FinishesOneResourceAFrameWhenTimeIsShort) {
    const Ref<TestMesh> meshes[] = {Get("a"), Get("b"), Get("c")};
    for (TestMesh* mesh : meshes) {
        mesh->framesLeft = 1;
        mesh->finishingTime = std::chrono::milliseconds(2);
        m_factory.AddPendingResource(mesh);
    }
    for (int finished = 1; finished <= 3; ++finished) {
        m_factory.UpdatePendingResources(std::chrono::milliseconds(1));
        EXPECT_EQ(std::count_if(std::begin(meshes), std::end(meshes),
                                [](const Ref<TestMesh>& mesh) { return mesh->framesLeft == 0; }),
                  finished);
    }
}

TEST_F(ResourceFactoryTest, KnowsFoldersAndEndings) {
    EXPECT_EQ(ResourceFactory::GetExtensionCount(Resource::kTexture), 6u);
    EXPECT_EQ(ResourceFactory::GetExtensionCount(Resource::kScript), 2u);
    EXPECT_STREQ(ResourceFactory::GetExtension(Resource::kScript, 1), "lub");
    EXPECT_STREQ(ResourceFactory::GetExtension(Resource::kScript, 2), "");
    EXPECT_EQ(ResourceFactory::GetTypeByExtension("JPG"), Resource::kTexture);
    EXPECT_EQ(ResourceFactory::GetTypeByExtension("pmp"), Resource::kPixelMap);
    EXPECT_EQ(ResourceFactory::GetTypeByExtension("gam"), Resource::kNoType);

    EXPECT_EQ(ResourceFactory::GetFilePath(Resource::kMesh, "a"), "Resources/Meshes/a.msh");
    EXPECT_EQ(ResourceFactory::GetFilePath(Resource::kTexture, "b/c/a", "dds"),
              "b/c/Resources/Textures/a.dds");

    Testing::LogCapture log;
    for (const int type : {0, 6, 25}) EXPECT_STREQ(ResourceFactory::GetFolder(Resource::Type(type)), "");
    EXPECT_EQ(ResourceFactory::GetExtensionCount(Resource::Type(7)), 0u);
    EXPECT_THAT(log.Take(),
                testing::AllOf(testing::SizeIs(4), testing::Each(Pair(0, "Unknown resource type"))));
}

TEST_F(ResourceFactoryTest, ReadsTheOverrideFolderFirst) {
    const Testing::TemporaryFolder overrides;
    EngineEnvironment::Edit().overridePath = overrides.GetPath().c_str();
    m_folder.Write("Resources/Meshes/a.msh", "old");
    m_folder.Write("Resources/Meshes/b.msh", "whole text");
    overrides.Write("Resources/Meshes/a.msh", "new one");
    overrides.Write("Resources/Meshes/b.msh", "");

    File file;
    String text;
    EXPECT_TRUE(Get("a")->OpenForLoad(file, false));
    file >> text;
    EXPECT_EQ(text, "new one");
    EXPECT_TRUE(Get("b")->OpenForLoad(file, false));
    file >> text;
    EXPECT_EQ(text, "whole text");

    Testing::LogCapture log;
    EXPECT_FALSE(Get("c")->OpenForLoad(file, true));
    EXPECT_FALSE(file.IsOpen());
    EXPECT_THAT(log.Take(),
                ElementsAre(Pair(3, "Cannot open resource file 'Resources/Meshes/c.msh' for load")));
}

TEST_F(ResourceFactoryTest, ChecksFileHeaders) {
    using std::string_literals::operator""s;
    const std::string path = m_folder / "Resources/Meshes/a.msh";
    const std::string newer =
        "Trying to load resource file '" + path + "' which has been saved in a more recent format";
    const std::string corrupted = "Trying to load corrupted resource file '" + path + "'";
    struct {
        std::string content;
        bool opens;
        std::string message;
    } const cases[] = {
        {"\3\0\0\0NcP\5"s, true, ""},         {"\3\0\0\0NcI\6"s, true, newer},
        {"\3\0\0\0NcZ\5"s, false, corrupted}, {"\xFF\xFF\xFF\xFFNcX"s, false, corrupted},
        {"\3\0\0\0NcX"s, false, corrupted},
    };
    const Ref<TestMesh> mesh = Get("a");
    for (const auto& c : cases) {
        m_folder.Write("Resources/Meshes/a.msh", c.content);
        Testing::LogCapture log;
        File file;
        uint8_t version;
        EXPECT_EQ(mesh->OpenForLoadAndCheckHeader(file, version, 5), c.opens);
        EXPECT_EQ(file.IsOpen(), c.opens);
        const auto lines = log.Take();
        EXPECT_EQ(lines.empty() ? "" : lines.back().second, c.message);
    }

    // What was read last with success decides on the tag of new files.
    File file;
    ASSERT_TRUE(mesh->OpenForSaveAndSaveHeader(file, 7));
    EXPECT_TRUE(file.Close());
    EXPECT_EQ(m_folder.Read("Resources/Meshes/a.msh"), "\3\0\0\0NcX\7"s);
}

TEST_F(ResourceFactoryTest, SavesOnlyNamedResourcesThatMayBeSaved) {
    Testing::LogCapture log;
    File file;
    const auto mesh = Ref<Resource>::Adopt(new TestMesh);
    EXPECT_FALSE(mesh->OpenForSave(file, true));
    mesh->SetName("a");
    mesh->SetFlag(Resource::kCanBeSaved, false);
    EXPECT_FALSE(mesh->OpenForSave(file, true));
    mesh->SetFlag(Resource::kCanBeSaved, true);
    mesh->SetName("../a");
    EXPECT_FALSE(mesh->OpenForSave(file, true));
    EXPECT_THAT(log.Take(), ElementsAre(Pair(3, "Trying to save a resource with no file name"),
                                        Pair(3, "Trying to save a resource that cannot be saved"),
                                        Pair(3, "Trying to save a resource that cannot be saved")));
    mesh->SetName("@@ImPOrT@@b");
    EXPECT_EQ(mesh->GetNameForSave(), "b");
}

TEST_F(ResourceFactoryTest, SavesIntoFoldersThatAreNotThereYet) {
    const auto mesh = Ref<TestMesh>::Adopt(new TestMesh);
    mesh->SetName("Level/a");
    File file;
    ASSERT_TRUE(mesh->OpenForSaveAndSaveHeader(file, 7));
    EXPECT_TRUE(file.Close());
    EXPECT_TRUE(mesh->Duplicate("Other/a"));
    EXPECT_EQ(m_folder.Read("Other/Resources/Meshes/a.msh"), m_folder.Read("Level/Resources/Meshes/a.msh"));
}

TEST_F(ResourceFactoryTest, OnlyTheEditorKeepsEditionData) {
    EXPECT_EQ(Get("a")->GetEditionData(), nullptr);
    EXPECT_FALSE(Get("a")->SaveEditionData());

    EngineEnvironment::Edit().mode = EngineEnvironment::Mode::kEditor;
    const Ref<TestMesh> mesh = Get("@@ImPOrT@@a");
    EditionData* data = mesh->GetEditionData();
    ASSERT_NE(data, nullptr);
    data->AddEntry("key");
    EXPECT_TRUE(mesh->SaveEditionData());
    EXPECT_TRUE(FileUtils::FileExists((m_folder / "Resources/Meshes/a.edf").c_str()));
    const Ref<TestMesh> loaded = Get("a");
    loaded->LoadEditionData();
    EXPECT_TRUE(loaded->GetEditionData()->GetEntries().Contains("key"));

    // Empty data need no file.
    data->RemoveAllEntries();
    EXPECT_TRUE(mesh->SaveEditionData());
    EXPECT_FALSE(FileUtils::FileExists((m_folder / "Resources/Meshes/a.edf").c_str()));
}

}  // namespace Corvane::EngineCore
