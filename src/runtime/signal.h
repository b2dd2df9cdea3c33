// Listeners: a signal calls everyone who listens, by priority and then in order of registration.
#pragma once

#include <algorithm>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "runtime/log.h"

namespace runtime {

// Whoever listens keeps this; its end (or remove) ends the listening, at once and even during a dispatch.
class Listener {
 public:
  Listener() = default;
  explicit Listener(std::shared_ptr<bool> alive) : alive_(std::move(alive)) {}
  Listener(Listener&&) noexcept = default;
  Listener& operator=(Listener&& other) noexcept {
    remove();
    alive_ = std::move(other.alive_);
    return *this;
  }
  ~Listener() { remove(); }

  void remove() {
    if (alive_) *alive_ = false;
    alive_.reset();
  }
  explicit operator bool() const { return alive_ != nullptr; }

 private:
  std::shared_ptr<bool> alive_;
};

// One that is added during a dispatch waits for the next. An error in one listener is reported; the others go
// on.
template <class... Arguments>
class Signal {
 public:
  using Function = std::function<void(Arguments...)>;

  explicit Signal(Errors& errors) : errors_(errors) {}
  Signal(const Signal&) = delete;

  [[nodiscard]] Listener add(Function function, int priority = 0) {
    auto entry = std::make_shared<Entry>(Entry{std::move(function), priority, std::make_shared<bool>(true)});
    auto place = std::find_if(entries_.begin(), entries_.end(),
                              [&](const auto& other) { return other->priority < priority; });
    Listener listener(entry->alive);
    entries_.insert(place, std::move(entry));
    return listener;
  }

  void dispatch(Arguments... arguments) {
    std::erase_if(entries_, [](const auto& entry) { return !*entry->alive; });
    if (entries_.empty()) return;
    const auto now = entries_;
    for (const auto& entry : now) {
      if (*entry->alive) errors_.guard([&] { entry->function(arguments...); });
    }
  }

 private:
  struct Entry {
    Function function;
    int priority;
    std::shared_ptr<bool> alive;
  };
  std::vector<std::shared_ptr<Entry>> entries_;
  Errors& errors_;
};

// Events by name, for notices that any object may hear.
class Events {
 public:
  explicit Events(Errors& errors) : errors_(errors) {}

  [[nodiscard]] Listener on(const std::string& name, std::function<void()> function) {
    return signals_.try_emplace(name, errors_).first->second.add(std::move(function));
  }
  void dispatch(const std::string& name) {
    if (auto signal = signals_.find(name); signal != signals_.end()) signal->second.dispatch();
  }

 private:
  std::map<std::string, Signal<>> signals_;
  Errors& errors_;
};

}  // namespace runtime
