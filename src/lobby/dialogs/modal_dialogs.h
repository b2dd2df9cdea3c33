// All dialogs of the lobby. The source lists them, so that a new one compiles alone.
#pragma once

#include "gui/registry.h"

namespace lobby {

class ModalDialogs : public gui::Registry {
 public:
  explicit ModalDialogs(gui::Gui& gui);
};

}  // namespace lobby
