#include "EngineCore/LowLevel/Core/FileManager.h"

#include <gmock/gmock.h>

#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "EngineCore/LowLevel/Core/File.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/PakFileWriter.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::EngineCore {

using ::testing::IsEmpty;

class FileManagerTest : public ::testing::Test {
protected:
    FileManagerTest() : m_manager(std::make_unique<FileManager>()) {}
    ~FileManagerTest() override { File::SetOpenCacheFileCallback(nullptr, nullptr); }

    String At(const std::string& name) const { return (m_folder / name).c_str(); }

    static std::string GetText(const Buffer& buffer) {
        return {reinterpret_cast<const char*>(buffer.GetData()), buffer.GetSize()};
    }
    static void SetText(Buffer& buffer, const std::string& text) {
        buffer.Empty(false);
        buffer.AddData(uint32_t(text.size()), text.data());
    }
    static std::string Load(const String& path) {
        File file;
        return file.OpenForLoad(path) ? GetText(file.GetStream()) : "none";
    }

    void WritePack(const std::map<std::string, std::string>& files) {
        PakFileWriter writer;
        for (const auto& [name, text] : files) {
            Buffer content;
            SetText(content, text);
            writer.AddEntry(name.c_str(), content);
        }
        ASSERT_TRUE(writer.Write(At("pack"), "Pack"));
    }
    void AddPack() {
        auto pack = std::make_unique<PakFile>();
        String gameName;
        ASSERT_TRUE(pack->LoadPakFile(At("pack"), gameName, "gam"));
        m_manager->AddPakFile(pack.release());
    }

    /// Runs frames until the condition holds. False after ten seconds.
    bool RunUntil(const std::function<bool()>& condition) {
        for (int i = 0; i < 10000; ++i) {
            m_manager->Update();
            if (condition()) return true;
            Thread::Sleep(1);
        }
        return false;
    }
    /// What the read cache holds of a file once it is read ahead.
    std::string Preload(const String& path) {
        if (!m_manager->PreloadFile(path)) return "refused";
        if (!RunUntil([&] { return !m_manager->IsFilePreloading(path); })) return "too slow";
        const FileManager::FileEntry* entry = m_manager->GetPreloadedFile(path);
        if (!entry) return "none";
        return entry->failed ? "failed" : GetText(entry->data);
    }
    void Write(FileManager::FileEntry& entry, const std::string& text, uint32_t offset) {
        SetText(entry.data, text);
        entry.writeOffset = offset;
        entry.ready = true;
        EXPECT_TRUE(m_manager->AddPrewriteFile(&entry));
        EXPECT_TRUE(RunUntil([&] { return entry.free.load(); }));
    }

    Testing::TemporaryFolder m_folder;
    Testing::LogCapture m_log;
    std::unique_ptr<FileManager> m_manager;
};

TEST_F(FileManagerTest, ReadsAhead) {
    m_folder.Write("file", "old");
    EXPECT_EQ(m_manager->GetPreloadedFile(At("file")), nullptr);
    EXPECT_EQ(Preload(At("file")), "old");
    // A missing file leaves a record too, so that nobody waits for it for ever.
    EXPECT_EQ(Preload(At("missing")), "failed");
    EXPECT_EQ(Load(At("missing")), "none");

    // Whoever writes the file by the engine's means makes the record useless.
    File file;
    file.OpenForSave(At("file"), false);
    file << "new";
    ASSERT_TRUE(file.Close());
    EXPECT_EQ(m_manager->GetPreloadedFile(At("file")), nullptr);
    EXPECT_EQ(Load(At("file")), "new");
    EXPECT_EQ(Preload(At("file")), "new");

    // The pack that was added last counts.
    for (const char* text : {"first", "second"}) {
        ASSERT_NO_FATAL_FAILURE(WritePack({{"packed", text}}));
        ASSERT_NO_FATAL_FAILURE(AddPack());
        EXPECT_EQ(Load("packed"), text);
        EXPECT_EQ(Preload("packed"), text);
    }
}

