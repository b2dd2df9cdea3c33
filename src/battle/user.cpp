#include "battle/user.h"

#include <algorithm>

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

int User::startHealth() const {
  if (game_.traits().has(REPLAYED)) return game_.replay.players[team_].hp;
  return static_cast<int>(team_ == 0 ? game_.session.my_hp : game_.session.enemy_hp);
}

void User::ResetHealth() {
  health.reset();
  if (game_.traits().has(HEALTH_BARS)) health = startHealth();
}

void User::ChangeHealth(int by) {
  if (!health) return;
  health = std::max(0, *health + by);
  game_.hud.HealthChanged(team_, by);
}

void User::FillHand() {
  // DECK loses the cards of the hand. DECK_BASE keeps them, because a restarted replay fills the hand again.
  if (!DECK_BASE) DECK_BASE = DECK;
  DECK = *DECK_BASE;

  if (game_.isTutorial()) return MoveDeckToHand();
  if (!hand) {  // Main has already set the hands of replays and dungeons, and those that the harness deals
    const bool isInHarness = game_.inConnectEmulationMode;  // of the developers, without the lobby's hands
    if (isInHarness) return DrawHand();
    hand = team_ == 0 ? game_.session.my_hand : game_.session.enemy_hand;
  }
  RemoveHandFromDeck();
}

// The tutorial addresses the cards by their places in the hand, so the order matters.
void User::MoveDeckToHand() {
  hand.emplace();
  for (Category& category : DECK) {
    for (auto card = category.rbegin(); card != category.rend(); ++card) hand->push_back((*card)->name);
    category.clear();
  }
}

void User::RemoveHandFromDeck() {
  for (const std::string& id : *hand) {
    for (Category& category : DECK) {
      const auto copy = std::ranges::find(category.rbegin(), category.rend(), id, &CardInfo::name);
      if (copy == category.rend()) continue;
      category.erase(std::next(copy).base());  // the same place as a forward iterator
      break;
    }
  }
}

// Moves a random card of this category from the deck into the hand.
const CardInfo* User::DrawFrom(Category& category) {
  const auto place = category.begin() + game_.random.RandomIndex(category.size());
  const CardInfo* card = *place;
  category.erase(place);
  hand->push_back(card->name);
  return card;
}

// Draws a random hand, for duels in the developers' harness.
void User::DrawHand() {
  hand.emplace();
  const int unitCount = game_.traits().has(UNITS_ONLY)
                            ? Game::MAX_CARDS_IN_HAND
                            : game_.random.wholeBetween(Game::MIN_UNITS_IN_HAND, Game::MAX_CARDS_IN_HAND);
  Category& units = DECK[CardInfo::ID_FIGHTER];
  for (int i = 0; i < unitCount && !units.empty(); ++i) DrawFrom(units);

  const auto hasOtherCards = [&] {
    return !DECK[CardInfo::ID_DEBUFF].empty() || !DECK[CardInfo::ID_SPECIAL].empty() ||
           !DECK[CardInfo::ID_WEAPON].empty();
  };
  int cardsToDraw = Game::MAX_CARDS_IN_HAND - unitCount;
  while (cardsToDraw > 0 && hasOtherCards()) {
    // Any kind but units: the three kinds have successive numbers.
    Category& category = DECK[game_.random.wholeBetween(CardInfo::ID_DEBUFF, CardInfo::ID_WEAPON)];
    if (category.empty()) continue;
    DrawFrom(category);
    --cardsToDraw;
  }
}

const CardInfo* User::GetCardFromDeck() {
  if (!hand) return nullptr;
  const auto unitsInHand = std::ranges::count_if(*hand, [&](const std::string& id) {
    const CardInfo* card = game_.cards.find(id);
    return card && card->isUnit();
  });
  const bool mustBeUnit = unitsInHand < Game::MIN_UNITS_IN_HAND;
  if (mustBeUnit) {
    Category& units = DECK[CardInfo::ID_FIGHTER];
    return units.empty() ? nullptr : DrawFrom(units);
  }
  const auto isEmpty = [](const Category& category) { return category.empty(); };
  if (std::ranges::all_of(DECK, isEmpty)) return nullptr;
  constexpr int lastKind = CardInfo::NUM_KINDS - 1;  // DECK has one category for each kind of card
  for (;;) {
    Category& category = DECK[game_.random.RandomInt(/*max=*/lastKind)];
    if (!category.empty()) return DrawFrom(category);
  }
}

void User::ReturnCardToDeck(const CardInfo& info) { DECK[info.id].push_back(&info); }

void User::RemoveCardFromDeck(int kind, const std::string& id) {
  auto& category = DECK[kind];
  const auto copy = std::ranges::find(category, id, &CardInfo::name);
  if (copy != category.end()) category.erase(copy);
}

void User::Clear() {
  hand.reset();
  skills.clear();
}

}  // namespace battle
