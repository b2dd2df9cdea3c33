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
  if (!DECK_BASE) DECK_BASE = DECK;
  DECK = *DECK_BASE;  // a restart begins with the same deck

  if (game_.isTutorial()) {
    hand.emplace();
    for (auto& category : DECK) {
      for (auto card = category.rbegin(); card != category.rend(); ++card) hand->push_back((*card)->name);
      category.clear();
    }
    return;
  }
  if (!hand && game_.inConnectEmulationMode) {
    DrawHand();
    return;
  }
  if (!hand) hand = team_ == 0 ? game_.session.my_hand : game_.session.enemy_hand;
  for (const std::string& id : *hand) {
    for (auto& category : DECK) {
      const auto copy = std::find_if(category.rbegin(), category.rend(),
                                     [&](const CardInfo* card) { return card->name == id; });
      if (copy == category.rend()) continue;
      category.erase(std::next(copy).base());
      break;
    }
  }
}

void User::DrawHand() {
  hand.emplace();
  const auto draw = [&](std::vector<const CardInfo*>& category) {
    const auto card = category.begin() + game_.random.RandomIndex(category.size());
    hand->push_back((*card)->name);
    category.erase(card);
  };
  const int units = game_.traits().has(UNITS_ONLY)
                        ? Game::MAX_CARDS_IN_HAND
                        : game_.random.RandomInt(Game::MAX_CARDS_IN_HAND, Game::MIN_UNITS_IN_HAND);
  for (int i = 0; i < units && !DECK[CardInfo::ID_FIGHTER].empty(); ++i) draw(DECK[CardInfo::ID_FIGHTER]);
  for (int i = units; i < Game::MAX_CARDS_IN_HAND;) {
    if (DECK[1].empty() && DECK[2].empty() && DECK[3].empty()) break;
    auto& category = DECK[game_.random.RandomInt(3, 1)];
    if (category.empty()) continue;
    draw(category);
    ++i;
  }
}

const CardInfo* User::GetCardFromDeck() {
  if (!hand) return nullptr;
  const auto units = std::count_if(hand->begin(), hand->end(), [&](const std::string& id) {
    const CardInfo* card = game_.cards.find(id);
    return card && card->id == CardInfo::ID_FIGHTER;
  });
  const bool anyKind = units >= Game::MIN_UNITS_IN_HAND;
  const auto isEmpty = [](const auto& category) { return category.empty(); };
  if (anyKind ? std::all_of(DECK.begin(), DECK.end(), isEmpty) : DECK[CardInfo::ID_FIGHTER].empty())
    return nullptr;

  std::vector<const CardInfo*>* category;
  do {
    category = &DECK[anyKind ? game_.random.RandomInt(3) : CardInfo::ID_FIGHTER];
  } while (category->empty());
  const auto place = category->begin() + game_.random.RandomIndex(category->size());
  const CardInfo* card = *place;
  category->erase(place);
  hand->push_back(card->name);
  return card;
}

void User::ReturnCardToDeck(const CardInfo& info) { DECK[info.id].push_back(&info); }

void User::RemoveCardFromDeck(int kind, const std::string& id) {
  auto& category = DECK[kind];
  const auto copy =
      std::find_if(category.begin(), category.end(), [&](const CardInfo* card) { return card->name == id; });
  if (copy != category.end()) category.erase(copy);
}

void User::Clear() {
  hand.reset();
  skills.clear();
}

}  // namespace battle
