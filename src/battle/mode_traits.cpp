/*
 * Finds a mode's tools and traits by its name in a table built at compile time. Its rows combine
 * single bits with the shared sets, so a bit added to a set reaches each mode that uses the set.
 * The build stops if a kind of battle has a mode without a row.
 */
#include "battle/mode_traits.h"

#include <array>

#include "bridge/battle_kinds.h"

namespace battle {

namespace {

using namespace bridge::mode;
using enum ToolSet;

constexpr unsigned TABLE = SIDES | HEALTH_BARS | EMOTES | HINTS;
constexpr unsigned BY_ELEMENT = FRAMES_BY_ELEMENT | SPIKES_BY_ELEMENT;
// Says nothing about who plays side 1; rows add COMPUTER, ONLINE or REPLAYED for that. TUTORIAL
// doesn't use this set, so a trait added here doesn't reach it.
constexpr unsigned DUEL =
    TABLE | COIN_TOSS | BY_ELEMENT | HANDS | NEW_CARDS | ASSISTS | RESOLVES_AFTER_DEFEAT;
constexpr unsigned RUN = LOOT | UNIT_BARS | SKILLS_BAR | OWN_GROUND;

// clang-format off
constexpr std::array traits{
    //         name      tools   traits
    ModeTraits{PVP,      duel,   DUEL | TURN_CLOCK | ONLINE},
    ModeTraits{PVE,      duel,   DUEL | TURN_CLOCK | COMPUTER},
    ModeTraits{PRACTICE, duel,   DUEL | TURN_CLOCK | COMPUTER},
    ModeTraits{REPLAY,   replay, DUEL | REPLAYED},
    ModeTraits{REFEREE,  none,   DUEL},
    ModeTraits{TUTORIAL, none,   TABLE | HANDS | ASSISTS | RESOLVES_AFTER_DEFEAT | GUIDED},
    ModeTraits{RAID,     board,  TABLE | HANDS | UNITS_ONLY | COVERED_UNITS | REDIRECTABLE_CARDS},
    ModeTraits{TITAN,    board,  TABLE | FRAMES_BY_ELEMENT | NEW_CARDS | RESOLVES_AFTER_DEFEAT},
    ModeTraits{MORTAL,   board,  TABLE | BY_ELEMENT | HANDS | ASSISTS},
    ModeTraits{POWER,    trial,  SIDES | HINTS | HANDS | NEW_CARDS | ASSISTS | RESOLVES_AFTER_DEFEAT | ENEMY_WINS_TIES | UNIT_HANDS | LOOT},
    ModeTraits{DUNGEON,  board,  RUN},
};
// clang-format on
static_assert(bridge::knowsEveryBattle(traits), "a kind of battle has a mode without a row here");
// Its name stays empty, so callers don't get back the name they asked for.
constexpr ModeTraits unknownMode{};

}  // namespace

// The result refers to static data, so callers may keep the reference.
const ModeTraits& modeTraits(const std::string& name) {
  for (const ModeTraits& mode : traits) {
    // Compares the text, not the pointers, because `name` is a std::string.
    if (mode.name == name) return mode;
  }
  return unknownMode;
}

}  // namespace battle
