// What is wrong with the records of a login, gathered while they are read and reported all at once.
#pragma once

#include <stdexcept>
#include <string>
#include <string_view>

namespace lobby {

class Faults {
 public:
  // add("config, SHOP_PRICELIST", "missing")
  void add(std::string_view place, std::string_view what) {
    if (!text_.empty()) text_ += '\n';
    text_.append(place).append(": ").append(what);
  }
  // A call that throws adds its reason.
  template <class Call>
  void guard(std::string_view place, Call&& call) {
    try {
      call();
    } catch (const std::exception& error) {
      add(place, error.what());
    }
  }
  void throwIfAny() const {  // throws one error that names every fault, if there is any
    if (!text_.empty()) throw std::runtime_error(text_);
  }

 private:
  std::string text_;
};

}  // namespace lobby
