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
  double power = 0;
  std::string map_setting;  // element of the land around the boss
  bool ressurected = false;
};
BattleData bossFight(GameSession& session, const Boss& boss, runtime::PRNG& chance);

// `victory` is only true if the player won without retreating.
void launchBossFight(Client& client, const Boss& boss, std::function<void(bool victory)> on_result);

}  // namespace lobby
