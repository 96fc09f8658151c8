#pragma once

#include <span>

#include "EngineCore/HighLevel/Object/ObjectController.h"
#include "EngineCore/LowLevel/Core/Box.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/Quaternion.h"

struct dMass;
struct dxBody;
struct dxJoint;
struct dxSpace;
struct dxWorld;

namespace Corvane::EngineCore {

class SceneDynamicsManager;

/// Gives an object a rigid body in the physics world of its scene, tied by joints to other bodies.
///
/// What is set here takes effect before the world's next step. When anybody else moves the object, its body
/// follows. Vectors are in global space unless something else is said.
class DYNController final : public ObjectController, public Allocated<Memory::kDynamics> {
public:
    enum BodyKind : uint8_t { kNoBody, kSphere, kBox, kCapsule, kComposite };
    enum Switch : uint16_t {
        kDynamics = 0x02,  ///< forces move the body; else it stands like a rock
        kCollisions = 0x04,
        kRotations = 0x08,
        kGuardBox = 0x10,
        kGravity = 0x20,
        kAutoIdle = 0x40,
        kIdle = 0x80,  ///< the body sleeps until something pushes it
    };
    struct Contact {
        Vector3 position;
        Vector3 normal;
    };

    /// From this mass on, nothing but its own velocity moves a body.
    static constexpr float kKinematicMass = Math::kLargest;
    /// From this speed on, there is no limit.
    static constexpr float kNoSpeedLimit = 9999;

    using ObjectController::ObjectController;
    ~DYNController() override { DestroyBody(); }

    // The body's shape. A new one takes the joints along. Axes are 0 to 2, for X to Z.

    BodyKind GetBodyKind() const { return m_shape.kind; }
    void CreateSphereBody(float radius) { CreateBody(kSphere, {radius, 0, 0}); }
    void CreateBoxBody(const Vector3& size) { CreateBody(kBox, size); }
    /// The length is that between the centres of the two round ends.
    void CreateCapsuleBody(float radius, float length, uint8_t axis) {
        CreateBody(kCapsule, {radius, length, float(axis)});
    }
    void DestroyBody();

    /// A body of several parts, in the object's space. It is there once it is finalized. These are false for
    /// a body of another kind.
    void CreateCompositeBody();
    bool AddCompositeBodySphereGeom(const Vector3& position, float radius) {
        return AddElement(kSphere, {radius, 0, 0}, position);
    }
    bool AddCompositeBodyBoxGeom(const Vector3& position, const Vector3& size) {
        return AddElement(kBox, size, position);
    }
    bool AddCompositeBodyCapsuleGeom(const Vector3& position, float radius, float length, uint8_t axis) {
        return AddElement(kCapsule, {radius, length, float(axis)}, position);
    }
    bool FinalizeCompositeBody();

    /// A body, or a part of one.
    struct Geom {
        BodyKind kind = kNoBody;
        /// A sphere has its radius in x, a box its edges, a capsule its radius, its length and its axis.
        Vector3 size = {1, 1, 1};
        Vector3 position;
        uint16_t reserved = 0;

        int GetCapsuleAxis() const { return size.z >= 2 ? 2 : size.z >= 1; }
    };
    /// The parts of a composite body, or the body itself.
    std::span<const Geom> GetGeoms() const;

    // Settings. Negative values count as 0.

    void Enable(Switch which, bool enable);
    bool IsEnabled(Switch which) const { return m_switches & which; }

    float GetMass() const { return m_mass; }
    void SetMass(float mass);
    float GetFriction() const { return m_surface.friction; }
    void SetFriction(float friction) { m_surface.friction = GetAmount(friction); }
    float GetSoftness() const { return m_surface.softness; }
    void SetSoftness(float softness) { m_surface.softness = GetAmount(softness); }
    float GetBounce() const { return m_surface.bounce; }
    void SetBounce(float bounce) { m_surface.bounce = GetAmount(bounce); }
    /// The least speed at which the body bounces.
    float GetBounceThreshold() const { return m_surface.bounceThreshold; }
    void SetBounceThreshold(float speed) { m_surface.bounceThreshold = GetAmount(speed); }
    /// The share of the speed that goes in a second, by axis.
    const Vector3& GetLinearDamping() const { return m_linearDamping; }
    void SetLinearDamping(const Vector3& damping) { m_linearDamping = GetAmounts(damping); }
    const Vector3& GetAngularDamping() const { return m_angularDamping; }
    void SetAngularDamping(const Vector3& damping) { m_angularDamping = GetAmounts(damping); }
    void SetLinearSpeedLimit(float speed) { m_linearSpeedLimit = GetAmount(speed); }
    void SetAngularSpeedLimit(float speed);
    /// What the body's centre can't leave while `kGuardBox` is on.
    void SetGuardBox(const Box& box) { m_guardBox = box; }
    /// Where the body's centre is in the object.
    const Vector3& GetOffset() const { return m_offset; }
    void SetOffset(const Vector3& offset);

