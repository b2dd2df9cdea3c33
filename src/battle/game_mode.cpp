#include "battle/game_mode.h"

#include "battle/dungeon/mode_dungeon.h"
#include "battle/game.h"
#include "battle/mode_traits.h"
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

std::unique_ptr<Mode> CreateMode(Game& game) {
  using namespace bridge::mode;
  const std::string& name = game.current;
  if (name == PVP) return std::make_unique<ModePVP>(game);
  if (name == PVE) return std::make_unique<ModePVE>(game, game.session.duelBotMode);
  if (name == PRACTICE) return std::make_unique<ModePVE>(game, false);
  if (name == REPLAY) return std::make_unique<ModeReplay>(game);
  if (name == REFEREE) return std::make_unique<ModeReferee>(game);
  if (name == TUTORIAL) return std::make_unique<ModeTutorial>(game);
  if (name == RAID) return std::make_unique<ModeRaid>(game);
  if (name == TITAN) return std::make_unique<ModeTitan>(game);
  if (name == MORTAL) return std::make_unique<ModeMortal>(game);
  if (name == POWER) return std::make_unique<ModePower>(game);
  if (name == DUNGEON) return std::make_unique<ModeDungeon>(game);
  game.application.log.write("GameMode.CreateMode() returned NULL");
  return nullptr;
}

}  // namespace battle
