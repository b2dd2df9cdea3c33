// The call stack of failed assertions, for error reports.
#pragma once

#include <array>
#include <string>

#include "runtime/log.h"

namespace runtime {

class StackTrace {
 public:
  StackTrace();              // records the current call stack
  std::string text() const;  // a line for each call with a known name, the innermost first

 private:
  std::array<void*, 32> calls_;  // return addresses, the innermost first
  int count_;                    // how many there are
};

struct TracedAssertion : AssertionError {
  using AssertionError::AssertionError;
  const StackTrace trace;
};

// The stack trace of the error that is being handled; "" if it isn't a failed assertion.
std::string traceOfCurrentError();

}  // namespace runtime
