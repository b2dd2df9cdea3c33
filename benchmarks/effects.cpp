// Measures a frame with a full board and 12 clouds of 100 particles, without drawing.
#include <benchmark/benchmark.h>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/effects/particle_emitter.h"
#include "battle/main.h"
#include "battle/modes/mode_base.h"
#include "host/sessions.h"
#include "tests/folders.h"
#include "tests/runtime/allocations.h"

namespace {

// A mode in which nobody plays, so that the battle doesn't end during the measurement
struct NobodyPlays : battle::ModeBase {
  using ModeBase::ModeBase;
  // Using a card has no effect, so the board stays as the benchmark filled it.
  void UseCard(battle::Entity&) override {}
};

}  // namespace

static void playClouds(benchmark::State& state) {
  using namespace battle;
  const auto clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application({.clock = clock, .folder = applicationFolder()});
  bridge::Session session = host::Sessions(application).make();
  session.map_filename = "l1_morv_5x5";
  bridge::DetachedLobby lobby;
  bridge::BattleAssets assets;
  const auto main = std::make_shared<Main>(application, application.stage, lobby, session, assets);
  Game& game = main->game();
  const auto turn = [&] {
    clock->advance(1000.0 / 60);
    application.turn();
  };
  while (!game.mode) turn();
  // The new mode is created while the old one is still in place, and the exchange then hands the
  // old one to the application. It is destroyed later, not in the middle of the replacement.
  game.mode->Clear();
  application.destroyLater(
      std::shared_ptr<Mode>(std::exchange(game.mode, std::make_unique<NobodyPlays>(game))));

  // Every cell gets a card of the same unit. The last argument alternates with the cell's id: 6
  // gives 0 and 7 gives 1.
  for (CardCell* cell : game.scene.unitCells) {
    auto* card = game.make<CardObjectUnit>(*game.cards.CARDS_UNITS[0], cell->x, cell->y, cell->id % 2);
    card->TakeCell(*cell);
    game.scene.Add(card, game.scene.unitsContainer);
  }
  // The emitters keep a pointer to this preset, so it must exist for as long as turns are run.
  constexpr EmitterPreset cloud{.name = "cloud",
                                .picture = "ice_piece_",
                                .count = 100,
                                // Nearly endless. Truly endless effects are skipped without a display.
                                .flowTime = 1e12,
                                .life = {10, 60},
                                .spawn = {0, 100},
                                .direction = {0, 359},
                                .speed = {5, 10}};
  // This needs a map with at least 12 unit cells. Together the clouds have 1200 particles.
  for (int i = 0; i < 12; ++i) {
    Play<ParticleEmitter>(
        game, game.scene.unitCells[i]->position(), {},
        [&](ParticleEmitter& emitter) { emitter.preset = &cloud; }, /*pool=*/"cloud");
  }
  // These 600 turns are ten seconds of battle time. They keep the work of starting the clouds out
  // of the measurement.
  for (int i = 0; i < 600; ++i) turn();

  // Only the difference counts, so allocations during the setup don't matter. The counter below
  // divides it by the number of frames: 500 allocations in 100 frames are shown as 5.
  const int before = allocations;
  for (auto _ : state) turn();
  state.counters["allocations"] =
      benchmark::Counter(allocations - before, benchmark::Counter::kAvgIterations);
}
BENCHMARK(playClouds)->Unit(benchmark::kMillisecond);
