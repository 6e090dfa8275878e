# CTest includes this file for each test program. With `ctest -C groups -L groups`, twenty tests run in one process,
# since starting a process takes longer than most tests.
if(NOT CTEST_CONFIGURATION_TYPE STREQUAL "groups")
    return()
endif()

cmake_policy(VERSION 3.25)
set(environment "QT_QPA_PLATFORM=offscreen")
execute_process(COMMAND env ${environment} ${program} --gtest_list_tests
    OUTPUT_VARIABLE lines ERROR_QUIET TIMEOUT 120 COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE " *#[^\n]*" "" lines "${lines}")  # removes the values of parameters
string(REGEX MATCHALL "[^\n]+" lines "${lines}")
set(together)
foreach(line IN LISTS lines)
    string(STRIP "${line}" name)
    if(NOT line MATCHES "^ ")
        string(REGEX REPLACE "\\.$" "" suite ${name})
    elseif(program MATCHES "/ApplicationTests$")
        # These tests start the program themselves, so each runs in its own process.
        set_tests_properties(${suite}.${name} PROPERTIES LABELS groups)  # the test already exists
    else()
        list(APPEND together ${suite}.${name})
    endif()
endforeach()
get_filename_component(name ${program} NAME)
set(group 0)
while(together)
    math(EXPR group "${group} + 1")
    list(SUBLIST together 0 20 tests)
    list(REMOVE_ITEM together ${tests})
    # The script itself stops each process after five minutes.
    add_test(${name}.${group} ${python} ${CMAKE_CURRENT_LIST_DIR}/run-group.py ${program} ${tests})
    set_tests_properties(${name}.${group} PROPERTIES LABELS groups TIMEOUT 7200 ENVIRONMENT ${environment})
endwhile()
