// The player's resources, rating and league
#include <algorithm>
#include <limits>
#include <utility>

#include "lobby/data/game_session.h"
#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/resources.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"

namespace lobby {

// Returns the highest possible number if the sum is too large.
static std::uint32_t saturatingSum(std::uint32_t a, std::uint32_t b) {
  constexpr std::uint32_t largest = std::numeric_limits<std::uint32_t>::max();
  const bool is_too_large = a > largest - b;
  return is_too_large ? largest : a + b;
}

const User::Balance& User::balance(std::string_view resource) const {
  const Resource* kind = &resourceOf(resource);
  const auto index = static_cast<std::size_t>(kind - resources.data());  // its position in `resources`
  return balances_[index];
}

User::Balance& User::balance(std::string_view resource) {
  return const_cast<Balance&>(std::as_const(*this).balance(resource));
}

std::uint32_t User::total(std::string_view resource) const {
  const Balance& owned = balance(resource);
  return saturatingSum(owned.earned, owned.bought);
}

void User::increase(std::string_view resource, std::uint32_t amount) {
  const Resource& kind = resourceOf(resource);
  Balance& owned = balance(resource);
  owned.earned = saturatingSum(owned.earned, amount);

  // The player's statistics count how much was ever earned of some resources.
  std::uint32_t* counter = kind.earnedIn(stats);  // points into `stats`; null for other resources
  if (counter) *counter = saturatingSum(*counter, amount);

  if (kind.in_analytics) session_->news.onEarned(std::string(kind.name), amount);  // reports the gain
}

// Adds what the player has bought with money.
void User::increasePaid(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balance(resource);
  owned.bought = saturatingSum(owned.bought, amount);
  flags_ |= donator;
}

// Uses up what was earned before what was bought. If the player has too little, nothing is left.
void User::decrease(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balance(resource);
  const std::uint32_t from_earned = std::min(owned.earned, amount);
  const std::uint32_t remainder = amount - from_earned;
  const std::uint32_t from_bought = std::min(owned.bought, remainder);
  owned.earned -= from_earned;
  owned.bought -= from_bought;
}

void User::adjust(std::string_view resource, std::uint32_t total) {
  const std::uint32_t old_total = this->total(resource);
  if (total > old_total) increase(resource, total - old_total);
  if (total < old_total) decrease(resource, old_total - total);
}

std::int32_t User::modifySoftCurrencyGain(std::int32_t gain) const {
  if (gain <= 0) return gain;  // a loss isn't changed
  const auto reward = static_cast<std::uint32_t>(gain);
  const ServerVariables& variables = session_->server_vars;
  const std::uint32_t coins = variables.earnedCoins(reward, militaryRank(), vipAccountActive());
  constexpr std::uint32_t largest = std::numeric_limits<std::int32_t>::max();
  return static_cast<std::int32_t>(std::min(coins, largest));
}

std::uint32_t User::withBonuses(std::string_view resource, std::uint32_t amount) const {
  if (resource != ResourceType::COINS) return amount;
  const auto coins = static_cast<std::int32_t>(amount);
  return static_cast<std::uint32_t>(modifySoftCurrencyGain(coins));
}

std::uint32_t User::getCurrency(std::uint32_t type) const {
  ASSERT(type < CurrencyType::resources.size(), std::to_string(type).c_str());
  const char* resource = CurrencyType::resources[type];
  return total(resource);
}

std::uint32_t User::militaryRank() const {
  constexpr std::uint32_t highest_rank = MilitaryRankType::NUM_RANKS - 1;
  // With each new rank, the player gets one more item of this kind.
  const std::uint32_t rank = amountOf(platform::StaticConfig::MILITARY_RANK_ID);
  return std::min(rank, highest_rank);
}

std::uint32_t User::assignedMiners() const {
  std::uint32_t miners = 0;
  for (const std::string& id : session_->items.mines) {
    const auto* mine = dynamic_cast<const InventoryBuildingMine*>(inventoryBuilding(id));
    if (mine) miners += mine->assigned_miners();
  }
  return miners;
}

void User::adjustRating(std::uint32_t rating) {
  rating_ = rating;
  session_->news.onRatingChanged(rating_, league_);
}

void User::adjustLeague(std::uint32_t league) {
  ASSERT(league < LeagueType::NUM_LEAGUES, std::to_string(league).c_str());
  league_ = league;
  const bool is_first_league = league == LeagueType::NOVICES;
  if (!is_first_league) session_->news.onLeagueEntered(league);  // all players start in the first league
}

}  // namespace lobby
