// Lua's string library, which keeps its functions to itself: Lua50.h offers some of them one by one.

#include "lstrlib.c"

#include "lstate.h"

// Long patterns would fill the machine's stack. Lua counts its own calls and forgets them after an error.
static const char* match(MatchState* ms, const char* s, const char* p) {
    const char* end;
    if (ms->L->nCcalls >= LUAI_MAXCCALLS) luaL_error(ms->L, "pattern too complex");
    ++ms->L->nCcalls;
    end = match_items(ms, s, p);
    --ms->L->nCcalls;
    return end;
}

#define OFFER(name, function) \
    int lua_string_##name(lua_State* L) { \
        return function(L); \
    }

OFFER(len, str_len)
OFFER(sub, str_sub)
OFFER(char, str_char)
OFFER(rep, str_rep)
OFFER(byte, str_byte)
OFFER(dump, str_dump)
OFFER(find, str_find)
OFFER(gfind, gmatch)
OFFER(gsub, str_gsub)
