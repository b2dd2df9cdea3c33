// The bonus for players who come back each day.
#pragma once

#include "runtime/done.h"

namespace lobby {

class Client;

// Shows the bonuses of all days, from which the player can take today's. Calls `on_end` when all dialogs have
// closed.
void showDailyBonus(Client& client, runtime::Done on_end);

}  // namespace lobby
