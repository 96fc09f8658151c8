#pragma once

// How to write a package of script functions
// ------------------------------------------
// Scripts call a function from Lua, and native plug-ins call the same function with an array of values. Its
// body is written once, as an ordinary function: the types of its parameters say how arguments are read, and
// the type of its result says what the caller gets. A package is a table of functions and one of constants.
// A short AIScriptAPI_Animation.cpp could look like this:
//
//     #include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
//
//     #include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
//
//     namespace Corvane::EngineCore {
//
//     namespace {
//
//     void SetCurrentClip(AnimController& controller, uint8_t layer, uint8_t clip) {
//         controller.ChangeClip(layer, clip);
//     }
//
//     constexpr ScriptFunction kFunctions[] = {
//         // Name, results, arguments and body.
//         {"setCurrentClip", "", "hObject, nLayer, nClip", Call<SetCurrentClip>},
//         // An older name for it, which is neither documented nor offered to plug-ins.
//         {"changeClip", "", "hObject, nLayer, nClip", Call<SetCurrentClip>, kInternal},
//         // A lambda or a method of the engine can be the body, the latter also with types that convert.
//         {"isPlaying", "bYes", "hObject", [](const AnimController& c) { return c.GetClipCount() > 0; }},
//         {"setSpeed", "", "hObject, nLayer, nSpeed", Call<&AnimController::SetSpeed>},
//         {"setLevel", "", "hObject, nLayer, nPercent",
//          CallAs<&AnimController::SetLevel, void(AnimController&, uint8_t, Percent)>},
//         // When an object is missing, the caller gets 0, false, "" or nil, or what stands here.
//         {"getScale", "nScale", "hObject, nLayer", Call<&AnimController::GetScale>, Else<1>},
//     };
//
//     constexpr ScriptConstant kConstants[] = {{"kPlaybackModeOnce", 0}, {"kPlaybackModeLoop", 2}};
//     constexpr PublicConstants kPublicConstants(kConstants);
//
//     }  // namespace
//
//     constinit ScriptPackage AIScriptAPI_Animation("animation", kFunctions, kConstants);
//
//     }  // namespace Corvane::EngineCore
//
//     // For plug-ins, when there are constants.
//     constinit const VRNX::AIConstants VRNX::animation = Corvane::EngineCore::kPublicConstants;
//
// One line in AIScriptAPI.cpp adds the package to the engine. Its tests are tables of calls, which run from
// both sides: tests/Support/ScriptTest.h. ScriptFuzzTest.cpp calls it with any value in any place by itself.
//
// The texts are the documentation. The compiler holds them against the body: the number of names, and their
// first letters (`kLetters` in ScriptTypes.h). It stops in `ArgumentNamesDoNotFitTheBody` or its sister.
//
// Parameters, each read from the next argument or arguments:
//
//     float, bool               an argument that is missing counts as 0 or false
//     const char*               "" without a text
//     const String&             for functions of the engine that take one; no copy is made
//     uint32_t, int32_t         cut off towards zero, and held within the type's range
//     uint8_t, uint16_t, enums  the low bits of a uint32_t
//     Vector2, Vector3          two or three numbers
//     EulerAngles               a rotation as three angles
//     GFXColor, AlphaColor      three or four channels from 0 to 1
//     ByteColor                 four channels from 0 to 255
//     Degrees, Percent          radians, or a fraction, when they reach the body
//     ByteLevel                 0 to 255 for scripts, 0 to 1 for the body
//     InUnit<MyUnit, Vector2>   two numbers in a unit of your own; `PercentUnit` shows how to write one
//     Object&, GamePlayer&...   a handle of that kind; without one the body is not called
//     AnimController&...        a part of such an object (`kGetPart`); one that lacks it counts as missing
//     Object*, Scene*...        a handle of that kind, or null
//     Found<&GFXMesh::GetSubset>  what the method finds, here by a handle and a number; else as above
//     HUDTree&                  the interface of a user at this device; `CurrentHUDTree`: of the current one
//     ServerHandle              the identifier in it, or 0; SessionHandle is alike
//     NamedResource<T, kType>   the resource of that name, below the folder of the calling model
//     std::optional<T>          empty when the call gives fewer arguments
//     AnyArgument               one of any type, to store in a variable or in an element of a table
//     MoreArguments             all that are left, "..."; can add them to a message
//     Game&, AIInstance&        no argument: the current game, the instance whose script calls
//     ScriptCall&               no argument: whatever else there is to know and to give
//
// Results: void, numbers, enums, bool, texts, vectors, colours and units; pointers to objects, which become
// new handles, or nil when null; `const AIVariable*` for the value of a variable, `Element` for that of a
// table's element; `std::optional<T>` for nil, or what `Else` says, in place of a value; `std::tuple` for
// several. A body that gives void can push results on its `ScriptCall` itself.
//
// Types of your own belong into the anonymous namespace, with overloads of `ReadArgument` and `PushResult`
// for them, above the table; ScriptTypes.h is full of examples. For a parameter `T&` the overload gives a
// pointer, and for a value it may give a `std::optional`: when that is null or empty, the body is not called.
// An overload for a class of the engine, which means it in this package only, is `static` and stands outside
// of the anonymous namespace.
//
// A handle lasts until the outermost call into scripts returns, or until its object goes. For this the class
// of the object derives from `ScriptTarget`, whose header tells how.

