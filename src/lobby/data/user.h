// One player: the one who is logged in, or another one whose profile the lobby looks up. All values come from
// the server, whose answers contain new totals. Nothing runs on a timer: values that refill or expire are
// updated when they are read, so some getters change the object.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/data/deck_owner.h"
#include "lobby/data/item_owner.h"
#include "lobby/data/resource_owner.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/regenerating_pool.h"

namespace lobby {

class User : public ResourceOwner, public ItemOwner, public DeckOwner {
 public:
  // A player's id (qvuid) consists of the login platform's code, "@", and the player's id on that platform.
  static bool ValidQVUID(std::string_view qvuid);
  static std::uint32_t LoginPlatformFromQVUID(std::string_view qvuid);
  static std::string UIDFromQVUID(std::string_view qvuid);

  explicit User(const GameSession& session);
  void extractFlags(const runtime::Record& data);  // only for the player who is logged in
  // Reads the player's record. Values that are missing or broken are added to `faults`.
  void init(std::string qvuid, const runtime::Record& data, Faults& faults);
  void initPersonalData(const runtime::Record& personal_data);  // reads the public profile
  // Replaces this player's values by newer ones from the server. Items stay at their addresses, since views
  // point to them. Unsaved decks aren't replaced. Neither is the achievements mask: comparing it with the
  // server's shows which achievements are new.
  void renew(User&& newer);

  // Identity
  const std::string& qvuid() const { return qvuid_; }
  std::uint32_t cohort() const { return flags_ & 3; }                  // for analytics; bits 0 and 1
  std::uint32_t purchasePowerTier() const { return flags_ >> 6 & 3; }  // for the bank's prices; bits 6 and 7
  const UserPersonalData& personalData() const { return personal_; }
  void updatePersonalDataNickname(const std::string& name);
  std::optional<double> registrationDate() const { return reg_date_ms_; }  // Unix time in milliseconds
  std::optional<double> lastLoginTimeMS() const { return last_login_ms_; }

  // Relations to others. Optional values aren't set if the player has no clan, war or referrer.
  std::optional<std::string> clanTag;
  std::optional<std::string> activeClanWar, activeClanWarRegistration;
  std::optional<std::string> referrer;
  const std::vector<std::string>& referrals() const { return referrals_; }
  const std::vector<std::string>& chatBanlist() const { return chat_banlist_; }
  void banChatUser(const std::string& qvuid);
  void unbanChatUser(const std::string& qvuid);

  // Income and rank
  // Returns the amount including the player's bonuses. Only coins have any: those of rank and VIP.
  std::uint32_t withBonuses(std::string_view resource, std::uint32_t amount) const;
  std::int32_t modifySoftCurrencyGain(std::int32_t gain) const;  // with the bonuses of rank and VIP
  std::uint32_t militaryRank() const;                            // 0 for new players; see MilitaryRankType
  std::uint32_t pendingHonor() const { return pending_honor_x100_ / 100; }
  void adjustPendingHonor(std::uint32_t hundredths) { pending_honor_x100_ = hundredths; }
  std::uint32_t lotteryTickets() const { return lottery_tickets_; }
  void adjustLotteryTickets(std::uint32_t total) { lottery_tickets_ = total; }

  // Standing
  std::uint32_t rating() const { return rating_; }
  void adjustRating(std::uint32_t rating);
  std::uint32_t MMR() const { return rating_elo_; }
  void adjustMMR(std::uint32_t rating) { rating_elo_ = rating; }
  std::uint32_t league() const { return league_; }  // a LeagueType
  void adjustLeague(std::uint32_t league);
  std::array<std::uint32_t, 3> evalClanWarPowers() const;  // units, spells, weapons

  // One additional health point in the next duel or boss fight
  bool hasBonusHP() const { return bonus_hp_; }
  void setBonusHP() { bonus_hp_ = true; }
  void consumeBonusHP() { bonus_hp_ = false; }

  // Exploration and revival points. Extra points are spent before those that refill. The time until the next
  // point is in seconds, and not set if the points are full.
  std::uint32_t explorationPointsCap();
  std::uint32_t explorationPoints();
  std::optional<double> nextExplorationPointRegenTime();
  void consumeExplorationPoints(std::uint32_t amount);
  void increaseExtraExplorationPoints(std::uint32_t amount);
  std::uint32_t ressurectionPointsCap() const;  // 0 unless the player's clan has a fountain
  std::uint32_t ressurectionPoints() const;
  std::optional<double> nextRessurectionPointRegenTime() const;
  void consumeRessurectionPoints(std::uint32_t amount);
  void increaseExtraRessurectionPoints(std::uint32_t amount);

