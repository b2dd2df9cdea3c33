#include "lobby/popup.h"

#include "lobby/client.h"

namespace lobby {

using core::easing::Eval;

// A notice on its way. Each step starts the next one when its progress reaches 1.
struct SlidingPopup {
  core::Task& task;
  gui::DisplayPriorityList& display_list;
  std::shared_ptr<gui::Symbol> popup;
  Slide slide;
  double hidden_y, visible_y;

  void arrive() const {
    const auto move = [notice = *this](double progress) {
      notice.popup->y = Eval(core::easing::circ_out, progress, notice.hidden_y, notice.visible_y);
      if (progress == 1) notice.stay();
    };
    task.namedProcess(slide.job, move, slide.arrival_sec);
  }

  void stay() const {
    const auto wait = [notice = *this](double progress) {
      if (progress == 1) notice.leave();
    };
    task.namedProcess(slide.job, wait, slide.stay_sec);
  }

  void leave() const {
    const auto move = [notice = *this](double progress) {
      notice.popup->y = Eval(core::easing::circ_in, progress, notice.visible_y, notice.hidden_y);
      if (progress == 1) notice.display_list.remove(*notice.popup);
    };
    task.namedProcess(slide.job, move, slide.departure_sec);
  }
};

void slideIn(Client& client, const std::shared_ptr<gui::Symbol>& popup, const Slide& slide) {
  popup->setScale(client.frame.dialogScale());
  const double hidden_y = -popup->height();  // just above the stage
  const double visible_y = client.application.stage.stageHeight() * slide.place;
  const double left = client.frame.safe_area_insets[0];
  client.gui.displayList.insert(*popup, gui::LAYER::GUI_POPUP, left, hidden_y);
  SlidingPopup{client.loop.task, client.gui.displayList, popup, slide, hidden_y, visible_y}.arrive();
}

}  // namespace lobby
