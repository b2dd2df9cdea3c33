// One player: the one who is logged in, or another one whose profile the lobby looks up. All values come from
// the server, whose answers contain new totals. Nothing runs on a timer: values that refill or expire are
// updated when they are read, so some getters change the object.
#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/deck_preset.h"
#include "lobby/rules/faults.h"
#include "lobby/rules/inventory_item.h"
#include "lobby/rules/player_records.h"
#include "lobby/rules/regenerating_pool.h"
#include "runtime/log.h"
#include "runtime/record.h"

namespace lobby {

class GameSession;

// Notified when the player who is logged in gains something.
class PlayerNews {
 public:
  virtual ~PlayerNews() = default;
  virtual void onEarned(const std::string& /*resource*/, std::uint32_t /*amount*/) {}
  virtual void onRatingChanged(std::uint32_t /*rating*/, std::uint32_t /*league*/) {}
  virtual void onLeagueEntered(std::uint32_t /*league*/) {}  // called for all leagues except the first one
};

class User {
 public:
  template <class Item>
  using ById = std::map<std::string, std::unique_ptr<Item>, std::less<>>;

  // A player's id (qvuid) consists of the login platform's code, "@", and the player's id on that platform.
  static bool ValidQVUID(std::string_view qvuid);
  static std::uint32_t LoginPlatformFromQVUID(std::string_view qvuid);
  static std::string UIDFromQVUID(std::string_view qvuid);

  // Uses the session's clock, catalogue, prices and clans.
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
  bool isDonator() const { return flags_ & donator; }                  // the player has bought something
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

  // Resources, by Resource::name. The player may have earned one part of them, and bought the other with
  // money.
  std::uint32_t total(std::string_view resource) const;
  void increase(std::string_view resource, std::uint32_t amount);  // adds to the earned part
  // Sets a new total. If it is higher than before, the difference counts as earned. If it is lower, the
  // earned part is used up before the bought part.
  void adjust(std::string_view resource, std::uint32_t total);
  // Returns the amount including the player's bonuses. Only coins have any: those of rank and VIP.
  std::uint32_t withBonuses(std::string_view resource, std::uint32_t amount) const;

  // Shortcuts for the lobby
  std::uint32_t softCurrency() const { return total("coins"); }
  void increaseFreeSoftCurrency(std::uint32_t amount) { increase("coins", amount); }
  void increasePaidSoftCurrency(std::uint32_t amount) { increasePaid("coins", amount); }
  void decreaseSoftCurrency(std::uint32_t amount) { decrease("coins", amount); }
  void adjustSoftCurrency(std::uint32_t total) { adjust("coins", total); }
  std::int32_t modifySoftCurrencyGain(std::int32_t gain) const;  // with the bonuses of rank and VIP
  std::uint32_t hardCurrency() const { return total("emeralds"); }
  void increaseFreeHardCurrency(std::uint32_t amount) { increase("emeralds", amount); }
  void increasePaidHardCurrency(std::uint32_t amount) { increasePaid("emeralds", amount); }
  void decreaseHardCurrency(std::uint32_t amount) { decrease("emeralds", amount); }
  void adjustHardCurrency(std::uint32_t total) { adjust("emeralds", total); }
  std::uint32_t catalysts() const { return total("catalysts"); }
  void increaseCatalysts(std::uint32_t amount) { increase("catalysts", amount); }
  void adjustCatalysts(std::uint32_t total) { adjust("catalysts", total); }
  std::uint32_t tomes() const { return total("tomes"); }
  void increaseTomes(std::uint32_t amount) { increase("tomes", amount); }
  void adjustTomes(std::uint32_t total) { adjust("tomes", total); }
  std::uint32_t scrolls() const { return total("scrolls"); }
  void increaseScrolls(std::uint32_t amount) { increase("scrolls", amount); }
  void adjustScrolls(std::uint32_t total) { adjust("scrolls", total); }
  std::uint32_t runes() const { return total("runes"); }
  void increaseRunes(std::uint32_t amount) { increase("runes", amount); }
  void adjustRunes(std::uint32_t total) { adjust("runes", total); }
  std::uint32_t honor() const { return total("honor"); }
  void increaseHonor(std::uint32_t amount) { increase("honor", amount); }
  void adjustHonor(std::uint32_t total) { adjust("honor", total); }
  std::uint32_t miners() const { return total("miners"); }
  void increaseMiners(std::uint32_t amount) { increase("miners", amount); }
  void adjustMiners(std::uint32_t total) { adjust("miners", total); }
  std::uint32_t chestkeys() const { return total("chestkeys"); }
  void increaseChestkeys(std::uint32_t amount) { increase("chestkeys", amount); }
  void adjustChestkeys(std::uint32_t total) { adjust("chestkeys", total); }

  std::uint32_t getCurrency(std::uint32_t type) const;  // a CurrencyType
  std::uint32_t militaryRank() const;                   // 0 for new players; see MilitaryRankType
  std::uint32_t assignedMiners() const;                 // those who work in the player's mines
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
  PlayerStats stats;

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

