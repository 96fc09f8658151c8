#pragma once

#include <functional>
#include <span>

#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"

// The tables of a package; ScriptCall.h tells how to write one.

namespace Corvane::EngineCore {

template <typename Type>
struct SignatureOf;
template <typename Result, typename... Parameters>
struct SignatureOf<Result (*)(Parameters...)> {
    using Type = Result(Parameters...);
};
template <typename Class, typename Result, typename... Parameters>
struct SignatureOf<Result (Class::*)(Parameters...)> {
    using Type = Result(Class&, Parameters...);
};
template <typename Class, typename Result, typename... Parameters>
struct SignatureOf<Result (Class::*)(Parameters...) const> {
    using Type = Result(const Class&, Parameters...);
};

/// A function or method as a body, with the signature of its own or another that converts.
template <auto kFunction, typename Signature = typename SignatureOf<decltype(kFunction)>::Type>
struct FunctionBody;
template <auto kFunction, typename Result, typename... Parameters>
struct FunctionBody<kFunction, Result(Parameters...)> {
    Result operator()(Parameters... parameters) const {
        return static_cast<Result>(std::invoke(kFunction, std::forward<Parameters>(parameters)...));
    }
};
template <auto kFunction>
constexpr FunctionBody<kFunction> Call;
template <auto kFunction, typename Signature>
constexpr FunctionBody<kFunction, Signature> CallAs;

/// A parameter that a function or method of the engine finds, such as `Found<&GFXMesh::GetSubset>`: its own
/// arguments are read, the first of which is an object. When it gives null, the body is not called.
template <auto kFind, typename Signature = typename SignatureOf<decltype(kFind)>::Type>
struct Found;
template <auto kFind, typename Pointer, typename Whole, typename... Keys>
struct Found<kFind, Pointer(Whole&, Keys...)> {
    static constexpr const char* kLetters = kJoinedLetters<std::remove_cv_t<Whole>, Keys...>.data();
    Pointer pointer;

    auto& operator*() const { return *pointer; }
    Pointer operator->() const { return pointer; }
};
template <auto kFind, typename Pointer, typename Whole, typename... Keys>
std::optional<Found<kFind, Pointer(Whole&, Keys...)>> ReadArgument(
    ArgumentType<Found<kFind, Pointer(Whole&, Keys...)>>, const ScriptCall& call, uint32_t& position) {
    Whole* whole = ReadArgument(ArgumentType<std::remove_cv_t<Whole>&>(), call, position);
    // Braces keep the order.
    const std::tuple<Keys...> keys{ReadArgument(ArgumentType<Keys>(), call, position)...};
    if (!whole) return {};
    const auto find = [&](const Keys&... key) { return std::invoke(kFind, *whole, key...); };
    if (Pointer pointer = std::apply(find, keys)) return {{pointer}};
    return {};
}

/// The results of a call that lacks an object, when they are not the default ones.
template <auto... kValues>
struct ElseResults {
    static constexpr size_t kCount = sizeof...(kValues);
    static void Push(ScriptCall& call) { call.Push(kValues...); }
};
template <auto... kValues>
constexpr ElseResults<kValues...> Else;

/// Steps over the names that the documentation has for the values of a type. False when they don't fit.
constexpr bool TakeNames(const char*& names, const char* letters) {
    for (; *letters; ++letters) {
        // The handle of a table may begin with t; names such as "x", "vx" and "iIndex" are those of numbers.
        const bool hasLetter = names[0] && names[1] >= 'A' && names[1] <= 'Z';
        const char given = !hasLetter ? 'n' : names[0] == 't' ? 'h' : names[0] == 'i' ? 'n' : names[0];
        const bool isNumber = given == 'n' || given == 'k';
        const bool takesBoth = *letters == 'i' || *letters == 'k';
        if (!names[0] || (names[0] == '.') != (*letters == '.')) return false;
        if (*letters != '.' && *letters != 'v' && given != 'v' && given != *letters &&
            !(isNumber && takesBoth))
            return false;
        while (*names && *names != ',') ++names;
        while (*names == ',' || *names == ' ') ++names;
    }
    return true;
}

/// Whether a call may go without this parameter. Another type of a package's own has `kIsOptional`.
template <typename T>
constexpr bool IsOptional = std::same_as<T, MoreArguments> || requires {
    T::kIsOptional;
};
template <typename T>
constexpr bool IsOptional<std::optional<T>> = true;

namespace {
/// Another type in each file: packages may read a class of the engine in ways of their own.
struct ThisFile;
}  // namespace

/// The two ways into a body.
template <typename Body, typename Neutral, typename File, typename Signature = decltype(&Body::operator())>
class ScriptEntry;

template <typename Body, typename Neutral, typename File, typename Result, typename... Parameters>
class ScriptEntry<Body, Neutral, File, Result (Body::*)(Parameters...) const> {
public:
    static int CallFromScript(lua_State* lua) {
        ScriptCall call(lua);
        Run(call, 1);
        return call.Finish();
    }
    static int CallFromPlugin(int argumentCount, const VRNX::AIVariable* arguments,
                              VRNX::AIVariable* results) {
        ScriptCall call(argumentCount, arguments, results);
        Run(call, 1);
        return call.GetResultCount();
    }

