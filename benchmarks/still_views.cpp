// Measures a view while the player only looks at it, and while the player moves something: CPU time and
// frames drawn for each second of play, and how much a frame paints on average and at most. Painted areas are
// measured in screens: a picture that fills the screen adds 1.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>
#include <ctime>
#include <filesystem>
#include <functional>
#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "gui/button.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/dungeon_run.h"
#include "lobby/battles/trials.h"
#include "lobby/client.h"
#include "lobby/navigator.h"
#include "painted_pixels.h"
#include "runtime/keys.h"
#include "server/game_server.h"
#include "tests/folders.h"

namespace {

// Each benchmark builds a Game, which runs a server and an offscreen client in this process and
// steps both by hand, frame by frame. The client's clock is manual, so a second of play takes only
// as long as its frames need. After opening a view and letting it settle, play measures processor
// time and frames in the benchmark loop, then painted areas in a separate pass through the globals
// countsPixels and paintedPixels. The user folder named here is shared by all these games, and
// each removes it at its end.
const std::filesystem::path folder = std::filesystem::temp_directory_path() / "morvane_still_views";

// Returns milliseconds used by all threads of the process, so the server's work counts too, but
// waiting doesn't. For example, 2 s and 500,000,000 ns give 2500.
double processorTime() {
  timespec time{};
  clock_gettime(CLOCK_PROCESS_CPUTIME_ID, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e6;
}

struct Game {
  Game(int width, int height) : width(width), height(height) {
    // The server runs on the system clock and the client on the manual one, so the client's must
    // be given the current time before the first turn.
    clock->startedAt = systemClock.unixTime();
    while (client.preloader) turn();
    // Gives the dialog time to open; the second of play after the click lets it close.
    play(2);
    takeDailyBonus();
    play(1);
  }
  ~Game() { std::filesystem::remove_all(folder); }

  // Closes the dialog of the daily bonus, which opens by itself.
  void takeDailyBonus() {
    const gui::Symbol* dialog = client.frame.modalDialog();
    if (!dialog) return;
    // The point is computed once, because the dialog may be gone by the release, which comes a
    // frame after the press.
    const runtime::Point button = dialog->button("btn_take").globalBounds().center();
    application.stage.press(button);
    turn();
    application.stage.release(button);
  }

  // Input comes first, so the same frame reacts to it. The clock moves last, by one frame: 20 ms
  // at 50 frames a second.
  void turn() {
    if (playerInput) playerInput(*this);
    server.turn(0);
    application.turn();
    clock->advance(1000 / application.frameRate);
  }
  void play(double seconds) {
    // The end is fixed at the start, and whole frames are played until it is reached. Zero seconds
    // play no frame.
    for (const double end = clock->milliseconds() + 1000 * seconds; clock->milliseconds() < end;) turn();
  }

  const int width, height;
  std::function<void(Game& game)> playerInput;  // called in each frame
  const server::Rules rules{applicationFolder() / "assets"};
  runtime::SystemClock systemClock;
  runtime::Log log;
  // Port 0 lets the system pick a free port, so the client must ask the server for its address.
  // Members are initialised in the order declared, so the server has to stay above the client, and
  // the rules, clocks and log above whatever uses them.
  server::GameServer server{rules, systemClock, log, {.port = 0, .newPlayersModel = "rich"}};
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.display = runtime::Application::Display::offscreen,
                                    .width = width,
                                    .height = height,
                                    .clock = clock,
                                    .folder = applicationFolder(),
                                    .userFolder = folder}};
  lobby::Client client{application, {.server = server.address()}};
};

void play(benchmark::State& state, const std::function<void(Game& game)>& open,
          const std::function<void(Game& game)>& hand, double seconds) {
  Game game(static_cast<int>(state.range(0)), static_cast<int>(state.range(1)));
  open(game);
  game.play(seconds);
  // Set only after the view has settled. The extra second of input keeps its beginning, such as
  // the first press of a drag, out of the measurement.
  game.playerInput = hand;
  game.play(hand ? 1 : 0);
  const int before = game.application.framesDrawn();
  const double start = processorTime();
  // One iteration is one second of play, so dividing by the iterations gives values per second.
  for (auto _ : state) game.play(1);
  const auto rounds = static_cast<double>(state.iterations());
  state.counters["processor, ms"] = (processorTime() - start) / rounds;
  state.counters["frames"] = (game.application.framesDrawn() - before) / rounds;

  double most = 0, all = 0;
  const int counted = game.application.framesDrawn();
  // Areas are counted in a pass of their own, so that counting doesn't add to the processor time
  // above.
  countsPixels = true;
  for (const double end = game.clock->milliseconds() + 2000; game.clock->milliseconds() < end;) {
    // Reset before each turn, so that the maximum is that of a single turn.
    paintedPixels = 0;
    game.turn();
    all += paintedPixels;
    most = std::max(most, paintedPixels);
  }
  countsPixels = false;
  const double screen = double(game.width) * game.height;
  // Divides by frames drawn, not by turns. With 1280x720, 1,843,200 pixels painted in two drawn
  // frames give 1 screen. A still view may draw nothing, hence the minimum of 1.
  state.counters["screens"] = all / screen / std::max(1, game.application.framesDrawn() - counted);
  state.counters["at most"] = most / screen;
}
void look(benchmark::State& state, const std::function<void(Game& game)>& open, double seconds = 5) {
  // The empty function means no input, so play also skips the extra second.
  play(state, open, {}, seconds);
}

