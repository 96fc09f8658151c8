#pragma once

#include <gmock/gmock.h>

#include <string>

#include "EngineCore/LowLevel/Core/EngineEnvironment.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"
#include "EngineCore/LowLevel/Graphics/GFXParticleSystem.h"
#include "EngineCore/LowLevel/Graphics/GFXPolygonTrail.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"
#include "tests/Support/TemporaryFolder.h"

namespace Corvane::Testing {

/// Fixture of tests that refer to resources. Those of any kind can be had, except those whose names begin
/// with "missing". Those of meshes, materials and effects are real ones, which a test makes.
class ResourcesTest : public testing::Test {
protected:
    ResourcesTest() {
        using namespace EngineCore;
        RegisterKinds(std::make_integer_sequence<int, Resource::kTypeCount>());
        SetCreator<GFXMesh>(Resource::kMesh);
        SetCreator<GFXMaterial>(Resource::kMaterial);
        SetCreator<GFXParticleSystem>(Resource::kParticleSystem);
        SetCreator<GFXPolygonTrail>(Resource::kPolygonTrail);
    }
    ~ResourcesTest() override { EngineCore::EngineEnvironment::Edit() = {}; }

    EngineCore::Ref<EngineCore::Resource> GetResource(EngineCore::Resource::Type type, const char* name) {
        return m_resources.Get<EngineCore::Resource>(type, name);
    }
    template <typename T>
    EngineCore::Ref<T> MakeResource(EngineCore::Resource::Type type, const char* name) {
        return EngineCore::Ref<T>::Adopt(static_cast<T*>(m_resources.CreatePersistantResource(type, name)));
    }

    TemporaryFolder m_folder;
    EngineCore::ResourceFactory m_resources;

private:
    template <int kKind>
    class AnyResource : public EngineCore::Resource {
    public:
        AnyResource() : Resource(static_cast<Type>(kKind)) {}
        bool Load() override { return !GetName().BeginsBy("missing"); }
    };

    template <typename T>
    void SetCreator(EngineCore::Resource::Type type) {
        m_resources.SetCreator<T>(type);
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
