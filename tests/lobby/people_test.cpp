// Two players and their server: chat, mail, friends and the ranking.
#include "lobby/dialogs/dialog_assign_miner.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_mail.h"
#include "lobby/dialogs/dialog_player_lookup.h"
#include "lobby/dialogs/dialog_referral_program.h"
#include "lobby/dialogs/dialog_settings.h"
#include "lobby/dialogs/dialog_user_selector.h"
#include "lobby/people/friends.h"
#include "lobby/rules/all_items_database.h"
#include "lobby/screens/screen_lobby.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_ranking.h"
#include "lobby/screens/screen_trophies.h"
#include "lobby_fixture.h"
#include "platform/local_extension.h"
#include "runtime/image.h"
#include "server/mail.h"

namespace lobby {
namespace {

struct PeoplePlay : LobbyFixture {
  PeoplePlay() {
    restartServerForPlayersLike(
        "rich", [](Record& settings) { settings["players"]["rich"]["user"]["chat_banlist"] = ""; });
  }
  // Starts the game on this device, and gives its player the same name as the device.
  Device& logIn(const std::string& name, const std::string& system = "Linux", const Record& answers = {}) {
    Device& device = startAndLogIn(name, system, answers);
    wait(1s);
    const Record chosenName = {{"name", name}, {"fixate", true}};  // instead of the social network's name
    device.client->server.Request("personal_data.update", chosenName);
    device.user().updatePersonalDataNickname(name);
    wait(500ms);
    return device;
  }
  void click(Device& device, const runtime::DisplayObject& control) {
    tap(device, control);
    wait(600ms);
  }
  // Opens a mine, and clicks its first place where nobody works. A dialog then asks who shall work there.
  void clickFreePlaceInMine(Device& device, const std::string& mine) {
    device.client->navigator.showMine(mine);
    wait(1s);
    const gui::Symbol& firstRow = *device.client->screens.get<Screen_Mine>().first_miner_row_for_tutorial;
    for (const char* place : {"wg_slot1", "wg_slot2", "wg_slot3", "wg_slot4", "wg_slot5"}) {
      gui::Button& assign = firstRow.button(std::string(place) + ".btn_add_friend");
      if (!assign.visible) continue;
      click(device, assign);
      wait(1s);
      return;
    }
    FAIL() << "somebody works in each place of " << mine;
  }
  // Sets the clock of the server and of all devices to this Unix time, in milliseconds.
  void setClock(double time) { clock->startedAt += time - clock->unixTime(); }

  // Returns what the game sends to the phone with this call while the player does something.
  static Record argumentsOf(const std::string& call, Device& device, const std::function<void()>& act) {
    auto& phone = dynamic_cast<platform::LocalExtension&>(device.client->extension());
    Record sent;
    const auto formerCallback = phone.onCall;  // logs analytics
    phone.onCall = [&](const std::string& name, const platform::LocalExtension::Arguments& arguments) {
      if (name == call) sent = arguments;
    };
    act();
    phone.onCall = formerCallback;
    return sent;
  }
  // Lets the player ask a friend for a key. Returns the request as Facebook passes it on to the friend.
  Record askFriendForKey(Device& device) {
    device.client->navigator.showTrophies({});
    wait(1s);
    click(device, device.client->screens.get<Screen_Trophies>().btn_add_chestkeys);
    wait(1s);
    const Record sent = argumentsOf("FB_apprequest", device, [&] {
      tap(device, "SELECT");
      wait(1s);
    });
    const Record data = {{"request_id", sent[2]}, {"request_value", sent[3]}};
    return {{"data", data.dump()}};
  }

  // The chat

