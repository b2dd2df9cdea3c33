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

// Counts down at each start of the resolution, for effects such as a freeze.
struct TurnCounter {
  int left;
  std::function<bool(int left)> NextTurn;  // returns false when the effect is over
};

// A move of the opponent: the card, its target cell, and the card drawn in its place.
struct Placement {
  CardCell* targetCell = nullptr;
  CardObject* enemyCard = nullptr;
  const CardInfo* addedCard = nullptr;  // null if nothing was drawn
};

class Mode {
 public:
  virtual ~Mode() = default;

  // State of the turn
  bool isStarted = false, isEnded = false;
  bool isPlayerTurn = true;
  bool opponentReady = false;
  bool isSupportUsed = false;  // in this phase
  int turnsTotal = 0;          // phases so far, of both sides
  int turn = 0;                // number of times that the side has changed
  int phase = 1;
  int turnsForPass = 0;
  int extraPhases = 0;
  std::string battleResult = bridge::result::VICTORY;

  // Life cycle
  virtual void CreateField() = 0;  // adds the cells to the empty scene
  virtual void Open() = 0;   // when the board is complete: starts, tosses a coin or waits for the opponent
  virtual void Start() = 0;  // begins the first turn
  virtual void Clear() = 0;
  virtual void StageResized() {}
  // True while no rule waits for an animation or callback. Waiting for a player or for the server's verdict
  // counts as rest.
  virtual bool isAtRest() const = 0;

  // Actions of the players. `entity` is what the player tapped; `enemy` is the opponent's move.
  virtual void UseCard(Entity* entity, const Placement& enemy = {}) = 0;
  virtual void Pass() = 0;
  virtual void Skip() = 0;
  virtual void NextTurn() = 0;
  virtual void EmoteSent(int /*emote*/) {}
  virtual void GiveUp() {}                              // called for the computer opponent
  virtual void NextStep() {}                            // only in replays
  virtual void Exit() {}                                // leaves a replay, even after a restart
  virtual bool posesAsPlayer() const { return false; }  // whether the opponent is a bot

  // Events of the board
  virtual void StartCalcs() = 0;  // resolves the board; if called during a resolution, another one follows
  virtual void UpdateCells() = 0;
  virtual void RebuildHubs() = 0;
  virtual void CheckComparingResults(
      CardObjectUnit* card) = 0;                  // a defeated unit has been removed, or has survived the hit
  virtual void UnitRemoved() = 0;                 // called after its removal from the scene's lists
  std::vector<CardObjectUnit*> CARDS_TO_DESTROY;  // hit on their last life, will be defeated
  std::vector<TurnCounter> EFFECTS_COUNTERS;

  // Skills and special cards
  virtual void GiveSkill(CardObjectUnit& unit) = 0;  // adds the skill for the unit's name, if there is one
  virtual void EndSkill(CardObject& card) = 0;  // ends a leaving card's skill, unless it still has to act
  virtual void UseSpecial(CardObject& card, CardObject& target, const Done& done) = 0;
  virtual void AddSavedSkill(Skill& skill) = 0;  // the skill acts in the end step, even if its card is gone
  virtual void KeepAlive(
      std::shared_ptr<Skill> skill) = 0;  // a skill that has left its card may still be called back

  // Events from the lobby, and the end of the battle
  virtual void ServerNotify(const bridge::Event& event) = 0;
  virtual void Endgame(const std::string& type, runtime::RecordPtr extra = {},
                       const std::string& text = "") = 0;
  // Extra data for the lobby when the battle ends outside the mode, such as by a retreat.
  virtual runtime::RecordPtr ResultRecord(const std::string& /*result*/) const { return nullptr; }
};

}  // namespace battle
