// One player: the record that the next login reads, and operations on it.
//
// A player exists for one transaction, which saves the record at its end. See `Game::player`.
#pragma once

#include <cstdint>
#include <functional>
#include <map>
#include <nlohmann/json.hpp>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/deck_preset.h"
#include "lobby/rules/user_keys.h"
#include "runtime/record.h"
#include "server/daily_quests.h"
#include "server/refusal.h"

namespace server {

class Clan;
class Rules;

// Milliseconds that waiting times may end early, since a client's clock may be ahead
constexpr double clockTolerance = 1500;

class Player {
 public:
  Player(const Rules& rules, std::string id, runtime::Record record, double unixTime);
  Player(const Player&) = delete;

  const std::string id;
  const Rules& rules;
  // "user" and "session" are as clients read them; everything else is only for the server.
  runtime::Record record;
  runtime::Record& user();
  runtime::Record& session();
  const runtime::Record& user() const;
  const runtime::Record& session() const;

  std::string name() const;  // as others see it
  const double now;          // the player's game clock: milliseconds since `gameClockStart`
  // Both are Unix times in milliseconds. They only differ for players who began with the data of a model
  // player who registered some days ago: the game clock then began that many days earlier.
  double gameClockStart() const;
  double registrationTime() const;

  // Resources, by name or by their field in answers, such as "softcurrency". `total` returns how much of it
  // the player has.
  std::uint32_t total(std::string_view resource) const;
  // These return the new total. What a player gains counts as earned, and the clan gets a share of coins.
  // Neither is true for unearned resources, such as coins that were bought.
  std::uint32_t gain(std::string_view resource, std::uint32_t amount);
  std::uint32_t gainUnearned(std::string_view resource, std::uint32_t amount);
  std::uint32_t pay(std::string_view resource, std::uint32_t amount);  // throws a Refusal if it isn't enough
  // Increases an amount of coins by the player's bonuses for rank and VIP. The lobby computes the same.
  std::uint32_t withBonuses(std::string_view resource, std::uint32_t amount, bool inDuel = false) const;
  // Gives the player this amount with its bonuses, and returns what was given.
  std::uint32_t gainWithBonuses(std::string_view resource, std::uint32_t amount, bool inDuel = false);
  // Whether the player's mines have a place for another miner, if only after further upgrades
  bool canUseAnotherMiner() const;
  // Updates a cached answer that is sent again: the totals of resources, and the progress of quests.
  void updateTotals(runtime::Record& answer) const;

  // What has changed in this transaction
  const std::string formerClan;  // its tag when the transaction began
  const std::uint32_t formerCoinsEarned;
  std::uint32_t coinsEarned() const;  // in total, until now
  // What was spent, by resource. Payments from the clan's treasury have their own key.
  std::map<std::string_view, std::uint32_t> spent;
  std::uint32_t coinsInBet = 0;  // which can't be spent

  // Counts an event in the statistics and, if `isRewarded` is true, for achievements and daily quests
  void increment(const char* statistic, bool isRewarded = true);
  std::uint32_t countedForAchievements(const char* statistic) const;  // only what counts for achievements
  DailyQuests quests{*this};

  // Items
  std::uint32_t amountOf(const std::string& id) const;                    // how many the player owns
  std::uint32_t itemValue(const std::string& id, const char* key) const;  // of an ItemKey; 0 if it isn't set
  void addItem(const std::string& id, std::uint32_t amount = 1);
  void removeItem(const std::string& id);  // one copy; the last one is removed from the decks, too
  // Completes an upgrade. Those whose time is up are completed when a player is loaded.
  void completeUpgrade(const std::string& building);

  // Cards
  bool ownsCard(const std::string& id) const;  // includes cards that everybody has
  // Units without a tier that the player doesn't own: all, or only those of this CardSubtierType
  std::vector<std::string> missingTierlessUnits(std::optional<std::uint32_t> subtier = {}) const;
  // Gives the player golden cards, which are used up when they are played. A black card is a permanent golden
  // one: if the player has it, all other copies become scrolls, which are added to the answer.
  void addGoldenCards(const std::vector<std::string>& cards, runtime::Record& answer);
  void blacken(const std::string& card, runtime::Record& answer);  // gives the player the black card
  bool hasBlack(const std::string& card) const;
  lobby::DeckPreset deck() const;  // the current one
  void setDeck(const lobby::DeckPreset& deck);

  // VIP is a status for a limited time, with some advantages. Returns whether the player has it now.
  bool vip() const;
  bool hadVipSince(double time) const;    // at any moment since then, in milliseconds of the game clock
  double prolongVip(std::uint32_t days);  // returns its new end, in milliseconds of the game clock

  std::uint32_t league() const;
  std::int32_t changeRating(std::int32_t gain);  // returns the actual change; may raise the league

  std::function<Clan*()> clan = [] { return nullptr; };                         // null without a clan
  std::optional<std::uint32_t> clanBuildingLevel(const std::string& id) const;  // not set if not built

 private:
  void shareWithClan(std::uint32_t coins);
  void turnBlackDuplicatesIntoScrolls(const std::string& card, runtime::Record& answer);
  void removeFromDecks(const std::string& card);
  void applyPassedTime();
};

}  // namespace server
