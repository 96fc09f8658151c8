#include "EngineCore/LowLevel/Core/File.h"

#include <algorithm>
#include <cstring>

#include "EngineCore/LowLevel/Core/Compressor.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileManager.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"
#include "EngineCore/LowLevel/Core/SharedCallback.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector4.h"
#include "EngineCore/LowLevel/Core/Wave.h"

namespace Corvane::EngineCore {

static_assert(sizeof(Vector2) == 8 && sizeof(Vector3) == 12 && sizeof(Vector4) == 16 &&
              sizeof(Quaternion) == 16 && sizeof(GFXColor) == 4 && sizeof(Wave) == 20);

namespace {

/// Room for a streamed file: several seconds of a movie.
constexpr uint32_t kStreamCapacity = 262144;
/// With less room than this, the cache hook gives nothing to a stream, and the worker is not woken for it.
constexpr uint32_t kSmallestRefill = 32768;

struct CacheHooks {
    SharedCallback<bool(String&, Buffer*, float*, uint32_t&, uint32_t&)> open;
    SharedCallback<bool(const String&)> close;
};

CacheHooks& GetHooks() {
    // Never destroyed: other objects may still close files while the program ends.
    static CacheHooks& hooks = *new CacheHooks;
    return hooks;
}

/// The files that the editor couldn't read whole. What is left of them may be all there is: it writes over
/// none of them until one is read to its end, or gone.
class DamagedFiles {
public:
    void Set(const String& path, bool isDamaged) {
        const std::lock_guard lock(m_mutex);
        if (isDamaged)
            m_paths.AddEmpty(path);
        else
            m_paths.Remove(path);
    }
    bool Contains(const String& path) {
        const std::lock_guard lock(m_mutex);
        return m_paths.Contains(path) && FileUtils::FileExists(path);
    }

private:
    Thread::Mutex m_mutex;
    StringHashTable<bool> m_paths;
};

DamagedFiles& GetDamagedFiles() {
    static DamagedFiles& files = *new DamagedFiles;
    return files;
}

/// Where a path lies on disk: as it stands, or below the work path.
String FindLocalFile(const String& path) {
    String local = path;
    FileUtils::ConvertToValidFileName(local);
    if (FileUtils::FileExists(local)) return local;
    return EngineEnvironment::Get().workPath + FileUtils::GetPlainName(path.GetText());
}

}  // namespace

bool File::OpenForLoad(const String& path, bool binary, const char* separators, bool streamed) {
    const String name = path;
    Close();
    if (name.IsEmpty()) return false;
    m_mode = Mode::kLoad;
    m_binary = binary;
    m_path = name;
    m_separators = separators;

    FileManager* manager = FileManager::GetInstance();
    const bool hasContent =
        manager && (manager->ReadPreloadedFile(name, 0, m_data) || (streamed && OpenPackedStream(*manager)) ||
                    manager->ReadPackedFile(name, m_data));
    if (!hasContent && !(streamed && manager ? OpenStream(*manager) : ReadWhole(manager))) {
        Close();
        return false;
    }
    if (!m_streaming) m_totalSize = m_data.GetSize();
    return true;
}

bool File::ReadWhole(const FileManager* manager) {
    float progress = 1;
    m_fromCacheHook = CallOpenHook(progress);
    if (m_fromCacheHook && !m_data.IsEmpty()) return true;
    if (!m_localPath.IsEmpty()) {
        if (manager && manager->ReadPreloadedFile(m_localPath, m_localOffset, m_data)) return true;
        if (ReadLocalFile(m_localPath, m_localOffset, m_data)) return true;
    }
    // A hook that names no copy and gives no content means the file itself, or has an empty one.
    return ReadLocalFile(m_path, 0, m_data) || (m_fromCacheHook && m_localPath.IsEmpty());
}

bool File::ReadLocalFile(const String& path, uint32_t offset, Buffer& content) {
    return FileUtils::LoadFileBuffer(FindLocalFile(path), content, offset);
}

bool File::OpenPackedStream(FileManager& manager) {
    m_pack = manager.FindPakFile(m_path);
    m_totalSize = m_pack ? m_pack->GetPlainSize(m_path) : 0;
    // A short one is read whole, and checked for damage.
    m_streaming = m_totalSize > kStreamCapacity && m_data.Reserve(kStreamCapacity);
    if (m_streaming) ContinueLocalFile();
    if (m_streaming && manager.AddStream(this)) return true;
    m_pack = nullptr;
    m_localOffset = 0;
    return m_streaming = false;
}

bool File::OpenStream(FileManager& manager) {
    if (!m_data.Reserve(kStreamCapacity)) return false;
    float progress = 0;
    m_fromCacheHook = CallOpenHook(progress);
    const bool isWholeElsewhere = progress >= 1 && m_localPath.IsEmpty() && m_data.IsEmpty();
    if (!m_fromCacheHook || isWholeElsewhere) m_localPath = FindLocalFile(m_path);

    uint32_t size;
    const bool hasLocalFile = FileUtils::GetFileSize(m_localPath, size) && size >= m_localOffset;
    // What the cache has in memory comes whole.
    if (!hasLocalFile && !m_fromCacheHook) return ReadWhole(&manager);
    if (hasLocalFile) m_totalSize = std::max<uint32_t>(m_totalSize, size - m_localOffset);
    ContinueLocalFile();
    m_streaming = true;
    return manager.AddStream(this);
}

void File::ContinueLocalFile() {
    Buffer piece;
    const uint32_t room = m_data.GetCapacity() - m_data.GetSize();
    if (room == 0 || (!m_pack && m_localPath.IsEmpty())) return;
    const bool isRead = m_pack ? m_pack->ReadPiece(m_path, m_localOffset, room, piece)
                               : piece.LoadFromFile(m_localPath.GetText(), m_localOffset, room);
    if (!isRead) return;
    m_data.AddData(piece.GetSize(), piece.GetData());
    m_localOffset += piece.GetSize();
}

File::Refill File::FillStream() {
    const uint32_t oldSize = m_data.GetSize();
    const uint32_t room = m_data.Reserve(kStreamCapacity) ? m_data.GetCapacity() - oldSize : 0;
    if (room <= (m_fromCacheHook ? kSmallestRefill : 0)) return Refill::kNoRoom;
    float progress = 1;
    if (m_fromCacheHook && !CallOpenHook(progress = 0)) return Refill::kEnd;
    ContinueLocalFile();
    if (m_data.GetSize() > oldSize) return Refill::kTaken;
    return progress < 1 ? Refill::kNothingYet : Refill::kEnd;
}

bool File::CallOpenHook(float& progress) {
    String path = m_path;
    uint32_t offset = m_localOffset;
    uint32_t size = 0;
    if (!GetHooks().open(path, &m_data, &progress, offset, size)) return false;
    if (!(path == m_path)) {
        m_localPath = path;
        m_localOffset = offset;
    }
    m_totalSize = std::max<uint32_t>(m_totalSize, size);
    return true;
}

bool File::OpenForSave(const String& path, bool binary, uint32_t reserve) {
    const String name = path;
    Close();
    m_mode = Mode::kSave;
    m_binary = binary;
    m_path = name;
    for (int tries = 0; tries <= 8 && !m_data.Reserve(reserve); ++tries) reserve /= 2;
    return true;
}

bool File::Close() {
    bool closed = true;
    if (m_mode == Mode::kSave) {
        String path = m_path;
        FileUtils::ConvertToValidFileName(path);
        const bool isDamaged = GetDamagedFiles().Contains(path);
        // Content that lacks a part must not take the place of a whole one.
        if (m_overrun)
            Log::WarningF(Log::kLoadSave, "Could not write file '%s'", path.GetText());
        else if (isDamaged)
            Log::WarningF(Log::kLoadSave, "Not writing over file '%s', which could not be read whole",
                          path.GetText());
        closed = !m_overrun && !isDamaged && FileUtils::SaveFileBuffer(path, m_data);
    }
    Reset();
    return closed;
}

void File::Reset() {
    if (m_mode == Mode::kLoad) {
        if (FileManager* manager = FileManager::GetInstance()) manager->RemoveStream(this);
        if (m_fromCacheHook) GetHooks().close(m_path);
        // A text always ends with an overrun, and a look at the beginning tells nothing.
        const bool isTold = m_binary && (m_overrun || m_position == m_data.GetSize());
        if (isTold && EngineEnvironment::Get().mode == EngineEnvironment::Mode::kEditor) {
            String path = m_path;
            FileUtils::ConvertToValidFileName(path);
            GetDamagedFiles().Set(path, m_overrun);
        }
    }

    m_mode = Mode::kClosed;
    m_overrun = false;
    m_path.Empty();
    m_data.Empty(true);
    m_position = 0;
    m_sections.RemoveAll(true);
    m_streaming = false;
    m_totalSize = 0;
    m_fromCacheHook = false;
    m_pack = nullptr;
    m_localPath.Empty();
    m_localOffset = 0;
}

void File::LockStream(bool lock) {
    if (lock) return m_streamMutex.Lock();
    const bool hasRoom = m_streaming && m_data.GetCapacity() - m_data.GetSize() > kSmallestRefill;
    m_streamMutex.Unlock();
    FileManager* manager = hasRoom ? FileManager::GetInstance() : nullptr;
    if (manager) manager->WakeWorker();
}

uint32_t File::GetBytesLeft() const {
    uint32_t end = m_data.GetSize();
    if (!m_sections.IsEmpty()) end = std::min(end, m_sections.GetLast().start + m_sections.GetLast().size);
    return end - std::min(m_position, end);
}

bool File::CanHold(uint32_t count, uint32_t elementSize) const {
    return uint64_t(count) * elementSize <= GetBytesLeft();
}

void File::SetOverrun() {
    if (!m_overrun && m_binary && m_mode == Mode::kLoad) {
        Log::WarningF(Log::kLoadSave, "File '%s' is cut off or damaged", m_path.GetText());
    }
    m_overrun = true;
}

bool File::BeginWriteSection() {
    *this << uint32_t(0);
    return !m_overrun && m_sections.Add({m_data.GetSize(), 0}) != Array<Section>::kNone;
}

void File::EndWriteSection() {
    if (m_sections.IsEmpty()) return;
    const uint32_t size = GetCurrentSectionSize();
    m_data.WriteDataAt(sizeof(size), &size, m_sections.GetLast().start - uint32_t(sizeof(size)));
    m_sections.RemoveAt(m_sections.GetCount() - 1);
}

bool File::BeginReadSection() {
    uint32_t size = 0;
    if (!ReadBuffer(&size, sizeof(size), 1)) return false;
    const uint32_t left = GetBytesLeft();
    if (size > left) SetOverrun();
    return m_sections.Add({m_position, std::min(size, left)}) != Array<Section>::kNone;
}

void File::EndReadSection() {
    if (m_sections.IsEmpty()) return;
    m_position = m_sections.GetLast().start + m_sections.GetLast().size;
    m_sections.RemoveAt(m_sections.GetCount() - 1);
}

uint32_t File::GetCurrentSectionSize() const {
    if (m_sections.IsEmpty()) return 0;
    const Section& section = m_sections.GetLast();
    return m_mode == Mode::kSave ? m_data.GetSize() - section.start : section.size;
}

bool File::ReadBuffer(void* data, uint32_t elementSize, uint32_t count) {
    const uint64_t size = uint64_t(elementSize) * count;
    const uint32_t taken = m_mode == Mode::kLoad ? uint32_t(std::min<uint64_t>(size, GetBytesLeft())) : 0;
    if (taken) std::memcpy(data, m_data.GetData() + m_position, taken);
    m_position += taken;
    if (taken == size) return true;
    std::memset(static_cast<uint8_t*>(data) + taken, 0, size - taken);
    SetOverrun();
    return false;
}

bool File::WriteBuffer(const void* data, uint32_t elementSize, uint32_t count) {
    const uint64_t size = uint64_t(elementSize) * count;
    if (m_mode == Mode::kSave && size <= UINT32_MAX && m_data.AddData(uint32_t(size), data)) return true;
    SetOverrun();
    return false;
}

bool File::ReadCompressedBuffer(void* data, uint32_t size) {
    uint32_t storedSize = 0;
    *this >> storedSize;
    const uint32_t taken = std::min(storedSize, GetBytesLeft());
    const uint8_t* stored = m_data.GetData() + m_position;
    uint32_t written = size;
    m_position += taken;
    if (taken == storedSize &&
        Compressor::DecompressZLIB(stored, taken, static_cast<uint8_t*>(data), written) && written == size) {
        return true;
    }
    std::memset(data, 0, size);
    SetOverrun();
    return false;
}

bool File::WriteCompressedBuffer(const void* data, uint32_t size) {
    Buffer packed;
    // Somebody plays meanwhile.
    if (!Compressor::CompressZLIB(static_cast<const uint8_t*>(data), size, packed, Compressor::kFast)) {
        SetOverrun();
        return false;
    }
    *this << packed.GetSize();
    return WriteBuffer(packed.GetData(), 1, packed.GetSize());
}

File& File::operator>>(bool& value) {
    uint8_t byte;
    *this >> byte;
    value = byte != 0;
    return *this;
}

File& File::operator<<(const String& text) {
    if (m_binary) *this << text.GetLength();
    WriteBuffer(text.GetText(), 1, text.GetLength());
    return *this;
}

File& File::operator>>(String& text) {
    uint32_t length = 0;
    if (m_binary) *this >> length;
    const uint32_t left = GetBytesLeft();
    const char* start = reinterpret_cast<const char*>(m_data.GetData()) + m_position;
    if (!m_binary) {
        const char* separators = m_separators.GetText();
        const char* end =
            std::find_first_of(start, start + left, separators, separators + m_separators.GetLength());
        length = uint32_t(end - start);
    }
    if (length > left || (!m_binary && left == 0)) SetOverrun();
    text = String(start, length > left ? 0 : length);
    m_position += std::min(length, left);
    // The separator belongs to no text.
    if (!m_binary && length < left) ++m_position;
    return *this;
}

bool File::Exists(const String& path) {
    const FileManager* manager = FileManager::GetInstance();
    if ((manager && manager->FindPakFile(path)) || FileUtils::FileExists(FindLocalFile(path))) return true;
    File file;
    file.m_path = path;
    float progress = 1;
    const bool isCached = file.CallOpenHook(progress);
    if (isCached) GetHooks().close(path);
    return isCached;
}

uint32_t File::GetCRC(const String& path) {
    const FileManager* manager = FileManager::GetInstance();
    const std::shared_ptr<const PakFile> pack = manager ? manager->FindPakFile(path) : nullptr;
    return pack ? pack->GetCRC(path) : 0;
}

void File::SetOpenCacheFileCallback(OpenCacheFileCallback callback, void* owner) {
    if (!callback) return GetHooks().open.Set(nullptr);
    GetHooks().open.Set([=](String& path, Buffer* data, float* progress, uint32_t& offset, uint32_t& size) {
        return callback(path, data, progress, offset, size, owner);
    });
}

void File::SetCloseCacheFileCallback(CloseCacheFileCallback callback, void* owner) {
    if (!callback) return GetHooks().close.Set(nullptr);
    GetHooks().close.Set([=](const String& path) { return callback(path, owner); });
}

}  // namespace Corvane::EngineCore
