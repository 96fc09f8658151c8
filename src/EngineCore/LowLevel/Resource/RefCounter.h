#pragma once

#include <cstdint>
#include <utility>

namespace Corvane::EngineCore {

/// Base of reference-counted objects. The count starts at 1 and belongs to the main thread.
class RefCounter {
public:
    RefCounter(const RefCounter&) = delete;
    RefCounter& operator=(const RefCounter&) = delete;

    void AddRef() { ++m_refCount; }
    uint32_t GetRefCount() const { return m_refCount; }
    /// Destroys the object when the last reference goes.
    virtual void Release() {
        if (--m_refCount == 0) delete this;
    }

protected:
    RefCounter() = default;
    virtual ~RefCounter() = default;

private:
    uint32_t m_refCount = 1;
};

/// Holds one reference. Assigning a pointer adds a reference and releases the old one; `Adopt` takes over a
/// reference that the caller has.
template <typename T>
class Ref {
public:
    Ref() = default;
    Ref(T* object) : m_object(object) {
        if (m_object) m_object->AddRef();
    }
    Ref(const Ref& other) : Ref(other.m_object) {}
    Ref(Ref&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~Ref() {
        if (m_object) m_object->Release();
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(m_object, other.m_object);
        return *this;
    }

    static Ref Adopt(T* object) {
        Ref ref;
        ref.m_object = object;
        return ref;
    }

    /// Gives its reference to the caller.
    T* Detach() { return std::exchange(m_object, nullptr); }

    T* Get() const { return m_object; }
    operator T*() const { return m_object; }
    T* operator->() const { return m_object; }

private:
    T* m_object = nullptr;
};

}  // namespace Corvane::EngineCore
