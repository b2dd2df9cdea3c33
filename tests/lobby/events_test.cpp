// Goblins, the warlock and the secret chest, as a player meets them.
#include "core/cell.h"
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_card_info.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/dialogs/dialog_events.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/dialogs/dialog_riddle.h"
#include "lobby/events/goblin_riddle.h"
#include "lobby/events/goblins.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_shop.h"
#include "lobby/screens/screen_warlock_event.h"
#include "lobby/screens/screen_worldmap.h"
#include "lobby/worldmap/places.h"
#include "runtime/text.h"
#include "tests/lobby/lobby_fixture.h"
#include "tests/shown.h"

namespace lobby {
namespace {

using core::Cell, core::CellWord, core::OffsetCoord;

struct EventsTest : LobbyFixture {
  static constexpr int secondsBetweenAttempts = 70, secondsUntilChestOpens = 10;

  Device* device = nullptr;
  Client& client() { return *device->client; }
  User& user() { return device->user(); }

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
    skipLesson(*device);
    wait(1s);
  }
  void logInWithoutEvent() { startEvent("PAUSE"); }
  void wait(Milliseconds duration) { LobbyFixture::wait(duration, /*frame=*/50ms); }
  // Waits until the player can ask a goblin again, or play the warlock's game again.
  void waitForNextAttempt() { wait(secondsBetweenAttempts * 1s + 2s); }
  // Expects that the server has saved the player's data as the game shows them.
  void expectAllDataSaved() { expectSameAfterNewLogin(client()); }
  // Sets the game's clock to the end of the event.
  void endEvent() { client().loop.clock.setGametime(client().session->active_weeklyevent()->finish_time); }
  void click(const runtime::DisplayObject& control) { tap(*device, control); }
  // Whether the player is shown the shards of a card that were just won
  bool wonShardsAreShown() const { return dialogIsOpen<Dialog_ShardsReceived>(*device); }
  void closeWonShards() {
    wait(1s);  // until the dialog has opened
    click(client().dialogs.get<Dialog_ShardsReceived>().btn_close);
    wait(1s);
  }
  // Returns how many shards of cards the player has, as the client knows it.
  std::uint32_t ownedShards() {
    std::uint32_t shards = 0;
    for (const auto& [id, item] : user().inventory()) {
      if (isShard(id)) shards += item->amount;
    }
    return shards;
  }
  // Returns how many shards of cards the server has saved for the player.
  std::uint32_t savedShards() {
    std::uint32_t shards = 0;
    const Record player = savedPlayer(*device);
    for (const auto& [id, item] : player["user"]["inv_items"]["items"].items()) {
      if (isShard(id)) shards += runtime::toUnsigned(item["N"]);
    }
    return shards;
  }
  static bool isShard(const std::string& item) { return item.starts_with("shrd_"); }
};

TEST_F(EventsTest, eachWeeklyEventIsOpenedFromTheHomeScreen) {
  const auto tapNotification = [this](const std::string& event) {
    const NotificationBar& bar = client().screens.get<Screen_Lobby>().notification_bar;
    const std::vector<std::string> notifications = bar.shownNotifications();
    const auto found = std::ranges::find(notifications, event);
    ASSERT_NE(found, notifications.end()) << event << " should be on the home screen";
    const auto index = found - notifications.begin();
    click(bar.childAt(static_cast<int>(index)));
  };
  startEvent("GOBLINS");
  tapNotification("GOBLINS");
  EXPECT_TRUE(waitForDialog<Dialog_WeeklyEventGoblin>(*device));
  closeGame(*device);

  startEvent("WARLOCK");
  tapNotification("WARLOCK");
  EXPECT_TRUE(waitForScreen<Screen_WarlockEvent>(*device));
}

// The home screen has no room for all notifications.
TEST_F(EventsTest, anEventMakesRoomForAQuestUntilTheNextAttempt) {
  startEvent("GOBLINS");
  const NotificationBar& bar = client().screens.get<Screen_Lobby>().notification_bar;
  const std::vector<std::string> withEvent = bar.shownNotifications();
  EXPECT_THAT(withEvent, testing::Contains("GOBLINS"));

  const double inAMinute = client().loop.clock.now() + 60;
  user().resetWeeklyEventCooldown(/*nextAttempt=*/inAMinute);
  wait(50ms);
  EXPECT_THAT(bar.shownNotifications(), testing::Not(testing::Contains("GOBLINS")));
  EXPECT_THAT(bar.shownNotifications(), testing::SizeIs(withEvent.size()));

  wait(61s);
  EXPECT_EQ(bar.shownNotifications(), withEvent);
}

constexpr OffsetCoord emptyCell{30, 30};

// Returns the saved cells of a world map on which this many cells are explored. Nothing is left in them, but
// none counts as empty, because each has contained something.
std::vector<std::uint32_t> mapWithoutEmptyCell(std::uint32_t exploredCells) {
  const Cell used{.state = Cell::STATE_DISCOVERED, .content = Cell::CONTENT_CONSUMED_ENCOUNTER};
  std::vector<std::uint32_t> words;  // each contains a cell and its coordinates
  for (std::uint32_t i = 0; i < exploredCells; ++i) {
    const std::uint32_t column = emptyCell.col + i % 5, row = emptyCell.row + i / 5;
    words.push_back(CellWord::PackCellWithCoords(used.storageValue(), column, row));
  }
  return words;
}

// Returns the same map, on which only `emptyCell` is empty.
std::vector<std::uint32_t> mapWithOneEmptyCell(std::uint32_t exploredCells) {
  const Cell empty{.state = Cell::STATE_DISCOVERED};
  std::vector<std::uint32_t> words = mapWithoutEmptyCell(exploredCells);
  // Later words replace earlier ones with the same coordinates.
  words.push_back(CellWord::PackCellWithCoords(empty.storageValue(), emptyCell.col, emptyCell.row));
  return words;
}

// Returns the saved cells of a map on which a thousand cells are explored and empty.
std::vector<std::uint32_t> largeEmptyMap() {
  const Cell empty{.state = Cell::STATE_DISCOVERED};
  std::vector<std::uint32_t> words;
  for (std::uint32_t i = 0; i < 1000; ++i) {
    words.push_back(CellWord::PackCellWithCoords(empty.storageValue(), /*x=*/i % 50, /*y=*/i / 50));
  }
  return words;
}

TEST_F(EventsTest, aGoblinAppearsOnTheEmptyCellOfAKnownMap) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  const auto goblin = goblins.chooseGoblin(mapWithOneEmptyCell(/*exploredCells=*/25));
  ASSERT_TRUE(goblin);
  EXPECT_EQ(goblin->cell.col, emptyCell.col);
  EXPECT_EQ(goblin->cell.row, emptyCell.row);

