// Points that players spend and that regenerate, such as those for exploring. Each kind has a name, with
// which its fields in the player's record begin: "expts" for "expts_extra" and "expts_regen_start_ms".
#pragma once

#include <cstdint>
#include <string>

#include "lobby/rules/regenerating_pool.h"

namespace server {

class Player;

// How many points the player has now
std::uint32_t pointsOf(const Player& player, const std::string& name, lobby::RegeneratingPool::Rate rate);

// Spends points that the player has used since the time `since`. Clients report this late, so points may have
// regenerated meanwhile. Throws a Refusal if the player can't have had that many.
void spendPoints(Player& player, const std::string& name, std::uint32_t amount,
                 lobby::RegeneratingPool::Rate rate, double since);

}  // namespace server
