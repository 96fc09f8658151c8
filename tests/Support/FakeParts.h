#pragma once

#include <functional>
#include <string>

#include "EngineCore/HighLevel/Game/GamePlayer.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Movie/KernelMoviePlayer.h"

namespace Corvane::Testing {

/// Devices, an interface and a renderer that note what is asked of them. They join every kernel that starts
/// while this lives, so a fixture names it before the class that starts the kernel.
class FakeParts {
protected:
    using Kernel = EngineCore::Kernel;

    FakeParts() {
        CreateDevices(std::make_index_sequence<Kernel::kDeviceCount>());
        Kernel::SetRendererCreator([]() -> EngineCore::FrameRenderer* { return new Renderer; });
        Kernel::SetPlayerInterfaceCreator(
            [](EngineCore::GamePlayer*) -> EngineCore::PlayerInterface* { return new Interface; });
        s_notes.clear();
        s_onNote = nullptr;
    }
    ~FakeParts() {
        for (int i = 0; i < Kernel::kDeviceCount; ++i) Kernel::SetDeviceCreator(Kernel::Device(i), nullptr);
        Kernel::SetRendererCreator(m_rendererCreator);
        Kernel::SetPlayerInterfaceCreator(m_interfaceCreator);
    }

    static void Note(const std::string& text) {
        s_notes += (s_notes.empty() ? "" : " ") + text;
        if (s_onNote) s_onNote(text);
    }
    /// The notes since the last call.
    static std::string TakeNotes() { return std::exchange(s_notes, {}); }

    /// Called with each note, at the moment when it is made.
    static inline std::function<void(const std::string& text)> s_onNote;
    static inline bool s_hasMovieEnded = false;
    static inline EngineCore::RenderingOptions s_renderingOptions;

private:
    static constexpr const char* kNames[Kernel::kDeviceCount] = {"input", "sound",  "movie",
                                                                 "video", "camera", "web"};

    template <typename Base>
    class Device : public Base {
    public:
        explicit Device(const char* name) : m_name(name) { Note(m_name); }

        void Shutdown() override { Note(m_name + ".shutdown"); }
        void Update() override { Note(m_name); }
        void Pause(bool paused) override { Note(m_name + (paused ? ".pause" : ".resume")); }
        void Reset() override { Note(m_name + ".reset"); }

    private:
        const std::string m_name;
    };

    class MoviePlayer : public Device<EngineCore::KernelMoviePlayer> {
    public:
        using Device::Device;

        EngineCore::Ref<EngineCore::GFXMovie> OpenMovieFile(const EngineCore::String&) override {
            return nullptr;
        }
        EngineCore::Ref<EngineCore::Resource> PlayOverlayMovie(const EngineCore::String& name,
                                                               bool isFile) override {
            Note((isFile ? "file:" : "play:") + std::string(name.GetText()));
            const bool exists = !(name == "missing");
            return exists ? EngineCore::Ref<EngineCore::Resource>::Adopt(new Movie) : nullptr;
        }
        void StopOverlayMovie(EngineCore::Resource*) override { Note("stop"); }
        bool HasOverlayMovieEnded(EngineCore::Resource*) override { return s_hasMovieEnded; }
    };

    class Movie : public EngineCore::Resource {
    public:
        Movie() : Resource(kMovie) {}
    };

    class Interface : public EngineCore::PlayerInterface {
    public:
        void UpdateFromInput() override { Note("hud.input"); }
        void SetCursorShape(uint8_t) override { Note("hud.cursor"); }
        void RunOneFrame(float) override { Note("hud"); }
        void Reset() override { Note("hud.reset"); }
    };

    class Renderer : public EngineCore::FrameRenderer {
    public:
        void SetOptions(const EngineCore::RenderingOptions& options) override {
            s_renderingOptions = options;
        }
        void PreparePlayer(EngineCore::GamePlayer*) override { Note("draw.hud"); }
        bool Draw(EngineCore::Scene* scene, bool) override {
            Note(scene ? "draw.scene" : "draw");
            return true;
        }
        bool DrawStereo(EngineCore::Scene*, float eyeDistance, float, uint8_t mode, bool) override {
            Note("draw.stereo" + std::to_string(mode) + (eyeDistance == 0.5f ? "" : "?"));
            return true;
        }
        bool DrawOverlayMovie(EngineCore::Resource*) override {
            Note("draw.movie");
            return true;
        }
    };

    template <size_t... kIndices>
    static void CreateDevices(std::index_sequence<kIndices...>) {
        using EngineCore::KernelDevice;
        (Kernel::SetDeviceCreator(
             Kernel::Device(kIndices),
             []() -> KernelDevice* {
                 using Type =
                     std::conditional_t<kIndices == Kernel::kMoviePlayer, MoviePlayer, Device<KernelDevice>>;
                 return new Type(kNames[kIndices]);
             }),
         ...);
    }

    static inline std::string s_notes;

    // Those of the engine.
    const Kernel::RendererCreator m_rendererCreator = Kernel::GetRendererCreator();
    const EngineCore::PlayerInterface::Creator m_interfaceCreator = Kernel::GetPlayerInterfaceCreator();
};

}  // namespace Corvane::Testing
