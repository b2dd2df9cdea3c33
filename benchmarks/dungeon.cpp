// Measures how much faster than real time the dungeon runs without a window, and drawing its fullest room
// compared with a full board of a duel, by Mesa's software driver.
#include <GLES3/gl3.h>
#include <benchmark/benchmark.h>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/dungeon/mode_dungeon.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/hud/gui.h"
#include "battle/main.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "runs.h"
#include "tests/folders.h"

namespace {

// Each round plays another seed, counting from 1, so the average covers different runs and not one
// run repeated.
void playRuns(benchmark::State& state) {
  const duel::Library library(applicationFolder());
  double seconds = 0;
  std::uint64_t seed = 1;
  for (auto _ : state) seconds += crawl::playRun(library, seed++, crawl::Style::sensible, {}).seconds;
  // The rate divides the game's seconds by the measured time: 600 seconds played in 2 seconds give
  // 300.
  state.counters["times_real_time"] = benchmark::Counter(seconds, benchmark::Counter::kIsRate);
}
// The fixed number of rounds means that seeds 1 to 200 are played each time, which keeps results
// comparable.
BENCHMARK(playRuns)->Unit(benchmark::kMillisecond)->Iterations(200);

// A battle that is drawn
struct Table {
  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.display = runtime::Application::Display::offscreen,
                                    .width = 1280,
                                    .height = 720,
                                    .clock = clock,
                                    .folder = applicationFolder()}};
  host::Sessions sessions{application};
  bridge::Session session;
  host::WillingLobby lobby{application};
  bridge::BattleAssets assets;
  std::unique_ptr<battle::Main> main;

  // `session` can be made here because `sessions` is declared before it. The lobby's commands are
  // ignored, since `start` watches the mode itself.
  explicit Table(const char* mode) : session(sessions.make(mode)) {
    lobby.commandReceived = [](auto&, auto&) {};
  }
  // The mode may not exist yet after the battle is created, so the loop checks the pointer before
  // it reads `isStarted`. Changes to the session must come before this call.
  battle::Game& start() {
    main = std::make_unique<battle::Main>(application, application.stage, lobby, session, assets);
    while (!main->game().mode || !main->game().mode->isStarted) turn();
    return main->game();
  }
  void turn() {
    clock->advance(1000.0 / 60);
    application.turn();
  }
  // Call this last: it destroys the battle, so references to the game or its cards are invalid
  // afterwards. The 120 unmeasured frames are two seconds of battle time.
  void measure(benchmark::State& state) {
    for (int frame = 0; frame < 120; ++frame) turn();  // uploads pictures and compiles shaders
    for (auto _ : state) {
      turn();
      std::uint32_t pixel = 0;
      glReadPixels(0, 0, 1, 1, GL_RGBA, GL_UNSIGNED_BYTE, &pixel);  // waits until it is drawn
    }
    main.reset();
    turn();
  }
};

void drawAFullBoard(benchmark::State& state) {
  Table table("practice");
  table.session.map_filename = "l1_morv_5x5";
  battle::Game& game = table.start();
  // Cells that already hold a card keep it. The others get the unit whose index is the cell's id,
  // so the cards differ, and the list of units must be longer than the highest id.
  for (battle::CardCell* cell : game.scene.unitCells) {
    if (cell->childCard) continue;
    auto* card = game.make<battle::CardObjectUnit>(*game.cards.CARDS_UNITS[cell->id], cell->x, cell->y, 1);
    card->TakeCell(*cell);
    game.scene.Add(card, game.scene.unitsContainer);
  }
  table.measure(state);
}
BENCHMARK(drawAFullBoard)->Unit(benchmark::kMillisecond)->Iterations(200);

void drawTheFullestRoom(benchmark::State& state) {
  Table table("dungeon");
  // Starting in this room avoids having to play through others to reach it.
  table.session.dungeonConfig = runtime::share({{"first_room", "dung_9"}});
  battle::Game& game = table.start();
  // The cast to a reference throws if the session started another mode, so the wrong scene can't
  // be measured unnoticed.
  dynamic_cast<battle::ModeDungeon&>(*game.mode).ChooseHero(0);
  game.gui.CloseWindow<battle::WindowDungeonCardSelect>();
  table.measure(state);
}
BENCHMARK(drawTheFullestRoom)->Unit(benchmark::kMillisecond)->Iterations(200);

}  // namespace
