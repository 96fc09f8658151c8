#include "EngineCore/HighLevel/Object/Object.h"

#include <benchmark/benchmark.h>

#include <cstdio>
#include <filesystem>
#include <vector>

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectGroupAttributes.h"

namespace Corvane::EngineCore {

namespace {

constexpr int kObjectCount = 2000;

/// Sensors, every fifth of them with four others as members.
std::vector<Ref<Object>> MakeObjects(ObjectFactory& factory) {
    std::vector<Ref<Object>> objects;
    for (int i = 0; i < kObjectCount; ++i) {
        const uint32_t types = i % 5 ? Object::kTypeSensor : Object::kTypeSensor | Object::kTypeGroup;
        objects.push_back(Ref<Object>::Adopt(factory.CreateObject(types, 0)));
        if (i % 5) objects[i / 5 * 5]->GetGroupAttributes()->AddSubObject(objects[i], false);
    }
    return objects;
}

}  // namespace

/// All objects move, and each is brought up to date.
void ObjectsMoving(benchmark::State& state) {
    ObjectFactory factory;
    const std::vector<Ref<Object>> objects = MakeObjects(factory);
    float x = 0;
    for (auto _ : state) {
        x += 1;
        for (Object* object : objects) object->GetTransform().SetTranslation({x, 2, 3}, Space::kParent);
        for (Object* object : objects) {
            if (!object->GetParent()) object->Update(false);
        }
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(ObjectsMoving);

void ObjectsAtRest(benchmark::State& state) {
    ObjectFactory factory;
    const std::vector<Ref<Object>> objects = MakeObjects(factory);
    for (auto _ : state) {
        for (Object* object : objects) {
            object->RunOneFrame(0.01f, nullptr);
            if (!object->GetParent()) object->Update(false);
        }
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
}
BENCHMARK(ObjectsAtRest);

void ObjectsFromModel(benchmark::State& state) {
    ObjectFactory factory;
    ObjectModelFactory models;
    const auto model = Ref<ObjectModel>::Adopt(models.CreateObjectModel(Object::kTypeSensor));
    for (auto _ : state) factory.CreateObject(model.Get(), 1)->Release();
}
BENCHMARK(ObjectsFromModel);

void ObjectsFromFile(benchmark::State& state) {
    ObjectFactory factory;
    ObjectModelFactory models;
    const std::string path = std::filesystem::temp_directory_path() / "corvane-objects";
    {
        File file;
        file.OpenForSave(path.c_str());
        for (const Object* object : MakeObjects(factory)) {
            if (!object->GetParent()) object->Save(file);
        }
        file.Close();
    }
    for (auto _ : state) {
        File file;
        file.OpenForLoad(path.c_str());
        while (file.GetBytesLeft() > 0) {
            const auto object = Ref<Object>::Adopt(factory.CreateObject(Object::kTypeDummy, 0));
            if (!object->Load(file)) break;
        }
    }
    state.SetItemsProcessed(state.iterations() * kObjectCount);
    std::remove(path.c_str());
}
BENCHMARK(ObjectsFromFile);

}  // namespace Corvane::EngineCore
