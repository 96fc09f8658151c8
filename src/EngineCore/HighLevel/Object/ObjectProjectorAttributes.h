#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// Throws a picture into the scene, like a slide projector.
class ObjectProjectorAttributes : public ObjectAttributes {
public:
    enum Flags : uint32_t {
        kOrthographic = 0x01,
        kOnParentOnly = 0x02,
        kBelowParentOnly = 0x04,
        kNotOnShapes = 0x08,
        kNotOnTerrain = 0x10,
    };

    struct Lens {
        uint32_t flags = 0;
        float clipMin = 0.1f;
        float clipMax = 50;
        float aspect = 1;
        float perspFov = 30 * Math::kDegreesToRadians;
        float orthoSize = 2;  ///< the height of what an orthographic projector reaches
    };

    GFXColor color = GFXColor(0x7F7F7FFF);  ///< its alpha is the picture's opacity
    uint8_t blendMode = 0;                  ///< 0 blends, 1 multiplies, 2 adds, 3 multiplies and doubles
    GFXTextureMap map;

    const Lens& GetLens() const { return m_lens; }
    // These keep the projection and the object's bounds up to date.
    void SetFlags(uint32_t flags, bool value) {
        Change(&Lens::flags, value ? m_lens.flags | flags : m_lens.flags & ~flags);
    }
    void SetOrthographic(bool value) { SetFlags(kOrthographic, value); }
    void SetClipMin(float distance) { Change(&Lens::clipMin, std::max(kSmallest, distance)); }
    void SetClipMax(float distance) { Change(&Lens::clipMax, distance); }
    void SetAspect(float aspect) { Change(&Lens::aspect, aspect); }
    void SetPerspFov(float angle) {
        Change(&Lens::perspFov, std::min(2 * Math::kPi, std::max(kSmallest, angle)));
    }
    void SetOrthoSize(float size) { Change(&Lens::orthoSize, size); }

    const Matrix44& GetProjectionMatrix() const { return m_projection; }
    /// What the projector reaches, in the world.
    const Frustum& GetFrustum() const { return m_frustum; }

    bool Load(File& file, uint8_t version) override;
    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    void OnObjectUpdate() override;
    void OnObjectChanged() override { UpdateProjectionMatrix(); }
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    static constexpr float kSmallest = 0.001f;

    template <typename T>
    void Change(T Lens::*setting, T value) {
        m_lens.*setting = value;
        UpdateProjectionMatrix();
    }
    void UpdateProjectionMatrix();

    Lens m_lens;
    Matrix44 m_projection;
    Frustum m_frustum;
};

}  // namespace Corvane::EngineCore
