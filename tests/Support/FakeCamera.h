#pragma once

#include <linux/videodev2.h>

#include <cstdint>
#include <deque>
#include <string>

namespace Corvane::Testing {

/// The only camera of the machine, for as long as it lives. What the program asks the kernel about cameras
/// ends here; the functions are wrapped in FakeCamera.cpp.
class FakeCamera {
public:
    /// The code is one of the kernel's, such as `V4L2_PIX_FMT_YUYV`.
    FakeCamera(uint32_t code, uint32_t width, uint32_t height, uint32_t rowSize = 0);
    FakeCamera(const FakeCamera&) = delete;
    FakeCamera& operator=(const FakeCamera&) = delete;
    ~FakeCamera();

    /// Films this from now on.
    void Show(const std::string& picture);
    /// Every call fails from now on, with a number such as `EBUSY`; 0 ends that.
    void Fail(int fault);
    bool IsFilming();
    /// Pictures a second that were asked for.
    uint32_t GetRate();

private:
    friend struct CameraCalls;

    static constexpr uint32_t kBufferSize = 1 << 20;

    v4l2_pix_format m_format = {};
    std::string m_picture;
    int m_fault = 0;
    bool m_isFilming = false;
    uint32_t m_rate = 0;
    std::deque<uint32_t> m_buffers;
};

}  // namespace Corvane::Testing
