// A question of the device, above everything else. Only its answer ends it.
#pragma once

#include "gui/button.h"
#include "gui/gui.h"
#include "platform/local_extension.h"
#include "runtime/container.h"
#include "runtime/shape.h"

namespace lobby {

class DeviceAlert : public runtime::Container {
 public:
  DeviceAlert(gui::Gui& gui, platform::LocalExtension::Alert alert);
  static bool isOpen(const runtime::Stage& stage);  // any of them

 private:
  void listen(gui::Button& button, int number);
  void layout();
  void answer(int button);

  gui::Gui& gui_;
  const platform::LocalExtension::Alert alert_;
  runtime::Shape& shade_;
  std::shared_ptr<gui::Symbol> box_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
