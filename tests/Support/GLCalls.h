#pragma once

namespace Corvane::Testing {

/// Calls that this program has made so far of the GL functions that set states, bind and upload. The
/// functions are wrapped in GLCalls.cpp.
int GetGLCallCount();

}  // namespace Corvane::Testing
