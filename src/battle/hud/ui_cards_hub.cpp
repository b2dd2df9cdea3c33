#include "battle/hud/ui_cards_hub.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_object_special.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/card_object_weapon.h"
#include "battle/game.h"
#include "battle/hud/target_marks.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr int lastSlot = Game::MAX_CARDS_IN_HAND - 1;

CardObject* makeCard(Game& game, const CardInfo& info, runtime::Point at, int team) {
  switch (info.kind) {
    case CardInfo::ID_FIGHTER:
      return game.make<CardObjectUnit>(info, at.x, at.y, team);
    case CardInfo::ID_DEBUFF:
      return game.make<CardObjectSpell>(info, at.x, at.y, team);
    case CardInfo::ID_SPECIAL:
      return game.make<CardObjectSpecial>(info, at.x, at.y, team);
    default:
      return game.make<CardObjectWeapon>(info, at.x, at.y, team);
  }
}

}  // namespace

UICardsHub::UICardsHub(Game& game, double x, double y, int team) : UIComponent(game, x, y), team(team) {}

User& UICardsHub::owner() const { return game.side(team); }

// The cards form a zigzag column. The opponent's is mirrored, because its origin is the right edge.
runtime::Point UICardsHub::slot(int index) const {
  const bool isOuterColumn = index % 2 != 0;
  const double distanceFromEdge = isOuterColumn ? 245 : 435;
  const double x = team == 0 ? distanceFromEdge : -distanceFromEdge;
  const double y = 300.0 + 190 * index;
  return {x, y};
}

// Called when the battle shows its interface. Creates the cards of the owner's first hand.
void UICardsHub::Added() {
  UIComponent::Added();
  setUpdatable(true);
  cardsLayer_ = &make<runtime::Container>();
  if (team == 0) AddSelectionFrame();
  StageResized();

  owner().FillHand();
  CreateCardsOfOwner();
  SelectCard();  // the first one
  Block();       // until this side's turn begins, which unlocks the cards
}

// The frame consists of four brackets, one at each side of the selected card.
void UICardsHub::AddSelectionFrame() {
  selectionFrame_ = &make<runtime::Container>();
  const auto texture = game.texture("selection_frame");
  for (int side = 0; side < 4; ++side) {
    auto& bracket = selectionFrame_->make<runtime::Image>(texture).center();
    constexpr int cardSize = Game::MORV_SIZE;
    bracket.pivotY += cardSize / 2;             // rotates around the card's centre
    bracket.rotation = side * FMath::RAD * 90;  // a quarter turn further for each side
  }
}

// Creates a card for each id in the owner's hand.
void UICardsHub::CreateCardsOfOwner() {
  for (const std::string& id : *owner().hand()) {
    const int index = static_cast<int>(list_.size());
    const runtime::Point aboveScreen{slot(index).x, 0};  // the card moves from there to its place
    CardObject* card = makeCard(game, *game.cards.find(id), aboveScreen, team);
    PutIn(*card, index);  // adds it to `list`
  }
}

// Adds the card at the end of the list, and lets it move to the slot with this index.
void UICardsHub::PutIn(CardObject& card, int index) {
  card.parentHub = this;
  card.isSelectable = true;
  card.inHubID = index;
  list_.push_back(&card);
  Add(&card, cardsLayer_);
  const runtime::Point place = slot(index);
  card.SetDestination(place.x, place.y, Movement::smooth);
}

// Called when the battle removes its interface.
void UICardsHub::Removed() {
  list_.clear();
  currentSelected_ = lastAddedCard_ = nullptr;
  cardsLayer_ = selectionFrame_ = nullptr;
  UIComponent::Removed();
}

