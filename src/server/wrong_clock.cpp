#include "server/wrong_clock.h"

#include <nlohmann/json.hpp>

#include "core/durations.h"
#include "lobby/rules/login_keys.h"
#include "lobby/rules/user_keys.h"

using lobby::ItemKey, lobby::LoginKey, lobby::UserKey;
using runtime::member, runtime::Record, runtime::toNumber;

namespace server {

bool isWaitTooLong(double end, double now) {
  static constexpr double longestWait = 30 * core::MS_IN_DAY;  // all mines, chests and upgrades take less
  return end > now + longestWait;
}

// Fields of a player's record with the starts and ends of waiting times, in milliseconds
static constexpr const char* waits[] = {
    LoginKey::DRAGONEGG_REGEN_TIME_MS, LoginKey::SECRET_END_TIME_MS,   UserKey::WEEKLYEVENT_CD_END_MS,
    LoginKey::NEXT_FIRST_VICTORY_MS,   UserKey::RAID_TRIALS_RESET_MS,  LoginKey::LAST_TICKET_SENT_MS,
    UserKey::EXPTS_REGEN_START_MS,     UserKey::RESPTS_REGEN_START_MS, UserKey::PORTAL_SHARD_REGEN_START_MS};

void shortenWaits(Record& user, double now) {
  const double msAhead = toNumber(member(user, UserKey::LAST_LOGIN_MS)) - now;
  const bool wasClockAhead = msAhead > 0;
  if (!wasClockAhead) return;
  user[UserKey::LAST_LOGIN_MS] = now;  // so that the waits are shortened only once

  for (const char* wait : waits) {
    const bool isSet = member(user, wait).is_number();
    if (isSet) user[wait] = toNumber(user[wait]) - msAhead;
  }
  for (Record& item : user[UserKey::INV_ITEMS]["items"]) {
    for (const char* wait : {ItemKey::TIMER_END, ItemKey::UPGRADE_END}) {  // in seconds
      const double end = toNumber(member(item, wait));
      const bool isWaiting = end != 0;
      if (isWaiting) item[wait] = end - msAhead / 1000;
    }
  }
}

void resetImpossibleWaits(Record& user, double now) {
  for (const char* wait : waits) {
    const double time = toNumber(member(user, wait));
    if (isWaitTooLong(time, now)) user[wait] = 0;
  }
  // This isn't a wait, but the time that players have for the lottery, so `shortenWaits` doesn't change it.
  const double lotteryEnd = toNumber(member(user, LoginKey::LOTTERY_END_TIME_MS));
  if (isWaitTooLong(lotteryEnd, now)) user[LoginKey::LOTTERY_END_TIME_MS] = 0;
}

// VIP and a subscription keep the dates of their ends, which are right if only the present clock is wrong.
// They are stored relative to the registration: if it moves from June 10 to June 1, VIP until June 15 ends 14
// days after it instead of 5. `msMovedBack` is 9 days in this example.
static void keepDatesOfVip(Record& player, double msMovedBack) {
  // VIP that had ended before the last login mustn't begin again.
  Record& session = player["session"];
  const double vipEnd = toNumber(member(session, UserKey::VIP_ENDS_MS));  // 0 without VIP
  const double lastLogin = toNumber(member(player["user"], UserKey::LAST_LOGIN_MS));
  const bool hadVipAtLastLogin = vipEnd > 0 && vipEnd > lastLogin;
  if (hadVipAtLastLogin) session[UserKey::VIP_ENDS_MS] = vipEnd + msMovedBack;

  Record& subscription = player["subscription"];
  if (subscription.is_object()) {
    Record& end = subscription["ends_ms"];
    end = toNumber(end) + msMovedBack;
  }
}

bool correctRegistration(Record& player, double unixTime) {
  const double registration = toNumber(member(member(player, "user"), UserKey::REG_DATE));
  if (registration <= unixTime) return false;

  // If the system clock shows an earlier Unix time than this, it hasn't been set yet.
  static constexpr double earliest = 1.7e12;  // 14 November 2023
  if (unixTime < earliest) return false;

  player["user"][UserKey::REG_DATE] = unixTime;
  keepDatesOfVip(player, registration - unixTime);
  return true;
}

}  // namespace server
