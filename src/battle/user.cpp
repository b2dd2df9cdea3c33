#include "battle/user.h"

#include <algorithm>
#include <ranges>
#include <utility>

#include "battle/game.h"
#include "battle/hud.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"

namespace battle {

User::User(Game& game, int team)
    : game_(game),
      team_(team),
      name_(team == 0 ? game.session.my_name : game.session.enemy_name),
      rating_(static_cast<int>(team == 0 ? game.session.my_rating : game.session.enemy_rating)) {}

// The player

void User::ImproveCards(const bridge::Grinds& upgrades, const std::vector<std::string>& skilledUnits) {
  GRINDS = upgrades;
  skills_ = skilledUnits;
}

void User::TakePlayerOfReplay() {
  const ReplayData::Player& player = game_.replay.players[team_];
  name_ = player.name;
  rating_ = player.rating;
  firstHand_ = player.hand;
  ImproveCards(player.grinds, player.skills);
}

void User::TakePlayerOfHarness(unsigned playerID, const Hand& hand) {
  playerID_ = playerID;
  firstHand_ = hand;
}

// Health

// The record of a replay contains the health. In all other battles, the lobby sets it.
int User::startHealth() const {
  if (game_.traits().has(REPLAYED)) return game_.replay.players[team_].hp;
  return static_cast<int>(team_ == 0 ? game_.session.my_hp : game_.session.enemy_hp);
}

void User::ResetHealth() {
  const bool hasHealth = game_.traits().has(HEALTH_BARS);
  if (hasHealth) {
    health_ = startHealth();
  } else {
    health_.reset();
  }
}

void User::ChangeHealth(int by) {
  if (!health_) return;  // this battle is played without health
  health_ = std::max(0, *health_ + by);
  game_.hud.HealthChanged(team_, by);
}

// The deck

void User::AddToDeck(const CardInfo& card, int copies) {
  Category& cardsOfKind = DECK[card.kind];
  cardsOfKind.insert(cardsOfKind.end(), copies, &card);
}

void User::RemoveCardFromDeck(const CardInfo& card) {
  Category& cardsOfKind = DECK[card.kind];
  const auto copy = std::ranges::find(cardsOfKind, &card);
  if (copy != cardsOfKind.end()) cardsOfKind.erase(copy);
}

// The hand

void User::FillHand() {
  // A restarted replay fills the hand again, from the same deck.
  if (!DECK_BASE) DECK_BASE = DECK;
  DECK = *DECK_BASE;
  hand_.emplace();  // an empty hand

  if (game_.isTutorial()) {
    MoveDeckToHand();
  } else if (firstHand_) {
    TakeOutOfDeck(*firstHand_);
  } else if (game_.inConnectEmulationMode) {
    DrawHand();  // no lobby has chosen the hands
  } else {
    TakeOutOfDeck(team_ == 0 ? game_.session.my_hand : game_.session.enemy_hand);
  }
}

// The tutorial addresses the cards by their places in the hand, so the order matters.
void User::MoveDeckToHand() {
  for (Category& cardsOfKind : DECK) {
    for (const CardInfo* card : std::views::reverse(cardsOfKind)) hand_->push_back(card->name);
    cardsOfKind.clear();
  }
}

// Draws a random hand.
void User::DrawHand() {
  int numUnits = Game::MAX_CARDS_IN_HAND;
  if (!game_.traits().has(UNITS_ONLY)) {
    numUnits = game_.random.wholeBetween(Game::MIN_UNITS_IN_HAND, Game::MAX_CARDS_IN_HAND);
  }
  Category& units = DECK[CardInfo::ID_FIGHTER];
  for (int i = 0; i < numUnits && !units.empty(); ++i) DrawFrom(units);

  const Category& spells = DECK[CardInfo::ID_DEBUFF];
  const Category& specials = DECK[CardInfo::ID_SPECIAL];
  const Category& weapons = DECK[CardInfo::ID_WEAPON];
  int numOthers = Game::MAX_CARDS_IN_HAND - numUnits;
  while (numOthers > 0) {
    const bool areOthersLeft = !spells.empty() || !specials.empty() || !weapons.empty();
    if (!areOthersLeft) return;
    // Draws one of the other kinds, which have successive numbers.
    const int kind = game_.random.wholeBetween(CardInfo::ID_DEBUFF, CardInfo::ID_WEAPON);
    if (DECK[kind].empty()) continue;  // tries again
    DrawFrom(DECK[kind]);
    --numOthers;
  }
}

// Moves these cards from the deck to the hand. Unknown names are logged.
void User::TakeOutOfDeck(const Hand& names) {
  for (const std::string& name : names) {
    const CardInfo* card = game_.cards.find(name);
    if (!card) {
      game_.application.log.write("There is no card " + name + " for the hand");
      continue;
    }
    RemoveCardFromDeck(*card);
    hand_->push_back(name);
  }

  // Cards that don't fit into the hand return to the deck.
  while (hand_->size() > Game::MAX_CARDS_IN_HAND) {
    ReturnCardToDeck(*game_.cards.find(hand_->back()));
    hand_->pop_back();
  }
}

const CardInfo* User::GetCardFromDeck(const CardInfo* wanted) {
  if (!hand_) return nullptr;  // this battle is played without hands, or has ended
  if (wanted) {
    RemoveCardFromDeck(*wanted);
    hand_->push_back(wanted->name);
    return wanted;
  }

  // A hand with few units only gets units.
  int unitsInHand = 0;
  for (const std::string& id : *hand_) {
    const CardInfo* card = game_.cards.find(id);
    if (card && card->isUnit()) ++unitsInHand;
  }
  const bool mustBeUnit = unitsInHand < Game::MIN_UNITS_IN_HAND;
  if (mustBeUnit) {
    Category& units = DECK[CardInfo::ID_FIGHTER];
    if (units.empty()) return nullptr;
    return DrawFrom(units);
  }

  // Otherwise spells and special cards are twice as likely as units and weapons, because RandomInt rounds.
  // Kinds that the deck doesn't contain are skipped.
  const auto isEmpty = [](const Category& cardsOfKind) { return cardsOfKind.empty(); };
  const bool isDeckEmpty = std::ranges::all_of(DECK, isEmpty);
  if (isDeckEmpty) return nullptr;
  constexpr int lastKind = CardInfo::NUM_KINDS - 1;
  int kind = game_.random.RandomInt(/*max=*/lastKind);
  while (DECK[kind].empty()) kind = game_.random.RandomInt(/*max=*/lastKind);
  return DrawFrom(DECK[kind]);
}

// Moves a random card of this kind from the deck to the hand. There must be at least one.
const CardInfo* User::DrawFrom(Category& cardsOfKind) {
  const int index = game_.random.RandomIndex(cardsOfKind.size());
  const CardInfo* card = cardsOfKind[index];
  cardsOfKind.erase(cardsOfKind.begin() + index);
  hand_->push_back(card->name);
  return card;
}

void User::RemoveFromHand(int index) { hand_->erase(hand_->begin() + index); }

void User::Clear() {
  firstHand_.reset();
  hand_.reset();
  skills_.clear();
}

}  // namespace battle
