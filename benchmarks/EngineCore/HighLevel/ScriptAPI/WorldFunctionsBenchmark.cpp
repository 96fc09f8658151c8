#include <benchmark/benchmark.h>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"
#include "EngineCore/Kernel/Kernel.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"

// What it costs a script to change vertices and joints, which it does thousands of times in a frame. The
// light is there for comparison.

namespace Corvane::EngineCore {

namespace {

template <typename T>
Ref<T> Create(Resource::Type type) {
    return Ref<T>::Adopt(static_cast<T*>(Resource::GetFactory()->CreateTemporaryResource(type)));
}

/// An object with light, and a mesh of 1000 vertices and 50 joints, "j0" and so on, each on top of the last.
Ref<Object> CreateObject() {
    const auto object =
        Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeShape | Object::kTypeLight, 0));
    const auto mesh = Create<GFXMesh>(Resource::kMesh);
    const auto vertices = GFXVertexBuffer::Create(GFXVertexBuffer::kPNT, GFXBuffer::kDynamic, 1000);
    mesh->CreateSubset()->SetVB(vertices);
    vertices->Lock(GFXBuffer::kReadWrite);
    const auto skeleton = Create<GFXSkeleton>(Resource::kSkeleton);
    GFXSkeleton::Joint joint;
    for (int i = 0; i < 50; ++i) {
        joint.name = String().Format("j%d", i);
        skeleton->AddJoint(joint);
        joint.parentKey = GFXSkeleton::GetKey(joint.name);
        joint.translation = {0, 1, 0};
    }
    mesh->SetSkeleton(skeleton);
    object->GetShapeAttributes()->SetMeshInstance(std::make_unique<GFXMeshInstance>());
    object->GetShapeAttributes()->GetMeshInstance()->SetMesh(mesh);
    return object;
}

void CallThousandTimes(benchmark::State& state, const char* call) {
    Kernel::GetInstance()->Init(Kernel::Mode::kRuntime);
    {
        AIStack stack;
        for (const ScriptPackage* package : {&AIScriptAPI_Light, &AIScriptAPI_Mesh, &AIScriptAPI_Shape})
            stack.RegisterScriptAPIPackage(package);
        const Ref<Object> object = CreateObject();
        GFXMesh* mesh = object->GetShapeAttributes()->GetMeshInstance()->GetMesh();
        stack.RunCommand(
            String()
                .Format("function run ( o, m ) for i = 0, 999 do local j = 'j7' %s end end", call)
                .GetText());
        lua_State* lua = stack.GetLuaState();
        for (auto _ : state) {
            lua_getglobal(lua, "run");
            for (const uint32_t handle :
                 {Handle::Create(Handle::kObject, object.Get()), Handle::Create(Handle::kMesh, mesh)})
                lua_pushlightuserdata(lua, reinterpret_cast<void*>(uintptr_t(handle)));
            if (lua_pcall(lua, 2, 0, 0) != 0) state.SkipWithError(lua_tostring(lua, -1));
            Handle::RemoveAll();
        }
        state.SetItemsProcessed(state.iterations() * 1000);
    }
    Kernel::GetInstance()->Shutdown();
}

BENCHMARK_CAPTURE(CallThousandTimes, LightColor, "light.setColor ( o, 1, 1, 1 )");
BENCHMARK_CAPTURE(CallThousandTimes, VertexPosition, "mesh.setSubsetVertexPosition ( m, 0, i, 1, 2, 3 )");
BENCHMARK_CAPTURE(CallThousandTimes, JointTranslation,
                  "shape.overrideSkeletonJointTranslation ( o, j, 1, 2, 3, 2, 1 )");
BENCHMARK_CAPTURE(CallThousandTimes, MaterialColor,
                  "shape.overrideMeshSubsetMaterialDiffuse ( o, 0, 1, 1, 1, 1 )");

}  // namespace

}  // namespace Corvane::EngineCore
