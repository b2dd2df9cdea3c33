// The controller of a battle: whose turn it is, where cards may be placed, and how the battle ends.
#pragma once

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

  // Life cycle

  void CreateField() override;  // creates the cells of the map that the mode or the session chooses
  void Open() override;         // begins the battle at once
  void Start() override;
  void Clear() override;
  bool isAtRest() const override;

  // Placing cards

  // Returns the cell where the selected card goes if the player taps the entity, or null if it can't go
  // there.
  CardCell* CheckCellAccessibility(Entity* entity) const;
  void RebuildHubs() override;
  void UpdateCells() override;
  void ShowStageToDevelopers(DebugProcs::Stage stage);  // a stage of the resolution

  // Turns

  void Pass() override;
  void Skip() override;
  void NextTurn() override;
  virtual void ContinueBattle();  // called after the turn banner

  void ServerNotify(const bridge::Event& event) override;  // handles an event of the lobby

  // The end of the battle

  // Shows the result; closing its box completes the battle. If `text` is empty, the player reads the default
  // text.
  void Endgame(const std::string& type, runtime::RecordPtr extra = {}, const std::string& text = "") override;
  // Ends the battle and reports its result to the lobby. Later calls do nothing.
  void CompleteEndgame(bool victory = true, runtime::RecordPtr extra = {});

  // Resolving the board after a move: skills, spells, and the comparison of corners. If the board is being
  // resolved already, StartCalcs makes sure that this is repeated afterwards.
  void StartCalcs() override { resolution_.Start(); }
  void CheckComparingResults(CardObjectUnit* card) override;
  void UnitRemoved() override { resolution_.UnitRemoved(); }
  virtual void EndCalcs();  // called when the board is resolved

  // Rules of individual cards

  void GiveSkill(CardObjectUnit& unit) override;
  void EndSkill(CardObject& card) override;
  void UseSpecial(CardObject& card, CardObject& target, const Done& done) override;
  void AddSavedSkill(Skill& skill) override { resolution_.AddSavedSkill(skill); }
  void KeepAlive(std::shared_ptr<Skill> skill) override;
  const std::vector<std::shared_ptr<Skill>>& formerSkills() const { return formerSkills_; }

  Game& game;

 protected:
  void Place(CardObject& card, CardCell& cell, const CardPlay& play);
  void AddCardToLog(CardObject& card);
  // Shows the turn banner, then calls ContinueBattle.
  void Announce(const std::string& text, runtime::Rgb color = white, const std::string& phaseText = "",
                double milliseconds = 1000);
  // An option for playing or discarding a card: the hand then draws this card, or none if it is null.
  static CardPlay thenDraw(const CardInfo* card);

  int playersHealth() const;
  int enemysHealth() const;
  bool isAnyoneBeaten() const { return playersHealth() <= 0 || enemysHealth() <= 0; }
  // Ends the battle by comparing the health or the units of both sides. The player only wins with more than
  // the opponent.
  void EndByComparing(int playersScore, int enemysScore, runtime::RecordPtr extra = {},
                      const std::string& text = "");

  // Makes sure that `complete` is also called if the game goes to the background, because the player may
  // never return.
  void AlsoCallWhenAppIsLeft(std::function<void()> complete);
  // Sends the result to the lobby, which then destroys the battle. Called after the teardown.
  virtual void CloseInLobby(bool victory, runtime::RecordPtr extra);
  WindowTools* toolBar() const;

  bool isMoveInProgress_ = true;  // true from a move until the next turn banner has ended

 private:
  void LogError(const bridge::GameplayError& error);

  Resolution resolution_;
  std::vector<std::shared_ptr<Skill>> formerSkills_;
  // Completes the battle if the game goes to the background. Subscribed when the battle has ended.
  runtime::Listener completionOnLeaving_;
  UINextTurnMessage* turnBanner_ = nullptr;
};

}  // namespace battle
