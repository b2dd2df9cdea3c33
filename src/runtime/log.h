// The one log, and what becomes of errors that nobody caught.
#pragma once

#include <exception>
#include <functional>
#include <map>
#include <set>
#include <stdexcept>
#include <string>

namespace runtime {

class Log {
 public:
  void write(const std::string& line);
  void once(const std::string& line);  // for faults that would repeat with every frame

  std::function<void(const std::string&)> sink;  // replaces standard error, in tests for example

 private:
  std::set<std::string> seen_;
};

// Catches around everything that the loop calls, so that one failing listener never stops the others.
class Errors {
 public:
  explicit Errors(Log& log) : log_(log) {}

  template <class Call>
  void guard(Call&& call) noexcept {
    try {
      call();
    } catch (...) {
      report(std::current_exception());
    }
  }
  void report(const std::exception_ptr& error) noexcept;

  // Also gets the message of each uncaught error. The log tells one once and counts its repeats.
  std::function<void(const std::string& message)> handler;

 private:
  Log& log_;
  std::map<std::string, int> counts_;
};

struct AssertionError : std::logic_error {
  using std::logic_error::logic_error;
};
[[noreturn]] void assertionFailed(const char* text = nullptr);

}  // namespace runtime

// Holds in every build. Throws "ASSERT failed: " and the text; without a text, the word null.
#define ASSERT(condition, ...) ((condition) ? void() : ::runtime::assertionFailed(__VA_ARGS__))
