// A phone is on standby in a pocket, and loses its connection for a while. When it is used again, it must
// show current data.
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "server/clan_membership.h"
#include "server/restrictions.h"
#include "tests/lobby/views_fixture.h"

namespace lobby {
namespace {

using runtime::toUnsigned;

using Seconds = std::chrono::duration<double>;

struct StandbyTest : ViewsFixture {
  enum class Disconnect { noticed, unnoticed };  // by the client

  // Gives all devices that start later a connection with this latency.
  void useConnectionWithLatency(Milliseconds roundTrip) {
    closeGame();
    connection = std::make_unique<Connection>(port.number);
    connection->roundTrip = roundTrip.count();
    restartServer();
  }
  // The fixture's functions are then about this device.
  void selectPhone(Device& phone) {
    device = &phone;
    client = phone.client.get();
  }
  // All devices are on standby for this time, and lose their connections.
  void standBy(Seconds duration, Disconnect disconnect = Disconnect::noticed) {
    for (const auto& phone : devices) phone->startStandby();
    if (disconnect == Disconnect::noticed) {
      connection->cut();
    } else {
      connection->dropSilently();
    }
    // Time passes in steps, so that the server can end sessions meanwhile.
    for (double left = duration.count(), step = 0; left > 0; left -= step) {
      const double longestStep = left > 60 ? 5 : 0.1;  // seconds
      step = std::min(left, longestStep);
      runFrame(step * 1s);
    }
    for (const auto& phone : devices) phone->endStandby();
  }
  // Restores the connection, and gives the client time to update its data.
  void reconnect() {
    connection->restore();
    wait(6s);
  }
  // The client renews the player's data after this.
  void interruptConnection() {
    connection->cut();
    wait(1s);
    connection->restore();
  }
  // Interrupts the connection, and waits until the client has renewed the player's data. Returns false if it
  // hasn't done so after 30 s.
  bool interruptConnectionUntilRenewal() {
    const runtime::RecordPtr oldData = sessionData();
    interruptConnection();
    return waitUntil([&] { return sessionData() != oldData; });
  }
  // The player's data as the server has sent them: another record after each renewal
  const runtime::RecordPtr& sessionData() const { return client->session->login->SESSION_DATA_RAW; }

  // Sets on the server how long the player's paid month of VIP still lasts. With a subscription, another
  // month follows.
  void setVipTimeLeft(Milliseconds timeLeft, bool isSubscribed) {
    editPlayerOnServer([&](server::Player& player) {
      const double end = player.now + timeLeft.count();
      player.session()["vip_ends_ms"] = end;
      player.user().erase("vip_bonus_days");  // otherwise these would extend VIP
      player.record.erase("subscription");
      if (isSubscribed) player.record["subscription"] = {{"ends_ms", end}, {"period_days", 30}};
    });
  }

