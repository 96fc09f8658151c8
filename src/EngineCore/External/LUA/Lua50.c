#include "ldo.h"
#include "lgc.h"
#include "lstate.h"
#include "lstring.h"
#include "ltable.h"
#include "lua.h"

int lua_getgcthreshold(lua_State* L) {
    return (int)(G(L)->GCthreshold >> 10);
}

void lua_setgcthreshold(lua_State* L, int kilobytes) {
    const lu_mem bytes = (lu_mem)kilobytes << 10;
    if (bytes <= G(L)->totalbytes)
        luaC_fullgc(L);
    else
        G(L)->GCthreshold = bytes;
}

int lua_protect(lua_State* L, void (*code)(lua_State*, void*), void* data) {
    return luaD_pcall(L, code, data, savestack(L, L->top), 0);
}

static void push(lua_State* L, const TValue* value) {
    setobj2s(L, L->top, value);
    ++L->top;
}

void lua_rawgetfield(lua_State* L, const char* name) {
    push(L, luaH_getstr(hvalue(L->top - 1), luaS_new(L, name)));
}

void lua_pushglobalref(lua_State* L, int value, int name) {
    Table* registry = hvalue(registry(L));
    Table* globals = hvalue(gt(L));
    push(L, luaH_getnum(registry, value));
    setobj2t(L, luaH_setstr(L, globals, rawtsvalue(luaH_getnum(registry, name))), L->top - 1);
    luaC_barriert(L, globals, L->top - 1);
}
