#pragma once

namespace HarbourLight {

bool BuildTextures();
/// Everything that stands, flies or swims.
bool BuildModels();
/// The bird, with its skeleton and its clips: 0 flies, 1 strains under a load, 2 glides, 3 sits, 4 cheers.
bool BuildGull();
/// "Boat", which sails, and "FishingBoat". They swim at the origin, with their bows to the negative z axis.
bool BuildBoats();
/// What splashes, sparkles and smokes, each a model of its own.
bool BuildParticles();
/// The level "Harbour", as it is before the first floor arrives.
bool BuildScene();
/// The interface "Interface", with an action for each screen.
bool BuildInterface();

}  // namespace HarbourLight