    /// With `kAutoIdle`, a body falls asleep when it has been slower than this for some time.
    struct AutoIdle {
        float linearThreshold = 0.01f;
        float angularThreshold = 0.01f;
        float time = 0.1f;  ///< in seconds
    };
    const AutoIdle& GetAutoIdle() const { return m_autoIdle; }
    void SetAutoIdle(const AutoIdle& autoIdle);

    // Motion. Broken numbers are ignored.

    const Vector3& GetLinearVelocity() const { return m_linearVelocity; }
    void SetLinearVelocity(const Vector3& velocity);
    const Vector3& GetAngularVelocity() const { return m_angularVelocity; }
    void SetAngularVelocity(const Vector3& velocity);
    // Forces and torques act for a frame, which a paused scene doesn't have, impulses at once. All add up.
    void AddForce(const Vector3& force);
    void AddTorque(const Vector3& torque);
    void AddLinearImpulse(const Vector3& impulse) { AddTo(m_linearImpulse, impulse); }
    void AddAngularImpulse(const Vector3& impulse) { AddTo(m_angularImpulse, impulse); }

    /// Those of the last step.
    const Array<Contact, Memory::kDynamics>& GetContacts() const { return m_contacts; }
    /// In seconds.
    float GetTimeSinceLastCollision() const { return m_timeSinceLastCollision; }

    // Joints. Each has an identifier of its own in the controller. It lasts until one of the bodies gets
    // another shape, and waits while the other object has no body.

    enum JointKind : uint8_t { kNoJoint, kBall, kHinge, kHinge2, kSlider, kUniversal };
    /// In the object's space. They count when the joint is made.
    enum JointVector : uint8_t { kAnchor, kAxis1, kAxis2, kJointVectorCount };
    /// Angles are in radians. ERP tells how fast a limit pulls back, CFM how soft it is.
    enum JointNumber : uint8_t {
        kAxis1AngleMin,
        kAxis1AngleMax,
        kAxis1AngleERP,
        kAxis1AngleCFM,
        kAxis2AngleMin,
        kAxis2AngleMax,
        kAxis2AngleERP,
        kAxis2AngleCFM,
        kSuspensionERP,
        kSuspensionCFM,
        kMotorTargetSpeed,
        kMotorPower,
        kJointNumberCount,
    };

    /// Null stands for the world. False when the object has no body, or a joint with this identifier.
    bool CreateJoint(JointKind kind, uint32_t id, Object* other);
    bool HasJoint(JointKind kind, uint32_t id) const;
    // Nothing happens unless there is such a joint, and of this kind.
    /// False when the joint holds already: then it counts for the next time that it is built.
    bool SetJointVector(JointKind kind, uint32_t id, JointVector which, const Vector3& value);
    void SetJointNumber(JointKind kind, uint32_t id, JointNumber which, float value);
    void RemoveJoint(uint32_t id);
    void RemoveAllJoints();

    struct Joint {
        JointKind kind = kNoJoint;
        bool hasNewNumbers = true;
        const Object* other = nullptr;  ///< only to be compared: it may be gone
        uint32_t otherID = 0;
        Vector3 vectors[kJointVectorCount];
        float numbers[kJointNumberCount] = {};
        dxJoint* joint = nullptr;
    };
    const Array<Joint, Memory::kDynamics>& GetJoints() const { return m_joints.GetValues(); }
    /// Null for the world, and for an object that is gone.
    const Object* FindOther(const Joint& joint) const;

    bool Load(File& file, uint8_t version) override;
    bool Save(File& file) const override;
    /// Everything but joints and motion.
    bool Copy(const ObjectController& source) override;
    void Reinit() override;

private:
    friend SceneDynamicsManager;

