// Each game has a builder, with its own content in it. With SOURCES FOLDER, it makes the folder of the game,
// which corvane-pack packs.
//
// The game is named after the folder of its sources. Each Lua file there is an AI model: Main.lua that of the
// user, the others those of objects. This is Main.lua:
//     points = 0                        a variable of the model: a number, a "text", true or false
//     function Main.Walking_onEnter ( ) what a state does when it begins; also _onLoop and _onLeave
//     function Main.onInit ( )          the handler of an event, as its name begins with "on"
//     function Main.count ( )           any other name is a function

#include "GameBuilder.h"

#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"

using namespace Corvane::EngineCore;

namespace {

/// Players run compiled scripts.
bool Compile(const Script& script, const String& folder) {
    lua_State* lua = luaL_newstate();
    const String& text = script.GetText();
    Buffer code;
    const bool isValid =
        luaL_loadbuffer(lua, text.GetText(), text.GetLength(), script.GetName().GetText()) == 0;
    if (!isValid) std::fprintf(stderr, "%s\n", lua_tostring(lua, -1));
    const auto write = [](lua_State*, const void* data, size_t size, void* code) {
        return static_cast<Buffer*>(code)->AddData(uint32_t(size), data) ? 0 : 1;
    };
    if (isValid) lua_dump(lua, write, &code);
    lua_close(lua);
    const String path = folder + ResourceFactory::GetFilePath(Resource::kScript, script.GetName(), "lub");
    return isValid && FileUtils::SaveFileBuffer(path, code);
}

void AddVariable(AIModel& model, const std::string& line) {
    const size_t separator = line.find(" = ");
    if (separator == std::string::npos || line.starts_with("--")) return;
    const std::string value = line.substr(separator + 3);
    const bool isText = value[0] == '"', isBoolean = value == "true" || value == "false";
    const auto type = isText ? AIVariable::kString : isBoolean ? AIVariable::kBoolean : AIVariable::kNumber;

    const String name = line.substr(0, separator).c_str();
    uint32_t index;
    if (!model.AddVariable(name, type) || !model.GetVariables().SearchIndex(name, index)) return;
    if (isText)
        model.SetVariableStringInitValue(index, value.substr(1, value.rfind('"') - 1).c_str());
    else if (isBoolean)
        model.SetVariableBooleanInitValue(index, value == "true");
    else
        model.SetVariableNumberInitValue(index, std::strtof(value.c_str(), nullptr));
}

/// The script of a new member, which still has to get its text.
Script* AddMember(AIModel& model, const String& name) {
    for (int i = 0; i < AIState::kCallbackCount; ++i) {
        const String ending = AIState::kCallbackNames[i];
        if (!name.EndsBy(ending)) continue;
        const String state = name.Left(name.GetLength() - ending.GetLength());
        const bool isFirst = model.GetStates().IsEmpty();
        uint32_t index;
        model.AddState(state, "", "", "", "");
        if (!model.GetStates().SearchIndex(state, index)) return nullptr;
        if (isFirst) model.SetStateAsInitial(index);
        return model.GetStates().GetValueAt(index).scripts[i];
    }
    if (name.BeginsBy("on")) {
        model.AddHandler(name, "", AIModel::IsValidCustomHandlerName(name), "", "");
        return model.GetHandler(name)->script;
    }
    model.AddFunction(name, "", "");
    return model.GetFunctions().Get(name)->script;
}

bool BuildModel(const std::filesystem::path& path, const String& folder) {
    const String modelName = path.stem().c_str();
    const auto model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
        Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, modelName)));

    Script* script = nullptr;
    // Empty lines in front of each member give its lines their numbers in the file.
    std::string before;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line); before += '\n') {
        String name, owner;
        if (line.starts_with("function ") && Script::FindFunctionName(line.c_str(), name)) {
            // The model would never find it.
            if (!Script::FindFunctionMetatable(line.c_str(), owner) || owner != modelName) {
                std::fprintf(stderr, "%s:%zu: a function of this file begins with '%s.'\n", path.c_str(),
                             before.size() + 1, modelName.GetText());
                return false;
            }
            script = AddMember(*model, name);
            if (script) script->SetText(before.c_str());
        }
        if (script)
            script->SetText(script->GetText() + line.c_str() + '\n');
        else
            AddVariable(*model, line);
    }

    ResourceRefs refs;
    bool succeeded = model->Save();
    model->SearchReferencedResources(Resource::kScript, refs, false);
    for (const ResourceRef& ref : refs) {
        const auto member = Resource::GetFactory()->Get<Script>(Resource::kScript, ref.name);
        succeeded &= Compile(*member, folder);
        // The pack needs no texts.
        FileUtils::DeleteFile(folder + ResourceFactory::GetFilePath(Resource::kScript, ref.name));
    }
    return succeeded;
}

bool BuildGame(const std::filesystem::path& sources, const String& folder) {
    for (const char* name : {"Games", "Scenes", "Models"}) FileUtils::CreateDirectory(folder + name);
    for (int type = Resource::kTexture; type < Resource::kTypeCount; ++type) {
        if (const char* name = ResourceFactory::GetFolder(Resource::Type(type)))
            FileUtils::CreateDirectory(folder + ResourceFactory::GetRootFolder() + name);
    }
    const auto game =
        Ref<Game>::Adopt(Kernel::GetInstance()->GetGameFactory()->CreateGame(sources.filename().c_str()));
    bool succeeded = true;
    // In the order of their names, so that the game is the same each time.
    const std::filesystem::directory_iterator files(sources);
    for (const std::filesystem::path& path : std::set<std::filesystem::path>(begin(files), end(files))) {
        if (path.extension() != ".lua") continue;
        succeeded &= BuildModel(path, folder);
        if (path.stem() == "Main") game->GetContent().playerMainAIModels.Add("Main");
    }
    return succeeded && BuildContent(*game) && game->Save();
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3 || !std::filesystem::is_directory(argv[1])) {
        std::fprintf(stderr, "usage: %s SOURCES FOLDER\n", argv[0]);
        return 2;
    }
    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    kernel->SetWorkPath(argv[2]);
    const bool succeeded = BuildGame(std::filesystem::canonical(argv[1]), kernel->GetWorkPath());
    kernel->Shutdown();
    if (!succeeded) std::fprintf(stderr, "The game '%s' could not be built\n", argv[1]);
    return succeeded ? 0 : 1;
}
