// Measures changing the shop's category, a frame of the spinning lottery wheel without drawing, and booking
// and delivering a payment while 100,000 others are stored.
#include <benchmark/benchmark.h>
#include <unistd.h>

#include <filesystem>
#include <nlohmann/json.hpp>

#include "lobby/screens/dialog_lottery.h"
#include "lobby/screens/screen_shop.h"
#include "sample_lobby.h"
#include "server/game.h"
#include "server/store.h"
#include "tests/folders.h"

namespace {

// Each of the three benchmarks builds its own fixture before its timing loop, so setup isn't
// timed. The first two show a screen in a sample lobby and drive it directly; the last needs only
// rules, a database file and a server game.
void categoryChanges(benchmark::State& state) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby.show("screen_shop");
  lobby::Screen_Shop& shop = lobby.screens.get<lobby::Screen_Shop>();
  const lobby::AllItemsDatabase& items = lobby.session.items;
  for (auto _ : state) {
    // One iteration makes two changes, so the reported time is for the pair.
    shop.activateCategory(lobby::ShopItemType::CATEGORY_BOOSTERS, items.boosters);
    shop.activateCategory(lobby::ShopItemType::CATEGORY_CHESTS, items.chests);
  }
}
BENCHMARK(categoryChanges)->Unit(benchmark::kMicrosecond);

void wheelFrame(benchmark::State& state) {
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.clock = clock, .folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby.show("screen_lottery");
  lobby::Dialog_Lottery& lottery = lobby.screens.get<lobby::Dialog_Lottery>();
  bool runs = false;
  int spins = 0;
  for (auto _ : state) {
    if (!runs) {
      ++spins;
      // Set before the launch, so that a callback that comes at once isn't overwritten.
      runs = true;
      lottery.launchSelectionAnim("tome", [&] { runs = false; });
    }
    // The manual clock moves 16 ms per iteration, about 60 frames a second, however long the frame
    // really took.
    clock->advance(16);
    lobby.loop.frame();
  }
  state.counters["spins"] = spins;
}
BENCHMARK(wheelFrame)->Unit(benchmark::kMicrosecond);

void payment(benchmark::State& state) {
  const std::filesystem::path file = applicationFolder() / ("payments." + std::to_string(getpid()) + ".db");
  // A shared_ptr calls its deleter even for a null pointer. Declared before the database, it is
  // destroyed after it, so the files go once the database is closed.
  const std::shared_ptr<void> end(nullptr, [&](void*) {
    for (const char* part : {"", "-wal", "-shm"}) std::filesystem::remove(file.string() + part);
  });
  const server::Rules rules(applicationFolder() / "assets");
  server::Database database(file.string());
  runtime::SystemClock clock;
  runtime::Log log;
  runtime::Errors errors(log);
  runtime::Timers timers(clock, errors);
  server::Game game(rules, database, clock, timers, {.limited = log, .full = log}, {});
  // One transaction for all rows spares a commit for each.
  database.runTransaction([&] {
    database.save(server::Database::Table::players, "se@anna",
                  {{"user", {{"reg_date", 0}}}, {"session", {{"next_day_time_ms", 1e15}}}});
    for (int i = 0; i < 100000; ++i) {
      // The prefix keeps these ids apart from the plain numbers booked below.
      database.save(server::Database::Table::payments, "old" + std::to_string(i), {{"player", "se@anna"}});
    }
  });
  int number = 0;
  for (auto _ : state) {
    const std::string id = std::to_string(++number);
    // Only the booking runs inside durably; the two steps after it are ordinary transactions.
    database.durably([&] {
      game.runTransaction([&] {
        server::bookPayment(game, {{"id", id}, {"product", "emeralds.3"}, {"payload", "se;anna;USD;0"}});
      });
    });
    game.runTransaction([&] { server::nextGoods(game, game.player("se@anna")); });
    game.runTransaction([&] { server::confirmGoods(game, game.player("se@anna"), id); });
  }
}
BENCHMARK(payment)->Unit(benchmark::kMillisecond);

}  // namespace
