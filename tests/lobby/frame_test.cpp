// The frame of the lobby: dialogs that wait for others to close, clicks, the back key, and the display.
#include "lobby/dialogs/dialog_achievements.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/jukebox.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/rewards.h"
#include "lobby/rules/achievements_set.h"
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

  Client& logIn(const std::string& system = "Linux") {
    device = &startAndLogIn("anna", system);
    client = device->client.get();
    if (client->frame.tutorialRuns()) client->tutorial.skip();
    return *client;
  }
  void pass(double seconds) {
    for (int i = 0; i < seconds * 100; ++i) runFrame();
  }
  void click(runtime::DisplayObject& control) { tap(*device, control); }
  std::string noticeText() {
    return client->dialogs.get<Dialog_NoticeMsgBox>().textField("lbl_message").text();
  }
};

TEST_F(FrameTest, ACoveredDialogClosesAfterTheOneAboveIt) {
  Frame& frame = logIn().frame;
  auto& first = client->dialogs.get<Dialog_DefaultMsgBox>();
  auto& second = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  std::vector<std::string> happened;
  const auto note = [&](const char* what) { return [&happened, what] { happened.push_back(what); }; };

  frame.showModalDialog(first, {.on_open = note("first open")});
  frame.showModalDialog(second, {.on_open = note("second open")});
  frame.closeModalDialog(first, note("first closed"));  // it is still covered by the second dialog
  pass(2);
  EXPECT_THAT(happened, ElementsAre("first open", "second open"));
  EXPECT_EQ(frame.modalDialog(), &second);
  frame.closeModalDialog(second, note("second closed"));
  pass(2);
  EXPECT_THAT(happened, ElementsAre("first open", "second open", "second closed", "first closed"));
  EXPECT_EQ(frame.modalDialog(), nullptr);
  frame.closeModalDialog(first, note("gone already"));
  EXPECT_EQ(happened.back(), "gone already");
}

// The dialog times out while another one covers it. From then on it tries to close itself in every frame.
TEST_F(FrameTest, DialogThatClosesItselfWhileCoveredOpensAgain) {
  Frame& frame = logIn().frame;
  auto& timed = client->dialogs.get<Dialog_DefaultMsgBox>();
  auto& above = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  bool is_over = false;
  int closed = 0;
  frame.showModalDialog(timed, {.on_tick = [&] {
                          if (is_over) frame.closeModalDialog(timed);
                        }});
  pass(2);
  is_over = true;
  frame.showModalDialog(above);
  pass(2);
  for (int i = 0; i < 2; ++i) frame.closeModalDialog(timed, [&] { ++closed; });
  frame.closeModalDialog(above);
  pass(3);
  EXPECT_EQ(frame.modalDialog(), nullptr);
  EXPECT_EQ(closed, 2) << "all callbacks for its end are called";
  frame.showModalDialog(timed);
  pass(2);
  EXPECT_EQ(frame.modalDialog(), &timed);
}

TEST_F(FrameTest, ClickListenersEndWhenTheirDialogCloses) {
  Frame& frame = logIn("Android").frame;
  auto& asked = client->dialogs.get<Dialog_ConfirmationMsgBox>();
  int pressed = 0;
  frame.onClick(asked.btn_yes, [&] { ++pressed; });
  client->requests.showDefaultBox("TITLE", "slips in between");
  tap(*device, "OK");
  frame.showModalDialog(asked);
  click(asked.btn_yes);
  EXPECT_EQ(pressed, 1);
  frame.closeModalDialog(asked);
  frame.showModalDialog(asked);
  click(asked.btn_yes);
  EXPECT_EQ(pressed, 1);
}

TEST_F(FrameTest, ASecondBoxOfTheSameKindOpensAfterTheFirst) {
  logIn("Android");
  std::vector<std::string> closed;
  for (const std::string name : {"one", "two"}) {
    client->requests.showNoticeBox("", name, [&closed, name] { closed.push_back(name); });
  }
  for (const char* name : {"one", "two"}) {
    EXPECT_EQ(noticeText(), name);
    click(client->dialogs.get<Dialog_NoticeMsgBox>().btn_close);
    EXPECT_EQ(closed.back(), name);
  }
  EXPECT_FALSE(client->frame.modalDialog());
}

