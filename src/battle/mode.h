// The running mode's interface for board, cards, HUD and computer opponent.
#pragma once

#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "battle/done.h"
#include "bridge/lobby_connection.h"

namespace battle {

class CardCell;
class CardObject;
class CardObjectUnit;
class Entity;
class Skill;
struct CardInfo;

// An effect that lasts for several turns, such as a freeze. `left` decreases whenever the board is resolved.
struct TurnCounter {
  int left;
  std::function<bool(int left)> NextTurn;  // returns false when the effect is over
};

// A move of the opponent: the card, its target cell, and the card drawn in its place.
struct Placement {
  CardCell* targetCell = nullptr;
  CardObject* enemyCard = nullptr;
  const CardInfo* addedCard = nullptr;                      // null if nothing was drawn
  bool isFound() const { return targetCell && enemyCard; }  // false if the computer has found no move
};

class Mode {
 public:
  virtual ~Mode() = default;

  // State of the turn
  bool isStarted = false, isEnded = false;
  bool isPlayerTurn = true;
  bool opponentReady = false;
  // True after any card but a unit was played. Only units can be played in the next phase then.
  bool isSupportUsed = false;
  int turnsTotal = 0;  // number of phases so far, counting both sides
  int turn = 0;        // number of times that the side has changed
  int phase = 1;
  int turnsForPass = 0;
  int extraPhases = 0;  // additional units that can be played in this turn
  std::string battleResult = bridge::result::VICTORY;

  // Life cycle
  virtual void CreateField() = 0;  // adds the cells to the empty scene
  // Called when the board is complete. Starts the battle, tosses a coin or waits for the opponent.
  virtual void Open() = 0;
  virtual void Start() = 0;  // begins the first turn
  virtual void Clear() = 0;
  virtual void StageResized() {}
  // False while the rules are waiting for an animation or a callback. Waiting for a player's move or for the
  // server's verdict doesn't count.
  virtual bool isAtRest() const = 0;

  // Actions of the players
  virtual void UseCard(Entity& tapped) = 0;           // called when the player has tapped a cell or a card
  virtual void UseCard(const Placement& /*move*/) {}  // plays a move of the opponent
  virtual void Pass() = 0;
  virtual void Skip() = 0;
  virtual void NextTurn() = 0;
  virtual void EmoteSent(int /*emote*/) {}
  virtual void GiveUp() {}    // ends the battle when the computer opponent has no move left
  virtual void NextStep() {}  // plays the next move of a replay
  virtual void Exit() {}      // closes a replay
  // Whether the computer opponent is a bot, which imitates a human player.
  virtual bool opponentPosesAsPlayer() const { return false; }

  // Events of the board. StartCalcs starts a resolution, in which skills act and neighbouring units fight. If
  // one is already running, another one follows it.
  virtual void StartCalcs() = 0;
  virtual void UpdateCells() = 0;  // finds the units and spells around each cell again
  virtual void RebuildHubs() = 0;
  // Called when a unit that was hit has been destroyed, or has survived a forced `Defeat`.
  virtual void CheckComparingResults(CardObjectUnit* card) = 0;
  virtual void UnitRemoved() = 0;                 // called when a unit has been removed from the scene
  std::vector<CardObjectUnit*> CARDS_TO_DESTROY;  // units that were hit and will be defeated
  std::vector<TurnCounter> EFFECTS_COUNTERS;

  // Skills and special cards
  virtual void GiveSkill(CardObjectUnit& unit) = 0;  // adds the skill for the unit's name, if there is one
  // Called when a card with a skill has been removed from a hand or from the board. Ends the skill, unless it
  // still has to act.
  virtual void EndSkill(CardObject& card) = 0;
  virtual void UseSpecial(CardObject& card, CardObject& target, const Done& done) = 0;
  // Lets the skill act at the end of the resolution, even if its card has been removed by then.
  virtual void AddSavedSkill(Skill& skill) = 0;
  // Keeps a skill in memory after it has left its card, because callbacks may still use it.
  virtual void KeepAlive(std::shared_ptr<Skill> skill) = 0;

  // Events from the lobby, and the end of the battle
  virtual void ServerNotify(const bridge::Event& event) = 0;
  virtual void Endgame(const std::string& type, runtime::RecordPtr extra = {},
                       const std::string& text = "") = 0;
  // Returns extra data for the lobby if the battle isn't ended by the mode, but for example by a retreat.
  virtual runtime::RecordPtr ResultRecord(const std::string& /*result*/) const { return nullptr; }
};

}  // namespace battle