  EXPECT_FALSE(goblins.chooseGoblin(mapWithOneEmptyCell(/*exploredCells=*/24)))
      << "at least 25 cells should have to be explored";
  EXPECT_FALSE(goblins.chooseGoblin(mapWithoutEmptyCell(/*exploredCells=*/25)));
}

TEST_F(EventsTest, aGoblinKeepsItsPlaceUnlessAnotherDeviceHasResetTheMap) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  const OffsetCoord place = goblins.chooseGoblin(largeEmptyMap())->cell;
  EXPECT_EQ(goblins.chooseGoblin(largeEmptyMap())->cell, place);

  const auto resetMap = mapWithOneEmptyCell(/*exploredCells=*/25);
  EXPECT_EQ(goblins.chooseGoblin(resetMap)->cell, emptyCell) << "the old place is no longer explored";
}

// The map closes when the player opens the shop from there.
TEST_F(EventsTest, theGoblinIsStillOnTheMapAfterAVisitToTheShop) {
  startEvent("GOBLINS");
  editPlayerOnServer(user().qvuid(), [](server::Player& player) {
    player.record["worldmap"] = mapWithOneEmptyCell(/*exploredCells=*/25);
  });
  client().session->last_worldmap_viewport_target_ws = centerOf(emptyCell);  // in the middle of the display
  client().navigator.showWorldMap();
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(*device));
  wait(1s);

  click(client().screens.get<Screen_WorldMap>().btn_add_expts);
  ASSERT_TRUE(waitForScreen<Screen_Shop>(*device));
  wait(1s);
  click(client().screens.get<Screen_Shop>().btn_back);
  ASSERT_TRUE(waitForScreen<Screen_WorldMap>(*device));
  wait(1s);

  const runtime::Stage& stage = device->application->stage;
  tap(*device, runtime::Point{stage.stageWidth() / 2., stage.stageHeight() / 2.});
  EXPECT_TRUE(waitForDialog<Dialog_Riddle>(*device)) << "the tapped goblin should ask its riddle";
}

