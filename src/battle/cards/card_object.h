// A card in a hand, in flight or on the board.
#pragma once

#include <functional>
#include <set>
#include <string>

#include "battle/cards/card_figure.h"
#include "battle/done.h"

namespace battle {

class CardCell;
class CardObject;
class Skill;

// A hand's interface for its cards.
class CardHand {
 public:
  virtual void SelectCard(CardObject* card) = 0;
  virtual void RemoveCard(CardObject* card, bool addNew, const std::string& addedCardID) = 0;
  virtual runtime::Point slot(int index) const = 0;  // position of a card, in the hand's coordinates

 protected:
  ~CardHand() = default;
};

// Options for playing a card.
struct CardPlay {
  // The id of the card that replaces this one in the hand. If empty, a random card is drawn from the deck.
  std::string addedCardID = {};
  bool canGetCardFromDeck = true;
  bool calcImmidiatly = true;              // resolves the board when the card arrives
  std::function<void()> useCallback = {};  // called when the card arrives at its target
};

class CardObject : public CardFigure {
 public:
  CardObject(Game& game, const CardInfo& cardInfo, double x = 0, double y = 0, int team = 0);
  ~CardObject() override;

  // Values and skill
  Corners params{};  // a unit's corners; for other cards the first value is their power
  Corners grinds{};  // upgrades of the values in `params`
  int level = 1;     // 1 + the highest upgrade
  // Number in order of creation, starting with the cards of the side that moves first. In a duel, a card has
  // the same rank in both players' games.
  const int rank;
  bool isClone = false;  // a copy of another card, which has no skill
  std::shared_ptr<Skill> skill;

  // Position
  CardHand* parentHub = nullptr;  // the hand that contains the card
  int inHubID = 0;                // the card's index in the hand, -1 once it has left
  CardCell* parentCell = nullptr;
  int parentCellID() const;       // -1 if it isn't in a cell
  void TakeCell(CardCell& cell);  // also leaves the previous cell; doesn't move the card on the screen
  void LeaveCell();

  // State
  bool isDestroyed = false;
  bool isShowing = false;           // the card is face up, even if it is the opponent's
  bool isPreparedToRemove = false;  // about to leave the board
  bool canShowDescription = true, canShowHint = true;
  bool canBePlaced = true;  // false while blocked
  void Block();             // darkens the card and keeps it from being played
  void Unblock();

  // Plays the card: subclasses move it to its target.
  virtual void Use(CardCell* targetCell, const CardPlay& play = {});

  // Starts a movement. While the card is moving, this does nothing, except in raids.
  void SetDestination(double x, double y, Movement movement = Movement::steady,
                      std::function<void()> onArrival = {});
  // Moves the card from its hand or layer to another layer. Its position on the screen doesn't change.
  void MoveToLayer(runtime::Container& layer, const CardPlay& play = {});

  // Words that mark the card's state: "frozen", "ghost", "antimagic" and the words of the special cards
  void SetAction(const std::string& word) { actions_.insert(word); }
  void RemoveAction(const std::string& word) { actions_.erase(word); }
  bool HasAction(const std::string& word) const { return actions_.contains(word); }
  const std::set<std::string>& actions() const { return actions_; }

  void Added() final;  // subclasses override Entered
  void Removed() override;
  void Update(double seconds) override;
  void Pressed() override;
  bool isOfInterface() const override { return parentHub != nullptr; }
  virtual void Destroy() {}

 protected:
  virtual void Entered();  // called when the card is new in the scene; creates its values, skill and pictures
  virtual void CreateParams();  // sets and shows the values, including upgrades
  virtual void Register();      // adds the card to the scene's lists of the cards on the board
  virtual void Unregister();

 private:
  void ReadValuesAndSkill();
  void UpdateLongPress(double seconds);

  std::set<std::string> actions_;
  double heldSeconds_ = 0;  // since the card was pressed
};

}  // namespace battle