#include "EngineCore/HighLevel/AI/AIStack.h"

namespace Corvane::EngineCore {

/// One call of a script function, by a script or by a plug-in. Positions of arguments count from 1; an
/// argument that was not given reads as nil.
class ScriptCall {
public:
    enum Type : int8_t { kOther = -1, kNil = 0, kBoolean = 1, kNumber = 2, kText = 3, kHandle = 4 };

    explicit ScriptCall(lua_State* lua) : m_lua(lua) {}
    ScriptCall(int argumentCount, const VRNX::AIVariable* arguments, VRNX::AIVariable* results)
        : m_nativeCount(argumentCount), m_arguments(arguments), m_results(results) {}
    ScriptCall(const ScriptCall&) = delete;
    ScriptCall& operator=(const ScriptCall&) = delete;

    /// Whether a plug-in calls.
    bool IsNative() const { return !m_lua; }
    uint32_t GetArgumentCount() const;
    Type GetType(uint32_t position) const;

    /// The number, or the one that a text holds, else 0.
    float GetNumber(uint32_t position) const;
    /// False when there is neither a number nor a text that holds one.
    bool GetNumber(uint32_t position, float& number) const;
    /// False for nil and false only.
    bool GetBoolean(uint32_t position) const;
    /// The text, or the number as a text; null for everything else.
    const char* GetText(uint32_t position) const;
    /// 0 when the argument is no handle.
    uint32_t GetHandleIndex(uint32_t position) const;
    /// Null when the handle names nothing.
    const Handle* GetHandle(uint32_t position) const;
    /// Null unless there is a handle of that kind.
    ScriptTarget* GetObject(uint32_t position, Handle::Kind kind) const;
    /// Any type that a parameter may have, for instance `Get<Object*>(3)`.
    template <typename T>
    auto Get(uint32_t position) const;
    /// As plug-ins see it; a text is the caller's.
    VRNX::AIVariable GetValue(uint32_t position) const;

    void PushNil();
    void PushNumber(float number);
    void PushBoolean(bool value);
    /// Null is an empty text.
    void PushText(const char* text, uint32_t length);
    void PushHandle(uint32_t handle);
    void PushValue(const VRNX::AIVariable& value);
    /// Tables, objects and documents become new handles, or nil when there is none.
    void PushVariable(const AIVariable& variable);
    /// Values of every type that a function may give.
    template <typename... T>
    void Push(const T&... values);

    int GetResultCount() const { return m_resultCount; }
    /// Ends the call of a script. When Lua had no memory for a text, its error comes now: nothing may be left
    /// that needs a destructor.
    int Finish() const;

    /// Tells whoever writes the script what is wrong with the call, once for each place in the scripts. The
    /// text goes on after the function's name.
    void Hint(const char* text) const;
    /// For hints that take some work to find.
    bool GivesHints() const;
    /// When the results are there.
    void HintAtMissingObject(uint32_t position) const;
    /// For that hint: the argument is a handle, but of something else.
    void NoteOtherKind() const { m_isOtherKind = true; }
    /// Pushes a function as scripts call it.
    static void PushFunction(lua_State* lua, const ScriptAPIFunction& function, bool givesHints);

    /// A handle as scripts hold it. What is above its own bits makes no difference, but for hints.
    static void* ToUserData(uint32_t handle) {
        return reinterpret_cast<void*>(uint64_t(s_eventNumber) << 32 | handle);
    }
    /// The handles have ended with their event. Those of the next one are known from them.
    static void TellHandlesApart() { ++s_eventNumber; }

private:
    static int CallWithHints(lua_State* lua);
    /// Runs code that may need as much memory. Lua's error would leave the function past all destructors.
    template <typename Function>
    bool Protect(size_t size, Function function) const;
    const VRNX::AIVariable& GetNative(uint32_t position) const;
    /// Counts a result. Null when a script's stack has no room for it.
    lua_State* AddLuaResult();
    VRNX::AIVariable& AddNativeResult() { return m_results[m_resultCount++] = VRNX::AIVariable(); }

    static inline uint32_t s_eventNumber = 0;

    lua_State* m_lua = nullptr;
    int m_nativeCount = 0;
    int m_resultCount = 0;
    bool m_hasLostResults = false;
    mutable bool m_lacksMemory = false;
    mutable bool m_isOtherKind = false;
    const VRNX::AIVariable* m_arguments = nullptr;
    VRNX::AIVariable* m_results = nullptr;
};

}  // namespace Corvane::EngineCore
