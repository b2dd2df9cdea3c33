// All dialogs of the lobby, by class:
//   dialogs.get<Dialog_Settings>().update();
// The source file lists them, so that adding one doesn't recompile the code that uses others.
#pragma once

#include "gui/registry.h"

namespace lobby {

class ModalDialogs : public gui::Registry {
 public:
  explicit ModalDialogs(gui::Gui& gui);
};

}  // namespace lobby
