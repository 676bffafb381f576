# Everything that decides how our code is compiled and linked. `zx_flags` carries it to each target.

set(CMAKE_CXX_STANDARD 20)
set(CMAKE_CXX_STANDARD_REQUIRED ON)
set(CMAKE_CXX_EXTENSIONS OFF)
set(CMAKE_AUTOMOC ON)
set(CMAKE_AUTORCC ON)
set(CMAKE_EXPORT_COMPILE_COMMANDS ON)
set(CMAKE_COLOR_DIAGNOSTICS ON)

# The build tree is laid out like an installed system, so that "beside the program's folder"
# means the same in both. Whatever a target puts into ZX_SHARE_DIR is installed.
set(CMAKE_RUNTIME_OUTPUT_DIRECTORY ${CMAKE_BINARY_DIR}/bin)
set(ZX_SHARE_DIR ${CMAKE_BINARY_DIR}/share)
file(MAKE_DIRECTORY ${ZX_SHARE_DIR})
install(DIRECTORY ${ZX_SHARE_DIR}/ DESTINATION ${CMAKE_INSTALL_DATADIR})

set(ZX_SANITIZERS "" CACHE STRING "What checks the programs while they run, as for -fsanitize=")

add_library(zx_flags INTERFACE)
target_include_directories(zx_flags INTERFACE ${CMAKE_SOURCE_DIR}/src ${CMAKE_BINARY_DIR}/include)
target_compile_options(zx_flags INTERFACE
    -Wall -Wextra -Wpedantic -Wnon-virtual-dtor -Woverloaded-virtual -Wcast-qual -Wextra-semi
    -Wduplicated-cond -Wlogical-op -Wundef
)
target_compile_definitions(zx_flags INTERFACE QT_NO_FOREACH QT_DISABLE_DEPRECATED_BEFORE=0x050F00)
if(ZX_SANITIZERS)
    set(sanitizers -fsanitize=${ZX_SANITIZERS} -fno-sanitize-recover=undefined)
    # Instrumented code makes the compiler see uninitialised values where there are none.
    target_compile_options(zx_flags INTERFACE
        ${sanitizers} -fno-omit-frame-pointer -Wno-maybe-uninitialized
    )
    target_link_options(zx_flags INTERFACE ${sanitizers})
endif()

find_program(MOLD mold)
if(MOLD)
    target_link_options(zx_flags INTERFACE -fuse-ld=mold)
endif()

# One compiler cache serves every build folder: paths are hashed relative to the build folder,
# and a precompiled header that comes from the cache counts as unchanged.
find_program(CCACHE ccache)
if(CCACHE AND NOT CMAKE_CXX_COMPILER_LAUNCHER)
    set(CMAKE_CXX_COMPILER_LAUNCHER
        env CCACHE_BASEDIR=${CMAKE_SOURCE_DIR} CCACHE_NOHASHDIR=1 CCACHE_ABSSTDERR=1 CCACHE_PCH_EXTSUM=1
        CCACHE_SLOPPINESS=pch_defines,time_macros,include_file_mtime,include_file_ctime ${CCACHE}
    )
    target_compile_options(zx_flags INTERFACE -fpch-preprocess)
endif()