  // The daily bonus
  bool bonusIsOffered() const {
    return client->frame.modalDialog() == &client->dialogs.get<Dialog_DailyBonus>();
  }
  void closeBonusIfOffered() {
    if (!bonusIsOffered()) return;
    client->frame.closeModalDialog(*client->frame.modalDialog());
    wait(1s);
  }
};

struct Standby {
  const char* name;
  Seconds duration;
  Seconds connectionDelay = 0s;  // from the end of the standby until the connection returns
  Milliseconds roundTrip = 300ms;
  // The time from the connection's return until the views are right. It includes a second for totals that
  // count up.
  Seconds untilRight = 6s;
  bool serverRestarts = false;  // during standby
  StandbyTest::Disconnect disconnect = StandbyTest::Disconnect::noticed;
  friend void PrintTo(const Standby& standby, std::ostream* stream) { *stream << standby.name; }
};
struct StandbyCasesTest : StandbyTest, testing::WithParamInterface<Standby> {
  // Runs the parameter's case until the views are right. `act_at_once` is called when standby has ended, but
  // before the connection returns.
  void standByAndReconnect(const std::function<void()>& actAtOnce = {}) {
    standBy(GetParam().duration, GetParam().disconnect);
    if (GetParam().serverRestarts) restartServer();
    if (actAtOnce) actAtOnce();
    wait(GetParam().connectionDelay);
    connection->restore();
    wait(GetParam().untilRight);
  }
  void upgradeArsenalUntilMiddleOfStandby() {
    const Seconds timeLeft = GetParam().duration / 2;
    editPlayerOnServer(
        [&](server::Player& player) { setUpgradeTimeLeft(player, "bld_arsenal", timeLeft.count()); });
    client->requests.renewSession();
  }
  // Changes on the server, without the client's knowledge
  void giveEmeralds(const Device& phone) {
    editPlayerOnServer(phone.user().qvuid(),
                       [](server::Player& player) { player.gain("hardcurrency", 100); });
  }
  void expelFromClan(const Device& phone) {
    editPlayerOnServer(phone.user().qvuid(), [&](server::Player& player) {
      server::leaveClan(server->game(), player, "MEMBER_KICK");
    });
  }
  // Returns the texts above the open view, such as the player's coins.
  std::string textOfTopPanel() const { return textOf(client->screens.get<Panel_LobbyTop>()); }
};

// Each of seven players has another view open during standby, while their data change on the server. The
// views must then show the same as after a new login. `textOf` leaves out remaining times, which differ.
TEST_P(StandbyCasesTest, ViewsAfterStandbyMatchANewLogin) {
  struct View {
    const char* player;
    void (*open)(Client&);
    bool staysOpen;  // if not, the home screen is shown after the standby
  };
  const View views[] = {
      {"at_home", [](Client&) {}, false},
      {"miner", [](Client& client) { client.navigator.showMine(BuildingType::GOLDMINE); }, true},
      // The arsenal is being upgraded, so this view closes at once. It mustn't appear when the upgrade ends.
      {"builder", [](Client& client) { client.navigator.showBuilding(BuildingType::ARSENAL, {}); }, false},
      // The clan hall closes, because this player is expelled from the clan.
      {"fellow", [](Client& client) { client.navigator.showClanHall(); }, false},
      {"buyer", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); }, true},
      {"hunter", [](Client& client) { client.navigator.showTrophies({}); }, true},
      {"quester", [](Client& client) { client.navigator.showQuestTracker("daily_upgrades"); }, true}};
  useConnectionWithLatency(GetParam().roundTrip);
  std::map<std::string, Device*> phones;  // by player
  for (const View& view : views) {
    logIn(view.player);
    phones[view.player] = device;
    wait(4s, /*frame=*/100ms);  // so that the phones don't poll the server at the same moments
  }

  for (const auto& [player, phone] : phones) {
    selectPhone(*phone);
    upgradeArsenalUntilMiddleOfStandby();
  }
  wait(2s);
  for (const View& view : views) view.open(*phones[view.player]->client);
  wait(3s);

  // The phones only learn of these changes after the standby.
  giveEmeralds(*phones["quester"]);  // shown by the top panel
  expelFromClan(*phones["fellow"]);
  standByAndReconnect();

  std::map<std::string, std::string> shownTexts;  // by player
  for (const View& view : views) {
    selectPhone(*phones[view.player]);
    EXPECT_FALSE(failureNoticeIsShown());
    const std::string topPanel = textOfTopPanel();  // read at once, since closing the bonus takes a second
    closeBonusIfOffered();
    shownTexts[view.player] = topPanel + textOf(topView());
    EXPECT_EQ(homeIsShown(), !view.staysOpen) << view.player;
  }

  closeGame();  // on all phones
  for (const View& view : views) {
    logIn(view.player);  // also closes the daily bonus
    if (view.staysOpen) view.open(*client);
    wait(3s);
    EXPECT_EQ(shownTexts[view.player], textOfTopPanel() + textOf(topView())) << view.player;
  }
}