  static Dialog_Chat& chatOf(const Device& device) { return device.client->dialogs.get<Dialog_Chat>(); }
  void openChat(Device& device) {
    device.client->navigator.showChat();
    wait(1s);
  }
  // Writes a line in the open chat.
  void say(Device& device, const std::string& text) {
    chatOf(device).lbl_text.setText(text);
    click(device, chatOf(device).btn_post);
    wait(1200ms);  // the client sends the message after a second
  }
  // Adds a line to the open chat, as if another player had just sent it.
  static void receiveLine(Device& device, const std::string& sender, const std::string& text) {
    constexpr int talk = 0, rank = 0, time = 0;
    const Record line{talk, "se@" + sender, sender, rank, time, text, /*replied to=*/nullptr};
    chatOf(device).onNewMessage(Dialog_Chat::CHAT_GLOBAL, {line, *device.application->clock});
  }
  // Whether a text in the chat is exactly this one. Consecutive lines of one player are a single text, with
  // line breaks.
  static bool chatShows(const Device& device, const std::string& text) {
    return findText(chatOf(device), text) != nullptr;
  }
  static std::string chatInput(const Device& device) { return chatOf(device).lbl_text.text(); }
  // Returns a button beside a player's name in the chat, or in its list of blocked players.
  static gui::Button& buttonBeside(const Device& device, const std::string& name, const char* button) {
    const runtime::TextField* lbl_name = findText(chatOf(device), name);
    return dynamic_cast<gui::Symbol*>(lbl_name->parent())->child(button);
  }
  // The next lines of this player will be replies to the other one.
  void startReplyingTo(Device& device, const std::string& name) {
    click(device, buttonBeside(device, name, "btn_reply"));
  }
  void confirm(Device& device) {
    wait(600ms);
    tap(device, "YES");
    wait(1s);
  }
  void block(Device& device, const std::string& name) {
    click(device, buttonBeside(device, name, "btn_mute"));
    confirm(device);
  }
  // Whether an exclamation mark shows that a tab has new lines. `number`: from 1, the leftmost one
  static bool isMarked(const Device& device, int number) {
    return chatOf(device).displayObject("wg_exclamations.wg_exclamation" + std::to_string(number)).alpha > 0;
  }
  void openAllPlayersTab(Device& device) { click(device, *chatOf(device).btn_tabs[0]); }
  void openClanTab(Device& device) { click(device, *chatOf(device).btn_tabs[1]); }
  void openBlockedPlayersTab(Device& device) {
    click(device, *chatOf(device).btn_tabs[3]);
    wait(600ms);
  }
  // In the list of blocked players, the button for replies is the one that unblocks them.
  static gui::Button& unblockButton(const Device& device, const std::string& name) {
    return buttonBeside(device, name, "btn_reply");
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

  startReplyingTo(ben, "anna");
  EXPECT_EQ(chatOf(ben).replyingTo(), "anna");
  say(ben, "Hi!");
  EXPECT_TRUE(chatShows(anna, "Reply to anna: Hi!"));

  say(ben, "x");
  EXPECT_EQ(chatInput(ben), "x") << "a single character shouldn't be sent, but stay in the input";
}

// Ben's lines are replies to Anna.
TEST_F(PeoplePlay, LinesOfABlockedPlayerAreHiddenUntilUnblocking) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  say(anna, "Hello, everybody");
  openChat(ben);
  startReplyingTo(ben, "anna");
  say(ben, "Hi!");

  startReplyingTo(anna, "ben");
  block(anna, "ben");
  EXPECT_FALSE(chatOf(anna).replyingTo()) << "the button that ends the reply is hidden now";
  EXPECT_TRUE(chatShows(anna, "ben [banned]"));
  EXPECT_FALSE(chatShows(anna, "Reply to anna: Hi!"));
  say(ben, "Can you hear me?");
  EXPECT_FALSE(chatShows(anna, "Reply to anna: Can you hear me?"));

  openBlockedPlayersTab(anna);
  EXPECT_FALSE(chatShows(anna, "ben [banned]")) << "the lines of the previous tab should be hidden";
  click(anna, unblockButton(anna, "ben"));
  confirm(anna);
  EXPECT_TRUE(anna.user().chatBanlist().empty());
  openAllPlayersTab(anna);
  say(ben, "And now?");
  EXPECT_TRUE(chatShows(anna, "Reply to anna: Hi!\nReply to anna: Can you hear me?\nReply to anna: And now?"))
      << "all of Ben's lines should be shown, including those that were hidden";
}

TEST_F(PeoplePlay, ScrollingTheChatDoesntClickTheButtonBelowTheFinger) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(ben);
  say(ben, "Hi!");
  openChat(anna);
  block(anna, "ben");
  openBlockedPlayersTab(anna);

