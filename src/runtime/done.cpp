#include "runtime/done.h"

#include <stdexcept>
#include <utility>

namespace runtime {

// Shared by all copies of a `Done`. The guard, which belongs to the battle or lobby, counts the callbacks
// that are still to be called.
struct Done::State {
  State(std::shared_ptr<Guard> guard, std::function<void()> call)
      : guard(std::move(guard)), call(std::move(call)) {
    ++this->guard->numWaiting;
  }
  // Called when the last copy of the `Done` is destroyed. Reports an error if it should have been called
  // before.
  ~State() {
    if (!isWaiting) return;
    stopWaiting();
    const bool isStillNeeded = guard->alive;  // false if the battle or lobby has ended
    if (!isStillNeeded) return;
    const std::logic_error error("a completion callback was destroyed without being called");
    guard->errors.report(std::make_exception_ptr(error));
  }
  void stopWaiting() {
    isWaiting = false;
    --guard->numWaiting;
  }

  const std::shared_ptr<Guard> guard;
  std::function<void()> call;
  bool isWaiting = true;  // neither called nor cancelled yet
};

Done::Done(std::shared_ptr<Guard> guard, std::function<void()> call)
    : state_(std::allocate_shared<State>(Allocator<State>(guard), guard, std::move(call))) {}

// Calls the function, unless it was called or cancelled before, or its battle or lobby has ended.
void Done::operator()() const {
  const bool mayCall = static_cast<bool>(*this);
  if (!mayCall) return;
  state_->stopWaiting();
  // Moved into a local variable, so that the function and what it has captured are destroyed after the call.
  const auto call = std::exchange(state_->call, nullptr);
  call();
}

// Also destroys the `Done` objects that the callback has captured. Their destructors would report that they
// were never called, but not while `alive` is false.
static void destroyWithoutReports(std::function<void()>& callback, bool& alive) {
  const bool wasAlive = std::exchange(alive, false);
  callback = nullptr;
  alive = wasAlive;
}

void Done::cancel() const {
  if (!state_ || !state_->isWaiting) return;
  state_->stopWaiting();
  destroyWithoutReports(state_->call, state_->guard->alive);
}

Done::operator bool() const { return state_ && state_->isWaiting && state_->guard->alive; }

}  // namespace runtime
