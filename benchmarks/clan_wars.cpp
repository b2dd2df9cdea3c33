// Measures a clan war of five against five players. Targets: 1 ms for the end of a turn, 5 ms and 20 KB for
// fetching a whole war, and nearly nothing for a thousand wars between their turns.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "quiet_game.h"
#include "server/first_clans.h"
#include "server/login_record.h"
#include "server/model_players.h"

using runtime::Record;
using server::Database;

namespace {

// A war between the clan WOLVES, with a player and four bots, and a clan of five bots
struct War : QuietGame {
  std::string id;

  War() {
    clock.startedAt = 1.7e12;
    server::beginClans(rules(), database, clock.unixTime());
    Record player = server::modelPlayer(*rules().file, "rich");
    player["user"]["reg_date"] = clock.unixTime();
    database.save(Database::Table::players, "se@anna", player);
    game.runTransaction([&] {
      server::Player& anna = game.player("se@anna");
      joinInitialClan(game, anna);
      game.wars.enlist(anna, *anna.clan());
    });
    pass(rules().number("rules.clanwar.enemy_after"));
    id = database.find(Database::Table::players, "se@anna").value()["user"]["clanwar_id"];
  }
  void pass(double seconds) {
    clock.advance(seconds * 1000);
    game.wars.continueDueWars();
  }
  Record record() { return database.find(Database::Table::wars, id).value(); }
};

void endOfTurn(benchmark::State& state) {
  const Record record = War().record();
  for (auto _ : state) {
    server::ClanWar war(War::rules(), record);
    war.endTurn();
    for (std::size_t i = 0; i < war.fighters().size(); ++i) war.playFor(i);
    benchmark::DoNotOptimize(war.record().dump());
  }
}
BENCHMARK(endOfTurn)->Unit(benchmark::kMillisecond);

void fetchWholeWar(benchmark::State& state) {
  War war;
  war.pass(War::rules().number("rules.clanwar.turns") * War::rules().number("rules.clanwar.turn_seconds"));
  std::string answer;
  for (auto _ : state) {
    war.game.runTransaction([&] { answer = war.game.wars.loadAndSettle(war.id).describe(0).dump(); });
  }
  state.counters["bytes"] = static_cast<double>(answer.size());
  state.counters["turns"] = war.record()["snapshot"]["turn"].get<double>();
}
BENCHMARK(fetchWholeWar)->Unit(benchmark::kMillisecond);

void thousandWarsBetweenTurns(benchmark::State& state) {
  War war;
  Record record = war.record();
  for (int i = 0; i < 1000; ++i) {
    record["id"] = "war " + std::to_string(i);
    war.database.save(Database::Table::wars, record["id"], record);
  }
  war.game.wars.scheduleSavedWars();
  war.game.wars.continueDueWars();
  for (auto _ : state) war.game.wars.continueDueWars();
}
BENCHMARK(thousandWarsBetweenTurns)->Unit(benchmark::kNanosecond);

}  // namespace
