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

struct Duels {
  int failures;        // duels that ended with an error, for example because they got stuck
  std::string report;  // numbers of victories and other results, as JSON

  Record result(const char* name) const { return Record::parse(report)[name]; }
};

// The computer plays against a player who moves at random.
Duels playDuels(int number, int seed, const Record& session = Record::object()) {
  std::stringstream report;
  const int failures = duel::playPractices(library(), practice(session), number, seed, report);
  return {failures, report.str()};
}

TEST(Practice, theComputerBeatsRandomPlay) {
  const Duels duels = playDuels(100, /*seed=*/1);
  EXPECT_EQ(duels.failures, 0) << duels.report;
  const Duels sameDuels = playDuels(100, /*seed=*/1);
  EXPECT_EQ(duels.report, sameDuels.report) << "duels with the same seed should have the same results";
  EXPECT_GE(duels.result("computer_wins"), 90);
}

// Duels with these units often reach a stalemate. Some golden cards are only played then.
TEST(Practice, theComputerUsesEveryGoldenCard) {
  Record cards = {
      {"units",
       {{"c_red_knight", 5u}, {"c_blue_archont", 5u}, {"c_green_golem", 5u}, {"c_yellow_revenant", 5u}}},
      {"spells", {{"d_red_flame", 2u}}}};
  for (const auto& goldenCard : library().cards->specials) {
    cards["special"] = {{goldenCard.id, 6u}};
    bool isPlayed = false;
    for (int seed = 1; !isPlayed && seed < 1000; seed += 10) {
      const Duels duels = playDuels(10, seed, {{"my_cards", cards}});  // both sides have these cards
      EXPECT_EQ(duels.failures, 0) << duels.report;
      isPlayed = !duels.result("computer_played").empty();  // only lists golden cards
    }
    EXPECT_TRUE(isPlayed) << goldenCard.id;
  }
}

TEST(Practice, duelEndsEvenIfTheComputerHasNoUnits) {
  const Record noCards = Record::object();
  const Record noUnits = {{"spells", {{"d_red_flame", 9u}}}, {"weapons", {{"w_red_cleaver", 9u}}}};
  for (const Record& computersCards : {noCards, noUnits}) {
    const Duels duels = playDuels(10, /*seed=*/1, {{"enemy_cards", computersCards}});
    EXPECT_EQ(duels.failures, 0) << duels.report;
    EXPECT_EQ(duels.result("player_wins"), 10);
  }
}

Record with(Record session, const Record& more) {
  session.update(more);
  return session;
}

// Duels against a bot, which poses as a player
const Record botDuel = {{"game_mode", "bossduel"}, {"duel_bot_mode", true}, {"turn_timeout", 30u}};
const Record botBegins = with(botDuel, {{"first_turn_is_mine", false}});

// A bot chooses its move when its turn begins, but pretends to think before it plays.
void waitUntilBotThinks(Table& table) {
  table.waitUntil([&] { return table.game().mode->turnsTotal == 1; });
}

// For the first move, the random pause is between 0.875 and 2 seconds.
TEST(DuelBot, botWaitsOneToTwoSecondsBeforeItsMove) {
  Table table(emptyBoard, {"c_green_driad"}, botBegins);
  waitUntilBotThinks(table);
  const double seconds = table.waitUntil([&] { return table.game().mode->turn == 1; });  // the player's turn
  EXPECT_GT(seconds, 0.8);
  EXPECT_LT(seconds, 2.1);
}

TEST(DuelBot, botMovesBeforeItsTimeRunsOut) {
  const Duels duels = playDuels(50, /*seed=*/1, botDuel);
  EXPECT_EQ(duels.failures, 0) << duels.report;
  EXPECT_FALSE(duels.result("ends").contains("a side can't go on"))
      << "this is also the result if a side's turns run out";
}

