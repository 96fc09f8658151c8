// Instructions for the scripts that Lua 5.0 has compiled. Lua's interpreter includes them among its own,
// Lua50Chunk.cpp writes them, and ldebug_corvane.c checks their registers.

case OP_FORLOOP50: {
    // What is counted up is the variable itself, the same one in every round. Behind it are limit and step.
    const TValue *limit = ra + 1, *step = ra + 2;
    if (!ttisnumber(ra) || !ttisnumber(limit) || !ttisnumber(step)) {
        L->savedpc = pc;
        if (!ttisnumber(ra)) luaG_runerror(L, LUA_QL("for") " initial value must be a number");
        if (!tonumber(limit, ra + 1)) luaG_runerror(L, LUA_QL("for") " limit must be a number");
        if (!tonumber(step, ra + 2)) luaG_runerror(L, LUA_QL("for") " step must be a number");
    }
    lua_Number next = luai_numadd(nvalue(ra), nvalue(step));
    if (luai_numlt(0, nvalue(step)) ? luai_numle(next, nvalue(limit)) : luai_numle(nvalue(limit), next)) {
        setnvalue(ra, next);
        dojump(L, pc, GETARG_sBx(i));
    }
    continue;
}
case OP_TFORLOOP50: {
    // The variables are the same ones in every round, too. The generator gets the first. It is called behind all
    // registers, where there is room for as many results as there are variables.
    const int count = GETARG_C(i);
    if (ttistable(ra)) {
        setobjs2s(L, ra + 1, ra);
        setobj2s(L, ra, luaH_getstr(hvalue(gt(L)), luaS_newliteral(L, "next")));
    }
    Protect(luaD_checkstack(L, count + 3));
    ra = RA(i);
    for (int n = 0; n < 3; ++n) setobjs2s(L, L->top++, ra + n);
    Protect(luaD_call(L, L->top - 3, count));
    L->top = L->ci->top;
    ra = RA(i) + 2;
    for (int n = 0; n < count; ++n) setobjs2s(L, ra + n, L->top + n);
    if (!ttisnil(ra)) dojump(L, pc, GETARG_sBx(*pc));
    ++pc;
    continue;
}
case OP_SETLIST50:
case OP_SETLISTO50: {
    // Lists are filled in groups of 32. Bx is the index of the group's last value, from 0. An open group goes
    // on to the end of the stack.
    const int start = GETARG_Bx(i) & ~31;
    int count = GETARG_Bx(i) - start + 1;
    if (GET_OPCODE(i) == OP_SETLISTO50) {
        count = cast_int(L->top - ra) - 1;
        L->top = L->ci->top;
    }
    runtime_check(L, ttistable(ra));
    Table* list = hvalue(ra);
    if (start + count > list->sizearray) luaH_resizearray(L, list, start + count);
    for (; count > 0; --count) {
        setobj2t(L, luaH_setnum(L, list, start + count), ra + count);
        luaC_barriert(L, list, ra + count);
    }
    continue;
}
