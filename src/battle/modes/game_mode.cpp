#include "battle/modes/game_mode.h"

#include <algorithm>
#include <array>

#include "battle/modes/mode_base.h"

namespace battle {

namespace {

using namespace GameMode;

// clang-format off
constexpr std::array traits{
    //         name      map            duel   versus  element's  element's  tools  hands  health  sides  emotes  clock  refilled
    //                                         AI      frames     spikes                                                 hands
    ModeTraits{PVP,      "",            true,  false,  true,      true,      true,  true,  true,   true,  true,   true,  true},
    ModeTraits{PVE,      "",            true,  true,   true,      true,      true,  true,  true,   true,  true,   true,  true},
    ModeTraits{PRACTICE, "",            true,  true,   true,      true,      true,  true,  true,   true,  true,   true,  true},
    ModeTraits{REPLAY,   "",            true,  false,  true,      true,      true,  true,  true,   true,  true,   false, true},
    ModeTraits{TUTORIAL, "tutorial",    false, false,  false,     false,     false, true,  true,   true,  true,   false, false},
    ModeTraits{RAID,     "mode_raid_v", false, false,  false,     false,     true,  true,  true,   true,  true,   false, false},
    ModeTraits{TITAN,    "mode_titan",  false, false,  true,      false,     true,  false, true,   true,  true,   false, true},
    ModeTraits{MORTAL,   "mode_mortal", false, false,  true,      true,      true,  true,  true,   true,  true,   false, false},
    ModeTraits{POWER,    "mode_power",  false, false,  false,     false,     true,  true,  false,  true,  false,  false, true},
    ModeTraits{DUNGEON,  "",            false, false,  false,     false,     true,  false, false,  false, false,  false, false},
};
// clang-format on
constexpr ModeTraits unknownMode{};

}  // namespace

const ModeTraits& modeTraits(const std::string& name) {
  const auto row =
      std::find_if(traits.begin(), traits.end(), [&](const auto& mode) { return name == mode.name; });
  return row == traits.end() ? unknownMode : *row;
}

std::unique_ptr<ModeBase> GameMode::CreateMode(Game& game) { return std::make_unique<ModeBase>(game); }

}  // namespace battle
