#include "battle/hud/ui_cards_hub.h"

#include <algorithm>

#include "battle/board/scene.h"
#include "battle/cards/card_object_special.h"
#include "battle/cards/card_object_spell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/cards/card_object_weapon.h"
#include "battle/game.h"
#include "battle/hud/taps.h"
#include "battle/mode_traits.h"
#include "battle/sound_manager.h"
#include "battle/user.h"

namespace battle {

namespace {

constexpr int lastSlot = Game::MAX_CARDS_IN_HAND - 1;

CardObject* makeCard(Game& game, const CardInfo& info, runtime::Point at, int team) {
  switch (info.id) {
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

// The cards form a zigzag column. The opponent's is mirrored, because its origin is the right edge.
runtime::Point UICardsHub::slot(int index) const {
  const double distanceFromEdge = index % 2 == 0 ? 435 : 245;
  const double x = team == 0 ? distanceFromEdge : -distanceFromEdge;
  return {x, 300.0 + 190 * index};
}

void UICardsHub::Added() {
  UIComponent::Added();
  setUpdatable(true);
  owner = &game.side(team);
  cardsLayer_ = &make<runtime::Container>();
  if (team == 0) AddSelectionFrame();
  StageResized();

  owner->FillHand();
  CreateCardsOfOwner();
  SelectCard();  // the first one
  Block();       // until this side's turn begins, which unlocks the cards
}

void UICardsHub::AddSelectionFrame() {
  selectionFrame_ = &make<runtime::Container>();
  const auto texture = game.texture("selection_frame");
  for (int side = 0; side < 4; ++side) {
    auto& bracket = selectionFrame_->make<runtime::Image>(texture).center();
    constexpr int cardSize = Game::MORV_SIZE;
    bracket.pivotY += cardSize / 2;  // rotates around the card's centre
    bracket.rotation = side * FMath::RAD * 90;
  }
}

// Creates a card for each id in the owner's hand. Removes the other ids, so that `list` matches them.
void UICardsHub::CreateCardsOfOwner() {
  std::vector<std::string>& ids = *owner->hand;
  while (list.size() < ids.size() && list.size() < Game::MAX_CARDS_IN_HAND) {
    const int index = static_cast<int>(list.size());
    const CardInfo* info = game.cards.find(ids[index]);
    if (info) {
      PutIn(*makeCard(game, *info, {slot(index).x, 0}, team), index);
    } else {
      game.application.log.write("There is no card " + ids[index] + " for the hand");
      ids.erase(ids.begin() + index);
    }
  }

  while (ids.size() > list.size()) {  // the hand is full
    if (const CardInfo* info = game.cards.find(ids.back())) owner->ReturnCardToDeck(*info);
    ids.pop_back();
  }
}

void UICardsHub::PutIn(CardObject& card, int index) {
  card.parentHub = this;
  card.isSelectable = true;
  card.inHubID = index;
  list.push_back(&card);
  Add(&card, cardsLayer_);
  card.SetDestination(slot(index).x, slot(index).y, Movement::smooth);
}

void UICardsHub::Removed() {
  list.clear();
  owner = nullptr;
  currentSelected = lastAddedCard = nullptr;
  cardsLayer_ = selectionFrame_ = nullptr;
  UIComponent::Removed();
}

void UICardsHub::StageResized() {
  const auto& [leftInset, topInset, rightInset, bottomInset] = game.session.safeAreaInsets;
  // Makes room for half of the bottom inset, so that only the lowest card's corner reaches into it.
  const double shrinking = 1 - 0.5 * bottomInset / game.screenHeight;
  setScale(0.5 * game.screenScaleFactor * shrinking);
  x = team == 0 ? leftInset : game.screenWidth - double(rightInset);
}

void UICardsHub::Update(double) {
  if (selectionFrame_ && currentSelected) selectionFrame_->setPosition(currentSelected->position());
}

// Selection

void UICardsHub::SelectCard(CardObject* card) {
  if (list.empty()) return SelectionFrameVisibility(false);
  if (team != 0) return;  // the opponent's cards can be pressed, but not selected
  if (card) {
    game.sounds.PlaySound("card_select");
    SelectionFrameVisibility(true);  // the opponent's turn hides it, but the player can still select cards
  } else {
    card = list.front();
  }
  const bool canBeTapped = card->isCollidable;
  if (!canBeTapped) card = FirstTappableOrLastCard();
  currentSelected = card;
  Update(0);  // moves the frame to the card
  game.taps.CardSelected(*card);
  game.events.dispatch(Game::EVENT_SELECTION_CHANGED);
}

// The hand must not be empty.
CardObject* UICardsHub::FirstTappableOrLastCard() const {
  const auto tappable = std::ranges::find_if(list, &CardObject::isCollidable);
  return tappable == list.end() ? list.back() : *tappable;
}

void UICardsHub::SelectionFrameVisibility(bool visible) {
  if (selectionFrame_) selectionFrame_->visible = visible;
}

// Adding and removing cards

CardObject* UICardsHub::AddCard(const CardInfo* cardInfo) { return AddCard(cardInfo, {}); }

// Moves the id of `wanted`, or of any card if it is null, from the deck to the hand. May return null.
const CardInfo* UICardsHub::DrawFromDeck(const CardInfo* wanted) {
  if (!wanted) return owner->GetCardFromDeck();
  owner->hand->push_back(wanted->name);
  owner->RemoveCardFromDeck(wanted->id, wanted->name);
  return wanted;
}

CardObject* UICardsHub::AddCard(const CardInfo* cardInfo, const Adding& adding) {
  const CardInfo* drawn = DrawFromDeck(cardInfo);
  if (!drawn) return nullptr;
  if (adding.removeCurrentSelected && currentSelected) RemoveCard(currentSelected, /*addNew=*/false);

  const int index = std::min(static_cast<int>(list.size()), lastSlot);
  const runtime::Point start{slot(lastSlot).x, 0};  // moves in from the upper edge of the screen
  CardObject* card = makeCard(game, *drawn, start, team);
  card->isClone = adding.isClone;
  auto* unit = dynamic_cast<CardObjectUnit*>(card);
  if (unit && adding.customParams) unit->CacheParams(*adding.customParams);
  PutIn(*card, index);
  if (adding.instantlyPosition) card->StopMove();
  if (isBlocked) card->Block();
  Renumber();
  lastAdded = card->name;  // reported with the player's move
  lastAddedCard = card;
  return card;
}

bool UICardsHub::TakeOut(CardObject& card) {
  const auto place = std::find(list.begin(), list.end(), &card);
  if (place == list.end()) return false;
  owner->hand->erase(owner->hand->begin() + (place - list.begin()));
  list.erase(place);
  Disown(&card);
  card.parentHub = nullptr;
  card.inHubID = -1;
  Renumber();
  currentSelected = list.empty() ? nullptr : list.front();
  if (list.empty()) SelectionFrameVisibility(false);
  return true;
}

void UICardsHub::RemoveCard(CardObject* card, bool addNew, const std::string& addedCardID) {
  const bool wasInHand = card && TakeOut(*card);
  if (!wasInHand) return;
  lastAdded.clear();         // id of the card that is drawn with this move
  if (list.empty()) return;  // an empty hand doesn't draw new cards
  if (addNew && game.traits().has(NEW_CARDS)) AddCard(game.cards.find(addedCardID));
  UpdateCardsPositions();
}

void UICardsHub::ReturnCardToDeck(CardObject* card, std::function<void()> returned) {
  if (card && TakeOut(*card)) {
    owner->ReturnCardToDeck(*card->cardInfo);
    UpdateCardsPositions();
    card->isReplacing = false;  // otherwise Remove wouldn't reset the card
    game.scene.Remove(card);
  }
  if (returned) returned();
}

void UICardsHub::Renumber() {
  for (std::size_t i = 0; i < list.size(); ++i) list[i]->inHubID = static_cast<int>(i);
}

void UICardsHub::UpdateCardsPositions() {
  for (std::size_t i = 0; i < list.size(); ++i) {
    const runtime::Point place = slot(std::min(static_cast<int>(i), lastSlot));
    if (list[i]->isMoving()) {
      list[i]->Redirect(place);
    } else {
      list[i]->SetDestination(place.x, place.y, Movement::smooth);
    }
  }
}

void UICardsHub::PullOutCards() {
  for (CardObject* card : list) {
    card->isReplacing = true;  // otherwise its removal would reset it
    card->removeFromParent();
  }
}

void UICardsHub::PullInCard(CardObject* card) {
  cardsLayer_->addChild(*card);
  card->isReplacing = false;  // which PullOutCards has set
}

// Locking

void UICardsHub::Block(bool supportsOnly) {
  for (CardObject* card : list) {
    if (!supportsOnly || card->cardInfo->id != CardInfo::ID_FIGHTER) card->Block();
  }
  SelectionFrameVisibility(false);
  isBlocked = true;
}

void UICardsHub::Unlock(bool unitsOnly, int singleID) {
  const bool isForOneCard = singleID >= 0, isForUnits = !isForOneCard && unitsOnly;
  for (CardObject* card : list) {
    const bool isUnit = card->cardInfo->isUnit();
    if (isForOneCard && card->inHubID != singleID) continue;
    if (isForUnits && !isUnit) continue;
    const bool isFree = unitsOnly && isUnit;  // in a phase for units, they don't depend on the health
    if (isFree || CanBePaid(*card)) card->Unblock();
  }
  SelectionFrameVisibility(true);
  isBlocked = false;
  if (team == 0) SelectPlayableCard();
}

// In duels, an offering costs a point of health, so it can't be played with the last one.
bool UICardsHub::CanBePaid(const CardObject& card) const {
  if (!game.isDuel()) return true;
  const int health = owner->health.value_or(0);
  const int price = card.name == "sp_green_offering" ? 1 : 0;
  return health > price;
}

// Selects a card that can be played, so that its cells light up at once. Keeps the current selection if it
// can be played or is being pressed, or if there is no playable card.
void UICardsHub::SelectPlayableCard() {
  const auto playable = std::ranges::find_if(list, &CardObject::canBePlaced);
  const bool staysSelected = currentSelected && (currentSelected->canBePlaced || currentSelected->isPressed);
  if (staysSelected || playable == list.end()) {
    SelectCard(currentSelected);
  } else {
    SelectCard(*playable);
  }
}

}  // namespace battle
