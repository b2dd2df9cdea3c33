// One side's hand. Its `list` always contains the cards whose ids are in its owner's User::hand.
#pragma once

#include <functional>
#include <string>
#include <vector>

#include "battle/board/ui_component.h"
#include "battle/cards/card_object.h"

namespace battle {

class User;

class UICardsHub : public UIComponent, public CardHand {
 public:
  UICardsHub(Game& game, double x, double y, int team);

  const int team;
  User& owner() const;
  // Moves refer to the index of a card in this list, which is its inHubID.
  const std::vector<CardObject*>& list() const { return list_; }
  runtime::Point slot(int index) const override;

  // The card that is played next; after each removal the first one. The opponent's hand has none before that.
  CardObject* currentSelected() const { return currentSelected_; }
  // Selects this card of the player's hand, or the first one if `card` is null. If it can't be tapped,
  // selects the first one that can.
  void SelectCard(CardObject* card = nullptr) override;

  // Adding and removing cards

  // The id of the card that the last placement or pass drew; empty if nothing was drawn
  const std::string& lastAdded() const { return lastAdded_; }
  CardObject* lastAddedCard() const { return lastAddedCard_; }
  struct Adding {
    bool removeCurrentSelected = false;
    bool instantlyPosition = false;
    bool isClone = false;
    const Corners* customParams = nullptr;
  };
  // Adds this card to the hand. If it is null, draws a card from the deck, if there is any.
  CardObject* AddCard(const CardInfo* cardInfo = nullptr);
  CardObject* AddCard(const CardInfo* cardInfo, const Adding& adding);
  // Removes the card from the hand. `addNew`: adds the card `addedCardID` in its place, or a random one from
  // the deck if the id is empty.
  void RemoveCard(CardObject* card, bool addNew = true, const std::string& addedCardID = "") override;
  void ReturnCardToDeck(CardObject* card, std::function<void()> returned = {});

  // Locking

  bool isBlocked() const { return isBlocked_; }  // true until this side's turn begins
  // Makes the cards unplayable: all, or only those that aren't units.
  void Block(bool supportsOnly = false);
  void Unlock(bool unitsOnly = false);  // makes all cards playable, or only the units
  void UnlockOne(int singleID);         // makes the card with this index playable

  // Display

  void UpdateCardsPositions();
  void PullOutCards();  // hides all cards, so that PullInCard can show them in a new drawing order
  void PullInCard(CardObject* card);  // shows a hidden card again, above those that are already shown
  void SelectionFrameVisibility(bool visible);

  void Added() override;
  void Removed() override;
  void Update(double seconds) override;
  void StageResized() override;

 private:
  void AddSelectionFrame();
  void CreateCardsOfOwner();
  void PutIn(CardObject& card, int index);
  bool TakeOut(CardObject& card);  // returns false if the card isn't in this hand
  void Renumber();
  CardObject* FirstTappableOrLastCard() const;
  bool CanBePaid(const CardObject& card) const;
  void EndBlock();
  void SelectPlayableCard();

  std::vector<CardObject*> list_;
  CardObject* currentSelected_ = nullptr;
  std::string lastAdded_;
  CardObject* lastAddedCard_ = nullptr;
  bool isBlocked_ = false;
  runtime::Container* cardsLayer_ = nullptr;
  runtime::Container* selectionFrame_ = nullptr;  // only in the player's hand
};

}  // namespace battle
