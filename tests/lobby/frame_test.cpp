// The frame of the lobby: dialogs that wait for others to close, clicks, the back key, and the display.
#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/frame/jukebox.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rewards.h"
#include "lobby/screens/panel_lobby_top.h"
#include "lobby/screens/screen_booster.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

struct FrameTest : LobbyFixture {
  Device* device = nullptr;
  Client* client = nullptr;

  // Starts the game of a new player, and skips the first lesson.
  Client& logIn(const std::string& system = "Linux") {
    device = &startAndLogIn("anna", system);
    client = device->client.get();
    skipLesson(*device);
    return *client;
  }
  void click(runtime::DisplayObject& control) { tap(*device, control); }
  // The server reports all achievements that the player has earned so far, with one bit for each.
  void receiveAchievements(std::uint32_t achievements) {
    client->session->latest_server_achmask = achievements;
  }
  // Whether the game has asked to end its program. If it hasn't, the next frame ends it with another exit
  // code.
  bool programHasEnded() {
    runtime::Application& application = *device->application;
    constexpr int endedByGame = 0, endedByTest = 1;
    const auto nextFrame = application.stage.frame.add([&](double) { application.quit(endedByTest); });
    return application.run() == endedByGame;
  }
};

TEST_F(FrameTest, ACoveredDialogClosesAfterTheOneAboveIt) {
  Frame& frame = logIn().frame;
  auto& first = client->dialogs.get<Dialog_DefaultMsgBox>();
  auto& second = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  std::vector<std::string> events;
  frame.showModalDialog(first, {.onOpen = [&] { events.push_back("first open"); }});
  frame.showModalDialog(second, {.onOpen = [&] { events.push_back("second open"); }});

  frame.closeModalDialog(first, [&] { events.push_back("first closed"); });
  wait(2s);
  EXPECT_THAT(events, ElementsAre("first open", "second open")) << "the second dialog still covers the first";
  EXPECT_EQ(frame.modalDialog(), &second);

  frame.closeModalDialog(second, [&] { events.push_back("second closed"); });
  wait(2s);
  EXPECT_THAT(events, ElementsAre("first open", "second open", "second closed", "first closed"));
  EXPECT_EQ(frame.modalDialog(), nullptr) << "no dialog should be open";

  frame.closeModalDialog(first, [&] { events.push_back("gone already"); });
  EXPECT_EQ(events.back(), "gone already") << "the callback should be called even if the dialog isn't open";
}

// A dialog has a timeout, after which it asks to be closed in every frame. By then, another dialog is opening
// above it, so these requests have to wait.
TEST_F(FrameTest, CoveredDialogClosesOnceHoweverOftenThisIsRequested) {
  Frame& frame = logIn().frame;
  auto& timed = client->dialogs.get<Dialog_DefaultMsgBox>();
  auto& above = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  bool hasTimedOut = false;
  const auto closeAfterTimeout = [&] {
    if (hasTimedOut) frame.closeModalDialog(timed);
  };
  frame.showModalDialog(timed, {.onTick = closeAfterTimeout});
  wait(2s);
  frame.showModalDialog(above);
  hasTimedOut = true;
  wait(2s);

  int callbacksCalled = 0;
  frame.closeModalDialog(timed, [&] { ++callbacksCalled; });
  frame.closeModalDialog(timed, [&] { ++callbacksCalled; });
  frame.closeModalDialog(above);
  wait(3s);
  EXPECT_EQ(frame.modalDialog(), nullptr) << "both dialogs should be closed";
  EXPECT_EQ(callbacksCalled, 2) << "the callback of each request should be called";

  frame.showModalDialog(timed);  // without a timeout
  wait(2s);
  EXPECT_EQ(frame.modalDialog(), &timed) << "no earlier request should close it again";
}

// The listener is added before its dialog opens, and another dialog is shown first.
TEST_F(FrameTest, ClickListenersEndWhenTheirDialogCloses) {
  Frame& frame = logIn("Android").frame;
  auto& question = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  int clicksReported = 0;
  frame.onClick(question.btn_yes, [&] { ++clicksReported; });
  client->messages.showDefaultBox("TITLE", "slips in between");
  tap(*device, "OK");

  frame.showModalDialog(question);
  click(question.btn_yes);
  EXPECT_EQ(clicksReported, 1);

  frame.closeModalDialog(question);
  frame.showModalDialog(question);
  click(question.btn_yes);
  EXPECT_EQ(clicksReported, 1) << "the listener was only for the first showing";
}