    // Whether the documentation names what the body takes and gives. A body that asks for the call may read
    // more arguments, and push its results.
    static constexpr bool FitsArguments(const char* names) {
        constexpr bool readsMore = (std::same_as<std::remove_cvref_t<Parameters>, ScriptCall> || ...);
        return (TakeNames(names, kLetters<std::remove_cvref_t<Parameters>>) && ...) && (!*names || readsMore);
    }
    static constexpr uint32_t CountNeededArguments() {
        uint32_t count = 0;
        bool isNeeded = true;
        ((isNeeded &= !IsOptional<std::remove_cvref_t<Parameters>>,
          count += isNeeded ? uint32_t(CountLetters(kLetters<std::remove_cvref_t<Parameters>>)) : 0),
         ...);
        return count;
    }
    static constexpr const char* GetUnit() {
        const char* unit = kUnit<std::decay_t<Result>>;
        ((unit = *unit ? unit : kUnit<std::remove_cvref_t<Parameters>>), ...);
        return unit;
    }
    static constexpr bool FitsResults(const char* names) {
        if constexpr (!std::is_void_v<Neutral>) {
            uint32_t count = *names != 0;
            for (const char* c = names; *c; ++c) count += *c == ',';
            if (count != Neutral::kCount) return false;
        }
        if constexpr (!std::is_void_v<Result>)
            return TakeNames(names, kLetters<std::decay_t<Result>>) && !*names;
        // It can't push them when an object is missing.
        constexpr bool pushes = (std::same_as<Parameters, ScriptCall&> || ...);
        constexpr bool mayMiss = (IsObjectArgument<std::remove_cvref_t<Parameters>> || ...);
        return !*names || (pushes && (!mayMiss || *names == '.' || !std::is_void_v<Neutral>));
    }

private:
    /// Reads one argument after the other; the first object that is missing ends the call.
    template <typename... Ready>
    static void Run(ScriptCall& call, uint32_t position, Ready&... ready) {
        if constexpr (sizeof...(Ready) < sizeof...(Parameters)) {
            using Parameter = std::tuple_element_t<sizeof...(Ready), std::tuple<Parameters...>>;
            using T = std::remove_cvref_t<Parameter>;
            if constexpr (std::same_as<T, ScriptCall>) {
                Run(call, position, ready..., call);
            } else if constexpr (std::is_reference_v<Parameter> && IsObjectArgument<T>) {
                const uint32_t own = position;
                T* object = ReadArgument(ArgumentType<T&>(), call, position);
                if (!object) return GiveUp<T>(call, own);
                Run(call, position, ready..., *object);
            } else {
                const uint32_t own = position;
                auto value = ReadArgument(ArgumentType<T>(), call, position);
                if constexpr (std::same_as<decltype(value), std::optional<T>>) {
                    if (!value) return GiveUp<T>(call, own);
                    Run(call, position, ready..., *value);
                } else {
                    Run(call, position, ready..., value);
                }
            }
        } else if constexpr (std::is_void_v<Result>) {
            Body()(ready...);
        } else if constexpr (requires(const Result& result) { result.has_value(); } &&
                             !std::is_void_v<Neutral>) {
            const auto result = Body()(ready...);
            result ? call.Push(*result) : PushNeutral(call);
        } else {
            call.Push(Body()(ready...));
        }
    }
    /// The argument for a parameter of type T is missing.
    template <typename T>
    static void GiveUp(ScriptCall& call, uint32_t position) {
        PushNeutral(call);
        constexpr bool mayPush = (std::same_as<Parameters, ScriptCall&> || ...);
        if constexpr (*kLetters<T> != 0 && !(std::is_void_v<Result> && std::is_void_v<Neutral> && mayPush))
            call.HintAtMissingObject(position);
    }
    static void PushNeutral(ScriptCall& call) {
        if constexpr (!std::is_void_v<Neutral>)
            Neutral::Push(call);
        else if constexpr (!std::is_void_v<Result>)
            call.Push(std::decay_t<Result>());
    }
};

/// Options of a function in its table, behind the body.
enum ScriptFunctionOption {
    kInternal,            ///< neither documented nor for plug-ins
    kInternalForPlugins,  ///< not documented
};
/// For a function that plug-ins know by another identifier than that of its name.
struct NativeIdentifier {
    uint32_t value;
};

class ScriptFunction : public ScriptAPIFunction {
public:
    /// Behind the body: options, what the names don't tell, `Else`, or a unit that the types don't tell.
    template <typename Body, typename... Options>
    constexpr ScriptFunction(const char* name, const char* results, const char* arguments, Body,
                             Options... options)
        : ScriptAPIFunction{name,
                            Entry<Body, Options...>::CallFromScript,
                            Entry<Body, Options...>::CallFromPlugin,
                            results,
                            arguments,
                            "",
                            0},
          m_neededArgumentCount(Entry<Body, Options...>::CountNeededArguments()),
          m_unit(Entry<Body, Options...>::GetUnit()) {
        (Set(options), ...);
        // Those that aren't documented may have no texts.
        if (flag == 0 && !Entry<Body, Options...>::FitsArguments(arguments)) ArgumentNamesDoNotFitTheBody();
        if (flag == 0 && !Entry<Body, Options...>::FitsResults(results)) ResultNamesDoNotFitTheBody();
    }
    /// A function of Lua's own library.
    constexpr ScriptFunction(const char* name, int (*luaFunction)(lua_State*))
        : ScriptAPIFunction{name, luaFunction, nullptr, "", "", "", 1} {}

