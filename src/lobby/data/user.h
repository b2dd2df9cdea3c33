// One player: the one who is logged in, or another one whose profile the lobby looks up. All values come from
// the server, whose answers contain new totals. Resources, items, decks, and what refills with time are
// classes of their own. This one adds who the player is, and everything that needs several of them.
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
#include "lobby/data/named_resources.h"
#include "lobby/data/user_allowances.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/regenerating_pool.h"

namespace lobby {

class User : public NamedResources, public ItemOwner, public DeckOwner, public UserAllowances {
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

  // One additional health point until the next duel or victory over a boss
  bool hasBonusHP() const { return bonus_hp_; }
  void setBonusHP() { bonus_hp_ = true; }
  void consumeBonusHP() { bonus_hp_ = false; }

  // Points for reviving bosses, which the fountain of the player's clan refills. Extra points are spent
  // first.
  std::uint32_t ressurectionPointsCap() const;  // 0 without a fountain
  std::uint32_t ressurectionPoints() const;
  std::optional<double> nextRessurectionPointRegenTime() const;  // seconds; not set if the points are full
  void consumeRessurectionPoints(std::uint32_t amount);
  void increaseExtraRessurectionPoints(std::uint32_t amount);

  // The portal's three seals. The first one is the white one; the shards of the others are items.
  std::uint32_t getPortalSealProgress(std::uint32_t idx) const;  // number of shards of seal 0, 1 or 2
  void increasePortalSealProgress(const std::string& seal_sku_id);

  // Events
  bool canParticipateInEvent(std::string_view type) const;  // a WeeklyEventType
  bool firstDuelVictoryRewardAvailable() const;

  // Cards and trophies that come and go
  bool decreaseCardAmount(const std::string& id);  // removes one copy; returns false if no copy is left
  void putTrophy(std::unique_ptr<InventoryTrophy> trophy);

  // Recipes of the second fusion that the player has found; see fuse_recipe.h
  const std::vector<std::string>& knownFuse2Recipes() const { return fuse2_recipes_; }
  void appendFuse2Recipe(const std::string& id) { fuse2_recipes_.push_back(id); }

  // Achievements
  std::uint32_t achievementsMask() const { return achmask_; }
  void adjustAchievements(std::uint32_t mask) { achmask_ = mask; }
  // The first achievement whose reward the player can collect, as a bit of the mask; not set if there is none
  std::optional<std::uint32_t> firstUnreceivedAchievement() const;
  bool hasUnreceivedAchievements() const { return firstUnreceivedAchievement().has_value(); }

 private:
  // Called by `init`
  void readNumbers(const runtime::Record& data, Faults& faults);
  void readTimes(const runtime::Record& data);

  RegeneratingPool::Rate ressurectionRate() const;

  std::string qvuid_;
  std::uint32_t flags_ = 0;
  std::optional<double> reg_date_ms_, last_login_ms_;
  UserPersonalData personal_;
  std::vector<std::string> referrals_, chat_banlist_;

  std::uint32_t pending_honor_x100_ = 0, lottery_tickets_ = 0;
  std::uint32_t rating_ = 0, rating_elo_ = 0, league_ = 0;
  bool bonus_hp_ = false;

  RegeneratingPool ressurection_;
  std::vector<std::string> fuse2_recipes_;
  std::uint32_t achmask_ = 0;
};

}  // namespace lobby
