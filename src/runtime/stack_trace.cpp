#include "runtime/stack_trace.h"

#include <cxxabi.h>
#include <dlfcn.h>
#include <execinfo.h>

#include <cstdlib>
#include <memory>

namespace runtime {

StackTrace::StackTrace() : count_(backtrace(calls_.data(), static_cast<int>(calls_.size()))) {}

std::string StackTrace::text() const {
  std::string lines;
  for (int i = 0; i < count_; ++i) {
    Dl_info function{};
    if (!dladdr(calls_[i], &function) || !function.dli_sname) continue;
    const std::unique_ptr<char, decltype(&std::free)> name(
        abi::__cxa_demangle(function.dli_sname, nullptr, nullptr, nullptr), &std::free);
    lines.append(name ? name.get() : function.dli_sname).append("\n");
  }
  return lines;
}

std::string traceOfCurrentError() {
  try {
    if (const auto error = std::current_exception()) std::rethrow_exception(error);
  } catch (const TracedAssertion& assertion) {
    return assertion.trace.text();
  } catch (...) {
  }
  return "";
}

}  // namespace runtime