// Players buy something as soon as they use their phones again, when the connection may still be missing. The
// purchase is neither lost nor paid twice.
TEST_P(StandbyCasesTest, FirstTapAfterStandbyCountsOnce) {
  useConnectionWithLatency(GetParam().roundTrip);
  constexpr int players = 6;
  constexpr std::uint32_t price = 400;  // of the first booster in the shop, in coins
  std::map<const Device*, std::uint32_t> coinsBefore;
  for (int i = 0; i < players; ++i) {
    logIn("buyer" + std::to_string(i));
    coinsBefore[device] = coinsOnServer();
    client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
    wait(3s + i * 400ms);  // so that the phones don't poll the server at the same moments
  }
  const auto buyOnAllPhones = [&] {
    for (const auto& phone : devices) {
      selectPhone(*phone);
      tap("btn_buy");
    }
  };
  standByAndReconnect(/*act_at_once=*/buyOnAllPhones);

  for (const auto& phone : devices) {
    selectPhone(*phone);
    EXPECT_FALSE(failureNoticeIsShown()) << "the player should get the booster without another tap";
    const std::uint32_t paid = coinsBefore[phone.get()] - coinsOnServer();
    EXPECT_EQ(paid, price) << "the purchase should be paid once";
  }
}

constexpr Seconds night = 9h;
constexpr auto unnoticed = StandbyTest::Disconnect::unnoticed;
const Standby standbys[] = {
    {.name = "AMinute", .duration = 60s},
    {.name = "AMinuteAndATenth", .duration = 61.3s, .connectionDelay = 100ms},
    {.name = "AMinuteAndASecond", .duration = 62.7s, .connectionDelay = 1s},
    {.name = "ANight", .duration = night},
    {.name = "ANightAndATenth", .duration = night, .connectionDelay = 100ms},
    {.name = "ANightAndASecond", .duration = night, .connectionDelay = 1s},
    {.name = "ANightWithARestart", .duration = night, .connectionDelay = 1s, .serverRestarts = true},
    {.name = "AMomentWithAnUnnoticedDisconnect", .duration = 20s, .disconnect = unnoticed},
    {.name = "AMinuteWithAnUnnoticedDisconnect", .duration = 60s, .disconnect = unnoticed},
    {.name = "ANightWithAnUnnoticedDisconnect", .duration = night, .disconnect = unnoticed},
    {.name = "AMinuteOnASlowConnection",
     .duration = 60s,
     .connectionDelay = 100ms,
     .roundTrip = 1000ms,
     .untilRight = 9s},
    {.name = "ANightOnASlowConnection",
     .duration = night,
     .connectionDelay = 1s,
     .roundTrip = 1000ms,
     .untilRight = 9s},
    {.name = "ANightAndThreeSeconds", .duration = night, .connectionDelay = 3s, .untilRight = 9s}};
INSTANTIATE_TEST_SUITE_P(Standby, StandbyCasesTest, testing::ValuesIn(standbys),
                         [](const auto& standby) { return std::string(standby.param.name); });

// The phone is only used for a moment each morning, for three days. The bonus waits until the player is on
// the home screen and doesn't touch it.
TEST_F(StandbyTest, DailyBonusIsOfferedOnceEachMorning) {
  useConnectionWithLatency(300ms);
  logIn("anna");
  const auto receivedBonuses = [&] { return toUnsigned(runtime::member(savedPlayer(), "bonuses")); };
  const std::uint32_t bonusesBefore = receivedBonuses();
  for (std::uint32_t day = 1; day <= 3; ++day) {
    client->navigator.showMine(BuildingType::GOLDMINE);
    standBy(24h);
    reconnect();
    EXPECT_FALSE(client->frame.modalDialog()) << "the bonus should only open on the home screen";

    constexpr runtime::Point besideAllButtons{640, 5};
    device->application->stage.press(besideAllButtons);
    client->frame.leaveScreen();  // back to the home screen
    wait(500ms);
    EXPECT_FALSE(client->frame.modalDialog()) << "the bonus shouldn't open while a finger is down";

    device->application->stage.release(besideAllButtons);
    ASSERT_TRUE(waitUntil([&] { return bonusIsOffered(); }));
    wait(1s);
    tap("btn_take");
    wait(2s);
    closeDialogs();
    EXPECT_EQ(receivedBonuses(), bonusesBefore + day);

    interruptConnection();  // the client then renews the player's data
    wait(6s);
    EXPECT_TRUE(homeIsShown()) << "the renewed data shouldn't open the bonus again on the same day";
  }
}

