// The controller of a battle: whose turn it is, what may go where, and how the battle ends.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "battle/card_info.h"
#include "battle/colors.h"
#include "battle/game.h"
#include "battle/hud/debug_procs.h"
#include "battle/mode.h"
#include "battle/modes/resolution.h"
#include "runtime/color.h"

namespace battle {

class CardCell;
class UICardsHub;
class UINextTurnMessage;
class WindowTools;
struct CardPlay;

class ModeBase : public Mode {
 public:
  explicit ModeBase(Game& game);
  ~ModeBase() override;

  // Life
  void CreateField() override;  // of the map that mode and session name
  void Open() override;
  void Start() override;
  void Clear() override;
  bool isAtRest() const override;

  // Placing
  CardCell* CheckCellAccessibility(Entity* entity) const;  // for the selected card
  void RebuildHubs() override;
  void UpdateCells() override;
  void ShowStage(DebugProcs::Stage stage);  // of the resolution, to developers

  // Turns
  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  virtual void ContinueBattle();  // the turn banner has been shown

  // The lobby's events. The opponent's moves, and an end that follows one, wait until the board is at rest.
  void ServerNotify(const bridge::Event& event) override;

  // End
  void CloseQuestions();  // such as whether to retreat, and takes no more of them
  // Shows the result; closing it completes the battle. Without a text the player reads the result's own.
  void Endgame(const std::string& type, runtime::RecordPtr extra = {}, const std::string& text = "") override;
  void CompleteEndgame(bool victory = true, runtime::RecordPtr extra = {});  // acts once

  // Resolution. During a pass, StartCalcs asks for another one after it.
  void StartCalcs() override { resolution_.Start(); }
  void CheckComparingResults(CardObjectUnit* card) override;
  void UnitRemoved() override { resolution_.UnitRemoved(); }
  virtual void EndCalcs();  // the board is resolved

  // What single cards do
  void GiveSkill(CardObjectUnit& unit) override;
  void EndSkill(CardObject& card) override;
  void UseSpecial(CardObject& card, CardObject& target, const Done& done) override;
  void AddSavedSkill(Skill& skill) override { resolution_.AddSavedSkill(skill); }
  void KeepAlive(std::shared_ptr<Skill> skill) override;
  const std::vector<std::shared_ptr<Skill>>& formerSkills() const { return formerSkills_; }

  Game& game;

 protected:
  void Place(CardObject& card, CardCell& cell, const CardPlay& play);
  CardObjectUnit& PutOnBoard(const CardInfo& info, CardCell& cell);  // for the cell's side, before the battle
  const CardInfo* RandomUnit(int team) const;                        // of the side's deck, which keeps it
  void AddCardToLog(CardObject& card);
  // The turn banner; its end calls ContinueBattle
  void Announce(const std::string& text, runtime::Rgb color = white, const std::string& phaseText = "",
                double milliseconds = 1000);
  static constexpr double openingPause = 2000;  // milliseconds, before the first announcement

  virtual void EnemyMove(const bridge::EnemyTurn& /*move*/) {}
  virtual void EnemySkip(const bridge::EnemySkip& /*skip*/) {}
  CardObject* cardOf(const UICardsHub& hand, const std::string& id, int index) const;
  void DiscardCard(UICardsHub& hand, CardObject& card, const CardPlay& play);
  static CardPlay drawing(const CardInfo* card);  // exactly that one, or none

  struct Field {
    int free = 0;
    std::array<int, 2> units{};  // of each side
  };
  Field CountField() const;
  int healthOf(int team) const;
  bool isAnyoneBeaten() const { return healthOf(0) <= 0 || healthOf(1) <= 0; }
  // Only more of it wins.
  void EndBy(int mine, int theirs, runtime::RecordPtr extra = {}, const std::string& text = "");

  // For the closing of the box that shows how the battle has ended. Whoever leaves the game before may never
  // come back to it: then this happens at once.
  std::function<void()> AlsoOnLeaving(std::function<void()> complete);
  virtual void CloseInLobby(bool victory, runtime::RecordPtr extra);  // closes the battle in the lobby
  WindowTools* tools() const;

  bool moveIsOpen_ = true;  // from a placement to the end of the banner that follows

 private:
  void WaitForOpponent();
  void ShowResult(const std::string& type, std::function<void()> complete, const std::string& text);
  void TossCoin();
  void Handle(const bridge::Event& event);
  void HandleWaiting();

  Resolution resolution_;
  std::vector<std::shared_ptr<Skill>> formerSkills_;
  std::deque<bridge::Event> waiting_;
  runtime::Listener arrivals_;  // while events wait
  runtime::Listener left_;      // once the battle has ended
  UINextTurnMessage* nextTurnMssage_ = nullptr;
};

}  // namespace battle