// Called when the size of the screen changes. Scales the hand, and moves it to its edge of the screen.
void UICardsHub::StageResized() {
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;  // of notches
  // Makes room for half of the bottom inset, so that only the lowest card's corner reaches into it.
  const double shareOfUsualSize = 1 - 0.5 * bottomInset / game.screenHeight;
  setScale(0.5 * game.screenScaleFactor * shareOfUsualSize);
  const bool isAtLeftEdge = team == 0;
  if (isAtLeftEdge) {
    x = leftInset;
  } else {
    x = game.screenWidth - double(rightInset);
  }
}

// Called in each frame. The selection frame follows its card, which may be moving.
void UICardsHub::Update(double) {
  if (selectionFrame_ && currentSelected_) selectionFrame_->setPosition(currentSelected_->position());
}

// Selection

void UICardsHub::SelectCard(CardObject* card) {
  if (list_.empty()) return SelectionFrameVisibility(false);
  if (team != 0) return;  // the opponent's cards can be pressed, but not selected
  if (card) {
    game.sounds.PlaySound("card_select");
    SelectionFrameVisibility(true);  // the opponent's turn hides it, but the player can still select cards
  } else {
    card = list_.front();
  }
  const bool canBeTapped = card->isCollidable;
  if (!canBeTapped) card = FirstTappableOrLastCard();

  currentSelected_ = card;
  Update(/*seconds=*/0);  // moves the frame to the card
  game.scene.lastClickedEntity = card;
  ToggleCellsGlow(game);  // shows where the card can be played
  game.events.dispatch(Game::EVENT_SELECTION_CHANGED);
}

// The hand must not be empty.
CardObject* UICardsHub::FirstTappableOrLastCard() const {
  for (CardObject* card : list_) {
    const bool canBeTapped = card->isCollidable;
    if (canBeTapped) return card;
  }
  return list_.back();
}

void UICardsHub::SelectionFrameVisibility(bool visible) {
  if (selectionFrame_) selectionFrame_->visible = visible;
}

// Adding and removing cards

CardObject* UICardsHub::AddCard(const CardInfo* cardInfo) { return AddCard(cardInfo, /*adding=*/{}); }

// Adds this card to the hand, or one from the deck if `cardInfo` is null. Returns null if the deck has no
// suitable card.
CardObject* UICardsHub::AddCard(const CardInfo* cardInfo, const Adding& adding) {
  const CardInfo* drawn = owner().GetCardFromDeck(cardInfo);  // this also adds its id to the hand
  if (!drawn) return nullptr;
  if (adding.removeCurrentSelected && currentSelected_) {
    TakeOut(*currentSelected_);
    UpdateCardsPositions();
  }

  const int index = std::min(static_cast<int>(list_.size()), lastSlot);  // surplus cards share the last slot
  const runtime::Point start{slot(lastSlot).x, 0};  // moves in from the upper edge of the screen
  CardObject* card = makeCard(game, *drawn, start, team);
  card->isClone = adding.isClone;
  auto* unit = dynamic_cast<CardObjectUnit*>(card);
  if (unit && adding.customParams) unit->CacheParams(*adding.customParams);  // used when the unit is added
  PutIn(*card, index);
  if (adding.instantlyPosition) card->StopMove();  // moves it to its slot at once
  if (isBlocked_) card->Block();
  Renumber();

  lastAdded_ = card->name;  // reported with the player's move
  lastAddedCard_ = card;
  return card;
}

// Takes the card out of the hand. It stays in the scene, because it may be moving to the board.
bool UICardsHub::TakeOut(CardObject& card) {
  const auto place = std::find(list_.begin(), list_.end(), &card);
  const bool isInHand = place != list_.end();
  if (!isInHand) return false;

  const auto index = place - list_.begin();  // the same in both lists
  owner().RemoveFromHand(static_cast<int>(index));
  list_.erase(place);
  Disown(&card);  // otherwise it would leave the scene together with the hand
  card.parentHub = nullptr;
  card.inHubID = -1;
  Renumber();
  if (list_.empty()) {
    currentSelected_ = nullptr;
    SelectionFrameVisibility(false);
  } else {
    currentSelected_ = list_.front();
  }
  return true;
}

