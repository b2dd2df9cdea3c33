#pragma once

#include <mutex>
#include <stdexcept>
#include <string>

/// Collects what is wrong, so that one run reports everything at once.
class Faults {
 public:
  void add(const std::string& fault) {
    std::lock_guard lock(mutex_);
    text_ += (text_.empty() ? "" : "\n") + fault;
  }
  /// Throws one error with all faults, if there are any.
  void raise() const {
    if (!text_.empty()) throw std::runtime_error(text_);
  }

 private:
  std::mutex mutex_;
  std::string text_;
};
