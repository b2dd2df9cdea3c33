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
#include "bridge/battle_kinds.h"
#include "runtime/text.h"
#include "server/duel_cards.h"
#include "server/referee.h"
#include "server/rules.h"

namespace duel {

using namespace battle;

namespace {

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

Record mirrored(Record scenario) {
  for (Record& card : scenario["board"]) card["side"] = 1 - runtime::toInteger(card["side"]);
  return scenario;
}

class Peers {
 public:
  Peers(const Library& library, const bridge::Session& session, const Record& scenario, std::uint64_t seed)
      : scenarios_{scenario, mirrored(scenario)},
        ends_{End(library, session, {1000.0 / 30, 1280, 720, seed}, scenarios_[0]),
              End(library, mirrored(session), {1000.0 / 23, 1600, 900, seed + 1}, scenarios_[1])} {
    for (const int side : {0, 1}) {
      ends_[side].player.overheard = [this, side](const std::string& command, const Record& arguments) {
        Relay(side, command, arguments);
      };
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
    End& end = ends_[ends_[1].arena.seconds() < ends_[0].arena.seconds()];
    end.arena.turn();
    if (!end.arena.errors.empty()) throw Failure(end.arena.errors.front());
    const bool settled = end.player.isSettled();
    if (settled && !end.wasSettled && !end.arena.isOver()) {
      end.states.push_back(stateOf(end.arena.game(), &end == &ends_[1]));
      Compare();
    }
    end.wasSettled = settled;
  }

  template <class Condition>
  void run(Condition until) {
    const double end = ends_[0].arena.seconds() + 120;
    while (!until()) {
      if (ends_[0].arena.seconds() > end) throw Failure("the duel doesn't come to rest");
      turn();
    }
  }
  void settle() {
    run([&] { return player(0).isSettled() && player(1).isSettled(); });
  }

 private:
  struct End {
    End(const Library& library, bridge::Session session, const Machine& machine, const Record& scenario)
        : arena(library, std::move(session), machine), player(arena, scenario) {}
    Arena arena;
    Player player;
    std::vector<Record> states;  // the state of the board each time that it came to rest
    bool wasSettled = false;
  };

  void Relay(int from, const std::string& command, const Record& arguments) {
    Arena::Lobby& other = ends_[1 - from].arena.lobby();
    const auto number = [&](int i) { return runtime::toInteger(arguments[i]); };
    const auto text = [&](int i) { return runtime::toText(arguments[i]); };
    const auto write = [&](const char* event, std::initializer_list<int> fields) {
      log_ += std::to_string(game(from).mode->turn) + "," + std::to_string(from) + "," + event;
      for (const int field : fields) log_ += "," + text(field);
      log_ += ";";
    };
    if (command == "multiplayerpvp.turn") {
      skips_[from] = 0;
      mover_ = arguments[6] == true ? 1 - from : from;
      write("turn", {1, 2, 3, 7});
      other.push(
          bridge::EnemyTurn{number(0), text(1), number(2), number(3), arguments[6] == true, text(7), "", 0});
    } else if (command == "multiplayerpvp.pass") {
      skips_[from] = 0;
      mover_ = 1 - from;
      write("pass", {2, 3, 4});
      other.push(bridge::EnemyTurn{number(0), "", 0, 0, true, text(4), text(2), number(3)});
    } else if (command == "multiplayerpvp.skip_turn") {
      mover_ = 1 - from;
      write("skip", {});
      other.push(bridge::EnemySkip{game(from).mode->turn + 1});
      if (++skips_[from] < 3) return;
      other.push(bridge::Endgame{bridge::result::ENEMY_AFK});
      ends_[from].arena.lobby().push(bridge::Endgame{bridge::result::AFK});
    } else if (command == "multiplayerpvp.endgame_check" && from == 0) {
      end_ = arguments;
    }
  }

  void Compare() {
    const std::size_t number = std::min(ends_[0].states.size(), ends_[1].states.size());
    if (number == compared_) return;
    compared_ = number;
    const Record &one = ends_[0].states[number - 1], &other = ends_[1].states[number - 1];
    if (one != other) {
      throw Difference("the ends differ after move " + std::to_string(number - 1) + ":\n" + one.dump() +
                       "\n" + other.dump());
    }
  }

  const Record scenarios_[2];
  End ends_[2];
  int skips_[2]{};
  std::size_t compared_ = 0;
  std::string log_;
  int mover_ = 0;
  Record end_;
};

}  // namespace

void playPeers(const Library& library, const Record& scenario, std::ostream& out) {
  Peers peers(library, sessionOf(scenario, library), scenario, 1);
  peers.settle();
  out << peers.player(0).nextLine() << std::endl;
  int index = 0;
  for (const Record& move : runtime::member(scenario, "moves")) {
    if (peers.hasEnded()) break;
    const int side = sideOf(move);
    const std::string card = runtime::toText(runtime::member(move, "card"));
    // Both players' games must give the turn to the same side before the move.
    const bool mine = peers.player(side).giveTurnTo(playerSide),
               theirs = peers.player(1 - side).giveTurnTo(opponentSide);
    if (mine || theirs) peers.settle();
    if (const CardInfo* info = peers.game(1 - side).cards.find(card))
      peers.player(1 - side).cardInHand(opponentSide, *info);

    const std::string refusal =
        runtime::member(move, "pass") == true
            ? peers.player(side).pass(playerSide)
            : peers.player(side).place(playerSide, card, runtime::toInteger(runtime::member(move, "cell")));
    if (refusal.empty()) {
      peers.settle();
      out << peers.player(0).nextLine() << std::endl;
    } else {
      out << Record{{"refused", index}, {"why", refusal}} << std::endl;
    }
    ++index;
  }
  if (!peers.hasEnded()) return;
  peers.run([&] { return peers.isOver(); });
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
    Record battle = makeBattle();
    bridge::Session session = server::sessionOf(rulesOf(library_), battle);
    session.gameMode = bridge::mode::PVP;
    Peers peers(library_, session, Record::object(), seed_);
    int moves = 0;
    std::set<std::string> acted;
    while (!peers.isOver()) {
      peers.turn();
      if (acted.empty() && !peers.isOver() && peers.hasEnded()) acted = CardsThatActed(peers);
      for (const int side : {0, 1}) {
        // A side moves as soon as its own board is at rest, even if the other side's isn't yet.
        Game& game = peers.game(side);
        if (peers.isOver() || !peers.player(side).isSettled() || game.mode->isEnded ||
            !game.mode->isPlayerTurn || game.gui.myHub->isBlocked) {
          continue;
        }
        move(peers.player(side), game);
        if (++moves > 1000) throw Failure("the duel doesn't end");
      }
    }
    checkServerAccepts(battle, peers.log());
    Record replay{
        {"gamestart", {{"nm", {"One", "Two"}}, {"hp", {session.my_hp, session.enemy_hp}}, {"r", {1, 2}}}},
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
        {"result", "P1_VICTORY"},
        {"log", peers.log()}};
    return {moves,         peers.seconds(),   std::move(replay), std::move(battle),
            peers.mover(), peers.lastState(), peers.end(),       std::move(acted)};
  }

