#pragma once

#include <fcntl.h>
#include <gmock/gmock.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cmath>
#include <cstdlib>
#include <functional>
#include <map>
#include <numbers>
#include <string>
#include <thread>
#include <vector>

#include "EngineCore/LowLevel/Sound/SNDDevice.h"
#include "EngineCore/LowLevel/Sound/SNDMusic.h"
#include "EngineCore/LowLevel/Sound/SNDSound.h"
#include "tests/Support/LogCapture.h"
#include "tests/Support/ResourceFolder.h"
#include "tests/Support/SoundFiles.h"

namespace Corvane::Testing {

/// Samples as they come out of the device.
using Samples = std::vector<int16_t>;

/// How loud a pitch is, from 0 to 1.
inline double GetLoudness(const Samples& samples, double pitch) {
    double sine = 0, cosine = 0, weight = 0;
    for (size_t i = 0; i < samples.size(); ++i) {
        const double turn = 2 * std::numbers::pi * double(i);
        const double window = 1 - std::cos(turn / double(samples.size()));
        sine += window * samples[i] * std::sin(turn * pitch / EngineCore::SNDSource::kFrequency);
        cosine += window * samples[i] * std::cos(turn * pitch / EngineCore::SNDSource::kFrequency);
        weight += window;
    }
    return 2 * std::hypot(sine, cosine) / weight / 32767;
}

/// The sharpest bend of the wave. That of a tone of 441 Hz at half loudness is 260; a click has thousands.
inline int GetSharpestBend(const Samples& samples) {
    int sharpest = 0;
    for (size_t i = 2; i < samples.size(); ++i)
        sharpest = std::max(sharpest, std::abs(samples[i] - 2 * samples[i - 1] + samples[i - 2]));
    return sharpest;
}

/// Hears what the sound device plays. Time passes for the device only while somebody listens: it writes into
/// a pipe, and waits when that is full.
class SoundOutput {
protected:
    SoundOutput() {
        SetVariable("SDL_AUDIODRIVER", "disk");
        SetVariable("SDL_DISKAUDIOFILE", m_pipeFolder / "pipe");
        SetVariable("SDL_DISKAUDIODELAY", "0");
        mkfifo((m_pipeFolder / "pipe").c_str(), 0600);
        m_pipe = open((m_pipeFolder / "pipe").c_str(), O_RDONLY | O_NONBLOCK);
        fcntl(m_pipe, F_SETFL, 0);
        fcntl(m_pipe, F_SETPIPE_SZ, 4096);
    }
    SoundOutput(const SoundOutput&) = delete;
    SoundOutput& operator=(const SoundOutput&) = delete;
    ~SoundOutput() {
        close(m_pipe);
        for (const auto& [name, value] : m_oldVariables) setenv(name.c_str(), value.c_str(), 1);
    }

    void SetVariable(const char* name, const std::string& value) {
        const char* old = std::getenv(name);
        m_oldVariables.emplace(name, old ? old : "");
        setenv(name, value.c_str(), 1);
    }

    /// The next samples. The device has its frame first.
    Samples Listen(double seconds) {
        EngineCore::SNDDevice::GetInstance()->Update();
        Samples samples(size_t(seconds * EngineCore::SNDSource::kFrequency));
        const size_t size = samples.size() * sizeof(int16_t);
        char* bytes = reinterpret_cast<char*>(samples.data());
        for (size_t done = 0; done < size;) {
            const ssize_t count = read(m_pipe, bytes + done, size - done);
            if (count <= 0) break;
            done += size_t(count);
        }
        return samples;
    }
    /// What the microphone hears once it is opened, before it is quiet. Time passes five times as fast for
    /// it.
    void SetMicrophone(const Wave& wave, int frequency, double seconds) {
        std::string samples;
        for (int i = 0; i < int(frequency * seconds); ++i) {
            const auto sample = int16_t(wave(double(i) / frequency) * 32767);
            samples.append(reinterpret_cast<const char*>(&sample), sizeof(sample));
        }
        m_pipeFolder.Write("microphone", samples);
        SetVariable("SDL_DISKAUDIOFILEIN", m_pipeFolder / "microphone");
        SetVariable("SDL_DISKAUDIODELAY", std::to_string(512 * 1000 / frequency / 5));
    }
    /// Goes on with frames until the microphone hears something, or nothing more.
    static void WaitForMicrophone(bool isLoud, const std::function<void()>& runOneFrame) {
        const auto hears = [] {
            return EngineCore::SNDDevice::GetInstance()->GetAudioCaptureActivityLevel() > 0.01f;
        };
        for (int i = 0; i < 10'000 && hears() != isLoud; ++i) {
            EngineCore::Thread::Sleep(1);
            runOneFrame();
        }
        EXPECT_EQ(hears(), isLoud);
    }
    /// The same when all changes have come through.
    Samples ListenLater(double seconds) {
        Listen(0.3);
        return Listen(seconds);
    }
    /// Needed before the device goes, which has to get rid of its last samples.
    void Shutdown() {
        std::thread listener([this] {
            char bytes[4096];
            while (read(m_pipe, bytes, sizeof(bytes)) > 0) {
            }
        });
        EngineCore::SNDDevice::GetInstance()->Shutdown();
        listener.join();
    }

private:
    const TemporaryFolder m_pipeFolder;
    std::map<std::string, std::string> m_oldVariables;
    int m_pipe = -1;
};

/// Fixture of tests with the sound device and resources.
class SoundTest : public testing::Test, protected SoundOutput, protected ResourceFolder {
protected:
    SoundTest() {
        using namespace EngineCore;
        SetCreator<SNDSound>(Resource::kSound);
        SetCreator<SNDMusic>(Resource::kMusic);
        EXPECT_TRUE(device.Init());
    }
    ~SoundTest() override { Shutdown(); }

    /// Loads a resource from a file with this content, and waits until it is decoded.
    template <typename T>
    EngineCore::Ref<T> Load(EngineCore::Resource::Type type, const char* name, const std::string& content) {
        folder.Write(GetPath(type, name), content);
        const auto resource = factory.Get<T>(type, name);
        while (factory.HasPendingResources()) factory.UpdatePendingResources();
        return resource;
    }
    EngineCore::Ref<EngineCore::SNDSound> LoadSound(const char* name, const std::string& content) {
        return Load<EngineCore::SNDSound>(EngineCore::Resource::kSound, name, content);
    }
    EngineCore::Ref<EngineCore::SNDMusic> LoadMusic(const char* name, const std::string& content) {
        return Load<EngineCore::SNDMusic>(EngineCore::Resource::kMusic, name, content);
    }

    LogCapture log;
    EngineCore::SNDDevice device;
};

}  // namespace Corvane::Testing