  runtime::Stage& stage = anna.application->stage;
  const runtime::Point start = unblockButton(anna, "ben").globalBounds().center();
  const runtime::Point end = start + runtime::Point{0, 40};
  stage.press(start);
  runFrame();
  stage.move(end);
  runFrame();
  stage.release(end);
  wait(600ms);
  EXPECT_FALSE(findButton(stage, "YES")) << "the game shouldn't ask whether to unblock Ben";

  click(anna, unblockButton(anna, "ben"));
  EXPECT_TRUE(findButton(stage, "YES")) << "a click should still work";
}

// Each new line scrolls the list to it, even if the list is still scrolling to the previous line.
TEST_F(PeoplePlay, TheNewestOfManyChatLinesIsVisible) {
  Device& anna = logIn("anna");
  openChat(anna);
  for (int i = 1; i <= 40; ++i) {  // more lines than the chat keeps, without a pause
    const std::string number = std::to_string(i);
    receiveLine(anna, "player " + number, "line " + number);
  }
  wait(1500ms);  // until the list has stopped

  EXPECT_FALSE(chatShows(anna, "line 24"));
  EXPECT_TRUE(chatShows(anna, "line 25")) << "the newest 16 lines should be kept";
  const runtime::TextField* newest = findText(chatOf(anna), "line 40");
  ASSERT_TRUE(newest);
  const runtime::Rectangle line = newest->globalBounds();
  const runtime::Rectangle visibleArea = chatOf(anna).displayObject("wg_pad").globalBounds();
  EXPECT_GE(line.y, visibleArea.y);
  EXPECT_LE(line.y + line.height, visibleArea.y + visibleArea.height);
}

TEST_F(PeoplePlay, UnsentChatTextReturnsToTheInput) {
  Device& anna = logIn("anna");
  openChat(anna);
  chatOf(anna).lbl_text.setText("Lost words");
  click(anna, chatOf(anna).btn_post);
  stopServer();  // before the client sends the line, which it does after a second
  wait(3s);
  EXPECT_EQ(chatInput(anna), "Lost words");
}

// Otherwise, a line for the clan could reach everybody.
TEST_F(PeoplePlay, UnsentChatTextOnlyReturnsInItsOwnTab) {
  Device& anna = logIn("anna");
  openChat(anna);
  openClanTab(anna);
  chatOf(anna).lbl_text.setText("Our secret plan");
  click(anna, chatOf(anna).btn_post);
  stopServer();  // before the client sends the line, which it does after a second
  openAllPlayersTab(anna);
  wait(3s);
  EXPECT_EQ(chatInput(anna), "");

  chatOf(anna).setActiveTab(Dialog_Chat::CHAT_CLAN);
  EXPECT_EQ(chatInput(anna), "Our secret plan");
  chatOf(anna).setActiveTab(Dialog_Chat::CHAT_GLOBAL);
  EXPECT_EQ(chatInput(anna), "");
}

// Otherwise, a line for the clan could reach everybody.
TEST_F(PeoplePlay, ChatTextThatWasntSentStaysInItsTab) {
  Device& anna = logIn("anna");
  openChat(anna);
  openClanTab(anna);
  chatOf(anna).lbl_text.setText("Our secret plan");
  closeDialogs(anna);

  openChat(anna);
  EXPECT_EQ(chatInput(anna), "") << "the chat opens with the tab for all players";
  openClanTab(anna);
  EXPECT_EQ(chatInput(anna), "Our secret plan");
}

// Anna and Ben are in the same clan. While Anna's chat is closed, Ben writes to all players and to the clan:
// first before she has ever opened it, then after she has read the clan's lines.
TEST_F(PeoplePlay, TheChatMarksTheClansTabWhenItOpensWithNewLines) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  constexpr int allPlayersTab = 1, clanTab = 2;
  openChat(ben);
  for (const char* text : {"Good morning", "Good evening"}) {
    openAllPlayersTab(ben);
    say(ben, text);
    openClanTab(ben);
    say(ben, text);

    openChat(anna);
    EXPECT_TRUE(isMarked(anna, clanTab)) << text;
    EXPECT_FALSE(isMarked(anna, allPlayersTab)) << "this tab is open";
    openClanTab(anna);
    EXPECT_FALSE(isMarked(anna, clanTab));
    closeDialogs(anna);
  }
}

