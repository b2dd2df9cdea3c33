// The checks before battles with the player's own deck. If cards are missing, they return false, and the
// player is asked whether to open the deck editor.
#pragma once

#include <functional>

namespace lobby {

class Client;

// Before every battle. Callers that have to close a screen first can open the editor themselves in
// `open_editor`.
bool checkMyDeckCompletenessAndShowWarning(Client& client, std::function<void()> open_editor = {});
// Only checks the units. Duels need this first, since its question says how many units are missing.
bool requireAllUnits(Client& client, std::function<void()> open_editor = {});

}  // namespace lobby
