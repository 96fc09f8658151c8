#include "EngineCore/HighLevel/Scene/SceneSettings.h"

#include "EngineCore/HighLevel/Scene/StoredTexture.h"

namespace Corvane::EngineCore {

namespace {

/// Reads or writes one section, so that its fields are listed once for both.
class Section {
public:
    /// Files have the section since `firstVersion`, at first with these fields.
    template <typename... Fields>
    Section(File& file, uint8_t version, bool isSaving, uint8_t firstVersion, Fields&&... fields)
        : m_file(file), m_version(version), m_isSaving(isSaving) {
        if (version < firstVersion) return;
        m_isOpen = isSaving ? file.BeginWriteSection() : file.BeginReadSection();
        Since(firstVersion, fields...);
    }
    ~Section() {
        if (!m_isOpen) return;
        if (m_isSaving)
            m_file.EndWriteSection();
        else
            m_file.EndReadSection();
    }

    template <typename... Fields>
    Section& Since(uint8_t version, Fields&&... fields) {
        if (m_isOpen && m_version >= version) (Transfer(fields), ...);
        return *this;
    }

private:
    template <typename Field>
    void Transfer(Field& field) {
        if (m_isSaving) m_file << field;
        // What an empty section doesn't hold stays as it is.
        else if (m_file.GetBytesLeft() > 0)
            m_file >> field;
    }

    File& m_file;
    const uint8_t m_version;
    const bool m_isSaving;
    bool m_isOpen = false;
};

}  // namespace

void SceneSettings::TransferLook(File& file, uint8_t version, bool isSaving) {
    const auto section = [&](uint8_t firstVersion, auto&&... fields) {
        return Section(file, version, isSaving, firstVersion, fields...);
    };
    section(10, screenSizes.unused[2], screenSizes.unused[1])
        .Since(14, screenSizes.shadowCasterMin, screenSizes.unused[0])
        .Since(26, screenSizes.perPixelLightingMin, screenSizes.specularLightingMin)
        .Since(26, screenSizes.specularLightingFade, screenSizes.normalMappingMin)
        .Since(27, screenSizes.normalMappingFade)
        .Since(28, shadows.fadeDistance, shadows.maxDistance);
    section(1, fog.density, fog.color).Since(21, fog.flags, fog.height);
    section(17, levels.master, levels.red, levels.green, levels.blue);
    section(17, saturation.master, saturation.red, saturation.green, saturation.blue);
    float unused = 1;
    section(32, contrast, unused, unused);
    float motionBlur = bloom.motionBlur;
    section(13, bloom.exposure, bloom.threshold, bloom.kernelSize)
        .Since(15, bloom.coloring)
        .Since(25, motionBlur);
    bloom.motionBlur = motionBlur;
    section(20, monochrome.master, monochrome.red, monochrome.green, monochrome.blue);
    for (DepthEffect* effect : {&ambientOcclusion, &depthOutline})
        section(29, effect->master, effect->red, effect->green, effect->blue, effect->distance);
    section(2, ambientColor);
    section(3, background.color)
        .Since(11, StoredTexture{background.texture, "Could not load texture"})
        .Since(23, background.uvOffset, background.uvScale);
    const auto face = [this](SkyBox::Face face) {
        return StoredTexture{skyBox.textures[face], "Could not load skybox texture"};
    };
    section(19, skyBox.color, face(SkyBox::kNegativeX), face(SkyBox::kNegativeY), face(SkyBox::kNegativeZ),
            face(SkyBox::kPositiveX), face(SkyBox::kPositiveY), face(SkyBox::kPositiveZ));
}

void SceneSettings::TransferShadows(File& file, uint8_t version, bool isSaving) {
    Section(file, version, isSaving, 4, shadows.ambientColor).Since(34, shadows.normalAttenuation);
}

void SceneSettings::Clear() {
    constexpr GFXColor kGrey(0x808080FF);
    fog = {.color = kGrey};
    bloom = {};
    levels = {};
    saturation = {};
    monochrome = {};
    colorGrading = {};
    ambientColor = kGrey;
    background.color = GFXColor(0x8C808CFF);
    background.texture = nullptr;
    skyBox = {};
    shadows = {.ambientColor = kGrey};
    screenSizes = {};
}

}  // namespace Corvane::EngineCore
