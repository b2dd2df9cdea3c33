// Functions that one module hands to another.
#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <vector>

#include "runtime/log.h"

namespace bridge {

struct Given;

// Once its giver has ended, a callback may still be kept, called and dropped: it does nothing. An error in it
// never reaches the caller.
template <class... Arguments>
class Callback {
 public:
  Callback() = default;  // nobody listens
  explicit Callback(std::shared_ptr<Given> given) : given_(std::move(given)) {}

  void operator()(Arguments... arguments) const;

 private:
  std::shared_ptr<Given> given_;
};

// Whoever gives callbacks away keeps this. It is compiled here, not in the module that uses it: what the
// others keep must not hold code of a module that has been closed.
class Callbacks {
 public:
  explicit Callbacks(runtime::Errors& errors) : errors_(errors) {}
  Callbacks(const Callbacks&) = delete;
  ~Callbacks() { revoke(); }

  template <class... Arguments, class Function>
  Callback<Arguments...> give(Function function) {
    return Callback<Arguments...>(add([function = std::move(function)](void* arguments) {
      std::apply(function, *static_cast<std::tuple<Arguments&...>*>(arguments));
    }));
  }
  void revoke();  // all of them, at once and even inside one

 private:
  std::shared_ptr<Given> add(std::function<void(void* arguments)> function);

  runtime::Errors& errors_;
  std::vector<std::weak_ptr<Given>> given_;
};

void call(const std::shared_ptr<Given>& given, void* arguments);

template <class... Arguments>
void Callback<Arguments...>::operator()(Arguments... arguments) const {
  std::tuple<Arguments&...> all(arguments...);
  call(given_, &all);
}

}  // namespace bridge
