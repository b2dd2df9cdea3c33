// The three fights against bosses in the long lesson.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

BattleData missionBattle(const GameSession& session, unsigned mission_idx);  // 0 to 2

}  // namespace lobby
