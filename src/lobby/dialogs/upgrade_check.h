// Buildings have to be upgraded in a certain order: a player's castle and a clan's citadel limit the levels
// of the other buildings, and the citadel waits for them.
#pragma once

#include <string>

namespace lobby {

class Clan;
class GameSession;
class InventoryBuilding;

struct UpgradeCheck {
  bool is_allowed;
  std::string reason = {};  // why it isn't, for the player; empty if no text would help
};

// `clan` is null for the player's own buildings.
UpgradeCheck checkUpgrade(const GameSession& session, const InventoryBuilding& building, const Clan* clan);

}  // namespace lobby
