// Fights against the bosses of the world map: the farther from the castle, the stronger they are.
#pragma once

#include <functional>
#include <string>

#include "lobby/battles/battle_data.h"

namespace lobby {

class Client;

struct Boss {
  std::string id;  // file name of the boss's picture, such as "c_red_monk.png"
  std::string name;
  double power = 0;          // 0 beside the castle, 1 in the map's corners
  std::string map_setting;   // element of the land around the boss
  bool ressurected = false;  // revived by the player for another fight, and stronger than before
};

// Describes the battle against this boss. `chance` draws what differs in each fight: who begins, the board,
// the boss's golden cards and both hands.
BattleData bossFight(GameSession& session, const Boss& boss, runtime::PRNG& chance);

// `victory` is only true if the player won without retreating.
void launchBossFight(Client& client, const Boss& boss, std::function<void(bool victory)> on_result);

}  // namespace lobby
