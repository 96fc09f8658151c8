#include "EngineCore/HighLevel/HUD/HUDElement.h"

#include <algorithm>

#include "EngineCore/HighLevel/HUD/HUDTree.h"
#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Core/Math.h"
#include "EngineCore/LowLevel/Video/VIDDevice.h"
#include "EngineCore/LowLevel/Video/WEBBrowser.h"

namespace Corvane::EngineCore {

namespace {

/// Of the components that lie in each other, itself included.
uint32_t CountLevels(const HUDElement& element) {
    uint32_t below = 0;
    for (const HUDElement* child : element.GetChildren()) below = std::max(below, CountLevels(*child));
    return below + 1;
}

}  // namespace

HUDElement::HUDElement(HUDTree& tree, Type newType) : HUDMember(tree) {
    type = newType;
    switch (type) {
        case kTypeContainer:
            flags |= kActive;
            break;
        case kTypeList:
            m_listColumns.AddEmpty();
            [[fallthrough]];
        case kTypeButton:
        case kTypeEdit:
        case kTypeSlider:
        case kTypeCheck:
            flags |= kActive | kCanTakeFocus;
            break;
        case kTypeCameraView:
            m_usesCamera = VIDDevice::GetInstance() && VIDDevice::GetInstance()->CaptureToTextureAddRef();
            break;
        case kTypeWebView: {
            WEBBrowser* browser = WEBBrowser::GetInstance();
            uint16_t instance;
            if (!browser || !browser->CreateInstance(instance, 512, 512)) break;
            m_webViewInstance = instance;
            browser->OpenURL(instance, "about:blank");
            break;
        }
        default:
            break;
    }
}

HUDElement::~HUDElement() {
    if (m_usesCamera && VIDDevice::GetInstance()) VIDDevice::GetInstance()->CaptureToTextureRelease();
    if (m_webViewInstance && WEBBrowser::GetInstance())
        WEBBrowser::GetInstance()->DestroyInstance(*m_webViewInstance);
}

GFXTexture* HUDElement::WebViewGetTexture() const {
    const bool hasPage = m_webViewInstance && WEBBrowser::GetInstance();
    return hasPage ? WEBBrowser::GetInstance()->GetTexture(*m_webViewInstance) : nullptr;
}

void HUDElement::LoseFocus() {
    if (GetTree().GetFocusedElement() == this) GetTree().SetFocusedElement(nullptr);
}

void HUDElement::SetFlag(Flags flag, bool value) {
    flags = value ? flags | flag : flags & ~flag;
    if (!value && flag & (kVisible | kActive)) LoseFocus();
}

void HUDElement::SetSize(const Vector2& newSize) {
    size = newSize;
    if (size == Vector2()) LoseFocus();
}

void HUDElement::SetOpacity(uint8_t newOpacity) {
    opacity = newOpacity;
    if (opacity == 0) LoseFocus();
}

void HUDElement::SetZOrder(uint8_t newZOrder) {
    if (zOrder == newZOrder) return;
    zOrder = newZOrder;
    GetTree().UpdateOrder(this);
}

void HUDElement::SetProperties(const HUDProperties& properties) {
    const uint32_t focusFlag = flags & kCanTakeFocus;
    HUDProperties::operator=(properties);
    flags = (flags & ~kCanTakeFocus) | focusFlag;
    GetTree().UpdateOrder(this);
    text.Empty();
    SetText(properties.text);
    SliderSetValue(sliderValue);
}

bool HUDElement::ContainerAddChild(HUDElement* child) {
    if (type != kTypeContainer) {
        Log::Warning(Log::kGeneral, "Trying to add a child to an element that is not a container");
        return false;
    }
    if (child->m_parent == this || &child->GetTree() != &GetTree()) return false;
    uint32_t levels = CountLevels(*child);
    for (const HUDElement* container = this; container; container = container->m_parent, ++levels) {
        if (container == child) return false;
    }
    // Each takes a piece of the stack when it is drawn.
    constexpr uint32_t kMostLevels = 256;
    if (levels > kMostLevels) {
        Log::Warning(Log::kGeneral, "Trying to put too many containers into each other");
        return false;
    }
    GetTree().Detach(child);
    child->m_parent = this;
    GetTree().AddInOrder(m_children, child);
    return true;
}

float HUDElement::GetAspectFactor() const {
    float factor = 1;
    for (const HUDElement* element = this; element; element = element->m_parent) {
        factor *= element->size.y * Math::InvIfNotNull(element->size.x);
        // Its width already counts in units of the screen's height.
        if (element->HasFlag(kAspectInvariant)) return factor * GetTree().GetViewportAspectRatio();
    }
    return factor;
}

Vector2 HUDElement::GetPlacedSize() const {
    if (!HasFlag(kAspectInvariant)) return size;
    const float factor = m_parent ? m_parent->GetAspectFactor() : 1;
    return {size.x * GetTree().GetViewportInverseAspectRatio() * factor, size.y};
}

Vector2 HUDElement::GetCenter() const {
    // From the position, in halves of the box.
    static constexpr Vector2 kOffsets[] = {{0, 0},  {1, 0},   {-1, 0}, {0, -1}, {0, 1},
                                           {1, -1}, {-1, -1}, {1, 1},  {-1, 1}};
    const Vector2& offset = kOffsets[origin < std::size(kOffsets) ? origin : kOriginCenter];
    return position + offset * GetPlacedSize() * 0.5f;
}

HUDElement::Mapping HUDElement::GetMappingToScreen() const {
    Mapping mapping{{0, 0}, {1, 1}};
    for (const HUDElement* element = this; element; element = element->m_parent) {
        const Vector2 half = element->GetPlacedSize() * 0.5f;
        mapping.offset = element->GetCenter() + mapping.offset * half;
        mapping.scale = mapping.scale * half;
    }
    return mapping;
}

Vector2 HUDElement::LocalToGlobal(const Vector2& local) const {
    const Mapping mapping = GetMappingToScreen();
    return mapping.offset + local * mapping.scale;
}

Vector2 HUDElement::GlobalToLocal(const Vector2& global) const {
    const Mapping mapping = GetMappingToScreen();
    const Vector2 inverse(Math::InvIfNotNull(mapping.scale.x), Math::InvIfNotNull(mapping.scale.y));
    return (global - mapping.offset) * inverse;
}

Vector2 HUDElement::GetPositionInParent(const Vector2& global) const {
    return m_parent ? m_parent->GlobalToLocal(global) : global;
}

void HUDElement::MatchElementScreenSpacePoint(const HUDElement& target, const Vector2& point) {
    if (&target.GetTree() == &GetTree()) position = GetPositionInParent(target.LocalToGlobal(point));
}

Vector2 HUDElement::GetMatchingSize(const HUDElement& target) const {
    if (&target.GetTree() != &GetTree()) return size;
    return GetPositionInParent(target.LocalToGlobal({1, 1})) -
           GetPositionInParent(target.LocalToGlobal({-1, -1}));
}

void HUDElement::MatchElementScreenSpaceWidth(const HUDElement& target) {
    SetSize({GetMatchingSize(target).x, size.y});
}

void HUDElement::MatchElementScreenSpaceHeight(const HUDElement& target) {
    SetSize({size.x, GetMatchingSize(target).y});
}

void HUDElement::SliderSetValue(int value) {
    // The range may stand the wrong way round; its start then counts.
    sliderValue = int16_t(std::max<int>(std::min<int>(value, sliderRangeMax), sliderRangeMin));
}

HUDElement::Area HUDElement::SliderGetThumbArea(float aspect) const {
    const int range = sliderRangeMax - sliderRangeMin;
    // Scripts set the range after the value, too.
    float t = range ? Math::Saturate(float(sliderValue - sliderRangeMin) / float(range)) : 0;
    if (orientation == kRightToLeft || orientation == kTopToBottom) t = 1 - t;
    if (orientation <= kRightToLeft) return {{t * (1 - aspect), 0}, {t * (1 - aspect) + aspect, 1}};
    if (orientation > kTopToBottom) return {{0, 0}, {1, 1}};
    const float height = Math::InvIfNotNull(aspect);
    return {{0, t * (1 - height)}, {1, t * (1 - height) + height}};
}

}  // namespace Corvane::EngineCore