TEST_F(FileManagerTest, TheReadCacheForgetsTheOldest) {
    const std::string large(FileManager::kLargestPushedEntry, 'x');
    EXPECT_FALSE(m_manager->PushEntry("larger", uint32_t(large.size()) + 1, (large + "x").data()));
    for (int i = 0; i < 100; ++i) {
        ASSERT_TRUE(m_manager->PushEntry(std::to_string(i).c_str(), uint32_t(large.size()), large.data()));
    }
    const FileManager::FileEntry* last = m_manager->GetPreloadedFile("99");
    ASSERT_NE(last, nullptr);
    EXPECT_EQ(m_manager->GetPreloadedFile("0"), nullptr);

    // A record that is replaced stays as it was until the next frame.
    ASSERT_TRUE(m_manager->PushEntry("99", 3, "new"));
    EXPECT_EQ(last->data.GetSize(), large.size());
    EXPECT_TRUE(last->stale);
    EXPECT_EQ(Load("99"), "new");
}

TEST_F(FileManagerTest, WritesInOrder) {
    // Not ready for a long time, while others are.
    ASSERT_TRUE(m_manager->PrewriteFile(At("late")));
    FileManager::FileEntry* late = m_manager->GetPrewroteFile(At("late"));
    ASSERT_NE(late, nullptr);
    FileManager::FileEntry more;
    more.path = At("late");
    more.owned = true;
    SetText(more.data, " end");
    more.writeOffset = 5;
    more.ready = true;
    ASSERT_TRUE(m_manager->AddPrewriteFile(&more));

    FileManager::FileEntry other;
    other.path = At("other");
    other.owned = true;
    m_folder.Write("other", "something old");
    Write(other, "one", 0);
    Write(other, " two", 3);
    EXPECT_EQ(m_folder.Read("other"), "one two");
    EXPECT_FALSE(m_manager->IsFilePrewriting(At("other")));

    EXPECT_TRUE(m_manager->IsFilePrewriting(At("late")));
    EXPECT_FALSE(more.free);
    EXPECT_EQ(m_folder.Read("late"), "");
    SetText(late->data, "begin");
    late->ready = true;
    // A record that may be on its way to the disk is not given out to be filled.
    EXPECT_TRUE(m_manager->PrewriteFile(At("late")));
    EXPECT_FALSE(m_manager->GetPrewroteFile(At("late"))->ready);
    EXPECT_TRUE(RunUntil([&] { return more.free.load(); }));
    EXPECT_EQ(m_folder.Read("late"), "begin end");
    EXPECT_THAT(m_log.Take(), IsEmpty());
}

TEST_F(FileManagerTest, NothingIsAddedBehindAFailedWrite) {
    FileManager::FileEntry entry;
    entry.path = At("folder/file");
    entry.owned = true;
    m_folder.Write("folder", "no folder");
    Write(entry, "one", 0);
    EXPECT_TRUE(entry.failed);
    EXPECT_EQ(m_log.Take().size(), 1u);
    FileUtils::DeleteFile(At("folder"));

    // The place is there now, yet the beginning is missing.
    m_folder.Write("folder/file", "good and old");
    Write(entry, " two", 3);
    EXPECT_TRUE(entry.failed);
    EXPECT_EQ(m_folder.Read("folder/file"), "good and old");

    Write(entry, "one", 0);
    Write(entry, " two", 3);
    EXPECT_FALSE(entry.failed);
    EXPECT_EQ(m_folder.Read("folder/file"), "one two");
}

TEST_F(FileManagerTest, ShutdownFinishesWhatIsReady) {
    FileManager::FileEntry never;
    never.path = At("never");
    never.owned = true;
    EXPECT_TRUE(m_manager->AddPrewriteFile(&never));
    for (int i = 0; i < 50; ++i) {
        const String path = At(std::to_string(i));
        ASSERT_TRUE(m_manager->PrewriteFile(path));
        FileManager::FileEntry* entry = m_manager->GetPrewroteFile(path);
        SetText(entry->data, "text");
        entry->ready = true;
    }
    m_manager.reset();
    EXPECT_EQ(FileManager::GetInstance(), nullptr);
    EXPECT_TRUE(never.free);
    EXPECT_EQ(m_folder.Count(), 50u);
    EXPECT_EQ(m_folder.Read("49"), "text");
}

TEST_F(FileManagerTest, QueuesAreBounded) {
    int queued = 0;
    while (queued < 100000 && m_manager->PrewriteFile(std::to_string(queued).c_str())) ++queued;
    EXPECT_GE(queued, 100);
    EXPECT_LT(queued, 100000);
    EXPECT_TRUE(m_manager->PrewriteFile("0"));
}

