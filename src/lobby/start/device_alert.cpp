#include "lobby/start/device_alert.h"

#include <algorithm>

#include "lobby/dialogs/dialog_msg_box.h"
#include "platform/static_config.h"

namespace lobby {

void fitIntoStage(gui::Symbol& view, const runtime::Stage& stage) {
  const double width = stage.stageWidth();
  const double height = stage.stageHeight();
  const double horizontal_scale = width / platform::StaticConfig::DESIGNTIME_WIDTH;
  const double vertical_scale = height / platform::StaticConfig::DESIGNTIME_HEIGHT;
  const double scale = std::min(horizontal_scale, vertical_scale);
  view.setScale(scale);

  const runtime::Rectangle& bounds = view.bounds();
  const double middle_x = bounds.x + bounds.width / 2;
  const double middle_y = bounds.y + bounds.height / 2;
  view.setPosition({width / 2 - middle_x * scale, height / 2 - middle_y * scale});
}

DeviceAlert::DeviceAlert(gui::Gui& gui, platform::LocalExtension::Alert alert)
    : gui_(gui), alert_(std::move(alert)), dark_background_(make<runtime::Shape>()) {
  const bool is_question = alert_.buttons.size() > 1;
  if (is_question) {
    const auto question = std::make_shared<Dialog_ConfirmationMsgBox>(gui);
    question->fillup(alert_.title, alert_.text);
    wireButton(question->btn_no, 0);  // of two buttons, the first one always means "no"
    wireButton(question->btn_yes, 1);
    box_ = question;
  } else {
    const auto notice = std::make_shared<Dialog_DefaultMsgBox>(gui);
    notice->fillup(alert_.title, alert_.text);
    wireButton(notice->btn_close, 0);
    box_ = notice;
  }
  addChild(box_);
  listeners_.push_back(gui.application.stage.resized.add([this] { layout(); }));
  layout();
  gui.taps.pause();  // because the next tap may be meant for what the alert covers
}

bool DeviceAlert::isOpen(const runtime::Stage& stage) {
  if (stage.children().empty()) return false;
  const runtime::DisplayObject* top = stage.children().back().get();  // alerts are above everything else
  return dynamic_cast<const DeviceAlert*>(top) != nullptr;
}

// Sets the button's caption, and answers the alert with this number when it is clicked.
void DeviceAlert::wireButton(gui::Button& button, int number) {
  button.setText(alert_.buttons.at(number));
  const auto on_click = [this, &button, number](const runtime::PointerEvent&) {
    // The pause only blocks the lobby's own views. So clicks that are too early for an alert are ignored
    // here.
    if (gui_.taps.ignoresClick()) return;
    const auto answer = [this, number] { closeAndAnswer(number); };
    gui_.ClickHandlerShim(&button, answer);  // plays the sound of a click first
  };
  listeners_.push_back(gui::addClickListener(gui_, button, on_click));
}

void DeviceAlert::closeAndAnswer(int button) {
  gui_.application.destroyLater(shared_from_this());  // not now, because its click handler is running
  removeFromParent();
  gui_.taps.pause();
  alert_.onButton(button);
}

// Called at first and whenever the window's size has changed.
void DeviceAlert::layout() {
  const double width = gui_.application.stage.stageWidth();
  const double height = gui_.application.stage.stageHeight();
  dark_background_.clear();
  dark_background_.rectangle({0, 0, width, height}, /*color=*/0, /*alpha=*/0.6);

  fitIntoStage(*box_, gui_.application.stage);
}

}  // namespace lobby
