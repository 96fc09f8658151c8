#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>

namespace Corvane::EngineCore {

template <typename Signature>
class SharedCallback;

/// A function that threads may call at once, even from within, and that may be replaced meanwhile: no lock is
/// held while it runs.
template <typename Result, typename... Parameters>
class SharedCallback<Result(Parameters...)> {
public:
    using Function = std::function<Result(Parameters...)>;

    /// When this returns, no other thread is inside the old function any more.
    void Set(Function function) {
        auto held = function ? std::make_shared<Held>(std::move(function)) : nullptr;
        std::unique_lock lock(m_mutex);
        m_held.swap(held);
        if (held) m_left.wait(lock, [&] { return held->callCount == CountOwnCalls(*held); });
    }
    /// Without a function the result is a neutral one.
    Result operator()(Parameters... parameters) {
        const Call call(*this);
        return call.held ? call.held->function(std::forward<Parameters>(parameters)...) : Result();
    }
    /// Whether this thread is inside the function.
    bool IsInside() const {
        const Call* call = s_innermostCall;
        while (call && &call->callback != this) call = call->outer;
        return call;
    }

private:
    struct Held {
        explicit Held(Function&& newFunction) : function(std::move(newFunction)) {}
        const Function function;
        uint32_t callCount = 0;
    };
    struct Call {
        explicit Call(SharedCallback& owner) : callback(owner), outer(s_innermostCall) {
            std::lock_guard lock(callback.m_mutex);
            held = callback.m_held;
            if (held) ++held->callCount;
            s_innermostCall = this;
        }
        ~Call() {
            s_innermostCall = outer;
            if (!held) return;
            std::lock_guard lock(callback.m_mutex);
            --held->callCount;
            callback.m_left.notify_all();
        }
        SharedCallback& callback;
        const Call* const outer;
        std::shared_ptr<Held> held;
    };

    static uint32_t CountOwnCalls(const Held& held) {
        uint32_t count = 0;
        for (const Call* call = s_innermostCall; call; call = call->outer) count += call->held.get() == &held;
        return count;
    }

    static inline constinit thread_local const Call* s_innermostCall = nullptr;

    std::mutex m_mutex;
    std::condition_variable m_left;
    std::shared_ptr<Held> m_held;
};

}  // namespace Corvane::EngineCore
