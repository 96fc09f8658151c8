#include "ClientCore/Cache/CacheFileHeader.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <ctime>

#include "ClientCore/Network/HTTP/HTTPClient.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Sha1.h"

namespace Corvane::ClientCore {

using namespace EngineCore;

namespace {

constexpr char kWebFileTag[] = "QMC2";
constexpr char kSiteSeparator[] = "\n\n";
constexpr uint32_t kTagSize = 4;
constexpr uint32_t kDayOffset = 4;
constexpr uint32_t kSizeOffset = 8;
constexpr uint32_t kTextsOffset = 10;

int32_t GetToday() {
    const std::time_t now = std::time(nullptr);
    std::tm date;
    return localtime_r(&now, &date) ? date.tm_yday : 0;
}

/// Addresses may hold a password or a key, and the header has not much room.
String Shorten(const String& text) {
    constexpr uint32_t kMaxLength = 60;
    const bool isPlain = text.GetLength() <= kMaxLength && !text.Contains("\n");
    return isPlain && HTTPClient::GetPublicPart(text) == text ? text : Sha1::Compute(text);
}

}  // namespace

CacheFileHeader::CacheFileHeader(const String& newSource, const HTTPResponse& response)
    : kind(kWebFile),
      source(newSource),
      site(ShortenSite(response.site)),
      lastModified(response.GetField("Last-Modified")),
      eTag(response.GetField("ETag")),
      // Of a compressed body it is another length than the file's.
      contentLength(response.IsCompressed() ? String() : response.GetField("Content-Length")) {}

String CacheFileHeader::ShortenSite(const String& site) {
    const String text = Shorten(site);
    return text == site ? text : "https://" + text;
}

CacheFileHeader::CacheFileHeader(const String& path) {
    uint32_t fileSize;
    Buffer head;
    if (!FileUtils::GetFileSize(path, fileSize) || !head.LoadFromFile(path.GetText(), 0, kMaxSize) ||
        head.GetSize() < kTagSize) {
        return;
    }
    if (std::memcmp(head.GetData(), kGameFileTag, kTagSize) == 0) {
        kind = kGameFile;
        size = kTagSize;
    } else if (std::memcmp(head.GetData(), kWebFileTag, kTagSize) == 0) {
        if (Decode(head, fileSize))
            kind = kWebFile;
        else
            *this = CacheFileHeader();
    }
}

bool CacheFileHeader::Decode(const Buffer& head, uint32_t fileSize) {
    if (head.GetSize() <= kTextsOffset) return false;
    const uint8_t* data = head.GetData();
    std::memcpy(&day, data + kDayOffset, sizeof(int32_t));
    uint16_t end;
    std::memcpy(&end, data + kSizeOffset, sizeof(end));
    if (end <= kTextsOffset || end > head.GetSize() || data[end - 1] != '\n') return false;

    uint32_t next = kTextsOffset;
    for (String* text : {&source, &lastModified, &eTag, &contentLength}) {
        const uint32_t length = data[next++];
        if (next + length >= end) return false;
        *text = String(reinterpret_cast<const char*>(data + next), length);
        next += length;
        // Other players keep the blank behind the field's name.
        while (text->BeginsBy(" ")) text->RemoveData(0, 1);
    }
    const int separator = source.FindLast(kSiteSeparator);
    if (separator >= 0) {
        site = source.Mid(uint32_t(separator) + 2);
        source = source.Left(uint32_t(separator));
    }
    size = end;
    // One that is cut off has another length.
    return next + 1 == end &&
           (contentLength.IsEmpty() || std::strtoul(contentLength.GetText(), nullptr, 10) == fileSize - end);
}

Buffer CacheFileHeader::Encode() const {
    Buffer result;
    const int32_t today = GetToday();
    result.AddData(kTagSize, kWebFileTag);
    result.AddData(sizeof(today), &today);
    result.AddData(sizeof(uint16_t), nullptr);
    // Only servers' own texts can be too long, and the file is of use without them.
    uint32_t room = kMaxSize - kTextsOffset - 5;
    const String origin = site.IsEmpty() ? source : source + kSiteSeparator + site;
    for (const String* text : {&origin, &lastModified, &eTag, &contentLength}) {
        const auto length = uint8_t(text->GetLength() <= room ? text->GetLength() : 0);
        result.AddData(1, &length);
        result.AddData(length, text->GetText());
        room -= length;
    }
    result.AddData(1, "\n");
    const auto end = uint16_t(result.GetSize());
    result.WriteDataAt(sizeof(end), &end, kSizeOffset);
    return result;
}

String CacheFileHeader::GetSource(const String& name, const String& url) {
    return name == url ? Shorten(url) : Shorten(name) + "\n" + Shorten(url);
}

bool CacheFileHeader::HasName(const String& name) const {
    // Under an address, only what came from there counts.
    const bool isAddress = name.Contains("://");
    return source == Shorten(name) || (!isAddress && source.BeginsBy(Shorten(name) + "\n"));
}

bool CacheFileHeader::IsTooOld() const {
    constexpr int64_t kMaxDays = 30, kYear = 365;
    // Days wrap around at the end of a year. One ahead is as near as one before: the date may go back.
    const int64_t distance = std::abs(int64_t(GetToday()) - day);
    return std::min(distance, std::abs(kYear - distance)) > kMaxDays;
}

void CacheFileHeader::Renew(const String& path) {
    const int32_t today = GetToday();
    const int file = open(path.GetText(), O_WRONLY | O_CLOEXEC);
    if (file < 0) return;
    // Should it fail, the file only counts as older than it is.
    [[maybe_unused]] const ssize_t written = pwrite(file, &today, sizeof(today), kDayOffset);
    close(file);
}

}  // namespace Corvane::ClientCore
