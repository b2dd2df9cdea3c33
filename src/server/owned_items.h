// The saved values of a player's items, by ItemKey, for requests that use or change an item. These functions
// throw a Refusal if the player can't use it.
#pragma once

#include <string>

#include "runtime/record.h"

namespace server {

class Player;

runtime::Record& ownedItem(Player& player, const std::string& id);
runtime::Record& idleBuilding(Player& player, const std::string& id);  // one that isn't being upgraded

// Whether a mine is still working, or a chest locked. Loading the player resets timers whose time is up to 0.
bool isTimerRunning(const runtime::Record& item);

}  // namespace server
