// The choice of the hero, and the bar of his skills.
#include "battle/dungeon/windows/window_dungeon_boss_card.h"
#include "battle/dungeon/windows/window_dungeon_card_select.h"
#include "battle/dungeon/windows/window_dungeon_skills.h"
#include "battle/hud/gui.h"
#include "battle/hud/window_plask.h"
#include "battle/hud/window_tools.h"
#include "dungeon_fixture.h"
#include "tests/shown.h"

namespace battle {

using testing::ElementsAre;
using testing::IsEmpty;

struct DungeonWindowsTest : DungeonTest {
  static constexpr int noHero = -1, knightHero = 0, mageHero = 1, rangerHero = 2, assassinHero = 3;

  // Opens the window for choosing one of these heroes, which are named by their elements: "fire" for the
  // knight, "water" for the mage, "earth" for the ranger, "air" for the assassin.
  WindowDungeonCardSelect& openHeroSelection(const std::vector<std::string>& allowedHeroes = {"fire"}) {
    configuration["heroes"] = allowedHeroes;
    drawRoom({"@..k"});
    openDungeon();
    return *game->gui.GetWindow<WindowDungeonCardSelect>();
  }
  void showNextHero(WindowDungeonCardSelect& window) { turn(window, /*direction=*/1); }
  void showPreviousHero(WindowDungeonCardSelect& window) { turn(window, /*direction=*/-1); }
  void turn(WindowDungeonCardSelect& window, int direction) {
    window.Turn(direction);
    wait(1);
  }

  // The button is SELECT, or RETREAT if no hero may enter.
  static constexpr runtime::Point buttonBelowHero{640, 582};
  void tapButtonBelowHero() {
    application.stage.press(buttonBelowHero);
    wait(0.1);
    application.stage.release(buttonBelowHero);
    wait(0.1);
  }

  // The buttons of the hero's four skills
  std::vector<UIButton*> skillButtons() const {
    std::vector<UIButton*> buttons;
    for (const auto& part : game->gui.GetWindow<WindowDungeonSkills>()->children()) {
      if (auto* button = dynamic_cast<UIButton*>(part.get())) buttons.push_back(button);
    }
    return buttons;
  }
  void press(UIButton& button, double seconds) {
    button.Pressed();
    wait(seconds);
    button.LetGo(true);
    wait(0.1);
  }
  void tapButton(UIButton& button) { press(button, 0.1); }

