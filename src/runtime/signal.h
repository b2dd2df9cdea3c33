// Signals call their listeners, by priority and then in the order in which they were added.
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

// A subscription, held by the listener. Destroying it (or `remove`) unsubscribes at once, even during a
// dispatch.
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

// The common part of all signals. It isn't a template, because templates are compiled into the modules that
// use them. Lists of long-lived signals mustn't contain code of a module that has been closed.
class Listeners {
 public:
  using Function = std::function<void(void* arguments)>;

  Listener add(Function function, int priority);
  // Calls all listeners. Once `*stopped` is true, the remaining listeners aren't called. Null: they can't be
  // stopped.
  void dispatch(Errors& errors, void* arguments, const bool* stopped);

 private:
  using List = std::vector<std::shared_ptr<Registration>>;
  std::shared_ptr<const List> list_;  // replaced at every change, so that a running dispatch keeps its list
};

// A listener added during a dispatch is first called in the next one. An error in one listener is logged and
// doesn't stop the others.
template <class... Arguments>
class Signal {
 public:
  using Function = std::function<void(Arguments...)>;

  Signal() = default;
  Signal(const Signal&) = delete;

  [[nodiscard]] Listener add(Function function, int priority = 0) {
    auto callWithArguments = [function = std::move(function)](void* arguments) {
      std::apply(function, *static_cast<References*>(arguments));
    };
    return listeners_.add(std::move(callWithArguments), priority);
  }

  void dispatch(Errors& errors, Arguments... arguments) {
    References references(arguments...);
    listeners_.dispatch(errors, &references, stopFlag(arguments...));
  }

 private:
  using References = std::tuple<Arguments&...>;  // the form in which `Listeners` passes the arguments on
  // Listeners can stop an event if it has a member `stopped`. Other signals return null.
  static const bool* stopFlag(const auto&...) { return nullptr; }
  static const bool* stopFlag(const auto& event) requires requires { event.stopped; }
  { return &event.stopped; }

  Listeners listeners_;
};

// Events by name, which any object can subscribe to.
class Events {
 public:
  explicit Events(Errors& errors) : errors_(errors) {}

  [[nodiscard]] Listener on(const std::string& name, std::function<void()> function) {
    return signals_[name].add(std::move(function));
  }
  void dispatch(const std::string& name) {
    const auto found = signals_.find(name);
    const bool hadListeners = found != signals_.end();
    if (hadListeners) found->second.dispatch(errors_);
  }

 private:
  std::map<std::string, Signal<>> signals_;
  Errors& errors_;
};

}  // namespace runtime
