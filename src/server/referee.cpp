#include "server/referee.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <pugixml.hpp>
#include <ranges>

#include "bridge/battle_kinds.h"
#include "host/hosted_battle.h"
#include "lobby/rules/deck_preset.h"
#include "runtime/text.h"
#include "server/rules.h"

using runtime::member, runtime::Record, runtime::toInteger, runtime::toText, runtime::toUnsigned;

namespace server {

// Reads an entry of a duel's log. Its fields are: turn, side, kind of event, card, place in the hand, cell
// (unless it is a pass), drawn card
static bridge::Event readEvent(const std::vector<std::string>& fields, bool endsTurn) {
  const std::string &kind = fields[2], &card = fields[3];
  if (kind == "skip") return bridge::EnemySkip{};

  const int placeInHand = toInteger(std::string_view(fields[4]));
  bridge::EnemyTurn move;
  move.enemyTurnIsOver = endsTurn;
  if (kind == "pass") {
    move.passCardId = card;
    move.passCardIndex = placeInHand;
    move.fetched_card_id = fields[5];
  } else {
    move.card_id = card;
    move.card_index = placeInHand;
    move.cell_id = toInteger(std::string_view(fields[5]));
    move.fetched_card_id = fields[6];
  }
  return move;
}

// Reads from the last move to the first: the log doesn't say which moves end a turn, only who moved next.
std::vector<LoggedMove> readMoves(const std::string& log, int nextMover) {
  static constexpr std::size_t mostFields = 7;
  std::vector<LoggedMove> moves;
  int nextSide = nextMover;
  const std::vector<std::string> entries = runtime::split(log, ";");
  for (const std::string& entry : entries | std::views::reverse) {
    if (entry.empty()) continue;
    std::vector<std::string> fields = runtime::split(entry, ",");
    fields.resize(mostFields);  // entries of skipped turns are shorter
    const int side = toInteger(std::string_view(fields[1]));
    const bool endsTurn = side != nextSide;
    moves.push_back({.side = side, .event = readEvent(fields, endsTurn)});
    nextSide = side;
  }
  std::ranges::reverse(moves);
  return moves;
}

namespace {

// The lobby of the referee's board. Sends it one move after the other, and receives the result.
class ReplayingLobby : public bridge::DetachedLobby {
 public:
  explicit ReplayingLobby(std::vector<LoggedMove> moves) : moves_(std::move(moves)) {}

  std::optional<Ruling> ruling;
  std::size_t numSent = 0;  // moves that the board has got

  bool isEmulation() const override { return false; }
  // Called when the board has been loaded. `sendEvent` sends it the moves.
  void LoadingProcess_OnFinish(EventCallback sendEvent) override { sendEvent_ = std::move(sendEvent); }
  // Called when the board has shown a move, and waits for the next one.
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override {
    if (numSent == moves_.size()) {
      ruling = {.outcome = Ruling::Outcome::unfinished, .reason = "the board goes on"};  // no move is left
    } else {
      const bridge::Event& next = moves_[numSent].event;
      ++numSent;
      sendEvent_(next);
    }
  }
  // Called when the board stops, with the health of both sides.
  void MultiplayerPvPSession_CheckEndgameState(unsigned firstHealth, unsigned secondHealth,
                                               AnswerCallback) override {
    // When a board ends, the loser has no health left, or both sides have 1 after a draw on a full board. A
    // board that stops with more can't play the latest move.
    const bool hasEnded = std::min(firstHealth, secondHealth) <= 1;
    ruling = hasEnded ? rulingAtEnd(firstHealth, secondHealth) : rulingAfterImpossibleMove();
  }
  // Called if the battle can't start.
  void LocalSession_Retreat(runtime::RecordPtr) override { ruling = {.reason = "the referee can't begin"}; }

 private:
  static Ruling rulingAtEnd(unsigned firstHealth, unsigned secondHealth) {
    const std::string health = std::to_string(firstHealth) + " to " + std::to_string(secondHealth);
    const std::string reason = "the board has ended with " + health;
    if (firstHealth == secondHealth) return {.outcome = Ruling::Outcome::draw, .reason = reason};
    const int winner = firstHealth > secondHealth ? 0 : 1;
    return {.outcome = Ruling::Outcome::victory, .reason = reason, .winner = winner};
  }
  Ruling rulingAfterImpossibleMove() const {
    const int cheater = moves_.at(numSent - 1).side;  // who made the latest move
    return {.outcome = Ruling::Outcome::impossibleMove,
            .reason = "move " + std::to_string(numSent) + " can't be played",
            .winner = 1 - cheater};
  }

