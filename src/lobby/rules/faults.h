// Collects all faults in the records of a login while they are read, to report them at once.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace lobby {

class Faults {
 public:
  // For example add("config, SHOP_PRICELIST", "missing")
  void add(std::string_view place, std::string_view what) {
    if (!text_.empty()) text_ += '\n';
    text_.append(place).append(": ").append(what);
  }
  // Runs `call`. If it throws, adds the reason as a fault.
  template <class Call>
  void addIfThrows(std::string_view place, Call&& call) {
    try {
      call();
    } catch (const std::exception& error) {
      add(place, error.what());
    }
  }
  void throwIfAny() const {  // throws a single error that lists all faults
    if (!text_.empty()) throw std::runtime_error(text_);
  }

 private:
  std::string text_;
};

}  // namespace lobby
