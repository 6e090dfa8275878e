# CTest includes this file for each test program. With `ctest -C suites -L suites`, the tests of a suite run in one
# process, since starting a process takes longer than most tests.
if(NOT CTEST_CONFIGURATION_TYPE STREQUAL "suites")
    return()
endif()

cmake_policy(VERSION 3.25)
# Each test of these suites runs in its own process, since earlier tests would influence it.
set(apart BatchRendering Teams WorkingTogether)

set(environment "QT_QPA_PLATFORM=offscreen")
execute_process(COMMAND env ${environment} ${program} --gtest_list_tests
    OUTPUT_VARIABLE lines ERROR_QUIET TIMEOUT 120 COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE " *#[^\n]*" "" lines "${lines}")  # removes the values of parameters
string(REGEX MATCHALL "[^\n]+" lines "${lines}")
set(suites)
foreach(line IN LISTS lines)
    string(STRIP "${line}" name)
    if(NOT line MATCHES "^ ")
        string(REGEX REPLACE "\\.$" "" suite ${name})
        list(APPEND suites ${suite})
        set(tests_${suite})
    elseif(suite IN_LIST apart OR program MATCHES "/ApplicationTests$")  # these tests start the program themselves
        set_tests_properties(${suite}.${name} PROPERTIES LABELS suites)  # the test already exists
    else()
        list(APPEND tests_${suite} ${suite}.${name})
    endif()
endforeach()
foreach(suite IN LISTS suites)
    list(LENGTH tests_${suite} count)
    if(count)
        add_test(${suite} ${python} ${CMAKE_CURRENT_LIST_DIR}/run-suite.py ${program} ${tests_${suite}})
        # COST makes the largest suites start first. The script has its own, shorter time limit.
        set_tests_properties(${suite} PROPERTIES LABELS suites COST ${count} TIMEOUT 7200
            ENVIRONMENT ${environment})
    endif()
endforeach()
