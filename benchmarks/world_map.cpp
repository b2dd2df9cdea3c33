// Measures the world map: generating it from its seed and the server's data, filling a frame's batches, and
// how long a player waits for its first picture.
#include <benchmark/benchmark.h>

#include <filesystem>

#include "lobby/worldmap/world_map_widget.h"
#include "tests/folders.h"
#include "tests/runtime/allocations.h"

namespace {

using core::Cell, core::CellWord;

void growing(benchmark::State& state) {
  core::GameClock clock;
  runtime::PRNG rng(1);
  std::vector<std::uint32_t> words;
  for (std::uint32_t i = 0; i < 4096; ++i)
    words.push_back(CellWord::PackCellWithCoords(Cell{1, 1, 4}.storageValue(), i & 63, i >> 6));
  for (auto _ : state) {
    lobby::WorldMap map(clock, rng, runtime::PRNG(1));
    map.fillup(7, {}, words);
    benchmark::DoNotOptimize(map.full_storage().data());
  }
}
BENCHMARK(growing)->Unit(benchmark::kMillisecond);

struct View {
  View(runtime::Application::Display display, int width, int height)
      : application({.display = display,
                     .width = width,
                     .height = height,
                     .folder = applicationFolder(),
                     .userFolder = std::filesystem::temp_directory_path() / "morvane_world_map"}) {
    loop.clock.setGametime(0);
    options.setAccountId("benchmark", /*serverId=*/"");
  }
  ~View() {
    if (widget) widget->removeFromParent();
  }
  void open() {
    widget = std::make_shared<lobby::WorldMapWidget>(gui, options, rng, lastTarget);
    widget->fillupBossWorldmap(7, {}, false);
    application.stage.addChild(widget);
  }

  runtime::Application application;
  runtime::HttpClient http{application};
  core::FrameLoop loop{*application.clock, application.errors};
  const core::Language language{core::Language::english};
  gui::Gui gui{application, http, loop, language};
  platform::OptionsManager options{application};
  runtime::PRNG rng{1};
  std::optional<runtime::Point> lastTarget = lobby::centerOf({10, 10});  // this place is covered by clouds
  std::shared_ptr<lobby::WorldMapWidget> widget;
};

// Measures how long a frame takes to fill its batches. Without a display, it does nothing else.
void fillingBatches(benchmark::State& state) {
  View view(runtime::Application::Display::none, static_cast<int>(state.range(0)),
            static_cast<int>(state.range(1)));
  view.open();
  for (int i = 0; i < 2; ++i) view.widget->update();
  const int before = allocations;
  for (auto _ : state) view.widget->update();
  state.counters["allocations"] = allocations - before;
}
BENCHMARK(fillingBatches)->Args({1280, 720})->Args({3840, 2160})->Unit(benchmark::kMillisecond);

void firstPicture(benchmark::State& state) {
  View view(runtime::Application::Display::offscreen, 1280, 720);
  view.application.turn();
  for (auto _ : state) {
    view.open();
    // The widget loads its pictures one after another, a few in each frame.
    for (int frame = 0; frame < 20; ++frame) view.widget->update();
    view.application.turn();
    state.PauseTiming();
    view.widget->removeFromParent();
    view.widget.reset();
    state.ResumeTiming();
  }
}
BENCHMARK(firstPicture)->Unit(benchmark::kMillisecond)->Iterations(10);

}  // namespace
