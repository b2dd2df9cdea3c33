// The choice of the hero, and the bar of his skills.
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/dungeon/windows/window_dungeon_skills.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;

struct DungeonWindowsTest : DungeonTest {
  // Waits for the choice instead of making it.
  WindowDungeonCardSelect& choose(const std::vector<std::string>& heroes) {
    configuration["heroes"] = heroes;
    draw({"@..0"});
    start();
    return *game->gui.GetWindow<WindowDungeonCardSelect>();
  }
  void turn(WindowDungeonCardSelect& window, int by) {
    window.Turn(by);
    run(1000);
  }
};

TEST_F(DungeonWindowsTest, onlyAllowedHeroesMayEnter) {
  auto& window = choose({"air", "water"});
  EXPECT_EQ(window.heroClass(), 1) << "in the order of their classes";
  turn(window, -1);
  EXPECT_EQ(window.heroClass(), 2) << "the last of those who may not";
  window.Close();
  EXPECT_EQ(mode().heroClass, -1);
  turn(window, 1);
  turn(window, 1);
  EXPECT_EQ(window.heroClass(), 3);
  window.Close();
  window.Close();
  EXPECT_EQ(mode().heroClass, 3);
  wait();
  run(2000);
  EXPECT_FALSE(game->gui.HasWindow<WindowDungeonCardSelect>());
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
