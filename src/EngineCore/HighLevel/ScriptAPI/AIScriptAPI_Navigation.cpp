#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"

#include "EngineCore/HighLevel/Navigation/NAVController.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/HighLevel/ScriptAPI/ScriptPackage.h"

namespace Corvane::EngineCore {

/// That of a scene.
static SceneNavigationManager* ReadArgument(ArgumentType<SceneNavigationManager&>, const ScriptCall& call,
                                            uint32_t& position) {
    return ReadPart(&Scene::GetNavigationManager, call, position);
}

namespace {

/// A node of the mesh. Scripts know it by its number, and have nil for none.
struct Node {
    static constexpr const char* kLetters = "h";
    uint32_t number = SceneNavigationManager::kNone;
};
Node ReadArgument(ArgumentType<Node>, const ScriptCall& call, uint32_t& position) {
    return {ReadArgument(ArgumentType<uint32_t>(), call, position)};
}
void PushResult(ScriptCall& call, Node node) {
    node.number == SceneNavigationManager::kNone ? call.PushNil() : call.PushNumber(float(node.number));
}

const SceneNavigationManager* GetMesh(const Object& object) {
    return object.GetScene() ? object.GetScene()->GetNavigationManager() : nullptr;
}

bool SetRandomTargetNode(NAVController& controller) {
    const SceneNavigationManager* mesh = GetMesh(*controller.GetObject());
    return mesh && controller.SetTargetNode(mesh->FindRandomNodeInCluster(controller.GetCluster()));
}

bool SetNearestTargetNode(NAVController& controller, const Object& other) {
    const SceneNavigationManager* mesh = GetMesh(*controller.GetObject());
    const Vector3 place = other.GetTransform().GetTranslation(Space::kGlobal);
    return mesh && controller.SetTargetNode(mesh->FindNearestNodeInCluster(place, controller.GetCluster()));
}

bool SetNearestNode(Object& object, const Object& other) {
    const SceneNavigationManager* mesh = GetMesh(object);
    if (!mesh || !object.CreateNAVController()) return false;
    const uint32_t node = mesh->FindNearestNode(other.GetTransform().GetTranslation(Space::kGlobal));
    if (node == SceneNavigationManager::kNone) return false;
    object.GetNAVController()->SetCurrentNode(node);
    return true;
}

Node GetPathNode(const NAVController& controller, uint32_t index) {
    const Array<uint32_t>& path = controller.GetPath();
    return index < path.GetCount() ? Node{path[index]} : Node();
}

void EnableNodesInBox(SceneNavigationManager& mesh, const Vector3& corner, const Vector3& other,
                      bool enable) {
    mesh.EnableNodesInBox({Vector3::Min(corner, other), Vector3::Max(corner, other)}, enable);
}

std::optional<Vector3> GetNodeTranslation(const SceneNavigationManager& mesh, Node node) {
    const auto* found = mesh.GetNode(node.number);
    return found ? std::optional(found->position) : std::nullopt;
}

/// Whether a node is there and has a flag, or lacks it.
template <SceneNavigationManager::Node::Flags kFlag, bool kValue>
bool HasFlag(const SceneNavigationManager& mesh, Node node) {
    const auto* found = mesh.GetNode(node.number);
    return found && bool(found->flags & kFlag) == kValue;
}

constexpr const char* kNewTarget =
    "begins at speed 0; the same target changes nothing: to plan anew, set the object's own node first";

constexpr ScriptFunction kFunctions[] = {
    {"setTargetNode", "bOK", "hObject, hNode",
     [](NAVController& controller, Node node) { return controller.SetTargetNode(node.number); }, kNewTarget},
    {"setAcceleration", "", "hObject, nAccel", Call<&NAVController::SetAcceleration>, "half of it counts"},
    {"getAcceleration", "nAccel", "hObject", Call<&NAVController::GetAcceleration>},
    {"setSpeedLimit", "", "hObject, nLimit", Call<&NAVController::SetSpeedLimit>},
    {"getSpeedLimit", "nLimit", "hObject", Call<&NAVController::GetSpeedLimit>},
    {"setHeightOffset", "", "hObject, nHeight", Call<&NAVController::SetYOffset>},
    {"getHeightOffset", "nHeight", "hObject", Call<&NAVController::GetYOffset>},
    {"getNode", "hNode", "hObject",
     [](const NAVController& controller) { return Node{controller.GetCurrentNode()}; }},
    {"getTargetNode", "hNode", "hObject",
     [](const NAVController& controller) { return Node{controller.GetTargetNode()}; }},
    {"getTargetNodeDistance", "nDistance", "hObject", Call<&NAVController::GetTargetNodeDistance>},
    {"getSpeed", "nSpeed", "hObject", Call<&NAVController::GetSpeed>},
    {"getVelocity", "vx, vy, vz", "hObject", Call<&NAVController::GetVelocity>},
    {"setRandomTargetNode", "bOK", "hObject", Call<SetRandomTargetNode>},
    {"setNearestTargetNode", "bOK", "hObject, hOtherObject", Call<SetNearestTargetNode>, kNewTarget},
    {"setNearestNode", "bOK", "hObject, hOtherObject", Call<SetNearestNode>},
    {"setPathMaxLength", "", "hObject, nMaxLength", Call<&NAVController::SetPathMaxLength>},
    {"getPathMaxLength", "nMaxLength", "hObject", Call<&NAVController::GetPathMaxLength>,
     Else<Math::kLargest>},
    {"getPathNodeCount", "nCount", "hObject",
     [](const NAVController& controller) { return controller.GetPath().GetCount(); }},
    {"getPathNodeAt", "hNode", "hObject, nIndex", Call<GetPathNode>},
    {"enableNodesInBox", "", "hScene, nBoxMinX, nBoxMinY, nBoxMinZ, nBoxMaxX, nBoxMaxY, nBoxMaxZ, bEnable",
     Call<EnableNodesInBox>},
    {"enableNode", "", "hScene, hNode, bEnable",
     [](SceneNavigationManager& mesh, Node node, bool enable) { mesh.EnableNode(node.number, enable); }},
    {"getNodeTranslation", "x, y, z", "hScene, hNode", Call<GetNodeTranslation>},
    {"isNodeOnBorder", "bYes", "hScene, hNode", Call<HasFlag<SceneNavigationManager::Node::kBorder, true>>},
    {"isNodeEnabled", "bYes", "hScene, hNode", Call<HasFlag<SceneNavigationManager::Node::kDisabled, false>>},
};

}  // namespace

constinit ScriptPackage AIScriptAPI_Navigation("navigation", kFunctions);

}  // namespace Corvane::EngineCore