TEST_F(FrameTest, TheBackKeyClicksTheButtonThatLeadsBack) {
  logIn("Android");
  const auto back = [&] {
    device->application->stage.pressKey(runtime::keyBack);
    device->application->stage.releaseKey(runtime::keyBack);
    pass(0.05);
  };
  std::vector<bool> answers;
  const auto ask = [&] {
    client->requests.showConfirmationBox({}, "?", [&](bool yes) { answers.push_back(yes); });
  };
  ask();
  client->frame.tutorial = "tut_fd";
  back();
  EXPECT_THAT(answers, IsEmpty());
  client->frame.tutorial = "";
  gui::Button& no = client->dialogs.get<Dialog_ConfirmationMsgBox>().btn_no;
  no.visible = false;
  back();
  EXPECT_THAT(answers, IsEmpty()) << "the hidden button can't be clicked, either";
  no.visible = true;
  back();
  EXPECT_THAT(answers, ElementsAre(false));
}

TEST_F(FrameTest, ScreensAndPanelAdaptToTheDisplay) {
  logIn();
  const struct {
    int width, height;
    double screenLeft, screenWidth, panelRight;
  } displays[] = {{1280, 720, 0, 1280, 1280}, {2400, 1080, 240, 1920, 2400}, {1024, 768, 0, 1024, 1024}};
  for (const auto& display : displays) {
    device->application->stage.resize(display.width, display.height);
    const Screen_Lobby& screen = client->screens.get<Screen_Lobby>();
    EXPECT_DOUBLE_EQ(screen.x, display.screenLeft);
    EXPECT_DOUBLE_EQ(screen.bounds().width * screen.scaleX, display.screenWidth);
    const Panel_LobbyTop& panel = client->screens.get<Panel_LobbyTop>();
    EXPECT_DOUBLE_EQ(panel.x + panel.wg_rhs.x * panel.scaleX, display.panelRight);
  }
}

// Requests

TEST_F(FrameTest, TheWholeAvatarIsClickableAndNothingBesideIt) {
  Panel_LobbyTop& panel = logIn().screens.get<Panel_LobbyTop>();
  EXPECT_FALSE(panel.hit({120, 150})) << "the area below its slanting edge belongs to the screen";
  tap(*device, panel.globalMatrix() * runtime::Point{16, 150});
  EXPECT_TRUE(waitUntil([&] { return client->frame.isOpen("asset_dlg_playerinfo"); }));
}

TEST_F(FrameTest, ARequestIsAnsweredOnceOrFails) {
  logIn();
  std::vector<bool> answered;
  const auto ask = [&] {
    client->requests.modalServerRequest("time.sync", Record::object(), [&](const runtime::RecordPtr& answer) {
      answered.push_back(answer != nullptr);
    });
  };
  const auto& box = client->dialogs.get<Dialog_Process>();
  ask();
  EXPECT_TRUE(device->application->stage.isInputBlocked());
  pass(0.5);
  EXPECT_THAT(answered, ElementsAre(true));
  EXPECT_FALSE(device->application->stage.isInputBlocked());

  const auto running = std::move(server);  // the server stops answering
  ask();
  pass(1.4);
  EXPECT_FALSE(client->gui.displayList.has(box));
  pass(0.3);
  EXPECT_TRUE(client->gui.displayList.has(box));
  pass(5.7);
  EXPECT_FALSE(device->application->stage.isInputBlocked());
  EXPECT_EQ(answered.size(), 1u);
  tap(*device, "GOT IT");
  EXPECT_THAT(answered, ElementsAre(true, false));
  EXPECT_FALSE(client->gui.displayList.has(box));
}

// The home screen

struct HomeTest : FrameTest, testing::WithParamInterface<const char*> {};