 private:
  std::size_t below(std::size_t limit) {
    return std::uniform_int_distribution<std::size_t>(0, limit - 1)(random_);
  }

  template <class Entry>
  std::vector<std::string> deal(const std::vector<Entry>& from, int count, std::map<std::string, int>& deck) {
    std::vector<std::string> ids;
    while (static_cast<int>(ids.size()) < count) {
      const Entry& card = from[below(from.size())];
      if (card.limit <= 0 || !rulesOf(library_).items.find(card.id)) continue;
      ids.push_back(card.id);
      ++deck[card.id];
    }
    return ids;
  }

  // The server doesn't know the board, so it must accept all moves of a fair duel.
  void checkServerAccepts(const Record& battle, const std::string& log) const {
    server::DuelCards cards(rulesOf(library_).items, battle);
    for (const std::string& entry : runtime::split(log, ";")) {
      const std::vector<std::string> move = runtime::split(entry, ",");
      if (move.size() < 4) continue;
      const int side = move[1] == "0" ? 0 : 1;
      try {
        move[2] == "turn" ? cards.play(side, move[3], move.at(6)) : cards.pass(side, move[3], move.at(5));
      } catch (const std::exception& refusal) {
        throw Failure("the server refuses " + entry + ": " + refusal.what());
      }
    }
  }