// There is a goblin for each of the four elements. They take turns, one hour each.
TEST_F(EventsTest, anotherGoblinAppearsEveryHour) {
  startEvent("GOBLINS");
  const auto goblin = Goblins(client()).chooseGoblin(mapWithOneEmptyCell(/*exploredCells=*/25));
  ASSERT_TRUE(goblin);
  constexpr int elements = 4;
  EXPECT_EQ(goblin->element, client().session->currentHour() % elements);
}

TEST_F(EventsTest, noGoblinAppearsBeforeThePlayersNextAttempt) {
  startEvent("GOBLINS");
  client().navigator.showGoblins();
  const double inAMinute = client().loop.clock.now() + 60;
  user().resetWeeklyEventCooldown(/*nextAttempt=*/inAMinute);
  wait(1s);
  const std::string announcement = "The next one will be on the World Map in 00:5";  // and the last digit
  EXPECT_THAT(textsIn(device->application->stage), testing::HasSubstr(announcement));
  EXPECT_FALSE(Goblins(client()).chooseGoblin(mapWithOneEmptyCell(/*exploredCells=*/25)));

  const double eventEnd = client().session->active_weeklyevent()->finish_time;
  user().resetWeeklyEventCooldown(/*nextAttempt=*/eventEnd + 60);
  wait(1s);
  EXPECT_THAT(textsIn(device->application->stage), testing::Not(testing::HasSubstr("The next one")))
      << "the event ends before";
}

// The player meets a goblin, who asks a riddle. It has to be answered within 30 s.
struct RiddlesTest : EventsTest {
  std::unique_ptr<Goblins> goblins;
  int removedGoblins = 0;  // from the world map

  RiddlesTest() {
    startEvent("GOBLINS");
    goblins = std::make_unique<Goblins>(client());
  }
  // Returns the goblin that the player would meet on the next visit to the world map; not set if there is
  // none.
  std::optional<CustomObject> goblinOnNextVisit() { return goblins->chooseGoblin(largeEmptyMap()); }
  // Asks the goblin for its riddle, and waits for 1 s after it is shown.
  void meetGoblin() {
    const auto goblin = goblinOnNextVisit();
    ASSERT_TRUE(goblin);
    goblins->requestRiddle(*goblin, /*removeGoblin=*/[&] { ++removedGoblins; });
    ASSERT_TRUE(waitForDialog<Dialog_Riddle>(*device));
    wait(1s);
  }

  Dialog_Riddle& riddle() { return client().dialogs.get<Dialog_Riddle>(); }
  bool riddleIsOpen() const { return dialogIsOpen<Dialog_Riddle>(*device); }
  // Whether the player reads if the answer was right
  bool verdictIsShown() { return riddle().displayObject("wg_tooltip").visible; }
  std::string textOfFirstAnswer() { return riddle().btn_answers[0]->text(); }
  void clickRightAnswer() { clickAnswer(/*isRight=*/true); }
  void clickWrongAnswer() { clickAnswer(/*isRight=*/false); }

 private:
  void clickAnswer(bool isRight) {
    const std::string rightAnswer = findRightAnswer();
    for (const gui::Button* button : riddle().btn_answers) {
      const std::string answer = button->text().substr(std::string("1. ").size());  // without its number
      if ((answer == rightAnswer) == isRight) return click(*button);
    }
    FAIL() << "the riddle has no such answer";
  }
  // Returns the right answer in capital letters, as on its button.
  std::string findRightAnswer() {
    const std::string question = riddle().textField("lbl_riddle").text();
    const Record riddles = runtime::parse(device->application->files.readText("assets/data/riddles.json"));
    for (const Record& texts : riddles["en"]) {  // each has a question, the right answer, and wrong ones
      if (texts[0] == question) return runtime::toUpper(std::string(texts[1]));
    }
    ADD_FAILURE() << "unknown riddle: " << question;
    return "";
  }
};

