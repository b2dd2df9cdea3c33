#include "server/shunning.h"

#include <algorithm>
#include <cmath>
#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "server/counters.h"
#include "server/game.h"

using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

static constexpr char shunned[] = "shunned";  // field of a player's record, with the last exclusion
static constexpr double shortestShunning = core::MS_IN_MINUTE;
static constexpr double longestShunning = core::MS_IN_HOUR;

bool isShunned(const Player& player) {
  const double end = toNumber(member(member(player.record, shunned), "until"));
  const double remaining = end - player.now;
  // An exclusion that lasts longer was saved while the system clock was ahead.
  return remaining > 0 && remaining <= longestShunning;
}

// Returns how long the player's next exclusion takes. If the last one ended more than an hour ago, it is
// forgotten.
static double timeOfNextShunning(const Player& player) {
  const Record& last = member(player.record, shunned);
  const double lastEnd = toNumber(member(last, "until"));  // 0 if there was none
  const bool isLastForgotten = lastEnd + longestShunning < player.now;
  if (isLastForgotten) return shortestShunning;
  const double doubledTime = 2 * toNumber(member(last, "time"));
  return std::clamp(doubledTime, shortestShunning, longestShunning);
}

// Matches the player only with bots for a while.
static void shun(Game& game, Player& player) {
  const double time = timeOfNextShunning(player);
  player.record[shunned] = {{"time", time}, {"until", player.now + time}};

  const std::string minutes = std::to_string(std::lround(time / core::MS_IN_MINUTE));
  game.log.write(player.id + " didn't respond or left too early, and is only matched with bots for " +
                 minutes + " min");
}

void shunPlayersWhoLeft(Game& game, const Duel& duel) {
  static constexpr std::uint32_t mostLeftInAnHour = 5;
  for (const int side : {0, 1}) {
    if (duel.side(side).hasFailedToRespond) {
      shun(game, game.player(duel.players[side]));
    } else if (duel.side(side).hasLeftEarly) {
      Player& player = game.player(duel.players[side]);
      const std::uint32_t numLeft = countEvent(player.record["left_opponents"], player.now, core::MS_IN_HOUR);
      if (numLeft > mostLeftInAnHour) shun(game, player);
    }
  }
}

}  // namespace server
