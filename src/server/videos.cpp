#include "server/videos.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "runtime/lists.h"
#include "server/player.h"
#include "server/regenerating_points.h"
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
  answerErrorUnless(pointsOf(player, "rewads", rate) > 0, "no_points");
  spendPoints(player, "rewads", /*amount=*/1, rate, /*since=*/player.now);
  player.record["video"] = {{"type", reward}, {"time", player.now}};
}

Record endVideo(Player& player) {
  // Milliseconds in which a video must be reported; long, since the device may be on standby meanwhile
  static constexpr double longest = core::MS_IN_DAY;
  const Record video = member(player.record, "video");
  const bool isRunning = video.is_object() && player.now <= toNumber(video["time"]) + longest;
  rejectUnless(isRunning, "no video was started");
  player.record.erase("video");
  return video["type"];
}

}  // namespace server
