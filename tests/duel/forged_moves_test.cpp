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

// A move in the log of a duel
struct Move {
  std::string turn;       // its number
  int side = 0;           // the player who makes the move
  std::string event;      // "turn" for a played card, "pass" or "skip"
  std::string card;       // the played or discarded card
  std::string handIndex;  // the card's place in the hand
  std::string cell;       // only for a played card
  std::string drawnCard;  // replaces the card in the hand; may be empty

  static Move parse(const std::string& entry) {
    const std::vector<std::string> fields = runtime::split(entry, ",");
    Move move;
    move.turn = fields[0];
    move.side = fields[1] == "0" ? 0 : 1;
    move.event = fields[2];
    if (move.event == "skip") return move;
    move.card = fields[3];
    move.handIndex = fields[4];
    if (move.event == "turn") move.cell = fields[5];
    move.drawnCard = fields.back();
    return move;
  }
  std::string toText() const {
    const std::string begin = turn + "," + std::to_string(side) + "," + event;
    if (event == "skip") return begin + ";";
    if (event == "pass") return begin + "," + card + "," + handIndex + "," + drawnCard + ";";
    return begin + "," + card + "," + handIndex + "," + cell + "," + drawnCard + ";";
  }
};

struct ForgedMoves : testing::Test {
  const server::Rules rules{duel::library().folder / "assets"};
  std::mt19937 random{1};
  duel::Record battle;             // the description of the duel, with both decks
  std::vector<Move> honestMoves;   // all moves of the duel
  std::vector<std::string> cards;  // ids of the cards in both decks

  void playHonestDuel(std::uint64_t seed) {
    const duel::PlayedDuel played = duel::playRandomDuel(duel::library(), seed);
    battle = played.battle;
    honestMoves.clear();
    for (const std::string& entry : runtime::split(played.replay["log"].get<std::string>(), ";")) {
      if (!entry.empty()) honestMoves.push_back(Move::parse(entry));
    }
    cards.clear();
    for (const char* player : {"one", "two"}) {
      const std::string deck = battle[player]["deck"];  // such as "c_red_knight:2;d_red_flame:1"
      for (const std::string& copies : runtime::split(deck, ";")) {
        cards.push_back(copies.substr(0, copies.find(':')));
      }
    }
  }

  std::size_t randomBelow(std::size_t limit) { return random() % limit; }
  bool flipCoin() { return randomBelow(2) == 0; }
  std::string randomNumber() {
    static constexpr int numbers[] = {0, 1, 2, 3, 4, 5, 6, -1, 12, 2147483647, -2147483647 - 1};
    return std::to_string(numbers[randomBelow(std::size(numbers))]);
  }
  std::string randomCard() { return cards[randomBelow(cards.size())]; }
  std::string randomCardOrNone() {
    const bool isNone = randomBelow(4) == 0;
    return isNone ? "" : randomCard();
  }
  std::string randomCell() {
    const int numCells = rules.maps.at(battle["snapshot_id"]);
    return std::to_string(randomBelow(numCells));
  }

  // Returns the move with one changed field, or another move with random fields.
  Move forge(const Move& honestMove) {
    const std::string cell = randomCell();
    const std::string drawnCard = randomCardOrNone();
    const bool changesOneField = honestMove.event == "turn" && flipCoin();
    if (changesOneField) {
      const std::string card = randomCard();
      const std::string handIndex = randomNumber();
      Move changed = honestMove;
      const std::size_t field = randomBelow(4);
      if (field == 0) changed.card = card;
      if (field == 1) changed.handIndex = handIndex;
      if (field == 2) changed.cell = cell;
      if (field == 3) changed.drawnCard = drawnCard;
      return changed;
    }

    Move other;
    other.turn = honestMove.turn;
    other.side = honestMove.side;
    const bool isPass = flipCoin();
    other.event = isPass ? "pass" : "turn";
    other.card = isPass ? randomCardOrNone() : randomCard();
    other.handIndex = randomNumber();
    other.cell = cell;
    other.drawnCard = drawnCard;
    return other;
  }

  // Returns the moves of the honest duel up to a random one. This last move is forged.
  std::vector<Move> honestMovesWithForgedEnd() {
    const std::size_t numHonestMoves = randomBelow(honestMoves.size());
    std::vector<Move> moves = honestMoves;
    moves.resize(numHonestMoves);
    moves.push_back(forge(honestMoves[numHonestMoves]));
    return moves;
  }

  // Whether the server would accept these moves during a duel. It rejects cards that a player can't have.
  bool doesServerAccept(const std::vector<Move>& moves) const {
    server::DuelCards dealtCards(rules.items, battle);
    try {
      for (const Move& move : moves) {
        if (move.event == "turn") dealtCards.play(move.side, move.card, move.drawnCard);
        if (move.event == "pass") dealtCards.pass(move.side, move.card, move.drawnCard);
      }
      return true;
    } catch (const std::exception&) {
      return false;
    }
  }
};

// The referee plays the moves of a duel again, to decide who has won. Not every move ends the turn, so the
// server also passes the side that moves next.
TEST_F(ForgedMoves, RefereeReachesARulingEvenIfMovesAreForged) {
  int rulings = 0;
  for (std::uint64_t seed = 1; seed <= 6; ++seed) {
    playHonestDuel(seed);
    for (int i = 0; i < 60; ++i) {
      const std::vector<Move> moves = honestMovesWithForgedEnd();
      if (!doesServerAccept(moves)) continue;  // the referee never gets such moves
      const int cheater = moves.back().side;
      const int honestPlayer = 1 - cheater;
      const int nextMover = flipCoin() ? cheater : honestPlayer;
      std::string log;
      for (const Move& move : moves) log += move.toText();

      const server::Ruling ruling = server::settle(rules, battle, log, nextMover);
      ++rulings;

      using Outcome = server::Ruling::Outcome;
      EXPECT_NE(ruling.outcome, Outcome::undecided)
          << "the referee should reach a ruling, but says: " << ruling.reason << "\n"
          << log;
      const bool hasCheaterWon = ruling.winner == cheater;
      EXPECT_FALSE(ruling.outcome == Outcome::impossibleMove && hasCheaterWon)
          << "an impossible move shouldn't win the duel:\n"
          << log;
    }
  }
  EXPECT_GT(rulings, 100) << "the server should accept enough of the 360 forged moves for this test";
}

}  // namespace
