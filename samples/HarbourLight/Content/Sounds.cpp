#include "Sounds.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "EngineCore/HighLevel/Sound/SoundBank.h"
#include "GameBuilder.h"
#include "Tools/SoundWave.h"

namespace HarbourLight {

using namespace GameTools;

namespace {

const Instrument kPluck = {{{1, 1}, {2, 0.5f}, {3, 0.25f}, {4, 0.12f}, {5, 0.06f}}, 0.004f, 0.7f, 0.8f};
const Instrument kBass = {{{1, 1}, {2, 0.6f}, {3, 0.25f}, {4, 0.08f}}, 0.012f, 0.9f, 0.7f};
const Instrument kPad = {{{0.998f, 0.3f}, {1.002f, 0.7f}, {2.003f, 0.15f}, {3, 0.06f}}, 0.7f, 0.6f};
const Instrument kChime = {{{1, 1}, {2, 0.08f}, {4, 0.25f}, {10, 0.05f}}, 0.002f, 0.4f, 0.7f};
const Instrument kVibraphone = {{{1, 1}, {2, 0.1f}, {4, 0.2f}}, 0.004f, 1.2f, 1};
const Instrument kKalimba = {{{1, 1}, {2, 0.1f}, {3, 0.15f}, {5.4f, 0.1f}}, 0.003f, 0.25f, 0.7f};
const Instrument kGlow = {{{0.998f, 0.3f}, {1.002f, 0.7f}, {2, 0.2f}, {3, 0.08f}}, 1.5f, 0.6f};
const Instrument kBrass = {
    {{0.5f, 0.3f}, {1, 0.8f}, {1.003f, 0.4f}, {2, 1}, {3, 0.3f}, {4.1f, 0.2f}}, 0.002f, 0.6f, 0.3f};
const Instrument kOcarina = {{{1, 1}, {2, 0.1f}, {3, 0.2f}, {5, 0.03f}}, 0.03f, 0.12f, 0, -1, -2};
const Instrument kGull = {{{1, 0.6f}, {2, 1}, {3, 0.7f}, {4, 0.25f}, {5, 0.15f}}, 0.03f, 0.06f, 0, -7, -14};
const Instrument kThud = {{{1, 1}, {2, 0.5f}, {3, 0.15f}}, 0.006f, 0.12f, 0.3f, 5};
const Instrument kStone = {{{1, 1}, {2.1f, 0.4f}, {3.3f, 0.2f}}, 0.002f, 0.08f, 0.5f, 9};
const Instrument kDrop = {{{1, 1}, {2, 0.1f}}, 0.004f, 0.025f, 0, 0, 90};
const Instrument kRubble = {{}, 0.002f, 0.04f};
const Instrument kSpray = {{}, 0.02f, 0.2f, 0, 12, -12};
const Instrument kWing = {{}, 0.09f, 0.07f, 0, -7};
const Instrument kSurf = {{}, 2.2f, 1.1f};

struct Note {
    const Instrument& instrument;
    const char* pitch;
    float time = 0;
    float volume = 1;
    float duration = 0;
};

struct Recipe {
    const char* name;
    float peak;  ///< the loudest sample
    float echoes;
    std::vector<Note> notes;
    /// In seconds, for a sound that goes on and on.
    float loop = 0;
};

/// In the order of their numbers. All tones are from the scale D E F# A B, which suits every chord of the
/// musics.
const Recipe kRecipes[] = {
    {"Land", 0.36f, 0.05f, {{kThud, "D3"}, {kThud, "D4", 0.015f, 0.8f}, {kRubble, "A4", 0, 0.4f}}},
    {"Chime1", 0.26f, 0.08f, {{kChime, "D5"}}},
    {"Chime2", 0.26f, 0.08f, {{kChime, "E5"}}},
    {"Chime3", 0.26f, 0.08f, {{kChime, "F#5"}}},
    {"Chime4", 0.26f, 0.08f, {{kChime, "A5"}}},
    {"Chime5", 0.26f, 0.08f, {{kChime, "B5"}}},
    {"Chime6", 0.26f, 0.08f, {{kChime, "D6"}}},
    {"Chime7", 0.26f, 0.08f, {{kChime, "E6"}}},
    {"Chime8",
     0.26f,
     0.08f,
     {{kChime, "A5", 0, 0.5f},
      {kChime, "D6", 0.07f, 0.6f},
      {kChime, "F#6", 0.14f},
      {kChime, "A6", 0.28f, 0.6f}}},
    {"Crumble",
     0.28f,
     0.05f,
     {{kRubble, "D5", 0, 0.7f},
      {kStone, "B3", 0, 0.4f},
      {kRubble, "A5", 0.07f, 0.5f},
      {kRubble, "E5", 0.12f, 0.8f},
      {kStone, "E4", 0.13f, 0.3f},
      {kRubble, "B5", 0.2f, 0.4f},
      {kRubble, "F#5", 0.26f, 0.5f},
      {kStone, "A3", 0.27f, 0.25f},
      {kRubble, "D6", 0.37f, 0.25f},
      {kRubble, "A5", 0.46f, 0.2f}}},
    {"Splash",
     0.27f,
     0.05f,
     {{kDrop, "D4"},
      {kSpray, "D6", 0.03f, 1.5f},
      {kDrop, "F#5", 0.22f, 0.2f},
      {kDrop, "B5", 0.31f, 0.15f},
      {kDrop, "A5", 0.45f, 0.1f}}},
    {"Cry",
     0.22f,
     0.08f,
     {{kGull, "D5", 0, 0.7f, 0.04f},
      {kGull, "D5", 0.2f, 0.8f, 0.04f},
      {kGull, "F#5", 0.4f, 1, 0.2f},
      {kGull, "B4", 0.8f, 0.5f}}},
    {"Lamp",
     0.23f,
     0.08f,
     {{kGlow, "D3", 0, 1, 0.5f},
      {kGlow, "A3", 0, 1, 0.5f},
      {kGlow, "D4", 0, 0.7f, 0.5f},
      {kGlow, "A4", 0, 0.6f, 0.5f},
      {kGlow, "D5", 0.1f, 0.4f, 0.5f},
      {kGlow, "F#5", 0.2f, 0.4f, 0.5f},
      {kChime, "D6", 1.3f, 0.3f},
      {kChime, "A6", 1.5f, 0.2f}}},
    {"Bell", 0.2f, 0.3f, {{kBrass, "D5"}}},
    {"Tap", 0.2f, 0.02f, {{kStone, "A5"}}},
    {"Whoosh", 0.3f, 0, {{kWing, "D5"}, {kWing, "B4", 0.22f, 0.7f}, {kWing, "A4", 0.44f, 0.4f}}},
    {"Wider",
     0.24f,
     0.08f,
     {{kKalimba, "A4"}, {kKalimba, "D5", 0.09f}, {kKalimba, "F#5", 0.18f}, {kKalimba, "B5", 0.27f}}},
    {"Miss",
     0.19f,
     0.1f,
     {{kOcarina, "D5", 0, 0.8f, 0.1f}, {kOcarina, "B4", 0.25f, 0.9f, 0.1f}, {kOcarina, "A4", 0.5f, 1, 0.3f}}},
    {"Sea", 0.05f, 0, {{kSurf, "D5"}, {kSurf, "A5", 3.2f, 0.7f}, {kSurf, "F#5", 6.1f, 0.8f}}, 9},
    {"BellA", 0.2f, 0.3f, {{kBrass, "A4"}}},
    {"BellB", 0.2f, 0.3f, {{kBrass, "B4"}}},
    {"BellE", 0.2f, 0.3f, {{kBrass, "E5"}}},
    {"BellF", 0.2f, 0.3f, {{kBrass, "F#5"}}},
};
static_assert(std::size(kRecipes) == kSoundCount);

struct Song {
    const char* name;
    const Instrument& melody;
    /// How loud the plucked chords are.
    float plucks;
};

const Song kSongs[] = {{"Harbour", kPluck, 0.3f}, {"Night", kVibraphone, 0}};

/// In semitones, of a name like "F#5"; -1 when there is no such note.
int GetPitch(const std::string& name) {
    constexpr std::string_view kSemitones = "C D EF G A B";
    const size_t semitone = kSemitones.find(name[0]);
    const bool isSharp = name.size() > 2 && name[1] == '#';
    if (semitone == kSemitones.npos || name.size() != (isSharp ? 3 : 2) || !std::isdigit(name.back()))
        return -1;
    return 12 * (name.back() - '0' + 1) + int(semitone) + isSharp;
}

/// The same note in the octave that begins with the lowest pitch.
int Fold(int pitch, int lowest) {
    return lowest + (pitch + 120 - lowest) % 12;
}

/// A line like "D/F#  A4 - B4 - E5 -".
struct Bar {
    std::vector<int> chord;
    int bass;
    std::array<int, 6> melody;  ///< -1: the last note rings on