// The player looks at a daily quest when the next day begins.
TEST_F(StandbyTest, TheNextDaysBonusIsOfferedDuringTheGame) {
  useConnectionWithLatency(300ms);
  logIn("anna");
  const auto secondsUntilNextDay = [&] {
    return client->session->login->next_day_time - client->loop.clock.now();
  };
  standBy(Seconds(secondsUntilNextDay() - 20));  // until shortly before the next day
  reconnect();
  client->navigator.showQuestTracker("daily_upgrades");
  wait(1s);
  const gui::Symbol* quest = client->frame.modalDialog();
  ASSERT_TRUE(quest);

  wait(90s, /*frame=*/100ms);
  EXPECT_EQ(client->frame.modalDialog(), quest) << "an open dialog should stay open";
  EXPECT_NEAR(secondsUntilNextDay(), 24 * 3600, 100) << "the client should know when the new day ends";

  client->frame.closeModalDialog(*client->frame.modalDialog());
  EXPECT_TRUE(waitUntil([&] { return bonusIsOffered(); })) << "the new day's bonus should be offered";
}

// When the paid month is over, VIP ends, unless the player has a subscription: then the server begins another
// month. The client asks the server once which is the case.
TEST_F(StandbyTest, VipExpiresOrIsExtendedDuringTheGame) {
  // On the client, the month is over 0.9 s earlier than on the server. If the client asked at once, the
  // server wouldn't have extended the subscription yet.
  client->loop.clock.advance(/*seconds=*/0.9);  // the client doesn't correct so small an error
  for (const bool isSubscribed : {true, false}) {
    setVipTimeLeft(3s, isSubscribed);
    client->requests.renewSession();
    ASSERT_TRUE(waitForSync(*device));
    EXPECT_TRUE(user().vipAccountActive()) << "VIP hasn't ended yet";

    int renewals = 0;  // how often the client asks the server for the player's data
    const runtime::Listener renewed = client->session_renewed.add([&] { ++renewals; });
    wait(15s);
    EXPECT_EQ(renewals, 1) << "the client should ask the server once when VIP ends";
    EXPECT_EQ(user().vipAccountActive(), isSubscribed) << "only a subscription should continue VIP";
  }
}

// Each view is open when one of its timers expires.
struct TimersTest : StandbyTest {
  LoginData& login = *client->session->login;
  double inTwoSeconds() const { return client->loop.clock.now() + 2; }
};

TEST_F(TimersTest, GoblinsLeaveWhenTheirEventEnds) {
  login.weeklyevent = {WeeklyEventType::GOBLINS, inTwoSeconds()};
  client->navigator.showGoblins();
  wait(1s);
  EXPECT_FALSE(homeIsShown()) << "the goblins are still there";
  wait(2s);
  EXPECT_TRUE(homeIsShown()) << "the goblins have left";
}

// The dialog offers to open a chest earlier than its timer allows.
TEST_F(TimersTest, SpeedUpDialogClosesWhenItsChestCanBeOpened) {
  client->navigator.showTrophies({});
  wait(1s);
  const runtime::Container& chests = topView();
  tap("btn_speedup");
  wait(1s);
  EXPECT_NE(&topView(), &chests) << "the dialog should open";

  // The chests that have a timer can be opened in two seconds.
  for (const int place : {1, 2, 3, 4}) {
    InventoryTrophy* chest =
        user().inventoryTrophy(AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(place));
    const bool hasTimer = chest && chest->timer_end_time;
    if (hasTimer) chest->timer_end_time = inTwoSeconds();
  }
  wait(4s);
  EXPECT_EQ(&topView(), &chests) << "the dialog should close";
}

