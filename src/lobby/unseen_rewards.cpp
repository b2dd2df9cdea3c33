#include "lobby/unseen_rewards.h"

#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/lists.h"

namespace lobby {

void UnseenRewards::update(bool may_disturb) {
  if (rewards_.empty() || !client_.isInForeground()) return;
  removeSeen();
  if (rewards_.empty()) return;

  const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
  if (!may_disturb || !is_home || !client_.frame.isIdle()) return;
  const Reward reward = runtime::takeFirst(rewards_);
  on_seen_();
  showUnseenRewards(client_, reward.report.params, *reward.answer);
}

// The game is in the foreground, so the player now sees the dialogs that were opened in the background.
void UnseenRewards::removeSeen() {
  const auto is_seen = [](const Reward& reward) { return reward.is_dialog_open; };
  const auto number_seen = std::erase_if(rewards_, is_seen);
  if (number_seen > 0) on_seen_();
}

}  // namespace lobby
