// Values that refill or expire with time
#include <algorithm>
#include <cmath>
#include <limits>

#include "core/game_clock.h"
#include "lobby/data/clan.h"
#include "lobby/data/game_session.h"
#include "lobby/data/login_data.h"
#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"

namespace lobby {

using platform::StaticConfig::PORTAL_SEAL2_ID, platform::StaticConfig::PORTAL_SEAL3_ID,
    platform::StaticConfig::PORTAL_SEAL_SHARDS;

static constexpr double SECONDS_IN_DAY = 86400;

// Returns how many exploration points or raids the player can have at most. VIP multiplies the usual number,
// which is `cap`.
std::uint32_t User::increasedByVip(std::int32_t cap) {
  const std::int64_t factor = vipAccountActive() ? session().server_vars.vip_params.cap_mult : 1;
  constexpr std::int64_t largest = std::numeric_limits<std::uint32_t>::max();
  const std::int64_t increased_cap = std::clamp<std::int64_t>(cap * factor, 0, largest);
  return static_cast<std::uint32_t>(increased_cap);
}

// Exploration points
std::uint32_t User::explorationPointsCap() {
  return increasedByVip(session().server_vars.EXPLORATION_POINTS_CAP);
}

RegeneratingPool::Rate User::explorationRate() {
  const double seconds_per_point = session().server_vars.EXPLORATION_POINTS_REGEN_SEC;
  return {.cap = explorationPointsCap(), .period = seconds_per_point};
}

std::uint32_t User::explorationPoints() {
  return exploration_.points(session().clock.now(), explorationRate());
}

std::optional<double> User::nextExplorationPointRegenTime() {
  return exploration_.secondsToNext(session().clock.now(), explorationRate());
}

void User::consumeExplorationPoints(std::uint32_t amount) {
  ASSERT(amount > 0);
  exploration_.consume(amount, session().clock.now(), explorationRate());
}

void User::increaseExtraExplorationPoints(std::uint32_t amount) {
  exploration_.extra += amount;
  session().news.onEarned(ResourceType::EXPLORATIONPOINTS, amount);
}

// Revival points

std::uint32_t User::ressurectionPointsCap() const {
  if (!clanTag) return 0;
  const Clan* clan = session().cachedClan(*clanTag);
  ASSERT(clan, clanTag->c_str());
  return clan->valueOf(ClanBuildingType::FOUNTAIN);
}

RegeneratingPool::Rate User::ressurectionRate() const {
  const double seconds_per_point = session().server_vars.RESSURECTION_POINTS_REGEN_SEC;
  return {.cap = ressurectionPointsCap(), .period = seconds_per_point};
}

std::uint32_t User::ressurectionPoints() const {
  return ressurection_.points(session().clock.now(), ressurectionRate());
}

std::optional<double> User::nextRessurectionPointRegenTime() const {
  return ressurection_.secondsToNext(session().clock.now(), ressurectionRate());
}

void User::consumeRessurectionPoints(std::uint32_t amount) {
  ASSERT(amount > 0);
  ressurection_.consume(amount, session().clock.now(), ressurectionRate());
}

void User::increaseExtraRessurectionPoints(std::uint32_t amount) {
  ressurection_.extra += amount;
  session().news.onEarned("respts", amount);
}

// The portal
RegeneratingPool::Rate User::portalShardRate() const {
  const double seconds_per_shard = session().server_vars.PORTAL_SHARD_REGEN_PERIOD;
  return {.cap = PORTAL_SEAL_SHARDS, .period = seconds_per_shard};
}

std::uint32_t User::regeneratedPortalShards() const {
  return portal_shards_.regeneratedPoints(session().clock.now(), portalShardRate());
}

double User::whitePortalShardRegenTimer() const {
  const double period = portalShardRate().period;
  const bool is_regenerating = portal_shards_.regen_start_time && period > 0;
  if (!is_regenerating) return 0;
  const double since_start = session().clock.now() - *portal_shards_.regen_start_time;
  const double since_last_shard = std::fmod(since_start, period);
  return period - since_last_shard;
}

std::uint32_t User::getPortalSealProgress(std::uint32_t idx) const {
  switch (idx) {
    case 0:
      return regeneratedPortalShards();  // the white seal's shards regenerate with time
    case 1:
      return amountOf(PORTAL_SEAL2_ID);  // those of the other seals are items
    case 2:
      return amountOf(PORTAL_SEAL3_ID);
  }
  return 0;
}

void User::increasePortalSealProgress(const std::string& seal_sku_id) { addItem(seal_sku_id, 1); }

void User::consumeWhitePortalSeal() {
  portal_shards_.regen_start_time = session().clock.now();  // now, the seal has no shards
}

void User::speedupWhitePortalSeal() {
  portal_shards_.regen_start_time.reset();  // without a start time, the seal has all its shards
}

// VIP

std::optional<double> User::vipEndsTime() {
  const double now = session().clock.now();
  const bool is_expired = vip_ends_time_ && *vip_ends_time_ < now;
  if (!is_expired) return vip_ends_time_;

  *vip_ends_time_ += vip_bonus_days_ * SECONDS_IN_DAY;
  vip_bonus_days_ = 0;
  const bool is_still_expired = *vip_ends_time_ < now;
  if (is_still_expired) vip_ends_time_.reset();
  return vip_ends_time_;
}

bool User::vipAccountActive() const {
  if (!vip_ends_time_) return false;
  const double end_time = *vip_ends_time_ + vip_bonus_days_ * SECONDS_IN_DAY;
  return end_time >= session().clock.now();
}

// Raids
std::uint32_t User::raidTrialsCap() { return increasedByVip(session().server_vars.RAID_MAX_TRIALS); }

double User::raidRenewalEndTime() {
  const bool is_due = raid_trials_reset_time_ && session().clock.now() >= *raid_trials_reset_time_;
  if (is_due) renewRaidTrials();
  return raid_trials_reset_time_.value_or(0);
}

std::uint32_t User::raidRenewalPrice() {
  const auto full_price = static_cast<std::uint32_t>(session().server_vars.RAID_TRIAL_SPEEDUP_PRICE);
  const auto minutes = static_cast<std::uint32_t>(session().server_vars.RAID_RENEWAL_PERIOD);
  const double seconds_left = raidRenewalEndTime() - session().clock.now();
  return ServerVariables::speedupPrice(full_price, minutes, seconds_left);
}

void User::renewRaidTrials() {
  raid_trials_ = raidTrialsCap();
  raid_trials_reset_time_.reset();
}

void User::consumeRaidTrial() {
  ASSERT(raid_trials_ > 0);
  --raid_trials_;
  if (raid_trials_ > 0) return;

  // All attempts are renewed together, some time after the last one was used.
  const double seconds_to_renewal = session().server_vars.RAID_RENEWAL_PERIOD * 60.0;
  raid_trials_reset_time_ = session().clock.now() + seconds_to_renewal;
}

// Events
bool User::weeklyEventAttemptAllowed() const {
  if (!weeklyevent_cd_end_time_) return true;
  return session().clock.now() > *weeklyevent_cd_end_time_;
}

// Players can participate while they lack one of the cards that can be won.
bool User::canParticipateInEvent(std::string_view type) const {
  if (type == WeeklyEventType::GOBLINS) return !missingCards(session().items.goblin_cards).empty();
  if (type == WeeklyEventType::WARLOCK) return !missingCards(session().items.warlock_cards).empty();
  return false;
}

bool User::firstDuelVictoryRewardAvailable() const {
  const double next_reward_time = session().login->next_firstvictoryreward_time.value_or(0);
  return session().clock.now() >= next_reward_time;
}

}  // namespace lobby
