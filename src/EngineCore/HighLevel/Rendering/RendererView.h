#pragma once

#include "EngineCore/HighLevel/Object/ObjectCameraAttributes.h"
#include "EngineCore/HighLevel/Scene/Scene.h"
#include "EngineCore/LowLevel/Core/Plane.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDrawingState.h"

namespace Corvane::EngineCore {

struct TerrainVegetationLayer;

/// One picture of a scene: what it is seen through, and what of the scene it shows.
class RendererView {
public:
    enum Kind : uint8_t {
        kScreen,
        kRenderMap,
        kReflection,
        kRefraction,
    };

    /// What a reflection or a refraction has in place of the scene's own.
    struct Surroundings {
        SceneSettings::Fog fog;
        GFXColor background;
        /// Only what is before it is in the picture.
        Plane clipPlane = {};
        bool hasSky = true;
        /// It dims everything, also what isn't in any fog.
        bool isWater = false;
        /// Shows what the clip plane cuts open from inside.
        bool hasBackFaces = false;
        /// Who looks into the mirror; null when there is none.
        const Object* viewer = nullptr;
    };

    /// The camera's matrices must be those of this picture.
    RendererView(const Scene& scene, const Object& camera, Kind kind,
                 const Surroundings* surroundings = nullptr);

    const Scene& GetScene() const { return m_scene; }
    const SceneSettings& GetSettings() const { return m_scene.GetSettings(); }
    const SceneSettings::Fog& GetFog() const { return m_fog; }
    const Object& GetCamera() const { return m_camera; }
    const ObjectCameraAttributes& GetLens() const { return *m_camera.GetCameraAttributes(); }
    /// Where the camera is in the world.
    const Vector3& GetPosition() const { return m_position; }

    /// How much the object's distance leaves of it, from 0 to 1. It is 0, too, for what isn't shown at all.
    float GetVisibility(const Object& object) const;
    /// Whether the camera of a mirror's picture stands on its head, as most of them do. What is turned
    /// towards the viewer must not.
    bool IsUpsideDown() const;
    /// That of the camera, without what the clip plane cuts off.
    const Frustum& GetFrustum() const { return m_frustum; }
    bool IsInFrustum(const Object& object) const { return object.IsInFrustum(m_frustum); }
    /// In the world. A pose takes a mesh further than the object's own bounds.
    static Box GetBounds(const Object& object);
    /// Whether the object is in the frustum, and not hidden by the walls of the level.
    bool IsInSight(const Object& object) const;
    /// Whether the sea of the scene, if there is one, can be seen, wherever it ends.
    bool IsOceanInSight() const;

    /// Some plants have no place in reflections and refractions.
    bool IsShown(const TerrainVegetationLayer& layer) const;

    GFXDrawSettings::Fog GetFog(bool isInFog, const Box& bounds) const;
    /// For what all fog lies on.
    GFXDrawSettings::Fog GetFogKind() const;

private:
    const Scene& m_scene;
    const Object& m_camera;
    const Kind m_kind;
    const bool m_isInWater;
    const Object* const m_viewer;
    const SceneSettings::Fog& m_fog;
    Frustum m_frustum;
    const Vector3 m_position;
    /// Null when none is hidden from the camera.
    const SceneSectorPVS* m_visibleSectors;
};

}  // namespace Corvane::EngineCore
