#include "EngineCore/HighLevel/Rendering/RendererReflectionManager.h"

#include "EngineCore/HighLevel/Object/ObjectFactory.h"
#include "EngineCore/HighLevel/Rendering/RenderMapTarget.h"
#include "EngineCore/HighLevel/Rendering/Renderer.h"

namespace Corvane::EngineCore {

namespace {

Vector3 Mirror(const Vector3& direction, const Plane& plane) {
    return direction - plane.normal * (2 * plane.normal.Dot(direction));
}

Plane Reverse(const Plane& plane) {
    return {-plane.normal, -plane.distance};
}

SceneSettings::Fog GetFog(const ObjectReflectorAttributes::Pass& pass,
                          const ObjectReflectorAttributes::HeightFog& heightFog) {
    SceneSettings::Fog fog = {.density = pass.fogDensity, .color = pass.fogColor, .height = heightFog.value};
    if (heightFog.isOn) fog.flags |= SceneSettings::Fog::kByHeight;
    return fog;
}

}  // namespace

bool RendererReflectionManager::IsNeeded(const Scene& scene) {
    const SceneOcean* ocean = scene.GetOcean();
    return (ocean && ocean->HasOcean()) || !scene.GetObjectList(Object::kTypeReflector).IsEmpty();
}

void RendererReflectionManager::Update(const RendererView& view, bool isCovered, RendererOcean& ocean,
                                       RendererOcclusionManager& occlusion) {
    if (!isCovered) DrawOceanPictures(view, ocean);
    for (const Object* object : view.GetScene().GetObjectList(Object::kTypeReflector)) {
        if (view.GetVisibility(*object) > 0 && view.IsInFrustum(*object) &&
            !occlusion.IsHidden(view, *object))
            DrawReflectorPictures(view, *object->GetReflectorAttributes());
    }
}

void RendererReflectionManager::DrawOceanPictures(const RendererView& view, RendererOcean& maps) {
    if (!view.IsOceanInSight()) return;
    const SceneOcean::Settings& settings = view.GetScene().GetOcean()->settings;
    const float level = settings.wavesMeanHeight + settings.reflectorOffset;
    const bool isAbove = view.GetPosition().y >= settings.wavesMeanHeight;
    const Plane surface = {Vector3(0, isAbove ? 1 : -1, 0), Vector3(0, level, 0)};
    const float depth = surface.GetDistanceTo(view.GetPosition());
    const float waves = std::abs(settings.surface.wavesAmplitude) / 2;

    // Waves and ripples show a little of what is behind the surface, ripples the more the further away they
    // are. Without it, there would be gaps along the shores.
    const Vector3 below = view.GetPosition() - surface.normal * depth;
    const Vector3 direction = -view.GetCamera().GetTransform().GetZAxis(Space::kGlobal);
    const Vector3 ahead = direction - surface.normal * surface.normal.Dot(direction);
    const auto moveBack = [&](const Plane& plane, float noiseScale) {
        constexpr float kSteepness = 0.1f;
        const float rise = kSteepness * std::abs(noiseScale) * view.GetLens().GetViewExtent();
        const Vector3 normal = plane.normal + ahead * rise;
        return Plane(normal, rise * depth + waves - normal.Dot(below));
    };
    RendererView::Surroundings air = {.fog = view.GetSettings().fog,
                                      .background = settings.surface.surfaceColor};
    RendererView::Surroundings water = {.fog = {.density = settings.underwaterFogDensity,
                                                .color = settings.underwaterFogColor,
                                                .flags = SceneSettings::Fog::kByHeight,
                                                .height = level},
                                        .background = settings.underwaterFogColor,
                                        .hasSky = false,
                                        .isWater = true};
    RendererView::Surroundings &near = isAbove ? air : water, &far = isAbove ? water : air;
    near.clipPlane = moveBack(surface, settings.surface.reflectionNoiseScale);
    far.clipPlane = moveBack(Reverse(surface), settings.surface.refractionNoiseScale);
    far.hasBackFaces = true;
    const float viewDistance = view.GetLens().maxViewDistance;
    DrawPicture(view, maps.GetReflectionMap(), &surface, viewDistance, near);
    DrawPicture(view, maps.GetRefractionMap(), nullptr, viewDistance, far);
}

void RendererReflectionManager::DrawReflectorPictures(const RendererView& view,
                                                      const ObjectReflectorAttributes& reflector) {
    const Plane plane = reflector.GetPlane();
    if (plane.GetDistanceTo(view.GetPosition()) <= Math::kEpsilon) return;
    const auto draw = [&](const ObjectReflectorAttributes::Pass& pass,
                          const ObjectReflectorAttributes::HeightFog& heightFog, const Plane* mirror) {
        DrawPicture(view, pass.renderMap, mirror, pass.viewDistance,
                    {.fog = GetFog(pass, heightFog),
                     .background = pass.clearColor,
                     .clipPlane = mirror ? plane : Reverse(plane)});
    };
    draw(reflector.reflection, reflector.reflectionHeightFog, &plane);
    draw(reflector.refraction, reflector.refractionHeightFog, nullptr);
}

void RendererReflectionManager::DrawPicture(const RendererView& view, Resource* map, const Plane* mirror,
                                            float viewDistance, RendererView::Surroundings surroundings) {
    if (mirror) surroundings.viewer = &view.GetCamera();
    if (!map || map->GetType() != Resource::kRenderMap || !PlaceCamera(view, mirror, viewDistance)) return;
    const RenderMapTarget target(m_device, static_cast<GFXRenderMap&>(*map), RenderMapTarget::kDesiredSize);
    const GFXColor hostColor = m_device.GetClearColor();
    m_device.SetClearColor(surroundings.background);
    const bool isBegun = target.IsReady() && m_device.BeginScene(true);
    m_device.SetClearColor(hostColor);
    if (!isBegun) return;
    const RendererView::Kind kind = mirror ? RendererView::kReflection : RendererView::kRefraction;
    m_renderer.DrawView(view.GetScene(), *m_camera, kind, &surroundings);
    m_device.EndScene();
}

bool RendererReflectionManager::PlaceCamera(const RendererView& view, const Plane* mirror,
                                            float viewDistance) {
    if (!m_camera) m_camera = Ref<Object>::Adopt(Object::GetFactory()->CreateObject(Object::kTypeCamera, 0));
    if (!m_camera) return false;
    const Transform& viewer = view.GetCamera().GetTransform();
    Vector3 position = view.GetPosition();
    Quaternion rotation = viewer.ComputeGlobalRotation();
    if (mirror) {
        // The picture is upside down, so that left and right are where they belong.
        position -= mirror->normal * (2 * mirror->GetDistanceTo(position));
        rotation.SetAxis(Mirror(viewer.GetXAxis(Space::kGlobal), *mirror).Normalize(),
                         -Mirror(viewer.GetYAxis(Space::kGlobal), *mirror).Normalize(),
                         Mirror(viewer.GetZAxis(Space::kGlobal), *mirror).Normalize());
    }
    m_camera->GetTransform().SetTranslation(position, Space::kGlobal);
    m_camera->GetTransform().SetRotation(rotation, Space::kGlobal);
    m_camera->Update(true);

    const ObjectCameraAttributes& lens = view.GetLens();
    ObjectCameraAttributes& ownLens = *m_camera->GetCameraAttributes();
    ownLens.fieldOfView = lens.fieldOfView;
    ownLens.aspectRatioScale = lens.aspectRatioScale;
    ownLens.minViewDistance = lens.minViewDistance;
    ownLens.maxViewDistance = viewDistance;
    ownLens.stereoEyeOffset = lens.stereoEyeOffset;
    ownLens.stereoFocalDistance = lens.stereoFocalDistance;
    return true;
}

}  // namespace Corvane::EngineCore
