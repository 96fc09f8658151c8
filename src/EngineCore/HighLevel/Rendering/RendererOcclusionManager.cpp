#include "EngineCore/HighLevel/Rendering/RendererOcclusionManager.h"

#include "EngineCore/HighLevel/Object/ObjectShapeAttributes.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXDevice.h"
#include "EngineCore/LowLevel/Graphics/GFXMaterial.h"
#include "EngineCore/LowLevel/Graphics/GFXMeshGenerator.h"

namespace Corvane::EngineCore {

namespace {

/// Who comes round a corner sees the boxes a little sooner than what is in them.
constexpr float kMargin = 0.25f;

uint32_t CountVertices(const GFXMesh& mesh) {
    uint32_t count = 0;
    for (const auto& subset : mesh.GetSubsets()) count += subset->GetVB() ? subset->GetVB()->GetCount() : 0;
    return count;
}

}  // namespace

RendererOcclusionManager::RendererOcclusionManager(GFXDevice& device)
    : m_device(device), m_box(GFXMesh::Create()), m_material(GFXMaterial::Create()) {
    if (m_box) {
        GFXMeshGenerator::GenerateBox(m_box->CreateSubset(), {1, 1, 1}, {});
        m_box->Optimize();
    }
    if (m_material) m_material->SetOption(GFXMaterial::kDoubleSided, true);
}

void RendererOcclusionManager::Begin(const RendererView& view) {
    m_isActive = m_isEnabled && m_box && m_material && m_device.GetCapabilities().occlusionQueries &&
                 view.GetLens().stereoEyeOffset == 0 &&
                 &view.GetCamera() == view.GetScene().GetActiveCamera();
    if (!m_isActive || m_scene != &view.GetScene()) Forget();
    m_scene = &view.GetScene();
    // Nobody walks that far in a frame: the picture has been cut, and shows what was hidden before.
    constexpr float kLeap = 3;
    if (std::exchange(m_position, view.GetPosition()).DistTo(m_position) > kLeap) Forget();
    for (; m_answeredCount < m_asked.GetCount(); ++m_answeredCount) {
        const uint32_t object = m_asked[m_answeredCount];
        const GFXOcclusionQuery::Answer answer = m_queries[m_answeredCount]->GetAnswer();
        if (answer == GFXOcclusionQuery::kPending) return;
        if (answer == GFXOcclusionQuery::kSeen) {
            m_hidden.Remove(object);
        } else {
            m_hidden.AddEmpty(object);
            ++m_hidden.Get(object)->answerCount;
        }
    }
    m_asked.RemoveAll(false);
    m_answeredCount = 0;
}

void RendererOcclusionManager::Forget() {
    m_questions.RemoveAll(false);
    m_hidden.RemoveAll(false);
    m_asked.RemoveAll(false);
    m_answeredCount = 0;
}

bool RendererOcclusionManager::IsShapeHidden(const RendererView& view, const Object& object) {
    if (!m_isActive) return false;
    const GFXMeshInstance* instance = object.GetShapeAttributes()->GetMeshInstance();
    constexpr uint32_t kMinVertexCount = 1000;
    return instance && instance->GetMesh() && !instance->HasOption(GFXMeshInstance::kIsOccluder) &&
           CountVertices(*instance->GetMesh()) >= kMinVertexCount && IsHidden(view, object);
}

bool RendererOcclusionManager::IsHidden(const RendererView& view, const Object& object) {
    if (!m_isActive || object.HasStatus(Object::kStatusNeverCulled)) return false;
    const Vector3 margin = {kMargin, kMargin, kMargin};
    const Box bounds = RendererView::GetBounds(object), box = {bounds.min - margin, bounds.max + margin};
    // The view's near end would cut the box open, and nothing be seen of it. It is nearer than this in the
    // corners, too.
    const float near = 2 * view.GetLens().minViewDistance;
    const Vector3 reach = {near, near, near};
    if (Box{box.min - reach, box.max + reach}.Contains(view.GetPosition())) return false;
    m_questions.Add({object.GetID(), box});
    const Hidden* hidden = m_hidden.Get(object.GetID());
    // One answer may be a mistake of a moment.
    return hidden && hidden->answerCount > 1;
}

void RendererOcclusionManager::Submit(bool isAnythingDrawn) {
    if (!m_isActive) return;
    if (!isAnythingDrawn) return Forget();
    // One round at a time.
    if (!m_asked.IsEmpty()) return m_questions.RemoveAll(false);

    ++m_frame;
    const GFXMeshSubset& box = *m_box->GetSubset(0);
    m_device.SetVertexSource(box.GetVB());
    m_device.SetIndexSource(box.GetIB());
    m_device.SetColorSource(nullptr);
    m_device.SetTangentSource(nullptr);
    m_device.SetLightMapSource(nullptr);
    m_device.SetPrimitiveType(GFXDevice::kTriangleList);
    m_device.RemoveAllLights();
    m_device.SetDepthBufferAccess(true, false);
    for (const Question& question : m_questions) {
        // What is seen will mostly be seen in the next frame, too.
        constexpr uint32_t kFramesBetween = 8;
        Hidden* hidden = m_hidden.Get(question.object);
        if (hidden)
            hidden->frame = m_frame;
        else if ((m_frame + question.object) % kFramesBetween)
            continue;
        const uint32_t index = m_asked.GetCount();
        if (index == m_queries.GetCount()) m_queries.Add(std::make_unique<GFXOcclusionQuery>());
        if (!m_queries[index]->Begin()) break;
        Matrix44 matrix;
        matrix.CreateTransfo(question.box.GetCenter(), Quaternion(), question.box.max - question.box.min);
        m_device.SetModelMatrix(matrix);
        m_device.Draw({.material = m_material, .depthOnly = true});
        m_queries[index]->End();
        m_asked.Add(question.object);
    }
    m_device.SetDepthBufferAccess(true, true);
    m_questions.RemoveAll(false);
    // What left the view may be seen when it comes back.
    for (uint32_t i = m_hidden.GetCount(); i-- > 0;) {
        if (m_hidden.GetValueAt(i).frame != m_frame) m_hidden.RemoveAt(i);
    }
}

}  // namespace Corvane::EngineCore
