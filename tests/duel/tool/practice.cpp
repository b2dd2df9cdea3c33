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
  std::vector<std::string> units, supports;  // one entry for each copy
  for (std::size_t kind = 0; kind < deck.size(); ++kind) {
    std::vector<std::string>& pile = kind == CardInfo::ID_FIGHTER ? units : supports;
    for (const bridge::CardCount& card : deck[kind]) pile.insert(pile.end(), card.count, card.id);
  }
  std::ranges::shuffle(units, random);
  std::ranges::shuffle(supports, random);

  const std::size_t twoOrThree = 2 + random() % 2;
  const std::size_t numSupports = std::min(supports.size(), twoOrThree);
  supports.resize(numSupports);
  std::vector<std::string> hand = supports;
  while (hand.size() < Game::MAX_CARDS_IN_HAND && !units.empty()) {
    hand.push_back(units.back());
    units.pop_back();
  }
  return hand;
}

// Returns what has ended the duel.
std::string reasonOf(const Game& game) {
  if (game.user.health() <= 0) return "the player has no health left";
  if (game.enemy.health() <= 0) return "the computer has no health left";
  const bool isFull = std::ranges::all_of(game.scene.unitCells, &CardCell::childCard);
  return isFull ? "the field is full" : "a side can't go on";
}

// Returns the special cards of which copies are missing in both the owner's hand and deck.
std::set<std::string> playedSpecials(const bridge::CardCounts& deck, const User& owner) {
  std::set<std::string> played;
  const std::vector<const CardInfo*>& remainingDeck = owner.deck()[CardInfo::ID_SPECIAL];
  for (const bridge::CardCount& card : deck[CardInfo::ID_SPECIAL]) {
    const auto copiesInHand = std::ranges::count(*owner.hand(), card.id);
    const auto copiesInDeck = std::ranges::count(remainingDeck, card.id, &CardInfo::name);
    if (copiesInHand + copiesInDeck < card.count) played.insert(card.id);
  }
  return played;
}

// Returns the session for a duel in which everything is random that the scenario leaves open.
bridge::Session randomSession(const Record& scenario, const Library& library, std::mt19937_64& random) {
  bridge::Session session = sessionOf(scenario, library);
  session.initial_seed = static_cast<std::uint32_t>(random());
  session.first_turn_is_mine = random() % 2 == 0;

  const Record& givenValues = runtime::member(scenario, "session");
  const bool hasEnemysCards = !runtime::member(givenValues, "enemy_cards").is_null();
  if (!hasEnemysCards) session.enemy_cards = session.my_cards;
  if (session.my_hand.empty()) session.my_hand = dealHand(session.my_cards, random);
  if (session.enemy_hand.empty()) session.enemy_hand = dealHand(session.enemy_cards, random);
  return session;
}

}  // namespace

Outcome playPractice(const Library& library, const Record& scenario, std::uint64_t seed, std::ostream& out) {
  std::mt19937_64 random(seed);
  const bridge::Session session = randomSession(scenario, library, random);
  Arena arena(library, session, {.random = seed});
  const Game& game = arena.game();
  Player player(arena, scenario);
  player.begin();
  player.settle();
  while (!game.mode->isEnded) {
    out << player.nextLine() << std::endl;
    const bool hasPlaced = player.placeAny(random);
    if (!hasPlaced) game.mode->Skip();  // as if the time had run out
    player.settle();
  }
  out << player.nextLine() << std::endl;

  // All but the winner is read before the battle is closed, because that clears the board.
  Outcome outcome{.reason = reasonOf(game),
                  .turns = game.mode->turn,
                  .specials = playedSpecials(session.enemy_cards, game.enemy)};
  player.finish();
  outcome.playerWins = player.result()["victory"] == true;
  return outcome;
}

int playPractices(const Library& library, const Record& scenario, int duels, std::uint64_t seed,
                  std::ostream& out) {
  int playerWins = 0;
  int turns = 0;
  std::map<std::string, int> reasons;  // how many duels have ended for each reason
  std::set<std::string> specials;
  std::mutex counting;
  const auto playAndCount = [&](std::uint64_t seedOfDuel) {
    std::ostream silence(nullptr);
    std::ostream& outOfDuel = duels == 1 ? out : silence;  // only a single duel is printed
    const Outcome outcome = playPractice(library, scenario, seedOfDuel, outOfDuel);

    const std::scoped_lock lock(counting);
    if (outcome.playerWins) ++playerWins;
    turns += outcome.turns;
    ++reasons[outcome.reason];
    specials.insert(outcome.specials.begin(), outcome.specials.end());
  };
  const int failures = playMany(duels, seed, playAndCount, out);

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
