// A completion callback that a rule waits for.
#pragma once

#include <functional>
#include <memory>
#include <memory_resource>

#include "runtime/log.h"

namespace runtime {

// Calls its function at most once, even if there are several copies, and never after its owner has ended. If
// the last copy is destroyed without a call while the owner still exists, an error is reported, because the
// game would wait forever.
class Done {
 public:
  // Shared by all completions of one battle or one lobby
  struct Guard {
    runtime::Errors& errors;
    bool alive = true;
    int waiting = 0;  // number of pending completions
    std::pmr::unsynchronized_pool_resource memory = {};
  };
  // An allocator for objects that are created again and again. They reuse memory of the guard, which isn't
  // destroyed before the last of them.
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

  Done() = default;  // does nothing
  Done(std::nullptr_t) {}
  Done(std::shared_ptr<Guard> guard, std::function<void()> call);

  void operator()() const;
  void drop() const;               // gives up the call, so that its absence is no error
  explicit operator bool() const;  // whether something still waits for the call

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace runtime
