// The three fights with the boss that a lesson consists of.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

BattleData mission(const GameSession& session, unsigned mission_idx);

}  // namespace lobby
