#pragma once

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

/// The bytes of a film in their order. A long file on disk, and one that is still arriving from the web, are
/// there only in part: what has been read makes room for what follows.
class MOVFile {
public:
    /// Whoever opens the film opens this, streamed.
    File file;

    /// Gives fewer bytes than wanted when no more are there.
    uint32_t Read(void* to, uint32_t size);
    /// Whether more will come. To be asked before a reading, so that the last bytes aren't missed.
    bool IsGrowing() const { return file.IsStreaming(); }
    /// Back to the first byte. False when the file has gone.
    bool Rewind();
    /// Of a download, how much of the room for what follows is filled, from 0 to 1.
    float GetBufferedShare();

private:
    bool m_isPartial = false;
    uint32_t m_cursor = 0;
};

}  // namespace Corvane::EngineCore
