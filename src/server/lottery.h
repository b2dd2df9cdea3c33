// A wheel of twelve prizes, which a ticket turns once.
#pragma once

#include "server/game.h"

namespace server {

constexpr std::size_t lotterySlotCount = 12;

// The values of his twelve prizes, by their names
runtime::Record prepareLotterySlots(Game& game, Player& player);

// Takes the price in tickets and gives the answer's own fields, with the next twelve prizes.
runtime::Record spinLottery(Game& game, Player& player);

}  // namespace server