    struct Surface {
        float friction = 1;
        float softness = 1e-5f;
        float bounce = 0;
        float bounceThreshold = 0;
    };
    struct Place {
        Vector3 position;
        Quaternion rotation;
    };
    /// What the library has not been told yet, beside the changed switches.
    static constexpr uint32_t kSettings = 0x10000, kMass = 0x20000, kLinearVelocity = 0x40000,
                              kAngularVelocity = 0x80000, kEverything = 0xFFFFFFFF;
    /// A number that is finite and not negative.
    static float GetAmount(float value) { return std::min(std::max(0.0f, value), Math::kLargest); }
    static Vector3 GetAmounts(const Vector3& v) { return {GetAmount(v.x), GetAmount(v.y), GetAmount(v.z)}; }
    bool IsScenePaused() const;
    static void AddTo(Vector3& sum, const Vector3& value);

    void CreateBody(BodyKind kind, const Vector3& size);
    bool AddElement(BodyKind kind, const Vector3& size, const Vector3& position);
    /// The same with a size and a place that the library can do with.
    static Geom GetSolid(const Geom& geom);
    void LoadElements(File& file);

    // For the physics world, in the order in which it calls them.

    /// Adds what acts during a frame to what acted since the last step.
    void GatherForces(float seconds);
    /// The next steps have the mean of it.
    void SetStepForces(float seconds);
    /// Makes the body when there is none yet.
    void CreateODEBody(SceneDynamicsManager* manager, dxWorld* world, dxSpace* space);
    void UpdateBeforeODE();
    void UpdateJointsBeforeODE(dxWorld* world);
    void StepBeforeODE(float step);
    void AddContact(const Contact& contact);
    void StepAfterODE(float step);
    /// Shows the object on its way from the place before the last step, at 0, to that after it.
    void UpdateAfterODE(float factor);

    /// Whether the body moves by itself now.
    bool IsAwake() const;
    /// Whether it would, were it not asleep.
    bool CanWakeUp() const { return m_body && IsEnabled(kDynamics); }
    /// Whether it is slow enough to sleep, and nobody else has moved the object.
    bool IsAtRest() const;
    Box GetBounds() const;

    void DestroyODEBody();
    void SendMass();
    void SendSettings();
    /// Moves the body when somebody else has moved the object.
    void FollowObject(bool force);
    /// From the object's origin to the body's centre.
    Vector3 GetGlobalOffset() const;
    void LimitMotion(float step);

    void BuildJoint(Joint& joint, dxWorld* world) const;
    void DestroyJoint(Joint& joint) const;
    /// Wheels turn around their axles however fast they are.
    void UpdateWheels() const;

    // What every step needs of every body comes first.

    dxBody* m_body = nullptr;
    uint16_t m_switches = kRotations | kGravity;
    bool m_isMoving = false;         ///< until it shows where it has come to rest
    bool m_isFinal = true;           ///< the shape is whole: it may get its body
    bool m_isNew = true;             ///< the body has not taken part in a step yet
    bool m_hasFallenAsleep = false;  ///< by itself: no script has put it to sleep
    uint32_t m_changes = kEverything;
    Vector3 m_linearImpulse;
    Vector3 m_angularImpulse;
    Vector3 m_frameForce;
    Vector3 m_frameTorque;
    Vector3 m_gatheredForce;  ///< multiplied by the time
    Vector3 m_gatheredTorque;
    Vector3 m_force;  ///< what acts in a step
    Vector3 m_torque;
    float m_timeSinceLastCollision = 0;
    Array<Contact, Memory::kDynamics> m_contacts;
    Place m_previous;  ///< the body before the last step
    Place m_next;      ///< the body after the last step
    Vector3 m_linearVelocity;
    Vector3 m_angularVelocity;
    Vector3 m_linearDamping = {0.01f, 0.01f, 0.01f};
    Vector3 m_angularDamping = {0.01f, 0.01f, 0.01f};
    float m_linearSpeedLimit = kNoSpeedLimit;

    /// What the object said when it was placed. In groups, rounding makes it differ from what it was told.
    Place m_shown;
    Vector3 m_lastWay;  ///< how far others have moved the object in the frame before
    Vector3 m_offset;
    Vector3 m_massCenter;  ///< that of a composite body's elements
    IntegerHashTable<Joint, Memory::kDynamics> m_joints;
    Geom m_shape;
    Surface m_surface;

    Array<Geom, Memory::kDynamics> m_elements;  ///< those of a composite body
    size_t m_partCount = 0;                     ///< without elements that came after the body was made
    SceneDynamicsManager* m_manager = nullptr;  ///< that of the body
    float m_mass = 75;
    float m_angularSpeedLimit = 999;
    AutoIdle m_autoIdle;
    Box m_guardBox = {{-9999, -9999, -9999}, {9999, 9999, 9999}};
};

}  // namespace Corvane::EngineCore
