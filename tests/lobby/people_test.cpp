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
  void say(Device& device, const std::string& text) {
    device.client->dialogs.get<Dialog_Chat>().lbl_text.setText(text);
    click(device, device.client->dialogs.get<Dialog_Chat>().btn_post);
    wait(1200ms);  // the client sends the message after a second
  }
  bool reads(Device& device, const std::string& text) {
    return findText(device.client->dialogs.get<Dialog_Chat>(), text) != nullptr;
  }
  void openChat(Device& device) {
    device.client->navigator.showChat();
    wait(1s);
  }
  static gui::Button& headerButton(Dialog_Chat& dialog, const std::string& name, const char* button) {
    const runtime::TextField* lbl_name = findText(dialog, name);
    return dynamic_cast<gui::Symbol*>(lbl_name->parent())->child(button);
  }
};

TEST_F(PeoplePlay, PlayersChatUntilOneBlocksTheOther) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  say(anna, "Hello, everybody");
  EXPECT_TRUE(reads(anna, "Hello, everybody"));
  EXPECT_TRUE(ben.client->session->unread_chat_message);
  openChat(ben);
  EXPECT_TRUE(reads(ben, "Hello, everybody"));
  EXPECT_FALSE(ben.client->session->unread_chat_message);

  Dialog_Chat& bens = ben.client->dialogs.get<Dialog_Chat>();
  click(ben, headerButton(bens, "anna", "btn_reply"));
  EXPECT_EQ(bens.replyingTo(), "anna");
  say(ben, "Hi!");
  EXPECT_TRUE(reads(anna, "Reply to anna: Hi!"));
  say(ben, "x");
  EXPECT_EQ(bens.lbl_text.text(), "x") << "a line that is too short isn't sent";

  Dialog_Chat& annas = anna.client->dialogs.get<Dialog_Chat>();
  click(anna, headerButton(annas, "ben", "btn_mute"));
  wait(600ms);
  tap(anna, "YES");
  wait(1s);
  EXPECT_TRUE(reads(anna, "ben [banned]"));
  say(ben, "Can you hear me?");
  EXPECT_FALSE(reads(anna, "Reply to anna: Can you hear me?"));

  click(anna, *annas.btn_tabs[3]);
  wait(600ms);
  gui::Button& unban = headerButton(annas, "ben", "btn_reply");
  runtime::Stage& stage = anna.application->stage;
  runtime::Point finger = unban.globalBounds().center();
  stage.press(finger);
  runFrame();
  stage.move(finger = finger + runtime::Point{0, 40});
  runFrame();
  stage.release(finger);
  wait(600ms);
  EXPECT_FALSE(findButton(stage, "YES")) << "the finger has scrolled the list";
  click(anna, unban);
  wait(600ms);
  tap(anna, "YES");
  wait(1s);
  EXPECT_TRUE(anna.user().chatBanlist().empty());
  click(anna, *annas.btn_tabs[0]);
  say(ben, "And now?");
  EXPECT_TRUE(reads(anna, "Reply to anna: Hi!\nReply to anna: Can you hear me?\nReply to anna: And now?"))
      << "earlier messages are still shown";
}

// Each new line scrolls the list to it, even if the list is still scrolling to the previous line.
TEST_F(PeoplePlay, TheNewestOfManyChatLinesIsVisible) {
  Device& anna = logIn("anna");
  openChat(anna);
  Dialog_Chat& dialog = anna.client->dialogs.get<Dialog_Chat>();
  for (int i = 0; i < 12; ++i) {
    const std::string number = std::to_string(i);
    dialog.onNewMessage(0, {{0, "se@" + number, "speaker", 0, 0, "line " + number, nullptr}, *clock});
  }
  wait(1500ms);
  const runtime::TextField* newest = findText(dialog, "line 11");
  ASSERT_TRUE(newest);
  const runtime::Rectangle seen = dialog.displayObject("wg_pad").globalBounds(),
                           line = newest->globalBounds();
  EXPECT_GE(line.y, seen.y);
  EXPECT_LE(line.y + line.height, seen.y + seen.height + 1);
}

TEST_F(PeoplePlay, UnsentChatTextReturnsToTheInput) {
  Device& anna = logIn("anna");
  openChat(anna);
  anna.client->dialogs.get<Dialog_Chat>().lbl_text.setText("Lost words");
  click(anna, anna.client->dialogs.get<Dialog_Chat>().btn_post);
  stopServer();
  wait(3s);
  EXPECT_EQ(anna.client->dialogs.get<Dialog_Chat>().lbl_text.text(), "Lost words");
}

