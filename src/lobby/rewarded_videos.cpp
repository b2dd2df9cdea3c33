#include "lobby/rewarded_videos.h"

#include <nlohmann/json.hpp>

#include "lobby/client.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_rewads.h"
#include "lobby/shop/store_purchases.h"
#include "platform/ads_manager.h"

namespace lobby {

RewardedVideos::RewardedVideos(Client& client, StorePurchases& store)
    : client_(client),
      store_(store),
      // How many videos the player may watch in a row, and after how many seconds another one
      rate_{static_cast<std::uint32_t>(client.session->server_vars.REWADS_BASE_CAP),
            static_cast<double>(client.session->server_vars.REWADS_REGEN_SEC)} {}

RegeneratingPool RewardedVideos::pool() const {
  return {.regen_start_time = client_.options.rewads_regen_start_time};
}

bool RewardedVideos::ready() const {
  const double now = client_.loop.clock.now();
  const bool has_points = pool().points(now, rate_) > 0;  // each video costs one
  if (!has_points || !client_.adverts->rewardedVideoReady()) return false;

  // Players get no videos in the first days after a payment or, if they have never paid, after registration.
  constexpr double day = 24 * 3600;  // seconds
  const ServerVariables& variables = client_.session->server_vars;
  const std::optional<double>& last_payment = client_.session->login->last_donation_time;
  if (last_payment) {
    const double time_since_payment = now - *last_payment;
    return time_since_payment >= variables.REWADS_INACTIVE_DAYS_FOR_DONATOR * day;
  }
  // The game clock counts from the player's registration.
  return now >= variables.REWADS_INACTIVE_DAYS_FOR_FREELOADER * day;
}

std::optional<double> RewardedVideos::nextPointRegenTime() const {
  return pool().secondsToNext(client_.loop.clock.now(), rate_);
}

void RewardedVideos::consumePoints(std::uint32_t amount) {
  RegeneratingPool pool = this->pool();
  pool.consume(amount, client_.loop.clock.now(), rate_);
  // Nothing else is stored, because the points follow from the time that has passed since then.
  client_.options.rewads_regen_start_time = pool.regen_start_time;
}

void RewardedVideos::showRewardedVideo(const std::string& type, const std::string& resource,
                                       std::uint32_t amount, std::function<void(bool)> on_result) {
  if (!on_result) on_result = [](bool) {};
  Dialog_Rewads& dialog = client_.dialogs.get<Dialog_Rewads>();
  const auto decline = [on_result] { on_result(false); };
  const auto accept = [=, this] { requestVideo(type, amount, on_result); };
  client_.frame.closeOnClick(dialog.btn_no, dialog, decline);
  client_.frame.closeOnClick(dialog.btn_yes, dialog, accept);
  dialog.fillup(resource, amount);
  client_.frame.showModalDialog(dialog);
}

// Asks the server whether the player may watch a video, and plays it.
void RewardedVideos::requestVideo(const std::string& type, std::uint32_t amount,
                                  const ResultCallback& on_result) {
  const auto on_answer = [this, on_result](const runtime::RecordPtr& answer) {
    if (!answer) return;  // the request failed, and the player has been informed
    const bool is_allowed = !answer->contains("error");
    if (is_allowed) return play(on_result);
    client_.messages.showNoticeBox(
        client_.language.tr("ПОЗЖЕ", "LATER"),
        client_.language.tr("Пока что роликов больше нет. Загляните попозже.",
                            "There are no more videos for now. Please come back later."));
  };
  client_.requests.modalCommand("misc", "rewads_start_playback", {{"type", type}, {"amount", amount}},
                                on_answer);
}

// Fetches the reward from the server, which credits it like a purchase.
static void receiveReward(Client& client, StorePurchases& store,
                          const std::function<void(bool rewarded)>& on_result) {
  const auto show_reward = [&client, &store, on_result](const runtime::RecordPtr& txn) {
    if (!txn) return on_result(false);
    client.gui.sounds.Play("win");
    store.applyAndShowInappTransactionResult(txn, [on_result] { on_result(true); });
  };
  // Nothing has to be started, since the player has watched the video already.
  const auto start = [](const std::function<void(bool credited)>& done) { done(true); };
  store.modalPollPendingTransactions(show_reward, start);
}

void RewardedVideos::play(const ResultCallback& on_result) {
  client_.frame.muteLobbyJukebox();
  consumePoints(1);
  // The callback doesn't use `this`, because a login during the video replaces this object.
  const auto on_end = [&client = client_, &store = store_, on_result](bool watched) {
    client.frame.unmuteLobbyJukebox();
    if (watched) {
      receiveReward(client, store, on_result);
    } else {
      on_result(false);
    }
  };
  client_.adverts->startRewardedVideo(on_end);
}

}  // namespace lobby
