#include "runtime/done.h"

#include <stdexcept>
#include <utility>

namespace runtime {

// Shared by all copies of a `Done`.
struct Done::State {
  State(std::shared_ptr<Guard> guard, std::function<void()> call)
      : guard(std::move(guard)), call(std::move(call)) {}
  // Called when the last copy of the `Done` is destroyed.
  ~State() {
    const bool isMissed = isWaiting && guard->needsCallbacks();
    if (!isMissed) return;
    const std::logic_error error("a completion callback was destroyed without being called");
    guard->errors_.report(std::make_exception_ptr(error));
  }

  const std::shared_ptr<Guard> guard;
  std::function<void()> call;
  bool isWaiting = true;  // neither called nor cancelled yet
};

Done::Done(std::shared_ptr<Guard> guard, std::function<void()> call) {
  const PoolAllocator<State> allocator(guard->memory);
  state_ = std::allocate_shared<State>(allocator, std::move(guard), std::move(call));
}

Done::operator bool() const { return state_ && state_->isWaiting && state_->guard->needsCallbacks(); }

void Done::operator()() const {
  const bool mayCall = static_cast<bool>(*this);
  if (!mayCall) return;
  state_->isWaiting = false;
  // Moved into a local variable, so that the function and what it has captured are destroyed after the call.
  const auto call = std::exchange(state_->call, nullptr);
  call();
}

void Done::cancel() const {
  if (!state_ || !state_->isWaiting) return;
  state_->isWaiting = false;

  // Destroying the function also destroys the `Done` objects that it has captured. Meanwhile, the guard needs
  // no callbacks, so they report nothing.
  Guard& guard = *state_->guard;
  const bool wasCancelling = std::exchange(guard.isCancelling_, true);  // by a destructor that cancels others
  state_->call = nullptr;
  guard.isCancelling_ = wasCancelling;
}

}  // namespace runtime
