#pragma once

#include "EngineCore/LowLevel/Core/File.h"

namespace Corvane::EngineCore {

/// A section of a file that nobody here can read yet. It is written back as it was.
class StoredSection {
public:
    bool Load(File& file);
    bool Save(File& file) const;
    const Buffer& GetContent() const { return m_content; }
    Buffer& GetContent() { return m_content; }

private:
    Buffer m_content;
};

}  // namespace Corvane::EngineCore
