// The click handlers of a dialog or a screen, by control. They only react while the view is on top.
#pragma once

#include <functional>
#include <map>

#include "gui/click_handler.h"

namespace gui {

class ViewClicks {
 public:
  using Callback = std::function<void()>;
  using Callbacks = std::map<runtime::DisplayObject*, Callback>;

  ViewClicks(Gui& gui, Callbacks callbacks) : gui_(gui), callbacks_(std::move(callbacks)) {}

  void set(runtime::DisplayObject& control, Callback callback);  // replaces the control's previous handler
  void takeMissingFrom(ViewClicks& other) { callbacks_.merge(other.callbacks_); }
  void activate();
  void deactivate();
  const ClickHandler* find(const runtime::DisplayObject& control) const;  // null if it doesn't react

 private:
  Gui& gui_;
  Callbacks callbacks_;
  bool isActive_ = false;
  std::map<const runtime::DisplayObject*, ClickHandler> handlers_;  // empty unless active
};

}  // namespace gui
