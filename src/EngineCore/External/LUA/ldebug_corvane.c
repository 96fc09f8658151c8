// Lua's error reporting with the engine's own position text: run-time errors name the handler, state or
// function of the AI model in which they happen. Lua builds the position in one place of ldebug.c, which the
// macro below redirects.

#include <string.h>

#include "lobject.h"

// Scripts are compiled under names such as "Player_Handler_onInit". Changes `chunk`.
static const char* PushErrorPosition(lua_State* L, char* chunk, int line, const char* message) {
    static const struct {
        const char *marker, *format;
    } kinds[] = {
        {"_Function", "[Function] %s.%s (line %d): %s"},
        {"_Handler", "[Handler] %s.%s (line %d): %s"},
        {"_State", "[State] %s.%s (line %d): %s"},
    };
    static const char prefix[] = "[string \"";

    // Only chunks compiled from a text in memory have the prefix, those from a file are named without it.
    if (strncmp(chunk, prefix, sizeof(prefix) - 1) == 0) chunk += sizeof(prefix) - 1;

    for (size_t i = 0; i < sizeof(kinds) / sizeof(kinds[0]); ++i) {
        char* const marker = strstr(chunk, kinds[i].marker);
        if (!marker) continue;

        char* member = marker + strlen(kinds[i].marker);
        if (*member) ++member;
        member[strcspn(member, "\"")] = '\0';
        *marker = '\0';
        return luaO_pushfstring(L, kinds[i].format, chunk, member, line, message);
    }
    return luaO_pushfstring(L, "%s (Line %d): %s", chunk, line, message);
}

#define luaO_pushfstring(L, format, chunk, line, message) PushErrorPosition(L, chunk, line, message)
#include "ldebug.c"
