#pragma once

#include "EngineCore/LowLevel/Core/Array.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXLight.h"
#include "EngineCore/LowLevel/Graphics/GFXIndexBuffer.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexBuffer.h"

namespace Corvane::EngineCore {

class GFXMaterial;
class GFXTexture;
class GFXTextureMap;
struct GFXMaterialOverrides;

/// A picture that is thrown onto surfaces.
struct GFXProjector {
    enum BlendType : uint8_t { kBlend = 0, kMultiply = 1, kAdd = 2, kDoubleMultiply = 3 };

    Matrix44 viewMatrix;  ///< from the world to the projector
    Matrix44 projectionMatrix;
    /// Nothing is seen before and beyond these distances.
    float near = 0;
    float far = 0;
    GFXColor color;  ///< its alpha is the picture's opacity
    BlendType blendType = kBlend;
    const GFXTextureMap* map = nullptr;
};

/// What a draw takes beside its geometry, its place and what shines on it. Pieces of geometry that are equal
/// in all this can be drawn as one.
struct GFXDrawSettings {
    enum Fog : uint8_t { kNoFog, kDistanceFog, kHeightFog };

    /// Without one, nothing is drawn.
    const GFXMaterial* material = nullptr;
    /// Of this one surface, or null.
    const GFXMaterialOverrides* overrides = nullptr;
    /// For materials that have their light in one. Its texture coordinates are the light map source's.
    const GFXTexture* lightMap = nullptr;
    Fog fog = kNoFog;
    /// Lets materials that ask for it have their light computed for each pixel.
    bool pixelLighting = false;
    /// Shows the inside of the geometry.
    bool invertCulling = false;
    /// Only the depth is written, unlit: what is drawn at the same place afterwards is not seen through
    /// itself.
    bool depthOnly = false;
    /// False keeps the depth as it is, whatever the material asks for.
    bool depthWrites = true;
    float opacity = 1;
    /// Brings the surface nearer than others at the same place.
    float depthBias = 0;
    // Details that go with the distance, from 1 to 0.
    float specularIntensity = 1;
    float normalMapIntensity = 1;

    bool operator==(const GFXDrawSettings&) const = default;
};

/// The part of the device in which callers store what the next draws take. It keeps its values until they are
/// replaced.
class GFXDrawingState {
public:
    enum PrimitiveType : uint32_t {
        kTriangleList = 0,
        kTriangleStrip = 1,
        kTriangleFan = 2,
        kLineList = 3,
        kLineStrip = 4,
    };

    // Of a view.

    struct Fog {
        GFXColor color;
        float density = 0;
        float height = 0;  ///< below it, height fog begins
    };

    void SetProjMatrix(const Matrix44& matrix) { m_projMatrix = matrix; }
    const Matrix44& GetProjMatrix() const { return m_projMatrix; }
    /// From the world to the camera, which may be a mirror's.
    void SetViewMatrix(const Matrix44& matrix);
    const Matrix44& GetViewMatrix() const { return m_viewMatrix; }
    /// Places the camera in the world: its columns are the camera's axes and its position.
    const Matrix44& GetViewMatrixInv() const { return m_viewMatrixInv; }
    /// The part of the screen that a picture covers which is drawn in tiles, in units of the whole.
    void SetTileOffsetAndScale(const Vector2& offset, const Vector2& scale);
    const Vector2& GetTileOffset() const { return m_tileOffset; }
    const Vector2& GetTileScale() const { return m_tileScale; }
    /// What the materials' ambient colours are multiplied by.
    void SetAmbientColor(GFXColor color) { m_ambientColor = color; }
    void SetFog(const Fog& fog) { m_fog = fog; }
    /// It and the next ones fall on the materials that receive shadows. They must stay until there is another
    /// one, or null.
    void SetShadow(const GFXShadow* shadow) { m_shadow = shadow; }
    /// While shadows are drawn, index buffers stop at their shadow limit.
    void SetShadowDrawing(bool isDrawn) { m_shadowDrawing = isDrawn; }
    /// Shows the backs of all surfaces, too, where something cuts them open.
    void SetBackFaces(bool areShown) { m_showsBackFaces = areShown; }
    /// Where the geometry that follows lies on its light map.
    void SetLightMapOffsetAndScale(const Vector2& offset, const Vector2& scale);