TEST_P(HomeTest, EveryControlOfTheHomeScreenResponds) {
  newPlayersAre = GetParam();
  restartServer();
  logIn("Android");
  const Frame& frame = client->frame;
  const Screen_Lobby& screen = client->screens.get<Screen_Lobby>();
  const auto isAnswered = [&] {
    return frame.modalDialog() || frame.screen() != &screen || frame.tutorialRuns();
  };
  const auto goBack = [&] {
    if (frame.tutorialRuns()) client->tutorial.skip();
    while (gui::Symbol* dialog = frame.modalDialog()) {
      auto* button = dialog->find("btn_close");
      click(button ? *button : dialog->displayObject("btn_take"));
      waitUntil([&] { return frame.modalDialog() != dialog; });
    }
    while (frame.screen() != &screen) click(frame.screen()->displayObject("btn_back"));
    pass(1);  // waits, because a news notice may cover the panel
  };
  pass(0.1);
  goBack();  // closes the daily bonus

  std::vector<runtime::DisplayObject*> controls;
  const std::function<void(const runtime::Container&)> collect = [&](const runtime::Container& in) {
    for (const auto& child : in.children()) {
      if (!child->visible || !child->touchable) continue;
      if (child->handCursor) {
        controls.push_back(child.get());
      } else if (const auto* inner = dynamic_cast<const runtime::Container*>(child.get())) {
        collect(*inner);
      }
    }
  };
  collect(screen);
  collect(client->screens.get<Panel_LobbyTop>());
  EXPECT_GT(controls.size(), 20u);
  for (runtime::DisplayObject* control : controls) {
    click(*control);
    ASSERT_TRUE(waitUntil(isAnswered)) << control->name;
    goBack();
  }
  EXPECT_THAT(device->log, testing::Not(testing::Contains(testing::HasSubstr("error"))));
}

INSTANTIATE_TEST_SUITE_P(Players, HomeTest, testing::Values("new", "rich"));

// Rewards

TEST_F(FrameTest, AFoundChestIsStoredIfThereIsAFreeSlot) {
  logIn();
  const Record chest = {{"size", "SMALL"},
                        {"content_type", "coins"},
                        {"content_amount", 70},
                        {"timer_end_time", client->loop.clock.now() + 1799.5}};
  Record full = chest, odd = chest;
  full["error"] = "no_free_slot";
  odd["size"] = "HUGE";
  const struct {
    Record answer;
    bool isStored, isShown;
  } cases[] = {{{{"trophy_chest", chest}, {"trophy_sku_id", "tr_1"}}, true, true},
               {{{"trophy_chest", full}}, false, true},
               {{{"trophy_chest", odd}, {"trophy_sku_id", "tr_1"}}, true, false},
               {Record::object(), false, false}};
  for (const auto& [answer, isStored, isShown] : cases) {
    int closed = 0;
    EXPECT_EQ(checkAndShowNewTrophyChest(*client, answer, [&] { ++closed; }), isStored) << answer;
    EXPECT_EQ(closed, isShown ? 0 : 1) << answer;
    pass(1);
    const Dialog_NewTrophy& dialog = client->dialogs.get<Dialog_NewTrophy>();
    if (isStored && isShown) {
      EXPECT_EQ(dialog.textField("lbl_timer").text(), "30min.");
    }
    if (isShown) click(dialog.btn_close);
    pass(1);
    EXPECT_EQ(closed, 1) << answer;
    const InventoryTrophy* trophy = client->session->user.inventoryTrophy("tr_1");
    EXPECT_EQ(trophy ? trophy->content_amount : 0, isStored ? 70 : 0) << answer;
    if (trophy) client->session->user.removeTrophy(*trophy);
  }
}

TEST_F(FrameTest, AMixedRewardShowsTheAmountThatFitsItsIcon) {
  checksNextLogin = false;  // the server doesn't know of this reward
  logIn();
  processAndShowQuestReward(*client, "", "",
                            {{"hardcurrency", 12}, {"hardcurrency_gain", 5}, {"softcurrency_gain", 100}});
  EXPECT_EQ(client->session->user.hardCurrency(), 12);
  const auto& dialog = client->dialogs.get<Dialog_QuestRewards>();
  EXPECT_EQ(dialog.textField("lbl_reward").text(), "+5");
  const runtime::Image& wg_icon = dialog.child("wg_icon");
  EXPECT_EQ(wg_icon.texture, client->gui.picture("icon_emerald"));
}

TEST_F(FrameTest, EachAchievementIsRewardedOnce) {
  newPlayersAre = "rich";
  restartServer();
  logIn("Android");
  const auto& dialog = client->dialogs.get<Dialog_Achievements>();
  const auto rewards = [&] {
    std::string shown;
    for (const char* row : {"wg_row1", "wg_row2", "wg_row3"}) {
      shown += dialog.textField(std::string(row) + ".lbl_reward").text() + " ";
    }
    return shown;
  };
  User& user = client->session->user;
  const std::uint32_t emeralds = user.hardCurrency();
  client->frame.closeModalDialog(*client->frame.modalDialog());  // closes the daily bonus
  client->navigator.showAchievements(user);
  EXPECT_EQ(rewards(), "5 15 --- ");
  click(dialog.button("wg_row1.btn_collect"));
  ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() != &dialog; }));
  EXPECT_EQ(user.hardCurrency(), emeralds + 5);
  click(client->dialogs.get<Dialog_CollectedResources>().btn_close);
  EXPECT_EQ(rewards(), "--- 15 --- ");
  click(dialog.btn_close);
  client->navigator.showAchievements(user);
  EXPECT_EQ(rewards(), "--- 15 --- ");
}

