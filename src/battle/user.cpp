#include "battle/user.h"

#include <algorithm>
#include <ranges>

#include "battle/game.h"
#include "battle/hud.h"
#include "battle/mode_traits.h"
#include "battle/replay_data.h"

namespace battle {

User::User(Game& game, int team)
    : name(team == 0 ? game.session.my_name : game.session.enemy_name),
      rating(static_cast<int>(team == 0 ? game.session.my_rating : game.session.enemy_rating)),
      game_(game),
      team_(team) {}

// The record of a replay contains the health. In all other battles, the lobby sets it.
int User::startHealth() const {
  if (game_.traits().has(REPLAYED)) return game_.replay.players[team_].hp;
  return static_cast<int>(team_ == 0 ? game_.session.my_hp : game_.session.enemy_hp);
}

void User::ResetHealth() {
  const bool hasHealth = game_.traits().has(HEALTH_BARS);
  if (hasHealth) {
    health = startHealth();
  } else {
    health.reset();
  }
}

void User::ChangeHealth(int by) {
  if (!health) return;  // this battle is played without health
  health = std::max(0, *health + by);
  game_.hud.HealthChanged(team_, by);
}

void User::FillHand() {
  // DECK loses the cards of the hand. DECK_BASE keeps them, because a restarted replay fills the hand again.
  if (!DECK_BASE) DECK_BASE = DECK;
  DECK = *DECK_BASE;

  if (game_.isTutorial()) return MoveDeckToHand();
  const bool isHandKnown = hand.has_value();  // Main sets those of replays, dungeons and the harness
  if (!isHandKnown) {
    // In the developers' harness, no lobby has chosen the hands.
    const bool isInHarness = game_.inConnectEmulationMode;
    if (isInHarness) return DrawHand();
    hand = team_ == 0 ? game_.session.my_hand : game_.session.enemy_hand;
  }
  for (const std::string& id : *hand) RemoveLastCopy(id);
}

// The tutorial addresses the cards by their places in the hand, so the order matters.
void User::MoveDeckToHand() {
  hand.emplace();  // an empty hand
  for (Category& cardsOfKind : DECK) {
    for (const CardInfo* card : std::views::reverse(cardsOfKind)) hand->push_back(card->name);
    cardsOfKind.clear();
  }
}

// Removes a card from the deck. If there are several copies, removes the last one.
void User::RemoveLastCopy(const std::string& id) {
  for (Category& cardsOfKind : DECK) {
    for (int i = static_cast<int>(cardsOfKind.size()) - 1; i >= 0; --i) {
      if (cardsOfKind[i]->name != id) continue;
      cardsOfKind.erase(cardsOfKind.begin() + i);
      return;
    }
  }
}

// Moves a random card of this kind from the deck into the hand. There must be at least one.
const CardInfo* User::DrawFrom(Category& cardsOfKind) {
  const int index = game_.random.RandomIndex(cardsOfKind.size());
  const CardInfo* card = cardsOfKind[index];
  cardsOfKind.erase(cardsOfKind.begin() + index);
  hand->push_back(card->name);
  return card;
}

// Draws a random hand, for duels in the developers' harness.
void User::DrawHand() {
  hand.emplace();  // an empty hand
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

const CardInfo* User::GetCardFromDeck() {
  if (!hand) return nullptr;  // this battle is played without hands, or has ended
  int unitsInHand = 0;
  for (const std::string& id : *hand) {
    const CardInfo* card = game_.cards.find(id);
    if (card && card->isUnit()) ++unitsInHand;
  }

  // A hand with few units only gets units.
  const bool mustBeUnit = unitsInHand < Game::MIN_UNITS_IN_HAND;
  if (mustBeUnit) {
    Category& units = DECK[CardInfo::ID_FIGHTER];
    if (units.empty()) return nullptr;
    return DrawFrom(units);
  }

  // Otherwise each kind of card has the same chance, unless the deck contains none of it.
  const auto isEmpty = [](const Category& cardsOfKind) { return cardsOfKind.empty(); };
  const bool isDeckEmpty = std::ranges::all_of(DECK, isEmpty);
  if (isDeckEmpty) return nullptr;
  constexpr int lastKind = CardInfo::NUM_KINDS - 1;
  int kind = game_.random.RandomInt(/*max=*/lastKind);
  while (DECK[kind].empty()) kind = game_.random.RandomInt(/*max=*/lastKind);
  return DrawFrom(DECK[kind]);
}

void User::ReturnCardToDeck(const CardInfo& info) { DECK[info.kind()].push_back(&info); }

void User::RemoveCardFromDeck(int kind, const std::string& id) {
  Category& cardsOfKind = DECK[kind];
  const auto copy = std::ranges::find(cardsOfKind, id, &CardInfo::name);
  if (copy != cardsOfKind.end()) cardsOfKind.erase(copy);
}

// Called at the teardown.
void User::Clear() {
  hand.reset();
  skills.clear();
}

}  // namespace battle
