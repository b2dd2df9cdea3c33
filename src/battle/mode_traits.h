// The properties of each mode, one row per mode.
#pragma once

#include <string>

namespace battle {

// Properties that a mode can have. Add one if code has to distinguish modes in another way.
enum ModeTrait : unsigned {
  // Who plays
  COIN_TOSS = 1 << 0,  // a duel, which opens with a coin toss
  COMPUTER = 1 << 1,   // the computer opponent plays side 1
  ONLINE = 1 << 2,     // side 1 is another player on their own device, and the server receives each move
  REPLAYED = 1 << 3,   // a replay: hands, map, health and moves come from its record
  GUIDED = 1 << 4,     // the lobby guides the player, who can only tap what it asks for
  // Rules
  NEW_CARDS = 1 << 5,              // played cards are replaced from the deck
  ASSISTS = 1 << 6,                // neighbouring units of one side strengthen each other
  RESOLVES_AFTER_DEFEAT = 1 << 7,  // after a defeat, the remaining units fight again
  ENEMY_WINS_TIES = 1 << 8,  // side 1 wins ties; its winning corner is reduced by the value of the beaten one
  UNITS_ONLY = 1 << 9,       // hands are drawn from units only
  COVERED_UNITS = 1 << 10,   // the opponent's units are placed face down
  REDIRECTABLE_CARDS = 1 << 11,  // moving cards accept a new destination
  UNIT_HANDS = 1 << 12,          // sessions whose hands contain anything but units are rejected
  LOOT = 1 << 13,                // a retreat loses the loot
  // Display
  FRAMES_BY_ELEMENT = 1 << 14,  // unit frames have the colour of the unit's element, not of its side
  SPIKES_BY_ELEMENT = 1 << 15,  // marks of skilled units have the colour of the element
  HANDS = 1 << 16,
  HEALTH_BARS = 1 << 17,  // shows the health of both sides
  UNIT_BARS = 1 << 18,    // shows the health of each unit
  SIDES = 1 << 19,        // avatars and names
  EMOTES = 1 << 20,
  TURN_CLOCK = 1 << 21,
  HINTS = 1 << 22,       // holding a unit shows a tooltip
  SKILLS_BAR = 1 << 23,  // a bar of skills along the upper edge
  OWN_GROUND = 1 << 24,  // the mode draws its own ground below the board
};

// The buttons of the tool bar
enum class ToolSet { none, trial, board, duel, replay };

struct ModeTraits {
  const char* name = "";
  ToolSet tools = ToolSet::none;
  unsigned traits = 0;
  bool has(ModeTrait trait) const { return (traits & trait) != 0; }
};
const ModeTraits& modeTraits(const std::string& name);  // an unknown mode has no tools and no traits

}  // namespace battle