// Two notices are shown at once, but they share one dialog.
TEST_F(FrameTest, ASecondBoxOfTheSameKindOpensAfterTheFirst) {
  logIn("Android");
  std::vector<std::string> closed;  // texts of the notices that the player has closed
  client->messages.showNoticeBox(/*title=*/"", "one", [&] { closed.push_back("one"); });
  client->messages.showNoticeBox(/*title=*/"", "two", [&] { closed.push_back("two"); });

  auto& box = client->dialogs.get<Dialog_NoticeMsgBox>();
  for (const char* text : {"one", "two"}) {
    EXPECT_EQ(box.textField("lbl_message").text(), text);
    click(box.btn_close);
    EXPECT_EQ(closed.back(), text);
  }
  EXPECT_FALSE(client->frame.modalDialog()) << "no dialog should be open";

  // Questions share another dialog.
  const auto ignoreAnswer = [](bool) {};
  client->messages.showConfirmationBox(/*title=*/{}, "one?", ignoreAnswer);
  client->messages.showConfirmationBox(/*title=*/{}, "two?", ignoreAnswer);
  const auto& question = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  EXPECT_EQ(question.textField("lbl_message").text(), "one?");
}

// A question is open, whose button NO leads back.
TEST_F(FrameTest, TheBackKeyClicksTheButtonThatLeadsBack) {
  logIn("Android");
  const auto pressBackKey = [&] {
    device->application->stage.pressKey(runtime::keyBack);
    device->application->stage.releaseKey(runtime::keyBack);
    wait(50ms);
  };
  std::vector<bool> answers;  // true for YES, false for NO
  client->messages.showConfirmationBox(/*title=*/{}, "?", [&](bool yes) { answers.push_back(yes); });

  client->frame.tutorial = "tut_fd";  // a lesson begins
  pressBackKey();
  EXPECT_THAT(answers, IsEmpty()) << "the key should be ignored during lessons";
  client->frame.tutorial = "";

  gui::Button& no = client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_no;
  no.visible = false;
  pressBackKey();
  EXPECT_THAT(answers, IsEmpty()) << "the hidden button can't be clicked, either";

  no.visible = true;
  pressBackKey();
  EXPECT_THAT(answers, ElementsAre(false));
}

// Returns where the panel ends on the display.
double rightEdgeOf(const Panel_LobbyTop& panel) {
  // The buttons on the panel's right are a group whose origin is at the panel's right edge. They are to the
  // left of this origin.
  const runtime::DisplayObject& buttons = panel.wg_rhs;
  return panel.x + buttons.x * panel.scaleX;
}

// Screens are centered and 16:9 at most. The panel above them uses the whole width.
TEST_F(FrameTest, ScreensAndPanelAdaptToTheDisplay) {
  logIn();
  const Screen_Lobby& screen = client->screens.get<Screen_Lobby>();
  const Panel_LobbyTop& panel = client->screens.get<Panel_LobbyTop>();
  const struct {
    int width, height;
    double screenWidth;
  } displays[] = {{.width = 1280, .height = 720, .screenWidth = 1280},
                  {.width = 2400, .height = 1080, .screenWidth = 1080 * 16 / 9.},
                  {.width = 1024, .height = 768, .screenWidth = 1024}};
  for (const auto& display : displays) {
    device->application->stage.resize(display.width, display.height);
    const double screenWidth = screen.bounds().width * screen.scaleX;
    EXPECT_DOUBLE_EQ(screenWidth, display.screenWidth);
    const double margins = display.width - display.screenWidth;
    EXPECT_DOUBLE_EQ(screen.x, margins / 2) << "the screen should be centered";
    EXPECT_DOUBLE_EQ(rightEdgeOf(panel), display.width) << "the panel should reach the display's right edge";
  }
}

// The avatar in the panel is a triangle, whose longest edge slants from the upper right to the lower left. A
// click on the avatar opens the player's own page.
TEST_F(FrameTest, TheTriangularAvatarIsClickableButNotTheAreaBesideIt) {
  Panel_LobbyTop& panel = logIn().screens.get<Panel_LobbyTop>();
  const runtime::Point lowerCorner{16, 150}, rightOfLowerCorner{120, 150};  // in the panel's coordinates
  EXPECT_FALSE(panel.hit(rightOfLowerCorner)) << "this area belongs to the screen below the panel";
  tap(*device, panel.globalMatrix() * lowerCorner);
  EXPECT_TRUE(waitUntil([&] { return client->frame.isOpen("asset_dlg_playerinfo"); }));
}

