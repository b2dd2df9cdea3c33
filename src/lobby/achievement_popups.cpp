#include "lobby/achievement_popups.h"

#include "lobby/client.h"
#include "lobby/data/achievements_set.h"
#include "lobby/dialogs/achievement_popup.h"
#include "runtime/lists.h"

namespace lobby {

using core::easing::Eval;

static constexpr char job[] = "achpopup";
static constexpr double arrival = 0.7, stay = 5.5, departure = 0.5;  // seconds

void AchievementPopups::checkAndPopupLatestAchievements() {
  auto& queue = client_.session->achievement_popup_queue;
  if (!queue.empty() && !client_.loop.task.exists(job)) popup(runtime::takeFirst(queue));
  takeOver();
}

// The server has the last word on what is achieved.
void AchievementPopups::takeOver() {
  GameSession& session = *client_.session;
  const std::uint32_t now = session.latest_server_achmask, before = session.user.achievementsMask();
  if (now == 0 || now == before) return;
  session.user.adjustAchievements(now);
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    if (!((now & ~before) >> bit & 1)) continue;
    session.achievement_popup_queue.push_back(bit);
    client_.track.AchievementUnlock("ach_" + std::to_string(bit));
  }
}

void AchievementPopups::popup(unsigned bit) {
  gui::Gui& gui = client_.gui;
  const auto popup = std::make_shared<AchievementPopup>(gui);
  popup->fillup(bit, client_.session->server_vars);
  popup->setScale(client_.frame.dialogScale());
  const double above = -popup->height(), place = client_.application.stage.stageHeight() * 0.05;
  gui.displayList.insert(*popup, gui::LAYER::GUI_POPUP, 0, above);
  gui.sounds.Play("income");

  core::Task& task = client_.loop.task;
  const auto leave = [=, &gui](double t) {
    popup->y = Eval(core::easing::circ_in, t, place, above);
    if (t == 1) gui.displayList.remove(*popup);
  };
  const auto wait = [=, &task](double t) {
    if (t == 1) task.namedProcess(job, leave, departure);
  };
  task.namedProcess(
      job,
      [=, &task](double t) {
        popup->y = Eval(core::easing::circ_out, t, above, place);
        if (t == 1) task.namedProcess(job, wait, stay);
      },
      arrival);
}

}  // namespace lobby
