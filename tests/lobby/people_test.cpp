// Two players and their server: chat, mail, friends and the ranking.
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_friends.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/people/friends.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_ranking.h"
#include "lobby_fixture.h"

namespace lobby {
namespace {

struct PeoplePlay : LobbyFixture {
  PeoplePlay() {
    newPlayersAre = "rich";
    hasDailyBonus = false;
    restartServerWith([](Record& settings) { settings["players"]["rich"]["user"]["chat_banlist"] = ""; });
  }
  Device& logIn(const std::string& name, const std::string& system = "Linux", const Record& answers = {}) {
    Device& device = startAndLogIn(name, system, answers);
    wait(1s);
    device.client->server.Request("personal_data.update", {{"name", name}, {"fixate", true}});
    device.user().updatePersonalDataNickname(name);
    wait(500ms);
    return device;
  }
  void click(Device& device, runtime::DisplayObject& control) {
    tap(device, control);
    wait(600ms);
  }
  // Writes a line in the open chat.
  void say(Device& device, const std::string& text) {
    device.client->dialogs.get<Dialog_Chat>().lbl_text.setText(text);
    click(device, device.client->dialogs.get<Dialog_Chat>().btn_post);
    wait(1200ms);  // the client sends the message after a second
  }
  bool chatShows(Device& device, const std::string& text) {
    return findText(device.client->dialogs.get<Dialog_Chat>(), text) != nullptr;
  }
  void openChat(Device& device) {
    device.client->navigator.showChat();
    wait(1s);
  }
  // Returns a button beside a player's name in the chat, or in its list of blocked players.
  static gui::Button& buttonBeside(const std::string& name, Dialog_Chat& dialog, const char* button) {
    const runtime::TextField* lbl_name = findText(dialog, name);
    return dynamic_cast<gui::Symbol*>(lbl_name->parent())->child(button);
  }
};

TEST_F(PeoplePlay, PlayersReadAndAnswerChatLines) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  say(anna, "Hello, everybody");
  EXPECT_TRUE(chatShows(anna, "Hello, everybody"));
  EXPECT_TRUE(ben.client->session->unread_chat_message);
  openChat(ben);
  EXPECT_TRUE(chatShows(ben, "Hello, everybody"));
  EXPECT_FALSE(ben.client->session->unread_chat_message);

  Dialog_Chat& bensChat = ben.client->dialogs.get<Dialog_Chat>();
  click(ben, buttonBeside("anna", bensChat, "btn_reply"));
  EXPECT_EQ(bensChat.replyingTo(), "anna");
  say(ben, "Hi!");
  EXPECT_TRUE(chatShows(anna, "Reply to anna: Hi!"));
  say(ben, "x");
  EXPECT_EQ(bensChat.lbl_text.text(), "x") << "a single character shouldn't be sent, but stay in the input";
}

TEST_F(PeoplePlay, LinesOfABlockedPlayerAreHiddenUntilUnblocking) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  say(anna, "Hello, everybody");
  openChat(ben);
  click(ben, buttonBeside("anna", ben.client->dialogs.get<Dialog_Chat>(), "btn_reply"));
  say(ben, "Hi!");  // this and his next lines are replies to Anna

  Dialog_Chat& annasChat = anna.client->dialogs.get<Dialog_Chat>();
  click(anna, buttonBeside("ben", annasChat, "btn_mute"));
  wait(600ms);
  tap(anna, "YES");
  wait(1s);
  EXPECT_TRUE(chatShows(anna, "ben [banned]"));
  say(ben, "Can you hear me?");
  EXPECT_FALSE(chatShows(anna, "Reply to anna: Can you hear me?"));

  // In the list of blocked players, Anna's finger first moves on the button, which only scrolls the list.
  gui::Button &allPlayersTab = *annasChat.btn_tabs[0], &blockedPlayersTab = *annasChat.btn_tabs[3];
  click(anna, blockedPlayersTab);
  wait(600ms);
  gui::Button& unblock = buttonBeside("ben", annasChat, "btn_reply");
  runtime::Stage& stage = anna.application->stage;
  runtime::Point finger = unblock.globalBounds().center();
  stage.press(finger);
  runFrame();
  stage.move(finger = finger + runtime::Point{0, 40});
  runFrame();
  stage.release(finger);
  wait(600ms);
  EXPECT_FALSE(findButton(stage, "YES")) << "scrolling shouldn't click the button below the finger";

  click(anna, unblock);
  wait(600ms);
  tap(anna, "YES");
  wait(1s);
  EXPECT_TRUE(anna.user().chatBanlist().empty());
  click(anna, allPlayersTab);
  say(ben, "And now?");
  EXPECT_TRUE(chatShows(anna, "Reply to anna: Hi!\nReply to anna: Can you hear me?\nReply to anna: And now?"))
      << "all of Ben's lines should be shown, including the one that was hidden";
}

