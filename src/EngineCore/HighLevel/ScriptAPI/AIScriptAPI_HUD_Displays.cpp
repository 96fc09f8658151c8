#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_HUD.h"

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"
#include "EngineCore/LowLevel/Movie/KernelMoviePlayer.h"

// Components that show a movie, a map or a number.

namespace Corvane::EngineCore {

/// What a component that shows movies has to show.
static GFXMovie* ReadArgument(ArgumentType<GFXMovie&>, const ScriptCall& call, uint32_t& position) {
    const HUDElement* component = call.Get<HUDElement*>(position++);
    return component && component->GetType() == HUDElement::kTypeMovie ? component->movie : nullptr;
}

namespace {

/// A component of one type. Others count as missing.
template <HUDElement::Type kType>
struct Only {
    static constexpr const char* kLetters = "h";
    HUDElement& component;

    HUDElement* operator->() const { return &component; }
};
using ProgressBar = Only<HUDElement::kTypeProgress>;
using Slider = Only<HUDElement::kTypeSlider>;

template <HUDElement::Type kType>
std::optional<Only<kType>> ReadArgument(ArgumentType<Only<kType>>, const ScriptCall& call,
                                        uint32_t& position) {
    HUDElement* component = call.Get<HUDElement*>(position++);
    if (component && component->GetType() == kType) return Only<kType>{*component};
    if (component) call.NoteOtherKind();
    return {};
}

struct MillisecondUnit {
    static constexpr const char* kName = "milliseconds";
    static float ToScript(float seconds) { return 1000 * seconds; }
};

/// Whatever is opened, the old movie goes before: the same one then begins anew.
template <typename Open>
bool SetMovie(HUDElement& component, Open open) {
    component.movie = nullptr;
    component.movie = open();
    return component.movie;
}

Ref<GFXMovie> OpenMovieFile(const String& path) {
    KernelMoviePlayer* player = KernelMoviePlayer::GetInstance();
    const Game* game = EngineServices::GetInstance()->GetCurrentGame();
    return player && game ? player->OpenMovieFile(game->FindFile(path)) : nullptr;
}

}  // namespace

constinit const ScriptFunction kHUDDisplayFunctions[] = {
    {"setMovieClip", "bOK", "hComponent, sMovieName",
     [](HUDElement& component, const String& name) {
         return SetMovie(component,
                         [&] { return Resource::GetFactory()->GetNamed<GFXMovie>(Resource::kMovie, name); });
     }},
    {"setMovieExternalClip", "bOK", "hComponent, sMoviePath",
     [](HUDElement& component, const String& path) {
         return SetMovie(component, [&] { return OpenMovieFile(path); });
     }},
    {"setMovieOnStopAction", "", "hComponent, hAction", [] {}, kInternal},
    {"getMovieBufferingProgress", "nProgress", "hComponent",
     CallAs<&GFXMovie::GetBufferingProgress, ByteLevel(const GFXMovie&)>},
    {"getMoviePlaybackProgress", "nProgress", "hComponent",
     CallAs<&GFXMovie::GetPlaybackProgress, ByteLevel(const GFXMovie&)>},
    {"getMoviePlaybackCursor", "nCursor", "hComponent",
     CallAs<&GFXMovie::GetPlaybackCursor, InUnit<MillisecondUnit>(const GFXMovie&)>},
    {"setMovieTransparentColor", "", "hComponent, nRed, nGreen, nBlue, nTolerance",
     [](GFXMovie& movie, uint8_t red, uint8_t green, uint8_t blue, int32_t tolerance) {
         if (int16_t(tolerance) < 0) return movie.SetTransparentColor({});
         movie.SetTransparentColor(GFXColor::FromBytes(red, green, blue, uint8_t(tolerance)));
     },
     ByteUnit()},
    {"playMovie", "", "hComponent", Call<&GFXMovie::Play>,
     "one that has ended begins anew after hud.stopMovie"},
    {"pauseMovie", "", "hComponent", Call<&GFXMovie::Pause>},
    {"stopMovie", "", "hComponent", Call<&GFXMovie::Stop>},

    {"setRenderMap", "bOK", "hComponent, sRenderMap",
     SetName<&HUDElement::renderMap, RenderMapName, UntoldSuccess>, kGivesNil},
    {"getRenderMapName", "sRenderMap", "hComponent", GetName<&HUDElement::renderMap>},
    {"setPixelMap", "bOK", "hComponent, sPixelMap",
     SetName<&HUDElement::pixelMap, PixelMapName, UntoldSuccess>, kGivesNil},
    {"getPixelMapName", "sPixelMap", "hComponent", GetName<&HUDElement::pixelMap>},
    {"getPixelMap", "hPixelMap", "hComponent", Get<&HUDElement::pixelMap, GFXPixelMap*>},

    {"setProgressValue", "", "hComponent, nValue",
     [](ProgressBar bar, uint8_t value) { bar->progressValue = value; }, ByteUnit()},
    {"getProgressValue", "nValue", "hComponent", Get<&HUDElement::progressValue>, ByteUnit()},
    {"setProgressType", "", "hComponent, kType",
     [](ProgressBar bar, HUDElement::Orientation type) { bar->orientation = type; },
     "the bar has the background's colour and image"},
    {"getProgressType", "kType", "hComponent", Get<&HUDElement::orientation>},
};

constinit const ScriptFunction kHUDSliderFunctions[] = {
    {"setSliderType", "", "hComponent, kType",
     [](Slider slider, HUDElement::Orientation type) { slider->orientation = type; }},
    {"getSliderType", "kType", "hComponent", [](Slider slider) { return slider->orientation; }},
    {"setSliderRange", "", "hComponent, nRangeMin, nRangeMax",
     [](Slider slider, int32_t min, int32_t max) {
         slider->sliderRangeMin = int16_t(min);
         slider->sliderRangeMax = int16_t(max);
     },
     "within -32768 to 32767; set the value after it"},
    {"getSliderRange", "nRangeMin, nRangeMax", "hComponent",
     [](Slider slider) { return std::tuple(slider->sliderRangeMin, slider->sliderRangeMax); },
     Else<nullptr, nullptr>},
    {"setSliderValue", "", "hComponent, nValue",
     [](Slider slider, int32_t value) { slider->SliderSetValue(int16_t(value)); }},
    {"getSliderValue", "nValue", "hComponent", [](Slider slider) { return slider->sliderValue; }},
    {"setSliderThumbImage", "bOK", "hComponent, sImageName",
     [](Slider slider, ImageName name) { return name.StoreIn(slider->image); }, NativeIdentifier{0x84408136}},
    {"setSliderOnChangedAction", "", "hComponent, hAction", SetOrClearAction<&HUDElement::typeAction2>},
};

}  // namespace Corvane::EngineCore
