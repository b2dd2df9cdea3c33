// Callbacks that one module passes to another.
#pragma once

#include <functional>
#include <memory>
#include <tuple>
#include <vector>

#include "runtime/log.h"

namespace bridge {

struct SharedFunction;

// A function that another module may store and call at any time. Once its owner has been destroyed, calling
// it does nothing. Its errors are logged and never reach the caller.
template <class... Arguments>
class Callback {
 public:
  Callback() = default;  // an empty callback does nothing
  explicit Callback(std::shared_ptr<SharedFunction> function) : function_(std::move(function)) {}

  void operator()(Arguments... arguments) const;

 private:
  std::shared_ptr<SharedFunction> function_;
};

// Creates callbacks, and revokes them when it is destroyed. Others may still hold revoked callbacks after the
// module that uses this class has been closed. So the code that calls and destroys them is compiled here and
// not in that module.
class Callbacks {
 public:
  explicit Callbacks(runtime::Errors& errors) : errors_(errors) {}
  Callbacks(const Callbacks&) = delete;
  ~Callbacks() { revoke(); }

  template <class... Arguments, class Function>
  Callback<Arguments...> create(Function function) {
    return Callback<Arguments...>(add([function = std::move(function)](void* argumentTuple) {
      std::apply(function, *static_cast<std::tuple<Arguments&...>*>(argumentTuple));
    }));
  }
  void revoke();  // revokes all callbacks at once; may be called by one of them

 private:
  std::shared_ptr<SharedFunction> add(std::function<void(void* argumentTuple)> function);

  runtime::Errors& errors_;
  std::vector<std::weak_ptr<SharedFunction>> revocableFunctions_;  // owned by their callbacks
};

void call(const std::shared_ptr<SharedFunction>& function, void* argumentTuple);

template <class... Arguments>
void Callback<Arguments...>::operator()(Arguments... arguments) const {
  std::tuple<Arguments&...> all(arguments...);
  call(function_, &all);
}

}  // namespace bridge
