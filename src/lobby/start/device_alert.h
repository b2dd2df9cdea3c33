// An alert of the device, shown above everything else until the player answers it. `Client` opens one when
// `NativeAppBackend::alertDialog` is called.
#pragma once

#include "gui/button.h"
#include "gui/gui.h"
#include "platform/local_extension.h"
#include "runtime/container.h"
#include "runtime/shape.h"

namespace lobby {

// Scales a view that is drawn for a stage of the design's size, and puts it into the middle of the stage.
void fitIntoStage(gui::Symbol& view, const runtime::Stage& stage);

class DeviceAlert : public runtime::Container {
 public:
  DeviceAlert(gui::Gui& gui, platform::LocalExtension::Alert alert);
  static bool isOpen(const runtime::Stage& stage);  // whether any alert is open

 private:
  void wireButton(gui::Button& button, int number);
  void layout();
  void closeAndAnswer(int button);

  gui::Gui& gui_;
  const platform::LocalExtension::Alert alert_;
  runtime::Shape& dark_background_;
  std::shared_ptr<gui::Symbol> box_;
  std::vector<runtime::Listener> listeners_;
};

}  // namespace lobby