// After a riddle, the player has to wait for the next attempt.
TEST_F(RiddlesTest, aGoblinOnlyAsksOneRiddleAndTheNextOneAppearsLaterSomewhereElse) {
  const OffsetCoord oldPlace = goblinOnNextVisit()->cell;
  meetGoblin();
  EXPECT_EQ(removedGoblins, 1) << "the goblin should disappear from the map";
  EXPECT_FALSE(goblinOnNextVisit()) << "no other goblin should appear before the next attempt";

  clickRightAnswer();
  ASSERT_TRUE(waitUntil([&] { return wonShardsAreShown(); }));
  closeWonShards();
  waitForNextAttempt();
  const auto nextGoblin = goblinOnNextVisit();
  ASSERT_TRUE(nextGoblin);
  EXPECT_NE(nextGoblin->cell, oldPlace);
}

TEST_F(RiddlesTest, theRightAnswerWinsTwoShardsOfACard) {
  meetGoblin();
  clickRightAnswer();
  ASSERT_TRUE(waitUntil([&] { return verdictIsShown(); }));
  EXPECT_EQ(savedShards(), 2) << "the server should save the prize before the player sees it";
  expectAllDataSaved();
  wait(3s);
  EXPECT_TRUE(riddleIsOpen()) << "the player should have more than three seconds to read the verdict";

  ASSERT_TRUE(waitUntil([&] { return wonShardsAreShown(); }));
  wait(1s);
  const Dialog_ShardsReceived& prize = client().dialogs.get<Dialog_ShardsReceived>();
  EXPECT_EQ(prize.textField("lbl_shards").text(), "2/20") << "2 of the 20 shards that the card needs";
}

// The player answers after 27 s, but the server only responds after 33 s. When the 30 s for a riddle are
// over, the first answer is usually replaced by "time is up...".
TEST_F(RiddlesTest, anAnswerInTimeCountsEvenIfTheServerRespondsTooLate) {
  meetGoblin();  // takes 1 s
  wait(26s);
  pauseServer(/*duration=*/6s);
  clickRightAnswer();
  wait(5s);
  EXPECT_NE(textOfFirstAnswer(), "time is up...") << "after 32 s";

  EXPECT_TRUE(waitUntil([&] { return wonShardsAreShown(); })) << "the player should win the prize";
}

TEST_F(RiddlesTest, aWrongAnswerClosesTheRiddleWithoutAPrize) {
  meetGoblin();
  clickWrongAnswer();
  wait(5s);
  EXPECT_EQ(client().frame.modalDialog(), nullptr) << "neither the riddle nor a prize should be shown";
}

TEST_F(RiddlesTest, aRiddleCanBeClosedButNotAnsweredAfterThirtySeconds) {
  meetGoblin();
  wait(30s);
  EXPECT_EQ(textOfFirstAnswer(), "time is up...");
  click(*riddle().btn_answers[0]);
  wait(4s);
  EXPECT_TRUE(riddleIsOpen()) << "the click shouldn't count as an answer";

  click(riddle().btn_close);
  wait(1s);
  EXPECT_EQ(client().frame.modalDialog(), nullptr) << "the riddle should be closed";
}

// The player asks the goblin for a riddle during the event, and again after it. The server can't be reached
// either time.
TEST_F(EventsTest, afterAFailedRequestTheGoblinStaysUnlessTheEventIsOver) {
  startEvent("GOBLINS");
  Goblins goblins(client());
  int removedGoblins = 0;
  const auto askForRiddle = [&] {
    goblins.requestRiddle(/*goblin=*/{}, /*removeGoblin=*/[&] { ++removedGoblins; });
    closeFailureNotice(*device);
    wait(1s);
  };
  stopServer();
  askForRiddle();
  EXPECT_EQ(removedGoblins, 0) << "the player should be able to ask the goblin again";

  endEvent();
  askForRiddle();
  EXPECT_EQ(removedGoblins, 1) << "asking again would be useless after the event";
}

