#include "tests/Support/FakeCamera.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>
#include <cstdarg>
#include <cstring>
#include <mutex>

namespace Corvane::Testing {

namespace {

constexpr char kDevices[] = "/dev/video";
constexpr uint32_t kBufferCount = 3;
/// Guards the camera and all that it knows.
std::mutex s_mutex;
FakeCamera* s_camera = nullptr;

}  // namespace

FakeCamera::FakeCamera(uint32_t code, uint32_t width, uint32_t height, uint32_t rowSize) {
    m_format.width = width;
    m_format.height = height;
    m_format.pixelformat = code;
    m_format.bytesperline = rowSize;
    std::lock_guard lock(s_mutex);
    s_camera = this;
}

FakeCamera::~FakeCamera() {
    std::lock_guard lock(s_mutex);
    s_camera = nullptr;
}

void FakeCamera::Show(const std::string& picture) {
    std::lock_guard lock(s_mutex);
    m_picture = picture;
}

void FakeCamera::Fail(int fault) {
    std::lock_guard lock(s_mutex);
    m_fault = fault;
}

bool FakeCamera::IsFilming() {
    std::lock_guard lock(s_mutex);
    return m_isFilming;
}

uint32_t FakeCamera::GetRate() {
    std::lock_guard lock(s_mutex);
    return m_rate;
}

struct CameraCalls {
    /// A file in memory has room for the pictures, and waits for nobody.
    static int Open(const char* path) {
        std::lock_guard lock(s_mutex);
        if (!s_camera || std::strcmp(path, "/dev/video0") != 0) {
            errno = ENOENT;
            return -1;
        }
        const int file = memfd_create("camera", MFD_CLOEXEC);
        return ftruncate(file, kBufferCount * FakeCamera::kBufferSize) == 0 ? file : -1;
    }

    /// False when it isn't for cameras.
    static bool Control(int file, unsigned long request, void* argument, int& result) {
        std::lock_guard lock(s_mutex);
        if (!s_camera) return false;
        FakeCamera& camera = *s_camera;
        auto* buffer = static_cast<v4l2_buffer*>(argument);
        result = 0;
        switch (request) {
            case VIDIOC_QUERYCAP: {
                auto& abilities = *static_cast<v4l2_capability*>(argument);
                std::strcpy(reinterpret_cast<char*>(abilities.card), "Test camera");
                abilities.capabilities = V4L2_CAP_DEVICE_CAPS;
                abilities.device_caps = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;
                return true;
            }
            case VIDIOC_S_FMT:
                static_cast<v4l2_format*>(argument)->fmt.pix = camera.m_format;
                break;
            case VIDIOC_S_PARM:
                camera.m_rate =
                    static_cast<v4l2_streamparm*>(argument)->parm.capture.timeperframe.denominator;
                break;
            case VIDIOC_REQBUFS:
                static_cast<v4l2_requestbuffers*>(argument)->count = kBufferCount;
                break;
            case VIDIOC_QUERYBUF:
                buffer->length = FakeCamera::kBufferSize;
                buffer->m.offset = buffer->index * FakeCamera::kBufferSize;
                break;
            case VIDIOC_QBUF:
                camera.m_buffers.push_back(buffer->index);
                break;
            case VIDIOC_DQBUF:
                if (camera.m_buffers.empty() || camera.m_picture.empty()) {
                    errno = EAGAIN;
                    result = -1;
                    break;
                }
                buffer->index = camera.m_buffers.front();
                camera.m_buffers.pop_front();
                buffer->bytesused = uint32_t(camera.m_picture.size());
                if (pwrite(file, camera.m_picture.data(), camera.m_picture.size(),
                           off_t(buffer->index) * FakeCamera::kBufferSize) < 0)
                    result = -1;
                break;
            case VIDIOC_STREAMON:
                camera.m_isFilming = true;
                break;
            case VIDIOC_STREAMOFF:
                camera.m_isFilming = false;
                camera.m_buffers.clear();
                return true;
            default:
                return false;
        }
        if (camera.m_fault) {
            errno = camera.m_fault;
            result = -1;
        }
        return true;
    }
};

}  // namespace Corvane::Testing

// The program's own definitions come before the library's, which are the next ones.

extern "C" [[gnu::visibility("default")]] int open(const char* path, int flags, ...) {
    using namespace Corvane::Testing;
    static const auto next = reinterpret_cast<decltype(&open)>(dlsym(RTLD_NEXT, "open"));
    if (std::strncmp(path, kDevices, std::strlen(kDevices)) == 0) return CameraCalls::Open(path);
    va_list arguments;
    va_start(arguments, flags);
    const bool hasMode = flags & O_CREAT || (flags & O_TMPFILE) == O_TMPFILE;
    const mode_t mode = hasMode ? va_arg(arguments, mode_t) : 0;
    va_end(arguments);
    return next(path, flags, mode);
}

extern "C" [[gnu::visibility("default")]] int ioctl(int file, unsigned long request, ...) noexcept {
    static const auto next = reinterpret_cast<decltype(&ioctl)>(dlsym(RTLD_NEXT, "ioctl"));
    va_list arguments;
    va_start(arguments, request);
    void* argument = va_arg(arguments, void*);
    va_end(arguments);
    int result;
    const bool isOurs = Corvane::Testing::CameraCalls::Control(file, request, argument, result);
    return isOurs ? result : next(file, request, argument);
}