// Requests

TEST_F(FrameTest, RequestsBlockInputUntilTheyAreAnsweredOrFail) {
  logIn();
  const runtime::Stage& stage = device->application->stage;
  std::vector<bool> hasAnswer;  // of each request whose callback was called
  const auto sendRequest = [&] {
    client->requests.modalServerRequest("time.sync", Record::object(), [&](const runtime::RecordPtr& answer) {
      hasAnswer.push_back(answer != nullptr);
    });
  };
  sendRequest();
  EXPECT_TRUE(stage.isInputBlocked());
  wait(500ms);
  EXPECT_THAT(hasAnswer, ElementsAre(true));
  EXPECT_FALSE(stage.isInputBlocked());

  // Without an answer, a box asks the player to wait after 1.5 s, and shows the failure after 7 s.
  const auto boxIsShown = [&] { return client->gui.displayList.has(client->dialogs.get<Dialog_Process>()); };
  pauseServer();
  sendRequest();
  wait(1400ms);
  EXPECT_FALSE(boxIsShown()) << "after 1.4 s";
  wait(300ms);
  EXPECT_TRUE(boxIsShown()) << "after 1.7 s";
  wait(5700ms);
  EXPECT_FALSE(stage.isInputBlocked()) << "after 7.4 s, the player has to close the box";
  EXPECT_EQ(hasAnswer.size(), 1u) << "the second callback should wait until the box is closed";

  tap(*device, "GOT IT");
  EXPECT_THAT(hasAnswer, ElementsAre(true, false));
  EXPECT_FALSE(boxIsShown());
}

// The home screen

// The parameter is the sample player whom new accounts resemble.
struct HomeTest : FrameTest, testing::WithParamInterface<const char*> {
  Screen_Lobby& home() { return client->screens.get<Screen_Lobby>(); }
  // Whether a dialog, another screen or a lesson has opened
  bool somethingHasOpened() {
    const Frame& frame = client->frame;
    return frame.modalDialog() || frame.screen() != &home() || frame.tutorialRuns();
  }
  void returnHome() {
    const Frame& frame = client->frame;
    if (frame.tutorialRuns()) skipLesson(*device);
    while (gui::Symbol* dialog = frame.modalDialog()) {
      runtime::DisplayObject* closeButton = dialog->find("btn_close");
      if (!closeButton) closeButton = &dialog->displayObject("btn_take");  // closes the daily bonus
      click(*closeButton);
      waitUntil([&] { return frame.modalDialog() != dialog; });
    }
    while (frame.screen() != &home()) click(frame.screen()->displayObject("btn_back"));
    wait(1s);  // because a news notice may cover the panel
  }
  // Returns all visible objects that can be clicked. These are the ones over which the mouse becomes a hand.
  static std::vector<runtime::DisplayObject*> controlsIn(const runtime::Container& view) {
    std::vector<runtime::DisplayObject*> controls;
    for (const auto& child : view.children()) {
      if (!child->visible || !child->touchable) continue;
      const bool isControl = child->handCursor;
      if (isControl) {
        controls.push_back(child.get());
      } else if (const auto* inner = dynamic_cast<const runtime::Container*>(child.get())) {
        const auto innerControls = controlsIn(*inner);
        controls.insert(controls.end(), innerControls.begin(), innerControls.end());
      }
    }
    return controls;
  }
};

// Taps each control of the home screen and of the panel above it. Each has to open a dialog, another screen
// or a lesson. Runs for a new player and for a rich one, who has more controls, such as the VIP sign.
TEST_P(HomeTest, EveryControlOfTheHomeScreenResponds) {
  newPlayersAre = GetParam();  // "new" or "rich"
  restartServer();
  logIn("Android");
  wait(100ms);
  returnHome();  // closes the daily bonus

  std::vector<runtime::DisplayObject*> controls = controlsIn(home());
  const auto controlsOfPanel = controlsIn(client->screens.get<Panel_LobbyTop>());
  controls.insert(controls.end(), controlsOfPanel.begin(), controlsOfPanel.end());
  EXPECT_GT(controls.size(), 20u) << "some controls weren't found";
  for (runtime::DisplayObject* control : controls) {
    click(*control);
    ASSERT_TRUE(waitUntil([&] { return somethingHasOpened(); })) << control->name;
    returnHome();
  }
  EXPECT_THAT(device->log, testing::Not(testing::Contains(testing::HasSubstr("error"))));
}

