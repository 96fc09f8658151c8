#pragma once

#include "EngineCore/LowLevel/Core/KernelDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// Shows web pages in the interface, each in an instance with a number of its own. This one has nothing to
/// draw them with, so it says no to everything; a program that embeds the player may have one that can.
class WEBBrowser : public KernelDeviceOf<WEBBrowser>, public Allocated<Memory::kGeneral> {
public:
    bool Init() override { return false; }

    /// The size is that of the page, in pixels.
    virtual bool CreateInstance(uint16_t& /*instance*/, uint16_t /*width*/, uint16_t /*height*/) {
        return false;
    }
    virtual void DestroyInstance(uint16_t) {}
    virtual bool OpenURL(uint16_t, const String&) { return false; }
    virtual bool GoBack(uint16_t) { return false; }
    virtual bool GoForward(uint16_t) { return false; }
    virtual bool GoHome(uint16_t) { return false; }
    virtual bool Refresh(uint16_t) { return false; }
    /// With the page as it is now; null when there is nothing to see.
    virtual GFXTexture* GetTexture(uint16_t) { return nullptr; }
};

}  // namespace Corvane::EngineCore
