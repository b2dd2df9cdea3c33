# Computes a version number from all headers that the battle module shares with the program that opens it:
# `cmake -DHEADERS=... -DFILE=... -P interface_version.cmake`
foreach(header ${HEADERS})
  file(MD5 ${header} hash)
  string(APPEND hashes ${hash})
endforeach()
string(MD5 hash "${hashes}")
string(SUBSTRING ${hash} 0 7 number)
file(CONFIGURE OUTPUT ${FILE} CONTENT "namespace bridge {
[[gnu::visibility(\"hidden\")]] int battleInterfaceVersion() { return 0x${number}; }
}
")
