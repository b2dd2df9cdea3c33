/*
 * Works out what the player may do at this moment from stored counts, start times and end times,
 * using the session's clock and variables. Exploration points and portal shards are left to a
 * RegeneratingPool, which gets a newly built rate with each call. Raids use a plain counter and a
 * renewal time instead. An active VIP account raises the caps of exploration points and raids, so
 * both depend on the time too.
 */
#include "lobby/data/user_allowances.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "core/game_clock.h"
#include "lobby/data/game_session.h"
#include "lobby/data/records.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "lobby/rules/user_keys.h"
#include "platform/static_config.h"

namespace lobby {

using platform::StaticConfig::PORTAL_SEAL_SHARDS;
using runtime::Record;

static constexpr double SECONDS_IN_DAY = 86400;

void UserAllowances::readAllowances(const Record& data, Faults& faults) {
  // Reads each number separately, so that all faults are reported.
  const auto read = [&](const char* key, std::uint32_t& number) {
    faults.addIfThrows("user", [&] { number = unsignedIn(data, key); });
  };
  // Only the bonus days are read here. The end of the VIP account itself is set by
  // `adjustVipStatus`.
  read(UserKey::VIP_BONUS_DAYS, vip_bonus_days_);
  read(UserKey::EXPTS_EXTRA, exploration_.extra);
  read(UserKey::RAID_TRIALS, raid_trials_);

  exploration_.regen_start_time = secondsFromMs(data, UserKey::EXPTS_REGEN_START_MS);
  portal_shards_.regen_start_time = secondsFromMs(data, UserKey::PORTAL_SHARD_REGEN_START_MS);
  weeklyevent_cd_end_time_ = secondsFromMs(data, UserKey::WEEKLYEVENT_CD_END_MS);
  raid_trials_reset_time_ = secondsFromMs(data, UserKey::RAID_TRIALS_RESET_MS);
}

// Returns how many exploration points or raids the player can have at most. VIP multiplies the usual number,
// which is `cap`.
std::uint32_t UserAllowances::increasedByVip(std::int32_t cap) const {
  const std::int64_t factor = vipAccountActive() ? session_->server_vars.vip_params.cap_mult : 1;
  constexpr std::int64_t largest = std::numeric_limits<std::uint32_t>::max();
  // The product is calculated in 64 bits: a cap of 1500000000 doubled is 3000000000, which
  // wouldn't fit into the signed type of `cap`. A negative product becomes 0 rather than a huge
  // unsigned number.
  const std::int64_t increased_cap = std::clamp<std::int64_t>(cap * factor, 0, largest);
  return static_cast<std::uint32_t>(increased_cap);
}

// Exploration points

std::uint32_t UserAllowances::explorationPointsCap() const {
  return increasedByVip(session_->server_vars.EXPLORATION_POINTS_CAP);
}

RegeneratingPool::Rate UserAllowances::explorationRate() const {
  const double seconds_per_point = session_->server_vars.EXPLORATION_POINTS_REGEN_SEC;
  return {.cap = explorationPointsCap(), .period = seconds_per_point};
}

std::uint32_t UserAllowances::explorationPoints() const {
  return exploration_.points(session_->clock.now(), explorationRate());
}

std::optional<double> UserAllowances::nextExplorationPointRegenTime() const {
  return exploration_.secondsToNext(session_->clock.now(), explorationRate());
}

void UserAllowances::consumeExplorationPoints(std::uint32_t amount) {
  ASSERT(amount > 0);
  exploration_.consume(amount, session_->clock.now(), explorationRate());
}

void UserAllowances::increaseExtraExplorationPoints(std::uint32_t amount) {
  // Extra points are added on top, without regard to the cap.
  exploration_.extra += amount;
  session_->news.onEarned(ResourceType::EXPLORATIONPOINTS, amount);
}

// The portal's white seal

RegeneratingPool::Rate UserAllowances::portalShardRate() const {
  const double seconds_per_shard = session_->server_vars.PORTAL_SHARD_REGEN_PERIOD;
  return {.cap = PORTAL_SEAL_SHARDS, .period = seconds_per_shard};
}

std::uint32_t UserAllowances::regeneratedPortalShards() const {
  return portal_shards_.regeneratedPoints(session_->clock.now(), portalShardRate());
}

double UserAllowances::whitePortalShardRegenTimer() const {
  const double period = portalShardRate().period;
  // The period must be above 0, since `fmod` with a divisor of 0 gives no number.
  const bool is_regenerating = portal_shards_.regen_start_time && period > 0;
  if (!is_regenerating) return 0;
  const double since_start = session_->clock.now() - *portal_shards_.regen_start_time;
  // With a period of 100 seconds and 250 since the start, 50 have passed since the last shard and
  // 50 remain. At exactly 200, a whole period remains.
  const double since_last_shard = std::fmod(since_start, period);
  return period - since_last_shard;
}

// The rate uses the same constant as its cap, so being equal to it means that the seal is full.
bool UserAllowances::whitePortalSealReady() const { return regeneratedPortalShards() == PORTAL_SEAL_SHARDS; }

void UserAllowances::consumeWhitePortalSeal() {
  portal_shards_.regen_start_time = session_->clock.now();  // now, the seal has no shards
}

void UserAllowances::speedupWhitePortalSeal() {
  portal_shards_.regen_start_time.reset();  // without a start time, the seal has all its shards
}

// VIP

std::optional<double> UserAllowances::vipEndsTime() {
  // Without this step, the stored end could lie in the past although bonus days still keep the
  // account active.
  extendVipIfExpired();
  return vip_ends_time_;
}

// Uses up the bonus days. If even they have passed, the player has no VIP account any more.
void UserAllowances::extendVipIfExpired() {
  const double now = session_->clock.now();
  // If the account ended 2 days ago, 3 bonus days move its end to 1 day from now. A single bonus
  // day would leave it 1 day in the past, so the end is removed below.
  const bool is_expired = vip_ends_time_ && *vip_ends_time_ < now;
  if (!is_expired) return;

  *vip_ends_time_ += vip_bonus_days_ * SECONDS_IN_DAY;
  vip_bonus_days_ = 0;
  const bool is_still_expired = *vip_ends_time_ < now;
  if (is_still_expired) vip_ends_time_.reset();
}

bool UserAllowances::vipAccountActive() const {
  if (!vip_ends_time_) return false;
  // Counts the bonus days without using them up, so the answer is the same before and after
  // `extendVipIfExpired`. In both places, the exact end still belongs to the VIP time.
  const double end_time = *vip_ends_time_ + vip_bonus_days_ * SECONDS_IN_DAY;
  return end_time >= session_->clock.now();
}

// Raids

std::uint32_t UserAllowances::raidTrialsCap() const {
  return increasedByVip(session_->server_vars.RAID_MAX_TRIALS);
}

void UserAllowances::renewRaidTrialsIfDue() {
  const bool is_due = raid_trials_reset_time_ && session_->clock.now() >= *raid_trials_reset_time_;
  // This also clears the renewal time, so a renewal that is due is carried out just once.
  if (is_due) renewRaidTrials();
}

bool UserAllowances::raidPossible() {
  renewRaidTrialsIfDue();
  return raid_trials_ > 0;
}

double UserAllowances::raidRenewalEndTime() {
  renewRaidTrialsIfDue();
  return raid_trials_reset_time_.value_or(0);
}

std::uint32_t UserAllowances::raidRenewalPrice() {
  const auto full_price = static_cast<std::uint32_t>(session_->server_vars.RAID_TRIAL_SPEEDUP_PRICE);
  // This period is in minutes, while `seconds_left` is in seconds.
  const auto minutes = static_cast<std::uint32_t>(session_->server_vars.RAID_RENEWAL_PERIOD);
  // Carries out a renewal that is due before the price is calculated. If the player isn't waiting,
  // the end time is 0 and the difference is negative.
  const double seconds_left = raidRenewalEndTime() - session_->clock.now();
  return ServerVariables::speedupPrice(full_price, minutes, seconds_left);
}

void UserAllowances::renewRaidTrials() {
  // The cap is taken at this moment. If the VIP account ends later, the attempts already given
  // stay.
  raid_trials_ = raidTrialsCap();
  raid_trials_reset_time_.reset();
}

void UserAllowances::consumeRaidTrial() {
  // A renewal that is due isn't carried out here, so `raidPossible` should be called first.
  ASSERT(raid_trials_ > 0);
  --raid_trials_;
  // The wait has already begun if this attempt was refunded.
  const bool is_waiting = raid_trials_reset_time_.has_value();
  // Returning while a wait is running keeps its end time. Setting it again would make the player
  // wait longer.
  if (raid_trials_ > 0 || is_waiting) return;

  // All attempts are renewed together, some time after the last one was used.
  const double seconds_to_renewal = session_->server_vars.RAID_RENEWAL_PERIOD * 60.0;
  raid_trials_reset_time_ = session_->clock.now() + seconds_to_renewal;
}

// The weekly event

bool UserAllowances::weeklyEventAttemptAllowed() const {
  if (!weeklyevent_cd_end_time_) return true;
  // At the exact end time the attempt isn't allowed yet, unlike raids, whose renewal is due at
  // that very moment.
  return session_->clock.now() > *weeklyevent_cd_end_time_;
}

}  // namespace lobby
