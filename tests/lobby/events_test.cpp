// Goblins, the warlock and the secret chest, as a player meets them.
#include "core/cell.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/events/event_cards.h"
#include "lobby/events/goblins.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_warlock_event.h"
#include "runtime/text.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord;

struct EventsTest : LobbyFixture {
  Device* device = nullptr;
  Client& client() { return *device->client; }
  User& user() { return client().session->user; }

  static constexpr int secondsBetweenAttempts = 70, secondsUntilChestOpens = 10;

  // Starts a server that has this event in every week, and logs in a new player. `edit` changes the record of
  // new players.
  void startEvent(const char* event, const std::function<void(Record& user)>& edit = {}) {
    restartServerWith([&](Record& settings) {
      Record& events = settings["rules"]["events"];
      events["order"] = {event};
      events["wait"] = secondsBetweenAttempts;
      events["secret_chest"]["wait"] = secondsUntilChestOpens;
      if (edit) edit(settings["players"]["new"]["user"]);
    });
    device = &startAndLogIn("anna");
    client().tutorial.skip();
    pass(1);
  }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 20; ++i) runFrame(50ms);
  }
  void waitForNextAttempt() { pass(secondsBetweenAttempts + 2); }
  void endEvent() { client().loop.clock.setGametime(client().session->active_weeklyevent()->finish_time); }
  void click(const runtime::DisplayObject& control) { tap(*device, control); }
  // Waits for the message that the server can't be reached, and closes it.
  void closeFailureNotice() {
    Dialog_Process& failure = client().dialogs.get<Dialog_Process>();
    ASSERT_TRUE(waitUntil([&] { return failure.stage() && failure.btn_close.visible; }));
    click(failure.btn_close);
    pass(1);
  }
};

// Returns the saved cells of a world map on which this many are explored. All of them have been used, except
// that the one at 30, 30 can be empty.
std::vector<std::uint32_t> exploredCells(std::uint32_t count, bool isOneEmpty = true) {
  const Cell used{.state = Cell::STATE_DISCOVERED, .content = Cell::CONTENT_CONSUMED_ENCOUNTER},
      empty{.state = Cell::STATE_DISCOVERED};
  std::vector<std::uint32_t> words;
  for (std::uint32_t i = 0; i < count; ++i)
    words.push_back(CellWord::PackCellWithCoords(used.storageValue(), 30 + i % 5, 30 + i / 5));
  // Later words replace earlier ones with the same coordinates.
  if (isOneEmpty) words.push_back(CellWord::PackCellWithCoords(empty.storageValue(), 30, 30));
  return words;
}

// All explored cells have been used, except for the one at 30, 30, which is empty.
TEST_F(EventsTest, aGoblinAppearsOnAnEmptyCell) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  EXPECT_FALSE(goblins.chooseGoblin(exploredCells(24))) << "goblins need 25 explored cells";
  const auto goblin = goblins.chooseGoblin(exploredCells(25));
  ASSERT_TRUE(goblin);
  EXPECT_EQ(goblin->cell.col, 30);
  EXPECT_EQ(goblin->cell.row, 30);
  constexpr int elements = 4;
  EXPECT_EQ(goblin->element, currentHour(*client().session) % elements) << "the element changes every hour";
  EXPECT_FALSE(goblins.chooseGoblin(exploredCells(25, /*isOneEmpty=*/false))) << "no cell is empty";
  const double inAMinute = client().loop.clock.now() + 60;
  user().resetWeeklyEventCooldown(inAMinute);
  EXPECT_FALSE(goblins.chooseGoblin(exploredCells(25))) << "the next attempt is only possible in a minute";
}

// The player meets a goblin, who asks a riddle. It has to be answered within 30 s.
struct RiddlesTest : EventsTest {
  std::unique_ptr<Goblins> goblins;
  int removedGoblins = 0;  // from the world map

  RiddlesTest() {
    startEvent("GOBLINS");
    goblins = std::make_unique<Goblins>(client());
  }
  Dialog_Riddle& riddle() { return client().dialogs.get<Dialog_Riddle>(); }
  void meetGoblin() {
    const auto goblin = goblins->chooseGoblin(exploredCells(25));
    ASSERT_TRUE(goblin);
    goblins->requestRiddle(*goblin, [&] { ++removedGoblins; });
    ASSERT_TRUE(waitUntil([&] { return client().frame.isOpen(riddle()); }));
    pass(1);
  }
  // Clicks the right answer, or a wrong one.
  void answer(bool rightly) {
    // The file lists the right answer of each riddle first.
    const auto riddles = runtime::parse(device->application->readText("assets/data/riddles.json"))["en"];
    for (gui::Button* button : riddle().btn_answers) {
      const std::string text = button->text().substr(std::string("1. ").size());
      const bool isRight = std::ranges::any_of(riddles, [&](const Record& known) {
        return runtime::toUpper(std::string(known[1])) == text &&
               known[0] == riddle().textField("lbl_riddle").text();
      });
      if (isRight == rightly) return click(*button);
    }
    FAIL() << "the riddle has no such answer";
  }
};

