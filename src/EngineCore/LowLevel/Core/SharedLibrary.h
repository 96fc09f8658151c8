#pragma once

#include <utility>

namespace Corvane::EngineCore {

/// A dynamically loaded library; closed with the object.
class SharedLibrary {
public:
    SharedLibrary() = default;
    SharedLibrary(SharedLibrary&& other) noexcept : m_handle(std::exchange(other.m_handle, nullptr)) {}
    SharedLibrary& operator=(SharedLibrary&& other) noexcept {
        std::swap(m_handle, other.m_handle);
        return *this;
    }
    ~SharedLibrary() { Close(); }

    bool Open(const char* path);
    void Close();
    bool IsOpen() const { return m_handle != nullptr; }
    /// The symbol's address, or null.
    void* GetSymbol(const char* name) const;
    /// Gives a pointer to a function its value. False when there is none of that name.
    template <typename Function>
    bool Find(const char* name, Function*& function) const {
        function = reinterpret_cast<Function*>(GetSymbol(name));
        return function != nullptr;
    }

private:
    void* m_handle = nullptr;
};

}  // namespace Corvane::EngineCore
