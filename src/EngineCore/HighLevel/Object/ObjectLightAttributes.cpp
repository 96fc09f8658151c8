#include "EngineCore/HighLevel/Object/ObjectLightAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"

namespace Corvane::EngineCore {

float ObjectLightAttributes::GetRange() const {
    float scaled = range;
    for (const Object* object = GetObject(); object; object = object->GetParent()) {
        const Vector3& scale = object->GetTransform().GetScale();
        scaled *= (scale.x + scale.y + scale.z) / 3;
    }
    return scaled;
}

bool ObjectLightAttributes::ComputeBoundingBox(Box& box) const {
    box = {};
    if (type != kPoint) return false;
    box = Box::Around(GetObject()->GetTransform().ComputeGlobalTranslation(), std::abs(GetRange()));
    return true;
}

bool ObjectLightAttributes::LoadContent(File& file, uint8_t version) {
    file >> type >> color >> flags;
    if (version <= 23) flags &= ~kHasStaticValues;
    // There was no switch yet.
    if (version <= 17) flags |= kActive;
    if (flags & kHasStaticValues) file >> staticValues[0] >> staticValues[1];
    return true;
}

bool ObjectLightAttributes::SaveContent(File& file) {
    flags &= ~(flags & kDynamic ? kHasStaticValues : kCastsShadows);
    file << type << color << flags;
    if (flags & kHasStaticValues) file << staticValues[0] << staticValues[1];
    return true;
}

bool ObjectLightAttributes::Copy(const Object* source) {
    const ObjectLightAttributes& other = *source->GetLightAttributes();
    type = other.type;
    flags = other.flags;
    color = other.color;
    std::copy_n(other.staticValues, 2, staticValues);
    return true;
}

}  // namespace Corvane::EngineCore