// The player greets the bot, and moves at once. `turnsTotal` counts phases that have begun, `turn` counts
// turns that have ended.
TEST(DuelBot, botAnswersAGreetingBeforeItsMove) {
  Table table(emptyBoard, {"c_green_driad", "c_blue_sprite"}, botDuel);
  const Mode& mode = *table.game().mode;
  const bool& canBotAnswer = table.game().ai.canSandEmote;  // false after its answer, until the next turn
  table.waitForPlayersTurn();
  const int hello = 0;
  table.game().ai.AnswerToEmote(hello);
  table.player.place(duel::playerSide, "c_red_musketer", 6);
  table.waitUntil([&] { return mode.turnsTotal == 2; });  // until the bot's turn begins
  EXPECT_TRUE(canBotAnswer);
  table.waitUntil([&] { return !canBotAnswer; });
  EXPECT_EQ(mode.turn, 1) << "the bot should answer before its move";
  table.waitForPlayersTurn();
  EXPECT_EQ(mode.turn, 2) << "the bot should move after its answer";
  EXPECT_FALSE(mode.isEnded);
}

// The bot is about to arm its knight when the knight is removed, and the player's unit takes its cell.
TEST(DuelBot, botChoosesAnotherMoveIfItsTargetHasGone) {
  Table table({{6, computer, "c_red_knight"}, {7, player, "c_red_musketer"}},
              {"w_red_cleaver", "c_green_driad"}, botBegins);
  waitUntilBotThinks(table);
  CardCell &knightsCell = *table.game().scene.cells[6], &playersCell = *table.game().scene.cells[7];
  table.game().scene.Remove(knightsCell.childCard);
  // Moves the player's unit into the knight's cell, which is empty now.
  std::swap(knightsCell.childCard, playersCell.childCard);
  knightsCell.childCard->parentCell = &knightsCell;
  table.waitForPlayersTurn();
  EXPECT_THAT(*table.game().enemy.hand, testing::Contains("w_red_cleaver"))
      << "the weapon shouldn't be played";
  EXPECT_EQ(table.game().mode->turn, 1) << "the bot should have made another move";
}

// Only the cells 3 and 4 are free. One of them is occupied while the bot thinks.
TEST(DuelBot, botTakesAnotherCellIfItsChoiceIsOccupied) {
  for (const int occupied : {3, 4}) {
    const int free = occupied == 3 ? 4 : 3;
    Table table({{0, computer, "c_red_knight"}, {1, computer, "c_red_knight"}, {2, computer, "c_red_knight"}},
                {"c_green_driad"}, with(botBegins, {{"map", "l1_one_three_one"}}));
    waitUntilBotThinks(table);
    Game& game = table.game();
    const auto& cells = game.scene.cells;
    auto* blocker = game.make<CardObjectUnit>(*game.cards.find("c_red_knight"), cells[occupied]->x,
                                              cells[occupied]->y, computer);
    blocker->parentCell = cells[occupied];
    cells[occupied]->childCard = game.scene.Add(blocker, game.scene.unitsContainer);
    table.waitForPlayersTurn();
    EXPECT_EQ(cells[occupied]->childCard, blocker);
    EXPECT_EQ(cells[free]->childCard->name, "c_green_driad");
  }
}

// The computer has no cards. It is disabled until the player has lost all health.
TEST(Practice, playerWithoutHealthLosesEvenIfTheComputerCantMove) {
  Table table(emptyBoard, {}, {{"first_turn_is_mine", false}});
  Game& game = table.game();
  game.ai.isDisabled = true;
  table.waitUntil([&] { return game.mode->turnsTotal == 1; });  // until the computer's turn begins
  game.user.health = 0;
  game.ai.isDisabled = false;
  game.ai.StartSolve();  // makes the computer move
  EXPECT_TRUE(game.mode->isEnded);
  EXPECT_EQ(game.mode->battleResult, "defeat");
}

}  // namespace
}  // namespace ai
