// The messages of the developers' harness. Their fields are separated by "*" if the message is a command, and
// by "|" if it is an event.
#pragma once

#include <array>
#include <string>
#include <vector>

#include "bridge/lobby_connection.h"

namespace battle {

// What the relay deals before a duel
struct Deal {
  struct Cards {
    std::vector<std::string> deck, hand;
  };
  std::array<Cards, 2> cards;  // the player's cards come first
  std::string environment;     // the board's surroundings
  std::array<unsigned, 2> playerIDs{};
};

// Both functions throw std::exception if a field is missing or invalid.
Deal readDeal(const std::vector<std::string>& commandFields);
// A turn may also contain the result of the duel, which is then a second event.
std::vector<bridge::Event> readEvents(const std::string& message);

// Each returns the message by which the opponent's game receives the event.
std::string messageFor(const bridge::EnemyTurn& turn);
std::string messageFor(const bridge::EnemySkip& skip);
std::string messageFor(const bridge::Endgame& end);
std::string messageFor(const bridge::Chat& chat);

}  // namespace battle
