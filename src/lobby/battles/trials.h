// The three trials of the portal, each with decks and rules of its own.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

BattleData titanTrial(GameSession& session, runtime::PRNG& chance);   // the player has only titans
BattleData mortalTrial(GameSession& session, runtime::PRNG& chance);  // spells against a full board
BattleData powerTrial(GameSession& session, runtime::PRNG& chance);   // against twenty units of the computer

}  // namespace lobby
