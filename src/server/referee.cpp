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

// Reads from the last move to the first: the log doesn't say which moves have ended a turn, only who moved
// next.
std::vector<LoggedMove> readMoves(const std::string& log, int mover) {
  std::vector<LoggedMove> moves;
  const std::vector<std::string> entries = runtime::split(log, ";");
  for (const std::string& entry : entries | std::views::reverse) {
    if (entry.empty()) continue;
    std::vector<std::string> fields = runtime::split(entry, ",");
    fields.resize(7);  // turn, side, event, card, its place in the hand, cell, drawn card; a pass has no cell
    const auto number = [&](std::size_t i) { return toInteger(std::string_view(fields[i])); };
    const int side = number(1);
    bridge::EnemyTurn move;
    move.enemy_turn_is_over = side != std::exchange(mover, side);
    if (fields[2] == "pass") {
      move.pass_card_id = fields[3];
      move.pass_card_index = number(4);
      move.fetched_card_id = fields[5];
    } else {
      move.card_id = fields[3];
      move.card_index = number(4);
      move.cell_id = number(5);
      move.fetched_card_id = fields[6];
    }
    moves.push_back({side, fields[2] == "skip" ? bridge::Event(bridge::EnemySkip{}) : move});
  }
  std::ranges::reverse(moves);
  return moves;
}

namespace {

// Sends the board one move after the other, and receives the result.
class ReplayingLobby : public bridge::DetachedLobby {
 public:
  explicit ReplayingLobby(std::vector<LoggedMove> moves) : moves_(std::move(moves)) {}

  std::optional<Ruling> ruling;
  std::size_t played = 0;

  bool isEmulation() const override { return false; }
  void LoadingProcess_OnFinish(EventCallback events) override { events_ = std::move(events); }
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override {
    if (played == moves_.size()) {
      ruling = {.reason = "the board goes on", .goesOn = true};
    } else {
      events_(moves_[played++].event);
    }
  }
  void MultiplayerPvPSession_CheckEndgameState(unsigned first, unsigned second, AnswerCallback) override {
    // A board that has ended never has more than 1 health on both sides. If both have more, a move couldn't
    // be played.
    if (std::min(first, second) > 1) {
      const int cheat = moves_[played - 1].side;
      ruling = {.reason = "move " + std::to_string(played) + " can't be played", .winner = 1 - cheat};
    } else {
      ruling = {.reason =
                    "the board has ended with " + std::to_string(first) + " to " + std::to_string(second)};
      if (first != second) ruling->winner = first > second ? 0 : 1;
      ruling->isDraw = first == second;
      ruling->hasEnded = true;
    }
  }
  void LocalSession_Retreat(runtime::RecordPtr) override { ruling = {.reason = "the referee can't begin"}; }

 private:
  const std::vector<LoggedMove> moves_;
  EventCallback events_;
};

}  // namespace

bridge::Session sessionOf(const Rules& rules, const Record& battle) {
  const auto& players = battle["players"];
  const Record &one = battle[toText(players[0])], &two = battle[toText(players[1])];
  const auto cardsOf = [&](const Record& player) {
    lobby::DeckPreset deck(rules.items);
    deck.deserialize(toText(player["deck"]));
    return deck.extractGameplayForm(player["grinds"].get<lobby::DeckPreset::Cards>());
  };
  bridge::Session session;
  session.gameMode = bridge::mode::REFEREE;
  session.cardDatabase = rules.items.cards_database;
  session.map_filename = toText(battle["snapshot_id"]);
  session.map_setting = toText(battle["snapshot_setting"]);
  session.initial_seed = toUnsigned(battle["seed"]);
  session.turn_timeout = toUnsigned(battle["turn_timeout"]);
  session.first_turn_is_mine = battle["first_turn_player_index"] == 0;
  session.my_hp = toUnsigned(one["hp"]);
  session.enemy_hp = toUnsigned(two["hp"]);
  std::tie(session.my_cards, session.my_grinds) = cardsOf(one);
  std::tie(session.enemy_cards, session.enemy_grinds) = cardsOf(two);
  one["skilled_units"].get_to(session.my_skilled_units);
  two["skilled_units"].get_to(session.enemy_skilled_units);
  one["hand"].get_to(session.my_hand);
  two["hand"].get_to(session.enemy_hand);
  return session;
}

static Ruling playAgain(const Rules& rules, const Record& battle, const std::string& log, int mover) {
  constexpr double step = 250, patience = 300000;  // milliseconds; timers advance no further in one turn
  const auto clock = std::make_shared<runtime::ManualClock>();
  const bridge::Session session = sessionOf(rules, battle);
  runtime::Application application({.clock = clock, .device = {}, .folder = rules.assets.parent_path()});
  std::string error;
  application.log.sink = [](const std::string&) {};
  application.errors.handler = [&](const std::string& message) { error = message; };

  // The board isn't shown, so it only needs the map.
  bridge::BattleAssets assets{std::make_shared<runtime::Assets>(application), {}, {}};
  const auto map = std::make_shared<pugi::xml_document>();
  map->load_file((rules.assets / "maps" / (session.map_filename + ".xml")).c_str());
  assets.files->addXml(session.map_filename, map);

  ReplayingLobby table(readMoves(log, mover));
  {
    const host::HostedBattle board(application, table, session, assets);
    std::size_t played = 0;
    for (double since = 0; !table.ruling && error.empty() && since < patience; since += step) {
      clock->advance(step);
      application.turn();
      if (std::exchange(played, table.played) != table.played) since = 0;
    }
  }
  application.turn();  // frees what the board has released
  if (!error.empty()) return {.reason = "the referee's board fails: " + error};
  return table.ruling.value_or(Ruling{.reason = "the referee's board doesn't come to rest"});
}

Ruling settle(const Rules& rules, const Record& battle, const std::string& log, int mover) {
  try {
    return playAgain(rules, battle, log, mover);
  } catch (const std::exception& error) {
    return {.reason = std::string("there is no referee: ") + error.what()};
  }
}

}  // namespace server
