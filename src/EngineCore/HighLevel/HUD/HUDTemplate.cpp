#include "EngineCore/HighLevel/HUD/HUDTemplate.h"

#include "EngineCore/LowLevel/Core/Log.h"
#include "EngineCore/LowLevel/Resource/ResourceFactory.h"

namespace Corvane::EngineCore {

namespace {

constexpr uint8_t kVersion = 12;
/// A component whose name is taken gets zeros behind it. Only damaged files need more.
constexpr uint32_t kMostAddedZeros = 100;

struct ResourceKind {
    Resource::Type type;
    const char* name;
};
template <typename T>
constexpr ResourceKind kKind = {Resource::kTexture, "texture"};
template <>
constexpr ResourceKind kKind<GFXFont> = {Resource::kFont, "font"};
template <>
constexpr ResourceKind kKind<GFXMovie> = {Resource::kMovie, "movie"};
template <>
constexpr ResourceKind kKind<GFXRenderMap> = {Resource::kRenderMap, "rendermap"};
template <>
constexpr ResourceKind kKind<GFXPixelMap> = {Resource::kPixelMap, "pixelmap"};

/// Calls a function for the fields that a component's record has behind its name and type, in their order.
template <typename Visit>
void VisitFields(HUDTemplate::ElementDesc& element, uint8_t version, Visit visit) {
    const auto fields = [&](auto&... field) { (visit(field), ...); };
    const auto fieldsSince = [&](uint8_t first, auto&... field) {
        if (version >= first) fields(field...);
    };
    const auto textStyle = [&] {
        fields(element.textHeight, element.textLetterSpacing);
        fieldsSince(8, element.textLineSpacing);
        fields(element.textCase);
        fieldsSince(11, element.textEncoding);
        fieldsSince(12, element.textDirection);
    };
    const auto text = [&] {
        fields(element.text);
        textStyle();
        fields(element.textAlignmentH, element.textAlignmentV);
    };

    float reserved = 0;
    fields(element.parent, element.flags);
    fieldsSince(5, element.origin);
    fields(element.position, element.size, element.rotation, reserved, element.opacity, element.fillMode);
    fieldsSince(7, element.blendMode);
    fields(element.shapeType, element.zOrder);
    fieldsSince(4, element.cornerRadius);
    fields(element.backgroundColor, element.foregroundColor, element.borderColor, element.backgroundImage);
    fieldsSince(11, element.backgroundImageUVOffset, element.backgroundImageUVScale,
                element.backgroundImageAddressingModeU, element.backgroundImageAddressingModeV);
    fieldsSince(2, element.onGainFocus, element.onLoseFocus, element.onMouseEnter, element.onMouseLeave);

    // The states of lists and edits are stored one bit lower.
    uint8_t states = element.stateFlags >> 1;
    switch (element.type) {
        case HUDProperties::kTypeLabel:
            text();
            fieldsSince(1, element.font);
            break;
        case HUDProperties::kTypeEdit:
            fieldsSince(12, states);
            text();
            fieldsSince(1, element.font, element.typeAction2);
            break;
        case HUDProperties::kTypeButton:
            text();
            fieldsSince(1, element.font);
            fieldsSince(3, element.typeAction1);
            fieldsSince(1, element.typeAction2);
            break;
        case HUDProperties::kTypeCheck:
            fieldsSince(12, element.checkFlags);
            text();
            fields(element.font, element.typeAction1, element.typeAction2, element.image,
                   element.uncheckedImage);
            break;
        case HUDProperties::kTypeProgress:
            fields(element.progressValue, element.orientation);
            break;
        case HUDProperties::kTypeSlider:
            fields(element.orientation, element.sliderRangeMin, element.sliderRangeMax, element.sliderValue,
                   element.typeAction2, element.image);
            break;
        case HUDProperties::kTypeMovie:
            fields(element.movie);
            break;
        case HUDProperties::kTypeRenderMap:
            fields(element.renderMap);
            break;
        case HUDProperties::kTypePixelMap:
            fields(element.pixelMap);
            break;
        case HUDProperties::kTypeList:
            fields(states);
            textStyle();
            fields(element.listTextLeftMargin, element.listTextRightMargin, element.font, element.typeAction1,
                   element.listItemsHeight);
            fieldsSince(6, element.listItemsBackgroundImage, element.listItemsBackgroundImageSelected,
                        element.listItemsBackgroundColorOdd, element.listItemsBackgroundColorEven,
                        element.listItemsBackgroundColorSelected, element.listItemsForegroundColorSelected,
                        element.listScrollBarBackgroundColor, element.listScrollBarForegroundColor,
                        element.listScrollBarArrowColor, element.listScrollBarArrowTopImage,
                        element.listScrollBarArrowBottomImage, element.listScrollBarBackgroundTopImage,
                        element.listScrollBarBackgroundMiddleImage,
                        element.listScrollBarBackgroundBottomImage, element.listScrollBarForegroundTopImage,
                        element.listScrollBarForegroundMiddleImage,
                        element.listScrollBarForegroundBottomImage);
            fieldsSince(10, element.listVScrollBarWidth, element.listVScrollBarArrowsHeight);
            break;
        default:
            break;
    }
    element.stateFlags = uint8_t(states << 1);
}

template <typename T>
void ReadField(File& file, T& field) {
    file >> field;
}
template <typename T>
void ReadField(File& file, Ref<T>& resource) {
    String name;
    file >> name;
    if (name.IsEmpty()) return;
    resource = Resource::GetFactory()->GetReferenced<T>(kKind<T>.type, name);
    if (!resource) Log::WarningF(Log::kLoadSave, "Could not load %s : '%s'", kKind<T>.name, name.GetText());
}

template <typename T>
void WriteField(File& file, const T& field) {
    file << field;
}
template <typename T>
void WriteField(File& file, const Ref<T>& resource) {
    file << (resource ? resource->GetNameForSave() : String());
}

/// A section with a count and, for each member, its name and what a function writes.
template <typename Count, typename T, typename Write>
void WriteMembers(File& file, const StringHashTable<T>& members, Write write) {
    file.BeginWriteSection();
    file << Count(members.GetCount());
    for (uint32_t i = 0; i < members.GetCount(); ++i) {
        file << members.GetKeyAt(i);
        write(members.GetValueAt(i));
    }
    file.EndWriteSection();
}

template <typename Count, typename Read>
void ReadMembers(File& file, Read read) {
    file.BeginReadSection();
    Count count;
    file >> count;
    for (; count > 0 && !file.HasOverrun(); --count) {
        String name;
        file >> name;
        read(name);
    }
    file.EndReadSection();
}

}  // namespace

Ref<HUDTemplate> HUDTemplate::Create() {
    return TakeNew(new HUDTemplate, "hud template");
}

HUDTemplate::HUDTemplate() : Resource(kHUDTemplate) {
    SetFlag(kCanBeSaved, true);
}

template <typename T>
T* HUDTemplate::CreateMember(StringHashTable<T>& members, const String& name) {
    if (name.IsEmpty() || !members.AddEmpty(name)) return nullptr;
    SetFlag(kModified, true);
    return members.Get(name);
}

template <typename T>
bool HUDTemplate::RemoveMember(StringHashTable<T>& members, const String& name) {
    if (!members.Remove(name)) return false;
    SetFlag(kModified, true);
    return true;
}

HUDTemplate::ElementDesc* HUDTemplate::CreateElement(const String& name, HUDProperties::Type type) {
    std::shared_ptr<const ElementDesc>* member = CreateMember(elementDescs, name);
    if (!member) return nullptr;
    const auto element = std::make_shared<ElementDesc>();
    element->type = type;
    *member = element;
    return element.get();
}

HUDTemplate::ActionDesc* HUDTemplate::CreateAction(const String& name) {
    return CreateMember(actionDescs, name);
}

HUDTemplate::TimerDesc* HUDTemplate::CreateTimer(const String& name) {
    return CreateMember(timerDescs, name);
}

bool HUDTemplate::RemoveElement(String name) {
    if (!RemoveMember(elementDescs, name)) return false;
    for (uint32_t i = elementDescs.GetCount(); i-- > 0;) {
        // One that goes takes others with it.
        if (i < elementDescs.GetCount() && elementDescs.GetValueAt(i)->parent == name)
            RemoveElement(elementDescs.GetKeyAt(i));
    }
    return true;
}

bool HUDTemplate::RemoveAction(const String& name) {
    return RemoveMember(actionDescs, name);
}

bool HUDTemplate::RemoveTimer(const String& name) {
    return RemoveMember(timerDescs, name);
}

bool HUDTemplate::SearchReferencedResources(uint32_t type, ResourceRefs& refs, bool onlyModified) const {
    bool hasFound = false;
    const auto add = [&](const Resource* resource) {
        if (!resource) return;
        hasFound |= resource->AddReference(type, refs, onlyModified);
        hasFound |= resource->SearchReferencedResources(type, refs, onlyModified);
    };
    for (const std::shared_ptr<const ElementDesc>& description : elementDescs.GetValues()) {
        ElementDesc element = *description;
        VisitFields(element, kVersion, [&]<typename T>(const T& field) {
            if constexpr (std::is_convertible_v<T, const Resource*>) add(field);
        });
    }
    return hasFound;
}

bool HUDTemplate::Save() {
    File file;
    if (!OpenForSaveAndSaveHeader(file, kVersion)) return false;
    file.BeginWriteSection();
    file << initialAction;
    file.EndWriteSection();

    WriteMembers<uint32_t>(file, elementDescs, [&](const std::shared_ptr<const ElementDesc>& description) {
        ElementDesc element = *description;
        if (!elementDescs.Contains(element.parent)) element.parent.Empty();
        file << element.type;
        VisitFields(element, kVersion, [&file](const auto& field) { WriteField(file, field); });
    });
    WriteMembers<uint16_t>(file, actionDescs, [&file](const ActionDesc& action) {
        file << uint16_t(action.commands.GetCount());
        for (const String& command : action.commands) file << command;
        file << action.note;
    });
    WriteMembers<uint16_t>(file, timerDescs,
                           [&file](const TimerDesc& timer) { file << timer.period << timer.action; });
    if (!file.Close()) return false;
    SetFlag(kModified, false);
    return true;
}

bool HUDTemplate::Load() {
    File file;
    uint8_t version;
    if (!OpenForLoadAndCheckHeader(file, version, kVersion)) return false;
    elementDescs.RemoveAll(true);
    actionDescs.RemoveAll(true);
    timerDescs.RemoveAll(true);
    file.BeginReadSection();
    file >> initialAction;
    file.EndReadSection();

    ReadMembers<uint32_t>(file, [&](String& name) {
        const auto element = std::make_shared<ElementDesc>();
        file >> element->type;
        VisitFields(*element, version, [&file](auto& field) { ReadField(file, field); });
        for (uint32_t i = 0; i < kMostAddedZeros && (name.IsEmpty() || elementDescs.Contains(name)); ++i)
            name += '0';
        elementDescs.Add(name, element);
    });
    ReadMembers<uint16_t>(file, [&](const String& name) {
        uint16_t commandCount;
        ActionDesc action;
        file >> commandCount;
        for (; commandCount > 0 && !file.HasOverrun(); --commandCount) {
            String command;
            file >> command;
            if (!command.IsEmpty()) action.commands.Add(command);
        }
        if (version >= 9) file >> action.note;
        if (!name.IsEmpty()) actionDescs.Add(name, action);
    });
    ReadMembers<uint16_t>(file, [&](const String& name) {
        TimerDesc timer;
        file >> timer.period >> timer.action;
        if (!name.IsEmpty()) timerDescs.Add(name, timer);
    });
    SetFlag(kModified, false);
    return !file.HasOverrun();
}

}  // namespace Corvane::EngineCore
