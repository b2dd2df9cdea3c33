#include "runtime/type_name.h"

#include <cxxabi.h>

#include <cstdlib>
#include <memory>

namespace runtime {

std::string readableName(const char* symbol) {
  const std::unique_ptr<char, decltype(&std::free)> name(
      abi::__cxa_demangle(symbol, nullptr, nullptr, nullptr), &std::free);
  return name ? name.get() : symbol;
}

std::string nameOf(const std::type_info& type) {
  const std::string name = readableName(type.name());
  return name.substr(name.rfind(':') + 1);
}

}  // namespace runtime
