#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Video/DVProcessorThread.h"

namespace Corvane::EngineCore {

/// Follows what the camera sees in zones of its picture. They last until the game begins anew.
class DVProcessor final : public KernelDevice, public Allocated<Memory::kGeneral> {
public:
    DVProcessor() { s_instance = this; }
    DVProcessor(const DVProcessor&) = delete;
    DVProcessor& operator=(const DVProcessor&) = delete;
    ~DVProcessor() override { s_instance = nullptr; }

    /// For `Kernel::SetDeviceCreator`.
    static KernelDevice* Create() { return new DVProcessor; }
    /// Null when there is none.
    static DVProcessor* GetInstance() { return s_instance; }

    void Shutdown() override { m_thread.Stop(); }
    void Reset() override { m_thread.RemoveAllZones(); }
    void Pause(bool paused) override { m_thread.Pause(paused); }

    DVProcessorThread& GetThread() { return m_thread; }

private:
    static inline DVProcessor* s_instance = nullptr;

    DVProcessorThread m_thread;
};

}  // namespace Corvane::EngineCore
