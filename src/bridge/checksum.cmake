# Generates a function in the namespace `bridge` that returns a checksum of code and data:
# `cmake "-DFILES=..." -DFUNCTION=battleChecksum -DOUTPUT=battle_checksum.cpp -P checksum.cmake`
foreach(file ${FILES})
  file(READ ${file} text)
  # Line ends, indentation and comments make no difference.
  string(REGEX REPLACE "[ \t\r\n]+(//[^\n]*)?" "" text "\n${text}")
  string(MD5 hash "${text}")
  string(APPEND hashes ${hash})
endforeach()
string(MD5 hash "${hashes}")
string(SUBSTRING ${hash} 0 7 number)
# The digit 1 in front prevents 0.
file(CONFIGURE OUTPUT ${OUTPUT} CONTENT "namespace bridge {
[[gnu::visibility(\"hidden\")]] int ${FUNCTION}() { return 0x1${number}; }
}
")