  const std::vector<LoggedMove> moves_;
  EventCallback sendEvent_;
};

}  // namespace

bridge::Session sessionOf(const Rules& rules, const Record& battle) {
  const Record& players = battle["players"];  // ids, which are also the fields with the players' data
  const Record& first = battle[toText(players[0])];
  const Record& second = battle[toText(players[1])];
  const auto cardsAndLevelsOf = [&](const Record& player) {
    lobby::DeckPreset deck(rules.items);
    deck.deserialize(toText(player["deck"]));
    const auto levels = player["grinds"].get<lobby::DeckPreset::Cards>();  // by card
    return deck.extractGameplayForm(levels);
  };

  bridge::Session session;
  session.gameMode = bridge::mode::REFEREE;
  session.cardDatabase = rules.items.cards_database;
  session.map_filename = toText(battle["snapshot_id"]);
  session.map_setting = toText(battle["snapshot_setting"]);
  session.initial_seed = toUnsigned(battle["seed"]);
  session.turn_timeout = toUnsigned(battle["turn_timeout"]);
  session.first_turn_is_mine = battle["first_turn_player_index"] == 0;

  // "my" is the first player's side, and "enemy" the second one's.
  session.my_hp = toUnsigned(first["hp"]);
  session.enemy_hp = toUnsigned(second["hp"]);
  std::tie(session.my_cards, session.my_grinds) = cardsAndLevelsOf(first);
  std::tie(session.enemy_cards, session.enemy_grinds) = cardsAndLevelsOf(second);
  first["skilled_units"].get_to(session.my_skilled_units);
  second["skilled_units"].get_to(session.enemy_skilled_units);
  first["hand"].get_to(session.my_hand);
  second["hand"].get_to(session.enemy_hand);
  return session;
}

// Returns when the lobby has a ruling, the board has reported an error, or no move was played for long.
static void waitForRuling(runtime::Application& application, runtime::ManualClock& clock,
                          const ReplayingLobby& lobby, const std::string& error) {
  constexpr double step = 250;         // milliseconds; timers advance no further in one turn
  constexpr double patience = 300000;  // milliseconds without a move after which the referee gives up
  double sinceLastMove = 0;
  while (sinceLastMove < patience) {
    const bool isDone = lobby.ruling || !error.empty();
    if (isDone) return;
    const std::size_t sentBefore = lobby.numSent;
    clock.advance(step);
    application.turn();
    const bool wasMoveSent = lobby.numSent != sentBefore;
    if (wasMoveSent) sinceLastMove = 0;
    sinceLastMove += step;
  }
}

// Plays the moves on a board of its own, and returns the result.
static Ruling replayMoves(const Rules& rules, const Record& battle, const std::string& log, int nextMover) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  const bridge::Session session = sessionOf(rules, battle);
  runtime::Application application({.clock = clock, .device = {}, .folder = rules.assets.parent_path()});
  std::string error;                                 // of the board, such as an exception
  application.log.sink = [](const std::string&) {};  // writes no log
  application.errors.handler = [&](const std::string& message) { error = message; };

  // The board isn't shown, so it only needs the map, and no pictures.
  bridge::BattleAssets assets;
  assets.files = std::make_shared<runtime::Assets>(application);
  const auto map = std::make_shared<pugi::xml_document>();
  const std::filesystem::path mapFile = rules.assets / "maps" / (session.map_filename + ".xml");
  map->load_file(mapFile.c_str());  // if there is no such map, the board reports that it can't begin
  assets.files->addXml(session.map_filename, map);

  ReplayingLobby lobby(readMoves(log, nextMover));
  auto board = std::make_unique<host::HostedBattle>(application, lobby, session, assets);
  waitForRuling(application, *clock, lobby, error);
  board.reset();
  application.turn();  // frees what the board has released
  if (!error.empty()) return {.reason = "the referee's board fails: " + error};
  return lobby.ruling.value_or(Ruling{.reason = "the referee's board doesn't come to rest"});
}

Ruling settle(const Rules& rules, const Record& battle, const std::string& log, int nextMover) {
  try {
    return replayMoves(rules, battle, log, nextMover);
  } catch (const std::exception& error) {
    return {.reason = std::string("there is no referee: ") + error.what()};
  }
}

}  // namespace server
