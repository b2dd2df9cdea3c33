// A cheating client may send any move that the server records. The referee must always come to a ruling;
// otherwise a lost duel ends as a draw.
#include <gtest/gtest.h>

#include <random>

#include "peers.h"
#include "runtime/text.h"
#include "server/duel_cards.h"
#include "server/referee.h"
#include "server/rules.h"
#include "shared_library.h"

namespace {

struct ForgedMoves : testing::Test {
  // The fields of a move: turn, side, event, card, its place in the hand, cell, drawn card
  using Fields = std::vector<std::string>;

  const server::Rules rules{duel::library().folder / "assets"};
  std::mt19937 random{1};
  duel::PlayedDuel played;
  std::vector<Fields> moves;       // all moves of the duel
  std::vector<std::string> cards;  // ids of the cards in both decks

  void playHonestDuel(std::uint64_t seed) {
    played = duel::playRandomDuel(duel::library(), seed);
    moves.clear();
    for (const std::string& move : runtime::split(played.replay["log"].get<std::string>(), ";")) {
      if (!move.empty()) moves.push_back(runtime::split(move, ","));
    }
    cards.clear();
    for (const char* player : {"one", "two"}) {
      for (const std::string& copies : runtime::split(played.battle[player]["deck"].get<std::string>(), ";"))
        cards.push_back(copies.substr(0, copies.find(':')));
    }
  }
  std::size_t below(std::size_t limit) { return random() % limit; }
  std::string number() {
    static constexpr int numbers[] = {0, 1, 2, 3, 4, 5, 6, -1, 12, 2147483647, -2147483647 - 1};
    return std::to_string(numbers[below(std::size(numbers))]);
  }
  std::string card() { return cards[below(cards.size())]; }
  // Returns the move with one changed field, or another move with random fields.
  Fields forged(const Fields& move) {
    const std::string cell = std::to_string(below(rules.maps.at(played.battle["snapshot_id"])));
    const std::string drawn = below(4) == 0 ? "" : card();
    if (move[2] == "turn" && below(2) == 0) {
      Fields changed = move;
      const std::string values[] = {card(), number(), cell, drawn};
      const std::size_t which = below(std::size(values));
      changed[3 + which] = values[which];
      return changed;
    }
    if (below(2) == 0) return {move[0], move[1], "pass", below(4) == 0 ? "" : card(), number(), drawn};
    return {move[0], move[1], "turn", card(), number(), cell, drawn};
  }
  static int moverOf(const Fields& move) { return move[1] == "0" ? 0 : 1; }
  // Whether the server records these moves, since each side can have the cards that it plays.
  bool isRecorded(const std::vector<Fields>& log) const {
    server::DuelCards dealt(rules.items, played.battle);
    try {
      for (const Fields& move : log) {
        const int side = moverOf(move);
        if (move[2] == "turn") dealt.play(side, move[3], move.at(6));
        if (move[2] == "pass") dealt.pass(side, move[3], move.at(5));
      }
      return true;
    } catch (const std::exception&) {
      return false;
    }
  }
};

// The referee gets `played.battle`, the description of the duel with both decks, and the recorded moves.
TEST_F(ForgedMoves, RefereeReachesARulingEvenIfMovesAreForged) {
  int rulings = 0;
  for (std::uint64_t seed = 1; seed <= 6; ++seed) {
    playHonestDuel(seed);
    for (int i = 0; i < 60; ++i) {
      // The duel is honest up to a random move, which is forged and is the last one.
      const std::size_t forgedMove = below(moves.size());
      std::vector<Fields> log(moves.begin(), moves.begin() + static_cast<std::ptrdiff_t>(forgedMove));
      log.push_back(forged(moves[forgedMove]));
      if (!isRecorded(log)) continue;  // the server rejects cards that the cheater can't have
      std::string text;
      for (const Fields& move : log) text += runtime::join(move, ",") + ";";
      const int cheater = moverOf(log.back());
      const int nextMover = below(2) == 0 ? cheater : 1 - cheater;

      const server::Ruling ruling = server::settle(rules, played.battle, text, nextMover);
      EXPECT_TRUE(ruling.winner || ruling.isDraw || ruling.isUnfinished)
          << "the referee can't decide: " << ruling.reason << "\n"
          << text;
      EXPECT_FALSE(ruling.reason.ends_with("can't be played") && ruling.winner == cheater)
          << "an impossible move shouldn't win the duel:\n"
          << text;
      ++rulings;
    }
  }
  EXPECT_GT(rulings, 100) << "the server should record enough of the 360 forged moves for this test";
}

}  // namespace