INSTANTIATE_TEST_SUITE_P(Players, HomeTest, testing::Values("new", "rich"));

// Rewards

// The player has found a chest, which is part of the server's answer. The warehouse has a few places for
// chests.
struct FoundChestTest : FrameTest {
  static constexpr int coins = 70;  // what the chest contains
  Record chest;
  int timesLobbyContinued = 0;  // should be 1 after each answer

  FoundChestTest() {
    logIn();
    const double almostHalfAnHour = 30 * 60 - 0.5;  // seconds; the dialog rounds up to minutes
    chest = {{"size", "SMALL"},
             {"content_type", "coins"},
             {"content_amount", coins},
             {"timer_end_time", client->loop.clock.now() + almostHalfAnHour}};
  }
  ~FoundChestTest() override {
    // The server doesn't know of this chest, and the fixture compares the player with a new login at the end.
    const InventoryTrophy* storedChest = device->user().inventoryTrophy("tr_1");
    if (storedChest) device->user().removeTrophy(*storedChest);
  }
  // Stores and shows the chest that the answer contains. The lobby continues when the player has closed the
  // chest's dialog, or at once if there is none. Returns whether the chest is stored.
  bool storeAndShowChest(const Record& answer) {
    return checkAndShowNewTrophyChest(*client, answer, /*on_close=*/[this] { ++timesLobbyContinued; });
  }
  // Returns the coins in the warehouse's first chest; 0 if no chest is stored.
  std::uint32_t coinsInStoredChest() const {
    const InventoryTrophy* storedChest = device->user().inventoryTrophy("tr_1");
    return storedChest ? storedChest->content_amount : 0;
  }
  const Dialog_NewTrophy& dialog() const { return client->dialogs.get<Dialog_NewTrophy>(); }
};

TEST_F(FoundChestTest, AFoundChestIsStoredAndShown) {
  const bool isStored = storeAndShowChest({{"trophy_chest", chest}, {"trophy_sku_id", /*place*/ "tr_1"}});
  EXPECT_TRUE(isStored);
  wait(1s);
  EXPECT_EQ(dialog().textField("lbl_timer").text(), "30min.") << "the chest opens in half an hour";
  EXPECT_EQ(timesLobbyContinued, 0) << "the dialog should stay until the player closes it";

  click(dialog().btn_close);
  wait(1s);
  EXPECT_EQ(timesLobbyContinued, 1);
  EXPECT_EQ(coinsInStoredChest(), coins);
}

TEST_F(FoundChestTest, AFoundChestIsShownButNotStoredIfTheWarehouseIsFull) {
  chest["error"] = "no_free_slot";
  const bool isStored = storeAndShowChest({{"trophy_chest", chest}});
  EXPECT_FALSE(isStored);
  wait(1s);
  EXPECT_EQ(timesLobbyContinued, 0) << "the dialog should stay until the player closes it";

  click(dialog().btn_close);
  wait(1s);
  EXPECT_EQ(timesLobbyContinued, 1);
  EXPECT_EQ(coinsInStoredChest(), 0) << "there should be no chest";
}

// The player can't enter the warehouse during its upgrade.
TEST_F(FoundChestTest, AFoundChestOpensAfterTheUpgradeOfTheWarehouse) {
  const double now = client->loop.clock.now();
  const double almostTwoHours = 2 * 3600 - 0.5;  // seconds
  const auto& sku = *client->items.find<InventoryBuildingSKU>("bld_warehouse");
  device->user().putNewInventoryBuilding(sku).startUpgrade(now + almostTwoHours);
  chest["timer_end_time"] = now;
  storeAndShowChest({{"trophy_chest", chest}, {"trophy_sku_id", /*place*/ "tr_1"}});
  wait(1s);
  EXPECT_EQ(dialog().textField("lbl_timer").text(), "2h.");
  const BuildingSite& warehouse = client->screens.get<Screen_Lobby>().siteOf("bld_warehouse");
  EXPECT_FALSE(warehouse.cell.displayObject("wg_exclamation").visible) << "there is nothing to collect yet";

  click(dialog().btn_close);
  wait(1s);
  device->user().removeInventoryItem("bld_warehouse");  // the server doesn't know of it
}