TEST_F(FrameTest, NewAchievementsUpdateTheirOpenListButNoOtherView) {
  logIn("Android");
  const auto earn = [&](std::uint32_t achievements) {
    client->session->latest_server_achmask = achievements;
    pass(0.1);
  };
  client->navigator.showAchievements(client->session->user);
  const auto& dialog = client->dialogs.get<Dialog_Achievements>();
  earn(0b1);
  EXPECT_TRUE(dialog.button("wg_row1.btn_collect").enabled());
  client->frame.closeModalDialog(*client->frame.modalDialog());

  const auto* booster = client->items.find<InventoryBoosterSKU>(client->items.boosters.front());
  showSpecialCards(*client, booster, {client->items.special_cards.front()});
  earn(0b1001);  // adds an achievement for the number of boosters
  EXPECT_FALSE(client->screens.get<Screen_Booster>().btn_back.enabled()) << "the booster is still opening";
}

// Other players

TEST_F(FrameTest, PlayerLookupShowsTheClanAndSkipsUnknownPlayers) {
  newPlayersAre = "rich";
  restartServer();
  Device& marta = startAndLogIn("marta");
  newPlayersAre = "new";
  restartServer();
  logIn("Android");
  int closed = 0;
  const auto look = [&](const std::string& qvuid) {
    client->navigator.fetchAndShowPlayerLookup(qvuid, client->completion([&] { ++closed; }));
  };
  look("se@nobody");
  EXPECT_TRUE(waitUntil([&] { return closed == 1; }));
  EXPECT_FALSE(client->frame.modalDialog());

  const auto& dialog = client->dialogs.get<Dialog_PlayerLookup>();
  const std::string qvuid = marta.user().qvuid();
  look(qvuid);
  ASSERT_TRUE(waitUntil([&] { return client->frame.isOpen(dialog); })) << testing::PrintToString(device->log);
  EXPECT_EQ(dialog.textField("lbl_player_name").text(), "Marquess Marta");
  EXPECT_EQ(dialog.textField("wg_clan.lbl_title").text(), "WOLVES");
  EXPECT_TRUE(dialog.displayObject("wg_vip").filters.empty());
  EXPECT_FALSE(dialog.btn_clan_kick.visible);
  EXPECT_EQ(client->session->cached_users.at(qvuid)->softCurrency(), 0) << "balances of others are private";
  click(dialog.btn_close);
  EXPECT_EQ(closed, 2);
  stopServer();
  look(qvuid);  // the data come from the cache
  EXPECT_TRUE(client->frame.isOpen(dialog));
}

// The end of a session

TEST_F(FrameTest, ASecondLoginEndsTheFirstSessionAndSaysWhy) {
  logIn();
  client->requests.showNoticeBox("", "an older notice",
                                 [] { FAIL() << "the older notice wasn't closed by the player"; });
  client->requests.showDefaultBox("", "and a question above it");
  pass(2);
  device->application->stage.setActive(false);  // the new window covers the game
  startGame("anna");
  const auto& box = client->dialogs.get<Dialog_FatalMsgBox>();
  ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() == &box; }));
  EXPECT_THAT(box.textField("lbl_message").text(), testing::StartsWith("The game is already running"));
  EXPECT_THAT(reportedEvents("anna"), testing::Contains("SessionConflict"));
  pass(0.8);
  click(box.btn_close);  // this button ends the program instead of closing the notice
  EXPECT_EQ(client->frame.modalDialog(), &box);
}

