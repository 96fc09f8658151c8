#pragma once

namespace Corvane::Testing {

/// Lets time pass at once for this thread and its steady clock, until the end of the object's life.
class TimeLeap {
public:
    explicit TimeLeap(double seconds) : m_seconds(seconds) { Add(seconds); }
    TimeLeap(const TimeLeap&) = delete;
    TimeLeap& operator=(const TimeLeap&) = delete;
    ~TimeLeap() { Add(-m_seconds); }

private:
    static void Add(double seconds);

    const double m_seconds;
};

}  // namespace Corvane::Testing
