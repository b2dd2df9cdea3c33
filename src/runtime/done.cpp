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
  ~State() {
    if (!isWaiting) return;
    stopWaiting();
    if (guard->alive) {  // otherwise the battle or lobby has ended
      guard->errors.report(std::make_exception_ptr(
          std::logic_error("a completion callback was destroyed without being called")));
    }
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

void Done::operator()() const {
  if (!*this) return;
  state_->stopWaiting();
  const auto call = std::exchange(state_->call, nullptr);
  call();
}

void Done::cancel() const {
  if (!state_ || !state_->isWaiting) return;
  state_->stopWaiting();
  // Destroying the callback also destroys `Done` objects that it has captured. They report an error if they
  // were never called, unless the battle or lobby has ended. So this pretends that it has.
  Guard& guard = *state_->guard;
  const bool wasAlive = std::exchange(guard.alive, false);
  state_->call = nullptr;  // destroys the callback
  guard.alive = wasAlive;
}

Done::operator bool() const { return state_ && state_->isWaiting && state_->guard->alive; }

}  // namespace runtime
