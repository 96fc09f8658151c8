#pragma once

#include <algorithm>
#include <array>
#include <concepts>
#include <limits>
#include <optional>
#include <string>
#include <tuple>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptCall.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Core/Vector3.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

// How arguments and results of script functions travel. The guide in ScriptCall.h tells how functions use
// this.

namespace Corvane::EngineCore {

class AIInstance;
class Game;
class GamePlayer;
class GFXMesh;
class GFXMovie;
class GFXPixelMap;
class GFXTextureMap;
class HUDAction;
class HUDElement;
class HUDTimer;
class HUDTree;
class MessageManager;
class XMLNode;
class XMLObject;
struct XMLAttr;

/// A colour that scripts give and get as four numbers from 0 to 255, not as three from 0 to 1.
struct ByteColor : GFXColor {
    static constexpr const char* kUnit = "0 to 255";
    ByteColor() = default;
    ByteColor(const GFXColor& color) : GFXColor(color) {}
};
/// A colour that scripts give and get as four numbers from 0 to 1.
struct AlphaColor : GFXColor {
    AlphaColor() = default;
    AlphaColor(const GFXColor& color) : GFXColor(color) {}
};

/// A number, or a vector of them, for which scripts have another unit. It holds what the engine has.
template <typename Unit, typename T = float>
struct InUnit {
    static constexpr const char* kUnit = Unit::kName;
    T value{};

    constexpr InUnit() = default;
    constexpr InUnit(const T& engineValue) : value(engineValue) {}
    constexpr operator const T&() const { return value; }
};
struct DegreeUnit {
    static constexpr const char* kName = "degrees";
    static float ToEngine(float degrees) { return degrees * Math::kDegreesToRadians; }
    static float ToScript(float radians) { return radians * Math::kRadiansToDegrees; }
};
struct PercentUnit {
    static constexpr const char* kName = "percent";
    static float ToEngine(float percent) { return percent * 0.01f; }
    static float ToScript(float fraction) { return fraction * 100; }
};
struct ByteUnit {
    static constexpr const char* kName = "0 to 255";
    static float ToEngine(float level) { return Math::Saturate(level * 0.003921569f); }
    static float ToScript(float fraction) { return fraction * 255; }
};
using Degrees = InUnit<DegreeUnit>;
using Percent = InUnit<PercentUnit>;
/// From 0 to 255 for scripts, from 0 to 1 in the engine.
using ByteLevel = InUnit<ByteUnit>;

/// A rotation that scripts give and get as three angles in degrees.
struct EulerAngles {
    static constexpr const char* kLetters = "nnn";
    static constexpr const char* kUnit = DegreeUnit::kName;
    Quaternion value;

    EulerAngles() = default;
    EulerAngles(const Quaternion& rotation) : value(rotation) {}
    operator const Quaternion&() const { return value; }
};

/// A resource that a script names. An empty name is found, and names none.
template <typename T, Resource::Type kType>
struct NamedResource {
    Ref<T> resource;
    bool found;

    /// False, without a change, for a missing one.
    bool StoreIn(Ref<T>& reference) const {
        if (found) reference = resource;
        return found;
    }
};
/// "" for null.
inline const char* GetResourceName(const Resource* resource) {
    return resource ? resource->GetName().GetText() : "";
}

/// Puts the folder of the model whose script runs before a resource's name.
String BuildFullResourceName(const String& name);

/// What surfaces and projectors can show: scripts give its name and its `GFXTextureMap::Type`. Without a name
/// it is null. Empty for one that is missing, and for a type that is none.
std::optional<Ref<Resource>> FindMap(const String& name, uint8_t type);
/// Null unless the map is a movie.
GFXMovie* GetMovie(const GFXTextureMap& map);

/// A point that is given in one of a node's spaces, as it is in the node.
inline Vector3 ToLocal(const Transform& transform, Vector3 point, Space space) {
    if (space == Space::kGlobal) transform.GlobalToLocal(point, true, true, true, true);
    if (space == Space::kParent) transform.ParentToLocal(point, true, true, true, true);
    return point;
}

// For colours whose alpha scripts set on its own.

inline void SetRGB(GFXColor& color, GFXColor rgb) {
    color.value = (rgb.value & 0xFFFFFF00) | color.GetAlpha();
}
inline void SetAlpha(GFXColor& color, float alpha) {
    color.value = (color.value & 0xFFFFFF00) | GFXColor(0, 0, 0, alpha).GetAlpha();
}

/// An argument of any type.
struct AnyArgument {
    const ScriptCall& call;
    uint32_t position;

