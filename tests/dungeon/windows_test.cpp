// The choice of the hero, and the bar of his skills.
#include "battle/dungeon/windows/window_dungeon_boss_card.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/dungeon/windows/window_dungeon_skills.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "dungeon_fixture.h"

namespace battle {

using testing::IsEmpty;

struct DungeonWindowsTest : DungeonTest {
  // Opens the window for choosing a hero, without choosing one.
  WindowDungeonCardSelect& choose(const std::vector<std::string>& heroes) {
    configuration["heroes"] = heroes;
    drawRoom({"@..k"});
    openDungeon();
    return *game->gui.GetWindow<WindowDungeonCardSelect>();
  }
  void show(WindowDungeonCardSelect& window, int by) {
    window.Turn(by);
    wait(1);
  }
};

TEST_F(DungeonWindowsTest, onlyAllowedHeroesMayEnterTheDungeon) {
  auto& window = choose({"air", "water"});
  EXPECT_EQ(window.heroClass(), 1) << "the first allowed hero should be shown, in the order of classes";
  show(window, -1);
  EXPECT_EQ(window.heroClass(), 2) << "the last hero who isn't allowed should be shown";
  window.Close();
  EXPECT_EQ(mode().heroClass, -1);
  show(window, 1);
  show(window, 1);
  EXPECT_EQ(window.heroClass(), 3);
  window.Close();
  window.Close();
  EXPECT_EQ(mode().heroClass, 3);
  waitForPlayersTurn();
  wait(2);
  EXPECT_FALSE(game->gui.HasWindow<WindowDungeonCardSelect>());
  EXPECT_THAT(errors, IsEmpty());
}

// The finger is still down from a click in the lobby when the dungeon opens under it.
TEST_F(DungeonWindowsTest, aFingerHeldSinceTheLobbyChoosesNoHero) {
  application.stage.press({640, 582});
  runFrame();
  choose({"fire"});
  wait(2);
  application.stage.release({640, 582});
  wait(0.1);
  EXPECT_EQ(mode().heroClass, -1);
  application.stage.press({640, 582});
  wait(0.1);
  application.stage.release({640, 582});
  wait(0.1);
  EXPECT_EQ(mode().heroClass, 0);
}

TEST_F(DungeonWindowsTest, retreatIsBlockedOnceTheRunHasEnded) {
  drawRoom({"@..k"});
  enterDungeon();
  auto& tools = *game->gui.GetWindow<WindowTools>();
  tools.Surrender();
  ASSERT_TRUE(game->gui.HasWindow<WindowPlask>()) << "the player should be asked to confirm the retreat";
  mode().KillPlayer();
  tools.Surrender();
  const auto boxes = game->gui.GetWindows<WindowPlask>();
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_TRUE(boxes[0]->settings.isInfoPlask) << "the only open box should be the result";
}

TEST_F(DungeonWindowsTest, thePlayerRetreatsIfNoHeroMayEnter) {
  for (const bool isDead : {false, true}) {
    configuration["hp"] = isDead ? 0 : 100;
    auto& window = choose(isDead ? std::vector<std::string>{"fire"} : std::vector<std::string>{});
    wait(0.5);
    EXPECT_FALSE(game->isDestroyed());
    window.Close();
    EXPECT_TRUE(game->isDestroyed());
  }
  EXPECT_THAT(errors, IsEmpty());
}

TEST_F(DungeonWindowsTest, frameRateFallsAndHazeStopsWhileThePlayerIsIdle) {
  choose({"air"});
  const double usual = application.frameRate;
  wait(9);
  runFrame();
  EXPECT_EQ(game->scene.wind, 0);
  EXPECT_LT(application.frameRate, usual);
  application.stage.pressKey('x');
  wait(0.5);
  EXPECT_GT(game->scene.wind, 0);
  EXPECT_LT(game->scene.wind, 1) << "the haze should speed up gradually";
  wait(1);
  EXPECT_EQ(game->scene.wind, 1);
  EXPECT_EQ(application.frameRate, usual);
}

TEST_F(DungeonWindowsTest, aTapArmsASkillAndALongPressExplainsIt) {
  drawRoom({"@..k"});
  enterDungeon();
  mode().skills.skillsCharges = {1, 0, 0, 0};
  wait(0.1);
  std::vector<UIButton*> buttons;
  for (const auto& part : game->gui.GetWindow<WindowDungeonSkills>()->children()) {
    if (auto* button = dynamic_cast<UIButton*>(part.get())) buttons.push_back(button);
  }
  ASSERT_EQ(buttons.size(), 4u);
  const auto press = [&](UIButton& button, double seconds) {
    button.Pressed();
    wait(seconds);
    button.LetGo(true);
    wait(0.1);
  };
  press(*buttons[1], 0.1);
  EXPECT_EQ(mode().skills.armedSlot(), -1) << "a skill without a charge shouldn't be armed";
  press(*buttons[0], 0.1);
  EXPECT_EQ(mode().skills.armedSlot(), 0);

  mode().UseCard(&cell(1, 0));
  runFrame();
  press(*buttons[0], 0.02);
  EXPECT_TRUE(buttons[0]->isBlocked && buttons[0]->alpha == 1)
      << "the armed skill should be lit, but blocked while the hero walks";
  EXPECT_EQ(mode().skills.armedSlot(), 0);
  mode().skills.skillsCharges = {2, 0, 0, 0};
  waitForPlayersTurn();
  wait(0.1);

  press(*buttons[0], 2);
  EXPECT_EQ(mode().skills.armedSlot(), 0);
  ASSERT_TRUE(game->gui.HasWindow<WindowPlask>());
  EXPECT_EQ(game->gui.GetWindow<WindowPlask>()->settings.titleText, game->Text("DUNGEON_SKILL_0_0_NAME"));
  EXPECT_EQ(mode().battleResult, "") << "otherwise the box would show laurels";
  press(*buttons[0], 0.1);
  EXPECT_EQ(mode().skills.armedSlot(), -1);
}

TEST_F(DungeonWindowsTest, healthOnABossCardDiffersFromThatOfTheBossInTheRoom) {
  configuration.update({{"boss", "c_red_cerberus"}, {"boss_encounter_room", 0}});
  drawRoom({"@..."});
  add(3, 0, {{"dungeon", "true"}, {"name", "boss"}});
  enterDungeon("dung_boss_fire");
  auto* card = game->gui.GetWindow<WindowDungeonBossCard>();
  ASSERT_TRUE(card);
  const std::function<std::string(const runtime::Container&)> read = [&](const runtime::Container& group) {
    std::string text;
    for (const auto& part : group.children()) {
      if (const auto* field = dynamic_cast<runtime::TextField*>(part.get())) text += field->text() + "\n";
      if (const auto* inner = dynamic_cast<runtime::Container*>(part.get())) text += read(*inner);
    }
    return text;
  };
  EXPECT_THAT(read(*card), testing::HasSubstr(game->Text("DUNGEON_STAT_HEALTH") + ": 100\n"));
  EXPECT_EQ(enemy().health, 51);
}

}  // namespace battle
