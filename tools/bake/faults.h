// All faults of a run in one error.
#pragma once

#include <mutex>
#include <set>
#include <sstream>
#include <stdexcept>
#include <string>

// Collects what is wrong, so that one run reports everything at once.
class Faults {
 public:
  // Adds one fault for each line. Can be called from several threads.
  void add(const std::string& faults) {
    std::lock_guard lock(mutex_);
    std::istringstream lines(faults);
    for (std::string fault; std::getline(lines, fault);) faults_.insert(fault);
  }
  // Throws one error with all faults, if there are any.
  void throwIfAny() const {
    if (faults_.empty()) return;
    std::string text;
    for (const std::string& fault : faults_) {
      if (!text.empty()) text += "\n";
      text += fault;
    }
    throw std::runtime_error(text);
  }

 private:
  std::mutex mutex_;
  std::set<std::string> faults_;  // a set, because drawings share faulty parts
};