// The first victory of a day is rewarded with 5 emeralds. The player looks at the kinds of battle.
TEST_F(TimersTest, RewardForTheNextVictoryAppearsWhenItIsAvailable) {
  const std::string reward = "lbl_reward: +5\n";
  login.next_firstvictoryreward_time = inTwoSeconds();
  client->navigator.showGameModeSelection();
  wait(1s);
  EXPECT_THAT(textOf(topView()), testing::Not(testing::HasSubstr(reward))) << "it isn't available yet";
  wait(3s);
  EXPECT_THAT(textOf(topView()), testing::HasSubstr(reward)) << "now it is available";
}

// When a day ends, a daily quest that is shown makes the client ask the server for the new day.
TEST_F(TimersTest, ClientLearnsWhenTheNewDayEnds) {
  login.next_day_time = inTwoSeconds();
  client->navigator.showQuestTracker("daily_upgrades");
  wait(5s);
  const double hoursUntilNextDay = (login.next_day_time - client->loop.clock.now()) / 3600;
  EXPECT_GT(hoursUntilNextDay, 1) << "the server should have sent the real end of the day";
  EXPECT_LE(hoursUntilNextDay, 24) << "the server should have sent the real end of the day";
}

TEST_F(StandbyTest, PlayersCanEnterOnceTheirBanHasExpired) {
  editPlayerOnServer(
      [](server::Player& player) { server::restrict(player, "ban", /*minutes=*/0.5, /*reason=*/"noise"); });
  closeGame();
  device = &startGame("ruth");
  client = device->client.get();
  const auto banIsShown = [&] { return textIsShown(*device, "RESTRICTIONS"); };
  ASSERT_TRUE(waitUntil(banIsShown));
  wait(1s);

  // When the player closes the notice, it is shown again until the ban has expired.
  tap("btn_close");
  wait(2s);
  EXPECT_TRUE(banIsShown()) << "the ban hasn't expired yet";
  wait(30s);
  tap("btn_close");
  wait(2s);
  EXPECT_FALSE(banIsShown()) << "the ban has expired";

  EXPECT_TRUE(bonusIsOffered()) << "the player should be in the lobby, which offers the daily bonus";
  tap("btn_take");
  wait(2s);
  EXPECT_FALSE(failureNoticeIsShown()) << "the server should accept the player's requests again";
}

// The session has been running since last week, so it doesn't contain the new event yet.
TEST_F(StandbyTest, ANewEventAppearsDuringTheGame) {
  editPlayerOnServer([](server::Player& player) { player.session().erase("weeklyevent"); });
  client->session->login->weeklyevent.reset();
  client->requests.renewSessionWhenFree();
  EXPECT_TRUE(waitUntil([&] { return client->session->login->weeklyevent.has_value(); }))
      << "the server should send this week's event";
}

// Anna, who is a member of a clan
struct ClanChatTest : StandbyTest {
  ClanChatTest() {
    useConnectionWithLatency(300ms);
    logIn("anna");
  }
  // Writes to the chat of Anna's clan. `author`: player id
  void writeToClan(const std::string& author, const std::string& text) {
    const std::string channel = "/chat/" + *user().clanTag + "/say";
    server->game().runTransaction([&] {
      server->game().chat.handleMessage(server->game().player(author), channel, {{"text", text}});
    });
  }
  bool hasUnreadMessage() const { return client->session->unread_chat_message; }
  // Opens the clan's chat for a moment, and returns its text.
  std::string readClanChat() {
    Dialog_Chat& chat = client->dialogs.get<Dialog_Chat>();
    constexpr std::size_t clanTab = 1;
    client->navigator.showChat();
    wait(1s);
    tap(*device, *chat.btn_tabs[clanTab]);
    wait(1s);
    EXPECT_FALSE(hasUnreadMessage()) << "the player is reading the messages";
    const std::string text = textOf(chat);
    client->frame.closeModalDialog(chat);
    wait(1s);
    return text;
  }
};

