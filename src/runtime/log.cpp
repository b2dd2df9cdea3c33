#include "runtime/log.h"

#include <cstdio>

#include "runtime/stack_trace.h"

namespace runtime {

void Log::write(const std::string& line) {
  if (sink) {
    sink(line);
  } else {
    std::fprintf(stderr, "%s\n", line.c_str());
  }
}

void Log::once(const std::string& line) {
  if (seen_.insert(line).second) write(line);
}

void Errors::report(const std::exception_ptr& error) noexcept {
  try {
    std::string message = "unknown error";
    try {
      std::rethrow_exception(error);
    } catch (const std::exception& exception) {
      message = exception.what();
    } catch (...) {
    }
    const int count = ++counts_[message];
    if (count == 1) log_.write("Error: " + message);
    // Repeats are only logged at 10, 100, 1000 and so on, since a listener may fail in every frame.
    for (int mark = 10; mark <= count; mark *= 10) {
      if (mark == count) log_.write("Error, " + std::to_string(count) + " times so far: " + message);
    }
    if (const auto call = handler) call(message);
  } catch (...) {  // an error in the handler can't be reported to anybody
  }
}

void assertionFailed(const char* text) {
  throw TracedAssertion(std::string("ASSERT failed: ") + (text ? text : "null"));
}

}  // namespace runtime
