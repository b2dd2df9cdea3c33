/*
 * Stores only raw return addresses when an assertion is constructed, and looks up their names
 * later, when the text is requested.
 */
#include "runtime/stack_trace.h"

#include <dlfcn.h>
#include <execinfo.h>

#include "runtime/type_name.h"

namespace runtime {

StackTrace::StackTrace() {
  const int mostCalls = static_cast<int>(calls_.size());
  // Fills at most 32 entries, so a deeper stack loses its outermost calls.
  count_ = backtrace(calls_.data(), mostCalls);
}

std::string StackTrace::text() const {
  std::string lines;
  for (int i = 0; i < count_; ++i) {
    Dl_info function{};
    const bool isInLibrary = dladdr(calls_[i], &function) != 0;
    // An address can lie in a loaded library without matching any symbol; `dli_sname` is then
    // null.
    const bool hasName = isInLibrary && function.dli_sname;
    if (!hasName) continue;
    lines += readableName(function.dli_sname) + "\n";
  }
  return lines;
}

std::string traceOfCurrentError() {
  const std::exception_ptr error = std::current_exception();
  if (!error) return "";
  try {
    std::rethrow_exception(error);  // because only `catch` can tell its type
  } catch (const TracedAssertion& assertion) {
    return assertion.trace.text();
  } catch (...) {
    return "";
  }
}

}  // namespace runtime
