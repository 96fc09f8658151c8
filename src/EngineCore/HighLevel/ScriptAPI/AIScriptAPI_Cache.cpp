#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include <cstring>

#include "EngineCore/HighLevel/Game/Game.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/HighLevel/Services/EngineServices.h"

namespace Corvane::EngineCore {

/// The services are no argument.
template <>
inline constexpr const char* kLetters<EngineServices> = "";
static EngineServices* ReadArgument(ArgumentType<EngineServices&>, const ScriptCall&, uint32_t&) {
    return EngineServices::GetInstance();
}

namespace {

void AddFile(EngineServices& services, const String& file, const String& uri,
             std::optional<const char*> header) {
    services.AddCacheFile(file, uri, header.value_or(""), false);
}
void AddStreamFile(EngineServices& services, const String& file, const String& uri) {
    services.AddCacheFile(file, uri, String(), true);
}

void GetFileProperty(EngineServices& services, const String& file, uint32_t property, ScriptCall& call) {
    uint32_t value;
    if (services.GetCacheFileProperty(file, property, value))
        call.PushNumber(float(value));
    else
        call.PushNil();
}

/// By its path in the pack, or by the name that it has in the cache. The rest of the disk is closed to games.
bool OpenFile(EngineServices& services, const String& name, File& file) {
    const Game* game = services.GetCurrentGame();
    const String path = game ? game->GetInnerPath(name) : String();
    return !path.IsEmpty() &&
           (file.OpenForLoad(services.GetWorkPath() + path) ||
            file.OpenForLoad(game->GetPackDirectory() + path) || services.OpenCacheFile(name, file));
}

String GetFileContent(EngineServices& services, const String& name) {
    File file;
    if (!OpenFile(services, name, file)) return {};
    // There may be zeros in it.
    return {reinterpret_cast<const char*>(file.GetStream().GetData()), file.GetSize()};
}

constexpr ScriptFunction kFunctions[] = {
    {"addFile", "", "sFileName, sFileURI, sOptionalHeader", Call<AddFile>,
     "\"q.jpg\" is the picture \"q\", \"q.ogg\" the film, \"q.mus\" the music; one in use stays as it is: "
     "give a new version a new name"},
    {"addStreamFile", "", "sFileName, sFileURI", Call<AddStreamFile>},
    {"getFileStatus", "nStatus", "sFileName", Call<&EngineServices::GetCacheFileStatus>,
     "-2 failed, -1 missing, 0 to 1 how much is there; a pack joins the game when this is asked"},
    {"pauseFileReceiving", "", "sFileName", Call<&EngineServices::PauseCacheFileReceive>},
    {"resumeFileReceiving", "", "sFileName", Call<&EngineServices::ResumeCacheFileReceive>},
    {"cancelFileReceiving", "", "sFileName", Call<&EngineServices::CancelCacheFileReceive>},
    {"sendFile", "bOK", "sFileName, sFileURI", Call<&EngineServices::SendCacheFile>,
     "\"file://Cat.tga\" keeps it among the user's pictures, \"file://Cat.txt\" among the documents; only "
     "for what the game has made"},
    {"getFileSendStatus", "nStatus", "sFileName", Call<&EngineServices::GetCacheFileSendStatus>,
     "-2 failed, -1 not sent, 0 to 1 how much has gone"},
    {"removeFile", "", "sFileName",
     CallAs<&EngineServices::DeleteCacheFile, void(EngineServices&, const String&)>},
    {"empty", "", "", Call<&EngineServices::ClearCache>},
    {"getFileProperty", "...", "sFileName, kProperty", Call<GetFileProperty>},
    {"getFileContentAsString", "sContent", "sFileName", Call<GetFileContent>},
};

// Plug-ins may bring and take the bytes themselves. The address stands in the place of a handle.

bool CreateFile(EngineServices& services, const ScriptCall& call) {
    const VRNX::AIVariable name = call.GetValue(1), address = call.GetValue(2), size = call.GetValue(3);
    Buffer data;
    return name.type == VRNX::AIVariable::kString && address.type == VRNX::AIVariable::kHandle &&
           address.pointer && size.type == VRNX::AIVariable::kNumber && size.number > 0 &&
           data.AddData(call.Get<uint32_t>(3), address.pointer) &&
           services.CreateCacheFile(name.GetStringValue(), data) &&
           services.GetCacheFileStatus(name.GetStringValue()) > 0;
}
bool CopyFileContent(EngineServices& services, const ScriptCall& call) {
    const VRNX::AIVariable name = call.GetValue(1), address = call.GetValue(2);
    File file;
    const bool isThere = name.type == VRNX::AIVariable::kString &&
                         address.type == VRNX::AIVariable::kHandle && address.pointer &&
                         OpenFile(services, name.GetStringValue(), file) && file.GetSize() > 0;
    if (isThere) std::memcpy(address.pointer, file.GetStream().GetData(), file.GetSize());
    return isThere;
}

constexpr ScriptFunction kPluginFunctions[] = {
    {"createFile", "bOK", "sFileName, hContent, nSize", Call<CreateFile>},
    {"copyFileContent", "bOK", "sFileName, hContent", Call<CopyFileContent>},
};

constexpr ScriptConstant kConstants[] = {
    {"kPropertyWidth", EngineServices::kWidth},
    {"kPropertyHeight", EngineServices::kHeight},
    {"kPropertySize", EngineServices::kSize},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Cache("cache", kFunctions, kConstants, kPluginFunctions);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::cache = Corvane::EngineCore::kPublicConstants;
