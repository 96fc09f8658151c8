// Lua's debug support with two changes, made by macros around the file itself:
// - Run-time errors name the handler, state or function of the AI model in which they happen. Lua builds the
//   position in one place, which is redirected.
// - Lua's check of compiled code lets some code pass that crashes the interpreter; a second check follows it.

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
#define luaG_checkcode luaG_checkcode51
// Code of Lua 5.0 has two registers more than its compiler has given it.
#undef MAXSTACK
#define MAXSTACK 252
#include "ldebug.c"
#undef luaG_checkcode

void lua_pushplace(lua_State* L) {
    lua_Debug ar;
    int level = 0;
    // Functions of C have no place, and one that has ended with a call has none any more.
    while (lua_getstack(L, level, &ar) && lua_getinfo(L, "Sl", &ar) && ar.currentline < 0) ++level;
    if (lua_getstack(L, level, &ar))
        PushErrorPosition(L, ar.short_src, ar.currentline, "");
    else
        lua_pushliteral(L, "");
}

// Names and texts that are missing from a damaged chunk are null.
static int HasItsTexts(const Proto* f) {
    int i;
    for (i = 0; i < f->sizek; ++i) {
        if (ttisstring(&f->k[i]) && !f->k[i].value.gc) return 0;
    }
    for (i = 0; i < f->sizelocvars; ++i) {
        if (!f->locvars[i].varname) return 0;
    }
    for (i = 0; i < f->sizeupvalues; ++i) {
        if (!f->upvalues[i]) return 0;
    }
    // Error messages look every upvalue up, unless the names were left out.
    return f->sizeupvalues == f->nups || f->sizeupvalues == 0;
}

// After a call with an open number of results, or an open list of arguments, the stack ends behind them. The
// instruction that takes them must find its function below that end.
static int TakesWhatIsThere(Instruction open, Instruction next) {
    const OpCode op = GET_OPCODE(next);
    return (op != OP_CALL && op != OP_TAILCALL) || GETARG_A(next) < GETARG_A(open);
}

static int IsSound(const Proto* f, int pc) {
    const Instruction i = f->code[pc];
    const int a = GETARG_A(i), b = GETARG_B(i), c = GETARG_C(i);
    switch (GET_OPCODE(i)) {
        case OP_LOADBOOL:
            // Everything but 0 skips an instruction; Lua has checked the place behind it for 1 only.
            return c <= 1;
        case OP_NEWTABLE:
            // Sizes are floating-point bytes; larger ones than these don't fit in an int.
            return b < 28 << 3 && c < 28 << 3;
        case OP_CALL:
            return c != 0 || TakesWhatIsThere(i, f->code[pc + 1]);
        case OP_VARARG:
            return b != 0 || TakesWhatIsThere(i, f->code[pc + 1]);
        case OP_TAILCALL:
            return c == 0 && TakesWhatIsThere(i, f->code[pc + 1]);
        case OP_FORLOOP50:
            return a + 2 < f->maxstacksize;
        case OP_TFORLOOP50:
            return c > 0 && a + 1 + c < f->maxstacksize;
        case OP_SETLIST50:
            return a + GETARG_Bx(i) % 32 + 1 < f->maxstacksize;
        default:
            return 1;
    }
}

int luaG_checkcode(const Proto* f) {
    int pc;
    if (!HasItsTexts(f) || !luaG_checkcode51(f)) return 0;
    for (pc = 0; pc < f->sizecode; ++pc) {
        if (!IsSound(f, pc)) return 0;
        // The word behind this instruction is the number of the list's next part.
        if (GET_OPCODE(f->code[pc]) == OP_SETLIST && GETARG_C(f->code[pc]) == 0) {
            ++pc;
            if (f->code[pc] == 0 || f->code[pc] > MAX_INT / LFIELDS_PER_FLUSH - 1) return 0;
        }
    }
    return 1;
}
