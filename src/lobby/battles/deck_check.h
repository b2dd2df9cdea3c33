// The check before every battle with the player's own deck.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Returns false if cards are missing; then the player is asked whether to open the deck editor. Callers that
// have to close a screen first can open the editor themselves in `open_editor`.
bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor = {});

}  // namespace lobby
