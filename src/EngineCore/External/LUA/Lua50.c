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
    const ptrdiff_t top = savestack(L, L->top);
    const int status = luaD_pcall(L, code, data, top, 0);
    L->top = restorestack(L, top);
    return status;
}

const char* lua_caughterror(lua_State* L) {
    // The error lies where the stack began when it was caught.
    return ttisstring(L->top) ? svalue(L->top) : NULL;
}

void* lua_tolightuserdata(lua_State* L, int position) {
    const TValue* value = L->base + position - 1;
    return value < L->top && ttislightuserdata(value) ? pvalue(value) : NULL;
}

static void push(lua_State* L, const TValue* value) {
    setobj2s(L, L->top, value);
    ++L->top;
}

// The characters of a text lie right behind its header.
static TString* getkey(const char* text) {
    return (TString*)text - 1;
}

void lua_rawgetfield(lua_State* L, const char* name) {
    push(L, luaH_getstr(hvalue(L->top - 1), getkey(name)));
}

void lua_pushglobaltable(lua_State* L, const void* table, const char* name) {
    Table* globals = hvalue(gt(L));
    TValue value;
    sethvalue(L, &value, (Table*)table);
    push(L, &value);
    setobj2t(L, luaH_setstr(L, globals, getkey(name)), &value);
    luaC_barriert(L, globals, &value);
}
