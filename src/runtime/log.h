// The log, and the handling of uncaught errors.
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
  void write(const std::string& line);  // to standard error, unless `sink` is set
  void once(const std::string& line);   // writes each line only once, for faults that repeat in every frame

  std::function<void(const std::string&)> sink;  // if set, replaces standard error, for example in tests

 private:
  std::set<std::string> writtenOnce_;
};

// Catches errors in everything that the loop calls, so that one failing listener never stops the others.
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

  // Called with the message of each uncaught error. The log writes a message once, and then counts its
  // repeats.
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

// Throws an AssertionError if the condition is false, in every build. Its message is "ASSERT failed: " and
// the text, or "null" if there is no text.
#define ASSERT(condition, ...) ((condition) ? void() : ::runtime::assertionFailed(__VA_ARGS__))
