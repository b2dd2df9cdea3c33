// Where a failed assertion stood, for reports of errors that nobody caught.
#pragma once

#include <array>
#include <string>

#include "runtime/log.h"

namespace runtime {

class StackTrace {
 public:
  StackTrace();              // of whoever makes it
  std::string text() const;  // a line for each call that has a name, the innermost first

 private:
  std::array<void*, 32> calls_;
  int count_;
};

struct TracedAssertion : AssertionError {
  using AssertionError::AssertionError;
  const StackTrace trace;
};

// Of the error that is being handled; "" if that is no failed assertion.
std::string traceOfCurrentError();

}  // namespace runtime
