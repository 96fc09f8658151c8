#include "EngineCore/LowLevel/Sound/SNDDevice.h"

#include <SDL_audio.h>

#include <algorithm>

#include "EngineCore/LowLevel/Core/CapturePermission.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

bool SNDDevice::EnableAudioCapture(bool enable) {
    if (!m_isOpen) return false;
    if (enable) {
        // Nobody is asked for a microphone that isn't there.
        if (SDL_GetNumAudioDevices(true) == 0 || !CapturePermission::Get()) return false;
        m_isCaptureWanted = true;
        OpenCapture();
        return m_isCaptureWanted = m_capture.IsOpen();
    }
    const bool wasWanted = std::exchange(m_isCaptureWanted, false);
    StopRecording();
    m_capture.Close();
    m_activityLevel = 0;
    if (m_spectrum) m_spectrum.reset(new SNDSpectrum);
    return wasWanted;
}

void SNDDevice::OpenCapture() {
    // A recording keeps the frequency with which it began.
    const uint32_t frequency = m_recording     ? m_recording->GetFrequency()
                               : voiceRecorder ? voiceRecorder->GetFrequency()
                                               : m_captureSettings.frequency;
    const bool isOpen = m_capture.IsOpen() && m_capture.GetFrequency() == frequency;
    if (m_isCaptureWanted && !isOpen) m_capture.Open(frequency);
}

void SNDDevice::Pause(bool paused) {
    if (!paused) return OpenCapture();
    // Nobody expects a game that stands still to listen.
    UpdateCapture();
    m_capture.Close();
}

void SNDDevice::ResetCapture() {
    EnableAudioCapture(false);
    SaveRecording(true);
    m_spectrum.reset();
    m_captureSettings = {};
}

void SNDDevice::SetAudioCaptureFrequency(uint32_t frequency) {
    if (!m_isOpen) return;
    constexpr uint32_t kFrequencies[] = {44100, 22050, 11025, 8000, 5000};
    const uint32_t* found = std::lower_bound(std::begin(kFrequencies), std::end(kFrequencies) - 1, frequency,
                                             std::greater<uint32_t>());
    m_captureSettings.frequency = *found;
    OpenCapture();
}

void SNDDevice::SetAudioCaptureSpectrumLevelCount(uint32_t count) {
    m_captureSettings.spectrumLevelCount = std::min(count, SNDSpectrum::kMaxLevels);
}

bool SNDDevice::EnableAudioCaptureSpectrumAnalyzer(bool enable) {
    if (enable && !m_isCaptureWanted) return false;
    if (enable != IsAudioCaptureSpectrumAnalyzerEnabled())
        m_spectrum.reset(enable ? new SNDSpectrum : nullptr);
    return enable == IsAudioCaptureSpectrumAnalyzerEnabled();
}

void SNDDevice::UpdateCapture() {
    const SNDCapture::Samples& samples = m_capture.Read();
    if (samples.IsEmpty()) return;
    const std::span heard(samples.GetData(), samples.GetCount());
    m_activityLevel = float(SNDCapture::GetPeak(heard)) / 32768;
    if (m_spectrum) m_spectrum->Add(heard, m_captureSettings.spectrumLevelCount);
    if (m_recording) m_recording->Add(heard);
    if (voiceRecorder) voiceRecorder->Add(heard.data(), uint32_t(heard.size()));
}

bool SNDDevice::StartRecordingAsMusic(const String& name) {
    if (!m_isOpen || IsRecording()) return false;
    // What was said before isn't part of it.
    UpdateCapture();
    m_recording.reset(new SNDRecording(name, m_captureSettings.frequency));
    if (m_recording && !m_recording->IsOpen()) m_recording.reset();
    return IsRecording();
}

bool SNDDevice::StartRecordingAsStream() {
    if (!m_isOpen || IsRecording()) return false;
    UpdateCapture();
    voiceRecorder.reset(new SNDVoiceRecorder(m_captureSettings.frequency));
    return IsRecording();
}

void SNDDevice::StopRecording() {
    if (!IsRecording()) return;
    UpdateCapture();
    voiceRecorder.reset();
    if (m_recording && !m_recording->GetName().IsEmpty()) {
        SaveRecording(true);
        m_savedRecording = std::move(m_recording);
        m_savedRecording->Encode(m_captureSettings.recordingQuality);
        SaveRecording(false);
    }
    m_recording.reset();
    OpenCapture();
}

void SNDDevice::FinishRecording(const String& name) {
    if (m_savedRecording && m_savedRecording->GetName() == name) SaveRecording(true);
}

void SNDDevice::SaveRecording(bool waits) {
    if (!m_savedRecording || !(waits || m_savedRecording->IsEncoded())) return;
    const std::unique_ptr<SNDRecording> recording = std::move(m_savedRecording);
    const Buffer& file = recording->GetFile();
    ResourceFactory* factory = ResourceFactory::GetInstance();
    if (file.IsEmpty() || !factory) return;
    const String& name = recording->GetName();
    factory->SaveInCache(Resource::kMusic, name, name + "." + ResourceFactory::GetExtension(Resource::kMusic),
                         file);
}

}  // namespace Corvane::EngineCore
