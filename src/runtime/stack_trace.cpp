#include "runtime/stack_trace.h"

#include <dlfcn.h>
#include <execinfo.h>

#include "runtime/type_name.h"

namespace runtime {

StackTrace::StackTrace() : count_(backtrace(calls_.data(), static_cast<int>(calls_.size()))) {}

std::string StackTrace::text() const {
  std::string lines;
  for (int i = 0; i < count_; ++i) {
    Dl_info function{};
    if (!dladdr(calls_[i], &function) || !function.dli_sname) continue;
    lines += readableName(function.dli_sname) + "\n";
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
