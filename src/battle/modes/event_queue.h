// Events of the lobby that have to wait until the board is at rest. The opponent's next move, for example,
// may arrive while the units still fight.
#pragma once

#include <deque>
#include <functional>

#include "bridge/lobby_connection.h"
#include "runtime/application.h"

namespace battle {

class Mode;

class EventQueue {
 public:
  // Handles one event in each turn of the main loop in which `mode` is at rest.
  EventQueue(runtime::Application& application, const Mode& mode,
             std::function<void(const bridge::Event& event)> handle);

  void Add(const bridge::Event& event);
  void Clear();
  bool isEmpty() const { return events_.empty(); }

 private:
  void HandleNext();

  runtime::Application& application_;
  const Mode& mode_;
  const std::function<void(const bridge::Event& event)> handle_;
  std::deque<bridge::Event> events_;
  runtime::Listener turnListener_;  // subscribed while there are events
};

}  // namespace battle
