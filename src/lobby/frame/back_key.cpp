#include "lobby/frame/back_key.h"

#include "gui/button.h"
#include "lobby/client.h"
#include "lobby/start/device_alert.h"
#include "runtime/keys.h"

namespace lobby {

// Listens to the key, and cancels it, because the system would close the game otherwise.
BackKey::BackKey(Client& client, const Stack& dialogs, const Stack& screens)
    : client_(client), dialogs_(dialogs), screens_(screens) {
  const auto take_back_key = [](runtime::KeyEvent& key) {  // returns false if it is a different key
    if (key.code != runtime::keyBack) return false;
    key.cancel();
    key.stop();
    return true;
  };
  const auto handle_key_down = [this, take_back_key](runtime::KeyEvent& key) {
    const bool is_back_key = take_back_key(key);
    if (is_back_key) onPressed();
  };
  runtime::Stage& stage = client.application.stage;
  key_down_listener_ = stage.keyDown.add(handle_key_down);
  key_up_listener_ = stage.keyUp.add(take_back_key);
}

void BackKey::onPressed() {
  const double now = client_.application.clock->milliseconds();
  const double since_last_press = now - pressed_at_;
  pressed_at_ = now;
  const runtime::Stage& stage = client_.application.stage;
  if (client_.frame.player_waits || stage.isInputBlocked() || DeviceAlert::isOpen(stage)) return;

  const bool is_only_kingdom_open = !dialogs_.on() && screens_.objectsStack().size() == 1;
  if (!is_only_kingdom_open) return clickClosingButton();

  // The back key quits the game only if it wasn't pressed during the last second. Otherwise one press too
  // many while closing several views would quit it.
  constexpr double shortest_pause = 1000;  // milliseconds
  const bool was_just_pressed = since_last_press < shortest_pause;
  if (was_just_pressed || client_.frame.tutorialRuns()) {
    client_.gui.sounds.Play("gui_cancel");
  } else {
    client_.exit();
  }
}

// Returns the control that closes the view, or null if it has none.
static runtime::DisplayObject* closingControlOf(const gui::Symbol& view, bool is_dialog) {
  if (!is_dialog) return view.find("btn_back");
  runtime::DisplayObject* control = view.find("btn_close");
  if (!control) control = view.find("btn_no");  // questions have no button for closing
  return control;
}

// Clicks the button that closes the top dialog, or the top screen if no dialog is open.
void BackKey::clickClosingButton() {
  const bool is_dialog = dialogs_.on();
  const Stack& stack = is_dialog ? dialogs_ : screens_;
  const auto* view = dynamic_cast<const gui::Symbol*>(stack.objectOnTop());
  if (!view) return;
  const runtime::DisplayObject* control = closingControlOf(*view, is_dialog);
  if (!control) return;

  const auto* button = dynamic_cast<const gui::Button*>(control);  // null if the control is no button
  const bool is_disabled = button && !button->enabled();
  const bool is_usable = control->visible && !is_disabled && !client_.frame.tutorialRuns();
  const gui::ClickHandler* click = stack.findClickHandler(*control);
  if (click && is_usable) {
    (*click)();
  } else {
    client_.gui.sounds.Play("gui_cancel");
  }
}

}  // namespace lobby
