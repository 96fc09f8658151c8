#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/String.h"

namespace Corvane::ClientCore {

/// The player's options. The configuration file keeps them, one "Name=value" on a line.
class OptionsManager {
public:
    /// All are numbers.
    enum Option : uint8_t {
        kFullscreen,
        kViewportRotation,  ///< as the game option of that name
        kRenderLevel,       ///< 2 everything, 1 no shadows, 0 no full-screen effects either
        kForcedFailsafe,    ///< the next game begins in a window
        kBackgroundColor,   ///< 0xRRGGBB
        kSoundLevel,        ///< in percent
        kMusicLevel,        ///< in percent
        kDownloadChannels,
        kClearCacheOnQuit,
        kValidateCache,
        kOptionCount,
    };
    static constexpr uint32_t kMaxLines = 64;

    OptionsManager();

    /// What the file doesn't tell, or tells badly, stays as it is.
    void Load(const EngineCore::String& path);
    /// Writes the file that was loaded, if an option has changed.
    bool Save();

    uint32_t Get(Option option) const { return m_values[option]; }
    /// Numbers beyond an option's range become the nearest in it.
    void Set(Option option, uint32_t value);
    /// By its name. `kOptionCount` when there is no such option, or the value is no number.
    Option Set(const EngineCore::String& name, const EngineCore::String& value);

private:
    struct Line {
        EngineCore::String name;
        EngineCore::String value;

        bool operator==(const Line&) const = default;
    };

    /// `kOptionCount` for a name that is none.
    static Option Find(const EngineCore::String& name);
    /// False for a line that is no option.
    bool LoadLine(const EngineCore::String& text);
    static bool ParseLine(const EngineCore::String& text, Line& line);

    EngineCore::String m_path;
    bool m_modified = false;
    uint32_t m_values[kOptionCount];
    /// What another version of the player has written for itself.
    EngineCore::Array<Line> m_foreignLines;
};

}  // namespace Corvane::ClientCore
