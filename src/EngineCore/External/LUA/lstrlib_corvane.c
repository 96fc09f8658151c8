// Lua's string library, which keeps its functions to itself: Lua50.h offers some of them one by one.

#include "lstrlib.c"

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
