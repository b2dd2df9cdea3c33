// Clans on a large server: a search, the record of a clan with fifty members, and the frame that shows them.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "lobby/screens/screen_claninfo.h"
#include "sample_lobby.h"
#include "server/clan.h"
#include "server/database.h"
#include "server/login_record.h"
#include "server/rules.h"
#include "tests/folders.h"

using runtime::Record;
using server::Database;

namespace {

constexpr int numClans = 10000, numPlayers = 100000, members = 50;

const server::Rules& rules() {
  static const server::Rules rules(applicationFolder() / "assets");
  return rules;
}

std::string playerName(int number) { return "se@player" + std::to_string(number); }

Database& crowded() {
  static Database database(":memory:");
  static const bool filled = [] {
    const Record player = server::modelPlayer(*rules().file, "member");
    database.change([&] {
      for (int i = 0; i < numPlayers; ++i) database.save(Database::Table::players, playerName(i), player);
      for (int i = 0; i < numClans; ++i) {
        Record clan = server::Clan::found("Clan " + std::to_string(i), playerName(0), 0);
        clan["room"] = i % 3;
        for (int m = 0; i == 0 && m < members; ++m) clan["members"][playerName(m * 997)] = {{"deposit", m}};
        database.save(Database::Table::clans, server::Clan::keyOf(clan["tag"].get<std::string>()), clan);
      }
    });
    return true;
  }();
  (void)filled;
  return database;
}

server::Clan clanOf(Database& database, const std::string& key) {
  return {rules().variables, database.find(Database::Table::clans, key).value()};
}

void search(benchmark::State& state) {
  Database& database = crowded();
  for (auto _ : state) {
    for (const std::string& key : database.clansWithRoom(3)) {
      benchmark::DoNotOptimize(clanOf(database, key).describe(database, false).dump());
    }
  }
}
BENCHMARK(search)->Unit(benchmark::kMillisecond);

void fullRecord(benchmark::State& state) {
  Database& database = crowded();
  for (auto _ : state) {
    benchmark::DoNotOptimize(clanOf(database, "CLAN 0").describe(database, true).dump());
  }
}
BENCHMARK(fullRecord)->Unit(benchmark::kMillisecond);

void memberList(benchmark::State& state) {
  runtime::Application application(
      {.display = runtime::Application::Display::offscreen, .folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby::Clan& clan = *lobby.session.user_clan();
  while (clan.members->size() < members) clan.members->push_back(clan.members->back());
  for (auto _ : state) {  // as if it were opened for the first time
    const auto screen = std::make_shared<lobby::Screen_ClanInfo>(lobby.gui);
    screen->fillup(lobby.session, clan, {});
    application.stage.addChild(screen);
    application.turn();
    application.stage.removeChild(*screen);
  }
}
BENCHMARK(memberList)->Unit(benchmark::kMillisecond);

}  // namespace
