# Language, build type, warnings and sanitizers.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
# All code may go into the shared library, which shows only what its headers declare.
set(CMAKE_POSITION_INDEPENDENT_CODE ON)
set(CMAKE_C_VISIBILITY_PRESET hidden)
set(CMAKE_CXX_VISIBILITY_PRESET hidden)
set(CMAKE_VISIBILITY_INLINES_HIDDEN ON)
# Every kind of processor computes the same. Those that can fuse a multiplication with an addition would round
# otherwise.
if(NOT CMAKE_SYSTEM_PROCESSOR STREQUAL "x86_64")
    add_compile_options(-ffp-contract=off)
endif()

if(NOT CMAKE_BUILD_TYPE)
    if(CORVANE_SANITIZE)
        set(CMAKE_BUILD_TYPE Debug CACHE STRING "Build type" FORCE)
    else()
        set(CMAKE_BUILD_TYPE Release CACHE STRING "Build type" FORCE)
    endif()
endif()

find_program(CCACHE ccache)
if(CCACHE)
    set(CMAKE_C_COMPILER_LAUNCHER "${CCACHE}")
    set(CMAKE_CXX_COMPILER_LAUNCHER "${CCACHE}")
    # Without the build folder's name in them, all build folders share their objects.
    add_compile_options("-fdebug-prefix-map=${CMAKE_BINARY_DIR}=.")
endif()

if(CORVANE_SANITIZE)
    # Line tables are enough for the reports; the full debug information would double the build time.
    add_compile_options(-O1 -g1 -fno-omit-frame-pointer -fsanitize=address,undefined -fno-sanitize-recover=all)
    add_link_options(-fsanitize=address,undefined)
endif()

# For our own code only, not for what it includes or compiles of others.
add_library(corvane_warnings INTERFACE)
target_compile_options(corvane_warnings INTERFACE -Wall -Wextra $<$<BOOL:${CORVANE_WERROR}>:-Werror>)
if(CMAKE_CXX_COMPILER_ID STREQUAL GNU AND CMAKE_CXX_COMPILER_VERSION VERSION_LESS 13)
    # Found by mistake inside std::string (GCC bug 105651).
    target_compile_options(corvane_warnings INTERFACE -Wno-restrict)
endif()
if(CMAKE_CXX_COMPILER_ID MATCHES Clang)
    # The code names some of GCC's warnings.
    target_compile_options(corvane_warnings INTERFACE -Wno-unknown-warning-option)
endif()