    // Of a piece of geometry.

    void SetModelMatrix(const Matrix44& matrix) { m_modelMatrix = matrix; }
    const Matrix44& GetModelMatrix() const { return m_modelMatrix; }

    void SetVertexSource(GFXVertexBuffer* buffer) { Hold(m_vertexSource, buffer); }
    void SetColorSource(GFXVertexBuffer* buffer) { Hold(m_colorSource, buffer); }
    void SetTangentSource(GFXVertexBuffer* buffer) { Hold(m_tangentSource, buffer); }
    void SetLightMapSource(GFXVertexBuffer* buffer) { Hold(m_lightMapSource, buffer); }
    void SetIndexSource(GFXIndexBuffer* buffer) { Hold(m_indexSource, buffer); }
    GFXVertexBuffer* GetVertexSource() const { return m_vertexSource; }
    GFXVertexBuffer* GetColorSource() const { return m_colorSource; }
    GFXVertexBuffer* GetTangentSource() const { return m_tangentSource; }
    GFXVertexBuffer* GetLightMapSource() const { return m_lightMapSource; }
    GFXIndexBuffer* GetIndexSource() const { return m_indexSource; }

    void SetPrimitiveType(PrimitiveType type) { m_primitiveType = type; }

    // What reaches it. The records must stay until they are removed; black lights are left out.

    void AddLight(const GFXLight* light);
    void RemoveAllLights();
    void AddProjector(const GFXProjector* projector) { m_projectors.Add(projector); }
    void RemoveAllProjectors() { m_projectors.RemoveAll(false); }

protected:
    friend class GFXLitDraw;

    GFXDrawingState() = default;
    ~GFXDrawingState() = default;

    /// Lights in one pass; the programs have room for six. What can't be built lowers them for good.
    struct LightLimits {
        size_t directional = 3;
        size_t point = 3;
        size_t all = 6;
    };

    /// Most draws take the buffers of the one before.
    template <typename T>
    static void Hold(Ref<T>& ref, T* object) {
        if (ref != object) ref = object;
    }
    /// Lets go of what the last draws took.
    void ReleaseSources();
    /// From the screen, -1 to 1, to texture coordinates, 0 to 1, of the part of them that the screen shows.
    static Matrix44 GetScreenToMap(const Vector2& offset, const Vector2& scale);
    static bool IsMirrored(const Matrix44& matrix) {
        return matrix.GetColumn(0).Dot(matrix.GetColumn(1).Cross(matrix.GetColumn(2))) < 0;
    }
    /// Whether a buffer has a component for each vertex that is drawn.
    bool HasSource(const GFXVertexBuffer* buffer, GFXVertexBuffer::Component component) const;

    Matrix44 m_projMatrix;
    Matrix44 m_viewMatrix;
    Matrix44 m_viewMatrixInv;
    Matrix44 m_modelMatrix;
    Vector2 m_tileOffset = {0, 0};
    Vector2 m_tileScale = {1, 1};
    Vector2 m_lightMapOffset = {0, 0};
    Vector2 m_lightMapScale = {1, 1};
    GFXColor m_ambientColor{0x000000FF};
    Fog m_fog;
    const GFXShadow* m_shadow = nullptr;
    bool m_isViewMirrored = false;
    bool m_showsBackFaces = false;
    bool m_writesDepth = false;

    Ref<GFXVertexBuffer> m_vertexSource;
    Ref<GFXVertexBuffer> m_colorSource;
    Ref<GFXVertexBuffer> m_tangentSource;
    Ref<GFXVertexBuffer> m_lightMapSource;
    Ref<GFXIndexBuffer> m_indexSource;
    PrimitiveType m_primitiveType = kTriangleList;
    bool m_shadowDrawing = false;

    Array<const GFXLight*> m_dirLights;
    Array<const GFXLight*> m_pointLights;
    Array<const GFXProjector*> m_projectors;
    LightLimits m_lightLimits;
};

}  // namespace Corvane::EngineCore