// The server receives the line, but only answers after 12 s. The client gives up after 10 s, and sends the
// line again. If the chat contained it twice, it would show a single text with two lines.
TEST_F(PeoplePlay, ChatLineWithALostAnswerAppearsOnce) {
  Device &anna = logIn("anna"), &ben = logIn("ben");
  openChat(anna);
  openChat(ben);
  pauseServer(12s);
  say(anna, "Is anybody there?");
  wait(25s);  // long enough for both attempts

  EXPECT_TRUE(chatShows(ben, "Is anybody there?"));
  EXPECT_TRUE(chatShows(anna, "Is anybody there?"));
  EXPECT_EQ(chatInput(anna), "") << "the line was sent, and shouldn't return to the input";
}

// The newest mail in the player's mailbox has 50 emeralds attached.
struct MailPlay : PeoplePlay {
  static constexpr std::uint32_t attachedEmeralds = 50;
  Device& ben = logIn("ben");

  const Mailbox& mailbox() const { return ben.client->session->mailbox; }
  // Returns a mail of the mailbox. Index 0 is the newest one.
  const ReceivedMail& mail(std::size_t index) const { return mailbox().entries->at(index); }
  bool mailboxShows(const std::string& text) const {
    return findText(ben.client->dialogs.get<Dialog_Mailbox>(), text) != nullptr;
  }
  void openMailbox() {
    ben.client->navigator.showMailbox();
    wait(1s);
  }
  void closeMailbox() {
    tap(ben, "OK");
    wait(1s);
  }
  // Opens the newest mail, and takes what it contains.
  void acceptNewestMail() {
    tap(ben, "OPEN");
    wait(1s);
    tap(ben, "ACCEPT");
    wait(1s);
  }
  void deleteSecondMail() {
    click(ben, ben.client->dialogs.get<Dialog_Mailbox>().displayObject("wg_entry2.btn_delete"));
  }
};

TEST_F(MailPlay, PlayersReceiveWhatIsAttachedToMailOnce) {
  const std::uint32_t emeraldsBefore = ben.emeralds();
  EXPECT_TRUE(mailbox().has_unfetched_mail);
  openMailbox();
  EXPECT_FALSE(mailbox().has_unfetched_mail);
  ASSERT_TRUE(mailboxShows("Attention, please!")) << "the mail should be listed with its subject";

  acceptNewestMail();
  EXPECT_EQ(ben.emeralds(), emeraldsBefore + attachedEmeralds);
  EXPECT_TRUE(mail(0).deleted) << "mail can only be accepted once";
  EXPECT_TRUE(mailboxShows("[Accepted]")) << "its row stays until the mailbox is closed";

  // The client accepts the mail again, as it does if the first answer gets lost.
  Record answer;
  ben.client->requests.modalCommand("mail", "action", {{"id", mail(0).id}, {"accept", true}},
                                    [&](const runtime::RecordPtr& received) { answer = *received; });
  wait(1s);
  EXPECT_EQ(answer["error"], "missing") << "the server has deleted the mail";
  EXPECT_EQ(answer["hardcurrency"], emeraldsBefore + attachedEmeralds)
      << "the answer should contain the new total all the same";
}

TEST_F(MailPlay, AcceptedAndDeletedMailIsGoneWhenTheMailboxOpensAgain) {
  openMailbox();
  const std::size_t mailsBefore = mailbox().entries->size();
  acceptNewestMail();
  deleteSecondMail();
  EXPECT_TRUE(mailboxShows("[Deleted]")) << "its row stays until the mailbox is closed";
  closeMailbox();

  openMailbox();
  EXPECT_EQ(mailbox().entries->size(), mailsBefore - 2);
}

// While the mailbox is open, the server deletes a mail.
TEST_F(MailPlay, MailThatNoLongerExistsCanBeDeleted) {
  openMailbox();
  const std::size_t mailsBefore = mailbox().entries->size();
  ben.client->server.Command("mail", "delete", {{"id", mail(1).id}}, [](const auto&) {});
  wait(500ms);
  EXPECT_FALSE(mail(1).deleted) << "the mailbox doesn't know it yet";

  deleteSecondMail();
  EXPECT_TRUE(mail(1).deleted);
  closeMailbox();
  openMailbox();
  EXPECT_EQ(mailbox().entries->size(), mailsBefore - 1);
}

