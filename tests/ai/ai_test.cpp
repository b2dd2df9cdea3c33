// Plays whole duels against the computer. It must never get stuck, and must play well.

#include "battle/ai/ai.h"

#include <gmock/gmock.h>

#include <fstream>

#include "battle/hud/emotes.h"
#include "battle/hud/gui.h"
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
  const Duels duels = playDuels(/*number=*/100, /*seed=*/1);
  EXPECT_EQ(duels.failures, 0) << duels.report;
  EXPECT_GE(duels.result("computer_wins"), 90);

  const Duels sameDuels = playDuels(/*number=*/100, /*seed=*/1);
  EXPECT_EQ(duels.report, sameDuels.report) << "duels with the same seed should have the same results";
}

// Duels with these units often reach a stalemate. Some golden cards are only played then.
TEST(Practice, theComputerUsesEveryGoldenCard) {
  Record cards = {
      {"units",
       {{"c_red_knight", 5u}, {"c_blue_archont", 5u}, {"c_green_golem", 5u}, {"c_yellow_revenant", 5u}}},
      {"spells", {{"d_red_flame", 2u}}}};
  for (const auto& goldenCard : library().cards->specials) {
    cards["special"] = {{goldenCard.id, 6u}};
    // Plays up to 1000 duels, 10 at a time, until the computer has used the card.
    bool isPlayed = false;
    for (int firstSeed = 1; !isPlayed && firstSeed < 1000; firstSeed += 10) {
      const Record bothSidesCards = {{"my_cards", cards}};
      const Duels duels = playDuels(/*number=*/10, firstSeed, bothSidesCards);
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
    const Duels duels = playDuels(/*number=*/10, /*seed=*/1, {{"enemy_cards", computersCards}});
    EXPECT_EQ(duels.failures, 0) << duels.report;
    EXPECT_EQ(duels.result("player_wins"), 10) << "the player should win all duels";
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
void waitUntilComputersTurnBegins(Table& table) {
  const Mode& mode = *table.game().mode;
  table.waitUntil([&] {
    const bool hasBattleBegun = mode.turnsTotal > 0;
    return hasBattleBegun && !mode.isPlayerTurn && mode.isAtRest();
  });
}

// For the first move, the random pause is between 0.875 and 2 seconds.
TEST(DuelBot, botWaitsOneToTwoSecondsBeforeItsMove) {
  Table table(emptyBoard, {"c_green_driad"}, botBegins);
  waitUntilComputersTurnBegins(table);

  const auto hasBotMoved = [&] { return table.game().mode->turn == 1; };  // now it is the player's turn
  const double seconds = table.waitUntil(hasBotMoved);

  EXPECT_GT(seconds, 0.8);
  EXPECT_LT(seconds, 2.1);
}

// A duel ends if the bot takes too long for a move. The report then says that a side can't go on.
TEST(DuelBot, botMovesBeforeItsTimeRunsOut) {
  const Duels duels = playDuels(/*number=*/50, /*seed=*/1, botDuel);
  EXPECT_EQ(duels.failures, 0) << duels.report;
  EXPECT_FALSE(duels.result("ends").contains("a side can't go on")) << duels.report;
}

// The player greets the bot, and moves at once.
TEST(DuelBot, botAnswersAGreetingBeforeItsMove) {
  Table table(emptyBoard, {"c_green_driad", "c_blue_sprite"}, botDuel);
  table.waitForPlayersTurn();
  const UIMessage& botsSpeechBubble = *table.game().gui.side(computer).message;
  const auto& botsUnits = table.game().scene.enemyUnits;

  const int hello = 0;
  table.game().ai.AnswerToEmote(hello);  // called when the player has sent an emote
  table.placePlayersUnit("c_red_musketer", /*cell=*/6);
  waitUntilComputersTurnBegins(table);
  EXPECT_FALSE(botsSpeechBubble.visible) << "the bot should think about its answer";

  table.waitUntil([&] { return botsSpeechBubble.visible; });
  EXPECT_THAT(botsUnits, testing::IsEmpty()) << "the bot should answer before its move";

  table.waitForPlayersTurn();
  EXPECT_THAT(botsUnits, testing::SizeIs(1)) << "the bot should have placed a unit after its answer";
  EXPECT_FALSE(table.game().mode->isEnded);
}

// When its turn begins, the bot decides to arm its knight, and pretends to think before it plays. Meanwhile,
// the knight is removed, and the player's unit takes its cell.
TEST(DuelBot, botChoosesAnotherMoveIfItsTargetHasGone) {
  const std::vector<std::string> botsHand{"w_red_cleaver", "c_green_driad"};
  Table table({{6, computer, "c_red_knight"}, {7, player, "c_red_musketer"}}, botsHand, botBegins);
  Scene& scene = table.game().scene;
  CardCell& knightsCell = *scene.cells[6];
  CardObject& musketeer = *scene.cells[7]->childCard;
  waitUntilComputersTurnBegins(table);

  scene.Remove(knightsCell.childCard);
  musketeer.TakeCell(knightsCell);
  table.waitForPlayersTurn();

  EXPECT_THAT(*table.game().enemy.hand(), testing::Contains("w_red_cleaver"))
      << "the weapon shouldn't be played";
  ASSERT_EQ(scene.enemyUnits.size(), 1u);
  EXPECT_EQ(scene.enemyUnits[0]->name, "c_green_driad") << "the bot should have played its unit instead";
}

// Puts another unit of the computer on the board.
CardObject* addKnight(Game& game, CardCell& cell) {
  const CardInfo& knight = *game.cards.find("c_red_knight");
  auto* unit = game.make<CardObjectUnit>(knight, cell.x, cell.y, computer);
  unit->parentCell = &cell;
  cell.childCard = unit;
  return game.scene.Add(unit, game.scene.unitsContainer);
}

// Only the cells 3 and 4 are free. The bot chooses one of them, and a knight occupies one while the bot
// thinks. In one of the two rounds, this is the bot's choice.
TEST(DuelBot, botTakesAnotherCellIfItsChoiceIsOccupied) {
  struct Cells {
    int occupied, free;
  };
  for (const Cells& ids : {Cells{.occupied = 3, .free = 4}, Cells{.occupied = 4, .free = 3}}) {
    Table table({{0, computer, "c_red_knight"}, {1, computer, "c_red_knight"}, {2, computer, "c_red_knight"}},
                {"c_green_driad"}, with(botBegins, {{"map", "l1_one_three_one"}}));
    const auto& cells = table.game().scene.cells;
    waitUntilComputersTurnBegins(table);

    const CardObject* knight = addKnight(table.game(), *cells[ids.occupied]);
    table.waitForPlayersTurn();

    EXPECT_EQ(cells[ids.occupied]->childCard, knight) << "the knight should stay in its cell";
    EXPECT_EQ(cells[ids.free]->childCard->name, "c_green_driad") << "the bot should use the other cell";
  }
}

// The computer has no cards. It is disabled until the player has lost all health.
TEST(Practice, playerWithoutHealthLosesEvenIfTheComputerCantMove) {
  Table table(emptyBoard, {}, {{"first_turn_is_mine", false}});
  Game& game = table.game();
  game.ai.isDisabled = true;
  waitUntilComputersTurnBegins(table);

  game.user.ChangeHealth(-*game.user.health());  // the player's
  game.ai.isDisabled = false;
  game.ai.StartSolve();  // makes the computer move

  EXPECT_TRUE(game.mode->isEnded);
  EXPECT_EQ(game.mode->battleResult, "defeat");
}

}  // namespace
}  // namespace ai