  // The portal. Its first seal consists of four white shards, which regenerate with time.
  std::uint32_t regeneratedPortalShards() const;
  double whitePortalShardRegenTimer() const;  // seconds until the next shard; also runs if the seal is full
  bool whitePortalSealReady() const { return regeneratedPortalShards() == 4; }
  std::uint32_t getPortalSealProgress(std::uint32_t idx) const;  // number of shards of seal 0, 1 or 2
  void increasePortalSealProgress(const std::string& seal_sku_id);
  void consumeWhitePortalSeal();
  void speedupWhitePortalSeal();

  // Returns when the VIP account ends; not set if the player has none. If the time is over, any bonus days
  // extend the account, and are used up.
  std::optional<double> vipEndsTime();
  bool vipAccountActive() const;
  std::uint32_t vipBonusDays() const { return vip_bonus_days_; }
  void adjustVipStatus(std::optional<double> end_time) { vip_ends_time_ = end_time; }

  // Raids
  std::uint32_t raidTrials() const { return raid_trials_; }  // attempts left, without a renewal that is due
  bool raidPossible() { return raidRenewalEndTime() == 0 && raid_trials_ > 0; }
  std::uint32_t raidTrialsCap();
  // Renews the attempts if that is due. Returns when the next renewal is due, or 0 if none is pending.
  double raidRenewalEndTime();
  std::uint32_t raidRenewalPrice();  // emeralds for skipping the rest of the wait
  void renewRaidTrials();
  void consumeRaidTrial();

  // Events
  bool weeklyEventAttemptAllowed() const;
  std::optional<double> nextWeeklyEventAttemptTime() const { return weeklyevent_cd_end_time_; }
  void resetWeeklyEventCooldown(double end_time) { weeklyevent_cd_end_time_ = end_time; }
  bool canParticipateInEvent(std::string_view type) const;  // a WeeklyEventType
  bool firstDuelVictoryRewardAvailable() const;

  // Cards and trophies that come and go
  bool decreaseCardAmount(const std::string& id);  // removes one copy; returns false if no copy is left
  void putTrophy(std::unique_ptr<InventoryTrophy> trophy);

  // Fusing
  const std::vector<std::string>& knownFuse2Recipes() const { return fuse2_recipes_; }
  void appendFuse2Recipe(const std::string& id) { fuse2_recipes_.push_back(id); }
  struct FuseRecipe {
    std::string base, special;                 // ids of the two cards that are fused
    std::uint32_t base_level, special_amount;  // required minimum of each
    std::uint32_t lab_level;
    std::optional<std::uint32_t> specials_owned;  // not set for a black card, which isn't used up
    bool has_base = false, has_special = false, has_lab = false;
  };
  // Returns what the player needs to create this unit, and has of it. Not set if the unit has no recipe.
  std::optional<FuseRecipe> fuseRecipe(const InventoryUnitCardSKU& sku) const;
  // Whether the player has everything that this unit's recipe needs.
  bool fuseRecipeApplicable(const InventoryUnitCardSKU& sku) const;
  bool hasAnyFuseRecipesApplicable() const;  // whether the player can create a new unit by fusing

  // Achievements
  std::uint32_t achievementsMask() const { return achmask_; }
  void adjustAchievements(std::uint32_t mask) { achmask_ = mask; }
  bool hasUnreceivedAchievements() const;  // whether the player can collect the reward of an achievement

 private:
  // Called by `init`
  void readNumbers(const runtime::Record& data, Faults& faults);
  void readTimes(const runtime::Record& data);

  std::uint32_t increasedByVip(std::int32_t cap);
  RegeneratingPool::Rate explorationRate();
  RegeneratingPool::Rate ressurectionRate() const;
  RegeneratingPool::Rate portalShardRate() const;

  std::string qvuid_;
  std::uint32_t flags_ = 0;
  std::optional<double> reg_date_ms_, last_login_ms_;
  UserPersonalData personal_;
  std::vector<std::string> referrals_, chat_banlist_;

  std::uint32_t pending_honor_x100_ = 0, lottery_tickets_ = 0;
  std::uint32_t rating_ = 0, rating_elo_ = 0, league_ = 0;
  bool bonus_hp_ = false;

  // Times are seconds of the game clock.
  RegeneratingPool exploration_, ressurection_, portal_shards_;
  std::optional<double> vip_ends_time_, raid_trials_reset_time_, weeklyevent_cd_end_time_;
  std::uint32_t vip_bonus_days_ = 0, raid_trials_ = 0;

  std::vector<std::string> fuse2_recipes_;
  std::uint32_t achmask_ = 0;
};

}  // namespace lobby
