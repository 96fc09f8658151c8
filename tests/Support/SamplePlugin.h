#pragma once

#include <string>

#include "EngineCore/HighLevel/ScriptAPI/VRNX.h"

namespace Corvane::Testing {

/// What the author of a plug-in writes: a package "sample" for scripts, and calls of the engine's functions.
class SamplePlugin : public VRNX::Plugin, VRNX::AIPackage {
public:
    SamplePlugin() { s_engine = &m_engine; }

    const std::string& GetContentsDirectory() const { return m_contentsDirectory; }
    void SetContentsDirectory(const char* path) override { m_contentsDirectory = path; }
    VRNX::AIEngineAPI* GetEngineAPI() override { return &m_engine; }
    unsigned GetAIPackageCount() const override { return 1; }
    VRNX::AIPackage* GetAIPackageAt(unsigned) const override { return const_cast<SamplePlugin*>(this); }

private:
    /// sample.callEngine ( sPackage, sFunction, ... ) -> ...
    static int CallEngine(int argumentCount, const VRNX::AIVariable* arguments, VRNX::AIVariable* results) {
        const char* package = argumentCount > 0 ? arguments[0].GetStringValue() : nullptr;
        const char* name = argumentCount > 1 ? arguments[1].GetStringValue() : nullptr;
        if (!package || !name) return 0;
        const unsigned id = VRNX::GetFunctionIdentifier(package, name);
        const VRNX::NativeFunction function = s_engine->GetCallback(id);
        return function ? function(argumentCount - 2, arguments + 2, results) : 0;
    }
    /// sample.count ( ... ) -> nCount
    static int Count(int argumentCount, const VRNX::AIVariable*, VRNX::AIVariable* results) {
        results[0] = VRNX::AIVariable::Number(float(argumentCount));
        return 1;
    }

    /// sample.fail ( )
    static int Fail(int, const VRNX::AIVariable*, VRNX::AIVariable*) { return -1; }

    static constexpr VRNX::AIFunction kFunctions[] = {
        {"callEngine", CallEngine}, {"count", Count}, {"fail", Fail}};
    static constexpr VRNX::AIConstant kConstants[] = {{"kAnswer", VRNX::AIVariable::Number(42)}};

    const char* GetName() const override { return "sample"; }
    unsigned GetAIFunctionCount() const override { return std::size(kFunctions); }
    unsigned GetAIConstantCount() const override { return std::size(kConstants); }
    const VRNX::AIFunction* GetAIFunctionAt(unsigned index) const override { return &kFunctions[index]; }
    const VRNX::AIConstant* GetAIConstantAt(unsigned index) const override { return &kConstants[index]; }

    static inline VRNX::AIEngineFunctions* s_engine = nullptr;

    VRNX::AIEngineFunctions m_engine;
    std::string m_contentsDirectory;
};

}  // namespace Corvane::Testing
