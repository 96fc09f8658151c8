#include "EngineCore/HighLevel/Terrain/TerrainVegetationLayer.h"

#include "EngineCore/HighLevel/Model/ObjectModelFactory.h"
#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/HighLevel/Scene/StoredTexture.h"

namespace Corvane::EngineCore {

GFXMeshInstance* TerrainVegetationLayer::GetMeshInstance() const {
    const Object* object = type == kMesh && meshModel ? meshModel->GetDefaultObject() : nullptr;
    if (!object || !object->HasType(Object::kTypeShape)) return nullptr;
    GFXMeshInstance* instance = object->GetShapeAttributes()->GetMeshInstance();
    return instance && instance->GetMesh() ? instance : nullptr;
}

bool TerrainVegetationLayer::Load(File& file, uint8_t version) {
    file >> type >> flags >> color >> size >> viewDistance >> alphaReference >> density;
    if (version > 1) file >> slopeRange.min >> slopeRange.max;
    if (version > 20) file >> slopeRange.extra[0] >> slopeRange.extra[1];
    if (version > 36) file >> slopeInfluence;
    if (version > 28) file >> heightRange;
    if (version > 2) file >> windAmplitude >> windSpeed;
    if (version > 19) file >> albedoMapMix >> lightMapMix;
    if (version > 32) file >> scaleRandomFactor;
    if (type == kGrass) file >> StoredTexture{grassTexture, "Could not load terrain grass texture"};
    if (type == kMesh) {
        file >> missingModel;
        ObjectModelFactory* factory = ObjectModel::GetFactory();
        if (!missingModel.IsEmpty())
            meshModel =
                Ref<ObjectModel>::Adopt(factory->GetObjectModel(factory->GetReferencedName(missingModel)));
        if (meshModel) missingModel.Empty();
    }
    if (!masks.Load(file, version > 26)) return false;
    if (version > 35) file >> name;
    return true;
}

void TerrainVegetationLayer::Save(File& file) {
    file << type << flags << color << size << viewDistance << alphaReference << density << slopeRange
         << slopeInfluence << heightRange << windAmplitude << windSpeed << albedoMapMix << lightMapMix
         << scaleRandomFactor;
    if (type == kGrass) file << StoredTexture{grassTexture, ""};
    if (type == kMesh) file << (meshModel ? meshModel->GetName() : missingModel);
    masks.Save(file);
    file << name;
}

}  // namespace Corvane::EngineCore
