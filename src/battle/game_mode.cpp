/*
 * Looks up the name in Game::current in a table of names and factory functions, and lets the
 * matching factory build the controller. The caller owns the result. Game::current must therefore
 * be set before CreateMode is called; a name that isn't in the table is logged and gives null.
 */
#include "battle/game_mode.h"

#include "battle/dungeon/mode_dungeon.h"
#include "battle/game.h"
#include "battle/modes/mode_bot_duel.h"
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

// Returns the base type, so that all instantiations share the signature that ModeMaker::make
// points to.
template <class Controller>
std::unique_ptr<Mode> make(Game& game) {
  return std::make_unique<Controller>(game);
}
// PVE also depends on the session: with duelBotMode set it gets ModeBotDuel, whereas PRACTICE gets
// ModePVE regardless.
std::unique_ptr<Mode> makePVE(Game& game) {
  const bool isAgainstBot = game.session.duelBotMode;
  return isAgainstBot ? make<ModeBotDuel>(game) : make<ModePVE>(game);
}

struct ModeMaker {
  const char* name;
  std::unique_ptr<Mode> (*make)(Game& game);
};
// clang-format off
constexpr ModeMaker modeMakers[] = {
    // mode, its controller
    {PVP, make<ModePVP>},
    {PVE, makePVE},
    {PRACTICE, make<ModePVE>},
    {REPLAY, make<ModeReplay>},
    {REFEREE, make<ModeReferee>},
    {TUTORIAL, make<ModeTutorial>},
    {RAID, make<ModeRaid>},
    {TITAN, make<ModeTitan>},
    {MORTAL, make<ModeMortal>},
    {POWER, make<ModePower>},
    {DUNGEON, make<ModeDungeon>},
};
// clang-format on
static_assert(bridge::knowsEveryBattle(modeMakers), "a kind of battle has a mode without a controller");

}  // namespace

std::unique_ptr<Mode> CreateMode(Game& game) {
  for (const ModeMaker& maker : modeMakers) {
    // `current` is a std::string, so this compares characters, not pointers.
    if (maker.name == game.current) return maker.make(game);
  }
  game.application.log.write("GameMode.CreateMode() returned NULL");
  return nullptr;
}

}  // namespace battle