// Opens a duel on a medium-sized board in the given land. The player begins, and has half an hour for the
// first turn.
auto battleIn(const char* land) {
  return [land](Game& game) {
    lobby::Client& client = game.client;
    // A fixed seed gives each run the same random numbers.
    runtime::PRNG chance(1);
    // A trial supplies the complete battle data; only kind, board and land are then replaced.
    lobby::BattleData data = lobby::mortalTrial(*client.session, chance);
    data.kind = lobby::BattleKind::BOSSDUEL;
    data.board = "l1_morv_4x4";
    data.setting = land;
    client.battles.bootstrapGameplayModule(std::move(data), {});
  };
}
void trial(Game& game) {
  runtime::PRNG chance(1);
  game.client.battles.bootstrapGameplayModule(lobby::mortalTrial(*game.client.session, chance), {});
}
void choiceOfHero(Game& game) {
  game.client.battles.bootstrapGameplayModule(
      lobby::dungeonRun(*game.client.session, lobby::DungeonEntry(runtime::Record({{"difficulty", 1}}))), {});
}
void homeAgain(Game& game) {
  game.client.navigator.showRanking();
  // Lets the ranking open fully before it is left, so that the home screen is measured after a
  // return.
  game.play(3);
  game.client.frame.leaveScreen();
}
void worldMap(Game& game) { game.client.navigator.showWorldMap(); }

// Drags back and forth across most of the stage, each way within a second.
void drag(Game& game) {
  // In two seconds, way runs from 0 to 2 and share from 1 to 0 and back. At 0 s the place is at
  // 80% of the width and 60% of the height, at 0.5 s in the middle, at 1 s at 20% and 40%.
  const double way = std::fmod(game.clock->milliseconds() / 1000, 2), share = std::abs(way - 1);
  const runtime::Point place{game.width * (0.2 + 0.6 * share), game.height * (0.4 + 0.2 * share)};
  runtime::Stage& stage = game.application.stage;
  // Only the first call presses. The touch is never released, so later calls move it.
  stage.touches().empty() ? stage.press(place) : stage.move(place);
}
// Moves the mouse in each frame, as players do while they think.
void hover(Game& game) { game.application.stage.move({game.width / 2., game.height * 0.1}); }

void onTwoScreens(benchmark::internal::Benchmark* benchmark) {
  // With a fixed number of iterations, the library needn't repeat the long setup to find one.
  benchmark->Args({1280, 720})->Args({2400, 1080})->Iterations(5)->Unit(benchmark::kMillisecond);
}
// Opens nothing, because a new Game is already at home.
BENCHMARK_CAPTURE(look, home, [](Game&) {})->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, homeAgain, homeAgain, 4)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, worldMap, worldMap)->Apply(onTwoScreens);
// Waits 35 seconds instead of 5, to measure the map after it has been left alone for longer.
BENCHMARK_CAPTURE(look, worldMapUntouched, worldMap, 35)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, trial, trial, 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, battleOnEarth, battleIn("earth"), 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, battleOnWater, battleIn("water"), 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, battleInFire, battleIn("fire"), 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, battleInAir, battleIn("air"), 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(look, choiceOfHero, choiceOfHero, 30)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(play, worldMapDragged, worldMap, drag, 5)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(play, battleOnEarth, battleIn("earth"), hover, 10)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(play, battleOnWater, battleIn("water"), hover, 10)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(play, battleInFire, battleIn("fire"), hover, 10)->Apply(onTwoScreens);
BENCHMARK_CAPTURE(play, battleInAir, battleIn("air"), hover, 10)->Apply(onTwoScreens);

}  // namespace
