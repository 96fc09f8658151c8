#pragma once

#include <memory>

#include "EngineCore/HighLevel/Rendering/RendererView.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Graphics/GFXDevice/GFXOcclusionQuery.h"
#include "EngineCore/LowLevel/Graphics/GFXMesh.h"

namespace Corvane::EngineCore {

class GFXDevice;

/// Finds the objects that are hidden behind others. Their boxes are drawn unseen, and the GPU tells a frame
/// or more later whether anything of them would have been in the picture.
///
/// Only for the view of the active camera, and not while it is drawn for two eyes, which see different
/// things.
class RendererOcclusionManager {
public:
    explicit RendererOcclusionManager(GFXDevice& device);

    void SetEnabled(bool isEnabled) { m_isEnabled = isEnabled; }

    /// Takes the answers that have come. First of all in a view.
    void Begin(const RendererView& view);
    bool IsActive() const { return m_isActive; }
    /// Hides nothing until the next view.
    void Reset() {
        m_isActive = false;
        Forget();
    }
    /// Whether the object was hidden lately. Asks for it again.
    bool IsHidden(const RendererView& view, const Object& object);
    /// The same for a shape. Those that are drawn sooner than asked for are never hidden.
    bool IsShapeHidden(const RendererView& view, const Object& object);
    /// Asks, when all that hides others has been drawn and nothing else.
    void Submit(bool isAnythingDrawn);

private:
    struct Question {
        uint32_t object;  ///< its identifier
        Box box;
    };
    struct Hidden {
        uint32_t answerCount = 0;  ///< in a row
        uint32_t frame = 0;        ///< when it was asked for
    };

    void Forget();

    GFXDevice& m_device;
    Ref<GFXMesh> m_box;
    Ref<GFXMaterial> m_material;
    bool m_isEnabled = false;
    bool m_isActive = false;
    const Scene* m_scene = nullptr;
    /// Of the last view.
    Vector3 m_position;
    uint32_t m_frame = 0;

    Array<Question> m_questions;
    /// By the objects' identifiers.
    IntegerHashTable<Hidden> m_hidden;
    // The first ones wait for their answers, each for the object at the same place.
    Array<std::unique_ptr<GFXOcclusionQuery>> m_queries;
    Array<uint32_t> m_asked;
    uint32_t m_answeredCount = 0;
};

}  // namespace Corvane::EngineCore
