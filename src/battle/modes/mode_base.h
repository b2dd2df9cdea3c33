// The controller of a battle: whose turn it is, what may go where, and the resolution after every placement.
#pragma once

#include <string>
#include <vector>

#include "battle/done.h"
#include "battle/game.h"
#include "runtime/timer.h"

namespace battle {

class CardCell;
class CardObjectSpell;
class CardObjectUnit;
class EffectComparer;
class Skill;
class UINextTurnMessage;

// Something that counts the starts of the resolution, such as a freeze.
class TurnCounter {
 public:
  virtual ~TurnCounter() = default;
  virtual void NextTurn() = 0;
};

// The opponent's card, where it goes and what the opponent drew for it.
struct Placement {
  CardCell* targetCell = nullptr;
  CardObject* enemyCard = nullptr;
  std::string addedCardID;  // drawn by the opponent
};

class ModeBase {
 public:
  explicit ModeBase(Game& game);
  virtual ~ModeBase();

  // State of the turn
  bool isStarted = false, isEnded = false;
  bool isPlayerTurn = true;
  bool opponentReady = false;
  bool isSupportUsed = false;  // in this phase
  bool calcsCompleted = true;
  int turnsTotal = 0;  // hand-overs, that is phases of both sides
  int turn = 0;        // changes of side
  int phase = 1;
  int turnsForPass = 0;
  int extraPhases = 0;
  std::string battleResult = bridge::result::VICTORY;
  std::vector<TurnCounter*> EFFECTS_COUNTERS;
  std::vector<CardObjectUnit*> CARDS_TO_DESTROY;  // hit on their last life, waiting for their defeat

  // Life
  virtual void Start();
  virtual void Clear();
  virtual void StageResized() {}
  virtual bool isAtRest() const;  // nothing is open that a rule waits for; players and servers don't count

  // Placing. The player's card comes with the tapped entity, the opponent's with its cell and card.
  virtual void UseCard(Entity* entity, const Placement& enemy = {}) { (void)entity, (void)enemy; }
  CardCell* CheckCellAccessibility(Entity* entity) const;                           // for the selected card
  static CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity);  // the rule itself
  void AddCardToLog(CardObject* enemyCard = nullptr);
  void RebuildHubs();
  void UpdateCells();

  // Turns
  virtual void Pass();
  virtual void Skip();
  virtual void NextTurn();
  virtual void ContinueBattle();  // the turn banner has been shown

  // The lobby's events
  void ServerNotify(const bridge::Event& event);

  // End
  void Endgame(const std::string& type, std::function<void()> closeCallback = {}, int count = 0);
  void CompleteEndgame(bool victory = true, const runtime::Record& extra = {});

  // Resolution, step by step; each one goes on by call-backs
  virtual void StartCalcs();
  void PredebuffProcessSkills();
  void PredebuffSkillsStep();
  void ProcessDebuf();
  virtual void DebufStep();
  void ProcessAssist();
  void AssistingStep();
  virtual void ProcessSkills();
  void SkillsStep();
  virtual void ProcessCompare();
  virtual void CompareStep();
  virtual void CheckComparingResults(CardObjectUnit* card);  // a defeated unit has gone, or stays after all
  virtual void ProcessEndSkills();
  void SkillsEndStep();
  virtual void EndCalcs();
  void AddSavedSkill(Skill& skill);  // completed in the end step, whatever becomes of its card
  void RemoveSkillFromLists(Skill& skill);

  Game& game;

 protected:
  struct Pipeline;
  std::unique_ptr<Pipeline> pipeline;
  UINextTurnMessage* nextTurnMssage = nullptr;
};

}  // namespace battle
