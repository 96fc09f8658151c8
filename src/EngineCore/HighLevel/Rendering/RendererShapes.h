#pragma once

#include "EngineCore/HighLevel/Rendering/RendererBatch.h"
#include "EngineCore/HighLevel/Rendering/RendererDrawList.h"
#include "EngineCore/HighLevel/Rendering/RendererLights.h"
#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"
#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshInstance.h"

namespace Corvane::EngineCore {

class Terrain;
struct GFXCurve;

/// Draws the meshes and the curves of a view, and the liquids of its particles.
class RendererShapes {
public:
    /// One subset of the mesh that an object shows, or of a piece of land, or of a plant.
    struct Shape {
        const Object* object = nullptr;  ///< null for land and plants
        /// Where land, plants and liquids are.
        const Matrix44* placement = nullptr;
        Box bounds = {};  ///< in the world
        GFXMeshInstance* instance = nullptr;
        GFXMeshSubset* subset = nullptr;
        uint32_t index = 0;  ///< of the subset
        const GFXMaterial* material = nullptr;
        float screenSize = 0;
        float opacity = 1;
        bool isSeenThrough = false;
        bool isSky = false;
    };

    explicit RendererShapes(GFXDevice& device);

    /// Finds what there is to see, and puts it in order. What the occlusion manager, which may be null, knows
    /// to be hidden is left out, and so are meshes but those of plants when somebody else draws them.
    void Build(const RendererView& view, RendererOcclusionManager* occlusion, bool onlyPlants = false);
    /// What others may be hidden behind; apart from the rest only while somebody asks for that.
    bool HasOccluders() const { return m_firstOther > 0; }
    void DrawOccluders(const RendererView& view, const RendererLights& lights) {
        if (HasOccluders()) Draw(view, lights, m_opaque, 0, m_firstOther);
    }
    /// What nothing is seen through: the nearest first, which hides others before they cost much.
    void DrawOpaque(const RendererView& view, const RendererLights& lights) {
        Draw(view, lights, m_opaque, m_firstOther, m_firstSky);
    }
    /// Behind everything that hides a part of it, and before it what writes no depth.
    void DrawSky(const RendererView& view, const RendererLights& lights) {
        Draw(view, lights, m_opaque, m_firstSky, m_opaque.GetCount());
    }
    /// The farthest first.
    void DrawTransparent(const RendererView& view, const RendererLights& lights) {
        Draw(view, lights, m_transparent, 0, m_transparent.GetCount());
    }
    void DrawCurves();

    /// Whether shadows can be seen on any shape, and the bounds in the world of all those.
    bool HasShadowReceivers() const { return m_shadowReceiverBounds.min.x <= m_shadowReceiverBounds.max.x; }
    const Box& GetShadowReceiverBounds() const { return m_shadowReceiverBounds; }

    /// Draws a shape for a pass of its own, in no order: small ones wait for others with the same settings,
    /// until `EndPass`.
    void DrawInPass(const RendererView& view, const Shape& shape, GFXIndexBuffer* indices,
                    const GFXDrawSettings& settings);
    void EndPass();

private:
    struct Curve {
        const Object* object;
        const GFXCurve* curve;
        float opacity;
    };
    using ShapeList = RendererDrawList<Shape>;

    void AddLiquids(const RendererView& view, const Object& object);
    void AddGround(const RendererView& view, const Terrain& terrain);
    void AddPlants(const RendererView& view, const Terrain& terrain);
    /// Completes a shape that has no subset yet, for each subset of its mesh.
    void AddMesh(const RendererView& view, Shape shape);
    uint64_t GetKey(const RendererView& view, const Shape& shape) const;
    static bool IsSky(const RendererView& view, const Shape& shape);
    void MoveBehindClouds(uint32_t index);
    static bool IsSubsetInView(const RendererView& view, const Shape& shape);
    static GFXDrawSettings GetSettings(const RendererView& view, const Shape& shape);
    static GFXVertexBuffer* GetLightMapSource(const Shape& shape);
    /// Of a subset whose shape has an object.
    static Box GetBoundsInObject(const Shape& shape);
    static Matrix44 GetMatrix(const RendererView& view, const Shape& shape);
    bool HasShell(const Shape& shape) const;
    bool IsBatchable(const Shape& shape, const RendererBatch::Piece& piece) const;

    void Draw(const RendererView& view, const RendererLights& lights, const ShapeList& shapes, uint32_t first,
              uint32_t end);
    void DrawAlone(const Shape& shape, const RendererBatch::Piece& piece, GFXDrawSettings settings);
    void DrawOutline(const Shape& shape);

    GFXDevice& m_device;
    RendererBatch m_batch;
    /// Of the batch, while a pass is drawn.
    GFXDrawSettings m_passSettings;
    /// Of subsets without a material, so that nobody overlooks them.
    const Ref<GFXMaterial> m_missingMaterial;
    const Ref<GFXMaterial> m_outlineMaterial;
    ShapeList m_opaque;
    uint32_t m_firstOther = 0;
    uint32_t m_firstSky = 0;
    ShapeList m_transparent;
    Box m_shadowReceiverBounds;
    Array<Curve> m_curves;
    GFXRenderable::Clock::time_point m_now;
};

}  // namespace Corvane::EngineCore