TEST_F(ClanChatTest, ChatShowsMessagesSentDuringStandby) {
  const std::string anna = user().qvuid(), leader = client->session->user_clan()->leader_qvuid;
  const std::string oldMessage = "Good evening!";
  writeToClan(anna, oldMessage);
  wait(2s);
  EXPECT_FALSE(hasUnreadMessage()) << "the player's own message is not news";

  // New messages must appear whether or not the chat was opened since the start of the game. During 8 h, the
  // server ends the player's session.
  struct Case {
    Seconds standby;
    const char* newMessage;
  };
  const Case cases[] = {{8h, "The war begins at noon"},  // the chat hasn't been opened yet
                        {8h, "The war begins now"},      // it has been opened, and the session ends
                        {20s, "We have won"}};           // the session continues
  for (const auto& [standby, newMessage] : cases) {
    standBy(standby);
    writeToClan(leader, newMessage);
    reconnect();
    closeBonusIfOffered();
    EXPECT_TRUE(hasUnreadMessage()) << newMessage;

    const std::string text = readClanChat();
    EXPECT_THAT(text, testing::HasSubstr(newMessage));
    EXPECT_THAT(text, testing::HasSubstr(oldMessage));
    const std::size_t firstPlace = text.find(oldMessage), lastPlace = text.rfind(oldMessage);
    EXPECT_EQ(firstPlace, lastPlace) << "earlier messages should be shown once";
  }

  standBy(20s);
  reconnect();
  EXPECT_FALSE(hasUnreadMessage()) << "there was no new message";
}

// The clock must be right on the home screen and in a lesson, where nothing else is renewed, and whether or
// not the client notices the lost connection.
TEST_F(StandbyTest, TheClockIsRightAfterTenStandbys) {
  useConnectionWithLatency(300ms);
  logIn("anna");
  constexpr double tolerance = 2000;  // milliseconds
  for (const char* lesson : {"", "a lesson"}) {
    client->frame.tutorial = lesson;  // "": the player is on the home screen
    for (int standby = 0; standby < 10; ++standby) {
      const Seconds duration(7 + 33 * standby / 9.);  // from 7 to 40 s
      const bool isNoticed = standby % 2 == 1;
      standBy(duration, isNoticed ? Disconnect::noticed : Disconnect::unnoticed);
      reconnect();
      EXPECT_NEAR(client->session->serverTime(), clock->unixTime(), tolerance)
          << "after standby " << standby << (*lesson ? " in a lesson" : " on the home screen");
    }
  }
  client->frame.tutorial = "";
}

TEST_F(StandbyTest, SessionRenewalKeepsOpenViewsAndTypedText) {
  useConnectionWithLatency(100ms);
  logIn("anna");
  const std::pair<const char*, std::function<void(Navigator&)>> views[] = {
      {"mail", [](Navigator& go) { go.showMailbox(); }},
      {"the chat", [](Navigator& go) { go.showChat(); }},
      {"the ranking", [](Navigator& go) { go.showRanking(); }},
      {"settings", [](Navigator& go) { go.showSettings(); }},
      {"a player", [&](Navigator& go) { go.fetchAndShowPlayerLookup(user().qvuid(), {}); }},
      {"the player's clan", [](Navigator& go) { go.showClanManagement(); }},
      {"another clan", [](Navigator& go) { go.fetchAndShowClanInfo("WOLVES"); }},
      {"wars", [](Navigator& go) { go.showClanWarsList(); }},
      {"the deck", [](Navigator& go) { go.showDeck(DeckCategory(1), {}); }},
      {"raids", [](Navigator& go) { go.searchRaid(); }},
      {"the arena", [](Navigator& go) { go.showArena(); }},
      {"the lottery", [](Navigator& go) { go.showLottery(); }},
      {"achievements", [&](Navigator& go) { go.showAchievements(user()); }},
      {"the bank", [](Navigator& go) { go.showBank({}, {}); }},
      {"the world", [](Navigator& go) { go.showWorldMap(); }}};
  for (const auto& [name, open] : views) {
    open(client->navigator);
    wait(3s);
    device->application->stage.type("Wolves of the north");  // into the view's text field, if it has one
    wait(200ms);
    const std::string shownBefore = textOf(topView());

    ASSERT_TRUE(interruptConnectionUntilRenewal()) << name;
    wait(1s);
    EXPECT_EQ(textOf(topView()), shownBefore) << name;

    // Back to the home screen
    closeDialogs();
    client->frame.closeScreensAbove(client->screens.get<Screen_Lobby>());
    wait(1s);
  }
}

