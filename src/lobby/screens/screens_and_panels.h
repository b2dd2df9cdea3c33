// All screens of the lobby, and the panel above them.
#pragma once

#include "gui/registry.h"
#include "lobby/screens/screen.h"

namespace lobby {

class ScreensAndPanels : public Registry {
 public:
  explicit ScreensAndPanels(Gui& gui);
  ~ScreensAndPanels();

  // View<class Screen_Shop> screen_shop{*this, "screen_shop"};
};

}  // namespace lobby
