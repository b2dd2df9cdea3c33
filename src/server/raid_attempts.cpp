#include "server/raid_attempts.h"

#include <nlohmann/json.hpp>

#include "lobby/rules/user_keys.h"
#include "server/counters.h"
#include "server/game.h"

using lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber, runtime::toUnsigned;

namespace server {

// Returns how many raids the player can begin before a waiting time. VIP raises this number.
static std::uint32_t mostAttempts(const Player& player) {
  const lobby::ServerVariables& variables = player.rules.variables;
  const std::int32_t factor = player.vip() ? variables.vip_params.cap_mult : 1;
  return static_cast<std::uint32_t>(variables.RAID_MAX_TRIALS * factor);
}

// Field of a player's record: how many raids were interrupted since the last refill, as the client claims
static constexpr char interruptedRaids[] = "raids_given_back";

void refillRaids(Player& player) {
  player.record.erase(interruptedRaids);
  player.user()[UserKey::RAID_TRIALS] = mostAttempts(player);
  player.user().erase(UserKey::RAID_TRIALS_RESET_MS);
}

void refillRaidsIfDue(Player& player) {
  const Record& waitEnd = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  const bool isWaiting = waitEnd.is_number();
  const bool isDue = isWaiting && player.now + clockTolerance >= toNumber(waitEnd);
  if (isDue) refillRaids(player);
}

void payRaid(Player& player) {
  refillRaidsIfDue(player);
  Record& user = player.user();
  const std::uint32_t before = toUnsigned(user[UserKey::RAID_TRIALS]);
  rejectUnless(before > 0, "no attempts left");
  const std::uint32_t left = before - 1;
  user[UserKey::RAID_TRIALS] = left;
  const bool wasLast = left == 0;
  // The wait has already begun if this attempt was refunded.
  const bool isWaiting = member(user, UserKey::RAID_TRIALS_RESET_MS).is_number();
  if (wasLast && !isWaiting) {
    const double wait = player.rules.variables.RAID_RENEWAL_PERIOD * 60e3;  // from minutes to milliseconds
    user[UserKey::RAID_TRIALS_RESET_MS] = player.now + wait;
  }
}

void refundRaid(Game& game, Player& player) {
  refillRaidsIfDue(player);
  const std::uint32_t left = toUnsigned(player.user()[UserKey::RAID_TRIALS]);
  // Players whose VIP has ended may even have more.
  const bool areAllLeft = left >= mostAttempts(player);
  if (areAllLeft) return;

  static constexpr std::uint32_t mostRefunds = 2;
  const std::uint32_t interrupted = increase(player.record[interruptedRaids], 1);
  if (interrupted > mostRefunds) {
    const bool isFirstDenied = interrupted == mostRefunds + 1;
    if (isFirstDenied) {  // later ones aren't logged
      game.log.write(
          player.id +
          " has interrupted more raids than a bad connection explains; the attempts aren't refunded");
    }
    return;
  }

  // If this was the last attempt, the wait for the others goes on.
  player.user()[UserKey::RAID_TRIALS] = left + 1;
}

}  // namespace server