    ScriptCall::Type GetType() const { return call.GetType(position); }
    /// As a parameter of type T would get it.
    template <typename T>
    auto Get() const;

    /// Sets a variable that keeps its type. False, without a change, for a value that doesn't suit.
    bool StoreIn(AIVariable& variable) const;
    /// Sets an element of a table or hash table, which takes the argument's type. Handles other than those of
    /// objects change nothing; what elements can't hold clears them.
    void StoreAsElement(AIVariable& element) const;
    /// Adds it to the message that is being built. False for what messages don't carry.
    bool PushTo(MessageManager& messages) const;
};

/// All arguments that are left.
struct MoreArguments {
    const ScriptCall& call;
    uint32_t first;

    uint32_t GetCount() const { return std::max(call.GetArgumentCount() + 1, first) - first; }
    AnyArgument operator[](uint32_t index) const { return {call, first + index}; }

    /// Adds them to the message that is being built, but for what messages don't carry. `report` is one of
    /// the functions of `Log`; the prefix begins its texts. With `keepsPlaces`, null stands for a handle that
    /// is left out.
    void PushTo(MessageManager& messages, void (*report)(int category, const char* text),
                const char* prefix = "", bool keepsPlaces = false) const;
};

/// As a result, an element of a table or hash table: tables, hash tables and documents in it read as nil, and
/// so does null.
struct Element {
    const AIVariable* value = nullptr;
};

// Which letters begin the names of a type's values in the documentation, one letter for each value: h for a
// handle, s for a text, b for a boolean, n for a number, k for one of the package's constants, i for either
// of the last two, v for any value, and a point for "...". A package's own type has them as its member
// `kLetters`.

template <typename T>
constexpr const char* kLetters = "h";
template <typename T>
requires requires {
    T::kLetters;
}
constexpr const char* kLetters<T> = T::kLetters;
template <std::integral T>
constexpr const char* kLetters<T> = "i";
template <typename T>
requires std::is_enum_v<T>
constexpr const char* kLetters<T> = "k";
template <>
inline constexpr const char* kLetters<void> = "";
template <>
inline constexpr const char* kLetters<ScriptCall> = "";
template <>
inline constexpr const char* kLetters<Game> = "";
template <>
inline constexpr const char* kLetters<AIInstance> = "";
template <>
inline constexpr const char* kLetters<bool> = "b";
template <>
inline constexpr const char* kLetters<float> = "n";
template <>
inline constexpr const char* kLetters<double> = "n";
template <>
inline constexpr const char* kLetters<const char*> = "s";
template <>
inline constexpr const char* kLetters<String> = "s";
template <typename T, Resource::Type kType>
constexpr const char* kLetters<NamedResource<T, kType>> = "s";
template <>
inline constexpr const char* kLetters<Vector2> = "nn";
template <>
inline constexpr const char* kLetters<Vector3> = "nnn";
template <>
inline constexpr const char* kLetters<GFXColor> = "nnn";
template <>
inline constexpr const char* kLetters<ByteColor> = "nnnn";
template <>
inline constexpr const char* kLetters<AlphaColor> = "nnnn";
template <typename Unit, typename T>
constexpr const char* kLetters<InUnit<Unit, T>> = kLetters<T>;
template <>
inline constexpr const char* kLetters<const AIVariable*> = "v";
template <>
inline constexpr const char* kLetters<Element> = "v";
template <>
inline constexpr const char* kLetters<AnyArgument> = "v";
template <>
inline constexpr const char* kLetters<MoreArguments> = ".";
template <typename T>
constexpr const char* kLetters<std::optional<T>> = kLetters<T>;
constexpr size_t CountLetters(const char* letters) {
    return std::char_traits<char>::length(letters);
}
template <typename... T>
constexpr auto kJoinedLetters = [] {
    std::array<char, (1 + ... + CountLetters(kLetters<T>))> joined{};
    char* end = joined.data();
    ((end = std::copy_n(kLetters<T>, CountLetters(kLetters<T>), end)), ...);
    return joined;
}();
template <typename... T>
constexpr const char* kLetters<std::tuple<T...>> = kJoinedLetters<T...>.data();

/// What the documentation says of a type's numbers, unless they are what everybody expects.
template <typename T>
constexpr const char* kUnit = "";
template <typename T>
requires requires {
    T::kUnit;
}
constexpr const char* kUnit<T> = T::kUnit;
template <typename T>
constexpr const char* kUnit<std::optional<T>> = kUnit<T>;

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

/// A server or session, which scripts know by the identifier that is in its handle; 0 is none.
template <Handle::Kind kKind>
struct IdentifierHandle {
    static constexpr const char* kLetters = "h";
    uint32_t identifier = 0;
};
using ServerHandle = IdentifierHandle<Handle::kServer>;
using SessionHandle = IdentifierHandle<Handle::kSession>;

/// The interface of the current user. It stands for a handle, which may name any other user or none: for a
/// user's own interface, take a `HUDTree&`.
struct CurrentHUDTree {
    static constexpr const char* kLetters = "h";
    HUDTree* tree;