// The player answers after 28 s, and the server only responds after the 30 s are over. Goblins appear on maps
// with 25 explored cells.
TEST_F(RiddlesTest, theRightAnswerWinsTwoShardsOfACard) {
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  meetGoblin();
  EXPECT_EQ(removedGoblins, 1);
  EXPECT_FALSE(goblins->chooseGoblin(exploredCells(25))) << "the attempt was used up";
  pass(27);  // 28 s since the riddle was shown
  pauseServer(3s);
  answer(/*rightly=*/true);
  pass(2.9);  // 30.9 s
  EXPECT_NE(riddle().btn_answers[0]->text(), "time is up...") << "the answer was in time";
  ASSERT_TRUE(waitUntil([&] { return riddle().displayObject("wg_tooltip").visible; }));
  expectSameAfterNewLogin(client());  // the server has already booked the prize, which isn't shown yet
  pass(2.6);
  EXPECT_TRUE(client().frame.isOpen(riddle())) << "the verdict should be shown for three seconds";
  ASSERT_TRUE(waitUntil([&] { return client().frame.isOpen(reward); }));
  pass(1);
  EXPECT_EQ(reward.textField("lbl_shards").text(), "2/20") << "2 of the 20 shards that the card needs";
  click(reward.btn_close);
  waitForNextAttempt();
  EXPECT_TRUE(goblins->chooseGoblin(exploredCells(25))) << "the next goblin should appear after a while";
}

TEST_F(RiddlesTest, aWrongAnswerClosesTheRiddleWithoutAPrize) {
  meetGoblin();
  answer(/*rightly=*/false);
  pass(5);
  EXPECT_EQ(client().frame.modalDialog(), nullptr);
}

TEST_F(RiddlesTest, aRiddleCanBeClosedButNotAnsweredAfterThirtySeconds) {
  meetGoblin();
  pass(30);
  EXPECT_EQ(riddle().btn_answers[0]->text(), "time is up...");
  click(*riddle().btn_answers[0]);
  pass(4);
  EXPECT_TRUE(client().frame.isOpen(riddle())) << "the click shouldn't count as an answer";
  click(riddle().btn_close);
  pass(1);
  EXPECT_EQ(client().frame.modalDialog(), nullptr);
}

// The server can't be reached when the player asks the goblin for a riddle.
TEST_F(EventsTest, aGoblinDisappearsWhenTheEventEnds) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  int removedGoblins = 0;
  stopServer();
  goblins.requestRiddle({}, [&] { ++removedGoblins; });
  closeFailureNotice();
  EXPECT_EQ(removedGoblins, 0) << "during the event, the goblin can be asked again";
  endEvent();
  goblins.requestRiddle({}, [&] { ++removedGoblins; });
  closeFailureNotice();
  EXPECT_EQ(removedGoblins, 1);
}

TEST_F(EventsTest, brokenRiddlesAreSkipped) {
  std::vector<std::string> lines;
  runtime::Log log;
  log.sink = [&](const std::string& line) { lines.push_back(line); };
  const Record valid = {"Who?", "a", "b", "c", "d"};  // a question and four answers
  const Record list = {valid, {"Who?", "a", "b", "c"}, {"Who?", "a", "b", "c", 4}, 5};
  EXPECT_EQ(Goblins::readRiddles(list, log).size(), 1u);
  EXPECT_EQ(lines.size(), 3u) << "each broken riddle should be logged";
}

