// Each game has a builder, with its own content in it. With SOURCES FOLDER, it makes the folder of the game,
// which corvane-pack packs.
//
// The game is named after the folder of its sources. Each Lua file there is an AI model: Main.lua that of the
// user, the others those of objects. This is Main.lua:
//     points = 0                        a variable of the model: a number, a "text", true or false. Functions
//                                       read it by this.points ( ) and set it by this.points ( 5 )
//     found = table                     one that begins empty: a table, hashtable, xml or object
//     function Main.Walking_onEnter ( ) what a state does when it begins; also _onLoop and _onLeave
//     function Main.onInit ( )          the handler of an event, as its name begins with "on"
//     function Main.count ( )           any other name is a function

#include "GameBuilder.h"

#include <atomic>
#include <cstdio>
#include <filesystem>
#include <fstream>
#include <set>
#include <string>
#include <string_view>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/Scene/SceneFactory.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/ImageUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Graphics/GFXFont.h"
#include "NameCheck.h"

using namespace Corvane::EngineCore;

namespace {

/// Players run compiled scripts.
bool Compile(const Script& script, const AIModel& model, const std::string& path, const String& folder,
             NameCheck& names) {
    lua_State* lua = luaL_newstate();
    const String& text = script.GetText();
    Buffer code;
    const bool isValid =
        luaL_loadbuffer(lua, text.GetText(), text.GetLength(), script.GetName().GetText()) == 0;
    if (!isValid) std::fprintf(stderr, "%s\n", lua_tostring(lua, -1));
    const auto write = [](lua_State*, const void* data, size_t size, void* code) {
        return static_cast<Buffer*>(code)->AddData(uint32_t(size), data) ? 0 : 1;
    };
    if (isValid) {
        names.Read(lua, path, model);
        lua_dump(lua, write, &code);
    }
    lua_close(lua);
    const String target = folder + ResourceFactory::GetFilePath(Resource::kScript, script.GetName(), "lub");
    return isValid && FileUtils::SaveFileBuffer(target, code);
}

/// What stands on top of Lua's stack, below its name.
bool AddVariable(AIModel& model, lua_State* lua) {
    AIVariable::Type type;
    switch (lua_type(lua, -1)) {
        case LUA_TNUMBER:
            type = AIVariable::kNumber;
            break;
        case LUA_TSTRING:
            type = AIVariable::kString;
            break;
        case LUA_TBOOLEAN:
            type = AIVariable::kBoolean;
            break;
        case LUA_TLIGHTUSERDATA:
            type = *static_cast<const AIVariable::Type*>(lua_touserdata(lua, -1));
            break;
        default:
            return false;
    }
    const String name = lua_tostring(lua, -2);
    uint32_t index;
    if (model.GetFunctions().Contains(name) || !model.AddVariable(name, type) ||
        !model.GetVariables().SearchIndex(name, index))
        return false;
    if (type == AIVariable::kNumber) model.SetVariableNumberInitValue(index, float(lua_tonumber(lua, -1)));
    if (type == AIVariable::kString) model.SetVariableStringInitValue(index, lua_tostring(lua, -1));
    if (type == AIVariable::kBoolean) model.SetVariableBooleanInitValue(index, lua_toboolean(lua, -1));
    return true;
}

/// Lua itself reads what is outside the functions. `code` begins with the empty lines that give it its
/// number.
bool ReadVariables(AIModel& model, const std::string& code, const std::string& path) {
    static AIVariable::Type emptyTypes[] = {AIVariable::kTable, AIVariable::kHashTable,
                                            AIVariable::kXMLObject, AIVariable::kObject};
    constexpr const char* kTypeNames[] = {"table", "hashtable", "xml", "object"};
    lua_State* lua = luaL_newstate();
    for (size_t i = 0; i < std::size(kTypeNames); ++i) {
        lua_pushlightuserdata(lua, &emptyTypes[i]);
        lua_setglobal(lua, kTypeNames[i]);
    }
    const bool isCode = luaL_loadbuffer(lua, code.data(), code.size(), ("@" + path).c_str()) == 0;
    bool succeeded = isCode && lua_pcall(lua, 0, 0, 0) == 0;
    if (succeeded) {
        for (const char* name : kTypeNames) {
            lua_pushnil(lua);
            lua_setglobal(lua, name);
        }
        int count = 0;
        for (lua_pushnil(lua); succeeded && lua_next(lua, LUA_GLOBALSINDEX); lua_pop(lua, 1), ++count)
            succeeded = AddVariable(model, lua);
        const bool isComment = code.compare(code.find_first_not_of(" \t\r\n"), 2, "--") == 0;
        succeeded &= count > 0 || isComment;
    }
    if (!isCode) {
        std::fprintf(stderr, "%s\n", lua_tostring(lua, -1));
    } else if (!succeeded) {
        std::fprintf(
            stderr,
            "%s:%zu: expected 'function %s.' with a name, or a new variable with its value: a number, "
            "a \"text\", true, false, or the word table, hashtable, xml or object\n",
            path.c_str(), code.find_first_not_of('\n') + 1, model.GetName().GetText());
    }
    lua_close(lua);
    return succeeded;
}

/// Whether the text is whole. Otherwise `error` says what is missing.
bool IsComplete(const String& text, const std::string& path, std::string& error) {
    lua_State* lua = luaL_newstate();
    const bool isComplete = luaL_loadbuffer(lua, text.GetText(), text.GetLength(), ("@" + path).c_str()) == 0;
    if (!isComplete) error = lua_tostring(lua, -1);
    lua_close(lua);
    return isComplete;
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

bool BuildModel(const std::filesystem::path& path, const String& folder, NameCheck& names) {
    const String modelName = path.stem().c_str();
    const auto model = Ref<AIModel>::Adopt(static_cast<AIModel*>(
        Resource::GetFactory()->CreatePersistantResource(Resource::kAIModel, modelName)));

    // The function that hasn't ended yet, and why Lua can't read it so far.
    Script* script = nullptr;
    std::string error;
    std::set<std::string> members;
    // Empty lines in front of each member give its lines their numbers in the file.
    std::string before;
    std::ifstream file(path);
    for (std::string line; std::getline(file, line); before += '\n') {
        const size_t begin = line.find_first_not_of(" \t\r");
        if (!script && begin == line.npos) continue;
        // While another function goes on, an indented one is a part of it.
        if (line.find("function ") == (script ? 0 : begin)) {
            if (script) break;
            String name, owner;
            // The model would never find another one's, and has a single one of each name.
            if (!Script::FindFunctionName(line.c_str(), name) ||
                !Script::FindFunctionMetatable(line.c_str(), owner) || owner != modelName ||
                !members.insert(name.GetText()).second || model->GetVariables().Contains(name)) {
                std::fprintf(stderr, "%s:%zu: a function of this file begins with '%s.' and a new name\n",
                             path.c_str(), before.size() + 1, modelName.GetText());
                return false;
            }
            script = AddMember(*model, name);
            if (!script) return false;
            script->SetText(before.c_str());
        }
        if (script) {
            script->SetText(script->GetText() + line.c_str() + '\n');
            if (IsComplete(script->GetText(), path, error)) script = nullptr;
        } else {
            std::string code = before + line;
            // A comment may go on for several lines.
            for (; !IsComplete(code.c_str(), path, error) && std::getline(file, line); before += '\n')
                code += '\n' + line;
            if (!ReadVariables(*model, code, path)) return false;
        }
    }
    if (script) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return false;
    }

    ResourceRefs refs;
    bool succeeded = model->Save();
    model->SearchReferencedResources(Resource::kScript, refs, false);
    for (const ResourceRef& ref : refs) {
        const auto member = Resource::GetFactory()->Get<Script>(Resource::kScript, ref.name);
        succeeded &= Compile(*member, *model, path, folder, names);
        // The pack needs no texts.
        FileUtils::DeleteFile(folder + ResourceFactory::GetFilePath(Resource::kScript, ref.name));
    }
    return succeeded;
}

/// As the player has it: with the file inside.
bool MakeFont(const std::filesystem::path& path) {
    const auto font = MakeResource<GFXFont>(Resource::kFont, path.stem().c_str());
    return font->DynamicFontImportData(path.c_str()) && font->IsDrawable() && font->Save();
}

/// Whether the player can show a picture. It seldom tells why not.
bool IsTexture(const std::filesystem::path& path) {
    const ImageUtils::FileFormat* format = ImageUtils::FindFileFormat(path.c_str());
    Buffer file;
    ImageUtils::Header header;
    return format && FileUtils::LoadFileBuffer(path.c_str(), file) &&
           format->readHeader(file.GetData(), file.GetSize(), header);
}

/// Whether files of some kind of resource lie in a folder.
bool IsResourceFolder(const std::string& folder) {
    for (int type = 0; type < Resource::kTypeCount; ++type)
        if (folder + '/' == ResourceFactory::GetFolder(Resource::Type(type))) return true;
    return false;
}

/// Takes over the files that the author has, with the endings that the player looks for.
void CopyResources(const std::filesystem::path& from, const std::filesystem::path& to) {
    namespace fs = std::filesystem;
    for (const fs::path& path : fs::recursive_directory_iterator(from)) {
        if (fs::is_directory(path)) continue;
        const std::string folder = path.parent_path().lexically_relative(from);
        String ending = path.extension().c_str();
        ending.ToLower();
        const bool isFont = ending == ".ttf" || ending == ".otf";
        if (folder == "Fonts" && isFont && MakeFont(path)) continue;
        const bool isSound = ending == ".ogg" || ending == ".wav";
        const bool isMusic = isSound || ending == ".mp3" || ending == ".flac";
        if (folder == "Sounds" && isSound) ending = ".snd";
        if (folder == "Musics" && isMusic) ending = ".mus";
        const Resource::Type type = ResourceFactory::GetTypeByExtension(ending.Mid(1));
        // Scripts can read any other file themselves.
        const bool isLost = type == Resource::kNoType ? isMusic || isFont || IsResourceFolder(folder)
                                                      : folder + '/' != ResourceFactory::GetFolder(type);
        const char* wrong = isLost ? "such a file there" : nullptr;
        if (!wrong && type == Resource::kTexture && !IsTexture(path))
            wrong = "this picture: it isn't in RGB colours, is too large, or isn't what its name tells";
        if (wrong) std::fprintf(stderr, "%s: warning: the player can't read %s\n", path.c_str(), wrong);
        fs::create_directories(to / folder);
        fs::copy_file(path, (to / folder / path.stem()) += ending.GetText(),
                      fs::copy_options::overwrite_existing);
    }
}

void CheckScenes(const Game::Content& content, const NameCheck& names) {
    const bool isCameraChosen = names.IsMentioned("setCurrentUserActiveCamera");
    for (const Game::SceneReference& reference : content.referencedScenes) {
        const auto scene = Ref<Scene>::Adopt(Scene::GetFactory()->GetScene(reference.name));
        const char* lack = nullptr;
        if (!scene->Load())
            lack = "is missing";
        else if (!scene->GetActiveCamera() && !isCameraChosen)
            lack = "has no active camera, so nobody sees it";
        if (lack) std::fprintf(stderr, "warning: the scene '%s' %s\n", reference.name.GetText(), lack);
    }
}

bool BuildGame(const std::filesystem::path& sources, const String& folder) {
    if (!std::filesystem::exists(sources / "Main.lua")) {
        std::fprintf(stderr, "%s/Main.lua is missing, the script that a game begins with\n", sources.c_str());
        return false;
    }
    if (std::filesystem::exists(sources / "Resources"))
        CopyResources(sources / "Resources", (folder + "Resources").GetText());
    const auto game =
        Ref<Game>::Adopt(Kernel::GetInstance()->GetGameFactory()->CreateGame(sources.filename().c_str()));
    game->GetContent().playerMainAIModels.Add("Main");
    bool succeeded = true;
    NameCheck names;
    // In the order of their names, so that the game is the same each time.
    const std::filesystem::directory_iterator files(sources);
    for (const std::filesystem::path& path : std::set<std::filesystem::path>(begin(files), end(files))) {
        if (path.extension() != ".lua") continue;
        succeeded &= BuildModel(path, folder, names);
    }
    names.WarnOfMembers();
    if (!succeeded || !BuildContent(*game, sources) || !game->Save()) return false;
    names.WarnOfHandlers(game->GetContent(), (folder + "Resources/HUD").GetText());
    CheckScenes(game->GetContent(), names);
    return true;
}

}  // namespace

int main(int argc, char** argv) {
    if (argc != 3) {
        std::fprintf(stderr, "usage: %s SOURCES FOLDER\n", argv[0]);
        return 2;
    }
    Kernel* kernel = Kernel::GetInstance();
    kernel->Init(Kernel::Mode::kRuntime);
    kernel->SetWorkPath(argv[2]);
    // What the content names but nobody has made is only logged.
    std::atomic<bool> isWhole = true;
    Log::SetCallback([&isWhole](int, const char* text) {
        const std::string_view line = text;
        if (!line.starts_with("Cannot open resource file") && !line.starts_with("Cannot load object model"))
            return;
        std::fprintf(stderr, "%s\n", text);
        isWhole = false;
    });
    const bool succeeded =
        BuildGame(std::filesystem::weakly_canonical(argv[1]), kernel->GetWorkPath()) && isWhole;
    Log::SetCallback(nullptr);
    kernel->Shutdown();
    if (!succeeded) std::fprintf(stderr, "The game '%s' could not be built\n", argv[1]);
    return succeeded ? 0 : 1;
}
