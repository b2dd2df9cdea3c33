// Measures the deck editor with 500 cards in one category: opening it, changing the category, and each frame
// of scrolling, with drawing and without.
#include <benchmark/benchmark.h>
#include <malloc.h>

#include <ctime>

#include "lobby/screens/screen_deck.h"
#include "sample_lobby.h"
#include "tests/folders.h"

namespace {

struct Editor {
  runtime::Application application;
  SampleLobby lobby{application, core::Language::english};
  lobby::Screen_Deck& screen = lobby.screens.get<lobby::Screen_Deck>();

  explicit Editor(std::size_t cards, bool draws = false)
      : application({.display = draws ? runtime::Application::Display::offscreen
                                      : runtime::Application::Display::none,
                     .folder = applicationFolder()}) {
    // The catalogue's lists are constant, but no tier has enough cards to measure long lists. So this changes
    // one of them nevertheless.
    const lobby::ItemIds& cardsOfTier = lobby.session.items.cards_by_tier[1].units;
    auto& units = const_cast<lobby::ItemIds&>(cardsOfTier);
    const lobby::ItemIds once = lobby.session.items.unit_cards;
    for (std::size_t i = 0; units.size() < cards; ++i) units.push_back(once[i % once.size()]);
    units.resize(cards);
    for (const std::string& id : once) {
      if (!lobby.session.user.inventoryCard(id)) {
        lobby.session.user.putInventoryUnitCard(*lobby.session.items.find<lobby::InventoryUnitCardSKU>(id));
      }
      lobby.gui.picture(id);
    }
    lobby.show("screen_deck");
    application.stage.addChild(screen);
  }
  static int objectsIn(const runtime::Container& container) {
    int count = 0;
    for (const auto& child : container.children()) {
      const auto* inner = dynamic_cast<const runtime::Container*>(child.get());
      count += 1 + (inner ? objectsIn(*inner) : 0);
    }
    return count;
  }
};

void opening(benchmark::State& state) {
  Editor editor(500);
  for (auto _ : state) editor.lobby.show("screen_deck");
}
BENCHMARK(opening)->Unit(benchmark::kMillisecond);

void changingTheCategory(benchmark::State& state) {
  Editor editor(500);
  std::uint32_t category = 0;
  const auto next = [&] {
    editor.screen.setActiveCategory(static_cast<lobby::DeckCategory>(++category % 5));
  };
  for (int i = 0; i < 5; ++i) next();
  const auto before = mallinfo2().uordblks;
  for (int i = 0; i < 50; ++i) next();
  state.counters["bytes kept after ten rounds"] = double(mallinfo2().uordblks) - double(before);
  for (auto _ : state) next();
}
BENCHMARK(changingTheCategory)->Unit(benchmark::kMillisecond);

// The CPU time of this thread in milliseconds. The threads of the software driver don't count, since a
// graphics chip would do their work.
double ownTime() {
  timespec time{};
  clock_gettime(CLOCK_THREAD_CPUTIME_ID, &time);
  return 1e3 * static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e6;
}

// Measures the slowest frames after the editor opens with pictures that haven't been read yet, after a change
// of the preset, and while scrolling.
void firstFrames(benchmark::State& state) {
  runtime::Application application(
      {.display = runtime::Application::Display::offscreen, .folder = applicationFolder()});
  SampleLobby lobby(application, core::Language::english);
  for (const char* view : {"panel_lobby_top", "screen_lobby"}) application.stage.addChild(lobby.show(view));
  application.turn();
  lobby::Screen_Deck& screen = lobby.screens.get<lobby::Screen_Deck>();
  const auto slowest = [&](int frames, auto&& before) {
    double worst = 0;
    for (int i = 0; i < frames; ++i) {
      const double start = ownTime();
      before(i);
      screen.update();
      application.turn();
      worst = std::max(worst, ownTime() - start);
    }
    return worst;
  };
  for (auto _ : state) {
    screen.fillup(lobby.icons, [&lobby]() -> lobby::GameSession& { return lobby.session; }, {}, {});
    application.stage.addChild(screen);
    state.counters["first ms"] = slowest(1, [](int) {});
    state.counters["next ms"] = slowest(30, [](int) {});
    state.counters["preset ms"] = slowest(3, [&](int i) { screen.setActivePreset(2 - i); });
    state.counters["scrolled ms"] = slowest(100, [&](int i) { screen.scrollTo(40 * i); });
  }
}
BENCHMARK(firstFrames)->Iterations(1)->Unit(benchmark::kMillisecond);

// Measures scrolling through the cards from end to end, 40 units a frame.
void scrolling(benchmark::State& state, bool draws) {
  Editor editor(static_cast<std::size_t>(state.range(0)), draws);
  double y = 0, way = 40, worst = 0;
  for (auto _ : state) {
    const auto start = std::chrono::steady_clock::now();
    editor.screen.scrollTo(y);
    editor.screen.update();
    if (draws) editor.application.turn();
    worst = std::max(
        worst, std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
    y += way;
    if (y > 30000 || y < 0) way = -way;
  }
  state.counters["worst ms"] = worst;
  state.counters["objects"] = Editor::objectsIn(editor.screen);
}
BENCHMARK_CAPTURE(scrolling, without_drawing, false)->Arg(50)->Arg(500)->Unit(benchmark::kMillisecond);
BENCHMARK_CAPTURE(scrolling, with_drawing, true)->Arg(500)->Unit(benchmark::kMillisecond);

}  // namespace
