// Goblins who are on the world map in some weeks, and reward answers to their riddles.
// `Navigator::showGoblins` shows how long they will stay.
#pragma once

#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "lobby/dialogs/dialog_riddle.h"
#include "lobby/worldmap/world_map_renderer.h"
#include "runtime/prng.h"

namespace lobby {

class Client;

class Goblins {
 public:
  explicit Goblins(Client& client);

  // Chooses the goblin that is on the map now. It stays in the same place until it has asked its riddle.
  // `storage` contains the map's stored cells.
  // Returns nothing if there are no goblins this week, if the player has to wait for the next riddle or knows
  // little of the map yet, or if no card is left to win.
  std::optional<CustomObject> chooseGoblin(std::span<const std::uint32_t> storage);
  // Called when the player clicks the goblin. `remove_goblin` removes the goblin from the map.
  void requestRiddle(const CustomObject& goblin, std::function<void()> remove_goblin);

 private:
  void showGoblins();
  std::vector<std::uint32_t> elementsWithPrizes() const;
  void askRiddle(std::uint32_t element, const runtime::Record& answer);
  bool areHere() const;

  Client& client_;
  std::vector<Riddle> riddles_;  // in the player's language
  runtime::PRNG rng_;
  std::optional<core::OffsetCoord> place_;  // where the goblin waits; not set until the player has seen it
};

}  // namespace lobby
