#pragma once

#include <functional>
#include <string>

namespace Corvane::Testing {

/// Sound files of one second, made of a wave between -1 and 1 over the time in seconds.
using Wave = std::function<double(double time)>;
std::string MakeWav(const Wave& wave, int frequency = 22050, int channels = 1, double seconds = 1);
std::string MakeOgg(const Wave& wave, int frequency = 22050, int channels = 1, double seconds = 1);
/// Of another format, such as libsndfile's `SF_FORMAT_FLAC | SF_FORMAT_PCM_16`.
std::string MakeOther(int format, const Wave& wave);

/// For an Ogg file that was changed, so that it counts as whole.
void UpdateCheckSums(std::string& file);

/// A sine at half of the full loudness.
Wave Tone(double pitch);

}  // namespace Corvane::Testing
