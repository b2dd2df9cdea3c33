#include "bridge/callback.h"

#include <utility>

namespace bridge {

struct SharedFunction {
  runtime::Errors& errors;
  std::function<void(void*)> function;  // freed when it is revoked, but never while it is running
  int numRunningCalls = 0;              // more than one if the function calls itself
  bool isRevoked = false;
};

// Stores the function of a new callback, which takes a pointer to a tuple of its arguments. The callback and
// its copies own the function. `revocableFunctions_` only refers to it, for `revoke`.
std::shared_ptr<SharedFunction> Callbacks::add(std::function<void(void* argumentTuple)> function) {
  const auto isUnused = [](const std::weak_ptr<SharedFunction>& other) { return other.expired(); };
  std::erase_if(revocableFunctions_, isUnused);
  const auto shared = std::make_shared<SharedFunction>(errors_, std::move(function));
  revocableFunctions_.push_back(shared);
  return shared;
}

void Callbacks::revoke() {
  const std::vector<std::weak_ptr<SharedFunction>> functions = std::move(revocableFunctions_);
  revocableFunctions_.clear();
  for (const std::weak_ptr<SharedFunction>& weakFunction : functions) {
    const std::shared_ptr<SharedFunction> shared = weakFunction.lock();
    if (!shared) continue;  // nobody has kept the callback
    shared->isRevoked = true;
    const bool isRunning = shared->numRunningCalls > 0;
    if (!isRunning) shared->function = nullptr;
  }
}

// Calls the function of a callback, unless it was revoked. `argumentTuple` points to a tuple of references.
// The stored function casts it back to the tuple's type.
void call(const std::shared_ptr<SharedFunction>& function, void* argumentTuple) {
  // A copy, because the callback may be destroyed during the call.
  const std::shared_ptr<SharedFunction> shared = function;
  if (!shared || shared->isRevoked) return;

  ++shared->numRunningCalls;
  shared->errors.guard([&] { shared->function(argumentTuple); });  // logs exceptions
  --shared->numRunningCalls;

  // If the function was revoked while it was running, it is freed after the outermost of its nested calls.
  const bool wasOutermostCall = shared->numRunningCalls == 0;
  if (shared->isRevoked && wasOutermostCall) shared->function = nullptr;
}

}  // namespace bridge
