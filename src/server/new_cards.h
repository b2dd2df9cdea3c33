// How players get new cards: from boosters, or by collecting the shards of a card until it is complete.
#pragma once

#include <cstdint>
#include <string>
#include <vector>

namespace server {

class Game;
class Player;

// Draws the cards of a booster.
std::vector<std::string> drawBooster(Game& game, const std::string& booster);

// Gives a player shards of a card. Returns true if the card is complete now, which is also published as news.
bool giveShards(Game& game, Player& player, const std::string& card, std::uint32_t amount);

}  // namespace server
