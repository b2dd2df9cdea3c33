// Readable names of types and functions.
#pragma once

#include <string>
#include <typeinfo>

namespace runtime {

std::string readableName(const char* symbol);    // demangled, such as "runtime::Image"
std::string nameOf(const std::type_info& type);  // "Image", without the namespace

}  // namespace runtime