    constexpr uint32_t GetNativeIdentifier(const char* package) const {
        return m_nativeIdentifier ? m_nativeIdentifier : VRNX::GetFunctionIdentifier(package, name);
    }

    /// Without optional ones at the end.
    constexpr uint32_t GetNeededArgumentCount() const { return m_neededArgumentCount; }
    /// Of its numbers, such as "degrees". Empty when they are what everybody expects.
    constexpr const char* GetUnit() const { return m_unit; }

private:
    template <typename... Options>
    struct NeutralAmong {
        using Type = void;
    };
    template <auto... kValues, typename... Others>
    struct NeutralAmong<ElseResults<kValues...>, Others...> {
        using Type = ElseResults<kValues...>;
    };
    template <typename First, typename... Others>
    struct NeutralAmong<First, Others...> : NeutralAmong<Others...> {};
    template <typename Body, typename... Options>
    using Entry = ScriptEntry<Body, typename NeutralAmong<Options...>::Type, ThisFile>;

    // The compiler stops at a row that calls one of these.
    static void ArgumentNamesDoNotFitTheBody() {}
    static void ResultNamesDoNotFitTheBody() {}

    constexpr void Set(ScriptFunctionOption option) {
        flag = 1;
        if (option == kInternal) nativeFunction = nullptr;
    }
    constexpr void Set(NativeIdentifier identifier) { m_nativeIdentifier = identifier.value; }
    constexpr void Set(const char* text) { description = text; }
    template <auto... kValues>
    constexpr void Set(ElseResults<kValues...>) {}
    template <typename Unit>
    requires requires { Unit::kName; }
    constexpr void Set(Unit) { m_unit = Unit::kName; }

