#pragma once

#include "samples/Tools/Landscape.h"

namespace Corvane::Testing {

using GameTools::AddLandscape;
using GameTools::LandscapeSize;

}  // namespace Corvane::Testing
