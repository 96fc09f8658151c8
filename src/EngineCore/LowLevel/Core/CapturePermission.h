#pragma once

#include <functional>

namespace Corvane::EngineCore {

/// Whether the running game may see and hear who plays it. Devices ask before they open a camera or a
/// microphone.
class CapturePermission {
public:
    /// For whoever can ask the user. Without a question, every game may.
    static void SetQuestion(std::function<bool()> question) { s_question = std::move(question); }
    static bool Get() { return !s_question || s_question(); }

private:
    static inline std::function<bool()> s_question;
};

}  // namespace Corvane::EngineCore
