#pragma once

#include "EngineCore/LowLevel/Core/Array.h"

namespace Corvane::EngineCore {

/// Base of the classes whose objects scripts and plug-ins hold by handle. When such an object goes, its
/// handles name nothing.
///
/// To join, a class derives from this, and has its line among the `kHandleKind` of ScriptTypes.h. Its objects
/// stay where they are: an `Array` of them would move them, one of pointers to them doesn't.
class ScriptTarget {
public:
    ScriptTarget() = default;
    /// Handles stay with the object that they were made for.
    ScriptTarget(const ScriptTarget&) {}
    ScriptTarget& operator=(const ScriptTarget&) { return *this; }

    /// Also called for an object that is gone for scripts while the engine still refers to it.
    void InvalidateHandles() {
        if (m_newestHandle) ForgetHandles();
    }

protected:
    ~ScriptTarget() { InvalidateHandles(); }

private:
    friend struct Handle;

    void ForgetHandles();

    /// May be one of an earlier call into scripts, whose handles are gone.
    uint32_t m_newestHandle = 0;
};

/// What a script or plug-in holds in place of an object of the engine: its index, counted from 1, in one
/// list. The list is emptied when the outermost call into scripts returns.
struct Handle {
    enum Kind : uint32_t {
        kObject = 2,
        kUser = 3,
        kScene = 4,
        kHUDComponent = 5,
        kHUDAction = 6,
        kHUDTimer = 7,
        kTable = 8,
        kServer = 9,
        kSession = 10,
        kHashTable = 11,
        kXMLObject = 12,
        kXMLElement = 13,
        kXMLAttribute = 14,
        kPixelMap = 15,
        kMesh = 16,
    };

    /// A new handle, even for null. 0 without memory.
    static uint32_t Create(Kind kind, ScriptTarget* target);
    /// Servers and sessions are known by identifiers, which may name nothing any more.
    static uint32_t Create(Kind kind, uint32_t identifier);
    /// Null when the handle is none, or names nothing.
    static const Handle* Get(uint32_t handle) {
        // Handle 0 becomes the largest index.
        const uint32_t index = handle - 1;
        return index < s_handles.GetCount() && s_handles[index].identifier ? &s_handles[index] : nullptr;
    }
    static void RemoveAll(bool freeStorage = false) { s_handles.RemoveAll(freeStorage); }

    Kind kind;
    uint32_t older;  ///< the next older handle of the same target, or 0
    union {
        ScriptTarget* target;
        uintptr_t identifier;
    };

private:
    friend class ScriptTarget;

    static bool IsTo(uint32_t handle, const ScriptTarget* target) {
        const Handle* found = Get(handle);
        return found && found->target == target;
    }

    static inline Array<Handle, Memory::kAI> s_handles;
};

}  // namespace Corvane::EngineCore
