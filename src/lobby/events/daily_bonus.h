// The bonus for players who come back each day.
#pragma once

#include "runtime/done.h"

namespace lobby {

class Client;

void showDailyBonus(Client& client, runtime::Done on_end);

}  // namespace lobby
