// The three trials of the portal, each with decks and rules of its own.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

constexpr std::uint32_t num_trials = 3, last_trial = num_trials - 1;  // the first one is trial 0

BattleData titanTrial(GameSession& session, runtime::PRNG& chance);   // the player has only titans
BattleData mortalTrial(GameSession& session, runtime::PRNG& chance);  // spells against a full board
BattleData powerTrial(GameSession& session, runtime::PRNG& chance);   // against twenty units of the computer

}  // namespace lobby
