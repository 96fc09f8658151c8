# Lua 5.1.5 with 32-bit float numbers, built from the distribution's source package. Its source is fetched
# and prepared once per user; all build folders share it.

set(luaArchiveName lua5.1_5.1.5.orig.tar.gz)
set(luaArchiveHash 2640fc56a795f29d28ef15e13c34a47e223960b0240e8cb0a82d9b0738695333)

if(NOT "$ENV{XDG_CACHE_HOME}" STREQUAL "")
    set(corvaneCache "$ENV{XDG_CACHE_HOME}/corvane")
elseif(NOT "$ENV{HOME}" STREQUAL "")
    set(corvaneCache "$ENV{HOME}/.cache/corvane")
else()
    set(corvaneCache "${CMAKE_BINARY_DIR}")
endif()
set(CORVANE_CACHE "${corvaneCache}" CACHE PATH "Folder for what is fetched once")

# The folder's name changes with this recipe, so an older one is never taken for it.
file(SHA256 "${CMAKE_CURRENT_LIST_FILE}" luaRecipe)
string(SUBSTRING "${luaRecipe}" 0 12 luaRecipe)
set(luaFolder "${CORVANE_CACHE}/lua-5.1.5-${luaRecipe}")

# Replaces text that must be there: an edit that no longer applies stops the build.
function(corvane_edit file old new)
    file(READ "${file}" text)
    string(FIND "${text}" "${old}" position)
    if(position EQUAL -1)
        message(FATAL_ERROR "Can't edit ${file}: it does not contain \"${old}\".")
    endif()
    string(REPLACE "${old}" "${new}" text "${text}")
    file(WRITE "${file}" "${text}")
endfunction()

function(corvane_fetch_lua archive)
    if(NOT EXISTS "${archive}")
        message(STATUS "Fetching the source of Lua")
        execute_process(COMMAND "${CMAKE_SOURCE_DIR}/scripts/fetch-lua" "${archive}"
            RESULT_VARIABLE result OUTPUT_VARIABLE output ERROR_VARIABLE output)
        if(NOT result EQUAL 0)
            message(FATAL_ERROR "${output}\nCould not fetch the source of Lua 5.1.5. Check the network and "
                "run it again, or put ${luaArchiveName} there by hand: ${archive}")
        endif()
    endif()
    file(SHA256 "${archive}" hash)
    if(NOT hash STREQUAL luaArchiveHash)
        message(FATAL_ERROR "${archive} is not the expected source of Lua 5.1.5. Delete it and run it again.")
    endif()
endfunction()

