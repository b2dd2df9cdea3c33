#include "peers.h"

#include <algorithm>
#include <mutex>
#include <ostream>
#include <random>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/hud/window_tools.h"
#include "battle/modes/mode_base.h"
#include "battle/skills/rules.h"
#include "battle/user.h"
#include "bridge/battle_kinds.h"
#include "runtime/text.h"
#include "server/duel_cards.h"
#include "server/referee.h"
#include "server/rules.h"

namespace duel {

using namespace battle;

namespace {

// Returns the session that the other player's game gets.
bridge::Session mirrored(bridge::Session session) {
  std::swap(session.my_name, session.enemy_name);
  std::swap(session.my_hp, session.enemy_hp);
  std::swap(session.my_rating, session.enemy_rating);
  std::swap(session.my_cards, session.enemy_cards);
  std::swap(session.my_grinds, session.enemy_grinds);
  std::swap(session.my_skilled_units, session.enemy_skilled_units);
  std::swap(session.my_hand, session.enemy_hand);
  session.first_turn_is_mine = !session.first_turn_is_mine;
  return session;
}

// Returns the scenario for the other player's game: the cards on the board belong to the other side there.
Record mirrored(Record scenario) {
  for (Record& card : scenario["board"]) {
    const int side = runtime::toInteger(card["side"]);
    card["side"] = 1 - side;
  }
  return scenario;
}

// The two devices of a duel. They differ in speed, screen size and the seed of random choices that aren't
// rules.
Machine firstMachine(std::uint64_t seed) {
  return {.frame = 1000.0 / 30, .width = 1280, .height = 720, .random = seed};
}
Machine secondMachine(std::uint64_t seed) {
  return {.frame = 1000.0 / 23, .width = 1600, .height = 900, .random = seed + 1};
}

// Both players' games. In each of them, side 0 is its own player. The functions below number the sides as the
// first player's game does.
class Peers {
 public:
  Peers(const Library& library, const bridge::Session& session, const Record& scenario, std::uint64_t seed)
      : scenarios_{scenario, mirrored(scenario)},
        ends_{End(library, session, firstMachine(seed), scenarios_[0]),
              End(library, mirrored(session), secondMachine(seed), scenarios_[1])} {
    for (const int side : {0, 1}) {
      const auto relay = [this, side](const std::string& command, const Record& arguments) {
        Relay(side, command, arguments);
      };
      ends_[side].player.overheard = relay;
      ends_[side].player.begin();
    }
  }

  Player& player(int side) { return ends_[side].player; }
  Game& game(int side) { return ends_[side].arena.game(); }
  bool isOver() const { return ends_[0].arena.isOver() && ends_[1].arena.isOver(); }
  double seconds() const { return ends_[0].arena.seconds() + ends_[1].arena.seconds(); }
  const std::string& log() const { return log_; }  // all moves so far, in the format of a replay
  int mover() const { return mover_; }             // the side whose move is next
  // The values that decided the duel, as reported by side 0, or null.
  const Record& end() const { return end_; }
  const Record& lastState() const { return ends_[0].states.back(); }
  bool hasEnded() { return game(0).mode->isEnded || game(1).mode->isEnded; }

  // Runs one frame on the side whose clock is behind. When its board comes to rest, compares the boards.
  void turn() {
    const bool isSecondBehind = ends_[1].arena.seconds() < ends_[0].arena.seconds();
    End& end = isSecondBehind ? ends_[1] : ends_[0];
    end.arena.turn();
    if (!end.arena.errors.empty()) throw Failure(end.arena.errors.front());

    const bool isSettled = end.player.isSettled();
    const bool hasComeToRest = isSettled && !end.wasSettled;
    end.wasSettled = isSettled;
    if (!hasComeToRest || end.arena.isOver()) return;
    end.states.push_back(stateOf(end.arena.game(), /*mirrored=*/isSecondBehind));
    CompareLatestStates();
  }

  template <class Condition>
  void runUntil(Condition condition) {
    constexpr double patience = 120;  // seconds
    const double end = ends_[0].arena.seconds() + patience;
    while (!condition()) {
      const bool isTooLate = ends_[0].arena.seconds() > end;
      if (isTooLate) throw Failure("the duel doesn't come to rest");
      turn();
    }
  }
  void settle() {
    runUntil([&] { return player(0).isSettled() && player(1).isSettled(); });
  }

