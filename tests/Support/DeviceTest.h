#pragma once

#include <memory>

#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "tests/Support/GLTest.h"
#include "tests/Support/LogCapture.h"

namespace Corvane::Testing {

/// Fixture of tests that draw with the engine's graphics device, which each test gets anew.
class DeviceTest : public GLTest {
protected:
    void SetUp() override {
        GLTest::SetUp();
        if (!GetWindow()) return;
        device = std::make_unique<EngineCore::GFXDevice>();
        ASSERT_TRUE(device->Init({0, 0, kWidth, kHeight, false, GetWindow()}));
        device->SetupViewport(1);
        log.Take();
    }
    void TearDown() override {
        GLTest::TearDown();
        device.reset();
    }

    static EngineCore::GFXDeviceContext& GetContext() { return *EngineCore::GFXDeviceContext::GetCurrent(); }

    /// What was logged since the device started.
    LogCapture log;
    std::unique_ptr<EngineCore::GFXDevice> device;
};

}  // namespace Corvane::Testing
