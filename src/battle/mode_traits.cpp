#include "battle/mode_traits.h"

#include <algorithm>
#include <array>

namespace battle {

namespace {

using namespace GameMode;
using enum ToolSet;

constexpr unsigned TABLE = SIDES | HEALTH_BARS | EMOTES;
constexpr unsigned BY_ELEMENT = FRAMES_BY_ELEMENT | SPIKES_BY_ELEMENT;
constexpr unsigned DUEL =
    TABLE | COIN_TOSS | BY_ELEMENT | HANDS | NEW_CARDS | ASSISTS | NEW_PASSES | TURN_CLOCK;

// clang-format off
constexpr std::array traits{
    //         name      map            tools   traits
    ModeTraits{PVP,      "",            duel,   DUEL},
    ModeTraits{PVE,      "",            duel,   DUEL | COMPUTER},
    ModeTraits{PRACTICE, "",            duel,   DUEL | COMPUTER},
    ModeTraits{REPLAY,   "",            replay, DUEL & ~TURN_CLOCK},
    ModeTraits{REFEREE,  "",            none,   DUEL & ~TURN_CLOCK},
    ModeTraits{TUTORIAL, "tutorial",    none,   TABLE | HANDS | ASSISTS | NEW_PASSES},
    ModeTraits{RAID,     "mode_raid_v", board,  TABLE | HANDS},
    ModeTraits{TITAN,    "mode_titan",  board,  TABLE | FRAMES_BY_ELEMENT | NEW_CARDS | NEW_PASSES},
    ModeTraits{MORTAL,   "mode_mortal", board,  TABLE | BY_ELEMENT | HANDS | ASSISTS},
    ModeTraits{POWER,    "mode_power",  trial,  SIDES | HANDS | NEW_CARDS | ASSISTS | NEW_PASSES | ENEMY_WINS_TIES},
    ModeTraits{DUNGEON,  "",            board,  SKILLS_BAR | OWN_GROUND},
};
// clang-format on
constexpr ModeTraits unknownMode{};

}  // namespace

const ModeTraits& modeTraits(const std::string& name) {
  const auto row =
      std::find_if(traits.begin(), traits.end(), [&](const auto& mode) { return name == mode.name; });
  return row == traits.end() ? unknownMode : *row;
}

}  // namespace battle
