#pragma once

#include <filesystem>

namespace HarbourLight {

/// The numbers of the sounds in the bank "Game".
enum Sound {
    kLand,
    /// Perfect landings: each of the eight is higher than the one before.
    kChime1,
    kChime8 = kChime1 + 7,
    kCrumble,
    kSplash,
    kCry,
    kLamp,
    kBell,
    kTap,
    kWhoosh,
    kWider,
    kMiss,
    /// The waves, to be played in a loop.
    kSea,
    kBellA,
    kBellB,
    kBellE,
    kBellF,
    kSoundCount,
    /// The bells once more, one for each of the eight boats: a number plays only once at a time.
    kBoat1 = kSoundCount,
};

/// The sounds, their bank, and the musics "Harbour" and "Night", which are written down in the game's folder.
bool BuildSounds(const std::filesystem::path& folder);

}  // namespace HarbourLight