TEST_F(FrameTest, InvalidServerMessagesChangeNothing) {
  logIn();
  const User& user = client->session->user;
  const std::uint32_t coins = user.softCurrency();
  const std::pair<const char*, std::uint32_t> pushes[] = {
      {R"({"__cmd": "resource.add", "resource": "coins"})", coins},
      {R"({"__cmd": "resource.add", "resource": "coins", "amount": "many"})", coins},
      {R"({"__cmd": "resource.add", "resource": "mud", "amount": 7})", coins},
      {R"({"__cmd": "clanwar.finished", "clan": "{\"tag\": "})", coins},
      {R"({"__cmd": "resource.add", "resource": "coins", "amount": 7})", 7}};
  for (const auto& [push, expected] : pushes) {
    client->server.transport->notifications.dispatch(device->application->errors, runtime::parse(push));
    EXPECT_EQ(user.softCurrency(), expected) << push;
  }
  bool& mailWaits = client->session->mailbox.has_unfetched_mail = false;
  client->server.transport->notifications.dispatch(device->application->errors, {{"__cmd", "mail.received"}});
  EXPECT_TRUE(mailWaits);
}

TEST_F(FrameTest, NewAchievementsSlideInOneAfterAnother) {
  logIn();
  const auto shown = [&] {
    const auto* popup =
        dynamic_cast<gui::Symbol*>(client->gui.displayList.getAtZOrder(gui::LAYER::GUI_POPUP));
    return popup ? popup->textField("lbl_name").text() : "";
  };
  client->session->latest_server_achmask = 0b11;
  bool& isSeen = client->gui.displayList.container().visible;
  isSeen = false;  // the lobby is hidden, as in a battle
  pass(1);
  EXPECT_EQ(shown(), "");
  isSeen = true;
  const std::pair<double, const char*> moments[] = {
      {0.1, "Looter Pennant"}, {6, "Looter Pennant"}, {1, "Looter Flag"}, {7, ""}};
  for (const auto& [after, title] : moments) {
    pass(after);
    EXPECT_EQ(shown(), title);
  }
}

TEST_F(FrameTest, EnterConfirmsThePlayersNewName) {
  logIn();
  pass(1);
  click(client->screens.get<Panel_LobbyTop>().btn_change_name);
  pass(1);
  runtime::Stage& stage = device->application->stage;
  const auto say = [&](const std::string& name) {
    for (const char letter : name) stage.type({letter});
    stage.pressKey('\r');
    stage.releaseKey('\r');
    pass(1);
  };
  say("Ann");
  EXPECT_TRUE(client->frame.modalDialog()) << "a name that is too short is rejected";
  say("abel");
  EXPECT_FALSE(client->frame.modalDialog());
  EXPECT_EQ(client->session->user.personalData().name, "Annabel");
}

TEST_F(FrameTest, AchievementsAreReportedToSteam) {
  device = &startGame(
      "anna", "Linux",
      {{"GetPlatformID", "sm"},
       {"UserLoggedIn", {{"id", "s1"}, {"name", "Anna Berg"}, {"proof", networkSignature("sm@s1")}}}});
  client = device->client.get();
  client->config.STEAM_APP = 1;
  std::vector<std::string> reported;
  dynamic_cast<platform::LocalExtension&>(client->extension()).onCall = [&](const auto& name,
                                                                            const auto& id) {
    if (name == "Steam_SetAchievement") reported.push_back(id.at(0));
  };
  ASSERT_TRUE(waitUntil([&] { return device->isLoggedIn(); }));
  if (client->frame.tutorialRuns()) client->tutorial.skip();
  EXPECT_EQ(client->session->user_profile.last_name, "Berg");
  // The lobby is hidden, as in a battle. Achievements are reported at once, since the game may be closed
  // then.
  client->gui.displayList.container().visible = false;
  client->session->latest_server_achmask = 1 << 3 * AchievementsSet::DUELIST;
  pass(1);
  EXPECT_THAT(reported, ElementsAre("ACH_DUELIST_1"));
}

TEST_F(FrameTest, MusicLoopsWithoutAPauseUntilItFades) {
  logIn();
  const auto bell = runtime::Sound::load(device->application->file("assets/gui/sounds/bell.wav"));
  const auto playings = [&] {
    std::vector<const runtime::SoundChannel*> found;
    for (const auto& channel : device->application->mixer.playing())
      if (&channel->sound() == bell.get()) found.push_back(channel.get());
    return found;
  };
  Jukebox jukebox(client->gui, {{bell}}, 0.4);
  jukebox.start();
  const auto first = playings();
  ASSERT_EQ(first.size(), 1u);
  EXPECT_EQ(first[0]->volume(), 0.4) << "the music begins at full volume";
  pass(3 * bell->seconds());
  EXPECT_EQ(playings(), first) << "the music loops on the same channel";
  jukebox.stop();
  pass(2.1);
  EXPECT_THAT(playings(), IsEmpty());
}

}  // namespace
}  // namespace lobby
