// The running mode as board, cards, interface and computer know it.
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

// Counts the starts of the resolution, such as a freeze.
struct TurnCounter {
  int left;
  std::function<bool(int left)> NextTurn;  // false: it is over
};

// The opponent's card, where it goes and what the opponent drew for it.
struct Placement {
  CardCell* targetCell = nullptr;
  CardObject* enemyCard = nullptr;
  const CardInfo* addedCard = nullptr;  // none: nothing was drawn
};

class Mode {
 public:
  virtual ~Mode() = default;

  // State of the turn
  bool isStarted = false, isEnded = false;
  bool isPlayerTurn = true;
  bool opponentReady = false;
  bool isSupportUsed = false;  // in this phase
  int turnsTotal = 0;          // hand-overs, that is phases of both sides
  int turn = 0;                // changes of side
  int phase = 1;
  int turnsForPass = 0;
  int extraPhases = 0;
  std::string battleResult = bridge::result::VICTORY;

  // Life
  virtual void CreateField() = 0;  // lays the cells in the empty scene
  virtual void Open() = 0;         // the board stands: starts, tosses a coin or waits for the opponent
  virtual void Start() = 0;        // the first turn
  virtual void Clear() = 0;
  virtual void StageResized() {}
  // Nothing is open that a rule waits for. Waiting for a player or for the server's verdict is rest.
  virtual bool isAtRest() const = 0;

  // What the players do. The player's card comes with the tapped entity, the opponent's with its cell and
  // card.
  virtual void UseCard(Entity* entity, const Placement& enemy = {}) = 0;
  virtual void Pass() = 0;
  virtual void Skip() = 0;
  virtual void NextTurn() = 0;
  virtual void EmoteSent(int /*emote*/) {}
  virtual void GiveUp() {}                              // the computer does
  virtual void NextStep() {}                            // of a replay
  virtual void Exit() {}                                // from a replay, also after a restart
  virtual bool posesAsPlayer() const { return false; }  // the computer poses as a human

  // What the board tells
  virtual void StartCalcs() = 0;  // resolves it; during a pass: once more after it
  virtual void UpdateCells() = 0;
  virtual void RebuildHubs() = 0;
  virtual void CheckComparingResults(
      CardObjectUnit* card) = 0;                  // a defeated unit has gone, or stays after all
  virtual void UnitRemoved() = 0;                 // from the board's lists
  std::vector<CardObjectUnit*> CARDS_TO_DESTROY;  // hit on their last life, waiting for their defeat
  std::vector<TurnCounter> EFFECTS_COUNTERS;

  // What single cards do
  virtual void GiveSkill(CardObjectUnit& unit) = 0;  // if its name has one
  virtual void EndSkill(CardObject& card) = 0;       // the card leaves; a skill that is still to act goes on
  virtual void UseSpecial(CardObject& card, CardObject& target, const Done& done) = 0;
  virtual void AddSavedSkill(Skill& skill) = 0;  // acts in the end step, whatever becomes of its card
  virtual void KeepAlive(
      std::shared_ptr<Skill> skill) = 0;  // it has left its card, but call-backs may still come

  // The lobby's events, and the end
  virtual void ServerNotify(const bridge::Event& event) = 0;
  virtual void Endgame(const std::string& type, runtime::RecordPtr extra = {},
                       const std::string& text = "") = 0;
  // What the lobby gets with an end that isn't the mode's own, such as a retreat.
  virtual runtime::RecordPtr ResultRecord(const std::string& /*result*/) const { return nullptr; }
};

}  // namespace battle