TEST_F(EventsTest, brokenRiddlesAreSkipped) {
  std::vector<std::string> lines;
  runtime::Log log;
  log.sink = [&](const std::string& line) { lines.push_back(line); };
  const Record valid = {"Who?", "a", "b", "c", "d"};  // a question and four answers
  const Record withThreeAnswers = {"Who?", "a", "b", "c"};
  const Record withNumberAsAnswer = {"Who?", "a", "b", "c", 4};
  const Record withoutTexts = 5;
  const Record list = {valid, withThreeAnswers, withNumberAsAnswer, withoutTexts};
  EXPECT_EQ(readRiddles(list, log).size(), 1u) << "only the valid riddle should be left";
  EXPECT_EQ(lines.size(), 3u) << "each broken riddle should be logged";
}

// The player pays with catalysts, and then chooses one of three cups. A statuette below it means that the
// player has won shards of a card. The server has decided that at random when the player paid.
struct WarlockTest : EventsTest {
  static constexpr std::uint32_t price = 3;  // catalysts
  // One of three attempts is won on average. Among 40, there is practically always a victory and a defeat.
  static constexpr int mostAttempts = 40;

  WarlockTest() {
    startEvent("WARLOCK", [](Record& newPlayer) { newPlayer["catalysts"] = 300; });
    showGame();
  }
  void showGame() {
    client().navigator.showWarlock();
    wait(1s);
  }
  Screen_WarlockEvent& game() { return client().screens.get<Screen_WarlockEvent>(); }
  void pay() { click(game().btn_gamble); }
  bool canPay() { return game().btn_gamble.visible; }
  bool waitForCups() {
    return waitUntil([&] { return game().reveal_buttons[1]->visible; });
  }
  void chooseMiddleCup() { click(*game().reveal_buttons[1]); }
  bool statuetteIsBelowMiddleCup() { return game().displayObject("wg_game.wg_statuette2").visible; }
  // Whether the game shows how long the player has to wait for the next attempt
  bool waitingTimeIsShown() { return game().attemptBlocked(); }
};

TEST_F(WarlockTest, theWarlocksGameCanBeWonLostAndRepeated) {
  const runtime::Stage& stage = device->application->stage;
  bool hasEverWon = false, hasEverLost = false;
  for (int i = 0; i < mostAttempts && !(hasEverWon && hasEverLost); ++i) {
    ASSERT_TRUE(canPay());
    const std::uint32_t catalysts = user().catalysts();
    pay();
    ASSERT_TRUE(waitForCups());
    EXPECT_EQ(user().catalysts(), catalysts - price);
    EXPECT_FALSE(game().btn_back.enabled()) << "the player has paid, and should choose a cup";

    chooseMiddleCup();
    EXPECT_TRUE(stage.isInputBlocked()) << "the result is still shown";
    const bool hasWon = statuetteIsBelowMiddleCup();
    wait(3s);
    EXPECT_FALSE(stage.isInputBlocked());
    EXPECT_TRUE(waitingTimeIsShown());
    EXPECT_EQ(wonShardsAreShown(), hasWon) << "only a statuette below the cup should win shards";

    if (hasWon) {
      hasEverWon = true;
      closeWonShards();
    } else {
      hasEverLost = true;
    }
    waitForNextAttempt();
  }
  EXPECT_TRUE(hasEverWon) << "one of the attempts should be won";
  EXPECT_TRUE(hasEverLost) << "one of the attempts should be lost";
}

TEST_F(WarlockTest, theWarlocksGameCanBePaidAgainAfterAServerFailure) {
  stopServer();
  pay();
  closeFailureNotice(*device);
  wait(1s);
  EXPECT_TRUE(canPay());
}

TEST_F(WarlockTest, theWarlocksGameIsClosedAfterTheEvent) {
  const double eventEnd = client().session->active_weeklyevent()->finish_time;
  user().resetWeeklyEventCooldown(/*nextAttempt=*/eventEnd + 1);
  showGame();
  EXPECT_FALSE(waitingTimeIsShown()) << "the next attempt would be after the event";

  user().resetWeeklyEventCooldown(/*nextAttempt=*/0);  // as if the player had played before
  endEvent();
  showGame();
  EXPECT_FALSE(canPay());
  EXPECT_FALSE(waitingTimeIsShown()) << "there won't be another attempt";
}

