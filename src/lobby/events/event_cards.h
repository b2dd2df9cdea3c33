// Cards that events offer: only ones that the player lacks, and a different one every hour
#pragma once

#include <cmath>

#include "lobby/data/game_session.h"

namespace lobby {

inline ItemIds missingCards(const User& user, const ItemIds& cards) {
  ItemIds missing;
  for (const std::string& card : cards) {
    if (!user.inventoryCard(card)) missing.push_back(card);
  }
  return missing;
}

// Whole hours of Unix time, as the server counts it
inline std::uint32_t currentHour(const GameSession& session) {
  return static_cast<std::uint32_t>(std::floor(session.serverTime() / 3600e3));
}

}  // namespace lobby