  std::set<std::string> CardsThatActed(Peers& peers) const {
    std::set<std::string> cards;
    const Game& game = peers.game(0);
    const auto take = [&](const Skill* skill) {
      if (skill && skill->isUsed) cards.insert(skill->settings.card);
    };
    for (const auto& skill : dynamic_cast<ModeBase&>(*game.mode).formerSkills()) take(skill.get());
    for (const CardObjectUnit* unit : game.scene.units) take(unit->skill.get());
    for (const auto& special : library_.cards->specials) {
      if (peers.log().find(special.id) != std::string::npos) cards.insert(special.id);
    }
    return cards;
  }

  Record makePlayer() {
    const bridge::CardDatabase& cards = *library_.cards;
    std::map<std::string, int> deck;
    const auto units = deal(cards.units, 20, deck);
    const auto spells = deal(cards.spells, 6, deck);
    const auto specials = deal(cards.specials, 6, deck);
    const auto weapons = deal(cards.weapons, 6, deck);
    std::vector<std::string> copies;
    Record levels = Record::object(), skilled = Record::array();
    for (const auto& [card, count] : deck) {
      copies.push_back(card + ":" + std::to_string(count));
      levels[card] = below(3);
    }
    for (const auto& unit : cards.units) skilled.push_back(unit.id);
    return {{"deck", runtime::join(copies, ";")},
            {"hand", {units[0], units[1], units[2], spells[0], weapons[0], specials[0]}},
            {"hp", 6},
            {"grinds", levels},
            {"skilled_units", skilled}};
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

  void move(Player& player, Game& game) {
    const auto* tools = game.gui.GetWindow<WindowTools>();
    if (tools && tools->canPass() && below(5) == 0) return game.mode->Pass();

    if (!player.placeAny(random_)) game.mode->Skip();  // as if the time had run out
  }

  static constexpr const char* maps[] = {"l1_morv_4x4", "l1_morv_5x5",  "l1_one_three_one", "l2_crossroad",
                                         "l2_spidy",    "l3_snowflake", "l4_flower",        "l5_swiss"};

  const Library& library_;
  std::mt19937_64 random_;
  const std::uint64_t seed_;
};

}  // namespace

// The referee must reach the same result as the players. If it only gets the first part of the log, it must
// find that the duel hasn't ended yet.
static void compareWithReferee(const Library& library, const PlayedDuel& duel, std::uint64_t seed) {
  const std::string log = duel.replay["log"];
  const auto ask = [&](const std::string& moves, int mover, const Record& end) {
    const server::Ruling ruling = server::settle(rulesOf(library), duel.battle, moves, mover);
    std::optional<int> winner;
    if (!end.is_null() && end[0] != end[1]) winner = end[0] > end[1] ? 0 : 1;
    if (ruling.winner == winner && ruling.isUnfinished == end.is_null()) return;
    throw Failure("the referee sees another end than " + end.dump() + ": " + ruling.reason + "\n" + moves);
  };
  ask(log, duel.mover, duel.end);
  const std::size_t cut = log.find(';', seed * 7919 % log.size()) + 1;
  if (cut < log.size()) ask(log.substr(0, cut), log[log.find(',', cut) + 1] - '0', nullptr);
}

PlayedDuel playRandomDuel(const Library& library, std::uint64_t seed) {
  return RandomDuel(library, seed).play();
}

int playRandom(const Library& library, int duels, std::uint64_t seed, std::ostream& out) {
  std::mutex counting;
  int moves = 0;
  std::set<std::string> idle;
  for (const auto& unit : library.cards->units) {
    if (!unit.skillName[0].empty()) idle.insert(unit.id);
  }
  for (const auto& special : library.cards->specials) idle.insert(special.id);
  const int differences = playMany(
      duels, seed,
      [&](std::uint64_t each) {
        const PlayedDuel duel = playRandomDuel(library, each);
        compareWithReferee(library, duel, each);
        const std::scoped_lock lock(counting);
        moves += duel.moves;
        for (const std::string& card : duel.acted) idle.erase(card);
      },
      out);
  if (!idle.empty()) {
    out << "never acted: " << runtime::join({idle.begin(), idle.end()}, ", ") << std::endl;
  }
  out << duels << " duels, " << moves << " moves, " << differences << " differences" << std::endl;
  return differences;
}

}  // namespace duel
