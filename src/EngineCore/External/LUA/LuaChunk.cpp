#include "EngineCore/External/LUA/LuaChunk.h"

#include <cstdint>
#include <cstring>
#include <functional>

#include "EngineCore/External/LUA/Lua50.h"
#include "EngineCore/External/LUA/Lua50Chunk.h"

extern "C" {
#include <lundump.h>
}

namespace Corvane::EngineCore {

namespace {

/// Steps over the parts of a chunk, in the order in which Lua writes them.
class ChunkReader {
public:
    ChunkReader(const void* data, size_t size) : m_data(static_cast<const char*>(data)), m_left(size) {}

    bool IsAtEnd() const { return m_left == 0; }

    bool SkipHeader() {
        char header[LUAC_HEADERSIZE];
        luaU_header(header);
        return m_left >= sizeof(header) && std::memcmp(m_data, header, sizeof(header)) == 0 &&
               Skip(sizeof(header));
    }

    bool SkipFunction(int depth = 0) {
        // Two line numbers, then the counts of upvalues and parameters, the kind and the stack's size.
        return depth < LUAI_MAXCCALLS && SkipText() && Skip(2 * sizeof(int) + 4) &&
               SkipArray(sizeof(Instruction)) && SkipEach(&ChunkReader::SkipConstant) &&
               SkipEach([depth](ChunkReader& reader) { return reader.SkipFunction(depth + 1); }) &&
               SkipArray(sizeof(int)) && SkipEach(&ChunkReader::SkipLocalVariable) &&
               SkipEach(&ChunkReader::SkipText);
    }

private:
    template <typename T>
    bool Read(T& value) {
        if (m_left < sizeof(value)) return false;
        std::memcpy(&value, m_data, sizeof(value));
        return Skip(sizeof(value));
    }
    bool Skip(size_t size) {
        if (size > m_left) return false;
        m_data += size;
        m_left -= size;
        return true;
    }
    bool SkipText() {
        size_t size;
        return Read(size) && Skip(size);
    }
    bool SkipArray(size_t elementSize) {
        int count;
        return Read(count) && count >= 0 && Skip(size_t(count) * elementSize);
    }
    template <typename SkipOne>
    bool SkipEach(SkipOne skipOne) {
        int count;
        if (!Read(count) || count < 0) return false;
        while (count > 0 && std::invoke(skipOne, *this)) --count;
        return count == 0;
    }
    bool SkipConstant() {
        char type;
        if (!Read(type)) return false;
        switch (type) {
            case LUA_TNIL:
                return true;
            case LUA_TBOOLEAN:
                return Skip(1);
            case LUA_TNUMBER:
                return Skip(sizeof(lua_Number));
            case LUA_TSTRING:
                return SkipText();
            default:
                return false;
        }
    }
    bool SkipLocalVariable() { return SkipText() && Skip(2 * sizeof(int)); }

    const char* m_data;
    size_t m_left;
};

}  // namespace

bool IsIntactLuaChunk(const void* data, size_t size) {
    ChunkReader reader(data, size);
    return reader.SkipHeader() && reader.SkipFunction() && reader.IsAtEnd();
}

bool LoadLuaChunk(lua_State* lua, const void* data, size_t size, const char* name) {
    constexpr int kDamaged = -1;
    int status = kDamaged;
    {
        std::string translated;
        if (TranslateLua50Chunk(data, size, translated)) {
            data = translated.data();
            size = translated.size();
        }
        if (IsIntactLuaChunk(data, size))
            status = luaL_loadbuffer(lua, static_cast<const char*>(data), size, name);
    }
    // Lua leaves this function at once when there is no memory for the message.
    if (status == kDamaged) lua_pushfstring(lua, "%s is damaged", name);
    return status == 0;
}

}  // namespace Corvane::EngineCore
