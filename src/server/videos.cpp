#include "server/videos.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "runtime/lists.h"
#include "server/player.h"
#include "server/rules.h"

using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

void startVideo(Player& player, const std::string& reward) {
  static constexpr std::string_view rewards[] = {"emeralds", "catalysts", "scrolls", "bosscoins", "raids"};
  rejectUnless(runtime::holds(rewards, reward), "no such reward");

  // Each video costs a point, which regenerates. In records, these points are called "rewads".
  const lobby::ServerVariables& variables = player.rules.variables;
  const lobby::RegeneratingPool::Rate rate{.cap = static_cast<std::uint32_t>(variables.REWADS_BASE_CAP),
                                           .period = static_cast<double>(variables.REWADS_REGEN_SEC)};
  answerErrorUnless(player.points("rewads", rate) > 0, "no_points");
  player.spendPoints("rewads", /*amount=*/1, rate, /*since=*/player.now);
  player.record["video"] = {{"type", reward}, {"time", player.now}};
}

// Returns the reward for a video of this type, as the goods of a payment: such as {"rv_emeralds": 1}, with
// the payment's id.
static Record goodsForVideo(const Rules& rules, const Record& type, const std::string& paymentId) {
  struct Reward {
    const char* type;
    const char* field;  // of the goods
    std::uint32_t amount;
  };
  const lobby::ServerVariables& variables = rules.variables;
  const Reward rewards[] = {{"emeralds", "rv_emeralds", variables.REWADS_EMERALDS_REWARD},
                            {"catalysts", "rv_catalysts", variables.REWADS_CATALYSTS_REWARD},
                            {"scrolls", "rv_scrolls", variables.REWADS_SCROLLS_REWARD},
                            {"bosscoins", "rv_coins", variables.REWADS_BOSSCOINS_REWARD},
                            {"raids", "raid_trials", 1}};
  for (const Reward& reward : rewards) {
    if (type == reward.type) return {{reward.field, reward.amount}, {"id", paymentId}};
  }
  return {{"id", paymentId}};
}

Record takeVideoReward(Player& player, const std::string& paymentId) {
  // Milliseconds in which a video must be reported; long, since the device may be on standby meanwhile
  static constexpr double longest = core::MS_IN_DAY;
  const Record video = member(player.record, "video");
  const bool isRunning = video.is_object() && player.now <= toNumber(video["time"]) + longest;
  rejectUnless(isRunning, "no video was started");
  player.record.erase("video");
  return goodsForVideo(player.rules, video["type"], paymentId);
}

}  // namespace server
