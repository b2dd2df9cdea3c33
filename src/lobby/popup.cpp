#include "lobby/popup.h"

#include "lobby/client.h"

namespace lobby {

using core::easing::Eval;

void slideIn(Client& client, const std::shared_ptr<gui::Symbol>& popup, const Slide& slide) {
  popup->setScale(client.frame.dialogScale());
  gui::DisplayPriorityList& list = client.gui.displayList;
  const double above = -popup->height(), place = client.application.stage.stageHeight() * slide.place;
  list.insert(*popup, gui::LAYER::GUI_POPUP, client.frame.safe_area_insets[0], above);

  core::Task& task = client.loop.task;
  const auto leave = [=, &list](double t) {
    popup->y = Eval(core::easing::circ_in, t, place, above);
    if (t == 1) list.remove(*popup);
  };
  const auto wait = [=, &task](double t) {
    if (t == 1) task.namedProcess(slide.job, leave, slide.departure);
  };
  task.namedProcess(
      slide.job,
      [=, &task](double t) {
        popup->y = Eval(core::easing::circ_out, t, above, place);
        if (t == 1) task.namedProcess(slide.job, wait, slide.stay);
      },
      slide.arrival);
}

}  // namespace lobby
