// Measures how long the battle takes to resolve a full board of units with skills, none of which applies.
#include <benchmark/benchmark.h>

#include "battle/board/scene.h"
#include "battle/cards/card_cell.h"
#include "battle/cards/card_object_unit.h"
#include "battle/modes/mode_base.h"
#include "battle/user.h"
#include "scenario.h"
#include "tests/folders.h"
#include "tests/runtime/allocations.h"

static void resolve(benchmark::State& state) {
  using namespace battle;
  // A mode that does nothing once the resolving has ended, except to count it. The count lets the
  // benchmark see that a pass was completed.
  struct OnlyResolves : ModeBase {
    using ModeBase::ModeBase;
    void UseCard(Entity&) override {}
    void EndCalcs() override { ++passes; }
    int passes = 0;
  };
  const duel::Library library(applicationFolder());
  const duel::Record scenario = {{"session", {{"map", "l1_morv_5x5"}}}};
  duel::Arena arena(library, duel::sessionOf(scenario, library));
  duel::Player player(arena, scenario);
  player.begin();
  Game& game = arena.game();
  game.mode = std::make_unique<OnlyResolves>(game);

  // All cards have equal values in their corners, so that no unit beats another. The cells alternate between
  // both players.
  const char* const cards[] = {"c_red_monk",      "c_blue_valkyrie",  "c_green_spriggan", "c_yellow_vampire",
                               "c_red_mekka",     "c_green_minotaur", "c_red_cerberus",   "c_blue_unicorn",
                               "c_green_kentaur", "c_red_executor",   "c_red_phoenix",    "c_green_sentinel",
                               "c_yellow_viking"};
  for (CardCell* cell : game.scene.unitCells) {
    // Neighbouring cells differ by one step in x or y, so their sums alternate between odd and
    // even, as on a chessboard. The absolute value keeps the side at 0 or 1, since -3 % 2 would be
    // -1.
    const int side = std::abs(std::lround((cell->x + cell->y) / Game::MORV_SIZE)) % 2;
    for (User* owner : {&game.user, &game.enemy}) {
      // Both players get the skill of this cell's card, whichever side its unit is on. The cell's
      // id is also the index into the list, so it must be below 13.
      owner->ImproveCards(owner->grinds(), /*skilledUnits=*/{cards[cell->id]});
    }
    auto* unit = game.make<CardObjectUnit>(*game.cards.find(cards[cell->id]), cell->x, cell->y, side);
    unit->CacheParams({5, 5, 5, 5});
    unit->TakeCell(*cell);
    game.scene.Add(unit, game.scene.unitsContainer);
  }
  const auto& passes = static_cast<OnlyResolves&>(*game.mode).passes;
  const auto pass = [&] {
    const int before = passes;
    game.mode->StartCalcs();
    // EndCalcs() has to run exactly once before StartCalcs() returns. Otherwise part of the work
    // would fall outside the measured time.
    if (passes != before + 1) throw std::logic_error("the pass waits for something");
  };
  // One pass runs in advance, so that allocations made only the first time aren't counted.
  pass();

  const int before = allocations;
  for (auto _ : state) pass();
  state.counters["allocations"] =
      benchmark::Counter(allocations - before, benchmark::Counter::kAvgIterations);
}
BENCHMARK(resolve)->Unit(benchmark::kMicrosecond);
