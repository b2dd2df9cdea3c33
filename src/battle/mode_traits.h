// The kinds of battle: one row a mode.
#pragma once

#include <string>

#include "bridge/lobby_connection.h"

namespace battle {

namespace GameMode = bridge::mode;

// What a mode has. Whoever needs another answer adds a word.
enum ModeTrait : unsigned {
  COIN_TOSS = 1,          // opens with it: a duel
  COMPUTER = 2,           // plays side 1
  FRAMES_BY_ELEMENT = 4,  // of units; otherwise by side
  SPIKES_BY_ELEMENT = 8,  // likewise the marks of a skilled unit
  HANDS = 16,
  NEW_CARDS = 32,  // for the played ones
  HEALTH_BARS = 64,
  SIDES = 128,  // avatars and names
  EMOTES = 256,
  TURN_CLOCK = 512,
  ASSISTS = 1024,          // neighbours of one side link
  NEW_PASSES = 2048,       // once a beaten unit has gone
  ENEMY_WINS_TIES = 4096,  // and its winning corner loses what it beat
  SKILLS_BAR = 8192,       // along the upper edge
  OWN_GROUND = 16384,      // draws what lies beneath the board
};

// The buttons of the tool bar
enum class ToolSet { none, trial, board, duel, replay };

struct ModeTraits {
  const char* name = "";
  const char* map = "";  // none: the session's, or chosen by the mode
  ToolSet tools = ToolSet::none;
  unsigned traits = 0;
  bool has(ModeTrait trait) const { return (traits & trait) != 0; }
};
const ModeTraits& modeTraits(const std::string& name);  // an unknown mode has none of all this

}  // namespace battle
