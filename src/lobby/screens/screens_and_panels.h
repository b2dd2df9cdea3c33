// All screens of the lobby, and the panel above them. The source file lists them, so that adding one doesn't
// recompile the others.
#pragma once

#include "gui/registry.h"

namespace lobby {

class ScreensAndPanels : public gui::Registry {
 public:
  explicit ScreensAndPanels(gui::Gui& gui);
};

}  // namespace lobby
