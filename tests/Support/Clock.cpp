#include "tests/Support/Clock.h"

#include <dlfcn.h>

#include <cmath>
#include <ctime>

namespace Corvane::Testing {

namespace {

thread_local long s_nanoseconds = 0;

}  // namespace

void TimeLeap::Add(double seconds) {
    s_nanoseconds += std::lround(seconds * 1e9);
}

}  // namespace Corvane::Testing

/// The program's own definition comes before the library's, which is the next one.
extern "C" [[gnu::visibility("default")]] int clock_gettime(clockid_t clock, timespec* time) noexcept {
    static const auto next = reinterpret_cast<decltype(&clock_gettime)>(dlsym(RTLD_NEXT, "clock_gettime"));
    const int result = next(clock, time);
    if (clock != CLOCK_MONOTONIC) return result;
    constexpr long kSecond = 1'000'000'000;
    const long nanoseconds = time->tv_nsec + Corvane::Testing::s_nanoseconds;
    time->tv_sec += nanoseconds / kSecond;
    time->tv_nsec = nanoseconds % kSecond;
    return result;
}