// Ben is already in a clan.
TEST_F(MailPlay, InvitationToAClanIsKeptIfThePlayerCantJoinYet) {
  const server::Mail invitation = {.kind = "CLAN_JOIN_ALLOWED", .attachment = {{"clan", "Raven Order"}}};
  server->game().runTransaction([&] { server::writeMail(server->game(), ben.user().qvuid(), invitation); });
  openMailbox();
  acceptNewestMail();
  EXPECT_TRUE(textIsShown(ben, "This is not possible: you are already a clan member"));
  EXPECT_FALSE(mail(0).deleted) << "he can accept it when he has left his clan";
}

// The server can't be reached when the player sends the message for the first time.
TEST_F(PeoplePlay, LostMessageToTheSupportCanBeSentAgain) {
  Device& anna = logIn("anna");
  const gui::Button& contactSupport = anna.client->dialogs.get<Dialog_Settings>().btn_support;
  Dialog_Support& message = anna.client->dialogs.get<Dialog_Support>();
  anna.client->navigator.showSettings();
  wait(1s);
  tap(anna, contactSupport);
  wait(1s);
  message.lbl_text.setText("My castle has disappeared.");

  stopServer();
  tap(anna, message.btn_send);
  closeFailureNotice(anna);
  EXPECT_TRUE(contactSupport.enabled());

  startServer();
  wait(5s);  // until the game has reconnected
  tap(anna, contactSupport);
  wait(1s);
  tap(anna, message.btn_send);
  EXPECT_TRUE(waitForText(anna, "Your ticket is being processed. Good luck in the game!"));
  EXPECT_FALSE(contactSupport.enabled()) << "players can only send a message every 20 hours";
}

TEST_F(PeoplePlay, EmptyMessageToTheSupportIsntSent) {
  Device& anna = logIn("anna");
  const Dialog_Support& message = anna.client->dialogs.get<Dialog_Support>();
  const gui::Button& contactSupport = anna.client->dialogs.get<Dialog_Settings>().btn_support;
  anna.client->navigator.showSettings();
  wait(1s);
  tap(anna, contactSupport);
  wait(1s);

  tap(anna, message.btn_send);
  EXPECT_THAT(playingSounds(anna), testing::Contains(testing::HasSubstr("gui_cancel")));
  wait(1s);
  EXPECT_TRUE(dialogIsOpen<Dialog_Support>(anna));
  EXPECT_TRUE(message.lbl_text.hasFocus()) << "she should be able to type at once";
  EXPECT_TRUE(contactSupport.enabled()) << "she can still write today";
}

// Without a social network, players have one of the game's own pictures.
TEST_F(PeoplePlay, SettingsShowThePlayersPicture) {
  Device& anna = logIn("anna");
  anna.client->navigator.showSettings();
  wait(1s);
  const auto& settings = anna.client->dialogs.get<Dialog_Settings>();
  const auto& avatar = dynamic_cast<const runtime::Image&>(settings.displayObject("avatar"));
  const runtime::TexturePtr questionMark = anna.client->gui.picture("asset_gui_default_avatar_png");
  const bool showsQuestionMark = avatar.texture->picture() == questionMark->picture();
  EXPECT_FALSE(showsQuestionMark);
}

// The server's first season is the month in which it started, and the test's clock shows November 2023.
TEST_F(PeoplePlay, TheRankingShowsThePlayerAndOthers) {
  checksNextLogin = false;  // it would show Ben's new rating, which his running game doesn't know
  logIn("anna");
  Device& ben = logIn("ben");
  constexpr int highestRating = 3000;  // all others have less
  editPlayerOnServer(ben.user().qvuid(),
                     [&](server::Player& player) { player.user()["rating"] = highestRating; });

  ben.client->navigator.showRanking();
  wait(1500ms);
  const Screen_Ranking& ranking = ben.client->screens.get<Screen_Ranking>();
  EXPECT_TRUE(findText(ranking, "You're ranked #1!"));
  EXPECT_TRUE(findText(ranking, "Season #1"));
  EXPECT_TRUE(findText(ranking, "Nov 1, 2023 –\nNov 30, 2023"));
  EXPECT_FALSE(ranking.btn_season_prev.enabled());
  EXPECT_FALSE(ranking.btn_season_next.enabled()) << "the next season hasn't begun";

  tap(ben, *findText(ranking, "anna"));
  wait(1s);
  EXPECT_TRUE(dialogIsOpen<Dialog_PlayerLookup>(ben))
      << "a tap on another player should show that player's profile";
}