TEST_F(FoundChestTest, TheLobbyContinuesAtOnceIfNoChestCanBeShown) {
  const Record answerWithoutChest = Record::object();
  EXPECT_FALSE(storeAndShowChest(answerWithoutChest)) << "nothing should be stored";
  EXPECT_EQ(timesLobbyContinued, 1);
  wait(1s);
  EXPECT_EQ(coinsInStoredChest(), 0) << "there should be no chest";

  chest["size"] = "HUGE";  // the dialog only knows small, medium and big chests
  EXPECT_TRUE(storeAndShowChest({{"trophy_chest", chest}, {"trophy_sku_id", /*place*/ "tr_1"}}));
  EXPECT_EQ(timesLobbyContinued, 2);

  wait(1s);
  EXPECT_EQ(coinsInStoredChest(), coins) << "the chest should be stored all the same";
  EXPECT_EQ(timesLobbyContinued, 2) << "the lobby should only continue once after each answer";
}

// The dialog has room for one resource. If a reward has several, emeralds come first.
TEST_F(FrameTest, AMixedRewardShowsTheAmountThatFitsItsIcon) {
  logIn();
  const std::uint32_t emeraldsOnServer = device->emeralds();
  const int emeraldsGained = 5, coinsGained = 100, newTotalOfEmeralds = 12;
  const Record reward = {{"hardcurrency_gain", emeraldsGained},
                         {"hardcurrency", newTotalOfEmeralds},
                         {"softcurrency_gain", coinsGained}};
  processAndShowQuestReward(*client, /*title=*/"", /*text=*/"", reward);

  EXPECT_EQ(device->emeralds(), newTotalOfEmeralds);
  const auto& dialog = client->dialogs.get<Dialog_QuestRewards>();
  EXPECT_EQ(dialog.textField("lbl_reward").text(), "+5") << "the player gains 5 emeralds";
  const runtime::Image& icon = dialog.child("wg_icon");
  EXPECT_EQ(icon.texture, client->gui.picture("icon_emerald"));

  // The server doesn't know of this reward, and the fixture compares the player with a new login at the end.
  device->user().adjustHardCurrency(emeraldsOnServer);
}

// Rich players have earned a pennant, which is worth 5 emeralds, and a flag, worth 15, but they haven't
// collected these rewards yet.
TEST_F(FrameTest, EachAchievementIsRewardedOnce) {
  newPlayersAre = "rich";
  restartServer();
  logIn("Android");
  closeDialogs(*device);  // the daily bonus
  const auto& dialog = client->dialogs.get<Dialog_Achievements>();
  // Returns the emeralds that can be collected for each of the three; "---" if there is nothing to collect.
  const auto rewardsForPennantsFlagsAndBanners = [&] {
    std::string rewards;
    for (const char* row : {"wg_row1", "wg_row2", "wg_row3"}) {
      rewards += dialog.textField(std::string(row) + ".lbl_reward").text() + " ";
    }
    return rewards;
  };
  const std::uint32_t emeralds = device->emeralds();
  client->navigator.showAchievements(device->user());
  EXPECT_EQ(rewardsForPennantsFlagsAndBanners(), "5 15 --- ");

  gui::Button& collectPennants = dialog.button("wg_row1.btn_collect");
  click(collectPennants);
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(*device));
  EXPECT_EQ(device->emeralds(), emeralds + 5);
  click(client->dialogs.get<Dialog_CollectedResources>().btn_close);
  EXPECT_EQ(rewardsForPennantsFlagsAndBanners(), "--- 15 --- ");

  click(dialog.btn_close);
  client->navigator.showAchievements(device->user());
  EXPECT_EQ(rewardsForPennantsFlagsAndBanners(), "--- 15 --- ")
      << "collected rewards shouldn't be offered again";
}

// Badges are in the first row of the second page. The player has earned one, and nothing else.
TEST_F(FrameTest, AchievementsOpenOnThePageThatHasAReward) {
  restartServerWith([](Record& settings) {
    constexpr std::uint32_t duelistBadge = 1 << 12;
    settings["players"]["new"]["user"]["achievements"] = duelistBadge;
  });
  logIn("Android");
  client->navigator.showAchievements(device->user());
  const auto& dialog = client->dialogs.get<Dialog_Achievements>();
  const runtime::TextField& titleOfFirstRow = dialog.textField("wg_row1.lbl_category");
  EXPECT_EQ(titleOfFirstRow.text(), "Badges");

  click(dialog.button("wg_row1.btn_collect"));
  ASSERT_TRUE(waitForDialog<Dialog_CollectedResources>(*device));
  wait(1s);
  click(client->dialogs.get<Dialog_CollectedResources>().btn_close);
  wait(1s);
  EXPECT_EQ(titleOfFirstRow.text(), "Badges") << "collecting the last reward shouldn't change the page";
}

