// The gate before every battle with the player's own deck.
#pragma once

#include <functional>

namespace lobby {

class Client;

// False: cards are missing, and the player has been asked whether to open the deck editor. Some have to leave
// their place first.
bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor = {});

}  // namespace lobby
