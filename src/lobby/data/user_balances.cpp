// What a player has and earns, and where he stands
#include <algorithm>
#include <cmath>
#include <limits>

#include "lobby/data/game_session.h"
#include "lobby/data/user.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/rules/enums.h"
#include "lobby/rules/server_variables.h"
#include "platform/static_config.h"

namespace lobby {

// Sums stay within what a counter can hold.
static std::uint32_t sum(std::uint32_t a, std::uint32_t b) {
  return static_cast<std::uint32_t>(std::min<std::uint64_t>(std::uint64_t{a} + b, ~std::uint32_t{0}));
}

std::uint32_t User::Balance::total() const { return sum(free, paid); }

void User::increase(Balance& balance, std::uint32_t amount) {
  balance.free = sum(balance.free, amount);
  stats.*balance.earned = sum(stats.*balance.earned, amount);
  if (balance.event) session_->news.earned(balance.event, amount);
}

void User::increasePaid(Balance& balance, std::uint32_t amount) {
  balance.paid = sum(balance.paid, amount);
  flags_ |= donator;
}

void User::decrease(Balance& balance, std::uint32_t amount) {
  const std::uint32_t free = std::min(balance.free, amount);
  balance.free -= free;
  balance.paid -= std::min(balance.paid, amount - free);
}

void User::adjust(Balance& balance, std::uint32_t total) {
  const std::uint32_t old = balance.total();
  if (total > old) increase(balance, total - old);
  if (total < old) decrease(balance, old - total);
}

std::int32_t User::modifySoftCurrencyGain(std::int32_t gain) {
  if (gain <= 0) return gain;
  const auto& bonuses = session_->server_vars.military_rank_softcurrency_mod;
  double modified = std::floor(gain * (100.0 + bonuses[militaryRank()]) / 100);
  if (vipAccountActive()) modified += std::floor(modified / 2);
  return static_cast<std::int32_t>(std::min<double>(modified, std::numeric_limits<std::int32_t>::max()));
}

std::uint32_t User::getCurrency(std::uint32_t type) const {
  switch (type) {
    case CurrencyType::CURRENCY_COINS:
      return softCurrency();
    case CurrencyType::CURRENCY_EMERALDS:
      return hardCurrency();
    case CurrencyType::CURRENCY_SCROLLS:
      return scrolls();
    case CurrencyType::CURRENCY_HONOR:
      return honor();
    case CurrencyType::CURRENCY_CATALYSTS:
      return catalysts();
  }
  runtime::assertionFailed(std::to_string(type).c_str());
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
  session_->news.rated(rating_, league_);
}

void User::adjustLeague(std::uint32_t league) {
  ASSERT(league < LeagueType::NUM_LEAGUES, std::to_string(league).c_str());
  league_ = league;
  if (league > LeagueType::NOVICES) session_->news.entered(league);
}

}  // namespace lobby
