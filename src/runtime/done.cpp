#include "runtime/done.h"

#include <stdexcept>
#include <utility>

namespace runtime {

struct Done::State {
  State(std::shared_ptr<Guard> guard, std::function<void()> call)
      : guard(std::move(guard)), call(std::move(call)) {
    ++this->guard->waiting;
  }
  ~State() {
    if (!waits) return;
    end();
    if (guard->alive) {
      guard->errors.report(std::make_exception_ptr(
          std::logic_error("a completion callback was destroyed without being called")));
    }
  }
  void end() {
    waits = false;
    --guard->waiting;
  }

  const std::shared_ptr<Guard> guard;
  std::function<void()> call;
  bool waits = true;
};

Done::Done(std::shared_ptr<Guard> guard, std::function<void()> call)
    : state_(std::allocate_shared<State>(Allocator<State>(guard), guard, std::move(call))) {}

void Done::operator()() const {
  if (!*this) return;
  state_->end();
  const auto call = std::exchange(state_->call, nullptr);
  call();
}

void Done::drop() const {
  if (!state_ || !state_->waits) return;
  state_->end();
  // Destroying the callback also destroys other `Done` objects that it has captured. Their calls are
  // cancelled on purpose, too. So the guard is switched off for this moment, otherwise it would report them
  // as errors.
  bool& alive = state_->guard->alive;
  const bool before = std::exchange(alive, false);
  state_->call = nullptr;
  alive = before;
}

Done::operator bool() const { return state_ && state_->waits && state_->guard->alive; }

}  // namespace runtime
