// Players who let others wait in vain for a duel, or often leave it early, only meet bots for a while.
//
// Each exclusion takes twice as long as the last one, from a minute up to an hour. So a bad connection, which
// may fail several times a day, has little effect, but leaving on purpose does.
#pragma once

namespace server {

class Duel;
class Game;
class Player;

bool isShunned(const Player& player);
// Called when a duel has ended. Excludes players who haven't responded, or who often leave before their
// opponent can earn anything.
void shunPlayersWhoLeft(Game& game, const Duel& duel);

}  // namespace server
