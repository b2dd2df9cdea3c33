// All dialogs of the lobby. The source file lists them, so that adding one doesn't recompile the others.
#pragma once

#include "gui/registry.h"

namespace lobby {

class ModalDialogs : public gui::Registry {
 public:
  explicit ModalDialogs(gui::Gui& gui);
};

}  // namespace lobby
