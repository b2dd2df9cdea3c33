#include "runtime/signal.h"

#include <algorithm>

namespace runtime {

struct Registration {
  Listeners::Function function;  // freed after `remove`, but never while it is running
  int priority;
  int calls = 0;
  bool removed = false;
};

Listener& Listener::operator=(Listener&& other) noexcept {
  if (this != &other) {
    remove();
    registration_ = std::move(other.registration_);
  }
  return *this;
}

void Listener::remove() {
  if (!registration_) return;
  const auto registration = std::move(registration_);
  registration->removed = true;
  if (registration->calls == 0) registration->function = nullptr;
}

Listener Listeners::add(Function function, int priority) {
  auto registration = std::make_shared<Registration>(Registration{std::move(function), priority});
  auto list = std::make_shared<List>();
  if (list_) {
    std::copy_if(list_->begin(), list_->end(), std::back_inserter(*list),
                 [](const auto& other) { return !other->removed; });
  }
  list->insert(
      std::find_if(list->begin(), list->end(), [&](const auto& other) { return other->priority < priority; }),
      registration);
  list_ = std::move(list);
  return Listener(std::move(registration));
}

void Listeners::dispatch(Errors& errors, void* arguments, const bool* stopped) {
  const auto list = list_;  // a copy, because this signal may be destroyed during the dispatch
  if (!list) return;
  for (const auto& registration : *list) {
    if (stopped && *stopped) break;
    if (registration->removed) continue;
    ++registration->calls;
    errors.guard([&] { registration->function(arguments); });
    if (--registration->calls == 0 && registration->removed) registration->function = nullptr;
  }
}

}  // namespace runtime