  // Cards
  const ById<InventoryCard>& cards() const { return cards_; }
  InventoryCard* inventoryCard(std::string_view id) const;
  InventoryUnitCard& putInventoryUnitCard(const InventoryUnitCardSKU& sku);
  // Adds a unit that the player has won or bought. Its skill is already unlocked.
  InventoryUnitCard& putInventoryConquestUnitCard(const InventoryUnitCardSKU& sku);
  // Adds one copy of a special card. A black card isn't used up in duels, so one copy of it is enough.
  InventorySpecialCard& putInventorySpecialCard(const InventorySpecialCardSKU& sku, bool is_black = false);
  bool decreaseCardAmount(const std::string& id);  // removes one copy; returns false if no copy is left
  // Adds shards of a tierless unit. If the player now has enough for the card, adds the card and returns
  // null. Otherwise returns all shards that the player owns.
  InventoryItem* appendConquestCardShards(const std::string& card_id, std::uint32_t amount);
  std::vector<std::string> inventorySpecialCardIds() const;
  bool hasAnyUpgradedUnits() const;
  bool hasAnyFusedUnits() const;
  std::array<std::uint32_t, 3> evalClanWarPowers() const;  // units, spells, weapons

  // Other items
  const ById<InventoryItem>& inventory() const { return inventory_; }
  InventoryItem* inventoryGenericItem(std::string_view id) const;
  void putGenericItem(std::unique_ptr<InventoryItem> item);
  InventoryItem& addItem(const std::string& id, std::uint32_t amount);  // returns all items of this kind
  void removeInventoryItem(std::string_view id);
  // Null if the player doesn't own the building. If the time of its upgrade or of a mine's load is over, this
  // first completes the upgrade or load.
  InventoryBuilding* inventoryBuilding(std::string_view id) const;
  InventoryBuilding& putNewInventoryBuilding(const InventoryBuildingSKU& sku);
  InventoryTrophy* inventoryTrophy(std::string_view id) const;
  void putTrophy(std::unique_ptr<InventoryTrophy> trophy);
  void removeTrophy(const InventoryTrophy& trophy);
  bool hasTrophiesReadyToOpen() const;
  bool tutorialStagePassed(std::string_view id) const { return inventoryGenericItem(id); }
  void tutorialStageComplete(const std::string& id);

  // Decks
  static constexpr std::uint32_t num_decks = 3;
  DeckPreset& currentDeck() { return deck_presets_[curr_deck_index_]; }
  std::uint32_t currentDeckIndex() const { return curr_deck_index_; }
  void switchCurrentDeck(std::uint32_t index);
  // The parameters for "deck.save", or null if there are no changes. Changes count as unsaved until
  // markDecksSaved.
  runtime::Record serializeDeckPresetsDelta() const;
  // Called when the server has saved the changes. `sent` are the parameters of this request.
  void markDecksSaved(const runtime::Record& sent);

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
  static constexpr std::uint32_t donator = 1 << 2;
  struct Balance {
    std::uint32_t earned = 0, bought = 0;  // what is left of each
  };
  const Balance& balance(std::string_view resource) const;
  Balance& balance(std::string_view resource);
  void increasePaid(std::string_view resource, std::uint32_t amount);
  void decrease(std::string_view resource, std::uint32_t amount);

  // Called by `init`
  void readNumbers(const runtime::Record& data, Faults& faults);
  void readResources(const runtime::Record& data, Faults& faults);
  void readTimes(const runtime::Record& data);
  void readDecks(const runtime::Record& data, Faults& faults);
  void loadInventory(const runtime::Record& inv_items, Faults& faults);
  void loadItems(const runtime::Record& items, Faults& faults);
  void addDefaultItems();
  void loadItem(const InventorySKU& kind, const runtime::Record& entry);
  void loadCard(const InventoryCardSKU& kind, std::uint32_t amount, std::uint32_t level,
                const runtime::Record& entry);
  InventoryCard& putNewCardOfAnyKind(const InventoryCardSKU& kind);
  template <class Card, class Kind>
  Card& putNewCard(const Kind& sku) {
    ASSERT(!cards_.contains(sku.id), sku.id.c_str());
    auto card = std::make_unique<Card>(sku);
    Card& added = *card;
    cards_[sku.id] = std::move(card);
    return added;
  }

  void keepUnsavedDeck(std::size_t index, const DeckPreset& unsaved);
  std::uint32_t amountOf(std::string_view id) const;  // 0 if the player doesn't own it

  std::uint32_t increasedByVip(std::int32_t cap);
  RegeneratingPool::Rate explorationRate();
  RegeneratingPool::Rate ressurectionRate() const;
  RegeneratingPool::Rate portalShardRate() const;

  const GameSession* session_;

  std::string qvuid_;
  std::uint32_t flags_ = 0;
  std::optional<double> reg_date_ms_, last_login_ms_;
  UserPersonalData personal_;
  std::vector<std::string> referrals_, chat_banlist_;

  std::vector<Balance> balances_;  // in the order of `resources`
  std::uint32_t pending_honor_x100_ = 0, lottery_tickets_ = 0;
  std::uint32_t rating_ = 0, rating_elo_ = 0, league_ = 0;
  bool bonus_hp_ = false;

  // Times are seconds of the game clock.
  RegeneratingPool exploration_, ressurection_, portal_shards_;
  std::optional<double> vip_ends_time_, raid_trials_reset_time_, weeklyevent_cd_end_time_;
  std::uint32_t vip_bonus_days_ = 0, raid_trials_ = 0;

  ById<InventoryCard> cards_;
  ById<InventoryItem> inventory_;
  std::vector<std::unique_ptr<InventoryItem>> removed_items_;  // kept, since views may point to them
  std::array<DeckPreset, num_decks> deck_presets_;
  std::uint32_t curr_deck_index_ = 0;
  std::optional<std::uint32_t> saved_deck_index_;  // not set until the login's deck index has been read
  std::vector<std::string> fuse2_recipes_;
  std::uint32_t achmask_ = 0;
};

}  // namespace lobby
