// Sometimes asks the player after a victory to rate the game in its store, until that has happened.
#pragma once

#include <functional>

namespace lobby {

class Client;

// `on_close` is called once, even if it isn't time to ask.
void tryProposeToRateApp(Client& client, std::function<void()> on_close);

}  // namespace lobby