// The achievements of the lowest tier are called pennants. They are in the first row of the list.
TEST_F(FrameTest, NewAchievementsUpdateTheirOpenListButNoOtherView) {
  logIn("Android");
  constexpr std::uint32_t looterPennant = 0b0001, collectorPennant = 0b1000;

  client->navigator.showAchievements(device->user());
  receiveAchievements(looterPennant);
  wait(100ms);
  const gui::Button& collectRewardsOfFirstRow =
      client->dialogs.get<Dialog_Achievements>().button("wg_row1.btn_collect");
  EXPECT_TRUE(collectRewardsOfFirstRow.enabled()) << "the open list should offer the pennant's reward";
  client->frame.closeModalDialog(*client->frame.modalDialog());

  // While a booster opens, BACK is disabled. An update of this screen would end the animation at once.
  const auto* booster = client->items.find<InventoryBoosterSKU>(client->items.boosters.front());
  const std::string cardInBooster = client->items.special_cards.front();
  showSpecialCards(*client, booster, {cardInBooster});  // starts the animation
  receiveAchievements(looterPennant | collectorPennant);
  wait(100ms);
  const gui::Button& back = client->screens.get<Screen_Booster>().btn_back;
  EXPECT_FALSE(back.enabled()) << "the booster should still be opening";
}

// Other players

// A new player looks up Marta.
struct PlayerLookupTest : FrameTest {
  std::string martasId;
  int lookupsEnded = 0;  // a lookup ends when its dialog has closed

  PlayerLookupTest() {
    newPlayersAre = "rich";  // makes Marta a VIP with the rank of a marquess, in the clan WOLVES
    restartServer();
    martasId = startAndLogIn("marta").user().qvuid();
    newPlayersAre = "new";
    restartServer();
    logIn("Android");
  }
  void lookUpMarta() {
    client->navigator.fetchAndShowPlayerLookup(martasId, client->completion([&] { ++lookupsEnded; }));
  }
};

// Marta is a VIP player with the rank of a marquess, in the clan WOLVES.
TEST_F(PlayerLookupTest, PlayerLookupOnlyShowsWhatIsPublic) {
  lookUpMarta();
  ASSERT_TRUE(waitForDialog<Dialog_PlayerLookup>(*device)) << testing::PrintToString(device->log);
  const auto& dialog = client->dialogs.get<Dialog_PlayerLookup>();
  EXPECT_EQ(dialog.textField("lbl_player_name").text(), "Marquess Marta");
  EXPECT_EQ(dialog.textField("wg_clan.lbl_title").text(), "WOLVES");
  EXPECT_TRUE(dialog.displayObject("wg_vip").filters.empty()) << "Marta is a VIP, so the sign isn't gray";
  EXPECT_FALSE(dialog.btn_clan_kick.visible) << "only the leader of Marta's clan can expel her";
  EXPECT_EQ(client->session->cached_users.at(martasId)->softCurrency(), 0)
      << "balances of others are private";
}

TEST_F(PlayerLookupTest, ALookupWithinHalfAMinuteNeedsNoServer) {
  lookUpMarta();
  ASSERT_TRUE(waitForDialog<Dialog_PlayerLookup>(*device));
  click(client->dialogs.get<Dialog_PlayerLookup>().btn_close);
  EXPECT_EQ(lookupsEnded, 1);

  stopServer();
  lookUpMarta();
  EXPECT_TRUE(dialogIsOpen<Dialog_PlayerLookup>(*device)) << "the player's data should come from the cache";
}

TEST_F(PlayerLookupTest, ALaterLookupShowsWhatHasChanged) {
  lookUpMarta();
  ASSERT_TRUE(waitForDialog<Dialog_PlayerLookup>(*device));
  closeDialogs(*device);
  closeGame(*devices.front());  // Marta's
  editPlayerOnServer(martasId, [](server::Player& marta) { marta.user()["clan_tag"] = nullptr; });

  wait(30s);
  lookUpMarta();
  ASSERT_TRUE(waitForDialog<Dialog_PlayerLookup>(*device));
  const auto& dialog = client->dialogs.get<Dialog_PlayerLookup>();
  EXPECT_FALSE(dialog.displayObject("wg_clan").visible) << "Marta has left her clan";
}

