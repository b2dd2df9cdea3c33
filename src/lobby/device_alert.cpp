#include "lobby/device_alert.h"

#include <algorithm>

#include "lobby/dialogs/dialog_msg_box.h"
#include "platform/static_config.h"

namespace lobby {

DeviceAlert::DeviceAlert(gui::Gui& gui, platform::LocalExtension::Alert alert)
    : gui_(gui), alert_(std::move(alert)), shade_(make<runtime::Shape>()) {
  if (alert_.buttons.size() > 1) {
    const auto box = std::make_shared<Dialog_ConfirmationMsgBox>(gui);
    box->fillup(alert_.title, alert_.text);
    listen(box->btn_no, 0);  // of two buttons, the first one always means "no"
    listen(box->btn_yes, 1);
    box_ = box;
  } else {
    const auto box = std::make_shared<Dialog_DefaultMsgBox>(gui);
    box->fillup(alert_.title, alert_.text);
    listen(box->btn_close, 0);
    box_ = box;
  }
  addChild(box_);
  listeners_.push_back(gui.application.stage.resized.add([this] { layout(); }));
  layout();
  gui.pauseTaps();
}

bool DeviceAlert::isOpen(const runtime::Stage& stage) {
  return !stage.children().empty() && dynamic_cast<const DeviceAlert*>(stage.children().back().get());
}

void DeviceAlert::listen(gui::Button& button, int number) {
  button.setText(alert_.buttons.at(number));
  listeners_.push_back(gui::addClickListener(gui_, button, [this, &button, number](const auto&) {
    if (!gui_.ignoresClick()) gui_.ClickHandlerShim(&button, [this, number] { answer(number); });
  }));
}

void DeviceAlert::answer(int button) {
  gui_.application.release(shared_from_this());
  removeFromParent();
  gui_.pauseTaps();
  alert_.onButton(button);
}

void DeviceAlert::layout() {
  const double width = gui_.application.stage.stageWidth(), height = gui_.application.stage.stageHeight();
  shade_.clear();
  shade_.rectangle({0, 0, width, height}, 0, 0.6);
  namespace Config = platform::StaticConfig;
  const double scale = std::min(width / Config::DESIGNTIME_WIDTH, height / Config::DESIGNTIME_HEIGHT);
  const runtime::Rectangle& bounds = box_->bounds();
  box_->setScale(scale);
  box_->setPosition({(width - (2 * bounds.x + bounds.width) * scale) / 2,
                     (height - (2 * bounds.y + bounds.height) * scale) / 2});
}

}  // namespace lobby
