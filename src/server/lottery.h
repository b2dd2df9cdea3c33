// The lottery: a wheel with twelve prizes, which players spin for tickets
#pragma once

#include "server/game.h"

namespace server {

constexpr std::size_t lotterySlotCount = 12;

// The values of the player's twelve prizes, by their names. They are drawn if necessary.
runtime::Record prepareLotterySlots(Game& game, Player& player);

// Takes the price in tickets. Returns the fields of the answer, with the next twelve prizes
runtime::Record spinLottery(Game& game, Player& player);

}  // namespace server
