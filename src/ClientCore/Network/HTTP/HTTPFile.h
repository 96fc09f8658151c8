#pragma once

#include <functional>

#include "ClientCore/Network/HTTP/HTTPConsumer.h"
#include "EngineCore/LowLevel/Core/Buffer.h"

namespace Corvane::ClientCore {

/// Puts a body into a file. It grows as a part beside the old file, and takes its place when it is whole.
class HTTPFile : public HTTPConsumer {
public:
    /// What stands in the file before the body, made from the answer's head on the network's thread.
    using Header = std::function<EngineCore::Buffer(const HTTPResponse& response)>;

    explicit HTTPFile(const EngineCore::String& path, Header header = nullptr);
    ~HTTPFile() override { End(false); }

    /// Where the file grows. It may be read meanwhile, as far as the header and what the request counts as
    /// received. Each has a name of its own, so that two players may load the same file, and is locked by
    /// `flock`: one without a lock was left behind by a crash.
    const EngineCore::String& GetPartPath() const { return m_partPath; }

    Answer Begin(const HTTPResponse& response, uint32_t offset) override;
    Answer Write(const uint8_t* data, uint32_t size) override;
    bool End(bool isComplete) override;

private:
    const EngineCore::String m_path;
    EngineCore::String m_partPath;
    const Header m_header;
    int m_file = -1;
};

}  // namespace Corvane::ClientCore
