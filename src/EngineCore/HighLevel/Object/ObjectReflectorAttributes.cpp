#include "EngineCore/HighLevel/Object/ObjectReflectorAttributes.h"

#include "EngineCore/HighLevel/Object/Object.h"

namespace Corvane::EngineCore {

namespace {

enum Flags : uint32_t { kReflectionHeightFog = 0x1, kRefractionHeightFog = 0x2 };

}  // namespace

Plane ObjectReflectorAttributes::GetPlane() const {
    const Transform& transform = GetObject()->GetTransform();
    return {-transform.GetZAxis(Space::kGlobal), transform.GetTranslation(Space::kGlobal)};
}

bool ObjectReflectorAttributes::ComputeBoundingBox(Box& box) const {
    const Transform& transform = GetObject()->GetTransform();
    // The mirror grows with the square of the scale, as the editor shows it.
    const Vector3 half = {transform.GetScale().x, transform.GetScale().y, 0};
    box = Box{-half, half}.GetTransformed(transform.GetGlobalMatrix());
    return true;
}

bool ObjectReflectorAttributes::LoadContent(File& file, uint8_t version) {
    file >> reflection.viewDistance;
    refraction.viewDistance = reflection.viewDistance;
    if (version >= 32) {
        file >> refraction.viewDistance >> reflection.clearColor >> refraction.clearColor >>
            reflection.fogColor >> refraction.fogColor >> reflection.fogDensity >> refraction.fogDensity;
    }
    reflection.renderMap.Load(file, GFXTextureMap::kRenderMap);
    if (version >= 28) refraction.renderMap.Load(file, GFXTextureMap::kRenderMap);
    if (version >= 34) {
        uint32_t flags;
        file >> flags >> reflectionHeightFog.value >> refractionHeightFog.value;
        reflectionHeightFog.isOn = flags & kReflectionHeightFog;
        refractionHeightFog.isOn = flags & kRefractionHeightFog;
    }
    return true;
}

bool ObjectReflectorAttributes::SaveContent(File& file) {
    file << reflection.viewDistance << refraction.viewDistance << reflection.clearColor
         << refraction.clearColor << reflection.fogColor << refraction.fogColor << reflection.fogDensity
         << refraction.fogDensity;
    reflection.renderMap.Save(file);
    refraction.renderMap.Save(file);
    uint32_t flags = 0;
    if (reflectionHeightFog.isOn) flags |= kReflectionHeightFog;
    if (refractionHeightFog.isOn) flags |= kRefractionHeightFog;
    file << flags << reflectionHeightFog.value << refractionHeightFog.value;
    return true;
}

bool ObjectReflectorAttributes::Copy(const Object* source) {
    const ObjectReflectorAttributes& other = *source->GetReflectorAttributes();
    reflection = other.reflection;
    refraction = other.refraction;
    return true;
}

bool ObjectReflectorAttributes::SearchReferencedResources(uint32_t type, ResourceRefs& refs,
                                                          bool onlyModified, bool) const {
    const bool isNew = reflection.renderMap.SearchReferencedResources(type, refs, onlyModified);
    return refraction.renderMap.SearchReferencedResources(type, refs, onlyModified) || isNew;
}

}  // namespace Corvane::EngineCore
