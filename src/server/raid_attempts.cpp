#include "server/raid_attempts.h"

#include <algorithm>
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

// How often an answer got lost since the last refill, as clients claim. Only the first ones are refunded.
static constexpr char refundClaimsKey[] = "raids_given_back";
static constexpr std::uint32_t mostRefunds = 2;

void refillRaids(Player& player) {
  player.record.erase(refundClaimsKey);  // `refundRaid` counts its few refunds from 0 again
  player.user()[UserKey::RAID_TRIALS] = mostAttempts(player);
  player.user().erase(UserKey::RAID_TRIALS_RESET_MS);
}

void refillRaidsIfDue(Player& player) {
  const Record& waitEnd = member(player.user(), UserKey::RAID_TRIALS_RESET_MS);
  const bool isWaiting = waitEnd.is_number();
  const bool isDue = isWaiting && player.now + clockTolerance >= toNumber(waitEnd);
  if (isDue) refillRaids(player);
}

// Logs once that `refundRaid` has stopped refunding interrupted raids, since that function has no access to
// the log. The player's record contains how many refunds were claimed. After logging, this counter is raised
// by one, so that it isn't logged again.
static void logFirstDeniedRefund(Game& game, Player& player) {
  static constexpr std::uint32_t firstDenied = mostRefunds + 1, firstDeniedAndLogged = mostRefunds + 2;
  if (toUnsigned(member(player.record, refundClaimsKey)) != firstDenied) return;
  player.record[refundClaimsKey] = firstDeniedAndLogged;
  game.log.write(player.id +
                 " has interrupted more raids than a bad connection explains; the attempts aren't refunded");
}

void payRaid(Game& game, Player& player) {
  logFirstDeniedRefund(game, player);
  refillRaidsIfDue(player);
  Record& user = player.user();
  const std::uint32_t before = toUnsigned(user[UserKey::RAID_TRIALS]);
  rejectUnless(before > 0, "no attempts left");
  const std::uint32_t left = before - 1;
  user[UserKey::RAID_TRIALS] = left;
  const bool wasLast = left == 0;
  if (wasLast) {
    const double wait = player.rules.variables.RAID_RENEWAL_PERIOD * 60e3;  // from minutes to milliseconds
    user[UserKey::RAID_TRIALS_RESET_MS] = player.now + wait;
  }
}

void refundRaid(Player& player) {
  const std::uint32_t claims = increase(player.record[refundClaimsKey], 1);
  if (claims > mostRefunds) return;

  const std::uint32_t left = toUnsigned(player.user()[UserKey::RAID_TRIALS]);
  player.user()[UserKey::RAID_TRIALS] = std::min(left + 1, mostAttempts(player));
  if (left == 0) player.user().erase(UserKey::RAID_TRIALS_RESET_MS);  // no need to wait any more
}

}  // namespace server
