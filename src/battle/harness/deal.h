// What the relay deals before a battle in the developers' harness.
#pragma once

#include <array>
#include <string>
#include <vector>

namespace battle {

struct Deal {
  struct Cards {
    std::vector<std::string> deck, hand;
  };
  std::array<Cards, 2> cards;  // the player's cards come first
  std::string environment;     // the board's surroundings
  std::array<unsigned, 2> playerIDs{};
};

// Reads the fields of the relay's message "COMMAND*DATA*...". Throws std::exception if they are invalid.
Deal readDeal(const std::vector<std::string>& fields);

}  // namespace battle
