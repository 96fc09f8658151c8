#pragma once

#include <concepts>
#include <limits>
#include <optional>
#include <tuple>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

// How arguments and results of script functions travel. ScriptCall.h tells how functions use this; a package
// adds its own types with further overloads of `ReadArgument` and `PushResult`.

namespace Corvane::EngineCore {

class AIInstance;
class Game;
class GamePlayer;
class GFXMesh;
class GFXPixelMap;
class HUDAction;
class HUDElement;
class HUDTimer;
class MessageManager;
class XMLNode;
class XMLObject;
struct XMLAttr;

/// A colour that scripts give and get as four numbers from 0 to 255, not as three from 0 to 1.
struct ByteColor : GFXColor {
    ByteColor() = default;
    ByteColor(const GFXColor& color) : GFXColor(color) {}
};

/// A resource that a script names. An empty name is found, and names none.
template <typename T, Resource::Type kType>
struct NamedResource {
    Ref<T> resource;
    bool found;
};

/// Puts the folder of the model whose script runs before a resource's name.
String BuildFullResourceName(const String& name);

/// Adds an argument to the message that is being built. False for what messages don't carry.
bool PushMessageArgument(MessageManager& messages, const ScriptCall& call, uint32_t position);

/// The kind of the handles that stand for a class, or 0.
template <typename T>
constexpr uint32_t kHandleKind = 0;
template <>
inline constexpr uint32_t kHandleKind<Object> = Handle::kObject;
template <>
inline constexpr uint32_t kHandleKind<GamePlayer> = Handle::kUser;
template <>
inline constexpr uint32_t kHandleKind<Scene> = Handle::kScene;
template <>
inline constexpr uint32_t kHandleKind<HUDElement> = Handle::kHUDComponent;
template <>
inline constexpr uint32_t kHandleKind<HUDAction> = Handle::kHUDAction;
template <>
inline constexpr uint32_t kHandleKind<HUDTimer> = Handle::kHUDTimer;
template <>
inline constexpr uint32_t kHandleKind<AIVariable::Table> = Handle::kTable;
template <>
inline constexpr uint32_t kHandleKind<AIVariable::VariableHashTable> = Handle::kHashTable;
template <>
inline constexpr uint32_t kHandleKind<XMLObject> = Handle::kXMLObject;
template <>
inline constexpr uint32_t kHandleKind<XMLNode> = Handle::kXMLElement;
template <>
inline constexpr uint32_t kHandleKind<XMLAttr> = Handle::kXMLAttribute;
template <>
inline constexpr uint32_t kHandleKind<GFXPixelMap> = Handle::kPixelMap;
template <>
inline constexpr uint32_t kHandleKind<GFXMesh> = Handle::kMesh;

template <typename T>
concept HasHandle = bool(kHandleKind<std::remove_cv_t<T>>);

/// How an object gives a part of it that functions may ask for in its place. A package says so for its own
/// part.
template <typename T>
constexpr auto kGetObjectPart = nullptr;
template <>
inline constexpr auto kGetObjectPart<AIController> = &Object::GetAIController;

template <typename T>
concept IsObjectPart = !std::same_as<decltype(kGetObjectPart<T>), const std::nullptr_t>;

// Arguments. `ReadArgument` reads a parameter of type T from the next positions and steps over them. For a
// reference it gives a pointer, null when the argument is missing.

template <typename T>
struct ArgumentType {};

template <typename T>
concept IsEnum = std::is_enum_v<T>;

/// Cuts a number off towards zero and holds it within the type's range.
template <std::integral T>
T TruncateTo(float number) {
    // The largest values of wide types are no floats: the conversion gives the next one above.
    if (number >= float(std::numeric_limits<T>::max())) return std::numeric_limits<T>::max();
    if (number <= float(std::numeric_limits<T>::min())) return std::numeric_limits<T>::min();
    return number == number ? T(number) : 0;
}

inline float ReadArgument(ArgumentType<float>, const ScriptCall& call, uint32_t& position) {
    return call.GetNumber(position++);
}
inline bool ReadArgument(ArgumentType<bool>, const ScriptCall& call, uint32_t& position) {
    return call.GetBoolean(position++);
}
inline int32_t ReadArgument(ArgumentType<int32_t>, const ScriptCall& call, uint32_t& position) {
    return TruncateTo<int32_t>(call.GetNumber(position++));
}
template <std::unsigned_integral T>
T ReadArgument(ArgumentType<T>, const ScriptCall& call, uint32_t& position) {
    return T(TruncateTo<uint32_t>(call.GetNumber(position++)));
}
template <IsEnum T>
T ReadArgument(ArgumentType<T>, const ScriptCall& call, uint32_t& position) {
    return T(TruncateTo<std::underlying_type_t<T>>(call.GetNumber(position++)));
}
inline const char* ReadArgument(ArgumentType<const char*>, const ScriptCall& call, uint32_t& position) {
    const char* text = call.GetText(position++);
    return text ? text : "";
}
inline ConstString ReadArgument(ArgumentType<String>, const ScriptCall& call, uint32_t& position) {
    return call.GetText(position++);
}
inline Vector2 ReadArgument(ArgumentType<Vector2>, const ScriptCall& call, uint32_t& position) {
    position += 2;
    return {call.GetNumber(position - 2), call.GetNumber(position - 1)};
}
inline Vector3 ReadArgument(ArgumentType<Vector3>, const ScriptCall& call, uint32_t& position) {
    position += 3;
    return {call.GetNumber(position - 3), call.GetNumber(position - 2), call.GetNumber(position - 1)};
}
inline GFXColor ReadArgument(ArgumentType<GFXColor>, const ScriptCall& call, uint32_t& position) {
    const Vector3 channels = ReadArgument(ArgumentType<Vector3>(), call, position);
    return {channels.x, channels.y, channels.z, 1};
}
inline ByteColor ReadArgument(ArgumentType<ByteColor>, const ScriptCall& call, uint32_t& position) {
    uint8_t channels[4];
    for (uint8_t& channel : channels) channel = ReadArgument(ArgumentType<uint8_t>(), call, position);
    return GFXColor::FromBytes(channels[0], channels[1], channels[2], channels[3]);
}

template <HasHandle T>
T* ReadArgument(ArgumentType<T*>, const ScriptCall& call, uint32_t& position) {
    return static_cast<T*>(call.GetObject(position++, Handle::Kind(kHandleKind<std::remove_cv_t<T>>)));
}
template <HasHandle T>
T* ReadArgument(ArgumentType<T&>, const ScriptCall& call, uint32_t& position) {
    return ReadArgument(ArgumentType<T*>(), call, position);
}

template <IsObjectPart T>
T* ReadArgument(ArgumentType<T&>, const ScriptCall& call, uint32_t& position) {
    const Object* object = ReadArgument(ArgumentType<Object*>(), call, position);
    return object ? (object->*kGetObjectPart<T>)() : nullptr;
}

/// What a function needs beside its arguments.
Game* ReadArgument(ArgumentType<Game&>, const ScriptCall& call, uint32_t& position);
AIInstance* ReadArgument(ArgumentType<AIInstance&>, const ScriptCall& call, uint32_t& position);

/// Whether a reference parameter asks for an object of the engine, not for a value.
template <typename T>
concept IsObjectArgument = requires(const ScriptCall& call, uint32_t& position) {
    ReadArgument(ArgumentType<T&>(), call, position);
};

template <typename T, Resource::Type kType>
NamedResource<T, kType> ReadArgument(ArgumentType<NamedResource<T, kType>>, const ScriptCall& call,
                                     uint32_t& position) {
    const ConstString name(call.GetText(position++));
    if (name.IsEmpty()) return {nullptr, true};
    Ref<T> resource = ResourceFactory::GetInstance()->Get<T>(kType, BuildFullResourceName(name));
    const bool found = resource != nullptr;
    return {std::move(resource), found};
}

// Results. The default value of a type is what the caller gets when the function could not be called.

template <typename T>
constexpr int kResultCount = 1;
template <>
inline constexpr int kResultCount<Vector2> = 2;
template <>
inline constexpr int kResultCount<Vector3> = 3;

template <typename T>
concept IsScalar = IsEnum<T> || std::is_arithmetic_v<T>;

inline void PushResult(ScriptCall& call, std::nullptr_t) {
    call.PushNil();
}
template <IsScalar T>
void PushResult(ScriptCall& call, T value) {
    if constexpr (std::same_as<T, bool>)
        call.PushBoolean(value);
    else
        call.PushNumber(float(value));
}
inline void PushResult(ScriptCall& call, const char* text) {
    call.PushText(text, text ? uint32_t(std::strlen(text)) : 0);
}
inline void PushResult(ScriptCall& call, const String& text) {
    call.PushText(text.GetText(), text.GetLength());
}
inline void PushResult(ScriptCall& call, const Vector2& v) {
    call.Push(v.x, v.y);
}
inline void PushResult(ScriptCall& call, const Vector3& v) {
    call.Push(v.x, v.y, v.z);
}
inline void PushResult(ScriptCall& call, const GFXColor& color) {
    constexpr float kScale = 1 / 255.0f;
    call.Push(color.GetRed() * kScale, color.GetGreen() * kScale, color.GetBlue() * kScale);
}
inline void PushResult(ScriptCall& call, const ByteColor& color) {
    call.Push(color.GetRed(), color.GetGreen(), color.GetBlue(), color.GetAlpha());
}
inline void PushResult(ScriptCall& call, const AIVariable* variable) {
    variable ? call.PushVariable(*variable) : call.PushNil();
}
template <HasHandle T>
void PushResult(ScriptCall& call, T* object) {
    if (!object) return call.PushNil();
    call.PushHandle(Handle::Kind(kHandleKind<std::remove_cv_t<T>>), const_cast<std::remove_cv_t<T>*>(object));
}
template <typename T>
void PushResult(ScriptCall& call, const std::optional<T>& value) {
    if (value) return PushResult(call, *value);
    for (int i = 0; i < kResultCount<T>; ++i) call.PushNil();
}
template <typename... T>
void PushResult(ScriptCall& call, const std::tuple<T...>& values) {
    std::apply([&](const T&... value) { call.Push(value...); }, values);
}

template <typename T>
auto ScriptCall::Get(uint32_t position) const {
    return ReadArgument(ArgumentType<T>(), *this, position);
}

template <typename... T>
void ScriptCall::Push(const T&... values) {
    (PushResult(*this, values), ...);
}

}  // namespace Corvane::EngineCore
