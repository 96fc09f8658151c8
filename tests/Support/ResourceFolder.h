#pragma once

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// For fixtures of tests with resources, whose files lie in a folder of their own.
class ResourceFolder {
protected:
    ResourceFolder() { EngineCore::EngineEnvironment::Edit().workPath = folder.GetPath().c_str(); }
    ~ResourceFolder() { EngineCore::EngineEnvironment::Edit() = {}; }

    template <typename T>
    void SetCreator(EngineCore::Resource::Type type) {
        factory.SetCreator<T>(type);
    }
    static std::string GetPath(EngineCore::Resource::Type type, const char* name) {
        return EngineCore::ResourceFactory::GetFilePath(type, name).GetText();
    }

    const TemporaryFolder folder;
    EngineCore::ResourceFactory factory;
};

}  // namespace Corvane::Testing
