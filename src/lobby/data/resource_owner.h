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

  // Resources are identified by Resource::name. NamedResources has functions for each of them.
  std::uint32_t total(std::string_view resource) const;
  void increase(std::string_view resource, std::uint32_t amount);      // adds to the earned part
  void increasePaid(std::string_view resource, std::uint32_t amount);  // adds what was bought with money
  void decrease(std::string_view resource, std::uint32_t amount);  // to 0 if the player has less than this
  // Sets a new total. If it is higher than before, the difference counts as earned.
  void adjust(std::string_view resource, std::uint32_t total);
  std::uint32_t getCurrency(std::uint32_t type) const;  // a CurrencyType
  // Whether the player has ever bought resources with money
  bool isDonator() const { return has_bought_resources_; }

  PlayerStats stats;  // contain, among others, how much was ever earned of some resources

 protected:
  // Reads the player's record. Broken values are added to `faults`.
  void readResources(const runtime::Record& data, Faults& faults);
  void setDonator(bool is_donator) { has_bought_resources_ = is_donator; }

 private:
  struct Balance {
    std::uint32_t earned = 0, bought = 0;  // what is left of each
  };

  PlayerNews* news_;
  std::vector<Balance> balances_;  // in the order of `resources`
  bool has_bought_resources_ = false;
};

}  // namespace lobby
