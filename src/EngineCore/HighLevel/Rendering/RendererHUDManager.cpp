#include "EngineCore/HighLevel/Rendering/RendererHUDManager.h"

#include "EngineCore/HighLevel/Rendering/RenderMapTarget.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"

namespace Corvane::EngineCore {

namespace {

/// Alphas that a script stored weigh twice: once in the colour, once in the opacity that it is drawn with.
GFXColor Fade(GFXColor color, float opacity) {
    color.ScaleAF(opacity * color.GetAlpha() / 255.f);
    return color;
}

bool IsTransparent(float opacity) {
    return opacity < Math::kEpsilon;
}

}  // namespace

void RendererHUDManager::DrawOffscreenOutputs() {
    for (HUDTree* tree : m_trees) {
        for (const HUDOutput& output : tree->GetOffscreenOutputs().GetValues()) {
            if (!output.renderMap) continue;
            const RenderMapTarget target(m_device, *output.renderMap, RenderMapTarget::kDesiredSize);
            if (!target.IsReady() || !m_device.BeginScene(false)) continue;
            if (m_device.Draw2DBegin(true)) {
                m_device.Clear(true, false, false, GFXColor(0u));
                for (HUDElement* element : output.topLevelElements)
                    DrawTreeElement(*element, {0, 0}, {1, 1}, 1);
                m_device.Draw2DEnd();
            }
            m_device.EndScene();
        }
    }
}

bool RendererHUDManager::IsEntireScreenCovered() const {
    const auto covers = [](const HUDElement* element) {
        const bool isOpaque = element->HasFlag(HUDElement::kVisible) && element->GetOpacity() == 255 &&
                              element->backgroundColor.GetAlpha() == 255 && !element->opacityWave &&
                              element->blendMode == HUDElement::kBlendModeDefault &&
                              (!element->backgroundImage || !element->backgroundImage->HasAlpha());
        const bool isWhole = element->GetType() != HUDElement::kTypeProgress &&
                             element->shapeType == HUDElement::kShapeTypeRectangle && element->rotation == 0;
        if (!isOpaque || !isWhole) return false;
        const Vector2 center = element->GetCenter(), reach = element->GetPlacedSize() * 0.5f;
        constexpr float kEdge = 0.999f;
        return reach.x - std::abs(center.x) >= kEdge && reach.y - std::abs(center.y) >= kEdge;
    };
    return std::any_of(m_trees.begin(), m_trees.end(), [&](const HUDTree* tree) {
        const Array<HUDElement*>& elements = tree->GetTopLevelElements();
        return std::any_of(elements.begin(), elements.end(), covers);
    });
}

void RendererHUDManager::Draw(float aspectFactor) {
    const bool hasElements = std::any_of(m_trees.begin(), m_trees.end(), [](const HUDTree* tree) {
        return !tree->GetTopLevelElements().IsEmpty();
    });
    if ((!hasElements && m_texts.IsEmpty()) || !m_device.Draw2DBegin(false, aspectFactor)) return;
    for (const DrawTextQuery& query : m_texts) {
        DrawTextWithShadow({.text = query.text.GetText(),
                            .font = query.font,
                            .style = {.lineSpacing = 0.05f},
                            .min = query.min,
                            .max = query.max,
                            .alignmentH = query.alignment},
                           GFXColor(0x000000C0));
    }
    for (HUDTree* tree : m_trees) {
        for (HUDElement* element : tree->GetTopLevelElements()) DrawTreeElement(*element, {0, 0}, {1, 1}, 1);
    }
    m_device.Draw2DEnd();
}

void RendererHUDManager::DrawTreeElement(HUDElement& element, const Vector2& center, const Vector2& halfSize,
                                         float opacity) {
    if (!element.HasFlag(HUDElement::kVisible)) return;
    opacity *= element.GetOpacity() / 255.f;
    if (element.opacityWave) opacity *= element.opacityWave->Evaluate(element.GetTree().GetWaveTime());
    if (IsTransparent(opacity)) return;
    opacity = std::min(opacity, 1.f);

    const Vector2 middle = center + element.GetCenter() * halfSize;
    const Vector2 reach = element.GetPlacedSize() * halfSize * 0.5f;
    const Placement placement = {element, middle - reach, middle + reach, opacity};
    const bool isAway =
        placement.max.x < -1 || placement.min.x > 1 || placement.max.y < -1 || placement.min.y > 1;
    // Turned, it may still reach the screen.
    if (isAway && element.rotation == 0) return;

    DrawBackground(placement);
    if (element.GetType() == HUDElement::kTypeSlider) DrawBorder(placement);
    DrawContent(placement);
    if (element.GetType() != HUDElement::kTypeSlider) DrawBorder(placement);
    // What a game moves off the screen takes its children along, wherever they are.
    if (isAway) return;
    for (HUDElement* child : element.GetChildren()) DrawTreeElement(*child, middle, reach, opacity);
}

Vector2 RendererHUDManager::TurnWay(const Vector2& way, float angle) const {
    if (angle == 0) return way;
    const float x = way.x / m_device.GetAspectRatio(), cosine = std::cos(angle), sine = std::sin(angle);
    return {(x * cosine - way.y * sine) * m_device.GetAspectRatio(), x * sine + way.y * cosine};
}

void RendererHUDManager::DrawShape(const Placement& placement, GFX2DShape shape) {
    const HUDElement& element = placement.element;
    const bool isAligned = element.HasFlag(HUDElement::kAdjustedToNearestPixels);
    shape.min = isAligned ? m_device.AlignToPixels(placement.min) : placement.min;
    shape.max = isAligned ? m_device.AlignToPixels(placement.max) : placement.max;
    shape.rotation = element.rotation;
    shape.blendMode = GFX2DShape::BlendMode(element.blendMode);
    if (shape.color.GetAlpha() == 0) return;
    switch (element.shapeType) {
        case HUDElement::kShapeTypeRectangle:
            return m_device.Draw2DRectangle(shape);
        case HUDElement::kShapeTypeRoundRectangle:
            shape.cornerRadius = element.cornerRadius;
            return m_device.Draw2DRoundRectangle(shape);
        case HUDElement::kShapeTypeEllipsoid:
            return m_device.Draw2DEllipsoid(shape);
    }
}

void RendererHUDManager::DrawBackground(const Placement& placement) {
    const HUDElement& element = placement.element;
    GFX2DShape shape = {
        .color = Fade(element.backgroundColor, placement.opacity),
        .texture = element.backgroundImage,
        .textureOffset = element.backgroundImageUVOffset,
        .textureScale = element.backgroundImageUVScale,
        .clampU = element.backgroundImageAddressingModeU != HUDElement::kAddressingModeRepeat,
        .clampV = element.backgroundImageAddressingModeV != HUDElement::kAddressingModeRepeat};
    if (element.GetType() == HUDElement::kTypeProgress) {
        const float missing = 1 - element.progressValue / 255.f;
        switch (element.orientation) {
            case HUDElement::kLeftToRight:
                shape.cropRight = missing;
                break;
            case HUDElement::kRightToLeft:
                shape.cropLeft = missing;
                break;
            case HUDElement::kBottomToTop:
                shape.cropTop = missing;
                break;
            case HUDElement::kTopToBottom:
                shape.cropBottom = missing;
                break;
        }
    }
    DrawShape(placement, shape);
}

void RendererHUDManager::DrawBorder(const Placement& placement) {
    DrawShape(placement, {.filled = false, .color = Fade(placement.element.borderColor, placement.opacity)});
}

void RendererHUDManager::DrawContent(const Placement& placement) {
    const HUDElement& element = placement.element;
    switch (element.GetType()) {
        case HUDElement::kTypeButton:
        case HUDElement::kTypeLabel:
            return DrawTextWithShadow(placement, GetText(placement));
        case HUDElement::kTypeEdit:
            return DrawEdit(placement);
        case HUDElement::kTypeCheck:
            return DrawCheck(placement);
        case HUDElement::kTypeList:
            return DrawList(placement);
        case HUDElement::kTypeSlider:
            return DrawSliderThumb(placement);
        case HUDElement::kTypeMovie:
            if (!element.movie) return DrawPicture(placement, nullptr);
            return DrawPicture(placement, element.movie->GetTexture(), element.movie->GetTextureScale());
        case HUDElement::kTypeCameraView:
            if (VIDDevice* device = VIDDevice::GetInstance()) {
                if (GFXTexture* texture = device->CaptureGetTexture()) DrawPicture(placement, texture);
            }
            return;
        case HUDElement::kTypeRenderMap:
            return DrawPicture(placement, element.renderMap ? element.renderMap->GetColorTexture() : nullptr);
        case HUDElement::kTypePixelMap:
            return DrawPicture(placement, element.pixelMap ? element.pixelMap->GetTexture() : nullptr);
        case HUDElement::kTypeWebView:
            return DrawPicture(placement, element.WebViewGetTexture());
        default:  // Nothing but background, border and children.
            return;
    }
}

void RendererHUDManager::DrawPicture(const Placement& placement, GFXTexture* texture,
                                     const Vector2& textureScale) {
    DrawShape(placement, {.color = Fade(placement.element.foregroundColor, placement.opacity),
                          .texture = texture,
                          .textureScale = textureScale});
}

void RendererHUDManager::DrawSliderThumb(const Placement& placement) {
    const HUDElement& element = placement.element;
    const Vector2 size = placement.GetSize();
    const HUDElement::Area thumb = element.SliderGetThumbArea(
        size.y * Math::InvIfNotNull(size.x) * element.GetTree().GetViewportInverseAspectRatio());
    m_device.Draw2DRectangle(
        Turn<GFX2DShape>(placement, {.min = placement.GetPoint(thumb.min),
                                     .max = placement.GetPoint(thumb.max),
                                     .color = Fade(element.foregroundColor, placement.opacity),
                                     .blendMode = GFX2DShape::BlendMode(element.blendMode),
                                     .texture = element.image}));
}

GFX2DText RendererHUDManager::GetText(const Placement& placement) {
    const HUDElement& element = placement.element;
    return {.text = element.GetText().GetText(),
            .font = element.font ? element.font : element.GetTree().defaultFont,
            .style = element.GetTextStyle(),
            .min = placement.min,
            .max = placement.max,
            .rotation = element.rotation,
            .color = Fade(element.foregroundColor, placement.opacity),
            .blendMode = GFX2DShape::BlendMode(element.blendMode),
            .alignmentH = GFX2DText::Alignment(element.textAlignmentH),
            .alignmentV = GFX2DText::Alignment(element.textAlignmentV),
            .antialiased = element.HasFlag(HUDElement::kTextAntialiasing)};
}

void RendererHUDManager::DrawTextWithShadow(const Placement& placement, const GFX2DText& text) {
    const HUDElement& element = placement.element;
    DrawTextWithShadow(text, Fade(element.GetTree().defaultTextShadowColor,
                                  placement.opacity * element.foregroundColor.GetAlpha() / 255.f));
}

void RendererHUDManager::DrawTextWithShadow(const GFX2DText& text, GFXColor shadowColor) {
    if (*text.text && shadowColor.GetAlpha() > 0) {
        constexpr Vector2 kOffset = {0.003f, -0.006f};
        GFX2DText shadow = text;
        shadow.min += kOffset;
        shadow.max += kOffset;
        shadow.color = shadowColor;
        // It goes where the cursor takes the text, but the cursor itself has none.
        shadow.cursorColor = GFXColor(0u);
        shadow.selectionEnd = 0;
        m_device.Draw2DText(shadow);
    }
    if (*text.text || text.cursor != GFX2DText::kNoCursor) m_device.Draw2DText(text);
}

void RendererHUDManager::DrawEdit(const Placement& placement) {
    const HUDElement& element = placement.element;
    GFX2DText text = GetText(placement);
    uint32_t cursor = element.EditGetCursorPos();
    uint32_t selectionStart = element.EditGetSelectionStart(), selectionEnd = element.EditGetSelectionEnd();
    String stars;
    if (element.HasState(HUDElement::kSecure)) {
        // One for each character.
        const uint32_t length = element.GetText().GetLength();
        const auto count = [&](uint32_t bytes) {
            return uint32_t(std::count_if(text.text, text.text + std::min(bytes, length),
                                          [&](char c) { return !text.style.utf8 || (c & 0xC0) != 0x80; }));
        };
        for (uint32_t left = count(length); left > 0; --left) stars += '*';
        cursor = count(cursor);
        selectionStart = count(selectionStart);
        selectionEnd = count(selectionEnd);
        text.text = stars.GetText();
    }
    if (element.GetTree().GetFocusedElement() == &element) {
        m_cursorTimer.Update();
        const bool isLit = std::sin(5 * m_cursorTimer.GetElapsed()) > 0;
        text.cursor = uint16_t(cursor);
        text.cursorColor = GFXColor((text.color.value & 0xFFFFFF00) | (isLit ? 0xFF : 0));
    }
    text.selectionStart = uint16_t(selectionStart);
    text.selectionEnd = uint16_t(selectionEnd);
    DrawTextWithShadow(placement, text);
}

void RendererHUDManager::DrawCheck(const Placement& placement) {
    const HUDElement& element = placement.element;
    GFX2DText text = GetText(placement);
    GFXTexture* icon = element.HasState(HUDElement::kChecked) ? element.image : element.uncheckedImage;
    if (icon) {
        const float width = placement.GetSize().y * element.GetTree().GetViewportInverseAspectRatio();
        text.min.x += width;
        m_device.Draw2DRectangle(
            Turn<GFX2DShape>(placement, {.min = placement.min,
                                         .max = {text.min.x, placement.max.y},
                                         .color = GFX2DShape::kNeutral * GFXColor(1, 1, 1, placement.opacity),
                                         .texture = icon}));
    }
    DrawTextWithShadow(placement, Turn(placement, text));
}

}  // namespace Corvane::EngineCore