    uint32_t m_nativeIdentifier = 0;
    uint32_t m_neededArgumentCount = 0;
    const char* m_unit = "";
};

struct ScriptConstant : ScriptAPIConstant {
    constexpr ScriptConstant(const char* name, float value)
        : ScriptAPIConstant{name, kNumber, value, nullptr, 0} {}
    /// With what the name doesn't tell, such as the unit of a value that goes with it.
    constexpr ScriptConstant(const char* name, float value, const char* description)
        : ScriptConstant(name, value) {
        this->description = description;
    }
    constexpr ScriptConstant(const char* name, float value, ScriptFunctionOption)
        : ScriptConstant(name, value) {
        flag = 1;
    }

    const char* description = "";
};

/// A package made of tables that live as long as the program.
class ScriptPackage : public ScriptAPIPackage {
public:
    using Functions = std::span<const ScriptFunction>;
    using Constants = std::span<const ScriptConstant>;

    /// `pluginFunctions` are those that scripts don't see.
    constexpr ScriptPackage(const char* name, Functions functions, Constants constants = {},
                            Functions pluginFunctions = {})
        : m_name(name),
          m_functions(functions),
          m_tables(&m_functions, 1),
          m_constants(constants),
          m_pluginFunctions(pluginFunctions) {}
    /// For a large package, whose functions are in tables of several files. They count as one.
    constexpr ScriptPackage(const char* name, std::span<const Functions> tables, Constants constants = {})
        : m_name(name), m_tables(tables), m_constants(constants) {}

    const char* GetName() const override { return m_name; }
    uint32_t GetFunctionsCount() const override {
        uint32_t count = 0;
        for (const Functions table : m_tables) count += uint32_t(table.size());
        return count;
    }
    uint32_t GetConstantsCount() const override { return uint32_t(m_constants.size()); }
    const ScriptFunction* GetFunctionAt(uint32_t index) const override {
        const Functions* table = m_tables.data();
        for (; index >= table->size(); ++table) index -= uint32_t(table->size());
        return &(*table)[index];
    }
    const ScriptConstant* GetConstantAt(uint32_t index) const override { return &m_constants[index]; }

    /// Hands over every function that plug-ins may call, and gives their number.
    uint32_t RegisterNatives(VRNX::AIEngineAPI* api) const {
        uint32_t count = RegisterNatives(api, m_pluginFunctions);
        for (const Functions table : m_tables) count += RegisterNatives(api, table);
        return count;
    }

private:
    uint32_t RegisterNatives(VRNX::AIEngineAPI* api, Functions functions) const {
        uint32_t count = 0;
        for (const ScriptFunction& function : functions) {
            if (!function.nativeFunction) continue;
            api->RegisterCallback(function.GetNativeIdentifier(m_name), function.nativeFunction);
            ++count;
        }
        return count;
    }

    const char* m_name;
    Functions m_functions;  ///< the only table, if there is one
    std::span<const Functions> m_tables;
    Constants m_constants;
    Functions m_pluginFunctions;
};

/// The constants that plug-ins see. For the package "animation", behind its tables and at the very end of the
/// file:
///
///     constexpr PublicConstants kPublicConstants(kConstants);
///
///     constinit const VRNX::AIConstants VRNX::animation = Corvane::EngineCore::kPublicConstants;
template <size_t Count>
class PublicConstants {
public:
    constexpr explicit PublicConstants(const ScriptConstant (&constants)[Count]) {
        for (const ScriptConstant& constant : constants) {
            if (!constant.flag) m_values[m_count++] = VRNX::AIVariable::Number(constant.number);
        }
    }
    constexpr operator VRNX::AIConstants() const { return {m_values, m_count}; }

private:
    VRNX::AIVariable m_values[Count];
    uint32_t m_count = 0;
};

}  // namespace Corvane::EngineCore
