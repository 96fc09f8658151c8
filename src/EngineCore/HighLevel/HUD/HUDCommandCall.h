#pragma once

#include <algorithm>
#include <tuple>
#include <type_traits>

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

/// A command of an action at work. The body of a command is an ordinary function: the types of its parameters
/// say how they are read, one after the other, from the command's arguments.
///
///     HUDElement&, HUDTimer&...   a member of the tree; without it the body is not called
///     HUDElement*...              the same, but null when it is missing
///     bool, float, uint8_t...     held within the type's range; 0 for anything else
///     In<factor, offset>, Pair    numbers in a unit of their own, which become the engine's
///     const String&, GFXColor     a text; four numbers from 0 to 255
///     HUDAction::Value&           a register, by its number; without it the body is not called
///     const HUDAction::Value&     any argument
///     HUDCommandCall&             no argument: the call itself
///
/// A body that gives a bool answers whether the command is over; the others are. One that is not is called
/// again in the next frame.
class HUDCommandCall {
public:
    using Value = HUDAction::Value;
    static constexpr const char* kLetters = "";

    template <float kFactor, float kOffset = 0.0f>
    struct In {
        static constexpr const char* kLetters = "n";
        float value;
        operator float() const { return value; }
    };
    template <typename Unit>
    struct Pair {
        static constexpr const char* kLetters = "nn";
        Unit x;
        Unit y;
        operator Vector2() const { return {x, y}; }
    };

    HUDCommandCall(HUDAction& action, const Array<Value>& arguments, float seconds)
        : tree(action.GetTree()), m_action(action), m_arguments(arguments), m_seconds(seconds) {}

    template <typename Result, typename... Parameters>
    bool Run(Result (*body)(Parameters...)) {
        std::tuple<Argument<Parameters>...> arguments;
        const auto run = [&](auto&... argument) {
            (Read(argument), ...);
            if (!(IsThere(argument) && ...)) return true;
            if constexpr (std::is_void_v<Result>)
                return body(argument...), true;
            else
                return body(argument...);
        };
        return std::apply(run, arguments);
    }

    HUDTree& tree;

    bool HasNext() const { return m_next < m_arguments.GetCount(); }
    /// The next argument, or what it stands for if it is a runtime value; empty behind the last one. Valid
    /// until the next call.
    const Value& Next();

    // What takes time. These answer whether it is over.

    bool CallAction(HUDAction& callee, bool waits);
    bool Sleep(float duration);
    /// Moves a value on towards its target.
    template <typename T>
    bool Interpolate(T& value, const T& target, HUDAction::Interpolator interpolator, float duration) {
        float& elapsed = m_action.m_elapsed;
        if (elapsed < duration && value != target) {
            const float now = std::min(elapsed + m_seconds, duration);
            value = Blend(value, target, HUDAction::ComputeDeltaFactor(interpolator, elapsed, now, duration));
            elapsed = now;
            return false;
        }
        value = target;
        return true;
    }

private:
    template <typename T>
    struct Needed {
        T* object = nullptr;
        operator T&() const { return *object; }
    };
    template <typename T>
    static auto GetArgument(std::type_identity<T>) -> T;
    template <typename T>
    static auto GetArgument(std::type_identity<const T&>) -> T;
    template <typename T>
    static auto GetArgument(std::type_identity<T&>) -> Needed<T>;
    /// What holds the argument for a parameter of a body.
    template <typename T>
    using Argument = decltype(GetArgument(std::type_identity<T>()));

    template <typename T>
    static bool IsThere(const T&) {
        return true;
    }
    template <typename T>
    static bool IsThere(const Needed<T>& needed) {
        return needed.object;
    }

    void Read(bool& value);
    void Read(float& value);
    void Read(uint8_t& value);
    /// Negative numbers become the largest one, which names nothing.
    void Read(uint32_t& value);
    void Read(HUDAction::Interpolator& value);
    void Read(String& value);
    void Read(GFXColor& value);
    void Read(Value& value) { value = Next(); }
    template <float kFactor, float kOffset>
    void Read(In<kFactor, kOffset>& number) {
        Read(number.value);
        number.value = number.value * kFactor + kOffset;
    }
    template <typename Unit>
    void Read(Pair<Unit>& pair) {
        Read(pair.x);
        Read(pair.y);
    }
    template <typename T>
    void Read(T*& member) {
        const auto* link = std::get_if<HUDLink<T>>(&Next());
        member = link ? tree.Find(*link) : nullptr;
    }
    template <typename T>
    void Read(Needed<T>& needed) {
        Read(needed.object);
    }
    void Read(Needed<Value>& needed);
    void Read(Needed<HUDCommandCall>& needed) { needed.object = this; }

    Value GetRuntimeValue(HUDAction::RuntimeValue value) const;
    template <typename T>
    T Blend(const T& value, const T& target, float factor) {
        return value + (target - value) * factor;
    }
    GFXColor Blend(GFXColor value, GFXColor target, float factor);
    uint8_t Blend(uint8_t value, uint8_t target, float factor, uint32_t channel = 0);

    HUDAction& m_action;
    const Array<Value>& m_arguments;
    const float m_seconds;
    uint32_t m_next = 0;
    bool m_isRuntimeValue = false;  ///< the last argument
    Value m_runtimeValue;
};

}  // namespace Corvane::EngineCore
