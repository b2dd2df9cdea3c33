// The controller of a battle: whose turn it is, what may go where, and how the battle ends.
#pragma once

#include <deque>
#include <memory>
#include <string>
#include <vector>

#include "battle/cards/card_info.h"
#include "battle/game.h"
#include "battle/modes/resolution.h"
#include "runtime/color.h"

namespace battle {

class CardCell;
class UICardsHub;
class UINextTurnMessage;
class WindowTools;
struct Play;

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

  // Life
  virtual void Start();
  virtual void Clear();
  virtual void StageResized() {}
  // Nothing is open that a rule waits for. Waiting for a player or for the server's verdict is rest.
  bool isAtRest() const;

  // Placing. The player's card comes with the tapped entity, the opponent's with its cell and card.
  virtual void UseCard(Entity* entity, const Placement& enemy = {}) = 0;
  CardCell* CheckCellAccessibility(Entity* entity) const;                           // for the selected card
  static CardCell* CheckCellAccessibility(const CardObject& card, Entity* entity);  // the rule itself
  void RebuildHubs();
  void UpdateCells();
  void ShowStage(int stage);  // of the resolution, to developers

  // Turns
  virtual void Pass();
  virtual void Skip();
  virtual void NextTurn();
  virtual void ContinueBattle();  // the turn banner has been shown

  // The lobby's events. The opponent's moves, and an end that follows one, wait until the board is at rest.
  void ServerNotify(const bridge::Event& event);

  // End
  // Shows the result; closing it completes the battle. Without a text the player reads the result's own.
  virtual void Endgame(const std::string& type, runtime::RecordPtr extra = {}, const std::string& text = "");
  void CompleteEndgame(bool victory = true, runtime::RecordPtr extra = {});  // acts once
  // What the lobby gets with an end that isn't the mode's own, such as a retreat.
  virtual runtime::RecordPtr ResultRecord(const std::string& /*result*/) const { return nullptr; }

  // Resolution. During a pass, StartCalcs asks for another one after it.
  virtual void StartCalcs() { resolution_.Start(); }
  void CheckComparingResults(CardObjectUnit* card);  // a defeated unit has gone, or stays after all
  void UnitHasGone() { resolution_.UnitHasGone(); }  // from the board's lists
  virtual void EndCalcs();                           // the board is resolved
  std::vector<TurnCounter> EFFECTS_COUNTERS;
  std::vector<CardObjectUnit*> CARDS_TO_DESTROY;  // hit on their last life, waiting for their defeat

  // Skills that act in the end step, whatever becomes of their card
  void AddSavedSkill(Skill& skill) { resolution_.AddSavedSkill(skill); }
  void RemoveSkillFromLists(Skill& skill) { resolution_.RemoveSkillFromLists(skill); }
  bool isSaved(const Skill& skill) const { return resolution_.isSaved(skill); }
  void Keep(std::unique_ptr<Skill> skill);  // it has left its card, but call-backs may still come to it
  const std::vector<std::unique_ptr<Skill>>& formerSkills() const { return formerSkills_; }

  Game& game;

 protected:
  void Place(CardObject& card, CardCell& cell, const Play& play);
  static bool Fits(const CardObject& card, const CardCell* cell);    // by kind and room alone
  CardObjectUnit& PutOnBoard(const CardInfo& info, CardCell& cell);  // for the cell's side, before the battle
  const CardInfo* RandomUnit(int team) const;                        // of the side's deck, which keeps it
  void AddCardToLog(CardObject& card);
  // The turn banner; its end calls ContinueBattle
  void Announce(const std::string& text, runtime::Rgb color = white, const std::string& phaseText = "");
  static constexpr runtime::Rgb white = 0xFFFFFF, red = 0xFF0000;

  virtual void EnemyMove(const bridge::EnemyTurn& /*move*/) {}
  virtual void EnemySkip() {}
  CardObject* cardOf(const UICardsHub& hand, const std::string& id, int index) const;
  void DiscardCard(UICardsHub& hand, CardObject& card, const Play& play);
  static Play drawing(const CardInfo* card);  // exactly that one, or none

  struct Field {
    int free = 0;
    std::array<int, 2> units{};  // of each side
  };
  Field CountField() const;
  int healthOf(int team) const;
  bool isAnyoneBeaten() const { return healthOf(0) <= 0 || healthOf(1) <= 0; }
  void EndBy(int mine, int theirs, runtime::RecordPtr extra = {});  // only more of it wins

  virtual void Report(bool victory, runtime::RecordPtr extra);  // closes the battle in the lobby
  WindowTools* tools() const;

  bool moveIsOpen_ = true;  // from a placement to the end of the banner that follows

 private:
  void Handle(const bridge::Event& event);
  void HandleWaiting();

  Resolution resolution_;
  std::vector<std::unique_ptr<Skill>> formerSkills_;
  std::deque<bridge::Event> waiting_;
  runtime::Listener arrivals_;  // while events wait
  UINextTurnMessage* nextTurnMssage_ = nullptr;
};

}  // namespace battle