 private:
  // One player's end of the connection
  struct End {
    End(const Library& library, bridge::Session session, const Machine& machine, const Record& scenario)
        : arena(library, std::move(session), machine), player(arena, scenario) {}
    Arena arena;
    Player player;
    std::vector<Record> states;  // the state of the board each time that it came to rest
    bool wasSettled = false;
  };

  // Called when the game of side `from` sends a command to the server. Logs moves, and passes them on to the
  // other player, as the server does.
  void Relay(int from, const std::string& command, const Record& arguments) {
    if (command == "multiplayerpvp.turn") {
      RelayMove(from, arguments);
    } else if (command == "multiplayerpvp.pass") {
      RelayPass(from, arguments);
    } else if (command == "multiplayerpvp.skip_turn") {
      RelaySkippedTurn(from);
    } else if (command == "multiplayerpvp.endgame_check" && from == 0) {
      end_ = arguments;
    }
  }

  // The arguments of the commands are in the order in which `host::WillingLobby` reports them.
  void RelayMove(int from, const Record& arguments) {
    bridge::EnemyTurn move;
    move.turnIndex = runtime::toInteger(arguments[0]);
    move.card_id = runtime::toText(arguments[1]);
    move.card_index = runtime::toInteger(arguments[2]);
    move.cell_id = runtime::toInteger(arguments[3]);
    move.enemyTurnIsOver = arguments[6] == true;
    move.fetched_card_id = runtime::toText(arguments[7]);

    skips_[from] = 0;
    mover_ = move.enemyTurnIsOver ? 1 - from : from;
    const std::string cardIndex = std::to_string(move.card_index);
    const std::string cell = std::to_string(move.cell_id);
    Log(from, {"turn", move.card_id, cardIndex, cell, move.fetched_card_id});
    lobbyOf(1 - from).push(move);
  }

  void RelayPass(int from, const Record& arguments) {
    bridge::EnemyTurn pass;
    pass.turnIndex = runtime::toInteger(arguments[0]);
    pass.enemyTurnIsOver = true;
    pass.passCardId = runtime::toText(arguments[2]);
    pass.passCardIndex = runtime::toInteger(arguments[3]);
    pass.fetched_card_id = runtime::toText(arguments[4]);

    skips_[from] = 0;
    mover_ = 1 - from;
    Log(from, {"pass", pass.passCardId, std::to_string(pass.passCardIndex), pass.fetched_card_id});
    lobbyOf(1 - from).push(pass);
  }

  // A side that skips three turns in a row loses the duel.
  void RelaySkippedTurn(int from) {
    mover_ = 1 - from;
    Log(from, {"skip"});
    const int nextTurn = game(from).mode->turn + 1;
    lobbyOf(1 - from).push(bridge::EnemySkip{nextTurn});

    ++skips_[from];
    if (skips_[from] < 3) return;
    lobbyOf(1 - from).push(bridge::Endgame{bridge::result::ENEMY_AFK});
    lobbyOf(from).push(bridge::Endgame{bridge::result::AFK});
  }

  // Adds an entry to the log, such as "1,0,turn,c_red_pirate,2,14,c_blue_naga;". It begins with the number of
  // the turn and the side.
  void Log(int side, const std::vector<std::string>& fields) {
    const int turn = game(side).mode->turn;
    log_ += std::to_string(turn) + "," + std::to_string(side) + "," + runtime::join(fields, ",") + ";";
  }

  Arena::Lobby& lobbyOf(int side) { return ends_[side].arena.lobby(); }

  // Compares the latest state that both boards have reached.
  void CompareLatestStates() {
    const std::size_t numReached = std::min(ends_[0].states.size(), ends_[1].states.size());
    if (numReached == numCompared_) return;
    numCompared_ = numReached;
    const Record& first = ends_[0].states[numReached - 1];
    const Record& second = ends_[1].states[numReached - 1];
    if (first == second) return;
    const std::string move = std::to_string(numReached - 1);  // the first state is the one before any move
    throw Difference("the ends differ after move " + move + ":\n" + first.dump() + "\n" + second.dump());
  }

