#include "EngineCore/HighLevel/Dynamics/DYNController.h"

#include "EngineCore/HighLevel/Dynamics/ODE.h"
#include "EngineCore/HighLevel/Dynamics/SceneDynamicsManager.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/HighLevel/Scene/Scene.h"

namespace Corvane::EngineCore {

namespace {

// What is smaller counts as this: there are no bodies without size and mass.
constexpr float kLeastSize = 0.001f;
constexpr float kLeastMass = 0.001f;

}  // namespace

void DYNController::CreateBody(BodyKind kind, const Vector3& size) {
    const Vector3 newSize = {std::abs(size.x), std::abs(size.y), std::abs(size.z)};
    if (m_isFinal && kind == m_shape.kind && newSize == m_shape.size) return;
    DestroyBody();
    m_shape.kind = kind;
    m_shape.size = newSize;
    m_isFinal = true;
}

void DYNController::CreateCompositeBody() {
    if (m_shape.kind == kComposite) return;
    DestroyBody();
    m_shape.kind = kComposite;
}

bool DYNController::AddElement(BodyKind kind, const Vector3& size, const Vector3& position) {
    constexpr uint32_t kMaxCount = 0xFFFF;  // files can't count further
    return m_shape.kind == kComposite && m_elements.GetCount() < kMaxCount &&
           m_elements.Add({kind, size, position, 0}) != m_elements.kNone;
}

bool DYNController::FinalizeCompositeBody() {
    if (m_shape.kind != kComposite || m_elements.IsEmpty()) return false;
    m_isFinal = true;
    return true;
}

std::span<const DYNController::Geom> DYNController::GetGeoms() const {
    if (m_shape.kind == kComposite) return {m_elements.GetData(), m_elements.GetCount()};
    return {&m_shape, 1};
}

DYNController::Geom DYNController::GetSolid(const Geom& geom) {
    const auto makeSolid = [](float size) {
        return std::min(std::max(kLeastSize, std::abs(size)), ODE::kFarthest);
    };
    Geom solid = geom;
    solid.size = {makeSolid(geom.size.x), makeSolid(geom.size.y), makeSolid(geom.size.z)};
    if (!ODE::IsInWorld(geom.position)) solid.position = {};
    return solid;
}

void DYNController::DestroyBody() {
    RemoveAllJoints();
    DestroyODEBody();
    m_elements.RemoveAll(true);
    m_isFinal = false;
}

void DYNController::DestroyODEBody() {
    if (!m_body) return;
    // What rested on it falls.
    m_manager->WakeBodies(GetBounds());
    for (Joint& joint : m_joints.GetValues()) DestroyJoint(joint);
    while (dGeomID geom = dBodyGetFirstGeom(m_body)) dGeomDestroy(geom);
    dBodyDestroy(m_body);
    m_body = nullptr;
}

void DYNController::Enable(Switch which, bool enable) {
    m_switches = enable ? m_switches | which : m_switches & ~which;
    m_changes |= which;
    if (which == kIdle) m_hasFallenAsleep = false;
}

void DYNController::SetMass(float mass) {
    m_mass = GetAmount(mass);
    m_changes |= kMass;
}

void DYNController::SetAngularSpeedLimit(float speed) {
    m_angularSpeedLimit = GetAmount(speed);
    m_changes |= kSettings;
}

void DYNController::SetAutoIdle(const AutoIdle& autoIdle) {
    m_autoIdle = autoIdle;
    m_changes |= kSettings;
}

void DYNController::SetOffset(const Vector3& offset) {
    if (ODE::IsFinite(offset)) m_offset = offset;
}

void DYNController::SetLinearVelocity(const Vector3& velocity) {
    if (!ODE::IsFinite(velocity)) return;
    m_linearVelocity = velocity;
    m_changes |= kLinearVelocity;
}

void DYNController::SetAngularVelocity(const Vector3& velocity) {
    if (!ODE::IsFinite(velocity)) return;
    m_angularVelocity = velocity;
    m_changes |= kAngularVelocity;
}

void DYNController::AddForce(const Vector3& force) {
    if (!IsScenePaused()) AddTo(m_frameForce, force);
}

void DYNController::AddTorque(const Vector3& torque) {
    if (!IsScenePaused()) AddTo(m_frameTorque, torque);
}

bool DYNController::IsScenePaused() const {
    const Scene* scene = GetObject()->GetScene();
    return scene && scene->IsPaused();
}

void DYNController::AddTo(Vector3& sum, const Vector3& value) {
    if (ODE::IsFinite(sum + value)) sum += value;
}

void DYNController::GatherForces(float seconds) {
    AddTo(m_gatheredForce, std::exchange(m_frameForce, {}) * seconds);
    AddTo(m_gatheredTorque, std::exchange(m_frameTorque, {}) * seconds);
}

void DYNController::SetStepForces(float seconds) {
    m_force = std::exchange(m_gatheredForce, {}) / seconds;
    m_torque = std::exchange(m_gatheredTorque, {}) / seconds;
}

void DYNController::CreateODEBody(SceneDynamicsManager* manager, dxWorld* world, dxSpace* space) {
    if (m_body || m_shape.kind == kNoBody || !m_isFinal) return;
    m_manager = manager;
    m_body = dBodyCreate(world);
    dBodySetData(m_body, this);
    m_isNew = true;
    // Whether the last one slept or stood still doesn't count for this one.
    m_changes |= ~uint32_t(kLinearVelocity | kAngularVelocity | kIdle);
    m_partCount = GetGeoms().size();
    SendMass();
    for (const Geom& part : GetGeoms()) {
        const Geom solid = GetSolid(part);
        const Vector3& size = solid.size;
        dGeomID geom;
        if (part.kind == kSphere)
            geom = dCreateSphere(space, size.x);
        else if (part.kind == kBox)
            geom = dCreateBox(space, size.x, size.y, size.z);
        else if (part.kind == kCapsule)
            geom = dCreateCapsule(space, size.x, size.y);
        else
            continue;
        dGeomSetBody(geom, m_body);
        const Vector3 place = solid.position - m_massCenter;
        if (place != Vector3()) dGeomSetOffsetPosition(geom, place.x, place.y, place.z);
        // The library's capsules lie along Z.
        const int axis = solid.GetCapsuleAxis();
        if (part.kind != kCapsule || axis == 2) continue;
        dQuaternion turn;
        dQFromAxisAndAngle(turn, axis == 1, axis == 0, 0, M_PI / 2);
        dGeomSetOffsetQuaternion(geom, turn);
    }
    FollowObject(true);
}

void DYNController::SendMass() {
    dMass mass;
    dMassSetZero(&mass);
    for (const Geom& part : GetGeoms().first(m_partCount)) {
        const Geom solid = GetSolid(part);
        const Vector3& size = solid.size;
        dMass partMass;
        if (part.kind == kSphere)
            dMassSetSphere(&partMass, 1, size.x);
        else if (part.kind == kBox)
            dMassSetBox(&partMass, 1, size.x, size.y, size.z);
        else if (part.kind == kCapsule)
            dMassSetCapsule(&partMass, 1, solid.GetCapsuleAxis() + 1, size.x, size.y);
        else
            continue;
        dMassTranslate(&partMass, solid.position.x, solid.position.y, solid.position.z);
        dMassAdd(&mass, &partMass);
    }
    m_massCenter = ODE::ToVector3(mass.c);
    if (m_mass >= kKinematicMass || !IsEnabled(kDynamics)) return dBodySetKinematic(m_body);

    const float total = std::max(m_mass, kLeastMass);
    if (mass.mass > 0) {
        dMassTranslate(&mass, -mass.c[0], -mass.c[1], -mass.c[2]);
        dMassAdjust(&mass, total);
    }
    // Parts that are very small and far from each other leave nothing but rounding errors.
    if (!dMassCheck(&mass)) dMassSetSphereTotal(&mass, total, 1);
    dBodySetMass(m_body, &mass);
}

void DYNController::SendSettings() {
    dBodySetAutoDisableLinearThreshold(m_body, m_autoIdle.linearThreshold);
    dBodySetAutoDisableAngularThreshold(m_body, m_autoIdle.angularThreshold);
    dBodySetAutoDisableTime(m_body, m_autoIdle.time);
    // Without any limit, mistakes in joints could add up until nothing is a number any more.
    constexpr float kFastest = 1e6f;
    dBodySetMaxAngularSpeed(m_body, IsEnabled(kRotations) ? std::min(m_angularSpeedLimit, kFastest) : 0);
    dBodySetGyroscopicMode(m_body, IsEnabled(kRotations));
    dBodySetGravityMode(m_body, IsEnabled(kGravity));
}

void DYNController::UpdateBeforeODE() {
    if (!m_body) return;
    const uint32_t changes = std::exchange(m_changes, 0);
    // This wakes the body when the switch is off.
    if (changes & kAutoIdle) dBodySetAutoDisableFlag(m_body, IsEnabled(kAutoIdle));
    if (changes & (kSettings | kAutoIdle | kRotations | kGravity)) SendSettings();
    if (changes & (kMass | kDynamics)) SendMass();
    if (changes & (kDynamics | kIdle)) {
        const bool isIdle = !IsEnabled(kDynamics) || (changes & kIdle && IsEnabled(kIdle));
        isIdle ? dBodyDisable(m_body) : dBodyEnable(m_body);
    }
    if (changes & kCollisions) {
        for (dGeomID geom = dBodyGetFirstGeom(m_body); geom; geom = dBodyGetNextGeom(geom))
            IsEnabled(kCollisions) ? dGeomEnable(geom) : dGeomDisable(geom);
    }
    // A body that has been stopped stands where the object was seen last.
    FollowObject(changes & kDynamics && !IsEnabled(kDynamics));

    const auto sendVelocity = [this](auto send, const Vector3& velocity) {
        if (velocity != Vector3()) dBodyEnable(m_body);
        send(m_body, velocity.x, velocity.y, velocity.z);
    };
    if (changes & kLinearVelocity) sendVelocity(dBodySetLinearVel, m_linearVelocity);
    if (changes & kAngularVelocity) sendVelocity(dBodySetAngularVel, m_angularVelocity);
}

Vector3 DYNController::GetGlobalOffset() const {
    Vector3 offset = m_offset + m_massCenter;
    if (offset != Vector3()) GetObject()->GetTransform().LocalToGlobal(offset, false, true, false, true);
    return offset;
}

void DYNController::FollowObject(bool force) {
    const Transform& transform = GetObject()->GetTransform();
    const Place place = {transform.GetTranslation(Space::kGlobal), transform.GetRotation(Space::kGlobal)};
    const Vector3 way = place.position - m_shown.position, lastWay = std::exchange(m_lastWay, way);
    const bool hasMoved = force || way != Vector3();
    const bool hasTurned = force || !(place.rotation == m_shown.rotation);
    if (!hasMoved && !hasTurned) return;
    const Vector3 offset = GetGlobalOffset();
    Vector3 center = place.position + offset;
    if (!ODE::IsFinite(center) || !ODE::IsRotation(place.rotation)) return;
    center = ODE::GetPlaceInWorld(center);

    // Those that move by themselves wake others when they touch them.
    if (!IsEnabled(kDynamics)) m_manager->WakeBodies(GetBounds());
    m_shown = place;
    if (hasTurned) {
        // Where the object moves as well, it turns around the object's origin.
        for (Place* end : {&m_previous, &m_next}) {
            const Vector3 inObject = place.rotation.TransformVector(offset);
            if (hasMoved) end->position += offset - end->rotation.GetConjugate().TransformVector(inObject);
            end->rotation = place.rotation;
        }
        dBodySetQuaternion(m_body, ODE::Rotation(place.rotation).values);
    }
    // While a body moves by itself, the object shows it a little late. The rest of its way counts while a
    // script moves it on from frame to frame: it falls as fast as others, and walls stop it. Who leaps is put
    // there.
    if (hasMoved || !IsAwake()) {
        for (Place* end : {&m_previous, &m_next}) {
            for (int axis = 0; axis < 3; ++axis) {
                // Up to twice as far as in the frame before, and not back.
                const bool goesOn =
                    !force && IsAwake() && std::abs(way[axis] - lastWay[axis]) <= std::abs(lastWay[axis]);
                end->position[axis] = goesOn ? end->position[axis] + way[axis] : center[axis];
            }
            end->position = ODE::GetPlaceInWorld(end->position);
        }
        dBodySetPosition(m_body, m_next.position.x, m_next.position.y, m_next.position.z);
    }
    if (!IsEnabled(kDynamics)) m_manager->WakeBodies(GetBounds());
}

bool DYNController::IsAwake() const {
    return m_body && IsEnabled(kDynamics) && dBodyIsEnabled(m_body);
}

bool DYNController::IsAtRest() const {
    const Transform& transform = GetObject()->GetTransform();
    return CanWakeUp() && m_linearVelocity.Length() <= m_autoIdle.linearThreshold &&
           m_angularVelocity.Length() <= m_autoIdle.angularThreshold &&
           transform.GetTranslation(Space::kGlobal) == m_shown.position &&
           transform.GetRotation(Space::kGlobal) == m_shown.rotation;
}

Box DYNController::GetBounds() const {
    Box bounds = {m_next.position, m_next.position};
    for (dGeomID geom = dBodyGetFirstGeom(m_body); geom; geom = dBodyGetNextGeom(geom))
        bounds.Extend(ODE::GetBounds(geom));
    return bounds;
}

void DYNController::StepBeforeODE(float step) {
    if (m_body && IsEnabled(kDynamics)) {
        const Vector3 force = m_force + m_linearImpulse / step, torque = m_torque + m_angularImpulse / step;
        if (force.Length() >= Math::kEpsilon || torque.Length() >= Math::kEpsilon) {
            if (!dBodyIsEnabled(m_body)) dBodyEnable(m_body);
            dBodySetForce(m_body, force.x, force.y, force.z);
            dBodySetTorque(m_body, torque.x, torque.y, torque.z);
        }
        UpdateWheels();
    } else if (m_body) {
        dBodySetLinearVel(m_body, 0, 0, 0);
        dBodySetAngularVel(m_body, 0, 0, 0);
    }
    m_linearImpulse = m_angularImpulse = {};
    m_timeSinceLastCollision += step;
    m_contacts.RemoveAll(false);
}

void DYNController::AddContact(const Contact& contact) {
    m_contacts.Add(contact);
    m_timeSinceLastCollision = 0;
}

void DYNController::StepAfterODE(float step) {
    const bool isAwake = IsAwake();
    if (isAwake || !IsEnabled(kIdle)) m_hasFallenAsleep = !isAwake;
    if (m_body) m_switches = isAwake ? m_switches & ~kIdle : m_switches | kIdle;
    m_isNew = false;
    m_previous = m_next;
    if (!isAwake) {
        m_linearVelocity = m_angularVelocity = {};
        return;
    }
    m_isMoving = true;
    LimitMotion(step);
    if (IsEnabled(kRotations)) m_next.rotation = ODE::ToQuaternion(dBodyGetQuaternion(m_body));
}

void DYNController::LimitMotion(float step) {
    const auto damp = [step](Vector3& velocity, const Vector3& damping) {
        const auto getRest = [step](float share) { return std::max(0.0f, 1 - step * share); };
        velocity *= Vector3(getRest(damping.x), getRest(damping.y), getRest(damping.z));
    };
    m_linearVelocity = ODE::ToVector3(dBodyGetLinearVel(m_body));
    damp(m_linearVelocity, m_linearDamping);
    if (m_linearSpeedLimit < kNoSpeedLimit && m_linearVelocity.Length() > m_linearSpeedLimit)
        m_linearVelocity.SetLength(m_linearSpeedLimit);

    Vector3 position = ODE::ToVector3(dBodyGetPosition(m_body));
    const Vector3 reached = position;
    for (int axis = 0; axis < 3 && IsEnabled(kGuardBox); ++axis) {
        const float inside = std::max(m_guardBox.min[axis], std::min(m_guardBox.max[axis], position[axis]));
        if (inside == position[axis]) continue;
        position[axis] = inside;
        m_linearVelocity[axis] = 0;
    }
    // What falls out of the world stays at its border.
    if (!ODE::IsInWorld(position)) {
        position = m_previous.position;
        m_linearVelocity = {};
        dBodyDisable(m_body);
    }
    if (position != reached) dBodySetPosition(m_body, position.x, position.y, position.z);
    m_next.position = position;
    dBodySetLinearVel(m_body, m_linearVelocity.x, m_linearVelocity.y, m_linearVelocity.z);

    if (!IsEnabled(kRotations)) return;
    m_angularVelocity = ODE::ToVector3(dBodyGetAngularVel(m_body));
    damp(m_angularVelocity, m_angularDamping);
    dBodySetAngularVel(m_body, m_angularVelocity.x, m_angularVelocity.y, m_angularVelocity.z);
}

void DYNController::UpdateAfterODE(float factor) {
    if (!m_isMoving || !m_body || !IsEnabled(kDynamics)) return;
    m_isMoving = IsAwake();
    Transform& transform = GetObject()->GetTransform();
    if (IsEnabled(kRotations))
        transform.SetRotation(Quaternion::Interpolate(m_previous.rotation, m_next.rotation, factor),
                              Space::kGlobal);
    const Vector3 center = Vector3::Interpolate(m_previous.position, m_next.position, factor);
    transform.SetTranslation(center - GetGlobalOffset(), Space::kGlobal);
    m_shown = {transform.GetTranslation(Space::kGlobal), transform.GetRotation(Space::kGlobal)};
}

void DYNController::Reinit() {
    m_linearImpulse = m_angularImpulse = m_linearVelocity = m_angularVelocity = {};
    m_frameForce = m_frameTorque = m_gatheredForce = m_gatheredTorque = {};
    m_changes = kEverything;
    DestroyODEBody();
}

bool DYNController::Copy(const ObjectController& source) {
    const auto& other = static_cast<const DYNController&>(source);
    if (&other == this) return true;
    DestroyODEBody();
    m_shape = other.m_shape;
    m_elements = other.m_elements;
    m_isFinal = true;
    m_switches = other.m_switches;
    m_autoIdle = other.m_autoIdle;
    m_mass = other.m_mass;
    m_surface = other.m_surface;
    m_linearDamping = other.m_linearDamping;
    m_angularDamping = other.m_angularDamping;
    m_linearSpeedLimit = other.m_linearSpeedLimit;
    m_angularSpeedLimit = other.m_angularSpeedLimit;
    m_guardBox = other.m_guardBox;
    m_offset = other.m_offset;
    m_changes = kEverything;
    return true;
}

bool DYNController::Load(File& file, uint8_t version) {
    DestroyBody();
    if (!file.BeginReadSection()) return false;
    // Nothing of the oldest records counts.
    if (version > 30) {
        file >> m_shape.kind >> m_shape.size;
        if (m_shape.kind == kComposite) LoadElements(file);
        Vector3 offset, reserved, linearDamping, angularDamping;
        Surface surface;
        float mass, linearSpeedLimit;
        file >> offset >> reserved >> m_switches >> mass >> surface.friction >> surface.softness >>
            surface.bounce >> surface.bounceThreshold >> linearDamping >> angularDamping >>
            linearSpeedLimit >> m_autoIdle.linearThreshold >> m_autoIdle.angularThreshold >>
            m_autoIdle.time >> m_guardBox.min >> m_guardBox.max;
        SetOffset(offset);
        SetMass(mass);
        SetFriction(surface.friction);
        SetSoftness(surface.softness);
        SetBounce(surface.bounce);
        SetBounceThreshold(surface.bounceThreshold);
        SetLinearDamping(linearDamping);
        SetAngularDamping(angularDamping);
        SetLinearSpeedLimit(linearSpeedLimit);
        m_isFinal = true;
        m_changes = kEverything;
    }
    file.EndReadSection();
    return true;
}

void DYNController::LoadElements(File& file) {
    uint16_t count;
    file >> count;
    for (uint16_t i = 0; i < count && file.GetBytesLeft() > 0; ++i) {
        if (!file.BeginReadSection()) continue;
        Geom element;
        file >> element.kind >> element.reserved >> element.size >> element.position;
        m_elements.Add(element);
        file.EndReadSection();
    }
}

bool DYNController::Save(File& file) const {
    if (!file.BeginWriteSection()) return false;
    file << m_shape.kind << m_shape.size;
    if (m_shape.kind == kComposite) {
        file << uint16_t(m_elements.GetCount());
        for (const Geom& element : m_elements) {
            file.BeginWriteSection();
            file << element.kind << element.reserved << element.size << element.position;
            file.EndWriteSection();
        }
    }
    constexpr Vector3 kReserved;
    file << m_offset << kReserved << m_switches << m_mass << m_surface.friction << m_surface.softness
         << m_surface.bounce << m_surface.bounceThreshold << m_linearDamping << m_angularDamping
         << m_linearSpeedLimit << m_autoIdle.linearThreshold << m_autoIdle.angularThreshold << m_autoIdle.time
         << m_guardBox.min << m_guardBox.max;
    file.EndWriteSection();
    return true;
}

}  // namespace Corvane::EngineCore
