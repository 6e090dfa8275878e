# What every target shares: warnings, sanitizers, the linker, precompiled headers, and the rule that a
# target consists of all sources below its folder.

add_compile_options(-Wall -Wextra -Werror -Wno-unused-parameter -fno-gnu-unique -fvisibility=default)
# GCC 12 suspects its own std::string once it optimizes.
add_compile_options(-Wno-stringop-overflow -Wno-array-bounds -Wno-restrict)
add_compile_definitions(QT_NO_KEYWORDS QT_NO_FOREACH BOOST_BIND_GLOBAL_PLACEHOLDERS)
include_directories(${CMAKE_SOURCE_DIR})

# The cache tells precompiled headers by what they are made of: so checkouts share what they compiled.
if(CMAKE_CXX_COMPILER_LAUNCHER STREQUAL "ccache")
    set(CMAKE_CXX_COMPILER_LAUNCHER env CCACHE_PCH_EXTSUM=true ccache)
endif()

find_program(MOLD mold)
if(MOLD)
    add_link_options(-fuse-ld=mold)
endif()

if(VELTRA_SANITIZE)
    add_compile_options(-fsanitize=address,undefined -fno-sanitize-recover=undefined -fno-omit-frame-pointer)
    # What the compiler only suspects once it has added the checks is no fault of the code.
    add_compile_options(-Wno-maybe-uninitialized -Wno-null-dereference)
    add_link_options(-fsanitize=address,undefined)
elseif(CMAKE_BUILD_TYPE STREQUAL "Release")
    # Nor what it suspects once it has optimised; and whoever only wants to use the program gets it in any case.
    add_compile_options(-Wno-maybe-uninitialized -Wno-stringop-overread -Wno-null-dereference -Wno-error)
endif()

# One set of precompiled headers serves all targets.
function(veltra_precompiled)
    file(WRITE ${CMAKE_BINARY_DIR}/Precompiled.cpp "// Carries the precompiled headers.\n")
    file(SHA1 ${CMAKE_CURRENT_FUNCTION_LIST_DIR}/Precompiled.h headers)
    file(CONFIGURE OUTPUT ${CMAKE_BINARY_DIR}/CMakeFiles/Precompiled.dir/cmake_pch.hxx.gch.sum
        CONTENT "${headers} ${CMAKE_CXX_COMPILER_VERSION}")
    add_library(Precompiled OBJECT ${CMAKE_BINARY_DIR}/Precompiled.cpp)
    target_link_libraries(Precompiled PRIVATE Qt6::Core)
    target_precompile_headers(Precompiled PRIVATE <cmake/Precompiled.h>)
endfunction()

function(veltra_library name)
    file(GLOB_RECURSE sources CONFIGURE_DEPENDS *.cpp *.h)
    add_library(${name} SHARED ${sources})
    target_precompile_headers(${name} REUSE_FROM Precompiled)
    set_target_properties(${name} PROPERTIES BUILD_RPATH_USE_ORIGIN ON)
    # CMake overlooks new headers with meta-objects: a changed list of sources starts that search again.
    if(NOT "${sources}" STREQUAL "${${name}_SOURCES}")
        file(REMOVE ${CMAKE_CURRENT_BINARY_DIR}/${name}_autogen/timestamp)
        set(${name}_SOURCES "${sources}" CACHE INTERNAL "The sources of ${name}")
    endif()
endfunction()

# The files that a module loads at run time, brought to `folder` below the add-ins.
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
    target_sources(${target} PRIVATE ${stamp})
endfunction()

# The pages that are installed with the program, beside its folder.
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
    target_sources(${target} PRIVATE ${stamp})
endfunction()