/// Reads as a movie player does: takes what is there, and removes it from the front.
static std::string ReadStream(File& file) {
    std::string content;
    for (int idle = 0; idle < 5000; ++idle) {
        const bool isStreaming = file.IsStreaming();
        file.LockStream(true);
        Buffer& stream = file.GetStream();
        if (!stream.IsEmpty()) idle = 0;
        content.append(reinterpret_cast<const char*>(stream.GetData()), stream.GetSize());
        stream.Empty(false);
        file.LockStream(false);
        if (!isStreaming) return content;
        Thread::Sleep(1);
    }
    return "too slow";
}

TEST_F(FileManagerTest, StreamsAFileFromDisk) {
    std::string content;
    while (content.size() < 2000000) content += std::to_string(content.size());
    m_folder.Write("movie", content);
    File file;
    ASSERT_TRUE(file.OpenForLoad(At("movie"), true, " ", true));
    EXPECT_LT(file.GetStream().GetCapacity(), 300000u);
    EXPECT_EQ(file.GetTotalSize(), content.size());
    EXPECT_TRUE(ReadStream(file) == content);

    // Closed, and opened again, in the middle of it.
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(file.OpenForLoad(At("movie"), true, " ", true));
    m_manager.reset();
    EXPECT_FALSE(file.IsStreaming());
    EXPECT_FALSE(file.OpenForLoad(At("missing"), true, " ", true));
}

TEST_F(FileManagerTest, StreamsAFileFromAPack) {
    // Noise, which packs don't compress.
    std::string content(1000001, 0);
    std::mt19937 noise;
    for (char& c : content) c = char(noise());
    ASSERT_NO_FATAL_FAILURE(WritePack({{"movie", content}, {"text", std::string(1000000, 'x')}}));
    ASSERT_NO_FATAL_FAILURE(AddPack());
    File file;
    ASSERT_TRUE(file.OpenForLoad("movie", true, " ", true));
    EXPECT_LT(file.GetStream().GetCapacity(), 300000u);
    EXPECT_EQ(file.GetTotalSize(), content.size());
    // Whoever plays it may go on.
    m_manager->RemoveAllPakFiles();
    EXPECT_TRUE(ReadStream(file) == content);
    ASSERT_NO_FATAL_FAILURE(AddPack());
    ASSERT_TRUE(file.OpenForLoad("text", true, " ", true));
    EXPECT_EQ(file.GetSize(), 1000000u);
}

/// A download of which a piece more is there at every call.
struct Download {
    std::string content = std::string(300000, 'a') + std::string(300000, 'b');
    std::atomic<uint32_t> given = 0;
    std::string localCopy;

    static bool Open(String& path, Buffer* data, float* progress, uint32_t& offset, uint32_t& size,
                     void* owner) {
        auto& self = *static_cast<Download*>(owner);
        const auto total = uint32_t(self.content.size());
        const float ratio = float(self.given) / float(total);
        if (ratio < *progress) return false;
        *progress = ratio;
        size = total;
        const uint32_t next = std::min(self.given + 50000, total);
        if (self.localCopy.empty()) {
            data->AddData(next - self.given, self.content.data() + self.given);
        } else if (offset == 0) {
            path = self.localCopy.c_str();
            offset = 4;
        }
        if (!self.localCopy.empty()) {
            std::ofstream(self.localCopy, std::ios::app)
                << self.content.substr(self.given, next - self.given);
        }
        self.given = next;
        return true;
    }
};

TEST_F(FileManagerTest, StreamsADownload) {
    for (const bool hasLocalCopy : {false, true}) {
        Download download;
        if (hasLocalCopy) download.localCopy = m_folder.Write("copy", "SEC2");
        File::SetOpenCacheFileCallback(Download::Open, &download);
        File file;
        EXPECT_FALSE(file.OpenForLoad("movie"));
        ASSERT_TRUE(file.OpenForLoad("movie", true, " ", true));
        EXPECT_EQ(file.GetTotalSize(), download.content.size());
        EXPECT_TRUE(ReadStream(file) == download.content) << hasLocalCopy;
        File::SetOpenCacheFileCallback(nullptr, nullptr);
    }
}

