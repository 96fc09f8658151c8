#pragma once

#include "EngineCore/LowLevel/Resource/Resource.h"

namespace Corvane::EngineCore {

/// A resource that games may name, but that tells nothing: the tree's cursor shapes are the window's.
class HUDCursor final : public Allocated<Memory::kGeneral>, public Resource {
public:
    static Ref<HUDCursor> Create();

    /// Nothing is there to load, so that it always fails.
    bool Load() override { return false; }
    /// Writes an empty file.
    bool Save() override;

private:
    HUDCursor();
};

}  // namespace Corvane::EngineCore
