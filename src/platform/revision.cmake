# Writes the source's revision beside the assets: `cmake -DSOURCE=... -DFILE=... -P revision.cmake`
execute_process(COMMAND git -C ${SOURCE} rev-parse --short HEAD
  OUTPUT_VARIABLE revision OUTPUT_STRIP_TRAILING_WHITESPACE ERROR_QUIET RESULT_VARIABLE failed)
if(failed OR NOT revision)
  set(revision unknown)
endif()
file(CONFIGURE OUTPUT ${FILE} CONTENT "${revision}\n")
