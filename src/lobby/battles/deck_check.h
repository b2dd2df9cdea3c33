// The check before every battle with the player's own deck.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Returns false if cards are missing; then the player is asked whether to open the deck editor. `open_editor`
// is for callers that have to close a screen before that.
bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor = {});

}  // namespace lobby