  const Record scenarios_[2];
  End ends_[2];
  int skips_[2]{};  // how many turns each side has skipped since its last move
  std::size_t numCompared_ = 0;
  std::string log_;
  int mover_ = 0;
  Record end_;
};

// Makes a move of a scenario in the game of its side. Returns why it was rejected, or "".
std::string playMove(Peers& peers, const Record& move) {
  const int side = sideOf(move);
  Player& mover = peers.player(side);
  Player& other = peers.player(1 - side);  // in this game, the mover is the opponent

  // Both players' games must give the turn to the same side before the move.
  const bool isNewForMover = mover.giveTurnTo(playerSide);
  const bool isNewForOther = other.giveTurnTo(opponentSide);
  if (isNewForMover || isNewForOther) peers.settle();

  const std::string cardID = runtime::toText(runtime::member(move, "card"));  // "" for a pass
  const CardInfo* card = peers.game(1 - side).cards.find(cardID);
  if (card) other.cardInHand(opponentSide, *card);  // both games must have it in the mover's hand

  const bool isPass = runtime::member(move, "pass") == true;
  if (isPass) return mover.pass(playerSide);
  const int cell = runtime::toInteger(runtime::member(move, "cell"));
  return mover.place(playerSide, cardID, cell);
}

}  // namespace

void playPeers(const Library& library, const Record& scenario, std::ostream& out) {
  Peers peers(library, sessionOf(scenario, library), scenario, /*seed=*/1);
  peers.settle();
  out << peers.player(0).nextLine() << std::endl;
  int index = 0;  // of the move
  for (const Record& move : runtime::member(scenario, "moves")) {
    if (peers.hasEnded()) break;
    const std::string refusal = playMove(peers, move);
    if (refusal.empty()) {
      peers.settle();
      out << peers.player(0).nextLine() << std::endl;
    } else {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    }
    ++index;
  }

  if (!peers.hasEnded()) return;
  peers.runUntil([&] { return peers.isOver(); });
  out << peers.player(0).result() << std::endl;
}

// Random duels

namespace {

const server::Rules& rulesOf(const Library& library) {
  static const server::Rules rules(library.folder / "assets");
  return rules;
}

class RandomDuel {
 public:
  RandomDuel(const Library& library, std::uint64_t seed) : library_(library), random_(seed), seed_(seed) {}

  PlayedDuel play() {
    const Record battle = makeBattle();
    bridge::Session session = server::sessionOf(rulesOf(library_), battle);
    session.gameMode = bridge::mode::PVP;
    Peers peers(library_, session, /*scenario=*/Record::object(), seed_);

    int moves = 0;
    std::set<std::string> acted;
    bool areHandsEmpty = false;  // if so, both players can only pass, and the server ends the duel
    while (!peers.isOver() && !areHandsEmpty) {
      peers.turn();
      const bool isResultShown = !peers.isOver() && peers.hasEnded();  // closing the duel clears the board
      if (isResultShown && acted.empty()) acted = CardsThatActed(peers);
      // A side moves as soon as its own board is at rest, even if the other side's isn't yet.
      for (const int side : {0, 1}) {
        if (!canMove(peers, side)) continue;
        Game& game = peers.game(side);
        areHandsEmpty = game.user.hand()->empty() && game.enemy.hand()->empty();
        if (areHandsEmpty) break;
        move(peers.player(side), game);
        ++moves;
        if (moves > 1000) throw Failure("the duel doesn't end");
      }
    }
    if (areHandsEmpty) {
      peers.settle();  // the other side's board may still show the last move
      acted = CardsThatActed(peers);
    }

    checkServerAccepts(battle, peers.log());
    return {.moves = moves,
            .seconds = peers.seconds(),
            .replay = replayOf(session, peers.log()),
            .battle = battle,
            .mover = peers.mover(),
            .lastState = peers.lastState(),
            .end = peers.end(),
            .acted = std::move(acted)};
  }

 private:
  // Returns a random number from 0 to `limit` - 1.
  std::size_t below(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random_);
  }

  // Returns the ids of random cards, and counts them in `deck`.
  template <class Entry>
  std::vector<std::string> deal(const std::vector<Entry>& from, std::size_t count,
                                std::map<std::string, int>& deck) {
    std::vector<std::string> ids;
    while (ids.size() < count) {
      const Entry& card = from[below(from.size())];
      const bool canBeInDeck = card.limit > 0 && rulesOf(library_).items.find(card.id);
      if (!canBeInDeck) continue;
      ids.push_back(card.id);
      ++deck[card.id];
    }
    return ids;
  }

