#include "battle/game_mode.h"

#include <algorithm>
#include <iterator>

#include "battle/dungeon/mode_dungeon.h"
#include "battle/game.h"
#include "battle/modes/mode_mortal.h"
#include "battle/modes/mode_power.h"
#include "battle/modes/mode_pve.h"
#include "battle/modes/mode_pvp.h"
#include "battle/modes/mode_raid.h"
#include "battle/modes/mode_referee.h"
#include "battle/modes/mode_replay.h"
#include "battle/modes/mode_titan.h"
#include "battle/modes/mode_tutorial.h"
#include "bridge/battle_kinds.h"

namespace battle {

namespace {

using namespace bridge::mode;

template <class Controller, auto... more>
std::unique_ptr<Mode> make(Game& game) {
  return std::make_unique<Controller>(game, more...);
}
std::unique_ptr<Mode> makePVE(Game& game) {
  return std::make_unique<ModePVE>(game, game.session.duelBotMode);
}

struct ModeMaker {
  const char* name;
  std::unique_ptr<Mode> (*make)(Game& game);
};
constexpr ModeMaker modeMakers[] = {
    // mode, its controller
    {PVP, make<ModePVP>},
    {PVE, makePVE},
    {PRACTICE, make<ModePVE, false>},
    {REPLAY, make<ModeReplay>},
    {REFEREE, make<ModeReferee>},
    {TUTORIAL, make<ModeTutorial>},
    {RAID, make<ModeRaid>},
    {TITAN, make<ModeTitan>},
    {MORTAL, make<ModeMortal>},
    {POWER, make<ModePower>},
    {DUNGEON, make<ModeDungeon>},
};
static_assert(bridge::knowsEveryBattle(modeMakers), "a kind of battle has a mode without a controller");

}  // namespace

std::unique_ptr<Mode> CreateMode(Game& game) {
  const ModeMaker* maker = std::ranges::find(modeMakers, game.current, &ModeMaker::name);
  if (maker != std::end(modeMakers)) return maker->make(game);
  game.application.log.write("GameMode.CreateMode() returned NULL");
  return nullptr;
}

}  // namespace battle
