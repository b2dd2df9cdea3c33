// The completion that a rule waits for.
#pragma once

#include <functional>
#include <memory>
#include <memory_resource>

#include "runtime/log.h"

namespace runtime {

// Runs at most once, however many hold it, and never once its owner's guard has ended. When the last holder
// lets go of one that has not run while the owner lives, that is an error: something would wait for ever.
class Done {
 public:
  // One per battle, and one per lobby
  struct Guard {
    runtime::Errors& errors;
    bool alive = true;
    int waiting = 0;  // completions that somebody still waits for
    std::pmr::unsynchronized_pool_resource memory = {};
  };
  // For what every pass makes anew: it uses the guard's memory again, and keeps it that long.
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

  Done() = default;  // nobody waits
  Done(std::nullptr_t) {}
  Done(std::shared_ptr<Guard> guard, std::function<void()> call);

  void operator()() const;
  void drop() const;               // says by name that it will not be called
  explicit operator bool() const;  // somebody still waits

 private:
  struct State;
  std::shared_ptr<State> state_;
};

}  // namespace runtime
