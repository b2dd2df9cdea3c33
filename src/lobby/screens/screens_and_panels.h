// All screens of the lobby, and the panel above them. The source lists them, so that a new one compiles
// alone.
#pragma once

#include "gui/registry.h"

namespace lobby {

class ScreensAndPanels : public gui::Registry {
 public:
  explicit ScreensAndPanels(gui::Gui& gui);
};

}  // namespace lobby
