// Measures how long the first opening of a view keeps the game's own thread busy, in total and in the slowest
// frame, and how much memory the game uses after opening all views and three battles. Other threads do the
// drawing. To count instructions: valgrind --tool=callgrind --toggle-collect='*openingTurn*'
#include <benchmark/benchmark.h>

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>

#include "gui/button.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "lobby/navigator.h"
#include "runtime/keys.h"
#include "server/game_server.h"
#include "tests/folders.h"

namespace {

// The process number keeps two benchmarks that run at once apart. Games within one process share
// the path, so each must remove the folder before the next is created.
const std::filesystem::path folder =
    std::filesystem::temp_directory_path() / ("morvane_first_openings" + std::to_string(getpid()));

// Returns the CPU time of the calling thread in milliseconds, so waiting for other threads adds
// nothing. For example, 2 s and 500,000 ns give 2000.5.
double threadTime() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e6;
}

// Linux gives the resident memory in kB, as in "VmRSS:  204800 kB". `substr(6)` cuts off the
// label, `stod` skips the spaces and stops before the unit, and the division makes it 200. Without
// such a line the result is 0.
double megabytes() {
  std::ifstream status("/proc/self/status");
  for (std::string line; std::getline(status, line);) {
    if (line.starts_with("VmRSS:")) return std::stod(line.substr(6)) / 1024;
  }
  return 0;
}

// This must stay a function of its own, or callgrind would have no name to match. Only `openFirst`
// calls it, so the turns of the login and the setup aren't collected.
[[gnu::noinline]] void openingTurn(runtime::Application& application) { application.turn(); }

// Runs a server and a client in one thread, both driven by `turn`. The constructor returns only
// when the client has loaded and the dialog of the daily bonus has been dealt with, so that it
// doesn't lie over the measured view.
struct Game {
  Game() {
    // The server uses the system's clock and the client a manual one. Starting the latter at the
    // present time makes both agree on the date.
    clock->startedAt = systemClock.unixTime();
    while (client.preloader) turn();
    play(3);
    takeDailyBonus();
    play(1);
  }
  ~Game() { std::filesystem::remove_all(folder); }

  // Closes the dialog of the daily bonus, which opens by itself.
  void takeDailyBonus() {
    const gui::Symbol* dialog = client.frame.modalDialog();
    // Without a dialog there is nothing to close, and the game goes on as it is.
    if (!dialog) return;
    const runtime::Point button = dialog->button("btn_take").globalBounds().center();
    application.stage.press(button);
    // The turn between pressing and releasing lets the application see the button held down for a
    // frame, as with a real press.
    turn();
    application.stage.release(button);
  }

  void turn() {
    // The server has no thread of its own here, so without this call the client would wait for its
    // answers forever.
    server.turn(0);
    application.turn();
    clock->advance(1000 / application.frameRate);
  }
  void play(double seconds) {
    // These are seconds of the manual clock, not real ones. The end is fixed once, and the last
    // turn may pass it by up to a frame.
    for (const double end = clock->milliseconds() + 1000 * seconds; clock->milliseconds() < end;) turn();
  }
  // Opens a view and measures the next 90 frames. By then everything is loaded and has moved to its place.
  void openFirst(const std::function<void(lobby::Client& client)>& open, benchmark::State& state) {
    double slowest = 0, all = 0;
    open(client);
    for (int i = 0; i < 90; ++i) {
      // The server's turn stays outside the timed part, since a player's device wouldn't do that
      // work.
      server.turn(0);
      const double start = threadTime();
      openingTurn(application);
      const double took = threadTime() - start;
      slowest = std::max(slowest, took);
      all += took;
      clock->advance(1000 / application.frameRate);
    }
    state.counters["slowest frame, ms"] = slowest;
    state.counters["in all, ms"] = all;
  }

  const server::Rules rules{applicationFolder() / "assets"};
  runtime::SystemClock systemClock;
  runtime::Log log;
  // Port 0 lets the system choose a free port. The client below learns it from `address()`, so the
  // server must be declared first.
  server::GameServer server{rules, systemClock, log, {.port = 0, .newPlayersModel = "rich"}};
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.display = runtime::Application::Display::offscreen,
                                    .clock = clock,
                                    .folder = applicationFolder(),
                                    .userFolder = folder}};
  lobby::Client client{application, {.server = server.address()}};
};

