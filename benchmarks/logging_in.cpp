// Measures both halves of a login: the server packs the player's own data, which should take 0.5 ms, and the
// lobby creates its session from them.
#include <benchmark/benchmark.h>

#include <fstream>
#include <nlohmann/json.hpp>

#include "lobby/data/game_session.h"
#include "server/login_record.h"
#include "server/model_players.h"
#include "tests/folders.h"

namespace {

void ownData(benchmark::State& state) {
  // Reading the file, building the player and packing the configuration happen before the loop, so
  // that only the packing of the login record is timed.
  const auto file = runtime::Record::parse(std::ifstream(applicationFolder() / "assets/data/server.json"));
  const runtime::Record player = server::modelPlayer(file, "rich");
  const std::string config = server::packConfig(file);
  for (auto _ : state)
    benchmark::DoNotOptimize(server::packedLoginRecord(file, player, "se@rich", 1.7e12, config));
}
BENCHMARK(ownData)->Unit(benchmark::kMillisecond);

void richLogin(benchmark::State& state) {
  const auto file = runtime::Record::parse(std::ifstream(applicationFolder() / "assets/data/server.json"));
  const runtime::SystemClock device;
  // The record is packed once with the device's current time, and every session is created from
  // the same one.
  const runtime::Record record = server::packedLoginRecord(file, server::modelPlayer(file, "rich"), "se@rich",
                                                           device.unixTime(), server::packConfig(file));
  const core::Language language(core::Language::english);
  // The items, the clock, the news and the log outlive the sessions, which take them as arguments.
  // Loading the card database is therefore not part of the measured time.
  lobby::AllItemsDatabase items(bridge::loadCardDatabase(applicationFolder() / "assets/data/cards.json"));
  const core::GameClock clock;
  lobby::PlayerNews news;
  runtime::Log log;
  for (auto _ : state) {
    // The session is created anew each time, so init() never meets data from an earlier login. Its
    // destruction at the end of the iteration is timed too.
    lobby::GameSession session(clock, language, items, news, log, device);
    session.init(record);
  }
}
BENCHMARK(richLogin)->Unit(benchmark::kMillisecond);

}  // namespace
