#pragma once

#include "EngineCore/LowLevel/Core/GFXColor.h"
#include "EngineCore/LowLevel/Core/HashTable.h"
#include "EngineCore/LowLevel/Core/ScriptTarget.h"
#include "EngineCore/LowLevel/Graphics/GFXTexture.h"

namespace Corvane::EngineCore {

/// A picture that the processor draws into, and a texture that shows it. Everything that changes pixels needs
/// the lock, and does nothing without it; `Unlock` sends the picture to the texture. Row 0 is the bottom one.
class GFXPixelMap final : public Allocated<Memory::kGeneral>,
                          public Resource,
                          public ScriptTarget,
                          public GFXDeviceObject {
public:
    enum PenMode : uint8_t { kPenModeNone = 0, kPenModeSolid = 1, kPenModeBrush = 2 };
    enum FillMode : uint8_t { kFillModeNone = 0, kFillModeSolid = 1, kFillModeBrush = 2 };
    /// How a drawn colour meets the pixel below. Scripts may store any number; unknown ones draw nothing.
    enum BlendMode : uint8_t {
        kBlendModeDecal = 0,  ///< by the colour's alpha; the pixel keeps its own
        kBlendModeReplace = 1,
        kBlendModeModulate = 2,
        kBlendModeAdd = 3,
        kBlendModeDecalAddAlpha = 4,
        kBlendModeDecalSubtractAlpha = 5,
    };
    /// A colour with its bytes in the order of textures.
    struct Pixel {
        uint8_t red = 0;
        uint8_t green = 0;
        uint8_t blue = 0;
        uint8_t alpha = 0;

        Pixel() = default;
        Pixel(GFXColor color)
            : red(color.GetRed()), green(color.GetGreen()), blue(color.GetBlue()), alpha(color.GetAlpha()) {}
        operator GFXColor() const { return GFXColor::FromBytes(red, green, blue, alpha); }
    };
    struct Brush {
        uint16_t width = 0;
        uint16_t height = 0;
        /// The pixel of the brush that lands on the drawn point.
        uint16_t originX = 0;
        uint16_t originY = 0;
        Array<Pixel> pixels;
    };

    static Ref<GFXPixelMap> Create();

    uint16_t GetWidth() const { return m_width; }
    uint16_t GetHeight() const { return m_height; }
    GFXTexture* GetTexture() const { return m_texture; }
    const Array<Pixel>& GetPixels() const { return m_pixels; }
    /// For plug-ins, which write into the pixels on their own between a lock and its end.
    Pixel* SharePixels();

    /// Of a map or a brush: a file of a few bytes could ask for gigabytes.
    static constexpr uint32_t kMaxPixels = 4096 * 4096;
    /// Leaves transparent black. False, without a change, when the device has no such texture.
    bool Resize(uint16_t width, uint16_t height);
    /// False while the texture does not fit the picture.
    bool Lock();
    void Unlock();

    /// Store colours as they are. Pixels outside the map are ignored.
    void SetPixel(uint16_t x, uint16_t y, GFXColor color);
    void SetPixels(const Pixel* block, uint16_t width, uint16_t height);
    void SetPixels(const Pixel* image) { SetPixels(image, m_width, m_height); }

    // These draw with the pen, a rectangle's inside with the fill settings. Points outside the map move to
    // its edge.

    void DrawPoint(uint16_t x, uint16_t y);
    void DrawLine(uint16_t x1, uint16_t y1, uint16_t x2, uint16_t y2);
    void DrawRectangle(uint16_t x1, uint16_t y1, uint16_t x2, uint16_t y2);

    PenMode penMode = kPenModeSolid;
    FillMode fillMode = kFillModeNone;
    BlendMode blendMode = kBlendModeDecal;
    GFXColor penColor{0xFFFFFFFF};
    GFXColor fillColor{0xFFFFFFFF};
    String penBrush;
    String fillBrush;

    // Brushes, which need no lock. A new one replaces that of the same name.

    const StringHashTable<Brush>& GetBrushes() const { return m_brushes; }
    /// Transparent black; null without a name or memory.
    Brush* CreateEmptyBrush(const String& name, uint16_t width, uint16_t height);
    /// Copies the map's pixels, those of both corners included.
    bool CreateBrushFromRectangle(const String& name, uint16_t x1, uint16_t y1, uint16_t x2, uint16_t y2);
    /// Reads the image file of a texture.
    bool CreateBrushFromTexture(const String& name, const String& textureName);
    void DestroyBrush(const String& name) { m_brushes.Remove(name); }
    /// Stays inside the brush.
    void SetBrushOrigin(const String& name, uint16_t x, uint16_t y);

    // Filters.

    static constexpr uint16_t kMaxFilterRadius = 255;
    /// Each pixel becomes the weighted sum of those around it: 2 * radius + 1 rows of as many weights.
    void ApplyCustomKernel(uint16_t radius, const float* weights);
    void ApplyFilterSharpen();
    void ApplyFilterLaplace();
    void ApplyFilterBox(uint16_t radius);

    // Files. Both encoders append to the file, and leave the map unlocked.

    bool EncodeToTGA(Buffer* file) { return Encode(".tga", *file); }
    bool EncodeToJPG(Buffer* file) { return Encode(".jpg", *file); }
    /// Puts the picture into the cache, as a TGA file unless the name ends with ".jpg". A texture of that
    /// name shows it as soon as the file is decoded.
    bool SaveToTexture(const String& name);

    /// The file knows the size, not the pixels.
    bool Load() override;
    bool Save() override;

    void FreeDeviceData() override {}
    /// The texture is there again, but without the picture.
    bool AllocDeviceData(bool upload) override;

private:
    /// Appends to the file, whose name tells its format.
    bool Encode(const String& fileName, Buffer& file);

    /// Both corners belong to it.
    struct Rectangle {
        uint32_t minX;
        uint32_t minY;
        uint32_t maxX;
        uint32_t maxY;
    };

    GFXPixelMap();

    bool IsTextureReady() const;
    void Upload();
    /// The rectangle between two points that are moved into the map.
    Rectangle GetRectangle(uint32_t x1, uint32_t y1, uint32_t x2, uint32_t y2) const;
    void WritePixel(uint32_t x, uint32_t y, GFXColor color);
    void StampBrush(uint32_t x, uint32_t y, const Brush& brush);
    void FillRectangle(const Rectangle& area);

    /// Only kept for the file.
    uint32_t m_storedFlags = 0;
    uint16_t m_width = 0;
    uint16_t m_height = 0;
    bool m_locked = false;
    bool m_isShared = false;
    /// Pixels have changed since the last upload.
    bool m_needsUpload = false;
    const Ref<GFXTexture> m_texture;
    Array<Pixel> m_pixels;
    StringHashTable<Brush> m_brushes;
};

}  // namespace Corvane::EngineCore