TEST_F(FileManagerTest, ASlowCacheHookHoldsNobodyUp) {
    struct Cache {
        std::thread::id mainThread = std::this_thread::get_id();
        String ownFile;
        std::atomic<bool> isFetching = false, mayEnd = false;
        bool hasWaited = true;
    } cache;
    cache.ownFile = At("own");
    m_folder.Write("own", "own");
    m_folder.Write("file", "text");
    File::SetOpenCacheFileCallback(
        [](String& path, Buffer* data, float* progress, uint32_t&, uint32_t&, void* owner) {
            auto& cache = *static_cast<Cache*>(owner);
            if (!path.EndsBy("movie")) return false;
            *progress = 0.5f;
            if (std::this_thread::get_id() == cache.mainThread) return data->AddData(5, "begin");
            // More of it is fetched on the manager's thread, with other streamed files.
            File own;
            own.OpenForLoad(cache.ownFile, true, " ", true);
            own.Close();
            cache.isFetching = true;
            for (int i = 0; i < 10'000 && !cache.mayEnd; ++i) Thread::Sleep(1);
            cache.hasWaited = cache.hasWaited && cache.mayEnd;
            return false;
        },
        &cache);
    File movie;
    ASSERT_TRUE(movie.OpenForLoad("movie", true, " ", true));
    while (!cache.isFetching) Thread::Sleep(1);
    EXPECT_EQ(Load(At("file")), "text");
    cache.mayEnd = true;
    movie.Close();
    EXPECT_TRUE(cache.hasWaited);
}

/// For the thread sanitizer above all.
TEST_F(FileManagerTest, PacksComeAndGoWhileManyReadThem) {
    const std::string large(3'000'000, 'l');
    WritePack({{"large", large}, {"small", "s"}});
    AddPack();
    const uint32_t crc = File::GetCRC("large");
    std::atomic<bool> stop = false;
    std::atomic<int> wholeCount = 0, wrong = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&] {
            while (!stop) {
                const std::string content = Load("large"), small = Load("small");
                const uint32_t found = File::GetCRC("large");
                if (content != "none" && content != large) ++wrong;
                if (small != "none" && small != "s") ++wrong;
                if (found != 0 && found != crc) ++wrong;
                if (content == large) ++wholeCount;
                m_manager->PreloadFile("small");
            }
        });
    }
    // Somebody reads at every moment, and yet no change waits for ever.
    for (int i = 0; i < 50 || wholeCount < 20; ++i) {
        m_manager->RemoveAllPakFiles();
        AddPack();
        m_manager->Update();
        Thread::Sleep(1);
    }
    m_manager->RemoveAllPakFiles();
    stop = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
    EXPECT_EQ(Load("large"), "none");
    EXPECT_THAT(m_log.Take(), IsEmpty());
}

/// For the thread sanitizer above all.
TEST_F(FileManagerTest, ServesManyThreads) {
    Buffer content;
    SetText(content, std::string(100000, 'p'));
    std::map<std::string, std::string> files;
    for (int i = 0; i < 8; ++i) files["pack" + std::to_string(i)] = GetText(content);
    WritePack(files);
    AddPack();
    m_folder.Write("file", std::string(400000, 'f'));

    std::atomic<bool> stop = false;
    std::atomic<int> wrong = 0;
    std::vector<std::thread> readers;
    for (int i = 0; i < 4; ++i) {
        readers.emplace_back([&, i] {
            const std::string path = "pack" + std::to_string(i);
            while (!stop) {
                File stream;
                stream.OpenForLoad(At("file"), true, " ", true);
                if (Load(path.c_str()).size() != 100000) ++wrong;
            }
        });
    }
    for (int i = 0; i < 100; ++i) {
        m_manager->PreloadFile(("pack" + std::to_string(i % 8)).c_str());
        m_manager->InvalidateEntry("pack1");
        m_manager->PushEntry("pack2", 100000, content.GetData());
        const String path = At("written" + std::to_string(i % 3));
        if (m_manager->PrewriteFile(path)) {
            FileManager::FileEntry* entry = m_manager->GetPrewroteFile(path);
            SetText(entry->data, "text");
            entry->ready = true;
        }
        if (i % 10 == 0) AddPack();
        m_manager->Update();
        Thread::Sleep(1);
    }
    stop = true;
    for (std::thread& reader : readers) reader.join();
    EXPECT_EQ(wrong, 0);
    m_manager.reset();
    EXPECT_EQ(m_folder.Read("written2"), "text");
    EXPECT_THAT(m_log.Take(), IsEmpty());
}

}  // namespace Corvane::EngineCore
