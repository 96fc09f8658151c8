#pragma once

namespace Corvane::Testing {

/// Calls that this program has made so far of the GL functions that set states, bind, upload and draw. The
/// functions are wrapped in GLCalls.cpp.
int GetGLCallCount();
/// Those of them that chose another program, which costs more than most.
int GetProgramChangeCount();
/// Pictures that windows have shown.
int GetSwapCount();
/// Keeps these calls from the GL, to tell the engine's time from the driver's.
void SilenceGL(bool silent);
/// Lets this GPU pass for a smaller one, which links no program with more uniforms. 0 for its own limit.
void SetMaxUniforms(int count);

}  // namespace Corvane::Testing
