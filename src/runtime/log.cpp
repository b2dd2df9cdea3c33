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
  const bool isNew = writtenOnce_.insert(line).second;
  if (isNew) write(line);
}

static std::string messageOf(const std::exception_ptr& error) {
  try {
    std::rethrow_exception(error);
  } catch (const std::exception& exception) {
    return exception.what();
  } catch (...) {
    return "unknown error";
  }
}

// True for 1, 10, 100 and so on
static bool isPowerOfTen(int number) {
  while (number >= 10 && number % 10 == 0) number /= 10;
  return number == 1;
}

// Logs the error, or how often it has occurred so far, and passes its message to `handler`.
void Errors::report(const std::exception_ptr& error) noexcept {
  try {
    const std::string message = messageOf(error);
    const int count = ++counts_[message];
    if (count == 1) {
      log_.write("Error: " + message);
    } else if (isPowerOfTen(count)) {  // not each time, since a listener may fail in every frame
      log_.write("Error, " + std::to_string(count) + " times so far: " + message);
    }
    const auto callback = handler;  // a copy, because the call may replace the handler
    if (callback) callback(message);
  } catch (...) {  // an error in the handler can't be reported to anybody
  }
}

void assertionFailed(const char* text) {
  const std::string reason = text ? text : "null";
  throw TracedAssertion("ASSERT failed: " + reason);
}

}  // namespace runtime
