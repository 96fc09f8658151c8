#pragma once

// How to write a package of script functions
// ------------------------------------------
// Scripts call a function from Lua, and native plug-ins call the same function with an array of values. Its
// body is written once, as an ordinary function: the types of its parameters say how arguments are read, and
// the type of its result says what the caller gets. A package is a table of functions and one of constants:
//
//     #include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
//
//     // Functions may ask for this part of an object in its place.
//     template <>
//     constexpr auto kGetObjectPart<AnimController> = &Object::GetAnimController;
//
//     constexpr auto SetCurrentClip = [](AnimController& controller, uint8_t layer, uint8_t clip) {
//         controller.ChangeClip(layer, clip);
//     };
//
//     constexpr ScriptFunction kFunctions[] = {
//         // Name, results and arguments; the texts are for the documentation.
//         {"setCurrentClip", "", "hObject, nLayer, nClip", SetCurrentClip},
//         // An older name for it, which is neither documented nor offered to plug-ins.
//         {"changeClip", "", "hObject, nLayer, nClip", SetCurrentClip, kInternal},
//         // A function or method of the engine can be the body.
//         {"setLevel", "", "hObject, nLayer, nLevel", Call<&AnimController::ChangeLevel>},
//         // Without an object the caller gets 0, false, "" or nil, or what stands here.
//         {"getScale", "nScale", "hObject, nLayer", Call<&AnimController::GetScale>, Else<1>},
//     };
//     constexpr ScriptConstant kConstants[] = {{"kPlaybackModeOnce", 0}, {"kPlaybackModeLoop", 2}};
//
//     constinit ScriptPackage AIScriptAPI_Animation("animation", kFunctions, kConstants);
//
// A line in AIScriptAPI.cpp adds the package to the engine. `PublicConstants` in ScriptPackage.h gives its
// constants to plug-ins.
//
// Parameters, each read from the next argument or arguments:
//
//     float, bool               an argument that is missing counts as 0 or false
//     const char*               "" without a text
//     const String&             for functions of the engine that take one; no copy is made
//     uint32_t, int32_t         cut off towards zero, and held within the type's range
//     uint8_t, uint16_t         the low bits of a uint32_t
//     an enum                   held within the range of its underlying type
//     Vector2, Vector3          two or three numbers
//     GFXColor                  red, green and blue from 0 to 1
//     ByteColor                 red, green, blue and alpha from 0 to 255
//     Object&, Scene&...        a handle of that kind; without one the body is not called
//     AnimController&...        a part of an object; an object that lacks it counts as missing
//     Object*, Scene*...        the same, but null when missing
//     NamedResource<T, kind>    the resource of that name, below the folder of the calling model
//     Game&, AIInstance&        no argument: the current game, the instance whose script calls
//     ScriptCall&               no argument: whatever else there is to know and to give
//
// Results: void, numbers, bool, texts, vectors and colours; pointers to objects, which become new handles, or
// nil when null; `const AIVariable*` for the value of a variable; `std::optional<T>` for nil in place of a
// value; `std::tuple` for several. A body that gives void can push results on its `ScriptCall` itself, in the
// end: when Lua has no memory for one, it leaves the body with a jump that skips destructors.
//
// A package with types of its own adds overloads of `ReadArgument` and `PushResult`, as in ScriptTypes.h.
// They belong directly into this namespace, where the templates find them.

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
    void* GetObject(uint32_t position, Handle::Kind kind) const;
    /// Any type that a parameter may have, for instance `Get<Object*>(3)`.
    template <typename T>
    auto Get(uint32_t position) const;
    /// As plug-ins see it; a text is the caller's.
    VRNX::AIVariable GetValue(uint32_t position) const;
    /// Stores the argument in a variable that keeps its type. False, without a change, for a value that
    /// doesn't suit.
    bool GetVariable(uint32_t position, AIVariable& variable) const;

    void PushNil();
    void PushNumber(float number);
    void PushBoolean(bool value);
    /// Null is an empty text.
    void PushText(const char* text, uint32_t length);
    /// A new handle, even for null.
    void PushHandle(Handle::Kind kind, void* object);
    void PushValue(const VRNX::AIVariable& value);
    /// Tables, objects and documents become new handles, or nil when there is none.
    void PushVariable(const AIVariable& variable);
    /// Values of every type that a function may give.
    template <typename... T>
    void Push(const T&... values);

    int GetResultCount() const { return m_resultCount; }

private:
    const VRNX::AIVariable& GetNative(uint32_t position) const;
    /// Counts a result. Null when a script's stack has no room for it.
    lua_State* AddLuaResult();
    VRNX::AIVariable& AddNativeResult() { return m_results[m_resultCount++] = VRNX::AIVariable(); }

    lua_State* m_lua = nullptr;
    int m_nativeCount = 0;
    int m_resultCount = 0;
    const VRNX::AIVariable* m_arguments = nullptr;
    VRNX::AIVariable* m_results = nullptr;
};

}  // namespace Corvane::EngineCore
