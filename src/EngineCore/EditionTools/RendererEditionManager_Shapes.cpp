#include "EngineCore/EditionTools/RendererEditionManager.h"

#include <algorithm>

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXVertexPlaces.h"

namespace Corvane::EngineCore {

void RendererEditionManager::DrawPlainShapes(const RendererView& view) {
    m_scene = &view.GetScene();
    m_camera = &view.GetCamera();
    m_edition = SceneEditionManager::Get(m_scene);
    const bool isWireframe = m_renderer.GetDisplayMode() == Renderer::kWireframe;
    m_device.SetColorBufferAccess(true);
    m_device.SetDepthBufferAccess(true, true);

    if (const Terrain* terrain = m_scene->GetTerrain()) {
        SetupDefaultLight();
        m_defaultLight.color = GFXColor(0x808080FF);
        const Look look = {
            .color = GFXColor(0x444444FF), .isWireframe = isWireframe, .isLit = true, .writesDepth = true};
        for (const TerrainChunkTree::ActiveNode& node : terrain->GetChunkTree().GetActiveNodes())
            if (view.IsInSight(*node.object)) DrawShapeObjectGeometry(*m_camera, *node.object, look);
    }

    SetupDefaultLight(GFXColor(isWireframe ? 0x000000FF : 0x202020FF));
    Look look = {.isWireframe = isWireframe, .isLit = !isWireframe, .writesDepth = true};
    for (const Object* object : m_scene->GetObjectList(Object::kTypeShape)) {
        if (view.GetVisibility(*object) == 0 || !view.IsInSight(*object)) continue;
        const uint16_t layer = m_edition ? m_edition->GetObjectLayer(object) : ObjectEditionData::kNoLayer;
        look.color = layer != ObjectEditionData::kNoLayer ? m_edition->GetLayerColor(layer)
                                                          : GFXColor(isWireframe ? 0x191933FF : 0x222222FF);
        DrawShapeObjectGeometry(*m_camera, *object, look);
    }
    m_device.RemoveAllLights();
}

void RendererEditionManager::DrawShapeObjectGeometry(const Object& camera, const Object& object,
                                                     const Look& look) {
    const ObjectShapeAttributes* shape = object.GetShapeAttributes();
    GFXMeshInstance* instance = shape ? shape->GetMeshInstance() : nullptr;
    GFXMaterial* material = m_materials[kShapeMaterial];
    if (!instance || !instance->GetMesh() || !material) return;
    constexpr GFXColor kOpaqueBlack(0x000000FF);
    material->emissive = look.isLit ? kOpaqueBlack : look.color;
    material->ambient = GFXColor(0x808080FF);
    material->diffuse = look.isLit ? look.color : kOpaqueBlack;
    material->SetOption(GFXMaterial::kPreLightingReceiver, look.hasVertexColors);
    const GFXDrawSettings settings = {
        .material = material,
        .depthWrites = look.writesDepth,
        .opacity = look.color.GetAlpha() / 255.f * instance->GetOpacity() / 255.f,
        .depthBias = look.depthBias,
    };

    const Matrix44 projection = m_device.GetProjMatrix();
    if (look.isWireframe && look.depthBias > 0) {
        // The device can only bring surfaces nearer, not lines.
        Matrix44 nearer;
        nearer[14] = -0.0005f;
        m_device.SetProjMatrix(nearer * projection);
    }
    instance->UpdateRenderingTime(GFXRenderable::Clock::now());
    const float screenSize = camera.GetCameraAttributes()->ComputeScreenSize(&object);
    m_device.SetModelMatrix(object.GetTransform().GetGlobalMatrix());
    m_device.SetTangentSource(nullptr);
    m_device.SetLightMapSource(nullptr);
    for (uint32_t i = 0; i < instance->GetMesh()->GetSubsetCount(); ++i) {
        const GFXMeshSubset& subset = *instance->GetMesh()->GetSubset(i);
        const GFXSkin* skin = instance->UpdateSkin(i);
        GFXIndexBuffer* indices = subset.ChooseIB(look.isHalfDetailed ? screenSize / 2 : screenSize);
        m_device.SetPrimitiveType(subset.primitiveType);
        m_device.SetVertexSource(skin ? skin->GetVertices() : subset.GetVB());
        m_device.SetIndexSource(indices);
        m_device.SetColorSource(look.vertexColors ? look.vertexColors : instance->GetColorVB(i));
        if (const Edges* edges = look.isWireframe ? FindEdges(subset, indices) : nullptr) {
            m_device.SetPrimitiveType(GFXDevice::kLineList);
            if (edges->lineVertices) m_device.SetVertexSource(edges->lineVertices);
            m_device.SetIndexSource(edges->lines);
        }
        m_device.Draw(settings);
    }
    m_device.SetProjMatrix(projection);
}

const RendererEditionManager::Edges* RendererEditionManager::FindEdges(const GFXMeshSubset& subset,
                                                                       GFXIndexBuffer* triangles) {
    GFXVertexBuffer* vertices = subset.GetVB();
    if (!subset.HasTriangles()) return nullptr;
    const std::pair revisions(vertices->GetRevision(), triangles ? triangles->GetRevision() : 0);
    Edges& edges = m_edges[{vertices, triangles}];
    if (edges.vertices && edges.revisions == revisions) return &edges;

    GFXVertexPlaces places;
    Array<uint32_t> corners, ends;
    if (triangles == subset.GetIB())
        subset.GetTriangles(corners);
    else
        corners = triangles->GetIndices();
    if (!places.Find(*vertices)) return nullptr;
    // Where the normals of two triangles differ, they have vertices of their own, but no edge.
    for (uint32_t& corner : corners) corner = places.GetVertices(places.GetPlace(corner)).front();
    std::vector<std::pair<uint32_t, uint32_t>> pairs;
    for (uint32_t i = 0; i + 2 < corners.GetCount(); i += 3) {
        for (uint32_t from = i + 2, to = i; to < i + 3; from = to++)
            pairs.push_back(std::minmax({corners[from], corners[to]}));
    }
    std::sort(pairs.begin(), pairs.end());
    pairs.erase(std::unique(pairs.begin(), pairs.end()), pairs.end());
    for (const auto& [from, to] : pairs) {
        ends.Add(from);
        ends.Add(to);
    }
    edges = {vertices, triangles, revisions, GFXIndexBuffer::Create(ends), nullptr};
    if (edges.lines && edges.lines->GetIndexSize() > sizeof(uint16_t)) {
        edges.lines = nullptr;
        edges.lineVertices = vertices->CreateSelection(ends);
    }
    return &edges;
}

}  // namespace Corvane::EngineCore
