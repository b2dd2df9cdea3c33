// The gate before every battle with the player's own deck.
#pragma once

namespace lobby {

class Client;

// False: cards are missing, and the player has been asked whether to open the deck editor.
bool checkMyDeckCompletenessAndShowWarning(Client& client);

}  // namespace lobby
