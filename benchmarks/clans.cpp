// Measures clans on a large server: a search, the record of a clan with fifty members, and the frame that
// opens its member list.
#include <benchmark/benchmark.h>

#include <nlohmann/json.hpp>

#include "lobby/screens/screen_claninfo.h"
#include "quiet_game.h"
#include "sample_lobby.h"
#include "server/clan.h"
#include "server/clan_description.h"
#include "server/login_record.h"
#include "server/model_players.h"

using runtime::Record;
using server::Database;

namespace {

// The member list uses player numbers up to 49 * 997 = 48853, so `numPlayers` must stay above that
// for every member to have a record.
constexpr int numClans = 10000, numPlayers = 100000, members = 50;

std::string playerName(int number) { return "se@player" + std::to_string(number); }

// Fills the database at the first call only, outside the measured loops. Later benchmarks get the
// same game, so one that changed it would change what the next one measures.
server::Game& crowded() {
  static QuietGame quiet;
  static const bool filled = [] {
    const Record player = server::modelPlayer(*QuietGame::rules().file, "member");
    Database& database = quiet.database;
    // A single transaction covers all 110,000 saves, so they aren't committed one by one.
    database.runTransaction([&] {
      for (int i = 0; i < numPlayers; ++i) database.save(Database::Table::players, playerName(i), player);
      for (int i = 0; i < numClans; ++i) {
        Record clan = server::Clan::newRecord(
            {.tag = "Clan " + std::to_string(i), .leader = playerName(0), .unixMs = 0});
        // The room is set directly, whatever the number of members: clans 0, 1 and 2 get 0, 1 and
        // 2, and clan 3 gets 0 again.
        clan["room"] = i % 3;
        // The test of `i` limits this to the first clan. The factor 997 spreads its members over
        // the players: member 0 is player 0, the leader, and member 2 is player 1994.
        for (int m = 0; i == 0 && m < members; ++m) clan["members"][playerName(m * 997)] = {{"deposit", m}};
        database.save(Database::Table::clans, server::Clan::keyOf(clan["tag"].get<std::string>()), clan);
      }
    });
    return true;
  }();
  (void)filled;
  return quiet.game;
}

// Reads the record anew at each call, so both benchmarks include the database's work.
server::Clan clanOf(server::Game& game, const std::string& key) {
  return {QuietGame::rules().variables, game.database.find(Database::Table::clans, key).value()};
}

void search(benchmark::State& state) {
  server::Game& game = crowded();
  for (auto _ : state) {
    for (const std::string& key : game.database.clansWithRoom(3)) {
      benchmark::DoNotOptimize(
          server::describeClan(game, clanOf(game, key), server::ClanDetail::summary).dump());
    }
  }
}
BENCHMARK(search)->Unit(benchmark::kMillisecond);

void fullRecord(benchmark::State& state) {
  server::Game& game = crowded();
  for (auto _ : state) {
    benchmark::DoNotOptimize(
        server::describeClan(game, clanOf(game, "CLAN 0"), server::ClanDetail::withMembers).dump());
  }
}
BENCHMARK(fullRecord)->Unit(benchmark::kMillisecond);

void memberList(benchmark::State& state) {
  runtime::Application application(
      {.display = runtime::Application::Display::offscreen, .folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  // The loop below repeats the last member until there are 50, so the sample clan needs at least
  // one member to begin with.
  lobby::Clan& clan = *lobby.session.user_clan();
  while (clan.members->size() < members) clan.members->push_back(clan.members->back());
  for (auto _ : state) {  // creates the screen each time, as when it is first opened
    const auto screen = std::make_shared<lobby::Screen_ClanInfo>(lobby.gui);
    screen->fillup(lobby.session, clan, {});
    application.stage.addChild(screen);
    application.turn();
    // Without this, the screens of earlier rounds would stay on the stage and be drawn in each
    // later frame.
    application.stage.removeChild(*screen);
  }
}
BENCHMARK(memberList)->Unit(benchmark::kMillisecond);

}  // namespace
