// Listeners: a signal calls everyone who listens, by priority and then in order of registration.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <tuple>
#include <vector>

#include "runtime/log.h"

namespace runtime {

struct Registration;

// Whoever listens keeps this; its end (or remove) ends the listening, at once and even during a dispatch.
class Listener {
 public:
  Listener() = default;
  explicit Listener(std::shared_ptr<Registration> registration) : registration_(std::move(registration)) {}
  Listener(Listener&&) noexcept = default;
  Listener& operator=(Listener&& other) noexcept;
  ~Listener() { remove(); }

  void remove();
  explicit operator bool() const { return registration_ != nullptr; }

 private:
  std::shared_ptr<Registration> registration_;
};

// What all signals share. It is compiled here, not in the templates below: a list that a signal keeps for
// long must not hold code of a module that has been closed.
class Listeners {
 public:
  using Function = std::function<void(void* arguments)>;

  Listener add(Function function, int priority);
  // An event that is stopped goes no further.
  void dispatch(Errors& errors, void* arguments, const bool* stopped);

 private:
  using List = std::vector<std::shared_ptr<Registration>>;
  std::shared_ptr<const List> list_;  // replaced at every change, so that a dispatch goes on with its own
};

// One that is added during a dispatch waits for the next. An error in one listener is noted and doesn't stop
// the others.
template <class... Arguments>
class Signal {
 public:
  using Function = std::function<void(Arguments...)>;

  Signal() = default;
  Signal(const Signal&) = delete;

  [[nodiscard]] Listener add(Function function, int priority = 0) {
    return listeners_.add(
        [function = std::move(function)](void* arguments) {
          std::apply(function, *static_cast<std::tuple<Arguments&...>*>(arguments));
        },
        priority);
  }

  void dispatch(Errors& errors, Arguments... arguments) {
    std::tuple<Arguments&...> all(arguments...);
    listeners_.dispatch(errors, &all, stopFlag(arguments...));
  }

 private:
  static const bool* stopFlag(const auto&...) { return nullptr; }
  static const bool* stopFlag(const auto& event) requires requires { event.stopped; }
  { return &event.stopped; }

  Listeners listeners_;
};

// Events by name, for notices that any object may hear.
class Events {
 public:
  explicit Events(Errors& errors) : errors_(errors) {}

  [[nodiscard]] Listener on(const std::string& name, std::function<void()> function) {
    return signals_[name].add(std::move(function));
  }
  void dispatch(const std::string& name) {
    if (auto signal = signals_.find(name); signal != signals_.end()) signal->second.dispatch(errors_);
  }

 private:
  std::map<std::string, Signal<>> signals_;
  Errors& errors_;
};

}  // namespace runtime
