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

// Returns the highest number if the sum is too large.
static std::uint32_t saturatingSum(std::uint32_t a, std::uint32_t b) {
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t{a} + b, ~std::uint32_t{0}));
}

const User::Balance& User::balance(std::string_view resource) const {
  const auto index = static_cast<std::size_t>(&resourceOf(resource) - resources.data());
  return balances_[index];
}
User::Balance& User::balance(std::string_view resource) {
  return const_cast<Balance&>(std::as_const(*this).balance(resource));
}

std::uint32_t User::total(std::string_view resource) const {
  const auto& [earned, bought] = balance(resource);
  return saturatingSum(earned, bought);
}

void User::increase(std::string_view resource, std::uint32_t amount) {
  const Resource& kind = resourceOf(resource);
  Balance& owned = balance(resource);
  owned.earned = saturatingSum(owned.earned, amount);
  std::uint32_t* ever_earned = kind.earnedIn(stats);  // null if that isn't counted
  if (ever_earned) *ever_earned = saturatingSum(*ever_earned, amount);
  if (kind.in_analytics) session_->news.onEarned(std::string(kind.name), amount);
}

void User::increasePaid(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balance(resource);
  owned.bought = saturatingSum(owned.bought, amount);
  flags_ |= donator;
}

void User::decrease(std::string_view resource, std::uint32_t amount) {
  Balance& owned = balance(resource);
  const std::uint32_t from_earned = std::min(owned.earned, amount);
  const std::uint32_t from_bought = std::min(owned.bought, amount - from_earned);
  owned.earned -= from_earned;
  owned.bought -= from_bought;
}

void User::adjust(std::string_view resource, std::uint32_t total) {
  const std::uint32_t old_total = this->total(resource);
  if (total > old_total) increase(resource, total - old_total);
  if (total < old_total) decrease(resource, old_total - total);
}

std::int32_t User::modifySoftCurrencyGain(std::int32_t gain) const {
  if (gain <= 0) return gain;
  const std::uint32_t coins =
      session_->server_vars.earnedCoins(static_cast<std::uint32_t>(gain), militaryRank(), vipAccountActive());
  return static_cast<std::int32_t>(std::min<std::uint32_t>(coins, std::numeric_limits<std::int32_t>::max()));
}

std::uint32_t User::withBonuses(std::string_view resource, std::uint32_t amount) const {
  if (resource != ResourceType::COINS) return amount;
  return static_cast<std::uint32_t>(modifySoftCurrencyGain(static_cast<std::int32_t>(amount)));
}

std::uint32_t User::getCurrency(std::uint32_t type) const {
  ASSERT(type < CurrencyType::resources.size(), std::to_string(type).c_str());
  return total(CurrencyType::resources[type]);
}

std::uint32_t User::militaryRank() const {
  return std::min(amountOf(platform::StaticConfig::MILITARY_RANK_ID), MilitaryRankType::NUM_RANKS - 1);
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
  if (league > LeagueType::NOVICES) session_->news.onLeagueEntered(league);
}

}  // namespace lobby