// When the player pays, the server decides at random whether the game is won, whichever cup is chosen later.
// Before choosing one, the player visits the bank.
TEST_F(WarlockTest, theWarlocksGameContinuesAfterAVisitToTheBank) {
  bool hasWon = false;
  for (int i = 0; i < mostAttempts && !hasWon; ++i) {
    const std::uint32_t shardsBefore = ownedShards();
    pay();
    wait(200ms);
    hasWon = ownedShards() > shardsBefore;  // won shards are already added, but not shown yet
    EXPECT_EQ(savedShards(), ownedShards()) << "the server should save them before the player sees them";

    client().navigator.showBank({}, {});
    expectAllDataSaved();
    client().frame.leaveScreen();  // back to the game
    ASSERT_TRUE(waitForCups());
    chooseMiddleCup();
    wait(4s);
    EXPECT_EQ(wonShardsAreShown(), hasWon);
    if (hasWon) closeWonShards();
    waitForNextAttempt();
  }
  EXPECT_TRUE(hasWon) << "one of the attempts should be won";
}

TEST_F(WarlockTest, closingTheWarlocksGameBeforeChoosingACupEndsTheAttempt) {
  pay();
  wait(200ms);
  client().frame.forceCloseScreens();
  showGame();
  EXPECT_TRUE(game().btn_back.enabled()) << "the player shouldn't have to choose a cup";
  EXPECT_TRUE(waitingTimeIsShown()) << "the attempt was used up";
}

TEST_F(EventsTest, collectingAllShardsUnlocksTheirCard) {
  checksNextLogin = false;  // a new login wouldn't return these shards, which the server doesn't know of
  logInWithoutEvent();
  const std::uint32_t allShards = client().session->server_vars.CONQUEST_CARD_SHARDS_REQUIRED;
  gainAndShowShards(client(), "c_red_general", allShards);
  wait(1s);
  EXPECT_TRUE(user().inventoryCard("c_red_general"));
  const Dialog_ShardsReceived& reward = client().dialogs.get<Dialog_ShardsReceived>();
  EXPECT_FALSE(reward.btn_info.visible) << "it would explain that shards are missing";

  const runtime::DisplayObject& newCard = reward.displayObject("wg_frame");
  click(newCard);
  wait(1s);
  EXPECT_TRUE(dialogIsOpen<Dialog_CardInfo>(*device)) << "the card's details should be shown";
}

TEST_F(EventsTest, theRewardOfAQuestCanLeadToTheNextLeague) {
  constexpr std::uint32_t secondLeague = 1;  // from a rating of 500
  startEvent("PAUSE", [](Record& newPlayer) { newPlayer["rating"] = 495; });
  editPlayerOnServer(user().qvuid(), [](server::Player& player) {
    player.session()["daily_quests"]["daily_upgrades"][0] = 1;  // complete; brings 5 rating points
  });
  client().requests.renewSession();
  wait(1s);

  client().navigator.showQuestTracker("daily_upgrades");
  ASSERT_TRUE(waitForDialog<Dialog_QuestRewards>(*device));
  EXPECT_EQ(user().league(), secondLeague);
}

TEST_F(EventsTest, theSecretChestCanBeOpenedAfterItsWaitingTime) {
  constexpr std::uint32_t coinsInChest = 1500;
  logInWithoutEvent();
  const Dialog_SecretChest& chest = client().dialogs.get<Dialog_SecretChest>();
  client().navigator.showSecretChest();
  wait(1s);
  EXPECT_FALSE(chest.btn_open.visible);

  wait(secondsUntilChestOpens * 1s);
  ASSERT_TRUE(chest.btn_open.visible);
  const std::uint32_t coins = device->coins();
  click(chest.btn_open);
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(*device));
  EXPECT_EQ(device->coins(), coins + coinsInChest);
  EXPECT_FALSE(client().session->login->secret_chest_unlock_time) << "the chest should be gone";
}

}  // namespace
}  // namespace lobby
