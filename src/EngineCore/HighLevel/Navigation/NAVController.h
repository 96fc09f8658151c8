#pragma once

#include "EngineCore/HighLevel/Navigation/SceneNavigationManager.h"
#include "EngineCore/HighLevel/Object/ObjectController.h"
#include "EngineCore/LowLevel/Core/Math.h"

namespace Corvane::EngineCore {

/// Walks an object along the navigation mesh of its scene, from the node on which it was placed to a target.
class NAVController final : public ObjectController, public Allocated<Memory::kGeneral> {
public:
    static constexpr uint32_t kNone = SceneNavigationManager::kNone;

    using ObjectController::ObjectController;
    ~NAVController() override { Reinit(); }

    /// The node that was reached last, or `kNone`.
    uint32_t GetCurrentNode() const { return m_currentNode; }
    /// Places the object on a node, without a target.
    void SetCurrentNode(uint32_t node);
    /// `kNone` when the object has arrived, or has nowhere to go.
    uint32_t GetTargetNode() const { return m_targetNode; }
    /// False for a node in another cluster than that where the object was placed; it has no target then.
    bool SetTargetNode(uint32_t node);
    uint32_t GetCluster() const { return m_cluster; }

    float GetSpeedLimit() const { return m_speedLimit; }
    void SetSpeedLimit(float limit) { m_speedLimit = limit > 0 ? std::min(limit, Math::kLargest) : 0; }
    float GetAcceleration() const { return m_acceleration; }
    void SetAcceleration(float acceleration) { m_acceleration = acceleration; }
    /// How high the object is above the nodes.
    float GetYOffset() const { return m_heightOffset; }
    void SetYOffset(float offset);
    /// A target that is further away is replaced by a node on the way.
    float GetPathMaxLength() const { return m_pathMaxLength; }
    void SetPathMaxLength(float length);

    /// The mesh has other nodes now: the object stands where it is, on none of them.
    void OnNodesChanged();

    // As of the last frame.

    /// The nodes still to visit, the last one first.
    const Array<uint32_t>& GetPath() const { return m_path; }
    float GetSpeed() const { return m_speed; }
    const Vector3& GetVelocity() const { return m_velocity; }
    float GetTargetNodeDistance() const { return m_targetNodeDistance; }

    /// Where the way from one node to the next leads, 0 to 1, when it also has nodes before and after them.
    static Vector3 GetPlaceOnWay(const Vector3& before, const Vector3& from, const Vector3& to,
                                 const Vector3& after, float progress);

    /// Only the fact that there is a controller is stored.
    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    /// Takes over how fast it walks, not where: the copy stands on no node yet.
    bool Copy(const ObjectController& source) override;

    void RunOneFrame(float seconds, const Object* camera) override;
    void Reinit() override;

private:
    SceneNavigationManager* GetMesh() const;
    void Stop();
    void RunOneFramePathFinding(SceneNavigationManager& mesh, float seconds);
    /// False when there is nothing to walk.
    bool FindPath(SceneNavigationManager& mesh);
    void LimitCurrentPathLength(const SceneNavigationManager& mesh);
    void Advance(const SceneNavigationManager& mesh, float step);
    Vector3 ComputeNextPosition(const SceneNavigationManager& mesh) const;
    /// Places the object above a point of the mesh.
    void MoveTo(const Vector3& place);
    void SetNodesOccupied(SceneNavigationManager& mesh, bool occupied) const;

    Array<uint32_t> m_path;
    uint32_t m_previousNode = kNone;
    uint32_t m_currentNode = kNone;
    uint32_t m_nextNode = kNone;  ///< the current one while the object stands
    uint32_t m_targetNode = kNone;
    uint32_t m_cluster = kNone;
    float m_progress = 0;  ///< from the current node to the next, 0 to 1

    float m_speed = 0;
    float m_speedLimit = 10;
    float m_acceleration = 1;
    float m_heightOffset = 0;
    float m_pathMaxLength = Math::kLargest;
    Vector3 m_velocity;
    float m_targetNodeDistance = 0;
};

}  // namespace Corvane::EngineCore
