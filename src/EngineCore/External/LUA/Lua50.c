#include "lgc.h"
#include "lstate.h"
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