// The server receives the line, but answers too late.
TEST_F(PeoplePlay, ChatLineWithALostAnswerAppearsOnce) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  openChat(ben);
  pauseServer(12s);
  say(anna, "Is anybody there?");
  wait(25s);
  EXPECT_TRUE(reads(ben, "Is anybody there?"));
  EXPECT_TRUE(reads(anna, "Is anybody there?"));
  EXPECT_EQ(anna.client->dialogs.get<Dialog_Chat>().lbl_text.text(), "");
}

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
  const ReceivedMail& other = client.session->mailbox.entries->at(1);
  client.server.Command("mail", "delete", {{"id", other.id}}, [](const auto&) {});
  wait(500ms);
  click(ben, client.dialogs.get<Dialog_Mailbox>().displayObject("wg_entry2.btn_delete"));
  EXPECT_TRUE(other.deleted) << "the mail had already been deleted";
  tap(ben, "OK");
  wait(1s);
  const std::size_t letters = client.session->mailbox.entries->size();
  client.navigator.showMailbox();
  wait(500ms);
  EXPECT_EQ(client.session->mailbox.entries->size(), letters - 2);
}

TEST_F(PeoplePlay, TheRankingShowsThePlayerAndOthers) {
  checksNextLogin = false;  // the test changes the players' ratings on the server
  logIn("anna");
  Device& ben = logIn("ben");
  server::Game& game = server->game();
  game.change([&] { game.player(ben.user().qvuid()).user()["rating"] = 3000; });
  Client& client = *ben.client;
  client.navigator.showRanking();
  wait(1500ms);
  Screen_Ranking& screen = client.screens.get<Screen_Ranking>();
  EXPECT_TRUE(findText(screen, "You're ranked #1!"));
  EXPECT_TRUE(findText(screen, "Season #1"));
  EXPECT_TRUE(findText(screen, "Nov 1, 2023 –\nNov 30, 2023"));
  tap(ben, *findText(screen, "anna"));
  wait(1s);
  EXPECT_TRUE(client.frame.isOpen(client.dialogs.get<Dialog_PlayerLookup>()));
}

// The client's clock may be slightly fast. The server is then still in the old season when the client asks
// for the new one.
TEST_F(PeoplePlay, TheRankingChangesWithTheSeason) {
  constexpr double december = 1701388800000;
  clock->startedAt += december - 20000 - clock->unixTime();
  Client& client = *logIn("anna").client;
  client.navigator.showRanking();
  wait(1500ms);
  Screen_Ranking& screen = client.screens.get<Screen_Ranking>();
  client.loop.clock.advance(0.9);
  ASSERT_TRUE(findText(screen, "Season #1"));
  for (int i = 0; i < 600 && !findText(screen, "Season #2"); ++i) runFrame(50ms);
  EXPECT_TRUE(findText(screen, "Season #2"));
  EXPECT_LT(clock->unixTime(), december + 5000);
}

// Each phone gets its social network's data from a file, which names the other player as a friend.
TEST_F(PeoplePlay, FriendsSolveTheReferralQuest) {
  Device& ben = logIn("ben", "Android", answersOfDevice("facebook_ben"));
  EXPECT_EQ(ben.user().qvuid(), "fb@1002");
  wait(2s);
  Device& anna = logIn("anna", "Android", answersOfDevice("facebook_anna"));
  Client& client = *anna.client;
  Device& vera = logIn("vera", "Android", answersOfDevice("vkontakte"));
  EXPECT_TRUE(vera.client->screens.get<Screen_Lobby>().wg_slot_refprog.visible)
      << "the referral quest is offered in all networks";
  click(anna, client.screens.get<Screen_Lobby>().wg_slot_refprog);
  wait(1s);
  tap(anna, "CHOOSE");
  wait(1s);
  tap(anna, "SELECT");
  wait(1500ms);
  EXPECT_EQ(client.session->user.referrer, "1002");
  tap(anna, "TAKE");  // the reward is available, since players like "rich" start with two referrals
  wait(1500ms);
  EXPECT_TRUE(client.session->user.inventoryGenericItem("refprog"));
  EXPECT_FALSE(client.frame.isOpen(client.dialogs.get<Dialog_ReferralProgram>()));

  tap(anna, "OK");

  // Ben can work in one of Anna's mines, but not in two.
  const auto offer = [&](const char* mine, const char* slot) {
    client.navigator.showMine(mine);
    wait(1s);
    click(anna, client.screens.get<Screen_Mine>().first_miner_row_for_tutorial->button(slot));
    wait(1s);
    return client.dialogs.get<Dialog_AssignMiner>().btn_assign_friend.enabled();
  };
  EXPECT_TRUE(offer("bld_goldmine", "wg_slot5.btn_add_friend"));
  click(anna, client.dialogs.get<Dialog_AssignMiner>().btn_assign_friend);
  wait(1s);
  tap(anna, "YES");
  wait(1s);
  EXPECT_FALSE(offer("bld_catalystmine", "wg_slot2.btn_add_friend"));
}

TEST(AudienceTest, FriendsMostLikelyToPlayComeFirst) {
  const auto profile = [](const char* uid, int age, bool is_man) {
    platform::SocialNetworkUser profile;
    profile.uid = uid;
    profile.age = age;
    profile.is_man = is_man;
    return profile;
  };
  std::string order;
  for (const auto& user :
       sortBestPossibleAudience({profile("a", 0, true), profile("b", 60, true), profile("c", 25, false),
                                 profile("d", 40, true), profile("e", 40, false)})) {
    order += user.uid;
  }
  EXPECT_EQ(order, "edbca");
}

}  // namespace
}  // namespace lobby
