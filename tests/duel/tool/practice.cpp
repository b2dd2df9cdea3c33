#include "practice.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <ostream>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"

namespace duel {

using namespace battle;

namespace {

// Deals up to six cards: two or three that aren't units, and units for the rest.
std::vector<std::string> dealHand(const bridge::CardCounts& deck, std::mt19937_64& random) {
  std::vector<std::string> units, supports, hand;
  for (std::size_t kind = 0; kind < deck.size(); ++kind) {
    for (const auto& card : deck[kind]) {
      auto& pile = kind == CardInfo::ID_FIGHTER ? units : supports;
      pile.insert(pile.end(), card.count, card.id);
    }
  }
  std::ranges::shuffle(units, random);
  std::ranges::shuffle(supports, random);
  const std::size_t supportCards = std::min<std::size_t>(supports.size(), 2 + random() % 2);
  hand.assign(supports.begin(), supports.begin() + static_cast<std::ptrdiff_t>(supportCards));
  while (hand.size() < Game::MAX_CARDS_IN_HAND && !units.empty()) {
    hand.push_back(units.back());
    units.pop_back();
  }
  return hand;
}

std::string reasonOf(const Game& game) {
  if (game.user.health <= 0) return "the player has no health left";
  if (game.enemy.health <= 0) return "the computer has no health left";
  const bool isFull = std::ranges::all_of(game.scene.unitCells, &CardCell::childCard);
  return isFull ? "the field is full" : "a side can't go on";
}

std::set<std::string> playedSpecials(const bridge::CardCounts& deck, const User& owner) {
  std::set<std::string> played;
  for (const auto& card : deck[CardInfo::ID_SPECIAL]) {
    const auto left = std::ranges::count(*owner.hand, card.id) +
                      std::ranges::count(owner.DECK[CardInfo::ID_SPECIAL], card.id, &CardInfo::name);
    if (left < card.count) played.insert(card.id);
  }
  return played;
}

}  // namespace

Outcome playPractice(const Library& library, const Record& scenario, std::uint64_t seed, std::ostream& out) {
  std::mt19937_64 random(seed);
  bridge::Session session = sessionOf(scenario, library);
  session.initial_seed = static_cast<std::uint32_t>(random());
  session.first_turn_is_mine = random() % 2 == 0;
  const Record& given = runtime::member(scenario, "session");
  if (runtime::member(given, "enemy_cards").is_null()) session.enemy_cards = session.my_cards;
  if (session.my_hand.empty()) session.my_hand = dealHand(session.my_cards, random);
  if (session.enemy_hand.empty()) session.enemy_hand = dealHand(session.enemy_cards, random);
  const bridge::CardCounts deck = session.enemy_cards;

  Arena arena(library, std::move(session), {.random = seed});
  const Game& game = arena.game();
  Player player(arena, scenario);
  player.begin();
  for (player.settle(); !game.mode->isEnded; player.settle()) {
    out << player.nextLine() << std::endl;
    if (!player.placeAny(random)) game.mode->Skip();  // as if the time had run out
  }
  out << player.nextLine() << std::endl;
  Outcome outcome{false, reasonOf(game), game.mode->turn, playedSpecials(deck, game.enemy)};
  player.finish();
  outcome.playerWins = player.result()["victory"] == true;
  return outcome;
}

int playPractices(const Library& library, const Record& scenario, int duels, std::uint64_t seed,
                  std::ostream& out) {
  std::mutex counting;
  int playerWins = 0, turns = 0;
  std::map<std::string, int> reasons;
  std::set<std::string> specials;
  const int failures = playMany(
      duels, seed,
      [&](std::uint64_t each) {
        std::ostream silence(nullptr);
        const Outcome outcome = playPractice(library, scenario, each, duels == 1 ? out : silence);
        const std::scoped_lock lock(counting);
        playerWins += outcome.playerWins;
        turns += outcome.turns;
        ++reasons[outcome.reason];
        specials.insert(outcome.specials.begin(), outcome.specials.end());
      },
      out);
  out << Record{{"duels", duels},
                {"computer_wins", duels - failures - playerWins},
                {"player_wins", playerWins},
                {"failures", failures},
                {"turns", turns},
                {"ends", reasons},
                {"computer_played", specials}}
      << std::endl;
  return failures;
}

}  // namespace duel
