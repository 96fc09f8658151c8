#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI_Shape.h"

#include "EngineCore/HighLevel/ScriptAPI/AIScriptAPI.h"
#include "EngineCore/LowLevel/Graphics/GFXSkinningData.h"

namespace Corvane::EngineCore {

// Functions may also ask for the mesh and the pose of an object. In other packages, meshes have handles.

static GFXMesh* ReadArgument(ArgumentType<GFXMesh&>, const ScriptCall& call, uint32_t& position) {
    return ReadPart(&GFXMeshInstance::GetMesh, call, position);
}
static GFXSkinningData* ReadArgument(ArgumentType<GFXSkinningData&>, const ScriptCall& call,
                                     uint32_t& position) {
    return ReadPart(&GFXMeshInstance::GetSkinningData, call, position);
}

namespace {

// The mesh.

uint32_t CountVertices(const GFXMesh& mesh) {
    uint32_t count = 0;
    for (const auto& subset : mesh.GetSubsets()) count += subset->GetVB() ? subset->GetVB()->GetCount() : 0;
    return count;
}

uint32_t CountTriangles(const GFXMesh& mesh) {
    uint32_t count = 0;
    for (const auto& subset : mesh.GetSubsets()) {
        const GFXBuffer* buffer = subset->GetIB();
        if (!buffer) buffer = subset->GetVB();
        count += buffer ? buffer->GetCount() / 3 : 0;
    }
    return count;
}

ObjectShapeAttributes* MakeShape(Object& object) {
    object.CreateAttributes(Object::kTypeShape);
    return object.GetShapeAttributes();
}

bool CreateRuntimeMesh(Object& object) {
    ObjectShapeAttributes* shape = MakeShape(object);
    const auto mesh = Ref<GFXMesh>::Adopt(
        static_cast<GFXMesh*>(ResourceFactory::GetInstance()->CreateTemporaryResource(Resource::kMesh)));
    if (!shape || !mesh) return false;
    if (!shape->GetMeshInstance())
        shape->SetMeshInstance(std::unique_ptr<GFXMeshInstance>(new GFXMeshInstance));
    if (!shape->GetMeshInstance()) return false;
    shape->GetMeshInstance()->SetMesh(mesh);
    object.SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
    return true;
}

// Joints.

/// A joint of an object's pose, which scripts know by its name.
struct Joint {
    static constexpr const char* kLetters = "hs";
    Object* object;
    GFXSkinningData* pose;
    uint8_t index;

