// Players can begin a few raids. When the last attempt is used up, a waiting time begins, after which all are
// restored.
#pragma once

namespace server {

class Game;
class Player;

void payRaid(Player& player);  // uses up an attempt; throws a Refusal if there is none
// Gives an attempt back after an interrupted raid, unless all are available again. Players who are losing
// could interrupt it on purpose, so only a few attempts are refunded until the next refill. The log names
// players who interrupt more raids than that.
void refundRaid(Game& game, Player& player);

void refillRaids(Player& player);       // restores all attempts
void refillRaidsIfDue(Player& player);  // does so if the waiting time is over

}  // namespace server
