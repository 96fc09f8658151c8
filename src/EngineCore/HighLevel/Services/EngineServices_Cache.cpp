#include "EngineCore/HighLevel/Services/EngineServices.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Sound/SNDDevice.h"

namespace Corvane::EngineCore {

namespace {

/// What the host's service answers for a file; `neutral` without a path or a service.
template <typename Result, typename... Parameters, typename Neutral, typename... Arguments>
Result Call(const std::function<Result(const String&, Parameters...)>& service, Neutral neutral,
            const String& path, const Arguments&... arguments) {
    if (path.IsEmpty()) return Result(neutral);
    if (service) return service(path, arguments...);
    Log::Warning(Log::kGeneral, "Cache system not available...");
    return Result(neutral);
}

/// The ending behind the last four characters' point, in lower case; empty when there is none.
String GetExtension(const String& name) {
    const uint32_t length = name.GetLength();
    return length > 4 && name[length - 4] == '.' ? name.Mid(length - 3).ToLower() : String();
}

}  // namespace

String EngineServices::GetCachePath(const String& name) {
    // Callers may give the whole path.
    const String file = FileUtils::GetPlainName(name.GetText());
    const String extension = GetExtension(file);
    if (extension.IsEmpty() || !FileUtils::StaysInside(file)) {
        Log::WarningF(Log::kDebug, "Cache : invalid file name ( '%s' ) : format must be 'filename.ext'",
                      name.GetText());
        return {};
    }
    const Resource::Type type = ResourceFactory::GetTypeByExtension(extension);
    const String base = file.Left(file.GetLength() - 4);
    if (type != Resource::kNoType) return ResourceFactory::GetFilePath(type, base, extension.GetText());
    if (extension == "scn") return SceneFactory::GetFilePath(base);
    if (extension == "mdo") return ObjectModelFactory::GetFilePath(base);
    return file;
}

String EngineServices::FinishCacheFile(const String& name) {
    const String path = GetCachePath(name), file = FileUtils::GetPlainName(name.GetText());
    const bool isMusic = ResourceFactory::GetTypeByExtension(GetExtension(path)) == Resource::kMusic;
    if (isMusic && SNDDevice::IsAvailable())
        SNDDevice::GetInstance()->FinishRecording(file.Left(file.GetLength() - 4));
    return path;
}

void EngineServices::AddCacheFile(const String& name, const String& url, const String& postData,
                                  bool stream) {
    const String path = FinishCacheFile(name);
    // Only movies can be used while they arrive.
    const bool isMovie = ResourceFactory::GetTypeByExtension(GetExtension(path)) == Resource::kMovie;
    Call(m_host.addCacheFile, 0, path, url, postData, stream && isMovie);
}

bool EngineServices::CreateCacheFile(const String& name, const Buffer& data) {
    return Call(m_host.createCacheFile, false, FinishCacheFile(name), data);
}

bool EngineServices::SendCacheFile(const String& name, const String& url) {
    return Call(m_host.sendCacheFile, false, FinishCacheFile(name), url);
}

bool EngineServices::DeleteCacheFile(const String& name) {
    return Call(m_host.deleteCacheFile, false, FinishCacheFile(name));
}

void EngineServices::PauseCacheFileReceive(const String& name) {
    Call(m_host.pauseCacheFileReceive, 0, GetCachePath(name));
}

void EngineServices::ResumeCacheFileReceive(const String& name) {
    Call(m_host.resumeCacheFileReceive, 0, GetCachePath(name));
}

void EngineServices::CancelCacheFileReceive(const String& name) {
    // A recording is none that is received.
    const String path = FinishCacheFile(name);
    if (Call(m_host.getCacheFileStatus, -1, path) < 1) Call(m_host.deleteCacheFile, false, path);
}

float EngineServices::GetCacheFileStatus(const String& name) {
    return Call(m_host.getCacheFileStatus, -1, GetCachePath(name));
}

float EngineServices::GetCacheFileSendStatus(const String& name) {
    return Call(m_host.getCacheFileSendStatus, -1, GetCachePath(name));
}

bool EngineServices::OpenCacheFile(const String& name, File& file, bool streamed) {
    String path = FinishCacheFile(name);
    if (m_currentGame) path = m_currentGame->GetInnerPath(path);
    return !path.IsEmpty() && file.OpenForLoad(GetWorkPath() + path, true, " ", streamed);
}

bool EngineServices::GetCacheFileProperty(const String& name, uint32_t property, uint32_t& value) {
    File file;
    // Of a film, only the beginning is read.
    if (!OpenCacheFile(name, file, property == kSize)) return false;
    if (property == kSize) {
        value = file.GetTotalSize();
        return true;
    }
    ImageUtils::Header header;
    const ImageUtils::FileFormat* format = ImageUtils::FindFileFormat(file.GetPath());
    if ((property != kWidth && property != kHeight) || !format ||
        !format->readHeader(file.GetStream().GetData(), file.GetSize(), header)) {
        return false;
    }
    value = property == kWidth ? header.width : header.height;
    return true;
}

void EngineServices::ClearCache() {
    if (m_host.clearCache) m_host.clearCache();
}

}  // namespace Corvane::EngineCore
