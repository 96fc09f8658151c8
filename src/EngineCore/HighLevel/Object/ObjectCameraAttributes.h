#pragma once

#include "EngineCore/HighLevel/Object/ObjectAttributes.h"
#include "EngineCore/LowLevel/Core/Frustum.h"
#include "EngineCore/LowLevel/Core/ScreenRotation.h"
#include "EngineCore/LowLevel/Core/Vector2.h"
#include "EngineCore/LowLevel/Graphics/GFXTextureMap.h"

namespace Corvane::EngineCore {

/// A camera's lens and effects, and the matrices that follow from them and from the object's placement.
class ObjectCameraAttributes : public ObjectAttributes {
public:
    /// What the renderer does to the pictures of this camera. A factor of 0 turns an effect off.
    struct Effects {
        float velocityBlurFactor = 0;
        float motionBlurFactor = 0;
        float depthBlurFactor = 0;
        float depthBlurFocusMin = 0;
        float depthBlurFocusMax = Math::kLargest;
        float distortionFactor = 0;
        float distortionAmplitude = 0.01f;
        float distortionFrequency = 0.15f;
        float distortionTiling = 1;
    };

    // Changes show from the next `ComputeMatrices` on. The active camera has one in each frame.

    float fieldOfView = 22 * Math::kDegreesToRadians;  ///< between the view axis and the upper edge
    float aspectRatioScale = 1;
    float minViewDistance = 0.1f;
    float maxViewDistance = 1000;
    Effects effects;
    /// Where the renderer draws what the camera sees, if not on the screen.
    GFXTextureMap renderMap;

    // For single passes of the renderer; neither copied nor stored.

    /// The part of the view that is drawn, in 0..1 from the bottom left.
    Vector2 tileMin = {0, 0};
    Vector2 tileMax = {1, 1};
    float stereoEyeOffset = 0;  ///< as a share of the smallest view distance
    float stereoFocalDistance = 0;

    /// `aspect` is the view's height divided by its width, `rotation` how far the screen is turned: 0, 90,
    /// -90 or 180 degrees.
    void ComputeMatrices(float aspect, ScreenRotation rotation);
    /// The same for the screen as it is now, or for one of 4 to 3 when there is none.
    void ComputeMatrices();
    const Matrix44& GetProjectionMatrix() const { return m_projection; }
    /// From the world to the camera.
    const Matrix44& GetViewMatrix() const { return m_view; }
    const Matrix44& GetInverseViewMatrix() const { return m_inverseView; }
    const Matrix44& GetViewProjectionMatrix() const { return m_viewProjection; }
    const Matrix44& GetInverseViewProjectionMatrix() const { return m_inverseViewProjection; }
    const Frustum& GetFrustum() const { return m_frustum; }
    /// The height of what the camera sees at a distance of 1.
    float GetViewExtent() const { return m_viewExtent; }

    /// The share of the view that something takes up, from 0 to 1.
    float ComputeScreenSize(const Box& bounds) const;
    float ComputeScreenSize(const Object* object) const;
    /// Between the world and the view, which goes from -1 to 1 on each axis.
    void ProjectPoint(Vector3& out, const Vector3& in) const { out = m_viewProjection.TransformVector44(in); }
    void UnProjectPoint(Vector3& out, const Vector3& in) const {
        // A single matrix would miss by metres where the world is large.
        out = m_inverseView.TransformVector34(m_inverseProjection.TransformVector44(in));
    }
    /// From the camera to what is seen at a point of the view, as exact anywhere in the world.
    Vector3 GetDirectionTo(const Vector2& point) const {
        const Vector3 nearby = m_inverseProjection.TransformVector44({point.x, point.y, -1});
        return m_inverseView.TransformVector33(nearby).Normalize();
    }

    bool Copy(const Object* source) override;
    bool SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified,
                                   bool skipModels) const override;
    void OnObjectUpdate() override;
    bool ComputeBoundingBox(Box& box) const override;

private:
    bool LoadContent(File& file, uint8_t version) override;
    bool SaveContent(File& file) override;

    Matrix44 m_projection;
    Matrix44 m_inverseProjection;
    Matrix44 m_view;
    Matrix44 m_inverseView;
    Matrix44 m_viewProjection;
    Matrix44 m_inverseViewProjection;
    Frustum m_frustum;
    float m_viewExtent = 2;
};

}  // namespace Corvane::EngineCore