TEST_F(FrameTest, PlayerLookupEndsWithoutADialogForUnknownPlayers) {
  logIn("Android");
  bool hasEnded = false;
  client->navigator.fetchAndShowPlayerLookup("se@nobody", client->completion([&] { hasEnded = true; }));
  EXPECT_TRUE(waitUntil([&] { return hasEnded; }));
  EXPECT_FALSE(client->frame.modalDialog());
}

// The end of a session

// Anna starts the game in a second window, which covers the first one. There, two boxes are open, and the
// reason for the session's end has to be shown above them.
TEST_F(FrameTest, ASecondLoginEndsTheFirstSessionAndSaysWhy) {
  logIn();
  const auto onNoticeClosed = [] { FAIL() << "the player hasn't closed the notice"; };
  client->messages.showNoticeBox(/*title=*/"", "a notice", onNoticeClosed);
  client->messages.showDefaultBox(/*title=*/"", "a question above the notice");
  wait(2s);

  device->goToBackground();
  startGame("anna");
  const auto& box = client->dialogs.get<Dialog_FatalMsgBox>();
  ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() == &box; }));
  EXPECT_THAT(box.textField("lbl_message").text(), testing::StartsWith("The game is already running"));
  EXPECT_THAT(reportedEvents("anna"), testing::Contains("SessionConflict"));

  wait(800ms);  // the box opens in 0.7 s
  click(box.btn_close);
  EXPECT_TRUE(programHasEnded()) << "the button should end the program";
  EXPECT_EQ(client->frame.modalDialog(), &box) << "the button shouldn't close the box and let Anna play on";
}

struct ServerMessagesTest : FrameTest {
  ServerMessagesTest() {
    logIn();
    wait(1s);  // by then, all requests of the login have been answered
  }
  // Lets the game handle a message as if the server had sent it.
  void receive(const Record& message) {
    client->server.transport->notifications.dispatch(device->application->errors, message);
  }
};

