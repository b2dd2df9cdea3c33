// What a battle is like: one row a mode.
#pragma once

#include <string>

namespace battle {

// What a mode has. Whoever needs another answer adds a word.
enum ModeTrait : unsigned {
  // Who plays
  COIN_TOSS = 1 << 0,  // opens with it: a duel
  COMPUTER = 1 << 1,   // plays side 1
  ONLINE = 1 << 2,     // another player does, on his own device, and the server hears each move
  REPLAYED = 1 << 3,   // a replay: hands, map, health and moves are those of its record
  GUIDED = 1 << 4,     // by the lobby: only what it asks for can be tapped
  // Rules
  NEW_CARDS = 1 << 5,              // for the played ones
  ASSISTS = 1 << 6,                // neighbours of one side link
  RESOLVES_AFTER_DEFEAT = 1 << 7,  // once a beaten unit has gone
  ENEMY_WINS_TIES = 1 << 8,        // and its winning corner loses what it beat
  UNITS_ONLY = 1 << 9,             // in the hands
  COVERED_UNITS = 1 << 10,         // an opponent's lands face down
  REDIRECTABLE_CARDS = 1 << 11,    // a card that flies can be sent elsewhere
  UNIT_HANDS = 1 << 12,            // a session that deals other cards is refused
  LOOT = 1 << 13,                  // which a retreat loses
  // What one sees
  FRAMES_BY_ELEMENT = 1 << 14,  // of units; otherwise by side
  SPIKES_BY_ELEMENT = 1 << 15,  // likewise the marks of a skilled unit
  HANDS = 1 << 16,
  HEALTH_BARS = 1 << 17,  // of the sides
  UNIT_BARS = 1 << 18,    // of health, on each unit
  SIDES = 1 << 19,        // avatars and names
  EMOTES = 1 << 20,
  TURN_CLOCK = 1 << 21,
  HINTS = 1 << 22,       // a held unit tells about itself
  SKILLS_BAR = 1 << 23,  // along the upper edge
  OWN_GROUND = 1 << 24,  // draws what lies beneath the board
};

// The buttons of the tool bar
enum class ToolSet { none, trial, board, duel, replay };

struct ModeTraits {
  const char* name = "";
  ToolSet tools = ToolSet::none;
  unsigned traits = 0;
  bool has(ModeTrait trait) const { return (traits & trait) != 0; }
};
const ModeTraits& modeTraits(const std::string& name);  // an unknown mode has none of all this

}  // namespace battle
