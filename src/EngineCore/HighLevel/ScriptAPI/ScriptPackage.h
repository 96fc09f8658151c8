#pragma once

#include <span>

#include "EngineCore/HighLevel/ScriptAPI/ScriptTypes.h"
#include "EngineCore/HighLevel/Scripting/ScriptAPI.h"

// The tables of a package; ScriptCall.h tells how to write one.

namespace Corvane::EngineCore {

/// A function or method as a body.
template <auto kFunction, typename Type = decltype(kFunction)>
struct FunctionBody;
template <auto kFunction, typename Result, typename... Parameters>
struct FunctionBody<kFunction, Result (*)(Parameters...)> {
    Result operator()(Parameters... parameters) const {
        return kFunction(std::forward<Parameters>(parameters)...);
    }
};
template <auto kMethod, typename Class, typename Result, typename... Parameters>
struct FunctionBody<kMethod, Result (Class::*)(Parameters...)> {
    Result operator()(Class& object, Parameters... parameters) const {
        return (object.*kMethod)(std::forward<Parameters>(parameters)...);
    }
};
template <auto kMethod, typename Class, typename Result, typename... Parameters>
struct FunctionBody<kMethod, Result (Class::*)(Parameters...) const> {
    Result operator()(Class& object, Parameters... parameters) const {
        return (object.*kMethod)(std::forward<Parameters>(parameters)...);
    }
};
template <auto kFunction>
constexpr FunctionBody<kFunction> Call;

/// The results of a call that lacks an object, when they are not the default ones.
template <auto... kValues>
struct ElseResults {
    static void Push(ScriptCall& call) { call.Push(kValues...); }
};
template <auto... kValues>
constexpr ElseResults<kValues...> Else;

/// The two ways into a body.
template <typename Body, typename Neutral, typename Signature = decltype(&Body::operator())>
class ScriptEntry;

template <typename Body, typename Neutral, typename Result, typename... Parameters>
class ScriptEntry<Body, Neutral, Result (Body::*)(Parameters...) const> {
public:
    static int CallFromScript(lua_State* lua) {
        ScriptCall call(lua);
        Run(call, 1);
        return call.GetResultCount();
    }
    static int CallFromPlugin(int argumentCount, const VRNX::AIVariable* arguments,
                              VRNX::AIVariable* results) {
        ScriptCall call(argumentCount, arguments, results);
        Run(call, 1);
        return call.GetResultCount();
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
                T* object = ReadArgument(ArgumentType<T&>(), call, position);
                if (!object) return PushNeutral(call);
                Run(call, position, ready..., *object);
            } else {
                auto value = ReadArgument(ArgumentType<T>(), call, position);
                Run(call, position, ready..., value);
            }
        } else if constexpr (std::is_void_v<Result>) {
            Body()(ready...);
        } else {
            call.Push(Body()(ready...));
        }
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
    /// Behind the body: options, a description, or `Else`.
    template <typename Body, typename... Options>
    constexpr ScriptFunction(const char* name, const char* results, const char* arguments, Body,
                             Options... options)
        : ScriptAPIFunction{name,
                            Entry<Body, Options...>::CallFromScript,
                            Entry<Body, Options...>::CallFromPlugin,
                            results,
                            arguments,
                            "",
                            0} {
        (Set(options), ...);
    }
    /// A function of Lua's own library.
    constexpr ScriptFunction(const char* name, int (*luaFunction)(lua_State*))
        : ScriptAPIFunction{name, luaFunction, nullptr, "", "", "", 1} {}

    constexpr uint32_t GetNativeIdentifier(const char* package) const {
        return m_nativeIdentifier ? m_nativeIdentifier : VRNX::GetFunctionIdentifier(package, name);
    }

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
    using Entry = ScriptEntry<Body, typename NeutralAmong<Options...>::Type>;

    constexpr void Set(ScriptFunctionOption option) {
        flag = 1;
        if (option == kInternal) nativeFunction = nullptr;
    }
    constexpr void Set(NativeIdentifier identifier) { m_nativeIdentifier = identifier.value; }
    constexpr void Set(const char* text) { description = text; }
    template <auto... kValues>
    constexpr void Set(ElseResults<kValues...>) {}

    uint32_t m_nativeIdentifier = 0;
};

struct ScriptConstant : ScriptAPIConstant {
    constexpr ScriptConstant(const char* name, float value)
        : ScriptAPIConstant{name, kNumber, value, nullptr, 0} {}
    constexpr ScriptConstant(const char* name, float value, ScriptFunctionOption)
        : ScriptConstant(name, value) {
        flag = 1;
    }
};

/// A package made of tables that live as long as the program.
class ScriptPackage : public ScriptAPIPackage {
public:
    /// `pluginFunctions` are those that scripts don't see.
    constexpr ScriptPackage(const char* name, std::span<const ScriptFunction> functions,
                            std::span<const ScriptConstant> constants = {},
                            std::span<const ScriptFunction> pluginFunctions = {})
        : m_name(name), m_functions(functions), m_constants(constants), m_pluginFunctions(pluginFunctions) {}

    const char* GetName() const override { return m_name; }
    uint32_t GetFunctionsCount() const override { return uint32_t(m_functions.size()); }
    uint32_t GetConstantsCount() const override { return uint32_t(m_constants.size()); }
    const ScriptAPIFunction* GetFunctionAt(uint32_t index) const override { return &m_functions[index]; }
    const ScriptAPIConstant* GetConstantAt(uint32_t index) const override { return &m_constants[index]; }

    /// Hands over every function that plug-ins may call, and gives their number.
    uint32_t RegisterNatives(VRNX::AIEngineAPI* api) const {
        uint32_t count = 0;
        for (const std::span<const ScriptFunction> functions : {m_functions, m_pluginFunctions}) {
            for (const ScriptFunction& function : functions) {
                if (!function.nativeFunction) continue;
                api->RegisterCallback(function.GetNativeIdentifier(m_name), function.nativeFunction);
                ++count;
            }
        }
        return count;
    }

private:
    const char* m_name;
    std::span<const ScriptFunction> m_functions;
    std::span<const ScriptConstant> m_constants;
    std::span<const ScriptFunction> m_pluginFunctions;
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
