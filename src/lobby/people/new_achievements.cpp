#include "lobby/people/new_achievements.h"

#include "lobby/client.h"
#include "lobby/dialogs/achievement_popup.h"
#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/frame/popup.h"
#include "lobby/rules/achievements_set.h"
#include "runtime/lists.h"

namespace lobby {

static constexpr char popup_task[] = "achpopup";

void NewAchievements::checkAndPopupLatestAchievements() {
  std::deque<std::uint32_t>& queue = client_.session->achievement_popup_queue;
  const bool is_lobby_visible = client_.gui.displayList.container().visible;  // false during battles
  const bool is_popup_visible = client_.loop.task.exists(popup_task);
  const bool can_show_next = is_lobby_visible && !is_popup_visible;
  if (can_show_next && !queue.empty()) popup(runtime::takeFirst(queue));
  addGrantedAchievements();
}

// Adds the achievements that the server has granted since the last call.
void NewAchievements::addGrantedAchievements() {
  GameSession& session = *client_.session;
  // Both masks have one bit for each achievement.
  const std::uint32_t granted = session.latest_server_achmask;  // 0 if the server has sent none yet
  const std::uint32_t known = session.user.achievementsMask();
  if (granted == 0 || granted == known) return;
  session.user.adjustAchievements(granted);
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    const std::uint32_t mask = 1U << bit;
    const bool is_new = (granted & mask) && !(known & mask);
    if (is_new) announceAchievement(bit);
  }

  // Refills only the list of achievements. Refilling other dialogs would interrupt the opening of the booster
  // that has earned the achievement.
  const bool is_list_open = client_.frame.modalDialog() == &client_.dialogs.get<Dialog_Achievements>();
  if (is_list_open) client_.frame.refill();
}

// Queues the achievement's popup, and reports the achievement to analytics and Steam.
void NewAchievements::announceAchievement(std::uint32_t bit) {
  client_.session->achievement_popup_queue.push_back(bit);
  client_.track.AchievementUnlock("ach_" + std::to_string(bit));
  const bool is_steam_build = client_.config.STEAM_APP != 0;
  if (!is_steam_build) return;
  const AchievementCategory& category = AchievementsSet::GetCategory(bit);
  const std::string steam_id = category.steamId(AchievementsSet::GetTier(bit));  // "ACH_GATHERER_1"
  client_.launcher.currentAccount()->social_api->setAchievement(steam_id);
}

// Shows an achievement for some seconds. It slides in and out.
void NewAchievements::popup(std::uint32_t bit) {
  const auto popup = std::make_shared<AchievementPopup>(client_.gui);
  popup->fillup(bit, client_.session->server_vars);
  client_.gui.sounds.Play("income");
  slideIn(client_, popup,
          {.job = popup_task, .place = 0.05, .arrival_sec = 0.7, .stay_sec = 5.5, .departure_sec = 0.5});
}

}  // namespace lobby