void battle(lobby::Client& client) {
  // The fixed seed gives the same trial in each run.
  runtime::PRNG chance(1);
  client.battles.bootstrapGameplayModule(lobby::titanTrial(*client.session, chance), {});
}

using Open = void (*)(lobby::Client& client);
// The position in this list is the argument of `opening`, so a new entry is measured without
// further changes. The lambdas capture nothing, which lets them become plain function pointers.
constexpr std::pair<const char*, Open> views[] = {
    {"clan hall", [](lobby::Client& client) { client.navigator.showClanHall(); }},
    {"deck", [](lobby::Client& client) { client.navigator.showDeck(lobby::DeckCategory::UNIT, {}); }},
    {"lottery", [](lobby::Client& client) { client.navigator.showLottery(); }},
    {"game modes", [](lobby::Client& client) { client.navigator.showGameModeSelection(); }},
    {"battle", battle},
    {"world map", [](lobby::Client& client) { client.navigator.showWorldMap(); }},
};

// Measures the memory after opening every view that has a button, and three battles.
void walk(benchmark::State& state) {
  for (auto _ : state) {
    Game game;
    lobby::Navigator& go = game.client.navigator;
    state.counters["after the login, MB"] = megabytes();
    // Gives a view two seconds to load, then leaves it with the back key and waits half a second,
    // so that the next one doesn't open on top of it.
    const auto look = [&](const std::function<void()>& open) {
      open();
      game.play(2);
      game.application.stage.pressKey(runtime::keyBack);
      game.play(0.5);
    };
    for (const auto category : {lobby::DeckCategory::UNIT, lobby::DeckCategory::SUPERUNIT,
                                lobby::DeckCategory::WEAPON, lobby::DeckCategory::SPELL}) {
      look([&] { go.showDeck(category, {}); });
    }
    for (const char* building : {"bld_smith", "bld_arsenal", "bld_alchemylab", "bld_castle"}) {
      look([&] { go.showBuilding(building, {}); });
    }
    look([&] { go.showMine("bld_goldmine"); });
    for (std::uint32_t category = 0; category < 6; ++category) {
      look([&] { go.showShop(static_cast<lobby::ShopItemType>(category), {}); });
    }
    look([&] { go.showBank({}, {}); });
    look([&] { go.showPlayerInfoScreen(game.client.session->user); });
    look([&] { go.showAchievements(game.client.session->user); });
    look([&] { go.showWorldMap(); });
    look([&] { go.showTrophies({}); });
    // These are data members that can be called, not methods, or their addresses couldn't be taken
    // this way. The list only accepts members of one type that need no arguments.
    for (auto* open : {&go.showLibrary, &go.showLottery, &go.showClanHall, &go.showClanManagement,
                       &go.showClanWarsList, &go.showSettings, &go.showMailbox, &go.showChat, &go.showRanking,
                       &go.showReferralProgram, &go.showSecretChest, &go.showWarlock, &go.showGoblins,
                       &go.showGameModeSelection, &go.showPortal, &go.showArena}) {
      look(*open);
    }
    // The three trials share one generator, so changing their order may change the battles.
    runtime::PRNG chance(1);
    for (auto* trial : {lobby::titanTrial, lobby::mortalTrial, lobby::powerTrial}) {
      game.client.battles.bootstrapGameplayModule(trial(*game.client.session, chance), {});
      game.play(8);
      game.client.battles.stop();
      game.play(2);
    }
    // Gives the game time to release what it frees with a delay, before the memory is read.
    game.play(20);
    state.counters["after the walk, MB"] = megabytes();
  }
}
BENCHMARK(walk)->Iterations(1)->Unit(benchmark::kMillisecond);

void opening(benchmark::State& state) {
  const auto& [name, open] = views[state.range(0)];
  state.SetLabel(name);
  for (auto _ : state) {
    // A new game for each view keeps it from profiting from what the client loaded for another.
    Game game;
    game.openFirst(open, state);
  }
}
// `DenseRange` includes its upper end, hence the subtraction: six views have the arguments 0 to 5.
BENCHMARK(opening)->DenseRange(0, std::size(views) - 1)->Iterations(1)->Unit(benchmark::kMillisecond);

}  // namespace