// The client's clock may be slightly fast. The server is then still in the old season when the client asks
// for the new one.
TEST_F(PeoplePlay, TheRankingChangesWithTheSeason) {
  constexpr double december = 1701388800000;  // when the second season begins: Unix time in milliseconds
  setClock(december - 20000);
  Device& anna = logIn("anna");
  anna.client->navigator.showRanking();
  wait(1500ms);
  const Screen_Ranking& ranking = anna.client->screens.get<Screen_Ranking>();
  anna.client->loop.clock.advance(0.9);  // the client's own clock is fast by so many seconds
  ASSERT_TRUE(findText(ranking, "Season #1"));

  while (clock->unixTime() < december) runFrame(50ms);
  EXPECT_TRUE(waitUntil([&] { return findText(ranking, "Season #2") != nullptr; }));
  EXPECT_LT(clock->unixTime(), december + 5000) << "the new season should be shown within 5 s";

  // The player wins in the new season, and then looks at the last one.
  editPlayerOnServer(anna.user().qvuid(), [](server::Player& player) { player.user()["rating"] = 3000; });
  checksNextLogin = false;  // it would show the new rating, which the running game doesn't know
  wait(1s);
  click(anna, ranking.btn_season_prev);
  EXPECT_TRUE(findText(ranking, "Nov 1, 2023 –\nNov 30, 2023"));
  EXPECT_TRUE(findText(ranking, "You're ranked #1!"));
  EXPECT_TRUE(findText(ranking, "2 860")) << "the rating at the end of the season should be shown";
}

// For the quest, players have to name the friend who invited them, and to be named by two others. In this
// test, all new accounts have already been named by two others. Anna and Ben are friends on Facebook, and
// Vera uses another network.
TEST_F(PeoplePlay, FriendsSolveTheReferralQuest) {
  Device& ben = logIn("ben", "Android", answersOfDevice("facebook_ben"));
  const std::string bensNumber = "1002";  // on Facebook
  EXPECT_EQ(ben.user().qvuid(), "fb@" + bensNumber);
  wait(2s);  // only players who have registered earlier can be named
  Device& anna = logIn("anna", "Android", answersOfDevice("facebook_anna"));
  Device& vera = logIn("vera", "Android", answersOfDevice("vkontakte"));
  EXPECT_TRUE(vera.client->screens.get<Screen_Lobby>().friends_ribbon.wg_slot_refprog.visible)
      << "the referral quest should be offered in all networks";

  click(anna, anna.client->screens.get<Screen_Lobby>().friends_ribbon.wg_slot_refprog);
  wait(1s);
  tap(anna, "CHOOSE");  // opens the list of friends
  wait(1s);
  tap(anna, "SELECT");  // Ben is her only friend in the game
  wait(1500ms);
  EXPECT_EQ(anna.user().referrer, bensNumber) << "Ben should be saved as the friend who invited her";

  tap(anna, "TAKE");
  wait(1500ms);
  EXPECT_TRUE(anna.user().inventoryGenericItem("refprog")) << "the quest should be complete";
  EXPECT_FALSE(dialogIsOpen<Dialog_ReferralProgram>(anna));
}

