#include "lobby/frame/popup.h"

#include "lobby/client.h"

namespace lobby {

using core::easing::Eval;

void slideIn(Client& client, const std::shared_ptr<gui::Symbol>& popup, const Slide& slide) {
  popup->setScale(client.frame.dialogScale());
  const double hidden_y = -popup->height();  // just above the stage
  const double visible_y = client.application.stage.stageHeight() * slide.place;
  const double left = client.frame.safe_area_insets[0];  // such as the width of a notch
  client.gui.displayList.insert(*popup, gui::LAYER::GUI_POPUP, left, hidden_y);

  // The notice arrives, stays and leaves. Each of these steps is called in every frame, with its progress
  // from 0 to 1, and starts the next one at 1. So the last step is defined first. All have the same job name,
  // by which callers find out whether a notice is still shown.
  core::Task& task = client.loop.task;
  const auto leave = [=, &client](double progress) {
    popup->y = Eval(core::easing::circ_in, progress, visible_y, hidden_y);
    if (progress == 1) client.gui.displayList.remove(*popup);
  };
  const auto stay = [=, &task](double progress) {
    if (progress == 1) task.namedProcess(slide.job, leave, slide.departure_sec);
  };
  const auto arrive = [=, &task](double progress) {
    popup->y = Eval(core::easing::circ_out, progress, hidden_y, visible_y);
    if (progress == 1) task.namedProcess(slide.job, stay, slide.stay_sec);
  };
  task.namedProcess(slide.job, arrive, slide.arrival_sec);
}

}  // namespace lobby
