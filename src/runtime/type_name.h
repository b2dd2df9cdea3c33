// What the compiler calls types and functions, as programmers write it.
#pragma once

#include <string>
#include <typeinfo>

namespace runtime {

std::string readableName(const char* symbol);    // "runtime::Image"
std::string nameOf(const std::type_info& type);  // "Image", without its namespace

}  // namespace runtime