    HUDTree& operator*() const { return *tree; }
    HUDTree* operator->() const { return tree; }
};
/// Null without a current user.
HUDTree* GetCurrentHUDTree();

/// How an object of the engine gives a part of it that functions may ask for in its place: a method without
/// arguments that may answer null.
template <typename T>
constexpr auto kGetPart = nullptr;
template <>
inline constexpr auto kGetPart<AIController> = &Object::GetAIController;
template <>
inline constexpr auto kGetPart<AnimController> = &Object::GetAnimController;
template <>
inline constexpr auto kGetPart<DYNController> = &Object::GetDYNController;
template <>
inline constexpr auto kGetPart<NAVController> = &Object::GetNAVController;
template <>
inline constexpr auto kGetPart<SoundController> = &Object::GetSoundController;
template <>
inline constexpr auto kGetPart<ObjectCameraAttributes> = &Object::GetCameraAttributes;
template <>
inline constexpr auto kGetPart<ObjectColliderAttributes> = &Object::GetColliderAttributes;
template <>
inline constexpr auto kGetPart<ObjectGroupAttributes> = &Object::GetGroupAttributes;
template <>
inline constexpr auto kGetPart<ObjectLightAttributes> = &Object::GetLightAttributes;
template <>
inline constexpr auto kGetPart<ObjectProjectorAttributes> = &Object::GetProjectorAttributes;
template <>
inline constexpr auto kGetPart<ObjectSensorAttributes> = &Object::GetSensorAttributes;
template <>
inline constexpr auto kGetPart<ObjectSfxAttributes> = &Object::GetSfxAttributes;
template <>
inline constexpr auto kGetPart<ObjectShapeAttributes> = &Object::GetShapeAttributes;

template <typename T>
concept IsPart = !std::same_as<decltype(kGetPart<T>), const std::nullptr_t>;

// Arguments. `ReadArgument` reads a parameter of type T from the next positions and steps over them. For a
// reference it gives a pointer, null when the argument is missing; for a value that may be missing it may
// give an optional.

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
    using Number = std::underlying_type_t<T>;
    // Of a narrow type the low bits count, whatever its sign.
    using Read = std::conditional_t<std::same_as<Number, int32_t>, int32_t, std::make_unsigned_t<Number>>;
    return T(ReadArgument(ArgumentType<Read>(), call, position));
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
inline EulerAngles ReadArgument(ArgumentType<EulerAngles>, const ScriptCall& call, uint32_t& position) {
    const Vector3 angles = ReadArgument(ArgumentType<Vector3>(), call, position) * -Math::kDegreesToRadians;
    EulerAngles rotation;
    rotation.value.SetAngles(angles.x, angles.y, angles.z);
    return rotation;
}
inline GFXColor ReadArgument(ArgumentType<GFXColor>, const ScriptCall& call, uint32_t& position) {
    const Vector3 channels = ReadArgument(ArgumentType<Vector3>(), call, position);
    return {channels.x, channels.y, channels.z, 1};
}
inline AlphaColor ReadArgument(ArgumentType<AlphaColor>, const ScriptCall& call, uint32_t& position) {
    const Vector3 channels = ReadArgument(ArgumentType<Vector3>(), call, position);
    return GFXColor(channels.x, channels.y, channels.z, call.GetNumber(position++));
}
inline ByteColor ReadArgument(ArgumentType<ByteColor>, const ScriptCall& call, uint32_t& position) {
    uint8_t channels[4];
    for (uint8_t& channel : channels) channel = ReadArgument(ArgumentType<uint8_t>(), call, position);
    return GFXColor::FromBytes(channels[0], channels[1], channels[2], channels[3]);
}
template <typename Unit>
InUnit<Unit> ReadArgument(ArgumentType<InUnit<Unit>>, const ScriptCall& call, uint32_t& position) {
    return Unit::ToEngine(call.GetNumber(position++));
}
template <typename Unit>
InUnit<Unit, Vector2> ReadArgument(ArgumentType<InUnit<Unit, Vector2>>, const ScriptCall& call,
                                   uint32_t& position) {
    const Vector2 v = ReadArgument(ArgumentType<Vector2>(), call, position);
    return Vector2(Unit::ToEngine(v.x), Unit::ToEngine(v.y));
}

template <HasHandle T>
T* ReadArgument(ArgumentType<T*>, const ScriptCall& call, uint32_t& position) {
    return static_cast<T*>(call.GetObject(position++, Handle::Kind(kHandleKind<std::remove_cv_t<T>>)));
}
template <HasHandle T>
T* ReadArgument(ArgumentType<T&>, const ScriptCall& call, uint32_t& position) {
    return ReadArgument(ArgumentType<T*>(), call, position);
}
template <Handle::Kind kKind>
IdentifierHandle<kKind> ReadArgument(ArgumentType<IdentifierHandle<kKind>>, const ScriptCall& call,
                                     uint32_t& position) {
    const Handle* handle = call.GetHandle(position++);
    return {handle && handle->kind == kKind ? uint32_t(handle->identifier) : 0};
}

template <typename Whole, typename T>
T* ReadPart(T* (Whole::*getPart)() const, const ScriptCall& call, uint32_t& position) {
    const Whole* whole = ReadArgument(ArgumentType<Whole&>(), call, position);
    return whole ? (whole->*getPart)() : nullptr;
}
template <IsPart T>
T* ReadArgument(ArgumentType<T&>, const ScriptCall& call, uint32_t& position) {
    return ReadPart(kGetPart<T>, call, position);
}

/// The interface of a user at this device.
HUDTree* ReadArgument(ArgumentType<HUDTree&>, const ScriptCall& call, uint32_t& position);
inline std::optional<CurrentHUDTree> ReadArgument(ArgumentType<CurrentHUDTree>, const ScriptCall&,
                                                  uint32_t& position) {
    ++position;
    HUDTree* tree = GetCurrentHUDTree();
    return tree ? std::optional(CurrentHUDTree{tree}) : std::nullopt;
}

/// What a function needs beside its arguments.
Game* ReadArgument(ArgumentType<Game&>, const ScriptCall& call, uint32_t& position);
AIInstance* ReadArgument(ArgumentType<AIInstance&>, const ScriptCall& call, uint32_t& position);

inline AnyArgument ReadArgument(ArgumentType<AnyArgument>, const ScriptCall& call, uint32_t& position) {
    return {call, position++};
}
inline MoreArguments ReadArgument(ArgumentType<MoreArguments>, const ScriptCall& call, uint32_t& position) {
    return {call, position};
}

/// Empty when the call gives fewer arguments.
template <typename T>
std::optional<T> ReadArgument(ArgumentType<std::optional<T>>, const ScriptCall& call, uint32_t& position) {
    if (position <= call.GetArgumentCount()) return ReadArgument(ArgumentType<T>(), call, position);
    position += uint32_t(CountLetters(kLetters<T>));
    return {};
}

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
inline void PushResult(ScriptCall& call, const EulerAngles& rotation) {
    Vector3 angles;
    rotation.value.GetAngles(angles);
    // The sum has no negative zeros, which scripts would show.
    call.Push(angles * -Math::kRadiansToDegrees + Vector3());
}
inline void PushResult(ScriptCall& call, const GFXColor& color) {
    constexpr float kScale = 1 / 255.0f;
    call.Push(color.GetRed() * kScale, color.GetGreen() * kScale, color.GetBlue() * kScale);
}
inline void PushResult(ScriptCall& call, const AlphaColor& color) {
    call.Push(static_cast<const GFXColor&>(color), color.GetAlpha() * (1 / 255.0f));
}
inline void PushResult(ScriptCall& call, const ByteColor& color) {
    call.Push(color.GetRed(), color.GetGreen(), color.GetBlue(), color.GetAlpha());
}
template <typename Unit>
void PushResult(ScriptCall& call, InUnit<Unit> number) {
    call.PushNumber(Unit::ToScript(number));
}
template <typename Unit>
void PushResult(ScriptCall& call, const InUnit<Unit, Vector2>& v) {
    call.Push(Unit::ToScript(v.value.x), Unit::ToScript(v.value.y));
}
inline void PushResult(ScriptCall& call, const AIVariable* variable) {
    variable ? call.PushVariable(*variable) : call.PushNil();
}
void PushResult(ScriptCall& call, Element element);
template <HasHandle T>
void PushResult(ScriptCall& call, T* object) {
    if (!object) return call.PushNil();
    using Class = std::remove_cv_t<T>;
    call.PushHandle(Handle::Create(Handle::Kind(kHandleKind<Class>), const_cast<Class*>(object)));
}
template <Handle::Kind kKind>
void PushResult(ScriptCall& call, IdentifierHandle<kKind> handle) {
    handle.identifier ? call.PushHandle(Handle::Create(kKind, handle.identifier)) : call.PushNil();
}
template <typename T>
void PushResult(ScriptCall& call, const std::optional<T>& value) {
    if (value) return PushResult(call, *value);
    for (const char* letter = kLetters<T>; *letter; ++letter) call.PushNil();
}
template <typename... T>
void PushResult(ScriptCall& call, const std::tuple<T...>& values) {
    std::apply([&](const T&... value) { call.Push(value...); }, values);
}

template <typename T>
auto ScriptCall::Get(uint32_t position) const {
    return ReadArgument(ArgumentType<T>(), *this, position);
}

template <typename T>
auto AnyArgument::Get() const {
    return call.Get<T>(position);
}

template <typename... T>
void ScriptCall::Push(const T&... values) {
    (PushResult(*this, values), ...);
}

}  // namespace Corvane::EngineCore
