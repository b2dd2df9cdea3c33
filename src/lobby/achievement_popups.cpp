/*
 * Turns changes of the server's achievement mask into popups. Each check first shows one waiting
 * entry of the session's queue, if no popup is running, and then queues newly set bits. A new bit
 * therefore appears at the next check at the earliest.
 */
#include "lobby/achievement_popups.h"

#include "lobby/client.h"
#include "lobby/data/achievements_set.h"
#include "lobby/dialogs/achievement_popup.h"
#include "lobby/popup.h"
#include "runtime/lists.h"

namespace lobby {

// The slide-in runs under this name, so finding the task holds back the next popup.
static constexpr char job[] = "achpopup";

void AchievementPopups::checkAndPopupLatestAchievements() {
  auto& queue = client_.session->achievement_popup_queue;
  if (!queue.empty() && !client_.loop.task.exists(job)) popup(runtime::takeFirst(queue));
  takeOver();
}

// The server has the last word on what is achieved.
void AchievementPopups::takeOver() {
  GameSession& session = *client_.session;
  const std::uint32_t now = session.latest_server_achmask, before = session.user.achievementsMask();
  // A mask of zero never clears the user's achievements.
  if (now == 0 || now == before) return;
  session.user.adjustAchievements(now);
  for (std::uint32_t bit = 0; bit < AchievementsSet::ACHIEVEMENTS_NUM; ++bit) {
    // From 5 to 7, only bit 1 is new; bits that the server has cleared are adopted without a
    // popup.
    if (!((now & ~before) >> bit & 1)) continue;
    session.achievement_popup_queue.push_back(bit);
    client_.track.AchievementUnlock("ach_" + std::to_string(bit));
  }
}

void AchievementPopups::popup(unsigned bit) {
  const auto popup = std::make_shared<AchievementPopup>(client_.gui);
  popup->fillup(bit, client_.session->server_vars);
  client_.gui.sounds.Play("income");
  slideIn(client_, popup, {.job = job, .place = 0.05, .arrival = 0.7, .stay = 5.5, .departure = 0.5});
}

}  // namespace lobby
