// Cards that events offer: only ones that the player lacks, and a different one every hour
#pragma once

#include <cmath>

#include "lobby/data/game_session.h"

namespace lobby {

// Returns those of the cards that the player doesn't own.
inline ItemIds missingCards(const User& user, const ItemIds& cards) {
  ItemIds missing;
  for (const std::string& card : cards) {
    if (!user.inventoryCard(card)) missing.push_back(card);
  }
  return missing;
}

// Returns the number of whole hours since 1970, by the server's clock.
inline std::uint32_t currentHour(const GameSession& session) {
  constexpr double milliseconds_per_hour = 3600e3;
  const double hours = session.serverTime() / milliseconds_per_hour;
  return static_cast<std::uint32_t>(std::floor(hours));
}

}  // namespace lobby
