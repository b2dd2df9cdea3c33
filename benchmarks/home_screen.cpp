// Measures the rich player's home screen in frames in which nothing changes, and how long each view of the
// lobby takes to open for the first time.
#include <benchmark/benchmark.h>

#include <chrono>

#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_trophies.h"
#include "sample_lobby.h"
#include "tests/folders.h"
#include "tests/runtime/allocations.h"

namespace {

void homeScreen(benchmark::State& state) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  for (const char* view : {"panel_lobby_top", "screen_lobby"}) lobby.show(view);
  lobby::Panel_LobbyTop& panel = lobby.screens.get<lobby::Panel_LobbyTop>();
  lobby::Screen_Lobby& screen = lobby.screens.get<lobby::Screen_Lobby>();
  // Fills the panel and the screen again from the same unchanged session, so any work done here is
  // repeated work.
  const auto tick = [&] {
    panel.fillup(lobby.session);
    panel.fillupPlayerBlock(lobby.session.user);
    screen.update(lobby.session, false);
  };
  // The first pass runs before the allocations are noted, so that whatever is created only once
  // doesn't count as a cost of a quiet frame.
  tick();
  const int before = allocations;
  for (auto _ : state) tick();
  state.counters["allocations"] = double(allocations - before) / double(state.iterations());
}
BENCHMARK(homeScreen)->Unit(benchmark::kMicrosecond);

// Measures updating the screens of a working mine and of as many locked chests as possible.
void kingdomScreens(benchmark::State& state) {
  runtime::Application application({.folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  lobby::User& user = lobby.session.user;
  // The end times lie ahead of the lobby's clock, so that the mine and the chests are still
  // waiting while they are measured.
  const double later = lobby.session.clock.now() + 1e4;
  // The item has to be in the inventory before the next line, which looks it up and writes through
  // the result.
  user.putGenericItem(std::make_unique<lobby::InventoryItem>(*lobby.session.items.find("warehouse_slot")));
  user.inventoryGenericItem("warehouse_slot")->amount = 10;
  for (const std::string& place : lobby.session.items.trophies) {
    // A trophy that the player already has is kept, and a chest is created only for an empty
    // place. Both kinds then get the same end time, so every place shows a running timer.
    if (!user.inventoryTrophy(place)) {
      auto chest = std::make_unique<lobby::InventoryTrophy>(
          *lobby.session.items.find<lobby::InventoryTrophySKU>(place));
      chest->chest_type = "BIG";
      user.putTrophy(std::move(chest));
    }
    user.inventoryTrophy(place)->timer_end_time = later;
  }
  // The cast to a reference throws std::bad_cast if the building isn't a mine, so the benchmark
  // can't silently measure the wrong thing.
  dynamic_cast<lobby::InventoryBuildingMine&>(*user.inventoryBuilding("bld_goldmine")).startRegen(later);
  for (const char* view : {"screen_mine", "screen_trophies"}) lobby.show(view);
  for (auto _ : state) {
    lobby.screens.get<lobby::Screen_Mine>().update(lobby.session);
    lobby.screens.get<lobby::Screen_Trophies>().update(lobby.session);
  }
}
BENCHMARK(kingdomScreens)->Unit(benchmark::kMicrosecond);

void firstOpening(benchmark::State& state) {
  for (auto _ : state) {
    // A new application and lobby are needed in each iteration, because a view can be opened for
    // the first time only once in a lobby.
    runtime::Application application({.folder = applicationFolder()});
    SampleLobby lobby(application, core::Language::english);
    for (const std::string& name : lobby.names()) {
      const auto start = std::chrono::steady_clock::now();
      lobby.show(name);
      const std::chrono::duration<double, std::milli> time = std::chrono::steady_clock::now() - start;
      state.counters[name + " ms"] = time.count();
    }
  }
}
BENCHMARK(firstOpening)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