  static bool canMove(Peers& peers, int side) {
    if (peers.isOver() || !peers.player(side).isSettled()) return false;
    const Game& game = peers.game(side);
    return game.mode->isPlayerTurn && !game.mode->isEnded && !game.gui.myHub()->isBlocked();
  }

  // Returns the record of the duel, as the server stores it. `session` is the first player's.
  static Record replayOf(const bridge::Session& session, const std::string& log) {
    return {{"gamestart", {{"nm", {"One", "Two"}}, {"hp", {session.my_hp, session.enemy_hp}}, {"r", {1, 2}}}},
            {"p1_init_hand", runtime::join(session.my_hand, ",")},
            {"p2_init_hand", runtime::join(session.enemy_hand, ",")},
            {"p1_init_skills", runtime::join(session.my_skilled_units, ";")},
            {"p2_init_skills", runtime::join(session.enemy_skilled_units, ";")},
            {"p1_init_grinds", recordOf(session.my_grinds)},
            {"p2_init_grinds", recordOf(session.enemy_grinds)},
            {"creation", 0},
            {"initial_seed", session.initial_seed},
            {"map", session.map_filename},
            {"first_turn", session.first_turn_is_mine ? 0 : 1},
            {"result", "P1_VICTORY"},  // not the real result; replays only show it
            {"log", log}};
  }

  // The server doesn't know the board, so it must accept all moves of a fair duel.
  void checkServerAccepts(const Record& battle, const std::string& log) const {
    server::DuelCards cards(rulesOf(library_).items, battle);
    for (const std::string& entry : runtime::split(log, ";")) {
      // A move has the fields turn, side, "turn", card, index in the hand, cell and drawn card. A pass has
      // the fields turn, side, "pass", card, index and drawn card. Skipped turns are shorter.
      const std::vector<std::string> fields = runtime::split(entry, ",");
      const bool isSkippedTurn = fields.size() < 4;
      if (isSkippedTurn) continue;
      const int side = fields[1] == "0" ? 0 : 1;
      const std::string& card = fields[3];
      try {
        if (fields[2] == "turn") {
          cards.play(side, card, /*drawn=*/fields.at(6));
        } else {
          cards.pass(side, card, /*drawn=*/fields.at(5));
        }
      } catch (const std::exception& refusal) {
        throw Failure("the server refuses " + entry + ": " + refusal.what());
      }
    }
  }

  // Returns the units whose skill has acted, and the special cards that were played.
  std::set<std::string> CardsThatActed(Peers& peers) const {
    std::set<std::string> cards;
    const auto addIfUsed = [&](const Skill* skill) {
      if (skill && skill->isUsed()) cards.insert(skill->settings.card);
    };
    const Game& game = peers.game(0);
    const auto& mode = dynamic_cast<const ModeBase&>(*game.mode);
    for (const auto& skill : mode.formerSkills()) addIfUsed(skill.get());
    for (const CardObjectUnit* unit : game.scene.units) addIfUsed(unit->skill.get());

    for (const auto& special : library_.cards->specials) {
      const bool isInLog = peers.log().find(special.id) != std::string::npos;
      if (isInLog) cards.insert(special.id);
    }
    return cards;
  }

  // Returns a player with a random deck and random levels, as in the description of the battle.
  Record makePlayer() {
    const bridge::CardDatabase& cards = *library_.cards;
    std::map<std::string, int> deck;  // the number of copies of each card
    const auto units = deal(cards.units, 20, deck);
    const auto spells = deal(cards.spells, 6, deck);
    const auto specials = deal(cards.specials, 6, deck);
    const auto weapons = deal(cards.weapons, 6, deck);

    std::vector<std::string> copies;  // such as "c_red_knight:2"
    Record levels = Record::object();
    for (const auto& [card, count] : deck) {
      copies.push_back(card + ":" + std::to_string(count));
      levels[card] = below(3);
    }
    Record allUnits = Record::array();
    for (const auto& unit : cards.units) allUnits.push_back(unit.id);
    return {{"deck", runtime::join(copies, ";")},
            {"hand", {units[0], units[1], units[2], spells[0], weapons[0], specials[0]}},
            {"hp", 6},
            {"grinds", levels},
            {"skilled_units", allUnits}};
  }

