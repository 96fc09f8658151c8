#include "EngineCore/HighLevel/Game/Game.h"

#include <bit>

#include "EngineCore/HighLevel/Game/GameFactory.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Core/FileUtils.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/FileTag.h"

// A game file begins with the tag and the version, as all files of the engine. Its blocks:
//   general options       f32 least and largest frame time in seconds, u32 session key
//   main AI models        names
//   main models           names
//   referenced scenes     names, each with u32 flags
//   additional resources  u8 kind and name each
//   additional models     names
//   initial environment   names, each with an AI variable
//   options               of those that were set, u8 number and u32 value each
//   edition data          a section; none up to version 5
//   native plug-ins       names
// Every list begins with a u32 count. Up to version 15, the general options follow the edition data.

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 16;
constexpr uint8_t kLastVersionWithoutEditionData = 5;
constexpr uint8_t kLastVersionWithLateGeneralOptions = 15;

File& operator<<(File& file, const Game::SceneReference& scene) {
    return file << scene.name << scene.flags;
}
File& operator>>(File& file, Game::SceneReference& scene) {
    return file >> scene.name >> scene.flags;
}
File& operator<<(File& file, const ResourceRef& resource) {
    return file << resource.type << resource.name;
}
File& operator>>(File& file, ResourceRef& resource) {
    return file >> resource.type >> resource.name;
}

/// Reads a list's count, and each element by a function, for as long as they are there.
template <typename LoadElement>
void LoadElements(File& file, LoadElement loadElement) {
    uint32_t count;
    for (file >> count; count > 0 && !file.HasOverrun(); --count) loadElement();
}

template <typename T>
void SaveList(File& file, const Array<T>& list) {
    file << list.GetCount();
    for (const T& element : list) file << element;
}

template <typename T>
void LoadList(File& file, Array<T>& list) {
    list.RemoveAll(true);
    LoadElements(file, [&] {
        T element = {};
        file >> element;
        list.Add(element);
    });
}

void SaveEnvironment(File& file, const GamePlayer::Environment& environment) {
    file << environment.GetCount();
    for (uint32_t i = 0; i < environment.GetCount(); ++i) {
        file << environment.GetKeyAt(i);
        environment.GetValueAt(i).Save(file);
    }
}

void LoadEnvironment(File& file, GamePlayer::Environment& environment) {
    Array<std::pair<String, AIVariable>> variables;
    LoadElements(file, [&] {
        std::pair<String, AIVariable> variable;
        file >> variable.first;
        variable.second.Load(file);
        variables.Add(std::move(variable));
    });
    environment.RemoveAll(true);
    environment.AddAll(variables);
}

}  // namespace

bool Game::Save() const {
    const String path = EngineEnvironment::Get().workPath + GameFactory::GetFilePath(m_name);
    File file;
    if (!FileUtils::StaysInside(m_name) || !file.OpenForSave(path)) return false;
    FileTag::Write(file, EngineEnvironment::Get().resourceHeaderKind);
    file << kVersion;
    Save(file);
    return file.Close();
}

bool Game::Load() {
    const String path = EngineEnvironment::Get().workPath + GameFactory::GetFilePath(m_name);
    File file;
    if (!FileUtils::StaysInside(m_name) || !file.OpenForLoad(path)) {
        Log::WarningF(Log::kLoadSave, "Cannot open game file '%s'", path.GetText());
        return false;
    }
    uint8_t headerKind, version = 0;
    if (FileTag::Read(file, headerKind)) file >> version;
    if (version > kVersion) {
        Log::WarningF(Log::kLoadSave,
                      "Trying to load game file '%s' which has been saved in a more recent format",
                      path.GetText());
    }
    if (version > 0 && Load(file, version)) return true;
    Log::WarningF(Log::kLoadSave, "Trying to load corrupted game file '%s'", path.GetText());
    return false;
}

bool Game::Save(File& file) const {
    SaveGeneralOptions(file);
    SaveList(file, m_content.playerMainAIModels);
    SaveList(file, m_content.playerMainModels);
    SaveList(file, m_content.referencedScenes);
    SaveList(file, m_content.additionalResources);
    SaveList(file, m_content.additionalModels);
    SaveEnvironment(file, m_content.playerInitialEnvironment);
    SaveOptionsData(file);
    SaveEditionData(file);
    SaveList(file, m_content.nativePlugins);
    return !file.HasOverrun();
}

bool Game::Load(File& file, uint8_t version) {
    const bool hasLateGeneralOptions = version <= kLastVersionWithLateGeneralOptions;
    if (!hasLateGeneralOptions) LoadGeneralOptions(file);
    LoadList(file, m_content.playerMainAIModels);
    LoadList(file, m_content.playerMainModels);
    LoadList(file, m_content.referencedScenes);
    LoadList(file, m_content.additionalResources);
    LoadList(file, m_content.additionalModels);
    LoadEnvironment(file, m_content.playerInitialEnvironment);
    LoadOptionsData(file);
    LoadEditionData(file, version);
    if (hasLateGeneralOptions) LoadGeneralOptions(file);
    LoadList(file, m_content.nativePlugins);
    return !file.HasOverrun();
}

void Game::SaveGeneralOptions(File& file) const {
    file << m_frameTimer.GetMinFrameTime() << m_frameTimer.GetMaxFrameTime() << m_content.sessionKey;
}

void Game::LoadGeneralOptions(File& file) {
    float shortest, longest;
    file >> shortest >> longest >> m_content.sessionKey;
    m_frameTimer.SetMinFrameTime(shortest);
    m_frameTimer.SetMaxFrameTime(longest);
}

void Game::SaveOptionsData(File& file) const {
    file << uint32_t(std::popcount(m_chosenOptions));
    for (uint32_t option = 0; option < kOptionCount; ++option) {
        if (m_chosenOptions >> option & 1) file << uint8_t(option) << m_options[option];
    }
}

void Game::LoadOptionsData(File& file) {
    LoadElements(file, [&] {
        uint8_t option;
        uint32_t value;
        file >> option >> value;
        if (file.HasOverrun() || option >= kOptionCount) return;
        SetOption(option, value, false);
        ApplyOption(option);
    });
    TellShadowOptions();
}

bool Game::SaveEditionData(File& file) const {
    if (!file.BeginWriteSection()) return false;
    if (m_editionData) m_editionData->Save(file);
    file.EndWriteSection();
    return true;
}

bool Game::LoadEditionData(File& file, uint8_t version) {
    if (version <= kLastVersionWithoutEditionData || !file.BeginReadSection()) return false;
    const bool succeeded = m_editionData && m_editionData->Load(file);
    file.EndReadSection();
    return succeeded;
}

}  // namespace Corvane::EngineCore