// Each new line scrolls the list to it, even if the list is still scrolling to the previous line.
TEST_F(PeoplePlay, TheNewestOfManyChatLinesIsVisible) {
  Device& anna = logIn("anna");
  openChat(anna);
  Dialog_Chat& dialog = anna.client->dialogs.get<Dialog_Chat>();
  constexpr std::size_t allPlayersTab = 0;
  for (int i = 0; i < 12; ++i) {  // more lines than the dialog can show at once
    const std::string number = std::to_string(i);
    dialog.onNewMessage(allPlayersTab,
                        {{0, "se@" + number, "speaker", 0, 0, "line " + number, nullptr}, *clock});
  }
  wait(1500ms);
  const runtime::TextField* newest = findText(dialog, "line 11");
  ASSERT_TRUE(newest);
  const runtime::Rectangle visibleArea = dialog.displayObject("wg_pad").globalBounds(),
                           line = newest->globalBounds();
  constexpr double tolerance = 1;
  EXPECT_GE(line.y, visibleArea.y);
  EXPECT_LE(line.y + line.height, visibleArea.y + visibleArea.height + tolerance);
}

TEST_F(PeoplePlay, UnsentChatTextReturnsToTheInput) {
  Device& anna = logIn("anna");
  openChat(anna);
  Dialog_Chat& chat = anna.client->dialogs.get<Dialog_Chat>();
  chat.lbl_text.setText("Lost words");
  click(anna, chat.btn_post);
  stopServer();  // before the client sends the line, which it does after a second
  wait(3s);
  EXPECT_EQ(chat.lbl_text.text(), "Lost words");
}

// The server receives the line, but answers so late that the client sends it again.
TEST_F(PeoplePlay, ChatLineWithALostAnswerAppearsOnce) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  openChat(ben);
  pauseServer(12s);
  say(anna, "Is anybody there?");
  wait(25s);
  // A second copy would be part of the same text field, whose text would then be different.
  EXPECT_TRUE(chatShows(ben, "Is anybody there?"));
  EXPECT_TRUE(chatShows(anna, "Is anybody there?"));
  EXPECT_EQ(anna.client->dialogs.get<Dialog_Chat>().lbl_text.text(), "")
      << "the line was sent, and shouldn't return to the input";
}

// The newest mail in Ben's mailbox has 50 emeralds attached, which he accepts. He deletes the second mail.
TEST_F(PeoplePlay, ItemsAttachedToMailAreReceivedOnce) {
  Device& ben = logIn("ben");
  Client& client = *ben.client;
  const std::uint32_t emeralds = client.session->user.hardCurrency();
  EXPECT_TRUE(client.session->mailbox.has_unfetched_mail);
  client.navigator.showMailbox();
  wait(1s);
  EXPECT_FALSE(client.session->mailbox.has_unfetched_mail);
  ASSERT_TRUE(findText(client.dialogs.get<Dialog_Mailbox>(), "Attention, please!"));
  const ReceivedMail& gift = client.session->mailbox.entries->at(0);
  tap(ben, "OPEN");
  wait(1s);
  tap(ben, "ACCEPT");
  wait(1s);
  EXPECT_EQ(client.session->user.hardCurrency(), emeralds + 50);
  EXPECT_TRUE(gift.deleted);
  EXPECT_TRUE(findText(client.dialogs.get<Dialog_Mailbox>(), "[Accepted]"));

  // A repeated request also returns the new total, because the first answer may have been lost.
  client.requests.modalCommand("mail", "action", {{"id", gift.id}, {"accept", true}},
                               [&](const auto& answer) {
                                 EXPECT_EQ((*answer)["error"], "missing");
                                 EXPECT_EQ((*answer)["hardcurrency"], emeralds + 50);
                               });
  wait(1s);

  // Ben deletes the second mail, which the server has already deleted without the dialog's knowledge.
  const ReceivedMail& second = client.session->mailbox.entries->at(1);
  client.server.Command("mail", "delete", {{"id", second.id}}, [](const auto&) {});
  wait(500ms);
  click(ben, client.dialogs.get<Dialog_Mailbox>().displayObject("wg_entry2.btn_delete"));
  EXPECT_TRUE(second.deleted);
  tap(ben, "OK");
  wait(1s);

  const std::size_t mailsBefore = client.session->mailbox.entries->size();
  client.navigator.showMailbox();
  wait(500ms);
  EXPECT_EQ(client.session->mailbox.entries->size(), mailsBefore - 2)
      << "the accepted and the deleted mail should be gone when the mailbox opens again";
}

// The server's first season is the month in which it started, and the test's clock shows November 2023.
TEST_F(PeoplePlay, TheRankingShowsThePlayerAndOthers) {
  checksNextLogin = false;  // the test changes the players' ratings on the server
  logIn("anna");
  Device& ben = logIn("ben");
  constexpr int highestRating = 3000;  // all others have less
  editPlayerOnServer(ben.user().qvuid(),
                     [&](server::Player& player) { player.user()["rating"] = highestRating; });
  Client& client = *ben.client;
  client.navigator.showRanking();
  wait(1500ms);
  Screen_Ranking& screen = client.screens.get<Screen_Ranking>();
  EXPECT_TRUE(findText(screen, "You're ranked #1!"));
  EXPECT_TRUE(findText(screen, "Season #1"));
  EXPECT_TRUE(findText(screen, "Nov 1, 2023 –\nNov 30, 2023"));
  tap(ben, *findText(screen, "anna"));
  wait(1s);
  EXPECT_TRUE(dialogIsOpen<Dialog_PlayerLookup>(ben))
      << "a tap on another player should show that player's profile";
}

