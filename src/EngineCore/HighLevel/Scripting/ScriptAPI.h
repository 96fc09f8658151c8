#pragma once

#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"
#include "EngineCore/LowLevel/Core/Array.h"

struct lua_State;

namespace Corvane::EngineCore {

/// A function of a package, with its two ways in.
struct ScriptAPIFunction {
    const char* name;
    int (*luaFunction)(lua_State*);
    /// Null for functions that native plug-ins don't get.
    VRNX::NativeFunction nativeFunction;
    const char* results;
    const char* arguments;
    const char* description;
    /// 1 for internal, old and unfinished entries; scripts may call them all the same.
    uint32_t flag;
};

struct ScriptAPIConstant {
    enum Kind : uint32_t { kNumber = 1, kString = 2 };

    const char* name;
    Kind kind;
    float number;
    const char* text;
    uint32_t flag;
};

/// A named table of functions and constants for scripts.
class ScriptAPIPackage {
public:
    virtual ~ScriptAPIPackage() = default;
    virtual const char* GetName() const = 0;
    virtual const char* GetDescription() const { return ""; }
    virtual uint32_t GetFunctionsCount() const = 0;
    virtual uint32_t GetConstantsCount() const = 0;
    virtual const ScriptAPIFunction* GetFunctionAt(uint32_t index) const = 0;
    virtual const ScriptAPIConstant* GetConstantAt(uint32_t index) const = 0;
};

class ScriptAPI {
public:
    virtual ~ScriptAPI() = default;

    /// False when the package is listed already.
    bool RegisterPackage(ScriptAPIPackage* package) { return m_packages.AddIfNotPresent(package); }
    const Array<ScriptAPIPackage*>& GetPackages() const { return m_packages; }

private:
    Array<ScriptAPIPackage*> m_packages;
};

}  // namespace Corvane::EngineCore
