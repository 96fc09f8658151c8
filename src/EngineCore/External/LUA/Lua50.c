#include "ldo.h"
#include "lgc.h"
#include "lmem.h"
#include "lstate.h"
#include "lstring.h"
#include "ltable.h"
#include "lua.h"

int lua_getgcthreshold(lua_State* L) {
    return (int)(G(L)->GCthreshold >> 10);
}

// At the end of a collection Lua takes a new table for its texts when the old one has become too large, and
// raises an error without memory for it. This makes the old one half as long where it is.
static void halvetexts(lua_State* L) {
    stringtable* texts = &G(L)->strt;
    const int size = texts->size / 2;
    for (int i = 0; i < size; ++i) {
        GCObject** end = &texts->hash[i];
        while (*end) end = &(*end)->gch.next;
        *end = texts->hash[size + i];
    }
    luaM_reallocvector(L, texts->hash, texts->size, size, GCObject*);
    texts->size = size;
}

static void collect(lua_State* L, void* data) {
    (void)data;
    luaC_fullgc(L);
}

void lua_setgcthreshold(lua_State* L, int kilobytes) {
    const lu_mem bytes = (lu_mem)kilobytes << 10;
    if (bytes > G(L)->totalbytes)
        G(L)->GCthreshold = bytes;
    else
        while (luaD_rawrunprotected(L, collect, NULL) != 0) halvetexts(L);
}

int lua_protect(lua_State* L, void (*code)(lua_State*, void*), void* data) {
    const ptrdiff_t top = savestack(L, L->top);
    const int status = luaD_pcall(L, code, data, top, 0);
    L->top = restorestack(L, top);
    return status;
}

void lua_pushcaughterror(lua_State* L) {
    // It lies where the stack began when it was caught.
    ++L->top;
}

void lua_memoryerror(lua_State* L) {
    luaD_throw(L, LUA_ERRMEM);
}

int lua_jumpsleft = 1;
static lua_Hook watch;

void lua_watchlongruns(lua_Hook hook) {
    watch = hook;
}

static void callwatch(lua_State* L, lua_Debug* ar) {
    lua_sethook(L, NULL, 0, 0);
    // When a script catches the error that this raises, the next one comes with its next jump, also in its
    // error handler: that runs before Lua has left this hook.
    lua_jumpsleft = 1;
    L->allowhook = 1;
    watch(L, ar);
    lua_jumpsleft = 1 << 16;
}

// Lua's own hooks would slow every instruction down. So one is set for the next instruction only.
void lua_noticelongrun(lua_State* L) {
    lua_jumpsleft = 1 << 16;
    if (watch && !lua_gethook(L)) lua_sethook(L, callwatch, LUA_MASKCOUNT, 1);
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
