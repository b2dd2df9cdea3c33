// A callback for the end of an action, such as an animation that the game waits for.
#pragma once

#include <functional>
#include <memory>
#include <memory_resource>

#include "runtime/log.h"

namespace runtime {

// Calls its function at most once, even if there are several copies, and never after the battle or lobby that
// created it has ended. If the last copy is destroyed earlier without a call, an error is reported, because
// the game would wait forever.
class Done {
 public:
  // Shared by all `Done` objects of one battle or one lobby, which sets `alive` to false when it ends.
  struct Guard {
    runtime::Errors& errors;
    bool alive = true;
    int numWaiting = 0;  // callbacks that are still to be called
    std::pmr::unsynchronized_pool_resource memory = {};
  };
  // An allocator for objects that are created very often. It reuses memory of the guard, which therefore
  // isn't destroyed before the last of these objects.
  template <class T>
  struct Allocator {
    using value_type = T;
    explicit Allocator(std::shared_ptr<Guard> guard) : guard(std::move(guard)) {}
    template <class Other>
    Allocator(const Allocator<Other>& other) : guard(other.guard) {}
    T* allocate(std::size_t count) {
      return static_cast<T*>(guard->memory.allocate(count * sizeof(T), alignof(T)));
    }
    void deallocate(T* place, std::size_t count) {
      guard->memory.deallocate(place, count * sizeof(T), alignof(T));
    }
    bool operator==(const Allocator&) const = default;
    std::shared_ptr<Guard> guard;
  };

  Done() = default;  // an empty one, which does nothing when called
  Done(std::nullptr_t) {}
  Done(std::shared_ptr<Guard> guard, std::function<void()> call);

  void operator()() const;
  void cancel() const;             // it is no longer called, which isn't reported as an error
  explicit operator bool() const;  // whether calling it would still have an effect

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace runtime
