#include "EngineCore/HighLevel/Navigation/NAVController.h"

#include <algorithm>
#include <cmath>

#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

const Vector3& GetPosition(const SceneNavigationManager& mesh, uint32_t node) {
    return mesh.GetNode(node)->position;
}

}  // namespace

SceneNavigationManager* NAVController::GetMesh() const {
    const Scene* scene = GetObject()->GetScene();
    return scene ? scene->GetNavigationManager() : nullptr;
}

void NAVController::SetCurrentNode(uint32_t index) {
    SceneNavigationManager* mesh = GetMesh();
    const SceneNavigationManager::Node* node = mesh ? mesh->GetNode(index) : nullptr;
    if (!node || index == m_currentNode) return;
    SetNodesOccupied(*mesh, false);
    Stop();
    m_targetNode = m_previousNode = kNone;
    m_currentNode = m_nextNode = index;
    m_progress = 0;
    m_cluster = node->cluster;
    SetNodesOccupied(*mesh, true);
    MoveTo(node->position);
}

bool NAVController::SetTargetNode(uint32_t index) {
    const SceneNavigationManager* mesh = GetMesh();
    const SceneNavigationManager::Node* node = mesh ? mesh->GetNode(index) : nullptr;
    if (!node) return false;
    if (index == m_targetNode) return true;
    Stop();
    m_targetNode = node->cluster == m_cluster ? index : kNone;
    return m_targetNode == index;
}

void NAVController::Stop() {
    m_path.RemoveAll(false);
    m_speed = m_targetNodeDistance = 0;
    m_velocity = {};
}

void NAVController::SetYOffset(float offset) {
    const float step = offset - m_heightOffset;
    if (step == 0 || !std::isfinite(step)) return;
    m_heightOffset = offset;
    if (GetObject()->GetScene()) GetObject()->GetTransform().Translate({0, step, 0}, Space::kGlobal);
}

void NAVController::SetPathMaxLength(float length) {
    m_pathMaxLength = length;
    if (const SceneNavigationManager* mesh = GetMesh()) LimitCurrentPathLength(*mesh);
}

void NAVController::LimitCurrentPathLength(const SceneNavigationManager& mesh) {
    if (m_path.IsEmpty()) return;
    uint32_t first = m_path.GetCount() - 1;
    for (float length = 0; first > 0; --first) {
        length += GetPosition(mesh, m_path[first]).DistTo(GetPosition(mesh, m_path[first - 1]));
        if (length > m_pathMaxLength) break;
    }
    m_path.RemoveAt(0, first);
    m_targetNode = m_path[0];
}

void NAVController::RunOneFrame(float seconds, const Object*) {
    SceneNavigationManager* mesh = GetMesh();
    if (!mesh || seconds <= Math::kEpsilon) return;
    if (m_targetNode == m_currentNode && m_progress == 0) {
        m_targetNode = kNone;
        Stop();
    }
    if (m_currentNode != kNone && m_targetNode != kNone) RunOneFramePathFinding(*mesh, seconds);
}

void NAVController::RunOneFramePathFinding(SceneNavigationManager& mesh, float seconds) {
    if (m_path.IsEmpty() && !FindPath(mesh)) return;
    SetNodesOccupied(mesh, false);
    m_nextNode = m_path.GetLast();
    m_speed = std::min(m_speedLimit, m_speed + 0.5f * m_acceleration * seconds);
    if (m_speed > 0) {
        // The last step would lead beyond the target: the object stops just before it.
        const bool isOnLastWay = m_path.GetCount() == 1;
        Advance(mesh, m_speed * seconds);
        if (!m_path.IsEmpty() || !isOnLastWay) MoveTo(ComputeNextPosition(mesh));
    }
    SetNodesOccupied(mesh, true);
    m_targetNodeDistance = GetObject()->DistTo(GetPosition(mesh, m_targetNode));
}