  // The open message boxes: questions have two buttons, and results only one.
  std::vector<std::string> openBoxes() const {
    std::vector<std::string> boxes;
    for (const WindowPlask* box : game->gui.GetWindows<WindowPlask>()) {
      const bool hasOneButton = box->settings.isInfoPlask;
      boxes.push_back(hasOneButton ? "result" : "question");
    }
    return boxes;
  }
};

// The window shows the allowed heroes first, here the mage and the assassin, and then the knight and the
// ranger.
TEST_F(DungeonWindowsTest, onlyAllowedHeroesMayEnterTheDungeon) {
  auto& window = openHeroSelection({"air", "water"});  // the elements of the assassin and the mage
  // The button calls `Select`, which only closes the window if the hero shown may enter.
  const auto tapSelect = [&] { window.Select(); };
  EXPECT_EQ(window.heroClass(), mageHero);
  showPreviousHero(window);
  EXPECT_EQ(window.heroClass(), rangerHero) << "the last hero should be shown, who isn't allowed";
  tapSelect();
  EXPECT_EQ(mode().heroClass(), noHero) << "the ranger shouldn't enter, and the window should stay open";

  showNextHero(window);
  showNextHero(window);
  EXPECT_EQ(window.heroClass(), assassinHero);
  tapSelect();
  tapSelect();  // has no effect, since the window is closing already
  EXPECT_EQ(mode().heroClass(), assassinHero);
  waitForPlayersTurn();
  wait(2);
  EXPECT_FALSE(game->gui.HasWindow<WindowDungeonCardSelect>());
  EXPECT_THAT(errors, IsEmpty());
}

// The finger is still down from a click in the lobby when the dungeon opens under it.
TEST_F(DungeonWindowsTest, aFingerHeldSinceTheLobbyChoosesNoHero) {
  application.stage.press(buttonBelowHero);
  runFrame();
  openHeroSelection({"fire"});  // the knight
  wait(2);
  application.stage.release(buttonBelowHero);
  wait(0.1);
  EXPECT_EQ(mode().heroClass(), noHero);

  tapButtonBelowHero();
  EXPECT_EQ(mode().heroClass(), knightHero) << "a new tap should choose the hero";
}

TEST_F(DungeonWindowsTest, retreatIsBlockedOnceTheRunHasEnded) {
  drawRoom({"@..k"});
  enterDungeon();
  const auto tapRetreat = [&] { game->gui.GetWindow<WindowTools>()->Surrender(); };
  tapRetreat();
  EXPECT_THAT(openBoxes(), ElementsAre("question")) << "the player should be asked to confirm the retreat";

  mode().KillPlayer();
  EXPECT_THAT(openBoxes(), ElementsAre("result")) << "the result should replace the question";
  tapRetreat();
  EXPECT_THAT(openBoxes(), ElementsAre("result")) << "the player shouldn't be asked again";
}

TEST_F(DungeonWindowsTest, thePlayerRetreatsIfNoHeroMayEnter) {
  struct Case {
    std::vector<std::string> heroes;
    int health;
  };
  const Case noHero{.heroes = {}, .health = 100};
  const Case deadHero{.heroes = {"fire"}, .health = 0};
  for (const Case& test : {noHero, deadHero}) {
    configuration["hp"] = test.health;
    openHeroSelection(test.heroes);
    wait(0.5);
    EXPECT_FALSE(game->isDestroyed());

    tapButtonBelowHero();
    EXPECT_TRUE(game->isDestroyed()) << "the player should have retreated, which ends the battle";
  }
  EXPECT_THAT(errors, IsEmpty());
}

// Haze drifts through the dungeon with the speed of the wind, which is at most 1.
TEST_F(DungeonWindowsTest, frameRateFallsAndHazeStopsWhileThePlayerIsIdle) {
  openHeroSelection();
  const double usualFrameRate = application.frameRate;
  wait(9);  // the frame rate falls after 2 seconds, and the wind calms down between 5 and 8
  EXPECT_EQ(game->scene.wind, 0);
  EXPECT_LT(application.frameRate, usualFrameRate);

  application.stage.pressKey('x');  // any key
  wait(0.5);
  EXPECT_GT(game->scene.wind, 0);
  EXPECT_LT(game->scene.wind, 1) << "the haze should speed up gradually";
  wait(1);
  EXPECT_EQ(game->scene.wind, 1);
  EXPECT_EQ(application.frameRate, usualFrameRate);
}

TEST_F(DungeonWindowsTest, aTapArmsOrDisarmsASkillThatHasACharge) {
  playAs(DungeonClass::mage);
  drawRoom({"@...k"});
  enterDungeon();
  constexpr int charged = teleport, uncharged = frostRain, noSkill = -1;
  setCharges(teleport, 1);
  wait(0.1);  // until the buttons have been updated
  const std::vector<UIButton*> buttons = skillButtons();
  ASSERT_EQ(buttons.size(), 4u);
  tapButton(*buttons[uncharged]);
  EXPECT_EQ(mode().skills.armedSlot(), noSkill);
  tapButton(*buttons[charged]);
  EXPECT_EQ(mode().skills.armedSlot(), charged);
  tapButton(*buttons[charged]);
  EXPECT_EQ(mode().skills.armedSlot(), noSkill);
  EXPECT_THAT(roomWithLitCells(), ElementsAre("@+..k")) << "the mage can't teleport any more";
}

TEST_F(DungeonWindowsTest, anArmedSkillCantBeDisarmedWhileTheHeroWalks) {
  drawRoom({"@N.k"});
  enterDungeon();
  constexpr int skill = 0;
  mode().skills.SetCharges({1, 0, 0, 0});
  wait(0.1);  // until the button has been updated
  UIButton& button = *skillButtons().at(skill);
  tapButton(button);  // arms the skill

  mode().UseCard(cell('N'));  // the hero begins to walk
  runFrame();
  tapButton(button);
  EXPECT_EQ(mode().skills.armedSlot(), skill);
  EXPECT_TRUE(button.isBlocked);
  EXPECT_EQ(button.alpha, 1) << "the armed skill should still be lit";
}

TEST_F(DungeonWindowsTest, aLongPressExplainsASkillWithoutDisarmingIt) {
  drawRoom({"@..k"});
  enterDungeon();
  constexpr int skill = 0, noSkill = -1;
  mode().skills.SetCharges({2, 0, 0, 0});
  wait(0.1);  // until the button has been updated
  UIButton& button = *skillButtons().at(skill);
  tapButton(button);  // arms the skill

  press(button, /*seconds=*/2);
  EXPECT_EQ(mode().skills.armedSlot(), skill);
  ASSERT_TRUE(game->gui.HasWindow<WindowPlask>()) << "the explanation should be shown";
  EXPECT_EQ(game->gui.GetWindow<WindowPlask>()->settings.titleText, game->Text("DUNGEON_SKILL_0_0_NAME"));
  EXPECT_EQ(game->gui.GetWindow<WindowPlask>()->settings.titleType, WindowPlask::TitleType::plain)
      << "the box shouldn't celebrate a victory";
  EXPECT_TRUE(game->gui.GetWindow<WindowPlask>()->settings.isInfoPlask) << "the box shouldn't ask a question";

  tapButton(button);
  EXPECT_EQ(mode().skills.armedSlot(), noSkill) << "a short tap should still disarm the skill";
}

TEST_F(DungeonWindowsTest, aHerosHealthIsShownAsAWholeNumber) {
  configuration["hp"] = 101;  // mages have 1.75 times as much, which is 176.75
  const auto& window = openHeroSelection({"water"});
  EXPECT_THAT(textsIn(window), testing::HasSubstr(game->Text("DUNGEON_STAT_HEALTH") + ": 176\n"));
}

TEST_F(DungeonWindowsTest, aBossCardShowsTheHealthOfTheBossInTheRoom) {
  configuration["boss"] = "c_red_cerberus";
  configuration["boss_encounter_room"] = 0;
  drawRoom({"@..b"});
  enterDungeon();
  const auto* card = game->gui.GetWindow<WindowDungeonBossCard>();
  ASSERT_TRUE(card) << "the boss should be introduced";
  const std::string health = std::to_string(cerberusHealth);
  EXPECT_THAT(textsIn(*card), testing::HasSubstr(game->Text("DUNGEON_STAT_HEALTH") + ": " + health + "\n"));
  EXPECT_EQ(enemy().health, cerberusHealth);
}

}  // namespace battle
