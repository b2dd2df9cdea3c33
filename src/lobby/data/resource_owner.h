// What a player has of each resource, such as coins. One part of it was earned, and the other bought with
// money. The earned part is spent first.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "lobby/rules/faults.h"
#include "lobby/rules/player_records.h"
#include "runtime/record.h"

namespace lobby {

// Notified when the player who is logged in gains something.
class PlayerNews {
 public:
  virtual ~PlayerNews() = default;
  virtual void onEarned(const std::string& /*resource*/, std::uint32_t /*amount*/) {}
  virtual void onRatingChanged(std::uint32_t /*rating*/, std::uint32_t /*league*/) {}
  virtual void onLeagueEntered(std::uint32_t /*league*/) {}  // called for all leagues except the first one
};

class ResourceOwner {
 public:
  explicit ResourceOwner(PlayerNews& news);

  // Resources are identified by Resource::name.
  std::uint32_t total(std::string_view resource) const;
  void increase(std::string_view resource, std::uint32_t amount);  // adds to the earned part
  // Sets a new total. If it is higher than before, the difference counts as earned.
  void adjust(std::string_view resource, std::uint32_t total);
  std::uint32_t getCurrency(std::uint32_t type) const;  // a CurrencyType
  bool isDonator() const { return has_bought_resources_; }

  // Shortcuts for the lobby
  std::uint32_t softCurrency() const { return total("coins"); }
  void increaseFreeSoftCurrency(std::uint32_t amount) { increase("coins", amount); }
  void increasePaidSoftCurrency(std::uint32_t amount) { increasePaid("coins", amount); }
  void decreaseSoftCurrency(std::uint32_t amount) { decrease("coins", amount); }
  void adjustSoftCurrency(std::uint32_t total) { adjust("coins", total); }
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

  PlayerStats stats;  // contain, among others, how much was ever earned of some resources

 protected:
  // Reads the player's record. Broken values are added to `faults`.
  void readResources(const runtime::Record& data, Faults& faults);
  void setDonator(bool is_donator) { has_bought_resources_ = is_donator; }

 private:
  struct Balance {
    std::uint32_t earned = 0, bought = 0;  // what is left of each
  };
  const Balance& balance(std::string_view resource) const;
  Balance& balance(std::string_view resource);
  void increasePaid(std::string_view resource, std::uint32_t amount);
  void decrease(std::string_view resource, std::uint32_t amount);

  PlayerNews* news_;
  std::vector<Balance> balances_;  // in the order of `resources`
  bool has_bought_resources_ = false;
};

}  // namespace lobby
