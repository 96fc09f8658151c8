#pragma once

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// Fixture of tests with the attributes of objects and their records. Resources of any kind can be had,
/// except those whose names begin with "missing". Those of meshes, materials and effects are real ones, which
/// a test makes.
class AttributesTest : public testing::Test {
protected:
    AttributesTest() {
        using namespace EngineCore;
        RegisterKinds(std::make_integer_sequence<int, Resource::kTypeCount>());
        SetCreator<GFXMesh>(Resource::kMesh);
        SetCreator<GFXMaterial>(Resource::kMaterial);
        SetCreator<GFXParticleSystem>(Resource::kParticleSystem);
        SetCreator<GFXPolygonTrail>(Resource::kPolygonTrail);
    }
    ~AttributesTest() override { EngineCore::EngineEnvironment::Edit() = {}; }

    EngineCore::Ref<EngineCore::Object> Create(uint32_t types) {
        return EngineCore::Ref<EngineCore::Object>::Adopt(m_objects.CreateObject(types, 0));
    }
    EngineCore::Ref<EngineCore::Resource> GetResource(EngineCore::Resource::Type type, const char* name) {
        return m_resources.Get<EngineCore::Resource>(type, name);
    }

    template <typename T>
    EngineCore::Ref<T> MakeResource(EngineCore::Resource::Type type, const char* name) {
        return EngineCore::Ref<T>::Adopt(static_cast<T*>(m_resources.CreatePersistantResource(type, name)));
    }

    /// The bytes that a function writes into a file.
    template <typename Write>
    std::string GetBytes(Write write) {
        m_file.OpenForSave((m_folder / "record").c_str());
        write(m_file);
        m_file.Close();
        return m_folder.Read("record");
    }
    /// The same as a section.
    template <typename Write>
    std::string GetSection(Write write) {
        return GetBytes([&](EngineCore::File& file) {
            file.BeginWriteSection();
            write(file);
            file.EndWriteSection();
        });
    }
    std::string Save(EngineCore::ObjectAttributes* attributes) {
        return GetBytes([&](EngineCore::File& file) { attributes->Save(file); });
    }
    /// Reads a record, and leaves the file open behind it.
    bool Load(EngineCore::ObjectAttributes* attributes, const std::string& record, uint8_t version = 43) {
        m_folder.Write("record", record);
        m_file.OpenForLoad((m_folder / "record").c_str());
        return attributes->Load(m_file, version);
    }

    TemporaryFolder m_folder;
    EngineCore::ResourceFactory m_resources;
    EngineCore::ObjectFactory m_objects;
    EngineCore::File m_file;

private:
    template <int kKind>
    class AnyResource : public EngineCore::Resource {
    public:
        AnyResource() : Resource(static_cast<Type>(kKind)) {}
        bool Load() override { return !GetName().BeginsBy("missing"); }
    };

    template <typename T>
    void SetCreator(EngineCore::Resource::Type type) {
        m_resources.SetCreator(type, []() -> EngineCore::Resource* {
            T* resource = nullptr;
            T::Create(&resource);
            return resource;
        });
    }
    template <int... kKinds>
    void RegisterKinds(std::integer_sequence<int, kKinds...>) {
        using EngineCore::Resource;
        (m_resources.SetCreator(static_cast<Resource::Type>(kKinds),
                                []() -> Resource* { return new AnyResource<kKinds>; }),
         ...);
    }
};

}  // namespace Corvane::Testing
