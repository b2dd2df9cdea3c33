// A new day brings players new quests and the next daily bonus.
#pragma once

#include "runtime/record.h"

namespace server {

class Calendar;
class Player;

// Begins a new day for the player if the last one is over. Completed quests that weren't collected are then
// paid; since the clan gets a share, the player's `clan` must be set. Returns what was paid, such as
// "softcurrency_gain", or null.
runtime::Record beginDayIfDue(Player& player, const Calendar& calendar);

}  // namespace server
