# Libraries of the system; scripts/setup installs their packages.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
pkg_check_modules(SYSTEM_LIBRARIES REQUIRED IMPORTED_TARGET
    sdl2 sndfile glesv2 ode zlib libmd libjpeg freetype2 ogg vorbis vorbisenc vorbisfile theoradec)
# Opened at run time, under the name that it has here. That goes with the version.
find_library(THEORA_LIBRARY theoradec REQUIRED HINTS ${SYSTEM_LIBRARIES_LIBRARY_DIRS})
file(REAL_PATH "${THEORA_LIBRARY}" theoraFile)
string(REGEX MATCH "libtheoradec\\.so\\.[0-9]+" theoraFile "${theoraFile}")
set_source_files_properties(src/EngineCore/LowLevel/Movie/TheoraLibrary.cpp PROPERTIES
    COMPILE_DEFINITIONS "CORVANE_THEORA_FILE=\"${theoraFile}\"")
# Tests and benchmarks make their own films.
pkg_check_modules(MOVIE_ENCODER REQUIRED IMPORTED_TARGET theoraenc)
# A test stands in for a service of the system.
pkg_check_modules(SYSTEM_BUS REQUIRED IMPORTED_TARGET libsystemd)

add_library(corvane_dependencies INTERFACE)
target_link_libraries(corvane_dependencies INTERFACE
    PkgConfig::SYSTEM_LIBRARIES Threads::Threads ${CMAKE_DL_LIBS})
