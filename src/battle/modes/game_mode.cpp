/*
 * Answers two questions about a mode's name: which traits it has, and which controller runs it.
 * The two lookups don't depend on each other: modeTraits searches the table, while CreateMode goes
 * through a chain of comparisons. A new mode therefore needs both a row and a branch. With only a
 * row, it gets no controller. With only a branch, its controller runs with every trait off.
 */
#include "battle/modes/game_mode.h"

#include <algorithm>
#include <array>

#include "battle/game.h"
#include "battle/modes/mode_mortal.h"
#include "battle/modes/mode_power.h"
#include "battle/modes/mode_pve.h"
#include "battle/modes/mode_pvp.h"
#include "battle/modes/mode_raid.h"
#include "battle/modes/mode_replay.h"
#include "battle/modes/mode_titan.h"
#include "battle/modes/mode_tutorial.h"

namespace battle {

namespace {

using namespace GameMode;
using enum ToolSet;

// clang-format off
constexpr std::array traits{
    //         name      map            duel   versus  element's  element's  tools   hands  health  sides  emotes  clock  hands     units  falls    enemy
    //                                         AI      frames     spikes                                                  refilled  link   start a  wins
    //                                                                                                                                     new pass ties
    ModeTraits{PVP,      "",            true,  false,  true,      true,      duel,   true,  true,   true,  true,   true,  true,     true,  true,    false},
    ModeTraits{PVE,      "",            true,  true,   true,      true,      duel,   true,  true,   true,  true,   true,  true,     true,  true,    false},
    ModeTraits{PRACTICE, "",            true,  true,   true,      true,      duel,   true,  true,   true,  true,   true,  true,     true,  true,    false},
    ModeTraits{REPLAY,   "",            true,  false,  true,      true,      replay, true,  true,   true,  true,   false, true,     true,  true,    false},
    ModeTraits{TUTORIAL, "tutorial",    false, false,  false,     false,     none,   true,  true,   true,  true,   false, false,    true,  true,    false},
    ModeTraits{RAID,     "mode_raid_v", false, false,  false,     false,     board,  true,  true,   true,  true,   false, false,    false, false,   false},
    ModeTraits{TITAN,    "mode_titan",  false, false,  true,      false,     board,  false, true,   true,  true,   false, true,     false, true,    false},
    ModeTraits{MORTAL,   "mode_mortal", false, false,  true,      true,      board,  true,  true,   true,  true,   false, false,    true,  false,   false},
    ModeTraits{POWER,    "mode_power",  false, false,  false,     false,     trial,  true,  false,  true,  false,  false, true,     true,  true,    true},
    ModeTraits{DUNGEON,  "",            false, false,  false,     false,     board,  false, false,  false, false,  false, false,    false, false,   false},
};
// clang-format on
constexpr ModeTraits unknownMode{};

}  // namespace

// The reference leads to static data, so it stays valid and nobody has to free it. TITAN, for
// example, finds the row with the map "mode_titan", no hands and the tools of the board. A name
// without a row gets the default values: no map, no tools and every flag false.
const ModeTraits& modeTraits(const std::string& name) {
  const auto row =
      std::find_if(traits.begin(), traits.end(), [&](const auto& mode) { return name == mode.name; });
  return row == traits.end() ? unknownMode : *row;
}

std::unique_ptr<ModeBase> GameMode::CreateMode(Game& game) {
  const std::string& name = game.current;
  if (name == PVP) return std::make_unique<ModePVP>(game);
  // Here the session decides about the second argument, while practice passes false. Both modes
  // share one class, and their rows differ only in the name.
  if (name == PVE) return std::make_unique<ModePVE>(game, game.session.duelBotMode);
  if (name == PRACTICE) return std::make_unique<ModePVE>(game, false);
  if (name == REPLAY) return std::make_unique<ModeReplay>(game);
  if (name == TUTORIAL) return std::make_unique<ModeTutorial>(game);
  if (name == RAID) return std::make_unique<ModeRaid>(game);
  if (name == TITAN) return std::make_unique<ModeTitan>(game);
  if (name == MORTAL) return std::make_unique<ModeMortal>(game);
  if (name == POWER) return std::make_unique<ModePower>(game);
  // DUNGEON ends up here although it has a row of traits, and so does a name that no branch knows.
  // The caller gets null, and has to check for it before using the controller.
  game.application.log.write("GameMode.CreateMode() returned NULL");
  return nullptr;
}

}  // namespace battle
