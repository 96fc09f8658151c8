#pragma once

#include <vector>

#include "EngineCore/HighLevel/Animation/AnimBank.h"
#include "EngineCore/HighLevel/Object/Object.h"
#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Core/Matrix44.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"
#include "GameBuilder.h"

namespace GameTools {

using namespace Corvane::EngineCore;

/// Lets an AI model run for an object.
void AddLogic(Object& object, const char* aiModel);

/// Shows an object of a scene there, turned around the y axis by an angle in degrees. Scripts find it by its
/// tag, if it has one.
Object& Place(Scene& scene, Object* object, const char* tag, const Vector3& place, float angle = 0);
/// The same with a new object of a model.
Object& Place(Scene& scene, const char* model, const char* tag, const Vector3& place, float angle = 0);
/// What the scene is seen by until a script chooses another one.
Object& AddCamera(Scene& scene, const Vector3& place, const Vector3& target);
/// Light from far away, such as that of the sun. The colour is 0xRRGGBB.
void AddDaylight(Scene& scene, const char* tag, const Vector3& direction, uint32_t color,
                 bool castsShadows = true);

/// Of something that turns around its y axis (angles.y), then nods (x), then rolls (z), in degrees.
Quaternion GetRotation(const Vector3& angles);

/// Rises smoothly from 0 to 1 while the value goes from one number to the other.
float GetStep(float value, float from, float to);

/// What a surface looks like. Each name is one material, which all models share.
struct Paint {
    const char* name;
    uint32_t color;     ///< 0xRRGGBB, as it is seen in full light
    float glow = 0;     ///< how much of the colour shines by itself
    float opacity = 1;  ///< 0 adds the colour to what is behind
    const char* texture = nullptr;
    bool isHazy = false;  ///< fades where one looks along it
    /// Lamps leave their light wherever it falls, not only at the corners. For large faces near to them.
    bool isLitPerPixel = false;
};

/// A mesh made of simple bodies, one subset for each paint.
class Sculpture {
public:
    /// How a body is finished. The names are needed until `Save`.
    struct Finish {
        int sides = 24;
        float smoothAngle = 40;       ///< edges that are sharper stay sharp; in degrees
        float roughness = 0;          ///< how far corners stray, as a share of their distance from the axis
        const char* joint = nullptr;  ///< what the body follows when the mesh has a skeleton
        /// A joint that what lies beyond it follows instead; over the length `bend` around it, both pull.
        const char* nextJoint = nullptr;
        float bend = 0;
    };
    using Row = std::vector<Vector3>;

    /// From here on, places are relative to this one, until the next call. The angle turns around the y axis.
    void SetOrigin(const Vector3& position, float angle = 0);
    /// What follows is placed by this, until the next call.
    void Place(const Vector3& position, const Vector3& angles = {}, const Vector3& scale = {1, 1, 1});
    /// An outline turned around the y axis, from bottom to top: x is the distance from the axis.
    void Turn(const Paint& paint, const std::vector<Vector2>& outline, const Finish& finish);
    void Turn(const Paint& paint, const std::vector<Vector2>& outline) { Turn(paint, outline, {}); }
    void Ball(const Paint& paint, float radius, const Finish& finish);
    void Ball(const Paint& paint, float radius) { Ball(paint, radius, {}); }
    void Box(const Paint& paint, const Vector3& size, const Finish& finish);
    void Box(const Paint& paint, const Vector3& size) { Box(paint, size, {}); }
    /// A skin over rows of as many corners each. Seen from outside, the rows go up and their corners to the
    /// left.
    void Skin(const Paint& paint, const std::vector<Row>& rows, const Finish& finish);
    /// A flat piece, seen from both sides, whose corners go around it. A texture covers a meter around the
    /// origin.
    void Sheet(const Paint& paint, const Row& corners, const Finish& finish);
    void Sheet(const Paint& paint, const Row& corners) { Sheet(paint, corners, {}); }

    /// What the objects of the model can do.
    struct Life {
        const char* aiModel = nullptr;
        bool isCollider = false;
        bool isBillboard = false;  ///< always turned towards the camera
        // Both are saved by their owner.
        GFXSkeleton* skeleton = nullptr;
        AnimBank* clips = nullptr;
    };
    /// Saves the mesh, and a model that shows it.
    bool Save(const char* name, const Life& life) const;
    bool Save(const char* name) const { return Save(name, {}); }

private:
    struct Corner {
        Vector3 position;
        Vector2 texCoord;
        Finish finish = {};
    };
    struct Part {
        Ref<GFXMaterial> material;
        float smoothAngle;
        std::vector<Corner> corners;  ///< three for each triangle
    };

    Part& GetPart(const Paint& paint, const Finish& finish);
    void AddPolygon(Part& part, const std::vector<Corner>& corners) const;
    /// Lets the joints of a skeleton pull at a vertex. False when it has no such joints.
    static bool Bind(const GFXVertexBuffer& vertices, uint32_t vertex, const Corner& corner,
                     const GFXSkeleton& skeleton);

    std::vector<Part> m_parts;
    Matrix44 m_origin;
    Matrix44 m_placement;
};

}  // namespace GameTools
