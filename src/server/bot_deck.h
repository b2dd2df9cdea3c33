// The deck of a bot, which is as strong as that of the player who fights against it.
//
// Each of the player's cards is replaced by a random one of the same kind and tier that wasn't fused. The new
// card gets the average level of those that it replaces, and its chance of a skill grows with the share of
// them that have one.
#pragma once

#include <nlohmann/json.hpp>

#include "lobby/rules/deck_preset.h"
#include "runtime/record.h"

namespace server {

class Game;
class Player;

struct BotDeck {
  BotDeck(Game& game, const Player& opponent);  // draws the deck

  lobby::DeckPreset cards;
  runtime::Record levels = runtime::Record::object();       // by card; those of level 0 are left out
  runtime::Record skilledCards = runtime::Record::array();  // ids
};

}  // namespace server
