#include "Sculpture.h"

#include <cstdio>

#include "EngineCore/HighLevel/AI/AIController.h"
#include "EngineCore/HighLevel/Animation/AnimController.h"
#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Graphics/GFXSkeleton.h"

namespace GameTools {

namespace {

using VB = GFXVertexBuffer;

/// The materials double their colours.
GFXColor GetColor(uint32_t color, float share) {
    return GFXColor(color << 8 | 0xFF) * (share / 2);
}

Ref<GFXMaterial> GetMaterial(const Paint& paint) {
    ResourceFactory* factory = Resource::GetFactory();
    if (Resource* known = factory->SearchResource(Resource::kMaterial, paint.name))
        return static_cast<GFXMaterial*>(known);

    Ref<GFXMaterial> material = MakeResource<GFXMaterial>(Resource::kMaterial, paint.name);
    material->emissive = GetColor(paint.color, paint.glow);
    material->ambient = material->diffuse = GetColor(paint.color, 1 - paint.glow);
    const bool isSolid = paint.opacity == 1;
    for (GFXMaterial::Option option :
         {GFXMaterial::kDynLightingReceiver, GFXMaterial::kDynLightingShadowReceiver,
          GFXMaterial::kDynLightingShadowCaster, GFXMaterial::kUseFog})
        material->SetOption(option, isSolid && paint.glow < 1);
    material->SetOption(GFXMaterial::kUseDepthWrite, isSolid);
    // The sky hides no part of itself.
    material->SetOption(GFXMaterial::kUseZShellForTransparency, !paint.texture);
    material->SetOption(GFXMaterial::kUseAdditiveBlending, paint.opacity == 0);
    if (!isSolid && paint.opacity > 0) material->opacity = uint8_t(paint.opacity * 255);
    material->SetOption(GFXMaterial::kUseFresnelOpacity, paint.isHazy);
    material->SetOption(GFXMaterial::kUseFresnelInvOpacity, paint.isHazy);
    material->SetOption(GFXMaterial::kUsePerPixelDynLighting, paint.isLitPerPixel);
    if (paint.texture) {
        material->maps[GFXMaterial::kBaseMap] =
            MakeResource<GFXTexture>(Resource::kTexture, paint.texture).Get();
        material->textureAddressingMode = GFXMaterial::kClampToEdge;
    }
    material->Save();
    return material;
}

/// From -1 to 1, and always the same for the same corner.
float GetNoise(int a, int b, int c) {
    uint32_t hash = uint32_t(a) * 73856093u ^ uint32_t(b) * 19349663u ^ uint32_t(c) * 83492791u;
    hash = (hash ^ hash >> 13) * 1274126177u;
    return float(hash >> 8 & 0xFFFF) / 32767.5f - 1;
}

Matrix44 GetPlacement(const Vector3& position, const Vector3& angles, const Vector3& scale) {
    Matrix44 placement;
    placement.CreateTransfo(position, GetRotation(angles), scale);
    return placement;
}

/// Tells when there is none of that name.
uint8_t GetJoint(const GFXSkeleton& skeleton, const char* name) {
    const uint8_t joint = skeleton.GetJointIndex(name);
    if (joint == GFXSkeleton::kNoJoint)
        std::fprintf(stderr, "The skeleton has no joint '%s'\n", name ? name : "");
    return joint;
}

}  // namespace

void AddLogic(Object& object, const char* aiModel) {
    object.CreateAIController();
    object.GetAIController()->AddAIInstance(
        Resource::GetFactory()->Get<AIModel>(Resource::kAIModel, aiModel));
}

Object& Place(Scene& scene, Object* object, const char* tag, const Vector3& place, float angle) {
    object->SetStatus(Object::kStatusVisible, true);
    object->GetTransform().SetTranslation(place, Space::kGlobal);
    object->GetTransform().SetRotation(GetRotation({0, angle, 0}), Space::kGlobal);
    object->Update(true);
    if (tag) scene.AddObjectTag(tag, object->GetID());
    return *object;
}

Object& Place(Scene& scene, const char* model, const char* tag, const Vector3& place, float angle) {
    const auto source = Ref<ObjectModel>::Adopt(ObjectModel::GetFactory()->GetObjectModel(model));
    return Place(scene, scene.CreateObject(source), tag, place, angle);
}

Object& AddCamera(Scene& scene, const Vector3& place, const Vector3& target) {
    Object& camera = Place(scene, scene.CreateObject(Object::kTypeCamera), "Camera", place);
    camera.GetTransform().Target(target, {0, 1, 0}, 1, Space::kGlobal);
    scene.SetActiveCamera(&camera);
    return camera;
}

void AddDaylight(Scene& scene, const char* tag, const Vector3& direction, uint32_t color, bool castsShadows) {
    Object& light = Place(scene, scene.CreateObject(Object::kTypeLight), tag, {});
    light.GetTransform().Target(direction, {0, 1, 0}, 1, Space::kGlobal);
    light.GetLightAttributes()->type = ObjectLightAttributes::kDirectional;
    light.GetLightAttributes()->color = GFXColor(color << 8 | 0xFF);
    light.GetLightAttributes()->flags = ObjectLightAttributes::kDynamic | ObjectLightAttributes::kActive |
                                        (castsShadows * ObjectLightAttributes::kCastsShadows);
}

Quaternion GetRotation(const Vector3& angles) {
    Quaternion rotation;
    rotation.SetYawPitchRoll(angles.y * Math::kDegreesToRadians, angles.x * Math::kDegreesToRadians,
                             angles.z * Math::kDegreesToRadians);
    return rotation;
}

float GetStep(float value, float from, float to) {
    const float share = Math::Saturate((value - from) / (to - from));
    return share * share * (3 - 2 * share);
}

void Sculpture::SetOrigin(const Vector3& position, float angle) {
    m_origin = GetPlacement(position, {0, angle, 0}, {1, 1, 1});
    m_placement = m_origin;
}

void Sculpture::Place(const Vector3& position, const Vector3& angles, const Vector3& scale) {
    m_placement = m_origin * GetPlacement(position, angles, scale);
}

void Sculpture::Turn(const Paint& paint, const std::vector<Vector2>& outline, const Finish& finish) {
    std::vector<Row> rows;
    for (const Vector2& point : outline) {
        const int ring = int(rows.size());
        Row& row = rows.emplace_back();
        for (int side = 0; side <= finish.sides; ++side) {
            const int step = side % finish.sides;
            const float angle = 2 * Math::kPi * float(side) / float(finish.sides);
            const float radius = point.x * (1 + finish.roughness * GetNoise(step, ring, 1));
            const float height = point.y + point.x * finish.roughness * GetNoise(step, ring, 2) / 2;
            row.push_back({radius * std::cos(angle), height, radius * std::sin(angle)});
        }
    }
    Skin(paint, rows, finish);
}

void Sculpture::Ball(const Paint& paint, float radius, const Finish& finish) {
    std::vector<Vector2> outline;
    const int ringCount = finish.sides / 2;
    for (int ring = 0; ring <= ringCount; ++ring) {
        const float angle = Math::kPi * float(ring) / float(ringCount);
        outline.push_back({radius * std::sin(angle), -radius * std::cos(angle)});
    }
    Turn(paint, outline, finish);
}

void Sculpture::Skin(const Paint& paint, const std::vector<Row>& rows, const Finish& finish) {
    Part& part = GetPart(paint, finish);
    const size_t columnCount = rows.front().size() - 1, rowCount = rows.size() - 1;
    const auto getCorner = [&](size_t column, size_t row) -> Corner {
        return {
            rows[row][column], {float(column) / float(columnCount), float(row) / float(rowCount)}, finish};
    };
    for (size_t row = 0; row < rowCount; ++row)
        for (size_t column = 0; column < columnCount; ++column)
            AddPolygon(part, {getCorner(column + 1, row), getCorner(column, row), getCorner(column, row + 1),
                              getCorner(column + 1, row + 1)});
}

void Sculpture::Box(const Paint& paint, const Vector3& size, const Finish& finish) {
    Part& part = GetPart(paint, finish);
    for (int axis = 0; axis < 3; ++axis) {
        // Pictures stand upright on all four sides.
        const int up = axis == 1 ? 2 : 1, right = 3 - axis - up;
        for (const float sign : {-0.5f, 0.5f}) {
            std::vector<Corner> corners;
            for (const Vector2 point : {Vector2(-1, -1), Vector2(1, -1), Vector2(1, 1), Vector2(-1, 1)}) {
                Vector3 corner;
                corner[axis] = sign * size[axis];
                corner[right] = (axis == 2 ? sign : -sign) * point.x * size[right];
                corner[up] = point.y / 2 * size[up];
                corners.push_back({corner, point * 0.5f + Vector2(0.5f, 0.5f), finish});
            }
            AddPolygon(part, corners);
        }
    }
}

void Sculpture::Sheet(const Paint& paint, const Row& corners, const Finish& finish) {
    Part& part = GetPart(paint, finish);
    std::vector<Corner> front;
    for (const Vector3& corner : corners)
        front.push_back({corner, {corner.x + 0.5f, corner.y + 0.5f}, finish});
    AddPolygon(part, front);
    AddPolygon(part, {front.rbegin(), front.rend()});
}

Sculpture::Part& Sculpture::GetPart(const Paint& paint, const Finish& finish) {
    const Ref<GFXMaterial> material = GetMaterial(paint);
    for (Part& part : m_parts) {
        if (part.material == material && part.smoothAngle == finish.smoothAngle) return part;
    }
    return m_parts.emplace_back(material, finish.smoothAngle);
}

void Sculpture::AddPolygon(Part& part, const std::vector<Corner>& corners) const {
    for (size_t i = 1; i + 1 < corners.size(); ++i) {
        const Corner* const triangle[] = {&corners[0], &corners[i], &corners[i + 1]};
        const Vector3 area = (triangle[1]->position - triangle[0]->position)
                                 .Cross(triangle[2]->position - triangle[0]->position);
        // At the poles of turned bodies.
        if (area.SquaredLength() < 1e-12f) continue;
        for (const Corner* corner : triangle)
            part.corners.push_back(
                {m_placement.TransformVector34(corner->position), corner->texCoord, corner->finish});
    }
}

bool Sculpture::Bind(const VB& vertices, uint32_t vertex, const Corner& corner, const GFXSkeleton& skeleton) {
    const Finish& finish = corner.finish;
    uint8_t* weights = &vertices.GetLocked<uint8_t>(VB::kWeights, vertex);
    uint8_t* joints = &vertices.GetLocked<uint8_t>(VB::kJoints, vertex);
    joints[0] = GetJoint(skeleton, finish.joint);
    weights[0] = 255;
    if (joints[0] == GFXSkeleton::kNoJoint) return false;
    if (!finish.nextJoint) return true;
    joints[1] = GetJoint(skeleton, finish.nextJoint);
    if (joints[1] == GFXSkeleton::kNoJoint) return false;
    const Vector3& next = skeleton.GetJoint(joints[1]).absoluteTranslation;
    const Vector3 way = Vector3(next - skeleton.GetJoint(joints[0]).absoluteTranslation).Normalize();
    const float half = finish.bend / 2;
    weights[1] = uint8_t(255 * GetStep(way.Dot(corner.position - next), -half, half) + 0.5f);
    weights[0] -= weights[1];
    return true;
}

bool Sculpture::Save(const char* name, const Life& life) const {
    const Ref<GFXMesh> mesh = MakeResource<GFXMesh>(Resource::kMesh, name);
    auto instance = std::make_unique<GFXMeshInstance>();
    for (const Part& part : m_parts) {
        const Ref<VB> vertices =
            VB::Create(life.skeleton ? VB::kPNTW : VB::kPNT, VB::kStatic, uint32_t(part.corners.size()));
        vertices->Lock(VB::kWrite);
        bool isBound = true;
        for (uint32_t i = 0; i < part.corners.size() && isBound; ++i) {
            vertices->GetLocked<Vector3>(VB::kPosition, i) = part.corners[i].position;
            vertices->GetLocked<Vector2>(VB::kTexCoord0, i) = part.corners[i].texCoord;
            if (life.skeleton) isBound = Bind(*vertices, i, part.corners[i], *life.skeleton);
        }
        vertices->Unlock();
        if (!isBound) return false;
        GFXMeshSubset* subset = mesh->CreateSubset();
        subset->SetVB(vertices);
        for (uint8_t i = 0; life.skeleton && i < life.skeleton->GetJointCount(); ++i)
            subset->AddInfluencingJoint(life.skeleton->GetJoints().GetKeyAt(i));
        subset->ComputeNormals();
        subset->SmoothNormals(part.smoothAngle * Math::kDegreesToRadians);
        instance->SetMaterial(mesh->GetSubsetCount() - 1, part.material);
    }
    mesh->Optimize();
    mesh->SetSkeleton(life.skeleton);
    mesh->ComputeBoundingVolumes();
    instance->SetMesh(mesh);
    instance->SetOption(GFXMeshInstance::kPointBillboard, life.isBillboard);

    ObjectModelFactory* factory = ObjectModel::GetFactory();
    const uint32_t types = Object::kTypeShape | life.isCollider * Object::kTypeCollider;
    const auto model = Ref<ObjectModel>::Adopt(factory->CreateObjectModel(types));
    model->SetName(name);
    Object& object = *model->GetDefaultObject();
    object.SetStatus(Object::kStatusVisible, true);
    object.GetShapeAttributes()->SetMeshInstance(std::move(instance));
    if (life.clips && object.CreateAnimController()) object.GetAnimController()->SetAnimBank(life.clips);
    if (life.aiModel) AddLogic(object, life.aiModel);
    return mesh->Save() && model->SaveToDisk();
}

}  // namespace GameTools