    bool Read(const std::string& line) {
        static const std::map<std::string, std::vector<int>> kChords = {
            {"", {0, 4, 7}},        {"m", {0, 3, 7}},      {"6", {0, 4, 7, 9}},
            {"add9", {0, 2, 4, 7}}, {"m7", {0, 3, 7, 10}}, {"7sus", {0, 5, 7, 10}},
        };
        std::istringstream words(line);
        std::string word;
        words >> word;
        const std::string name = word.substr(0, word.find('/'));
        const std::string root = name.substr(0, name.find_first_not_of("ABCDEFG#"));
        const int lowest = GetPitch(root + '0');
        bass = name == word ? lowest : GetPitch(word.substr(name.size() + 1) + '0');
        const auto steps = kChords.find(name.substr(root.size()));
        if (lowest < 0 || bass < 0 || steps == kChords.end()) return false;
        for (const int step : steps->second) chord.push_back(lowest + step);
        for (int& note : melody) {
            if (!(words >> word)) return false;
            note = GetPitch(word);
            if (note < 0 && word != "-") return false;
        }
        return !(words >> word);
    }
};

bool BuildMusic(const Song& song, const std::filesystem::path& folder) {
    float tempo = 0;
    std::vector<Bar> bars;
    std::ifstream lines(folder / "Content" / (std::string(song.name) + ".txt"));
    for (std::string line; std::getline(lines, line);) {
        if (line.empty() || line[0] == '#' || std::sscanf(line.c_str(), "tempo %f", &tempo) == 1) continue;
        if (!bars.emplace_back().Read(line)) {
            std::fprintf(stderr, "%s.txt: this is no bar: %s\n", song.name, line.c_str());
            return false;
        }
    }
    if (!(tempo >= 20 && tempo <= 400) || bars.empty()) {
        std::fprintf(stderr, "%s.txt: it has no bars, or no tempo between 20 and 400\n", song.name);
        return false;
    }

    const float beat = 60 / tempo, length = 3 * beat;
    SoundWave wave(length * float(bars.size()));
    float time = 0;
    for (const Bar& bar : bars) {
        wave.Play(kBass, time, Fold(bar.bass, GetPitch("E2")), 0.5f);
        std::vector<int> chord;
        for (const int pitch : bar.chord) chord.push_back(Fold(pitch, GetPitch("A3")));
        std::sort(chord.begin(), chord.end());
        for (const int pitch : chord) wave.Play(kPad, time, pitch, 0.12f, length - kPad.attack);
        // Two on the second beat, the others on the third.
        for (size_t i = 0; i < chord.size(); ++i)
            wave.Play(kPluck, time + float(1 + i / 2) * beat + 0.04f * float(i % 2), chord[i], song.plucks);
        for (size_t i = 0; i < bar.melody.size(); ++i) {
            if (bar.melody[i] >= 0)
                wave.Play(song.melody, time + float(i) * beat / 2, bar.melody[i], i == 0 ? 0.7f : 0.55f);
        }
        time += length;
    }
    wave.AddEchoes(0.04f);
    wave.SetPeak(0.15f);
    return wave.Save(Resource::kMusic, song.name, 0.1f);
}

bool BuildSound(const Recipe& recipe) {
    SoundWave wave(recipe.loop > 0 ? recipe.loop : 7);
    for (const Note& note : recipe.notes)
        wave.Play(note.instrument, note.time, GetPitch(note.pitch), note.volume, note.duration);
    wave.AddEchoes(recipe.echoes);
    wave.SetPeak(recipe.peak);
    if (recipe.loop == 0) wave.Trim();
    // Noise is large, and hides what is wrong with it.
    return wave.Save(Resource::kSound, recipe.name, recipe.loop == 0 ? 0.2f : -0.1f);
}

}  // namespace

bool BuildSounds(const std::filesystem::path& folder) {
    const Ref<SoundBank> bank = MakeResource<SoundBank>(Resource::kSoundBank, "Game");
    bool succeeded = true;
    for (uint32_t i = 0; i < kSoundCount; ++i) {
        succeeded &= BuildSound(kRecipes[i]);
        bank->SetSound(i, MakeResource<SNDSound>(Resource::kSound, kRecipes[i].name));
    }
    // The boats ring how the musics begin.
    uint32_t boat = kBoat1;
    for (const Sound bell : {kBellA, kBellB, kBellE, kBell, kBellB, kBell, kBellF, kBellE})
        bank->SetSound(boat++, bank->GetSound(bell));
    for (const Song& song : kSongs) succeeded &= BuildMusic(song, folder);
    return succeeded && bank->Save();
}

}  // namespace HarbourLight
