// Measures how long the computer opponent takes for one move, on a half-full board and with spells and a
// weapon that it considers without using them.
#include <benchmark/benchmark.h>

#include "battle/ai/mind.h"
#include "tests/ai/table.h"

static void decide(benchmark::State& state) {
  using namespace ai;
  const Table table({{0, computer, "c_red_knight"},
                     {2, player, "c_blue_titan"},
                     {5, player, "c_green_golem"},
                     {7, computer, "c_yellow_lich"},
                     {9, computer, "c_red_duelist"},
                     {10, player, "c_red_alchemist"},
                     {12, computer, "c_blue_naga"},
                     {16, player, "d_red_flame"},
                     {21, computer, "d_blue_icespear"},
                     {22, player, "d_green_vines"}},
                    {"c_red_musketer", "c_blue_sprite", "c_green_driad", "d_green_boulder", "d_green_spikes",
                     "w_green_needler"});
  Mind mind(table.game());
  for (auto _ : state) benchmark::DoNotOptimize(mind.Solve());
}
BENCHMARK(decide)->Unit(benchmark::kMicrosecond);
