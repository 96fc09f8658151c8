#pragma once

#include <mutex>
#include <string>
#include <utility>
#include <vector>

#include "EngineCore/LowLevel/Core/Log.h"

namespace Corvane::Testing {

/// Collects the lines that are logged while it lives, by any thread.
class LogCapture {
public:
    using Line = std::pair<int, std::string>;

    LogCapture() {
        EngineCore::Log::SetCallback([this](int category, const char* text) {
            std::lock_guard lock(m_mutex);
            m_lines.emplace_back(category, text);
        });
    }
    LogCapture(const LogCapture&) = delete;
    LogCapture& operator=(const LogCapture&) = delete;
    ~LogCapture() { EngineCore::Log::SetCallback(nullptr); }

    /// The lines since the last call, each a category and a text.
    std::vector<Line> Take() {
        std::lock_guard lock(m_mutex);
        return std::exchange(m_lines, {});
    }

private:
    std::mutex m_mutex;
    std::vector<Line> m_lines;
};

}  // namespace Corvane::Testing
