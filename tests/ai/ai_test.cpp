// Plays whole duels against the computer. It must never get stuck, and must play well.

#include "battle/ai/ai.h"

#include <gmock/gmock.h>

#include <fstream>

#include "battle/user.h"
#include "practice.h"
#include "table.h"
#include "tests/folders.h"

namespace ai {
namespace {

Record practice(const Record& session = Record::object()) {
  std::ifstream file(projectFolder() / "tests/ai/practice.json");
  Record scenario = Record::parse(file);
  scenario["session"].update(session);
  return scenario;
}

TEST(Practice, theComputerBeatsRandomPlay) {
  std::stringstream out, again;
  EXPECT_EQ(duel::playPractices(library(), practice(), 100, 1, out), 0) << out.str();
  duel::playPractices(library(), practice(), 100, 1, again);
  EXPECT_EQ(out.str(), again.str());
  EXPECT_GE(Record::parse(out)["computer_wins"], 90);
}

TEST(Practice, theComputerUsesEveryGoldenCard) {
  // Duels with these units often reach a stalemate. Some golden cards are only played then.
  Record cards = {
      {"units",
       {{"c_red_knight", 5u}, {"c_blue_archont", 5u}, {"c_green_golem", 5u}, {"c_yellow_revenant", 5u}}},
      {"spells", {{"d_red_flame", 2u}}}};
  for (const auto& special : library().cards->specials) {
    cards["special"] = {{special.id, 6u}};
    const Record session = {{"my_cards", cards}};
    bool isPlayed = false;
    for (int seed = 1; !isPlayed && seed < 1000; seed += 10) {
      std::stringstream out;
      EXPECT_EQ(duel::playPractices(library(), practice(session), 10, seed, out), 0) << out.str();
      isPlayed = !Record::parse(out)["computer_played"].empty();
    }
    EXPECT_TRUE(isPlayed) << special.id;
  }
}

TEST(Practice, duelEndsEvenIfTheComputerHasNoUnits) {
  const Record nothing = Record::object();
  const Record supports = {{"spells", {{"d_red_flame", 9u}}}, {"weapons", {{"w_red_cleaver", 9u}}}};
  for (const Record& cards : {nothing, supports}) {
    std::stringstream out;
    EXPECT_EQ(duel::playPractices(library(), practice({{"enemy_cards", cards}}), 10, 1, out), 0) << out.str();
    EXPECT_EQ(Record::parse(out)["player_wins"], 10);
  }
}

const Record posing = {{"game_mode", "bossduel"}, {"duel_bot_mode", true}, {"turn_timeout", 30u}};

Record with(Record session, const Record& more) {
  session.update(more);
  return session;
}

TEST(DuelBot, botWaitsOneToTwoSecondsBeforeItsMove) {
  Table table({}, {"c_green_driad"}, with(posing, {{"first_turn_is_mine", false}}));
  const Mode& mode = *table.game().mode;
  table.run([&] { return mode.turnsTotal == 1; });
  const double pause = table.run([&] { return mode.turn == 1; });
  EXPECT_GT(pause, 0.8);
  EXPECT_LT(pause, 2.1);
}

TEST(DuelBot, botMovesBeforeItsTimeRunsOut) {
  std::stringstream out;
  EXPECT_EQ(duel::playPractices(library(), practice(posing), 50, 1, out), 0) << out.str();
  EXPECT_FALSE(Record::parse(out)["ends"].contains("a side can't go on"));
}

TEST(DuelBot, botAnswersAGreetingBeforeItsMove) {
  Table table({}, {"c_green_driad", "c_blue_sprite"}, posing);
  table.player.settle();
  table.game().ai.AnswerToEmote(0);
  table.player.place(duel::playerSide, "c_red_musketer", 6);
  table.run([&] { return table.game().mode->turnsTotal == 2; });  // until the computer's phase begins
  EXPECT_TRUE(table.game().ai.canSandEmote);
  table.run([&] { return !table.game().ai.canSandEmote; });
  EXPECT_EQ(table.game().mode->turn, 1);
  table.player.settle();
  EXPECT_EQ(table.game().mode->turn, 2);
  EXPECT_FALSE(table.game().mode->isEnded);
}

TEST(DuelBot, botChoosesAnotherMoveIfItsTargetHasGone) {
  Table table({{6, own, "c_red_knight"}, {7, player, "c_red_musketer"}}, {"w_red_cleaver", "c_green_driad"},
              with(posing, {{"first_turn_is_mine", false}}));
  table.run([&] { return table.game().mode->turnsTotal == 1; });
  const auto& cells = table.game().scene.cells;
  table.game().scene.Remove(cells[6]->childCard);
  std::swap(cells[6]->childCard, cells[7]->childCard);
  cells[6]->childCard->parentCell = cells[6];
  table.player.settle();
  EXPECT_THAT(*table.game().enemy.hand, testing::Contains("w_red_cleaver"));
  EXPECT_EQ(table.game().mode->turn, 1);
}

TEST(DuelBot, botTakesAnotherCellIfItsChoiceIsOccupied) {
  for (const int taken : {3, 4}) {
    Table table({{0, own, "c_red_knight"}, {1, own, "c_red_knight"}, {2, own, "c_red_knight"}},
                {"c_green_driad"},
                with(posing, {{"first_turn_is_mine", false}, {"map", "l1_one_three_one"}}));
    table.run([&] { return table.game().mode->turnsTotal == 1; });
    const auto& cells = table.game().scene.cells;
    auto* blocker = table.game().make<CardObjectUnit>(*table.game().cards.find("c_red_knight"),
                                                      cells[taken]->x, cells[taken]->y, own);
    blocker->parentCell = cells[taken];
    cells[taken]->childCard = table.game().scene.Add(blocker, table.game().scene.unitsContainer);
    table.player.settle();
    EXPECT_EQ(cells[taken]->childCard, blocker);
    EXPECT_EQ(cells[7 - taken]->childCard->name, "c_green_driad");
  }
}

TEST(Practice, playerWithoutHealthLosesEvenIfTheComputerCantMove) {
  Table table({}, {}, {{"first_turn_is_mine", false}});
  table.game().ai.isDisabled = true;
  table.run([&] { return table.game().mode->turnsTotal == 1; });
  table.game().user.health = 0;
  table.game().ai.isDisabled = false;
  table.game().ai.StartSolve();
  EXPECT_TRUE(table.game().mode->isEnded);
  EXPECT_EQ(table.game().mode->battleResult, "defeat");
}

}  // namespace
}  // namespace ai