// Ben asks Anna for a key. She finds his request on Facebook, and a tap on it starts her game.
TEST_F(PeoplePlay, FriendsCanSendTheKeyThatTheyAreAskedFor) {
  Record annasFacebook = answersOfDevice("facebook_anna"), bensFacebook = answersOfDevice("facebook_ben");
  const Record annasProfile = annasFacebook["FB_userloggedin"], bensProfile = bensFacebook["FB_userloggedin"];
  Device& annasFirstGame = logIn("anna", "Android", annasFacebook);  // only friends who play can be asked
  closeGame(annasFirstGame);
  bensFacebook["FB_api"][""] = {{"response", {annasProfile}}};
  Device& ben = logIn("ben", "Android", bensFacebook);
  const std::uint32_t keysBefore = ben.user().chestkeys();
  const Record bensRequest = askFriendForKey(ben);

  annasFacebook["FB_startuprequestids"] = "5";  // the request that Anna has tapped
  // The game loads the request, and then Ben's profile. It uses the same empty path for both.
  annasFacebook["FB_api"][""] = {{"5", bensRequest}, {"response", {bensProfile}}};
  Device& anna = logIn("anna", "Android", annasFacebook);
  ASSERT_TRUE(textIsShown(anna, "Ben Thal asks for a free trophy key. Send him one?"));
  confirm(anna);
  EXPECT_EQ(ben.user().chestkeys(), keysBefore + 1);

  closeGame(ben);
  Device& bensNextGame = startAndLogIn("ben", "Android", bensFacebook);
  const std::string notice =
      "Anna Berg has sent you a trophy key. Use it to open trophy chests in the Trophy Room.";
  EXPECT_TRUE(waitForText(bensNextGame, notice));
}

// On VKontakte, players choose in the game whom they invite. The second of Vera's friends has the id 2003.
TEST_F(PeoplePlay, PlayersCanInviteAFriend) {
  Device& vera = logIn("vera", "Android", answersOfDevice("vkontakte"));
  const runtime::DisplayObject& freePlaceForFriend =
      vera.client->screens.get<Screen_Lobby>().displayObject("wg_appfriends.wg_slot1");
  click(vera, freePlaceForFriend);
  wait(1s);
  const gui::Button& secondFriend =
      vera.client->dialogs.get<Dialog_UserSelector>().button("wg_slot2.btn_select");
  const Record invitation = argumentsOf("VK_request", vera, [&] { click(vera, secondFriend); });
  EXPECT_THAT(invitation[1], testing::Contains("2003"));

  const std::string thanks =
      "Your friend has received your invitation to the game! Thank you. You'll see your friend in the list "
      "once the game is installed.";
  EXPECT_TRUE(waitForText(vera, thanks));
}

// Anna and Ben are friends on Facebook.
TEST_F(PeoplePlay, AFriendCanWorkInOnlyOneMine) {
  logIn("ben", "Android", answersOfDevice("facebook_ben"));
  Device& anna = logIn("anna", "Android", answersOfDevice("facebook_anna"));
  gui::Button& assignFriend = anna.client->dialogs.get<Dialog_AssignMiner>().btn_assign_friend;

  clickFreePlaceInMine(anna, "bld_goldmine");
  EXPECT_TRUE(assignFriend.enabled());
  click(anna, assignFriend);
  wait(1s);
  tap(anna, "YES");
  wait(1s);

  clickFreePlaceInMine(anna, "bld_catalystmine");
  EXPECT_FALSE(assignFriend.enabled()) << "Ben already works in the gold mine";
}

// The likelihood is the age in years. It counts double from 30 to 55, and double for women.
TEST(AudienceTest, FriendsMostLikelyToPlayComeFirst) {
  const auto person = [](const char* name, bool isMan, int age) {
    platform::SocialNetworkUser person;
    person.uid = name;
    person.is_man = isMan;
    person.age = age;
    return person;
  };
  const auto sorted = Friends::sortBestPossibleAudience(
      {person("man of unknown age", /*isMan=*/true, 0), person("man of 60", /*isMan=*/true, 60),
       person("woman of 25", /*isMan=*/false, 25), person("man of 40", /*isMan=*/true, 40),
       person("woman of 40", /*isMan=*/false, 40)});
  std::vector<std::string> order;
  for (const platform::SocialNetworkUser& person : sorted) order.push_back(person.uid);
  EXPECT_THAT(order, testing::ElementsAre("woman of 40",  // 4 * 40
                                          "man of 40",    // 2 * 40
                                          "man of 60",    // 60
                                          "woman of 25",  // 2 * 25
                                          "man of unknown age"));
}

}  // namespace
}  // namespace lobby
