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

private:
    void* m_handle = nullptr;
};

}  // namespace Corvane::EngineCore