// Only the coins are compared here. At the end, the fixture compares all data of the player with those on the
// server.
TEST_F(ServerMessagesTest, InvalidServerMessagesChangeNothing) {
  const std::uint32_t coins = device->coins();
  const struct {
    const char* fault;
    const char* message;
  } invalidMessages[] = {
      {"the amount is missing", R"({"__cmd": "resource.add", "resource": "coins"})"},
      {"the amount isn't a number", R"({"__cmd": "resource.add", "resource": "coins", "amount": "many"})"},
      {"there is no such resource", R"({"__cmd": "resource.add", "resource": "mud", "amount": 7})"},
      {"the clan's record is truncated", R"({"__cmd": "clanwar.finished", "clan": "{\"tag\": "})"}};
  for (const auto& [fault, message] : invalidMessages) {
    receive(runtime::parse(message));
    EXPECT_EQ(device->coins(), coins) << fault;
  }
}

TEST_F(ServerMessagesTest, ServerMessagesAnnounceCoinsAndMail) {
  const std::uint32_t coins = device->coins();
  const std::uint32_t newTotal = 7;  // despite its name, "resource.add" sets the total
  receive({{"__cmd", "resource.add"}, {"resource", "coins"}, {"amount", newTotal}});
  EXPECT_EQ(device->coins(), newTotal);
  device->user().adjustSoftCurrency(coins);  // as on the server, with which the fixture compares the player

  client->session->mailbox.has_unfetched_mail = false;
  receive({{"__cmd", "mail.received"}});
  EXPECT_TRUE(client->session->mailbox.has_unfetched_mail);
}

// The player earns two achievements in a battle. Back in the lobby, each has a notice, which is shown for
// 6.7 s.
TEST_F(FrameTest, NewAchievementsSlideInOneAfterAnother) {
  logIn();
  const auto shownNotice = [&]() -> std::string {  // the achievement's title; "" if no notice is shown
    const auto* notice =
        dynamic_cast<gui::Symbol*>(client->gui.displayList.getAtZOrder(gui::LAYER::GUI_POPUP));
    return notice ? notice->textField("lbl_name").text() : "";
  };
  constexpr std::uint32_t looterPennant = 0b01, looterFlag = 0b10;
  bool& isLobbyVisible = client->gui.displayList.container().visible;
  isLobbyVisible = false;  // as in a battle
  receiveAchievements(looterPennant | looterFlag);
  wait(1s);
  EXPECT_EQ(shownNotice(), "") << "battles shouldn't be disturbed";

  isLobbyVisible = true;
  wait(100ms);
  EXPECT_EQ(shownNotice(), "Looter Pennant");
  wait(6s);
  EXPECT_EQ(shownNotice(), "Looter Pennant");
  wait(1s);
  EXPECT_EQ(shownNotice(), "Looter Flag");
  wait(7s);
  EXPECT_EQ(shownNotice(), "");
}

// Names need at least five letters.
TEST_F(FrameTest, EnterConfirmsThePlayersNewName) {
  logIn();
  wait(1s);
  click(client->screens.get<Panel_LobbyTop>().btn_change_name);
  wait(1s);
  runtime::Stage& stage = device->application->stage;
  const auto typeAndPressEnter = [&](const std::string& letters) {
    for (const char letter : letters) stage.type({letter});
    stage.pressKey('\r');
    stage.releaseKey('\r');
    wait(1s);
  };

  typeAndPressEnter("Ann");
  EXPECT_TRUE(client->frame.modalDialog()) << "a name that is too short is rejected";

  typeAndPressEnter("abel");  // completes the name
  EXPECT_FALSE(client->frame.modalDialog()) << "the dialog should close";
  EXPECT_EQ(device->user().personalData().name, "Annabel");

  closeGame(*device);
  logIn();
  EXPECT_EQ(device->user().personalData().name, "Annabel") << "the next login shouldn't replace it";
}

// Anna Berg starts the game's build for Steam, and earns an achievement in a battle. Steam gets it at once,
// since the player may close the game before the battle ends.
TEST_F(FrameTest, SteamProvidesThePlayersNameAndReceivesAchievements) {
  const Record steamUser = {{"id", "s1"}, {"name", "Anna Berg"}, {"proof", networkSignature("sm@s1")}};
  device = &startGame("anna", "Linux", /*answers=*/{{"GetPlatformID", "sm"}, {"UserLoggedIn", steamUser}});
  client = device->client.get();
  client->config.STEAM_APP = 1;  // the game's id on Steam; without it, achievements aren't reported there
  std::vector<std::string> reported;  // achievements
  auto& extension = dynamic_cast<platform::LocalExtension&>(client->extension());
  extension.onCall = [&](const auto& function, const auto& arguments) {
    if (function == "Steam_SetAchievement") reported.push_back(arguments.at(0));
  };
  ASSERT_TRUE(waitForLogin(*device));
  skipLesson(*device);
  EXPECT_EQ(client->session->user_profile.last_name, "Berg");

  client->gui.displayList.container().visible = false;  // the lobby is hidden, as in a battle
  constexpr std::uint32_t duelistBadge = 0b1'000'000'000'000;
  receiveAchievements(duelistBadge);
  wait(1s);
  EXPECT_THAT(reported, ElementsAre("ACH_DUELIST_1")) << "this is the badge's id on Steam";
}

// The mixer repeats the music on the channel on which it has begun. If the jukebox started it again on a new
// channel, there would be a short pause.
TEST_F(FrameTest, MusicLoopsWithoutAPauseUntilItFades) {
  logIn();
  const auto music = runtime::Sound::load(device->application->files.path("assets/gui/sounds/bell.wav"));
  const auto channelsWithMusic = [&] {
    std::vector<const runtime::SoundChannel*> channels;
    for (const auto& channel : device->application->mixer.playing()) {
      if (&channel->sound() == music.get()) channels.push_back(channel.get());
    }
    return channels;
  };
  const double volume = 0.4;
  const Jukebox::Track track{music};
  Jukebox jukebox(client->gui, {track}, volume);

  jukebox.start();
  const auto channelsAtStart = channelsWithMusic();
  ASSERT_EQ(channelsAtStart.size(), 1u);
  EXPECT_EQ(channelsAtStart[0]->volume(), volume) << "the music shouldn't fade in";

  const auto threeTimesItsLength = 3 * music->seconds() * 1s;
  wait(threeTimesItsLength);
  EXPECT_EQ(channelsWithMusic(), channelsAtStart) << "the music should loop on the same channel";

  jukebox.stop();
  wait(2100ms);  // it fades for 2 s
  EXPECT_THAT(channelsWithMusic(), IsEmpty());
}

}  // namespace
}  // namespace lobby
