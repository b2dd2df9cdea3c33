// The box at the end of a duel against the computer shows the true reason for the result.
#include <gtest/gtest.h>

#include "battle/hud/gui.h"
#include "battle/hud/text_bank.h"
#include "battle/hud/window_plask.h"
#include "battle/mode.h"
#include "shared_library.h"

namespace {

using namespace battle;
using duel::Record;

struct End {
  const char* name;
  unsigned myHealth;
  bool isFull;  // true: both sides fill the board with six units each; false: the player skips three turns
  const char* reason;
};
void PrintTo(const End& end, std::ostream* stream) { *stream << end.name; }

class Ends : public testing::TestWithParam<End> {};

TEST_P(Ends, resultBoxShowsWhyTheDuelEnded) {
  constexpr int cells = 12;
  Record scenario{{"session",
                   {{"game_mode", "bossduel"},
                    {"map", "l1_morv_4x4"},
                    {"turn_timeout", 5u},
                    {"my_hp", GetParam().myHealth},
                    {"enemy_hp", 3u},
                    {"enemy_hand", {"c_yellow_imp", "c_yellow_imp", "c_yellow_imp", "c_yellow_imp"}}}},
                  {"board", Record::array()}};
  for (int cell = 1; GetParam().isFull && cell < cells; ++cell) {
    scenario["board"].push_back(
        {{"cell", cell}, {"card", "c_yellow_imp"}, {"side", cell % 2}, {"lives", 99}});
  }
  duel::Arena arena(duel::library(), duel::sessionOf(scenario, duel::library()));
  duel::Player player(arena, scenario);
  player.begin();
  player.settle();
  if (GetParam().isFull) player.place(duel::playerSide, "c_yellow_imp", 0);
  Game& game = arena.game();
  arena.waitUntil([&] { return game.mode->isEnded; });
  arena.wait(1);
  const auto* box = game.gui.GetWindow<WindowPlask>();
  ASSERT_TRUE(box);
  EXPECT_EQ(box->settings.descriptionText, game.Text(GetParam().reason));
}

INSTANTIATE_TEST_SUITE_P(
    Duel, Ends,
    testing::Values(End{"evenField", 6, true, TextBank::BATTLE_EVEN_FULL_FIELD_TEXT},
                    End{"timeoutsWithLessHealth", 2, false, TextBank::BATTLE_AUTO_DEFEAT},
                    End{"timeoutsWithMoreHealth", 99, false, TextBank::BATTLE_TIMEOUTS_VICTORY_TEXT}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
