// The back key of Android phones: closes the top view like its own button. If only the kingdom is open, it
// quits the game.
#pragma once

#include <limits>

#include "gui/display_object_stack_controller.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class BackKey {
 public:
  using Stack = gui::DisplayObjectStackController;
  // Both stacks belong to the frame, which destroys this object first.
  BackKey(Client& client, const Stack& dialogs, const Stack& screens);

 private:
  void onPressed();
  void clickClosingButton();

  Client& client_;
  const Stack &dialogs_, &screens_;
  double pressed_at_ = -std::numeric_limits<double>::infinity();  // the last time, in milliseconds
  runtime::Listener key_down_listener_, key_up_listener_;
};

}  // namespace lobby
