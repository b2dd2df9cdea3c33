#include "runtime/signal.h"

#include <algorithm>

namespace runtime {

struct Registration {
  Listeners::Function function;  // freed after `remove`, but never while it is running
  int priority;
  int numRunningCalls = 0;
  bool isRemoved = false;
};

Listener& Listener::operator=(Listener&& other) noexcept {
  if (this != &other) {
    remove();  // ends the subscription that this object has held so far
    registration_ = std::move(other.registration_);
  }
  return *this;
}

void Listener::remove() {
  if (!registration_) return;
  const auto registration = std::move(registration_);
  registration->isRemoved = true;
  const bool isRunning = registration->numRunningCalls > 0;  // then `dispatch` frees it after the call
  if (!isRunning) registration->function = nullptr;
}

Listener Listeners::add(Function function, int priority) {
  // The old list isn't changed, because a running `dispatch` may be using it.
  auto newList = std::make_shared<List>();
  if (list_) {
    for (const auto& registration : *list_) {
      if (!registration->isRemoved) newList->push_back(registration);
    }
  }

  // Inserts the new listener behind those of the same or a higher priority.
  const auto hasLowerPriority = [priority](const auto& other) { return other->priority < priority; };
  const auto place = std::ranges::find_if(*newList, hasLowerPriority);
  const auto registration = std::make_shared<Registration>(Registration{std::move(function), priority});
  newList->insert(place, registration);
  list_ = std::move(newList);
  return Listener(registration);
}

void Listeners::dispatch(Errors& errors, void* arguments, const bool* stopped) {
  // Keeps the list alive, because a listener may destroy this signal, or replace `list_` by adding another
  // one.
  const std::shared_ptr<const List> list = list_;
  if (!list) return;
  for (const auto& registration : *list) {
    if (stopped && *stopped) break;
    if (registration->isRemoved) continue;

    ++registration->numRunningCalls;
    errors.guard([&] { registration->function(arguments); });
    --registration->numRunningCalls;
    const bool wasRemovedByCall = registration->isRemoved && registration->numRunningCalls == 0;
    if (wasRemovedByCall) registration->function = nullptr;  // `remove` couldn't free it while it was running
  }
}

}  // namespace runtime
