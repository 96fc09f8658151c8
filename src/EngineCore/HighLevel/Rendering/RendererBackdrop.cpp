#include "EngineCore/HighLevel/Rendering/RendererBackdrop.h"

#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

namespace Corvane::EngineCore {

namespace {

using SkyBox = SceneSettings::SkyBox;

/// In the order of the mesh's sides.
constexpr SkyBox::Face kFaces[SkyBox::kFaceCount] = {SkyBox::kNegativeZ, SkyBox::kPositiveX,
                                                     SkyBox::kPositiveZ, SkyBox::kNegativeX,
                                                     SkyBox::kPositiveY, SkyBox::kNegativeY};

/// Reaches from -1 to 1.
Ref<GFXMesh> CreateSkyMesh() {
    Ref<GFXMesh> mesh = GFXMesh::Create();
    if (mesh) GFXMeshGenerator::GenerateVRCube(mesh, {2, 2, 2});
    return mesh;
}

Ref<GFXMaterial> CreateSkyMaterial() {
    Ref<GFXMaterial> material = GFXMaterial::Create();
    if (!material) return nullptr;
    material->ambient = material->diffuse = GFXColor(0x000000FF);
    material->textureAddressingMode = GFXMaterial::kClampToEdge;
    material->textureFilteringMode = GFXMaterial::kBilinearWithoutMipmaps;
    material->SetOption(GFXMaterial::kUseDepthWrite, false);
    material->SetOption(GFXMaterial::kDoubleSided, true);
    return material;
}

}  // namespace

RendererBackdrop::RendererBackdrop(GFXDevice& device)
    : m_device(device), m_skyMesh(CreateSkyMesh()), m_skyMaterial(CreateSkyMaterial()) {}

void RendererBackdrop::DrawPicture(const RendererView& view) {
    const SceneSettings::Background& background = view.GetSettings().background;
    if (!background.texture || !m_device.Draw2DBegin()) return;
    m_device.Draw2DRectangle({.min = {-1, -1},
                              .max = {1, 1},
                              .texture = background.texture,
                              .textureOffset = background.uvOffset,
                              .textureScale = background.uvScale,
                              .clampU = background.wrapU != 0,
                              .clampV = background.wrapV != 0,
                              .filtered = background.filteringMode != 0});
    m_device.Draw2DEnd();
}

void RendererBackdrop::DrawSkyBox(const RendererView& view) {
    const SkyBox& sky = view.GetSettings().skyBox;
    const bool hasSky = std::any_of(std::begin(sky.textures), std::end(sky.textures),
                                    [](GFXTexture* texture) { return texture; });
    if (!hasSky || !m_skyMesh || !m_skyMaterial) return;

    // Nothing has been drawn yet that it could hide; it only has to lie between the clip distances.
    const ObjectCameraAttributes& lens = view.GetLens();
    const float distance = std::sqrt(lens.minViewDistance * lens.maxViewDistance / std::sqrt(3.f));
    Matrix44 matrix;
    matrix.Scale(distance, distance, distance);
    matrix.SetColumn(3, view.GetPosition());
    m_device.SetModelMatrix(matrix);
    m_skyMaterial->emissive = sky.color;
    for (uint32_t i = 0; i < SkyBox::kFaceCount; ++i) {
        const GFXMeshSubset* side = m_skyMesh->GetSubset(i);
        GFXTexture* texture = sky.textures[kFaces[i]];
        // What is still being loaded, or could not be, would be white.
        if (!texture || !texture->GetDeviceTexture() || !side) continue;
        m_skyMaterial->maps[GFXMaterial::kBaseMap] = texture;
        m_device.SetVertexSource(side->GetVB());
        m_device.SetIndexSource(side->GetIB());
        m_device.SetPrimitiveType(side->primitiveType);
        m_device.Draw({.material = m_skyMaterial, .depthWrites = false});
    }
    m_skyMaterial->maps[GFXMaterial::kBaseMap] = nullptr;
}

}  // namespace Corvane::EngineCore