function(corvane_prepare_lua)
    set(archive "${CORVANE_CACHE}/${luaArchiveName}")
    corvane_fetch_lua("${archive}")

    # Several builds may do this at once: each prepares a copy of its own, the first one to finish counts.
    string(RANDOM LENGTH 8 name)
    set(copy "${luaFolder}.${name}")
    set(source "${copy}/lua-5.1.5/src")
    file(ARCHIVE_EXTRACT INPUT "${archive}" DESTINATION "${copy}")

    # Numbers are 32-bit floats.
    set(config "${source}/luaconf.h")
    corvane_edit("${config}" "#define LUA_NUMBER_DOUBLE\n" "")
    corvane_edit("${config}" "#define LUA_NUMBER\tdouble" "#define LUA_NUMBER\tfloat")
    corvane_edit("${config}" "#define LUA_NUMBER_SCAN\t\t\"%lf\"" "#define LUA_NUMBER_SCAN\t\t\"%f\"")
    corvane_edit("${config}" "#define LUA_NUMBER_FMT\t\t\"%.14g\"" "#define LUA_NUMBER_FMT\t\t\"%g\"")
    corvane_edit("${config}" "strtod((s), (p))" "strtof((s), (p))")
    # Most are whole, and written faster as such. What is left looks different: -0, and "1e+06".
    corvane_edit("${config}" "sprintf((s), LUA_NUMBER_FMT, (n))" "((n) != 0 && (n) > -1e6f && (n) < 1e6f \\
    && (n) == (int)(n) ? sprintf((s), \"%d\", (int)(n)) : sprintf((s), LUA_NUMBER_FMT, (n)))")
    # The same on every processor: some give the lowest integer for a number that is too high.
    corvane_edit("${config}" "((i)=(lua_Integer)(d))"
        "((i)=(d)>=0x1p63f?PTRDIFF_MAX:(d)>=-0x1p63f?(lua_Integer)(d):PTRDIFF_MIN)")
    corvane_edit("${config}" "#include <limits.h>" "#include <limits.h>\n#include <stdint.h>")
    # A function may give all elements of a long table.
    corvane_edit("${config}" "#define LUAI_MAXCSTACK\t8000" "#define LUAI_MAXCSTACK\t1000000")
    # Error positions have room for long script names.
    corvane_edit("${config}" "#define LUA_IDSIZE\t60" "#define LUA_IDSIZE\t255")
    # The length of a table is what its field "n" says, as in Lua 5.0: `unpack(arg)` keeps trailing nils.
    corvane_edit("${config}" "#undef LUA_COMPAT_GETN" "#define LUA_COMPAT_GETN")
    # Long strings and comments may contain others, as in Lua 5.0.
    corvane_edit("${config}" "#define LUA_COMPAT_LSTR\t\t1" "#define LUA_COMPAT_LSTR\t\t2")
    # A loop over a table itself is one over its fields, as in Lua 5.0: `for name, value in list do`.
    corvane_edit("${source}/lvm.c" "StkId cb = ra + 3;  /* call base */" "StkId cb = ra + 3;
        if (ttistable(ra)) {
          setobjs2s(L, ra+1, ra);
          setobj2s(L, ra, luaH_getstr(hvalue(gt(L)), luaS_newliteral(L, \"next\")));
        }")
    # A numeric loop goes on from what the script makes of its variable, as in Lua 5.0.
    corvane_edit("${source}/lvm.c" "setnvalue(ra, luai_numsub(nvalue(ra), nvalue(pstep)));"
        "setnvalue(ra+3, luai_numsub(nvalue(ra), nvalue(pstep)));")
    corvane_edit("${source}/lvm.c" "luai_numadd(nvalue(ra), step); /* increment index */"
        "luai_numadd(nvalue(ra+3), step);")
    corvane_edit("${source}/lvm.c" "lua_Number step = nvalue(ra+2);"
        "if (!ttisnumber(ra+1) || !ttisnumber(ra+2) || !ttisnumber(ra+3)) {
          L->savedpc = pc;
          luaG_runerror(L, LUA_QL(\"for\") \" initial value must be a number\");
        }
        lua_Number step = nvalue(ra+2);")
    corvane_edit("${source}/lvm.c" "setnvalue(ra, idx);  /* update internal index... */" "")
    # What Lua 5.0 compiles differently has instructions of its own, see Lua50Chunk.cpp.
    corvane_edit("${source}/lopcodes.h" "} OpCode;"
        ", OP_FORLOOP50, OP_TFORLOOP50, OP_SETLIST50, OP_SETLISTO50 } OpCode;")
    corvane_edit("${source}/lopcodes.h" "OP_VARARG) + 1" "OP_SETLISTO50) + 1")
    corvane_edit("${source}/lopcodes.c" "/* OP_VARARG */" ",
  opmode(0, 1, OpArgR, OpArgN, iAsBx), opmode(1, 0, OpArgN, OpArgU, iABC),
  opmode(0, 0, OpArgU, OpArgN, iABx), opmode(0, 0, OpArgU, OpArgN, iABx)")
    corvane_edit("${source}/lvm.c" "      case OP_VARARG: {" "#include \"lvm_lua50.h\"\n      case OP_VARARG: {")
    corvane_edit("${source}/ldebug.c" "    case OP_CALL:\n    case OP_TAILCALL:\n    case OP_RETURN:\n"
        "    case OP_SETLISTO50: return 1;\n    case OP_CALL:\n    case OP_TAILCALL:\n    case OP_RETURN:\n")
    # A script that runs on and on is noticed by its jumps back, see Lua50.h.
    corvane_edit("${source}/llimits.h" "#ifndef luai_threadyield"
        "extern int lua_jumpsleft;\nvoid lua_noticelongrun (lua_State *L);\n#ifndef luai_threadyield")
    corvane_edit("${source}/llimits.h" "{lua_unlock(L); lua_lock(L);}"
        "{if (--lua_jumpsleft == 0) lua_noticelongrun(L);}")
    corvane_edit("${source}/lvm.c" "      case OP_TAILCALL: {" "      case OP_TAILCALL: {\n        luai_threadyield(L);")
    # Lists with written numbers keep their order, as in Lua 5.0: the hash part has room for named fields only.
    corvane_edit("${source}/lparser.c" "    checkname(ls, &key);\n  }" "    checkname(ls, &key);\n    cc->nh++;\n  }")
    corvane_edit("${source}/lparser.c" "    yindex(ls, &key);\n  cc->nh++;" "    yindex(ls, &key);")
    # A number ends where a word begins, as in Lua 5.0: `for i = 1, 2do`.
    corvane_edit("${source}/llex.c" "  while (isalnum(ls->current) || ls->current == '_')\n"
        "  while (isdigit(ls->current))\n")
    # The stack must also hold the fixed parameters of a function with variable ones (CVE-2014-5461).
    corvane_edit("${source}/ldo.c" "luaD_checkstack(L, p->maxstacksize)"
        "luaD_checkstack(L, p->maxstacksize + p->numparams)")
    # Coroutines and what the engine calls from them are on one machine stack, so their calls are counted together.
    corvane_edit("${source}/lstate.h" "  stringtable strt;" "  unsigned short allCcalls;\n  stringtable strt;")
    corvane_edit("${source}/lstate.h" "LUAI_FUNC lua_State *luaE_newthread"
        "#define nCcalls l_G->allCcalls\nLUAI_FUNC lua_State *luaE_newthread")
    corvane_edit("${source}/lstate.c" "L->size_ci = 0;\n  L->nCcalls = L->baseCcalls = 0;"
        "L->size_ci = 0;\n  L->baseCcalls = L->nCcalls;")
    corvane_edit("${source}/lstate.c" "  preinit_state(L, g);" "  g->allCcalls = 0;\n  preinit_state(L, g);")
    corvane_edit("${source}/ldo.c" "  --L->nCcalls;\n  lua_unlock(L);" "  L->nCcalls = L->baseCcalls - 1;\n  lua_unlock(L);")
    # Lua 5.0 has no `load`. Its function could collect what Lua still needs to load the rest.
    corvane_edit("${source}/lbaselib.c" "  {\"load\", luaB_load},\n" "")
    # A pattern's depth is counted, see lstrlib_corvane.c.
    corvane_edit("${source}/lstrlib.c" "*match (MatchState *ms, const char *s, const char *p) {"
        "*match_items (MatchState *ms, const char *s, const char *p) {")
    # Code may look at registers that it hasn't set. What Lua keeps on the stack while it loads isn't for scripts.
    corvane_edit("${source}/ldo.c" "  luaZ_freebuffer(L, &p.buff);" "  luaZ_freebuffer(L, &p.buff);
  for (StkId o = L->top; o < L->top + MAXSTACK && o < L->stack_last; ++o) setnilvalue(o);")
    # No function may keep a variable that lies where a call has its function and arguments. Lua's compiler sees to
    # that, forged code doesn't.
    corvane_edit("${source}/ldo.c" "  ptrdiff_t funcr;\n  if (!ttisfunction(func))"
        "  ptrdiff_t funcr;\n  if (L->openupval && gco2uv(L->openupval)->v >= func) luaF_close(L, func);
  if (!ttisfunction(func))")

    file(RENAME "${copy}" "${luaFolder}" RESULT result)
    file(REMOVE_RECURSE "${copy}")
    if(NOT EXISTS "${luaFolder}")
        message(FATAL_ERROR "Can't write to ${CORVANE_CACHE}. Give another folder with -DCORVANE_CACHE=…")
    endif()
endfunction()

if(NOT EXISTS "${luaFolder}")
    corvane_prepare_lua()
endif()

set(luaSource "${luaFolder}/lua-5.1.5/src")
file(GLOB luaLibrarySources "${luaSource}/*.c")
list(REMOVE_ITEM luaLibrarySources
    "${luaSource}/lua.c" "${luaSource}/luac.c" "${luaSource}/print.c" "${luaSource}/ldebug.c" "${luaSource}/lstrlib.c")

add_library(corvane_lua STATIC ${luaLibrarySources}
    src/EngineCore/External/LUA/Lua50.c src/EngineCore/External/LUA/ldebug_corvane.c
    src/EngineCore/External/LUA/lstrlib_corvane.c)
target_include_directories(corvane_lua SYSTEM PUBLIC "${luaSource}")
target_include_directories(corvane_lua PRIVATE src/EngineCore/External/LUA)
# Its checks rely on integers that wrap around: `unpack` would write past the stack otherwise. The interpreter itself
# doesn't, and is faster without.
target_compile_options(corvane_lua PRIVATE -w -fwrapv)
set_source_files_properties("${luaSource}/lvm.c" PROPERTIES COMPILE_OPTIONS -fno-wrapv)
target_link_libraries(corvane_lua PUBLIC m)
