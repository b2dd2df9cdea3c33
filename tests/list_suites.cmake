# Lists the suites of a test program for ctest, such as "server/DuelTest", each with the command that runs its tests.
# Usage: cmake -D FOLDER=server -D PROGRAM=server_tests -D LIST=server_suites.cmake -P list_suites.cmake
execute_process(COMMAND ${PROGRAM} --gtest_list_tests OUTPUT_VARIABLE names COMMAND_ERROR_IS_FATAL ANY)

# The lines of suites, such as "DuelTest.", aren't indented. Those of their tests are.
string(REGEX MATCHALL "\n[^ \n]+\\." suites "\n${names}")
if(NOT suites)
  message(FATAL_ERROR "${PROGRAM} lists no tests")
endif()
set(commands "")
foreach(line ${suites})
  string(REGEX REPLACE "\n(.+)\\." "\\1" suite ${line})
  string(APPEND commands "add_test(${FOLDER}/${suite} [[${PROGRAM}]] --gtest_filter=${suite}.*)\n")
endforeach()
file(WRITE ${LIST} "${commands}")
