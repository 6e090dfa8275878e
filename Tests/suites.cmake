# Read by CTest for each test program. `ctest -C suites -L suites` runs its tests by suites: those of a suite share
# a process, since most of their time goes into its start.
if(NOT CTEST_CONFIGURATION_TYPE STREQUAL "suites")
    return()
endif()

cmake_policy(VERSION 3.25)
# Some of their tests find what earlier ones of the process have left, so each has a process of its own.
set(apart BatchRendering Teams WorkingTogether)

set(environment "QT_QPA_PLATFORM=offscreen")
execute_process(COMMAND env ${environment} ${program} --gtest_list_tests
    OUTPUT_VARIABLE lines ERROR_QUIET TIMEOUT 120 COMMAND_ERROR_IS_FATAL ANY)
string(REGEX REPLACE " *#[^\n]*" "" lines "${lines}")  # the values of parameters
string(REGEX MATCHALL "[^\n]+" lines "${lines}")
set(suites)
foreach(line IN LISTS lines)
    string(STRIP "${line}" name)
    if(NOT line MATCHES "^ ")
        string(REGEX REPLACE "\\.$" "" suite ${name})
        list(APPEND suites ${suite})
        set(tests_${suite})
    elseif(suite IN_LIST apart OR program MATCHES "/ApplicationTests$")  # which starts the program each time
        set_tests_properties(${suite}.${name} PROPERTIES LABELS suites)  # CTest knows it already
    else()
        list(APPEND tests_${suite} ${suite}.${name})
    endif()
endforeach()
foreach(suite IN LISTS suites)
    list(LENGTH tests_${suite} count)
    if(count)
        add_test(${suite} ${python} ${CMAKE_CURRENT_LIST_DIR}/run-suite.py ${program} ${tests_${suite}})
        # The largest begin first. The script itself watches the time.
        set_tests_properties(${suite} PROPERTIES LABELS suites COST ${count} TIMEOUT 7200
            ENVIRONMENT ${environment})
    endif()
endforeach()
