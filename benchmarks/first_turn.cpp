// Measures how long a player waits for the board, the slowest frame of a duel's first turn, and the texture
// memory.
#include <GLES3/gl3.h>
#include <benchmark/benchmark.h>
#include <dlfcn.h>

#include <algorithm>
#include <chrono>
#include <thread>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/game.h"
#include "battle/hud/gui.h"
#include "battle/hud/ui_cards_hub.h"
#include "battle/main.h"
#include "battle/mode.h"
#include "host/sessions.h"
#include "host/willing_lobby.h"
#include "tests/folders.h"

static double textureBytes = 0;

// Replaces the driver's function to count the texture memory, and calls the original.
extern "C" void glTexImage2D(GLenum target, GLint level, GLint inside, GLsizei width, GLsizei height,
                             GLint border, GLenum format, GLenum type, const void* pixels) {
  // RTLD_NEXT finds the next definition of the name after this one in the library search order, so
  // the call doesn't come back here. The static variable keeps the result, so the lookup happens
  // once.
  static auto* const real = reinterpret_cast<decltype(&glTexImage2D)>(dlsym(RTLD_NEXT, "glTexImage2D"));
  // Each call counts four bytes per pixel, whatever the format: a 1024 by 512 picture adds
  // 2,097,152 bytes. Nothing is subtracted when a texture is deleted or filled again.
  textureBytes += 4.0 * width * height;
  real(target, level, inside, width, height, border, format, type, pixels);
}

static void firstTurn(benchmark::State& state) {
  using Clock = std::chrono::steady_clock;
  const auto since = [](Clock::time_point start) {
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
  };
  double untilBoard = 0, worst = 0;
  for (auto _ : state) {
    // Starting from zero in each iteration makes the counter at the end describe one run, the last
    // one.
    textureBytes = 0;
    runtime::Application application(
        {.display = runtime::Application::Display::offscreen, .folder = applicationFolder()});
    application.random.seed(1);
    const bridge::Session session = host::Sessions(application).make();
    host::WillingLobby lobby(application);
    lobby.commandReceived = [](const std::string&, const runtime::Record&) {};
    bridge::BattleAssets assets;
    // Plays one frame and returns how long its work took, without the sleep that fills it up to 16
    // ms. A frame that takes longer doesn't sleep at all.
    const auto turn = [&] {
      const auto start = Clock::now();
      application.turn();
      const double took = since(start);
      std::this_thread::sleep_until(start + std::chrono::milliseconds(16));
      return took;
    };

    const auto start = Clock::now();
    const auto main = std::make_shared<battle::Main>(application, application.stage, lobby, session, assets);
    battle::Game& game = main->game();
    while (!game.gui.side(0).layer) turn();
    // The time until the board includes the sleeps in turn(), because the player waits through
    // them too.
    turn();  // draws the board
    untilBoard += since(start);

    while (game.mode->turnsTotal == 0) turn();
    game.mode->UseCard(*game.scene.unitCells.front());
    double slowest = 0;
    // At 16 ms or more for each frame, this watches at least 4.8 seconds after the card is played.
    for (int frame = 0; frame < 300; ++frame) slowest = std::max(slowest, turn());
    worst += slowest;
    application.destroyLater(main);
  }
  using benchmark::Counter;
  state.counters["board, ms"] = Counter(untilBoard, Counter::kAvgIterations);
  state.counters["slowest frame, ms"] = Counter(worst, Counter::kAvgIterations);
  state.counters["textures, MB"] = textureBytes / 1e6;
}
BENCHMARK(firstTurn)->Iterations(3)->Unit(benchmark::kMillisecond);
