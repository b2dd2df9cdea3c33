// What a player can only do from time to time, such as exploring the world map or raiding others, and the VIP
// account, which raises some of the limits. Nothing runs on a timer: what refills or expires is brought up to
// date when it is read. Times are seconds of the game clock.
#pragma once

#include <cstdint>
#include <optional>

#include "lobby/rules/faults.h"
#include "lobby/rules/regenerating_pool.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

class UserAllowances {
 public:
  // Uses the session's clock and variables.
  explicit UserAllowances(const GameSession& session) : session_(&session) {}

  // The VIP account. When its time is over, any bonus days extend it, all at once.
  std::optional<double> vipEndsTime();  // not set if the player has no VIP account
  bool vipAccountActive() const;
  std::uint32_t vipBonusDays() const { return vip_bonus_days_; }  // those that haven't extended it yet
  void adjustVipStatus(std::optional<double> end_time) { vip_ends_time_ = end_time; }

  // Exploration points. Extra points are spent before those that refill.
  std::uint32_t explorationPointsCap() const;
  std::uint32_t explorationPoints() const;
  std::optional<double> nextExplorationPointRegenTime() const;  // seconds; not set if the points are full
  void consumeExplorationPoints(std::uint32_t amount);
  void increaseExtraExplorationPoints(std::uint32_t amount);

  // The portal's white seal consists of four shards, which regenerate with time.
  std::uint32_t regeneratedPortalShards() const;
  double whitePortalShardRegenTimer() const;  // seconds until the next shard; also runs if the seal is full
  bool whitePortalSealReady() const;
  void consumeWhitePortalSeal();
  void speedupWhitePortalSeal();

  // Raids. When the last attempt is used, the player waits until all of them are renewed. Meanwhile, the
  // attempt of an interrupted raid may be refunded.
  // If a renewal is due, `raidTrials` leaves it out, but the functions that aren't const carry it out first.
  std::uint32_t raidTrials() const { return raid_trials_; }  // attempts left
  std::uint32_t raidTrialsCap() const;
  bool raidPossible();
  double raidRenewalEndTime();       // 0 if the player isn't waiting
  std::uint32_t raidRenewalPrice();  // emeralds for skipping the rest of the wait
  void renewRaidTrials();
  void consumeRaidTrial();

  // The weekly event
  bool weeklyEventAttemptAllowed() const;
  std::optional<double> nextWeeklyEventAttemptTime() const { return weeklyevent_cd_end_time_; }
  void resetWeeklyEventCooldown(double end_time) { weeklyevent_cd_end_time_ = end_time; }

 protected:
  // Reads the player's record. Broken numbers are added to `faults`; broken times throw.
  void readAllowances(const runtime::Record& data, Faults& faults);
  void moveTo(const GameSession& session) { session_ = &session; }

 private:
  void extendVipIfExpired();
  void renewRaidTrialsIfDue();
  std::uint32_t increasedByVip(std::int32_t cap) const;
  RegeneratingPool::Rate explorationRate() const;
  RegeneratingPool::Rate portalShardRate() const;

  const GameSession* session_;
  std::optional<double> vip_ends_time_;
  std::uint32_t vip_bonus_days_ = 0;
  RegeneratingPool exploration_, portal_shards_;
  std::uint32_t raid_trials_ = 0;
  std::optional<double> raid_trials_reset_time_, weeklyevent_cd_end_time_;
};

}  // namespace lobby
