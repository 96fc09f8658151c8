#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

namespace Corvane::Host {

/// A camera that sends pictures, from when it is opened until its end.
class Camera {
public:
    enum Format : uint8_t {
        kYUY2,   ///< four bytes for two pixels: their brightness, and the colour that they share
        kBGR24,  ///< blue comes first
        kRGB16,  ///< 5, 6 and 5 bits, with red in the highest
        kJPEG,
    };
    struct Picture {
        const uint8_t* data = nullptr;
        uint32_t size = 0;
    };

    /// What people call them. The index of a name is the camera's.
    static std::vector<std::string> GetNames();
    /// Takes the size and the rate that come nearest. Null, with the reason, when the camera is away, busy or
    /// not for this user.
    static std::unique_ptr<Camera> Open(uint32_t index, uint32_t width, uint32_t height, uint32_t rate,
                                        std::string& fault);
    Camera(const Camera&) = delete;
    Camera& operator=(const Camera&) = delete;
    ~Camera();

    Format GetFormat() const { return m_format; }
    uint32_t GetWidth() const { return m_width; }
    uint32_t GetHeight() const { return m_height; }
    /// The bytes from one row to the next, but for JPEG.
    uint32_t GetRowSize() const { return m_rowSize; }

    /// Waits a moment for the next picture, which lasts until the next call; without one it is empty. The top
    /// row comes first. False, with the reason, when there will be no more.
    bool Read(Picture& picture, std::string& fault);

private:
    struct Buffer {
        void* data;
        uint32_t size;
    };
    static constexpr uint32_t kNone = ~0u;

    explicit Camera(int file) : m_file(file) {}
    bool SetFormat(uint32_t width, uint32_t height);
    void SetRate(uint32_t rate) const;
    bool Start();

    const int m_file;
    Format m_format = kYUY2;
    uint32_t m_width = 0;
    uint32_t m_height = 0;
    uint32_t m_rowSize = 0;
    std::vector<Buffer> m_buffers;
    /// That of the last picture, which the camera waits for.
    uint32_t m_heldBuffer = kNone;
};

}  // namespace Corvane::Host