void UICardsHub::RemoveCard(CardObject* card, bool addNew, const std::string& addedCardID) {
  if (!card) return;
  const bool wasInHand = TakeOut(*card);
  if (!wasInHand) return;
  lastAdded_.clear();         // AddCard sets it if a card is drawn
  if (list_.empty()) return;  // an empty hand doesn't draw new cards

  const bool drawsCard = addNew && game.traits().has(NEW_CARDS);
  if (drawsCard) {
    const CardInfo* wanted = game.cards.find(addedCardID);  // null for an empty id: any card
    AddCard(wanted);
  }
  UpdateCardsPositions();
}

// Returns a card of this hand to the deck. Then calls `returned`, even if the card was not in the hand.
void UICardsHub::ReturnCardToDeck(CardObject* card, std::function<void()> returned) {
  const bool wasInHand = card && TakeOut(*card);
  if (wasInHand) {
    owner().ReturnCardToDeck(*card->cardInfo);
    UpdateCardsPositions();
    game.scene.Remove(card);
  }
  if (returned) returned();
}

// Updates the index that each card knows, after the list has changed.
void UICardsHub::Renumber() {
  for (std::size_t i = 0; i < list_.size(); ++i) list_[i]->inHubID = static_cast<int>(i);
}

// Lets each card move to its slot.
void UICardsHub::UpdateCardsPositions() {
  for (std::size_t i = 0; i < list_.size(); ++i) {
    CardObject& card = *list_[i];
    const int slotIndex = std::min(static_cast<int>(i), lastSlot);  // surplus cards share the last slot
    const runtime::Point place = slot(slotIndex);
    if (card.isMoving()) {
      card.Redirect(place);
    } else {
      card.SetDestination(place.x, place.y, Movement::smooth);
    }
  }
}

void UICardsHub::PullOutCards() {
  for (CardObject* card : list_) card->removeFromParent();
}

void UICardsHub::PullInCard(CardObject* card) { cardsLayer_->addChild(*card); }

// Locking

void UICardsHub::Block(bool supportsOnly) {
  for (CardObject* card : list_) {
    const bool staysUnblocked = supportsOnly && card->cardInfo->isUnit();
    if (!staysUnblocked) card->Block();
  }
  SelectionFrameVisibility(false);
  isBlocked_ = true;
}

void UICardsHub::Unlock(bool unitsOnly) {
  for (CardObject* card : list_) {
    if (unitsOnly && !card->cardInfo->isUnit()) continue;
    const bool canPlay =
        unitsOnly || CanBePaid(*card);  // in a phase for units, the side's health doesn't matter
    if (canPlay) card->Unblock();
  }
  EndBlock();
}

void UICardsHub::UnlockOne(int singleID) {
  for (CardObject* card : list_) {
    if (card->inHubID == singleID && CanBePaid(*card)) card->Unblock();
  }
  EndBlock();
}

void UICardsHub::EndBlock() {
  SelectionFrameVisibility(true);
  isBlocked_ = false;
  if (team == 0) SelectPlayableCard();
}

// In duels, an offering costs a point of health, so it can't be played with the last one.
bool UICardsHub::CanBePaid(const CardObject& card) const {
  if (!game.isDuel()) return true;
  const int health = owner().health().value_or(0);
  const int price = card.name == "sp_green_offering" ? 1 : 0;
  return health > price;
}

// Selects a card that can be played, so that its cells light up at once. Keeps the current selection if it
// can be played or is being pressed, or if there is no playable card.
void UICardsHub::SelectPlayableCard() {
  const bool staysSelected =
      currentSelected_ && (currentSelected_->canBePlaced || currentSelected_->isPressed);
  if (staysSelected) return SelectCard(currentSelected_);  // again, which lights its cells
  for (CardObject* card : list_) {
    if (card->canBePlaced) return SelectCard(card);
  }
  SelectCard(currentSelected_);
}

}  // namespace battle
