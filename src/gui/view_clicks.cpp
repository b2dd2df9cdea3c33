/*
 * Remembers a callback for each control, but keeps click handlers only between activation and
 * deactivation; a callback set in the meantime takes effect at the next activation.
 */
#include "gui/view_clicks.h"

namespace gui {

void ViewClicks::set(runtime::DisplayObject& control, Callback callback) {
  // Has to come first, because the next step moves the callback away.
  if (isActive_) handlers_.insert_or_assign(&control, ClickHandler(gui_, control, callback));
  callbacks_.insert_or_assign(&control, std::move(callback));
}

void ViewClicks::activate() {
  isActive_ = true;
  for (const auto& [control, callback] : callbacks_) {
    handlers_.insert_or_assign(control, ClickHandler(gui_, *control, callback));
  }
}

void ViewClicks::deactivate() {
  isActive_ = false;
  handlers_.clear();
}

const ClickHandler* ViewClicks::find(const runtime::DisplayObject& control) const {
  const auto found = handlers_.find(&control);
  return found == handlers_.end() ? nullptr : &found->second;
}

}  // namespace gui
