#include "EngineCore/LowLevel/Sound/SNDVoice.h"

#include <optional>
#include <random>

#include "tests/Support/SoundTest.h"

namespace Corvane::EngineCore {
namespace {

using testing::Each;
using testing::ElementsAre;
using Testing::GetSharpestBend;
using Testing::Samples;
using Testing::Tone;
using Testing::Wave;

constexpr uint32_t kRate = 11025;
constexpr double kPitch = 441;
/// How loud a voice is when half of the highest volume was spoken.
constexpr double kLoudness = 0.5 * 43086 / 65536;

/// Speaks into a microphone and sends what it hears.
class Speaker {
public:
    explicit Speaker(Wave wave, uint32_t rate = kRate) : m_recorder(rate), m_wave(std::move(wave)) {}

    /// Gives the messages of the next seconds. It looks for them as often as a game has frames.
    std::vector<Buffer> Speak(double seconds) {
        std::vector<Buffer> messages;
        for (m_time += seconds; m_count < m_time * m_recorder.GetFrequency();) {
            int16_t samples[50];
            for (int16_t& sample : samples)
                sample = int16_t(m_wave(double(m_count++) / m_recorder.GetFrequency()) * 32767);
            m_recorder.Add(samples, uint32_t(std::size(samples)));
            Buffer message;
            if (m_recorder.Take(message)) messages.push_back(std::move(message));
        }
        return messages;
    }

private:
    SNDVoiceRecorder m_recorder;
    const Wave m_wave;
    double m_time = 0;
    int m_count = 0;
};

/// Of a tone whose pitch may be a little off, from 0 to 1.
double GetVolume(const Samples& samples) {
    double sum = 0;
    for (const int16_t sample : samples) sum += double(sample) * sample;
    return std::sqrt(2 * sum / double(samples.size())) / 32767;
}

std::span<const uint8_t> GetBytes(const Buffer& message) {
    return {message.GetData(), message.GetSize()};
}

SNDVoiceCodec::Samples Decode(const Buffer& message) {
    return SNDVoiceCodec::Decode(GetBytes(message));
}

TEST(SNDVoiceCodecTest, WritesWhatOtherPlayersRead) {
    SNDVoiceCodec codec;
    Buffer message;
    const int16_t samples[] = {0, 100, 100, -200};
    codec.Encode(samples, message);
    EXPECT_THAT(GetBytes(message), ElementsAre(0x55, 0, 0, 0, 0x07, 0x7F));
    const SNDVoiceCodec::Samples decoded = Decode(message);
    EXPECT_THAT(std::span(decoded.begin(), decoded.end()), ElementsAre(0, 12, 42, -21));

    // The next header says where the last message has ended.
    message.Empty(true);
    codec.Encode(std::vector<int16_t>(1024, int16_t(-21)), message);
    EXPECT_EQ(message.GetSize(), 520u);
    EXPECT_THAT(GetBytes(message).first(4), ElementsAre(0x55, 24, 0xEB, 0xFF));
    EXPECT_EQ(message.GetData()[260], 0x55);
    EXPECT_EQ(Decode(message).GetCount(), 1024u);
}

TEST(SNDVoiceRecorderTest, TakesWholeBlocks) {
    SNDVoiceRecorder recorder(kRate);
    Buffer message;
    const std::vector<int16_t> samples(kRate * 3, 1000);
    recorder.Add(samples.data(), 0);
    EXPECT_FALSE(recorder.Take(message));
    recorder.Add(samples.data(), 1500);
    EXPECT_TRUE(recorder.Take(message));
    EXPECT_EQ(message.GetSize(), 520u);
    // 476 remain, and as many as make a block aren't enough.
    recorder.Add(samples.data(), 548);
    EXPECT_FALSE(recorder.Take(message));
    recorder.Add(samples.data(), 1);
    EXPECT_TRUE(recorder.Take(message));

    // Whoever comes late gets the last second.
    recorder.Add(samples.data(), kRate * 3);
    message.Empty(true);
    while (recorder.Take(message)) {
    }
    EXPECT_NEAR(Decode(message).GetCount(), kRate, 1024);
}

TEST(SNDVoiceRecorderTest, LeavesOutWhatIsAlwaysHeard) {
    std::minstd_rand random;
    const auto speak = [&](double time) {
        const double hiss = std::uniform_real_distribution(-0.02, 0.02)(random);
        return std::fmod(time, 2) < 1 ? hiss : hiss + Tone(kPitch)(time);
    };
    Speaker speaker(speak);
    speaker.Speak(10);
    for (const bool isPause : {true, false, true, false}) {
        const std::vector<Buffer> messages = speaker.Speak(1);
        // Those at the edges hold some of both.
        for (size_t i = 2; i + 2 < messages.size(); ++i)
            EXPECT_EQ(SNDVoiceQueue::IsSilent(Decode(messages[i])), isPause);
    }
}

/// The mixer takes its blocks by a clock of its own.
TEST(SNDVoiceQueueTest, FollowsTheSpeakersClock) {
    for (const double clock : {0.995, 1.005}) {
        SCOPED_TRACE(clock);
        Speaker speaker(Tone(kPitch));
        speaker.Speak(0.1);
        std::optional<SNDVoiceQueue> queue;
        constexpr double kBlockSeconds = double(SNDSource::kBlock) / SNDSource::kFrequency;
        Samples all;
        for (double time = 0; time < 120; time += kBlockSeconds) {
            for (const Buffer& message : speaker.Speak(kBlockSeconds * clock)) {
                const SNDVoiceCodec::Samples samples = Decode(message);
                if (!queue)
                    queue.emplace(kRate, samples);
                else
                    ASSERT_TRUE(queue->Add(samples)) << "dry after " << time;
            }
            if (!queue) continue;
            Samples block(SNDSource::kBlock);
            ASSERT_EQ(queue->Read(block.data(), SNDSource::kBlock), block.size()) << "dry after " << time;
            all.insert(all.end(), block.begin(), block.end());
        }
        // What still waits is neither more nor less than in the beginning.
        uint32_t rest = 0;
        int16_t sample;
        while (queue->Read(&sample, 1) == 1) ++rest;
        EXPECT_NEAR(double(rest) / SNDSource::kFrequency, 0.2, 0.1);
        const Samples end(all.end() - SNDSource::kFrequency, all.end());
        EXPECT_NEAR(GetVolume(end), kLoudness, 0.01);
        EXPECT_LT(GetSharpestBend(end), 1000);
    }
}

TEST(SNDVoiceQueueTest, CatchesUpInPauses) {
    const auto speak = [](double time) { return std::fmod(time, 2) < 1 ? Tone(kPitch)(time) : 0; };
    Speaker speaker(speak);
    SNDVoiceQueue queue(kRate, Decode(speaker.Speak(0.1)[0]));
    const auto add = [&](double seconds) {
        for (const Buffer& message : speaker.Speak(seconds)) EXPECT_TRUE(queue.Add(Decode(message)));
    };
    // All at once, after a link was slow.
    add(0.8);
    Samples block(SNDSource::kBlock);
    for (int i = 0; i < 60; ++i) {
        queue.Read(block.data(), SNDSource::kBlock);
        add(double(SNDSource::kBlock) / SNDSource::kFrequency);
    }
    uint32_t rest = 0;
    while (queue.Read(block.data(), 1) == 1) ++rest;
    EXPECT_LT(rest, SNDSource::kFrequency / 2);
}

class SNDVoiceTest : public Testing::SoundTest {
protected:
    SNDVoice voice;
};

TEST_F(SNDVoiceTest, IsHeardFromWhereTheSpeakerIs) {
    for (const uint32_t rate : {5000u, 8000u, 11025u, 22050u, 44100u}) {
        SCOPED_TRACE(rate);
        for (const float distance : {0.0f, 2.0f}) {
            Speaker speaker(Tone(kPitch), rate);
            voice.SetPlacement({{distance, 0, 0}, 1, 1});
            for (const Buffer& message : speaker.Speak(0.9)) voice.Play(GetBytes(message), rate);
            const Samples samples = Listen(0.9);
            EXPECT_NEAR(GetVolume({samples.end() - 4096, samples.end()}),
                        kLoudness / std::max(1.0f, distance), 0.03);
            // Then it is over, and can begin anew.
            Listen(0.6);
            EXPECT_THAT(Listen(0.1), Each(0));
        }
    }
}

TEST_F(SNDVoiceTest, SurvivesWhatIsNoVoice) {
    std::minstd_rand random;
    for (int i = 0; i < 3000; ++i) {
        std::vector<uint8_t> message(random() % 600);
        for (uint8_t& byte : message) byte = uint8_t(random() >> 8);
        // Looks like a header whose step is none.
        if (i % 3 == 0 && message.size() > 1) message[0] = message[1] = 0x55 + i % 2;
        const uint32_t rates[] = {0, 1, 5000, 11025, 65535};
        voice.Play(message, rates[i / 100 % 5]);
        if (i % 20 == 0) Listen(0.05);
    }
    // A real one is heard all the same, also after the device has gone and come back.
    for (const bool isAnew : {false, true}) {
        if (isAnew) {
            Shutdown();
            voice.Play({}, kRate);
            EXPECT_TRUE(device.Init());
        }
        Listen(2);
        Speaker speaker(Tone(kPitch));
        for (const Buffer& message : speaker.Speak(0.9)) voice.Play(GetBytes(message), kRate);
        Listen(0.4);
        EXPECT_NEAR(GetVolume(Listen(0.3)), kLoudness, 0.03);
    }
}

}  // namespace
}  // namespace Corvane::EngineCore