// The client's clock may be slightly fast. The server is then still in the old season when the client asks
// for the new one.
TEST_F(PeoplePlay, TheRankingChangesWithTheSeason) {
  constexpr double december = 1701388800000;                 // when the second season begins, in milliseconds
  clock->startedAt += december - 20000 - clock->unixTime();  // 20 s before
  Client& client = *logIn("anna").client;
  client.navigator.showRanking();
  wait(1500ms);
  Screen_Ranking& screen = client.screens.get<Screen_Ranking>();
  client.loop.clock.advance(0.9);  // seconds by which the client's clock is fast
  ASSERT_TRUE(findText(screen, "Season #1"));
  for (int i = 0; i < 600 && !findText(screen, "Season #2"); ++i) runFrame(50ms);
  EXPECT_TRUE(findText(screen, "Season #2"));
  EXPECT_LT(clock->unixTime(), december + 5000) << "the new season should be shown within 5 s";
}

// Anna and Ben are friends on Facebook, and Vera uses another network. For the quest, players have to name
// the friend who invited them, and to be named by two others. Two players have already named Anna.
TEST_F(PeoplePlay, FriendsSolveTheReferralQuest) {
  Device& ben = logIn("ben", "Android", answersOfDevice("facebook_ben"));
  EXPECT_EQ(ben.user().qvuid(), "fb@1002");
  wait(2s);
  Device& anna = logIn("anna", "Android", answersOfDevice("facebook_anna"));
  Client& client = *anna.client;
  Device& vera = logIn("vera", "Android", answersOfDevice("vkontakte"));
  EXPECT_TRUE(vera.client->screens.get<Screen_Lobby>().wg_slot_refprog.visible)
      << "the referral quest should be offered in all networks";

  click(anna, client.screens.get<Screen_Lobby>().wg_slot_refprog);
  wait(1s);
  tap(anna, "CHOOSE");  // opens the list of friends
  wait(1s);
  tap(anna, "SELECT");  // Ben is her only friend in the game
  wait(1500ms);
  EXPECT_EQ(client.session->user.referrer, "1002") << "Ben should be saved as the friend who invited her";

  tap(anna, "TAKE");
  wait(1500ms);
  EXPECT_TRUE(client.session->user.inventoryGenericItem("refprog")) << "the quest should be complete";
  EXPECT_FALSE(dialogIsOpen<Dialog_ReferralProgram>(anna));
}

// Anna and Ben are friends on Facebook.
TEST_F(PeoplePlay, AFriendCanWorkInOnlyOneMine) {
  logIn("ben", "Android", answersOfDevice("facebook_ben"));
  wait(2s);
  Device& anna = logIn("anna", "Android", answersOfDevice("facebook_anna"));
  Client& client = *anna.client;
  gui::Button& assignFriend = client.dialogs.get<Dialog_AssignMiner>().btn_assign_friend;
  const auto openFreeSlot = [&](const char* mine, const char* slot) {
    client.navigator.showMine(mine);
    wait(1s);
    click(anna, client.screens.get<Screen_Mine>().first_miner_row_for_tutorial->button(slot));
    wait(1s);
  };
  openFreeSlot("bld_goldmine", "wg_slot5.btn_add_friend");
  EXPECT_TRUE(assignFriend.enabled());
  click(anna, assignFriend);
  wait(1s);
  tap(anna, "YES");
  wait(1s);
  openFreeSlot("bld_catalystmine", "wg_slot2.btn_add_friend");
  EXPECT_FALSE(assignFriend.enabled()) << "Ben already works in the gold mine";
}

// The age in years counts double from 30 to 55, and double for women.
TEST(AudienceTest, FriendsMostLikelyToPlayComeFirst) {
  const auto profile = [](const char* uid, int age, bool is_man) {
    platform::SocialNetworkUser profile;
    profile.uid = uid;
    profile.age = age;
    profile.is_man = is_man;
    return profile;
  };
  const auto man = [&](const char* uid, int age) { return profile(uid, age, true); };
  const auto woman = [&](const char* uid, int age) { return profile(uid, age, false); };
  std::string order;
  for (const auto& user :
       sortBestPossibleAudience({man("a", 0), man("b", 60), woman("c", 25), man("d", 40), woman("e", 40)})) {
    order += user.uid;
  }
  EXPECT_EQ(order, "edbca") << "e counts 4 * 40, d 2 * 40, b 60, c 2 * 25, and a 0";
}

}  // namespace
}  // namespace lobby