// The connection is interrupted while the player's finger is on the button that buys a booster.
TEST_F(StandbyTest, SessionRenewalWaitsUntilTheFingerIsLifted) {
  useConnectionWithLatency(100ms);
  logIn("anna");
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  const std::uint32_t coins = coinsOnServer();
  const runtime::Point button = findControl(topView(), "btn_buy")->globalBounds().center();
  const runtime::RecordPtr oldData = sessionData();

  device->application->stage.press(button);
  interruptConnection();
  wait(6s);
  EXPECT_EQ(sessionData(), oldData) << "the session shouldn't be renewed yet";

  device->application->stage.release(button);
  EXPECT_TRUE(waitUntil([&] { return coinsOnServer() < coins; })) << "the tap should buy the booster";
  EXPECT_TRUE(waitUntil([&] { return sessionData() != oldData; })) << "the session should be renewed";
}

// The player was told that the server doesn't answer, and taps again. But the first purchase succeeded, as
// the renewed data show.
TEST_F(StandbyTest, PurchaseRepeatedAfterTheSessionWasRenewedIsPaidOnce) {
  useConnectionWithLatency(100ms);
  logIn("anna");
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  const std::uint32_t coins = coinsOnServer();
  actAndLoseAnswer([&] { tap("btn_buy"); });
  ASSERT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  const std::uint32_t coinsAfterPurchase = coinsOnServer();

  ASSERT_TRUE(interruptConnectionUntilRenewal());
  EXPECT_EQ(user().softCurrency(), coinsAfterPurchase) << "the renewed data contain the purchase";

  tap("btn_buy");  // the player repeats the purchase
  wait(5s);
  EXPECT_EQ(coinsOnServer(), coinsAfterPurchase);
  EXPECT_EQ(user().softCurrency(), coinsAfterPurchase);
}

// Views keep pointers to entries of the list.
TEST_F(StandbyTest, SessionRenewalReusesTheListOfPrices) {
  useConnectionWithLatency(0ms);
  logIn("anna");
  const auto firstPrice = [&] { return &client->session->server_vars.shop_pricelist.begin()->second; };
  const ShopPricelistEntry* priceBefore = firstPrice();
  ASSERT_TRUE(interruptConnectionUntilRenewal()) << "the session should be renewed";
  EXPECT_EQ(firstPrice(), priceBefore) << "the entry should stay at its address";
}

// On a slow connection, players notice each round trip.
TEST_F(StandbyTest, TheFirstTapAfterStandbyTakesFewRoundTrips) {
  useConnectionWithLatency(800ms);
  // Sends a request, and returns how many round trips pass until its answer arrives.
  const auto countRoundTrips = [this] {
    const double sentAt = clock->milliseconds();
    answers.clear();
    sendRequest("mail.commands", {{"command", "fetch"}});
    EXPECT_TRUE(waitUntil([&] { return !answers.empty(); }));
    return (clock->milliseconds() - sentAt) / connection->roundTrip;
  };
  logIn("anna");
  EXPECT_LT(countRoundTrips(), 2) << "before the standby, the phone is connected";

  struct Case {
    Seconds standby;
    double limit;  // half a round trip more than the client needs
  };
  const Case cases[] = {{20s, 2.5},     // two: the client reconnects, and sends the request
                        {10min, 4.5}};  // four: the server has ended the session, so it also logs in again
  for (const auto& [standby, limit] : cases) {
    wait(10s);  // before the standby, the phone isn't used
    standBy(standby);
    connection->restore();
    EXPECT_LT(countRoundTrips(), limit) << "after " << standby.count() << " s of standby";
  }
}

}  // namespace
}  // namespace lobby
