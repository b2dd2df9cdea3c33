// Asks a player who has just won to rate the game in its store, from time to time and until he has done it.
#pragma once

#include <functional>

namespace lobby {

class Client;

// `on_close` runs once: also when it isn't time to ask.
void tryProposeToRateApp(Client& client, std::function<void()> on_close);

}  // namespace lobby
