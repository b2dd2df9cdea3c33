// A card in a hand, in flight or on the board.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "battle/board/ui_button.h"
#include "battle/cards/card_look.h"
#include "battle/done.h"

namespace battle {

class CardCell;
class CardObject;
class Skill;

// A hand, as its cards know it.
class CardHand {
 public:
  virtual void SelectCard(CardObject* card) = 0;
  virtual void RemoveCard(CardObject* card, bool addNew, const std::string& addedCardID) = 0;
  virtual runtime::Point slot(int index) const = 0;  // in the hand's own units

 protected:
  ~CardHand() = default;
};

// How a card is played.
struct CardPlay {
  std::string addedCardID = {};  // what the hand draws in its place; none: from the deck
  bool canGetCardFromDeck = true;
  bool calcImmidiatly = true;              // start the resolution on arrival
  std::function<void()> useCallback = {};  // on arrival
};

class CardObject : public UIButton {
 public:
  CardObject(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);
  ~CardObject() override;

  // What it is
  const CardInfo* cardInfo;
  Corners params{};  // a unit's corners; another card's power in the first
  Corners grinds{};  // upgrades, likewise
  int level = 1;     // the highest upgrade and 1
  int team;          // 0 the player's, 1 the opponent's
  int rank;  // order of making, counted from the side that moves first: equal in both modules of a duel
  bool isSkilled = false;
  bool isClone = false;  // a copy doesn't ask the deck whether it is skilled
  std::shared_ptr<Skill> skill;

  // Where it is
  CardHand* parentHub = nullptr;  // the hand
  int inHubID = 0;                // its place there, -1 once it has left
  CardCell* parentCell = nullptr;
  int parentCellID() const;       // -1 outside any cell
  void TakeCell(CardCell& cell);  // and leaves the last one
  void LeaveCell();

  // How it is
  int hitPoints = 1;
  int damage = 1;  // a unit attacks only while this is above 0
  bool isDestroyed = false;
  bool isShowing = false;           // an opponent's card without a cover
  bool isReplacing = false;         // moves between layers: the next Added or Removed keeps everything
  bool isPreparedToRemove = false;  // about to leave the board
  bool isTargeted = false;          // chosen by a skill: others pass it over
  bool canShowDescription = true, canShowHint = true;
  bool callSupportPhase = true;  // a spell that settles uses up the support card of the phase
  bool canBePlaced = true;       // false while blocked

  // Playing. The kinds carry the card to its target.
  virtual void Use(CardCell* targetCell, const CardPlay& play = {});

  // Moving. A card that is on its way ignores a new destination, except in raids.
  void SetDestination(double x, double y, bool smooth = false, std::function<void()> reached = {});
  void Redirect(runtime::Point place);  // a movement under way ends there instead
  void StopMove();                      // arrives at once
  bool isMoving() const { return moving_; }
  double movementSpeed = 5000;  // pixels a second
  // Leaves the hand, or where it is, for a layer of the scene and keeps its place on the screen.
  void MoveToLayer(runtime::Container& layer, const CardPlay& play = {});

  // Marker words: "frozen", "ghost", "antimagic" and the words of the special cards
  void SetAction(const std::string& word) { actions_.insert(word); }
  void RemoveAction(const std::string& word) { actions_.erase(word); }
  bool HasAction(const std::string& word) const { return actions_.contains(word); }
  const std::set<std::string>& actions() const { return actions_; }
  std::string specialName;  // the marker that it carries

  // Looks
  CardFace* face = nullptr;  // built when the card first reaches a display
  virtual void CreateSkilledImages();
  void SkillContainerVisibility(bool visible);
  void CreateCover();
  void HideCover();
  bool isCovered() const;
  void Glow();
  void Block();  // dark and not to be played
  void Unblock();

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void Pressed() override;
  bool isOfInterface() const override { return parentHub != nullptr; }
  virtual void Destroy() {}

 protected:
  runtime::TexturePtr texture(const std::string& name) const;  // from the atlas of its kind
  virtual void CreateParams();                                 // the values, upgrades included

 private:
  void Register();
  void TakeUpgrades();
  void Aim(runtime::Point place);
  void Move(double seconds);
  void UpdateLongPress(double seconds);  // a long press opens a description

  std::set<std::string> actions_;
  bool moving_ = false, smooth_ = false;
  runtime::Point destination_, movementVector_;
  std::function<void()> reached_;
  double held_ = 0;  // seconds
  runtime::Container* cover_ = nullptr;
  runtime::Image* glow_ = nullptr;
};

}  // namespace battle