bool NAVController::FindPath(SceneNavigationManager& mesh) {
    // Between two nodes, the path begins in the nearer one. So a target that moves all the time does not send
    // the object to and fro.
    const bool isNearNext = m_progress > 0.5f;
    const uint32_t start = isNearNext ? m_nextNode : m_currentNode;
    const uint32_t other = isNearNext ? m_currentNode : m_nextNode;
    if (!mesh.FindPath(start, m_targetNode, m_path)) return false;
    if (m_path.IsEmpty()) m_path.Add(start);
    LimitCurrentPathLength(mesh);

    const uint32_t last = m_path.GetCount() - 1;
    const bool hasLeftStart = last > 0 && m_path[last - 1] == other;
    if (m_progress == 0 || hasLeftStart) m_path.RemoveAt(last);
    if (m_path.IsEmpty()) return false;
    if (m_progress > 0 && m_path.GetLast() == m_currentNode) {
        std::swap(m_currentNode, m_nextNode);
        m_progress = 1 - m_progress;
        m_previousNode = kNone;
    }
    return true;
}

void NAVController::Advance(const SceneNavigationManager& mesh, float step) {
    const auto getLength = [&] {
        return GetPosition(mesh, m_currentNode).DistTo(GetPosition(mesh, m_nextNode));
    };
    float length = getLength();
    for (float left = (1 - m_progress) * length; step > left; left = length) {
        step -= left;
        m_progress = 0;
        m_previousNode = m_currentNode;
        m_currentNode = m_nextNode;
        m_path.RemoveAt(m_path.GetCount() - 1);
        if (m_path.IsEmpty()) return;
        m_nextNode = m_path.GetLast();
        length = getLength();
    }
    if (length >= Math::kEpsilon) m_progress = std::min(m_progress + step / length, 1.0f);
}

Vector3 NAVController::ComputeNextPosition(const SceneNavigationManager& mesh) const {
    const Vector3 &from = GetPosition(mesh, m_currentNode), &to = GetPosition(mesh, m_nextNode);
    const Vector3& before = m_previousNode == kNone ? from : GetPosition(mesh, m_previousNode);
    const uint32_t count = m_path.GetCount();
    return GetPlaceOnWay(before, from, to, count < 2 ? to : GetPosition(mesh, m_path[count - 2]), m_progress);
}

Vector3 NAVController::GetPlaceOnWay(const Vector3& before, const Vector3& from, const Vector3& to,
                                     const Vector3& after, float progress) {
    // Round the corners, but straight along the floor.
    return {Math::EvaluateCatmullRom(before.x, from.x, to.x, after.x, progress),
            from.y + (to.y - from.y) * progress,
            Math::EvaluateCatmullRom(before.z, from.z, to.z, after.z, progress)};
}

void NAVController::MoveTo(const Vector3& place) {
    Transform& transform = GetObject()->GetTransform();
    const Vector3 target = place + Vector3(0, m_heightOffset, 0);
    m_velocity = (target - transform.GetTranslation(Space::kGlobal)).SetLength(m_speed);
    transform.SetTranslation(target, Space::kGlobal);
}

void NAVController::SetNodesOccupied(SceneNavigationManager& mesh, bool occupied) const {
    mesh.SetNodeOccupied(m_currentNode, occupied);
    mesh.SetNodeOccupied(m_nextNode, occupied);
}

void NAVController::OnNodesChanged() {
    Stop();
    m_previousNode = m_currentNode = m_nextNode = m_targetNode = m_cluster = kNone;
    m_progress = 0;
}

void NAVController::Reinit() {
    if (SceneNavigationManager* mesh = GetMesh()) SetNodesOccupied(*mesh, false);
    m_path.RemoveAll(true);
    m_previousNode = m_currentNode = m_nextNode = m_targetNode = kNone;
    m_speed = 0;
    m_velocity = {};
    m_speedLimit = 10;
    m_acceleration = 1;
    m_pathMaxLength = Math::kLargest;
}

bool NAVController::Load(File& file, uint8_t) {
    if (!file.BeginReadSection()) return false;
    file.EndReadSection();
    return true;
}

bool NAVController::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file.EndWriteSection();
    return true;
}

bool NAVController::Copy(const ObjectController& source) {
    const auto& other = static_cast<const NAVController&>(source);
    m_speedLimit = other.m_speedLimit;
    m_acceleration = other.m_acceleration;
    return true;
}

}  // namespace Corvane::EngineCore
