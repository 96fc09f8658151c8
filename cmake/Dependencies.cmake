# Libraries of the system; scripts/setup installs their packages.

find_package(PkgConfig REQUIRED)
find_package(Threads REQUIRED)
pkg_check_modules(SYSTEM_LIBRARIES REQUIRED IMPORTED_TARGET
    sdl2 sndfile glesv2 ode zlib libmd libjpeg freetype2 ogg vorbis vorbisenc vorbisfile theoradec)
# Tests and benchmarks make their own films.
pkg_check_modules(MOVIE_ENCODER REQUIRED IMPORTED_TARGET theoraenc)
# A test stands in for a service of the system.
pkg_check_modules(SYSTEM_BUS REQUIRED IMPORTED_TARGET libsystemd)

add_library(corvane_dependencies INTERFACE)
target_link_libraries(corvane_dependencies INTERFACE
    PkgConfig::SYSTEM_LIBRARIES Threads::Threads ${CMAKE_DL_LIBS})
