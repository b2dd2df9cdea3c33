// The choice of the hero, and the bar of his skills.
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/dungeon/windows/window_dungeon_skills.h"
#include "battle/hud/gui.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;

struct DungeonWindowsTest : DungeonTest {
  // Waits for the choice instead of making it.
  WindowDungeonCardSelect& choose(const std::vector<std::string>& heroes) {
    configuration["heroes"] = heroes;
    draw({"@..0"});
    open();
    return *game->gui.GetWindow<WindowDungeonCardSelect>();
  }
  void rest(double seconds) {
    for (; seconds > 0; seconds -= 0.02) turn();
  }
  void show(WindowDungeonCardSelect& window, int by) {
    window.Turn(by);
    rest(1);
  }
};

TEST_F(DungeonWindowsTest, onlyAllowedHeroesMayEnter) {
  auto& window = choose({"air", "water"});
  EXPECT_EQ(window.heroClass(), 1) << "in the order of their classes";
  show(window, -1);
  EXPECT_EQ(window.heroClass(), 2) << "the last of those who may not";
  window.Close();
  EXPECT_EQ(mode().heroClass, -1);
  show(window, 1);
  show(window, 1);
  EXPECT_EQ(window.heroClass(), 3);
  window.Close();
  window.Close();
  EXPECT_EQ(mode().heroClass, 3);
  wait();
  rest(2);
  EXPECT_FALSE(game->gui.HasWindow<WindowDungeonCardSelect>());
  EXPECT_THAT(errors, IsEmpty());
}

}  // namespace battle
