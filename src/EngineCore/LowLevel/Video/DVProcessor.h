#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Video/DVProcessorThread.h"

namespace Corvane::EngineCore {

/// Follows what the camera sees in zones of its picture. They last until the game begins anew.
class DVProcessor final : public KernelDeviceOf<DVProcessor>, public Allocated<Memory::kGeneral> {
public:
    void Shutdown() override { m_thread.Stop(); }
    void Reset() override { m_thread.RemoveAllZones(); }
    void Pause(bool paused) override { m_thread.Pause(paused); }

    DVProcessorThread& GetThread() { return m_thread; }

private:
    DVProcessorThread m_thread;
};

}  // namespace Corvane::EngineCore
