// The three fights against bosses in the long lesson.
#pragma once

#include "lobby/battles/battle_data.h"

namespace lobby {

BattleData mission(const GameSession& session, unsigned mission_idx);

}  // namespace lobby
