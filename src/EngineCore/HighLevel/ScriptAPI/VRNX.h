#pragma once

#include <cstdint>
#include <unordered_map>

// Plug-ins reach these in the program that loads them.
#pragma GCC visibility push(default)

/// What a native plug-in includes, in C++17 or later. A plug-in offers packages of functions to scripts, and
/// calls every script function of the engine by identifier.
///
/// A plug-in lies in the folder "Plugins/NAME" beside the game's pack. Its library exports
/// `extern "C" VRNX::Plugin* GetPlugin()`, and its "Manifest.xml" names one for each platform, "linux-x86_64"
/// and "linux-aarch64":
///     <plugin><library platform="linux-x86_64" file="libName.so"/></plugin>
/// Scripts load it by `application.registerNativePlugin ( "NAME" )`, and call its packages from then on.
///
/// A plug-in that is linked into the program calls `RegisterStaticallyLinkedPlugin` before the engine starts.
namespace VRNX {

/// A value on its way between engine and plug-in.
struct AIVariable {
    enum Type : uint8_t { kNil = 0x00, kNumber = 0x01, kString = 0x02, kBoolean = 0x03, kHandle = 0x80 };

    Type type = kNil;
    union {
        float number;
        const char* text;  ///< zero-terminated; null reads as empty
        bool boolean;
        uint32_t handle;  ///< names an engine object until the outermost call into scripts returns
        void* pointer = nullptr;
    };

    constexpr AIVariable() {}
    static constexpr AIVariable Number(float value) { return AIVariable(value); }

    /// The number, or the number that a string holds, else 0.
    float GetNumberValue() const;
    /// The text, or the number as a text; null for the other types.
    const char* GetStringValue() const;
    /// False, with the value untouched, unless the text is one number between white space.
    static bool StringToFloat(const char* text, float* value);

    /// Room for texts that outlive a call; a ring, so that a text stays until later ones have filled the
    /// pool.
    static char* GetStringPoolBuffer(unsigned size);
    /// `size` counts the terminating zero.
    static char* GetStringPoolBufferAndCopy(unsigned size, const char* text);
    static char* GetStringPoolBufferAndCopy(const char* text);

    static constexpr unsigned iStringPoolSize = 524288;

private:
    constexpr explicit AIVariable(float value) : type(kNumber), number(value) {}
};

/// Reads `argumentCount` arguments, writes its results and gives their count (32 at most when a script
/// calls).
using NativeFunction = int (*)(int argumentCount, const AIVariable* arguments, AIVariable* results);

/// Takes the engine's functions over. The identifier is that of package and function, as
/// `GetFunctionIdentifier` computes it.
class AIEngineAPI {
public:
    virtual ~AIEngineAPI() = default;
    virtual void RegisterCallback(unsigned int id, NativeFunction function) = 0;
    /// The function of that identifier, or null.
    virtual NativeFunction GetCallback(unsigned int) const { return nullptr; }
};

/// Keeps every function that the engine hands over.
class AIEngineFunctions : public AIEngineAPI {
public:
    void RegisterCallback(unsigned int id, NativeFunction function) override { m_functions[id] = function; }
    NativeFunction GetCallback(unsigned int id) const override {
        const auto found = m_functions.find(id);
        return found == m_functions.end() ? nullptr : found->second;
    }

private:
    std::unordered_map<unsigned int, NativeFunction> m_functions;
};

struct AIFunction {
    const char* name;
    NativeFunction function;
};

struct AIConstant {
    const char* name;
    AIVariable value;  ///< a number or a string
};

/// A package of functions and constants that scripts see as a table.
class AIPackage {
public:
    virtual ~AIPackage() = default;
    virtual const char* GetName() const = 0;
    virtual unsigned GetAIFunctionCount() const = 0;
    virtual unsigned GetAIConstantCount() const = 0;
    virtual const AIFunction* GetAIFunctionAt(unsigned index) const = 0;
    virtual const AIConstant* GetAIConstantAt(unsigned index) const = 0;
};

class Plugin {
public:
    static constexpr unsigned kSDKVersion = 0x01090004;

    virtual ~Plugin() = default;
    virtual unsigned GetSDKVersion() const { return kSDKVersion; }
    /// Where the plug-in's own files lie; called before anything else.
    virtual void SetContentsDirectory(const char* path) = 0;
    /// The object that wants the engine's functions, or null.
    virtual AIEngineAPI* GetEngineAPI() = 0;
    virtual unsigned GetAIPackageCount() const = 0;
    virtual AIPackage* GetAIPackageAt(unsigned index) const = 0;
};

/// The engine-API object that is current in this process; plug-ins that are linked in reach the functions
/// through it.
extern AIEngineAPI* __pVRNXEAPIMI;

/// The public constants of a script package, in the order of its table.
struct AIConstants {
    const AIVariable* values = nullptr;
    unsigned count = 0;

    constexpr const AIVariable& operator[](unsigned index) const { return values[index]; }
};

extern const AIConstants animation, application, cache, camera, debug, dynamics, group, hashtable, hud, input,
    light, log, math, mesh, microphone, music, navigation, network, object, pixelmap, projector, scene,
    sensor, server, session, sfx, shape, sound, string, system, table, user, video, xml;

/// The identifier of a script function, for instance of "object" and "setTranslation".
constexpr unsigned GetFunctionIdentifier(const char* package, const char* function) {
    // A CRC-32 of "package_function" that begins with a register of its own.
    unsigned crc = 0x255A1570;
    const auto add = [&crc](unsigned char byte) {
        crc ^= byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc & 1 ? crc >> 1 ^ 0xEDB88320 : crc >> 1;
    };
    while (*package) add(static_cast<unsigned char>(*package++));
    add('_');
    while (*function) add(static_cast<unsigned char>(*function++));
    return ~crc;
}

}  // namespace VRNX

extern "C" {
/// False when 64 plug-ins are registered already. The name must outlive the program's start.
bool RegisterStaticallyLinkedPlugin(void* plugin, const char* name);
unsigned GetStaticallyLinkedPluginCount();
void* GetStaticallyLinkedPluginAt(unsigned index);
const char* GetStaticallyLinkedPluginNameAt(unsigned index);
/// For plug-ins that call it when they come as a library. There is nothing to do: the game that loads one
/// knows it.
bool RegisterDynamicallyLinkedPlugin();
}

#pragma GCC visibility pop
