#include "Platform/Host/Camera.h"

#include <fcntl.h>
#include <linux/videodev2.h>
#include <poll.h>
#include <sys/ioctl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

namespace Corvane::Host {

namespace {

/// A signal may end any call before its time.
template <typename Argument>
bool Ask(int file, unsigned long request, Argument& argument) {
    int result;
    do {
        result = ioctl(file, request, &argument);
    } while (result < 0 && errno == EINTR);
    return result >= 0;
}

int OpenDevice(const std::string& path) {
    return open(path.c_str(), O_RDWR | O_NONBLOCK | O_CLOEXEC);
}

struct Device {
    std::string path;
    std::string name;
};

/// Other things have such files, too: receivers, decoders, and what a camera tells beside its pictures.
std::vector<Device> FindDevices() {
    constexpr int kMostDevices = 64;
    constexpr uint32_t kNeeded = V4L2_CAP_VIDEO_CAPTURE | V4L2_CAP_STREAMING;

    std::vector<Device> devices;
    for (int i = 0; i < kMostDevices; ++i) {
        const std::string path = "/dev/video" + std::to_string(i);
        const int file = OpenDevice(path);
        if (file < 0) {
            // Whoever wants one that is not for this user is to hear why.
            if (errno != ENOENT) devices.push_back({path, path});
            continue;
        }
        v4l2_capability abilities = {};
        if (Ask(file, VIDIOC_QUERYCAP, abilities)) {
            const bool hasOwn = abilities.capabilities & V4L2_CAP_DEVICE_CAPS;
            const uint32_t flags = hasOwn ? abilities.device_caps : abilities.capabilities;
            const auto* name = reinterpret_cast<const char*>(abilities.card);
            if ((flags & kNeeded) == kNeeded)
                devices.push_back({path, std::string(name, strnlen(name, sizeof(abilities.card)))});
        }
        close(file);
    }
    return devices;
}

}  // namespace

std::vector<std::string> Camera::GetNames() {
    std::vector<std::string> names;
    for (const Device& device : FindDevices()) names.push_back(device.name);
    return names;
}

std::unique_ptr<Camera> Camera::Open(uint32_t index, uint32_t width, uint32_t height, uint32_t rate,
                                     std::string& fault) {
    const std::vector<Device> devices = FindDevices();
    errno = ENODEV;
    const int file = index < devices.size() ? OpenDevice(devices[index].path) : -1;
    std::unique_ptr<Camera> camera(file < 0 ? nullptr : new Camera(file));
    if (camera && camera->SetFormat(width, height)) {
        camera->SetRate(rate);
        if (camera->Start()) return camera;
    }
    fault = std::strerror(errno);
    return nullptr;
}

bool Camera::SetFormat(uint32_t width, uint32_t height) {
    struct Row {
        uint32_t code;
        Format format;
        uint32_t bytesPerPixel;
    };
    static constexpr Row kRows[] = {
        {V4L2_PIX_FMT_YUYV, kYUY2, 2},  {V4L2_PIX_FMT_BGR24, kBGR24, 3}, {V4L2_PIX_FMT_RGB565, kRGB16, 2},
        {V4L2_PIX_FMT_MJPEG, kJPEG, 0}, {V4L2_PIX_FMT_JPEG, kJPEG, 0},
    };
    // Many cables are too slow for large pictures as they are.
    std::vector<Row> rows(std::begin(kRows), std::end(kRows));
    if (width * height > 640 * 480) std::reverse(rows.begin(), rows.end());

    for (const Row& row : rows) {
        v4l2_format format = {};
        format.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
        format.fmt.pix.width = width;
        format.fmt.pix.height = height;
        format.fmt.pix.pixelformat = row.code;
        format.fmt.pix.field = V4L2_FIELD_ANY;
        if (!Ask(m_file, VIDIOC_S_FMT, format)) {
            if (errno == EINVAL) continue;
            return false;
        }
        // The driver answers with what it has instead.
        const v4l2_pix_format& given = format.fmt.pix;
        if (given.pixelformat != row.code) continue;
        m_format = row.format;
        // Two pixels share their colour.
        m_width = row.format == kYUY2 ? given.width & ~1u : given.width;
        m_height = given.height;
        m_rowSize = std::max(given.bytesperline, given.width * row.bytesPerPixel);
        return true;
    }
    errno = ENOTSUP;
    return false;
}

void Camera::SetRate(uint32_t rate) const {
    v4l2_streamparm parameters = {};
    parameters.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    parameters.parm.capture.timeperframe = {1, rate};
    // Some have only one.
    Ask(m_file, VIDIOC_S_PARM, parameters);
}

bool Camera::Start() {
    v4l2_requestbuffers request = {};
    request.count = 4;
    request.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    request.memory = V4L2_MEMORY_MMAP;
    if (!Ask(m_file, VIDIOC_REQBUFS, request)) return false;

    for (uint32_t i = 0; i < request.count; ++i) {
        v4l2_buffer buffer = {};
        buffer.index = i;
        buffer.type = request.type;
        buffer.memory = request.memory;
        if (!Ask(m_file, VIDIOC_QUERYBUF, buffer)) return false;
        void* data = mmap(nullptr, buffer.length, PROT_READ, MAP_SHARED, m_file, off_t(buffer.m.offset));
        if (data == MAP_FAILED) return false;
        m_buffers.push_back({data, buffer.length});
        if (!Ask(m_file, VIDIOC_QBUF, buffer)) return false;
    }
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    return Ask(m_file, VIDIOC_STREAMON, type);
}

Camera::~Camera() {
    int type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    Ask(m_file, VIDIOC_STREAMOFF, type);
    for (const Buffer& buffer : m_buffers) munmap(buffer.data, buffer.size);
    close(m_file);
}

bool Camera::Read(Picture& picture, std::string& fault) {
    constexpr int kMilliseconds = 20;

    picture = {};
    v4l2_buffer buffer = {};
    buffer.type = V4L2_BUF_TYPE_VIDEO_CAPTURE;
    buffer.memory = V4L2_MEMORY_MMAP;
    buffer.index = m_heldBuffer;
    bool works = m_heldBuffer == kNone || Ask(m_file, VIDIOC_QBUF, buffer);
    m_heldBuffer = kNone;
    pollfd event = {m_file, POLLIN, 0};
    if (works && poll(&event, 1, kMilliseconds) > 0) {
        works = Ask(m_file, VIDIOC_DQBUF, buffer);
        if (works && buffer.index < m_buffers.size()) {
            m_heldBuffer = buffer.index;
            const Buffer& held = m_buffers[buffer.index];
            // What has come damaged isn't shown.
            if (!(buffer.flags & V4L2_BUF_FLAG_ERROR))
                picture = {static_cast<const uint8_t*>(held.data), std::min(buffer.bytesused, held.size)};
        }
        works = works || errno == EAGAIN;
    }
    if (!works) fault = std::strerror(errno);
    return works;
}

}  // namespace Corvane::Host
