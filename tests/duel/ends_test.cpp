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

// The duel ends because the board is full, or because the player has skipped three turns.
enum class Cause { fullBoard, skippedTurns };
struct End {
  const char* name;
  Cause cause;
  unsigned playersHealth;    // the computer has 3
  const char* expectedText;  // its key in the text bank
};
void PrintTo(const End& end, std::ostream* stream) { *stream << end.name; }

class Ends : public testing::TestWithParam<End> {};

// Either the board is full with six units on each side, or the player has skipped three turns. In the latter
// case, the side with more health wins.
TEST_P(Ends, resultBoxShowsWhyTheDuelEnded) {
  const bool fillsBoard = GetParam().cause == Cause::fullBoard;
  constexpr int cells = 12;
  Record scenario{{"session",
                   {{"game_mode", "bossduel"},
                    {"map", "l1_morv_4x4"},
                    {"turn_timeout", 5u},
                    {"my_hp", GetParam().playersHealth},
                    {"enemy_hp", 3u},
                    {"enemy_hand", {"c_yellow_imp", "c_yellow_imp", "c_yellow_imp", "c_yellow_imp"}}}},
                  {"board", Record::array()}};
  // The sides take turns in filling the board. Only cell 0 stays free, for the player's sixth unit.
  for (int cell = 1; fillsBoard && cell < cells; ++cell) {
    scenario["board"].push_back(
        {{"cell", cell}, {"card", "c_yellow_imp"}, {"side", cell % 2}, {"lives", 99}});
  }
  duel::Arena arena(duel::library(), duel::sessionOf(scenario, duel::library()));
  duel::Player player(arena, scenario);
  player.begin();
  player.settle();
  if (fillsBoard) player.place(duel::playerSide, "c_yellow_imp", /*cellID=*/0);
  Game& game = arena.game();
  arena.waitUntil([&] { return game.mode->isEnded; });  // without a move, each of the player's turns runs out
  arena.wait(1);
  const auto* box = game.gui.GetWindow<WindowPlask>();
  ASSERT_TRUE(box);
  EXPECT_EQ(box->settings.descriptionText, game.Text(GetParam().expectedText));
}

INSTANTIATE_TEST_SUITE_P(
    Duel, Ends,
    testing::Values(End{"evenField", Cause::fullBoard, 6, TextBank::BATTLE_EVEN_FULL_FIELD_TEXT},
                    End{"timeoutsWithLessHealth", Cause::skippedTurns, 2, TextBank::BATTLE_AUTO_DEFEAT},
                    End{"timeoutsWithMoreHealth", Cause::skippedTurns, 99,
                        TextBank::BATTLE_TIMEOUTS_VICTORY_TEXT}),
    [](const auto& info) { return std::string(info.param.name); });

}  // namespace