    GFXSkinningData::Joint* operator->() const { return &pose->GetJoints()[index]; }
};
std::optional<Joint> ReadArgument(ArgumentType<Joint>, const ScriptCall& call, uint32_t& position) {
    const auto* shape = ReadArgument(ArgumentType<ObjectShapeAttributes&>(), call, position);
    const ConstString name(call.GetText(position++));
    const GFXMeshInstance* instance = shape ? shape->GetMeshInstance() : nullptr;
    GFXSkinningData* pose = instance ? instance->GetSkinningData() : nullptr;
    const uint8_t index = pose ? pose->GetSkeleton()->GetJointIndex(name) : GFXSkeleton::kNoJoint;
    if (!pose || index >= pose->GetJointCount()) return {};
    return Joint{shape->GetObject(), pose, index};
}

template <typename Change>
void Edit(const Joint& joint, Change change) {
    if (!joint.pose->Lock(GFXSkinningData::kWrite)) return;
    change(*joint.operator->());
    joint.pose->Unlock();
    joint.object->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
}

// Poses are in the object's space. `parts` are those that conversions of vectors ask for.

template <typename T, typename... Parts>
T ToSpace(const Joint& joint, T value, Space space, Parts... parts) {
    const Transform& transform = joint.object->GetTransform();
    if (space == Space::kGlobal) transform.LocalToGlobal(value, parts...);
    if (space == Space::kParent) transform.LocalToParent(value, parts...);
    return value;
}
template <typename T, typename... Parts>
T FromSpace(const Joint& joint, T value, Space space, Parts... parts) {
    const Transform& transform = joint.object->GetTransform();
    if (space == Space::kGlobal) transform.GlobalToLocal(value, parts...);
    if (space == Space::kParent) transform.ParentToLocal(value, parts...);
    return value;
}

Vector3 GetTranslation(const Joint& joint, Space space) {
    return ToSpace(joint, joint->translation, space, true, true, true, true);
}
EulerAngles GetRotation(const Joint& joint, Space space) {
    return ToSpace(joint, joint->rotation, space);
}
template <int kX, int kY, int kZ>
Vector3 GetAxis(const Joint& joint, Space space) {
    return ToSpace(joint, joint->rotation, space).GetConjugate().TransformVector({kX, kY, kZ});
}

void OverrideTranslation(const Joint& joint, const Vector3& point, Space space, float factor) {
    Edit(joint, [&](GFXSkinningData::Joint& edited) {
        edited.translationOverride = FromSpace(joint, point, space, true, true, true, true);
        edited.translationOverrideFactor = Math::Saturate(factor);
    });
}
void OverrideRotation(const Joint& joint, const EulerAngles& angles, Space space, float factor) {
    Edit(joint, [&](GFXSkinningData::Joint& edited) {
        edited.rotationOverride = FromSpace(joint, angles.value, space);
        edited.rotationOverrideFactor = Math::Saturate(factor);
    });
}
void SetScale(const Joint& joint, const Vector3& scale) {
    Edit(joint, [&](GFXSkinningData::Joint& edited) { edited.customScale = scale; });
}

const char* GetJointName(const GFXSkinningData& pose, uint8_t joint) {
    return joint < pose.GetSkeleton()->GetJointCount() ? pose.GetSkeleton()->GetJoint(joint).name.GetText()
                                                       : "";
}

// Curves.

GFXCurve* FindCurve(ObjectShapeAttributes& shape, uint32_t index) {
    return index < shape.GetCurves().GetCount() ? &shape.GetCurves()[index] : nullptr;
}
using Curve = Found<FindCurve>;

bool AddCurve(Object& object, uint32_t type) {
    ObjectShapeAttributes* shape = MakeShape(object);
    GFXCurve* curve = shape ? shape->AddCurve() : nullptr;
    if (curve) curve->curve.SetType(type);
    return curve;
}

void AddPoint(ObjectShapeAttributes& shape, uint32_t index, const Vector3& point) {
    GFXCurve* curve = FindCurve(shape, index);
    if (!curve) return;
    curve->curve.AddPoint(point);
    shape.GetObject()->SetRuntime(Object::kRuntimeBoundsOutOfDate, true);
}
void SetPoint(const Curve& curve, uint32_t index, const Vector3& point) {
    Array<Vector3>& points = curve->curve.GetPoints();
    if (index < points.GetCount()) points[index] = point;
}
Vector3 GetPoint(const Curve& curve, uint32_t index) {
    const Array<Vector3>& points = curve->curve.GetPoints();
    return index < points.GetCount() ? points[index] : Vector3();
}

template <auto kColor>
constexpr auto SetColor = [](const Curve& curve, GFXColor color) { SetRGB((*curve).*kColor, color); };
template <auto kColor>
constexpr auto SetOpacity = [](const Curve& curve, float opacity) { SetAlpha((*curve).*kColor, opacity); };
template <auto kColor>
constexpr auto GetColor = [](const Curve& curve) { return (*curve).*kColor; };

/// A point, and the four channels of its colour.
std::tuple<Vector3, Vector3, float> Evaluate(const Curve& curve, float factor) {
    const float t = Math::Saturate(factor);
    const auto mix = [&](uint8_t start, uint8_t end) { return (start + t * (end - start)) * (1 / 255.0f); };
    const GFXColor start = curve->startColor, end = curve->endColor;
    return {curve->curve.Evaluate(t),
            {mix(start.GetRed(), end.GetRed()), mix(start.GetGreen(), end.GetGreen()),
             mix(start.GetBlue(), end.GetBlue())},
            mix(start.GetAlpha(), end.GetAlpha())};
}

constexpr ScriptFunction kFunctions[] = {
    {"getMeshName", "sName", "hObject", [](const GFXMesh& mesh) -> const String& { return mesh.GetName(); }},
    {"getMeshTriangleCount", "nCount", "hObject", Call<CountTriangles>},
    {"getMeshVertexCount", "nCount", "hObject", Call<CountVertices>},
    {"getSkeletonName", "sName", "hObject",
     [](const GFXMesh& mesh) { return GetResourceName(mesh.GetSkeleton()); }},
    {"getSkeletonJointCount", "nCount", "hObject", Call<&GFXSkinningData::GetJointCount>},
    {"getSkeletonJointNameAt", "sName", "hObject, iJointIndex", Call<GetJointName>},
    {"createRuntimeMesh", "bOK", "hObject", Call<CreateRuntimeMesh>},
    {"getMesh", "hMesh", "hObject", [](GFXMesh& mesh) { return &mesh; }},
    {"overrideSkeletonJointTranslation", "", "hObject, sJointName, tx, ty, tz, kSpace, nFactor",
     Call<OverrideTranslation>},
    {"overrideSkeletonJointRotation", "", "hObject, sJointName, rx, ry, rz, kSpace, nFactor",
     Call<OverrideRotation>},
    {"setSkeletonJointCustomScale", "", "hObject, sJointName, sx, sy, sz", Call<SetScale>},
    {"getSkeletonJointTranslation", "x, y, z", "hObject, sJointName, kSpace", Call<GetTranslation>,
     Else<nullptr, nullptr, nullptr>},
    {"getSkeletonJointRotation", "x, y, z", "hObject, sJointName, kSpace", Call<GetRotation>,
     Else<nullptr, nullptr, nullptr>},
    {"getSkeletonJointXAxis", "x, y, z", "hObject, sJointName, kSpace", Call<GetAxis<1, 0, 0>>,
     Else<nullptr, nullptr, nullptr>},
    {"getSkeletonJointYAxis", "x, y, z", "hObject, sJointName, kSpace", Call<GetAxis<0, 1, 0>>,
     Else<nullptr, nullptr, nullptr>},
    {"getSkeletonJointZAxis", "x, y, z", "hObject, sJointName, kSpace", Call<GetAxis<0, 0, 1>>,
     Else<nullptr, nullptr, nullptr>},
    {"getSkeletonJointParentJointName", "sParent", "hObject, sJointName",
     [](const Joint& joint) {
         return GetJointName(*joint.pose, joint.pose->GetSkeleton()->GetJoint(joint.index).parent);
     }},
    {"addSkeletonCloneModifier", "", "hObject, hMasterObject",
     [](GFXSkinningData& pose, GFXSkinningData& master) { master.AddControlledInstance(&pose); }},

    {"addCurve", "bOK", "hObject, kCurveType", Call<AddCurve>},
    {"removeCurve", "", "hObject, nCurveIndex", Call<&ObjectShapeAttributes::RemoveCurveAt>},
    {"getCurveCount", "nCount", "hObject",
     [](const ObjectShapeAttributes& shape) { return shape.GetCurves().GetCount(); }},
    {"addCurvePoint", "", "hObject, nCurveIndex, x, y, z", Call<AddPoint>},
    {"removeCurvePoint", "", "hObject, nCurveIndex, nPointIndex",
     [](const Curve& curve, uint32_t point) { curve->curve.RemovePointAt(point); }},
    {"getCurvePointCount", "nCount", "hObject, nCurveIndex",
     [](const Curve& curve) { return curve->curve.GetPointCount(); }},
    {"getCurvePoint", "x, y, z", "hObject, nCurveIndex, nPointIndex", Call<GetPoint>},
    {"setCurvePoint", "", "hObject, nCurveIndex, nPointIndex, x, y, z", Call<SetPoint>},
    {"setCurveStartColor", "", "hObject, nCurveIndex, nRed, nGreen, nBlue", SetColor<&GFXCurve::startColor>},
    {"setCurveEndColor", "", "hObject, nCurveIndex, nRed, nGreen, nBlue", SetColor<&GFXCurve::endColor>},
    {"setCurveStartOpacity", "", "hObject, nCurveIndex, nOpacity", SetOpacity<&GFXCurve::startColor>},
    {"setCurveEndOpacity", "", "hObject, nCurveIndex, nOpacity", SetOpacity<&GFXCurve::endColor>},
    {"getCurveStartColor", "r, g, b", "hObject, nCurveIndex", GetColor<&GFXCurve::startColor>},
    {"getCurveEndColor", "r, g, b", "hObject, nCurveIndex", GetColor<&GFXCurve::endColor>},
    {"evaluateCurve", "x, y, z, r, g, b, a", "hObject, nCurveIndex, nFactor", Call<Evaluate>},

    {"setSkeletonJointTranslation", "", "hObject, sJointName, tx, ty, tz",
     [](const Joint& joint, const Vector3& translation) {
         Edit(joint, [&](GFXSkinningData::Joint& edited) { edited.runtimeTranslation = translation; });
     },
     kInternal},
    // It has never turned a joint.
    {"setSkeletonJointRotation", "", "hObject, sJointName, rx, ry, rz", [] {}, kInternal},
    {"setSkeletonJointUniformScale", "", "hObject, sJointName, nScale",
     [](const Joint& joint, float scale) {
         SetScale(joint, {scale, scale, scale});
     },
     kInternal},
    {"setSkeletonJointScale", "", "hObject, sJointName, sx, sy, sz", Call<SetScale>, kInternal},
};

constexpr ScriptPackage::Functions kTables[] = {kShapeMaterialFunctions, kFunctions,
                                                kShapeOldMaterialFunctions};

constexpr ScriptConstant kConstants[] = {
    {"kMapTypeUnknown", GFXTextureMap::kNone},
    {"kMapTypeTexture", GFXTextureMap::kTexture},
    {"kMapTypeTextureClip", GFXTextureMap::kTextureClip},
    {"kMapTypeRenderMap", GFXTextureMap::kRenderMap},
    {"kMapTypePixelMap", GFXTextureMap::kPixelMap},
    {"kMapTypeMovie", GFXTextureMap::kMovie},
    {"kCurveTypePolyLine", Curve3::kPolyLine},
    {"kCurveTypeBSpline", Curve3::kBSpline},
    {"kCurveTypeBezier", Curve3::kBezier},
    {"kCurveTypeCatmullRom", Curve3::kCatmullRom},
};
constexpr PublicConstants kPublicConstants(kConstants);

}  // namespace

constinit ScriptPackage AIScriptAPI_Shape("shape", kTables, kConstants);

}  // namespace Corvane::EngineCore

constinit const VRNX::AIConstants VRNX::shape = Corvane::EngineCore::kPublicConstants;
