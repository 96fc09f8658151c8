#pragma once

namespace Corvane::EngineCore::EditionTools {

/// Programs that edit scenes call this before they start the kernel as an editor. Players don't, and so none
/// of the tools is part of them.
void Install();

}  // namespace Corvane::EngineCore::EditionTools
