// A callback for the end of an action, such as an animation that the game waits for.
#pragma once

#include <functional>
#include <memory>

#include "runtime/log.h"
#include "runtime/pool_allocator.h"

namespace runtime {

// Calls its function at most once, even if there are several copies, and never after the battle or lobby that
// created it has ended. If the last copy is destroyed earlier without a call, an error is reported, because
// the game would wait forever.
class Done {
 public:
  class Guard;

  Done() = default;  // an empty one, which does nothing when called
  Done(std::nullptr_t) {}
  Done(std::shared_ptr<Guard> guard, std::function<void()> call);

  void operator()() const;
  // Its function is no longer called, which isn't reported as an error. This also applies to other `Done`
  // objects that only the function could have called.
  void cancel() const;
  explicit operator bool() const;  // whether calling it would still have an effect

 private:
  struct State;
  std::shared_ptr<State> state_;
};

// Shared by all `Done` objects of one battle or one lobby.
class Done::Guard {
 public:
  explicit Guard(Errors& errors) : errors_(errors) {}

  void end() { hasEnded_ = true; }  // when the battle or lobby ends: nobody waits for the callbacks any more

  // For the callbacks, and for other small objects of the battle or lobby
  const std::shared_ptr<MemoryPool> memory = std::make_shared<MemoryPool>();

 private:
  friend class Done;
  bool needsCallbacks() const { return !hasEnded_ && !isCancelling_; }

  Errors& errors_;
  bool hasEnded_ = false;
  bool isCancelling_ = false;  // while the function of a cancelled callback is being destroyed
};

}  // namespace runtime