  // Creates the battle's description, as the server sends it to both players.
  Record makeBattle() {
    return {{"players", {"one", "two"}},
            {"one", makePlayer()},
            {"two", makePlayer()},
            {"snapshot_id", maps[below(std::size(maps))]},
            {"snapshot_setting", "air"},
            {"turn_timeout", 20},
            {"seed", static_cast<std::uint32_t>(random_())},
            {"first_turn_player_index", below(2)}};
  }

  static Record recordOf(const bridge::Grinds& grinds) {
    return {{"units", grinds[0]}, {"spells", grinds[1]}, {"special", grinds[2]}, {"weapons", grinds[3]}};
  }

  // Makes a random move. If passing is possible, the player passes in one of five cases, and also if no card
  // can be placed.
  void move(Player& player, Game& game) {
    const auto* tools = game.gui.GetWindow<WindowTools>();
    const bool canPass = tools && tools->canPass();
    if (canPass && below(5) == 0) {
      game.mode->Pass();
      return;
    }
    const bool hasPlaced = player.placeAny(random_);
    if (hasPlaced) return;
    if (!canPass) throw Failure("the player can neither place a card nor pass");
    game.mode->Pass();
  }

  static constexpr const char* maps[] = {"l1_morv_4x4", "l1_morv_5x5",  "l1_one_three_one", "l2_crossroad",
                                         "l2_spidy",    "l3_snowflake", "l4_flower",        "l5_swiss"};

  const Library& library_;
  std::mt19937_64 random_;
  const std::uint64_t seed_;
};

}  // namespace

// Throws unless the referee finds the end that `end` describes, see PlayedDuel::end.
static void checkRuling(const Library& library, const PlayedDuel& duel, const std::string& log, int nextMover,
                        const Record& end) {
  const bool isUnfinished = end.is_null();
  std::optional<int> winner;
  if (!isUnfinished && end[0] != end[1]) winner = end[0] > end[1] ? 0 : 1;

  const server::Ruling ruling = server::settle(rulesOf(library), duel.battle, log, nextMover);
  const bool isRuledUnfinished = ruling.outcome == server::Ruling::Outcome::unfinished;
  if (ruling.winner == winner && isRuledUnfinished == isUnfinished) return;
  throw Failure("the referee sees another end than " + end.dump() + ": " + ruling.reason + "\n" + log);
}

// The referee must reach the same result as the players. If it only gets the first part of the log, it must
// find that the duel hasn't ended yet.
static void compareWithReferee(const Library& library, const PlayedDuel& duel, std::uint64_t seed) {
  const std::string log = duel.replay["log"];
  checkRuling(library, duel, log, duel.mover, duel.end);

  const std::size_t somewhere = seed * 7919 % log.size();  // the large prime spreads the places over the log
  const std::size_t cut = log.find(';', somewhere) + 1;    // after the end of this move
  const bool isLastMove = cut >= log.size();
  if (isLastMove) return;
  const std::string firstPart = log.substr(0, cut);
  const std::size_t nextSide = log.find(',', cut) + 1;  // the next move begins with its turn and side: "3,1,"
  const int nextMover = log[nextSide] - '0';
  checkRuling(library, duel, firstPart, nextMover, /*end=*/nullptr);
}

PlayedDuel playRandomDuel(const Library& library, std::uint64_t seed) {
  return RandomDuel(library, seed).play();
}

int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out) {
  std::set<std::string> idleCards;  // units with a skill and special cards that haven't acted in any duel
  for (const auto& unit : library.cards->units) {
    const bool hasSkill = !unit.skillName[0].empty();
    if (hasSkill) idleCards.insert(unit.id);
  }
  for (const auto& special : library.cards->specials) idleCards.insert(special.id);

  int moves = 0;
  std::mutex counting;
  const auto playAndCount = [&](std::uint64_t seedOfDuel) {
    const PlayedDuel duel = playRandomDuel(library, seedOfDuel);
    compareWithReferee(library, duel, seedOfDuel);
    const std::scoped_lock lock(counting);
    moves += duel.moves;
    for (const std::string& card : duel.acted) idleCards.erase(card);
  };
  const int differences = playMany(duels, seed, playAndCount, out);

  if (!idleCards.empty()) {
    out << "never acted: " << runtime::join({idleCards.begin(), idleCards.end()}, ", ") << std::endl;
  }
  out << duels << " duels, " << moves << " moves, " << differences << " differences" << std::endl;
  return differences;
}

}  // namespace duel
