// The kinds of battle: one row a mode, and the controller of each.
#pragma once

#include <memory>
#include <string>

#include "bridge/lobby_connection.h"

namespace battle {

class Game;
class ModeBase;

namespace GameMode {
using namespace bridge::mode;

// The controller of the battle's mode, or none for a mode without one.
std::unique_ptr<ModeBase> CreateMode(Game& game);
}  // namespace GameMode

// The buttons of the tool bar
enum class ToolSet { none, trial, board, duel, replay };

// What others ask of a mode. Whoever needs another answer adds a column.
struct ModeTraits {
  const char* name = "";
  const char* map = "";          // none: the session's, or chosen by the mode
  bool isDuel = false;           // opens with the coin toss, which starts the mode
  bool versusAI = false;         // the computer plays side 1
  bool frameByElement = false;   // unit frames in the element's colour; otherwise in the side's
  bool spikesByElement = false;  // likewise the marks of a skilled unit
  ToolSet tools = ToolSet::none;
  bool hasHands = false;
  bool hasHealth = false;
  bool hasSides = false;  // avatars and names
  bool hasEmotes = false;
  bool hasTurnClock = false;
  bool handsRefill = false;    // a played card is replaced
  bool unitsAssist = false;    // neighbours of one side link
  bool resolvesAgain = false;  // once a beaten unit has gone
  bool enemyWinsTies = false;  // and its winning corner loses what it beat
};
const ModeTraits& modeTraits(const std::string& name);  // an unknown mode has none of all this

}  // namespace battle
