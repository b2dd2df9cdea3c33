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
  User* owner = nullptr;
  // The cards in the hand. Moves refer to their index in this list, which is their inHubID.
  std::vector<CardObject*> list;
  CardObject* currentSelected = nullptr;
  bool isBlocked = false;
  std::string lastAdded;  // id of the card that the last placement or pass drew; empty when nothing was drawn
  CardObject* lastAddedCard = nullptr;
  runtime::Point slot(int index) const override;

  // Selects this card, or the first one if `card` is null. If it can't be tapped, selects the first one that
  // can.
  void SelectCard(CardObject* card = nullptr) override;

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

  // Makes the cards unplayable: all, or only those that aren't units.
  void Block(bool supportsOnly = false);
  // Makes cards playable: all, only the units, or only the one at the index `singleID` if it is 0 or more.
  void Unlock(bool unitsOnly = false, int singleID = -1);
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
  void SelectPlayableCard();

  runtime::Container* cardsLayer_ = nullptr;
  runtime::Container* selectionFrame_ = nullptr;  // only in the player's hand
};

}  // namespace battle
