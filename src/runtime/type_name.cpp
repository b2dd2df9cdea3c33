#include "runtime/type_name.h"

#include <cxxabi.h>

#include <cstdlib>

namespace runtime {

std::string readableName(const char* symbol) {
  char* const demangledName = abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr);
  if (!demangledName) return symbol;  // such as the names of C functions
  std::string name = demangledName;
  std::free(demangledName);
  return name;
}

std::string nameOf(const std::type_info& type) {
  const std::string name = readableName(type.name());
  const std::size_t lastColon = name.rfind(':');
  if (lastColon == name.npos) return name;  // it has no namespace
  return name.substr(lastColon + 1);
}

}  // namespace runtime