// The player pays with catalysts, and chooses one of three cups. A statuette below it means that the player
// has won shards of a card, which the server decides at random.
TEST_F(EventsTest, theWarlocksGameCanBeWonLostAndRepeated) {
  constexpr std::uint32_t price = 3;
  startEvent("WARLOCK", [](Record& user) { user["catalysts"] = 300; });
  Screen_WarlockEvent& screen = client().screens.get<Screen_WarlockEvent>();
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  client().navigator.showWarlock();
  pass(1);
  gui::Button& middleCup = *screen.reveal_buttons[1];
  bool won = false, lost = false;
  for (int i = 0; i < 40 && !(won && lost); ++i) {
    ASSERT_TRUE(screen.btn_gamble.visible);
    const std::uint32_t catalysts = user().catalysts();
    click(screen.btn_gamble);
    ASSERT_TRUE(waitUntil([&] { return middleCup.visible; }));
    EXPECT_EQ(user().catalysts(), catalysts - price);
    EXPECT_FALSE(screen.btn_back.enabled()) << "the player has paid, and should choose a cup";
    click(middleCup);
    EXPECT_TRUE(device->application->stage.isInputBlocked()) << "the result is still shown";
    const bool hasWon = screen.displayObject("wg_game.wg_statuette2").visible;  // below the middle cup
    pass(3);
    EXPECT_FALSE(device->application->stage.isInputBlocked());
    EXPECT_TRUE(screen.attemptBlocked()) << "the next attempt is only possible after a waiting time";
    EXPECT_EQ(client().frame.isOpen(reward), hasWon) << "only a statuette below the cup should win shards";
    (hasWon ? won : lost) = true;
    if (hasWon) {
      pass(1);
      click(reward.btn_close);
      pass(1);
    }
    waitForNextAttempt();
  }
  EXPECT_TRUE(won && lost) << "40 attempts should include both results";

  // The server can't be reached.
  stopServer();
  click(screen.btn_gamble);
  closeFailureNotice();
  EXPECT_TRUE(screen.btn_gamble.visible) << "the player should be able to try again";

  endEvent();
  user().resetWeeklyEventCooldown(0);
  client().navigator.showWarlock();
  pass(1);
  EXPECT_FALSE(screen.btn_gamble.visible || screen.attemptBlocked())
      << "after the event, there should be neither an attempt nor a time until the next one";
}

// The player opens the bank after paying for the game, before choosing a cup.
TEST_F(EventsTest, theWarlocksGameContinuesAfterAVisitToTheBank) {
  startEvent("WARLOCK", [](Record& user) { user["catalysts"] = 300; });
  Screen_WarlockEvent& screen = client().screens.get<Screen_WarlockEvent>();
  client().navigator.showWarlock();
  pass(1);
  const auto ownedShards = [&] {
    std::uint32_t amount = 0;
    for (const auto& [id, item] : user().inventory()) amount += id.starts_with("shrd_") ? item->amount : 0;
    return amount;
  };
  bool won = false;
  for (int i = 0; i < 40 && !won; ++i) {  // until the player wins
    const std::uint32_t shardsBefore = ownedShards();
    click(screen.btn_gamble);  // pays for the game; the server then draws the prize
    pass(0.2);
    client().navigator.showBank({}, {});
    won = ownedShards() > shardsBefore;
    expectSameAfterNewLogin(client());  // the server has already booked the prize
    client().frame.leaveScreen();       // back to the game, which now lets the player choose a cup
    gui::Button& middleCup = *screen.reveal_buttons[1];
    ASSERT_TRUE(waitUntil([&] { return middleCup.visible; }));
    click(middleCup);
    pass(4);
    Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
    EXPECT_EQ(client().frame.isOpen(reward), won) << "the reward should be shown if shards were won";
    if (won) click(reward.btn_close);
    waitForNextAttempt();
  }
  EXPECT_TRUE(won);

  // If the game's screen is closed before the player chooses a cup, that attempt is over.
  click(screen.btn_gamble);
  pass(0.2);
  client().frame.forceCloseScreens();
  client().navigator.showWarlock();
  pass(1);
  EXPECT_TRUE(screen.btn_back.enabled());
  EXPECT_TRUE(screen.attemptBlocked()) << "the next attempt is only possible after a waiting time";
}

TEST_F(EventsTest, collectingAllShardsUnlocksTheirCard) {
  checksNextLogin = false;  // the server doesn't know of these shards
  startEvent("WARLOCK");
  Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  gainAndShowShards(client(), "c_red_general", client().session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED);
  pass(1);
  EXPECT_TRUE(user().inventoryCard("c_red_general"));
  EXPECT_FALSE(reward.btn_info.visible) << "it would explain that shards are missing";
  click(reward.displayObject("wg_frame"));  // shows the new card
  pass(1);
  EXPECT_TRUE(client().frame.isOpen(client().dialogs.get<Dialog_CardInfo>()));
}

TEST_F(EventsTest, theSecretChestCanBeOpenedAfterItsWaitingTime) {
  constexpr std::uint32_t coinsInChest = 1500;
  startEvent("PAUSE");  // a week without an event
  Dialog_SecretChest& chest = client().dialogs.get<Dialog_SecretChest>();
  client().navigator.showSecretChest();
  pass(1);
  EXPECT_FALSE(chest.btn_open.visible);
  pass(secondsUntilChestOpens);
  ASSERT_TRUE(chest.btn_open.visible);
  const std::uint32_t coins = user().softCurrency();
  click(chest.btn_open);
  ASSERT_TRUE(
      waitUntil([&] { return client().frame.isOpen(client().dialogs.get<Dialog_CollectedResources>()); }));
  EXPECT_EQ(user().softCurrency(), coins + coinsInChest);
  EXPECT_FALSE(client().session->login->secret_chest_unlock_time) << "the chest should be gone";
}

}  // namespace
}  // namespace lobby
