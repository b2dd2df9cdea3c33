// The three fights with the boss that a lesson consists of.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

inline constexpr unsigned NUM_MISSIONS = 3;
BattleData mission(const GameSession& session, unsigned mission_idx);

}  // namespace lobby
