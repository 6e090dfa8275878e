# Settings for all targets: warnings, sanitizers, the linker and precompiled headers. A library consists of all sources
# below its folder.

add_compile_options(-Wall -Wextra -Werror -Wno-missing-field-initializers)
# The standard library of this distribution calls its own deprecated functions.
add_compile_options(-Wno-deprecated-declarations)
add_compile_definitions(QT_NO_KEYWORDS QT_NO_FOREACH)
include_directories(${CMAKE_SOURCE_DIR})

# Lets several checkouts share the compiler cache. A precompiled header contains the path of its checkout, so the cache
# must not compare its bytes, but the headers that it was made of.
if(CMAKE_CXX_COMPILER_LAUNCHER STREQUAL "ccache")
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_PCH_EXTSUM=true CCACHE_DEPEND=true ccache)
endif()
add_compile_options("SHELL:-Xclang -fno-pch-timestamp")
set(CMAKE_CXX_COMPILE_OPTIONS_USE_PCH -Xclang -include-pch -Xclang <PCH_FILE>)

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

if(VELTRA_SANITIZE STREQUAL "thread")
    add_compile_options(-fsanitize=thread -fno-omit-frame-pointer)
    add_link_options(-fsanitize=thread)
elseif(VELTRA_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    # Without optimization, a program with sanitizers would be too slow to use, and three times as large.
    add_compile_options(-O1)
    add_link_options(-fsanitize=address,undefined)
elseif(CMAKE_BUILD_TYPE STREQUAL "Release")
    # A warning of another compiler version must not prevent users from building the program.
    add_compile_options(-Wno-error)
    # Loading a library is quicker when its own functions needn't be looked up in all others.
    add_link_options(-Wl,-Bsymbolic-functions)
endif()

# Compiles the headers in cmake/Precompiled/<layer>.h once for all targets of that layer. The compiler cache compares the
# file ".sum" instead of the precompiled header.
function(veltra_precompiled layer)
    set(target Precompiled${layer})
    file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/${target}.cpp CONTENT "// Carries the precompiled headers.\n")
    file(CONFIGURE OUTPUT ${CMAKE_CURRENT_BINARY_DIR}/CMakeFiles/${target}.dir/cmake_pch.hxx.pch.sum CONTENT "${layer}")
    add_library(${target} OBJECT ${CMAKE_CURRENT_BINARY_DIR}/${target}.cpp)
    set_target_properties(${target} PROPERTIES CXX_COMPILER_LAUNCHER "" AUTOMOC OFF)
    target_link_libraries(${target} PRIVATE Qt6::Core)
    target_include_directories(${target} SYSTEM PRIVATE ${Qt6Widgets_INCLUDE_DIRS})
    target_precompile_headers(${target} PRIVATE <cmake/Precompiled/${layer}.h>)
endfunction()

function(veltra_library name layer)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    add_library(${name} SHARED ${sources})
    target_precompile_headers(${name} REUSE_FROM Precompiled${layer})
    # CMake doesn't notice new headers that need Qt's moc. Deleting this file makes it search again.
    if(NOT "${sources}" STREQUAL "${${name}_SOURCES}")
        file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${name}_autogen/timestamp)
        set(${name}_SOURCES "${sources}" CACHE INTERNAL "The sources of ${name}")
    endif()
endfunction()

# Copies the files that a module loads at run time to `folder` in the add-ins' folder.
function(veltra_resources target folder)
    find_path(ICON_THEME breeze/index.theme PATHS /usr/share/icons /usr/local/share/icons REQUIRED)
    set(source ${CMAKE_CURRENT_SOURCE_DIR}/Resources)
    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/resources.stamp)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${source}/*)
    add_custom_command(OUTPUT ${stamp}
        COMMAND Python3::Interpreter ${CMAKE_SOURCE_DIR}/cmake/resources.py
            ${source} ${CMAKE_BINARY_DIR}/addins/${folder}/Resources ${ICON_THEME}/breeze
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        DEPENDS ${files} ${CMAKE_SOURCE_DIR}/cmake/resources.py
        VERBATIM)
    add_custom_target(${target}Resources DEPENDS ${stamp})
    add_dependencies(${target} ${target}Resources)
endfunction()

# Copies the pages to a folder beside the program's folder.
function(veltra_pages target)
    set(stamp ${CMAKE_CURRENT_BINARY_DIR}/pages.stamp)
    set(folder ${CMAKE_BINARY_DIR}/VeltraCDEHostApps)
    file(GLOB_RECURSE files CONFIGURE_DEPENDS ${CMAKE_SOURCE_DIR}/Pages/*)
    add_custom_command(OUTPUT ${stamp}
        COMMAND ${CMAKE_COMMAND} -E rm -rf ${folder}
        COMMAND ${CMAKE_COMMAND} -E copy_directory ${CMAKE_SOURCE_DIR}/Pages ${folder}
        COMMAND ${CMAKE_COMMAND} -E touch ${stamp}
        DEPENDS ${files}
        VERBATIM)
    add_custom_target(${target}Pages DEPENDS ${stamp})
    add_dependencies(${target} ${target}Pages)
endfunction()
