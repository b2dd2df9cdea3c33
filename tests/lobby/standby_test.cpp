// A phone is on standby in a pocket, and loses its connection for a while. When it is used again, it must
// show current data.
#include "lobby/data/login_data.h"
#include "lobby/dialogs/dialog_chat.h"
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "server/clan.h"
#include "server/restrictions.h"
#include "tests/lobby/views_fixture.h"

namespace lobby {
namespace {

using runtime::toUnsigned;

struct StandbyTest : ViewsFixture {
  // Gives all devices that start later a connection with this latency, in milliseconds.
  void useSlowConnection(double round_trip) {
    closeGame();
    connection = std::make_unique<Connection>(port.number);
    connection->round_trip = round_trip;
    restartServer();
  }
  void lookAt(Device& phone) {
    device = &phone;
    client = phone.client.get();
  }
  void sleep(double seconds, bool tells = true) {
    for (const auto& phone : devices) phone->startStandby();
    tells ? connection->cut() : connection->dropSilently();
    for (double left = seconds, step = 0; left > 0; left -= step) {
      // Time passes in steps, so that the server can end sessions meanwhile.
      step = std::min(left, left > 60 ? 5 : 0.1);
      runFrame(step * 1s);
    }
    for (const auto& phone : devices) phone->endStandby();
  }
  void closeBonus() {
    Dialog_DailyBonus& bonus = client->dialogs.get<Dialog_DailyBonus>();
    if (client->frame.modalDialog() == &bonus) client->frame.closeModalDialog(bonus), wait(1s);
  }
};

struct Standby {
  const char* name;
  // The duration of the standby, and the time from its end until the connection returns.
  double seconds, connection_delay;
  double round_trip = 300;
  // The time from the connection's return until the views are right. It includes a second for totals that
  // count up.
  double until_right = 6;
  bool restarts = false;  // the server restarts during standby
  bool tells = true;      // whether the client notices the lost connection
  friend void PrintTo(const Standby& standby, std::ostream* stream) { *stream << standby.name; }
};
struct StandbyCasesTest : StandbyTest, testing::WithParamInterface<Standby> {
  void standBy(double seconds, const std::function<void()>& at_once = {}) {
    sleep(seconds, GetParam().tells);
    if (GetParam().restarts) restartServer();
    if (at_once) at_once();
    for (double left = GetParam().connection_delay; left > 0; left -= 0.01) runFrame();
    connection->restore();
    for (double left = GetParam().until_right; left > 0; left -= 0.01) runFrame();
  }
};

TEST_P(StandbyCasesTest, ViewsAfterStandbyMatchANewLogin) {
  struct View {
    const char* player;
    void (*open)(Client&);
  };
  const View views[] = {
      {"at_home", [](Client&) {}},
      {"miner", [](Client& client) { client.navigator.showMine(BuildingType::GOLDMINE); }},
      {"builder", [](Client& client) { client.navigator.showBuilding(BuildingType::ARSENAL, {}); }},
      {"fellow", [](Client& client) { client.navigator.showClanHall(); }},
      {"buyer", [](Client& client) { client.navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {}); }},
      {"hunter", [](Client& client) { client.navigator.showTrophies({}); }},
      {"quester", [](Client& client) { client.navigator.showQuestTracker("daily_upgrades"); }}};
  useSlowConnection(GetParam().round_trip);
  for (const View& view : views) {
    logIn(view.player);
    editPlayerOnServer([&](server::Player& player) {
      player.user()["inv_items"]["items"]["bld_arsenal"]["U"] = player.now / 1000 + GetParam().seconds / 2;
    });
    client->requests.renewSession();
    wait(2s);
    view.open(*client);
    wait(3s);
  }
  // During standby, one player gets a present, and another one is expelled from the clan.
  editPlayerOnServer([](server::Player& player) { player.gain("hardcurrency", 100); });
  lookAt(*devices[3]);
  editPlayerOnServer(
      [&](server::Player& player) { server::leaveClan(server->game(), player, "MEMBER_KICK"); });
  standBy(GetParam().seconds);

  std::vector<std::string> shown;
  std::vector<bool> was_home;  // false if the view is still open; views that no longer apply were closed
  for (const auto& phone : devices) {
    lookAt(*phone);
    EXPECT_FALSE(failureNoticeIsShown());
    shown.push_back(textOf(client->screens.get<Panel_LobbyTop>()));
    closeBonus();
    shown.back() += textOf(topView());
    was_home.push_back(homeIsShown());
  }
  EXPECT_THAT(was_home, testing::ElementsAre(true, false, true, true, false, false, false));
  closeGame();
  for (std::size_t i = 0; i < std::size(views); ++i) {
    logIn(views[i].player);
    if (!was_home[i]) views[i].open(*client);
    wait(3s);
    EXPECT_EQ(shown[i], textOf(client->screens.get<Panel_LobbyTop>()) + textOf(topView())) << views[i].player;
  }
}

// The purchase of the first tap is neither lost nor paid twice.
TEST_P(StandbyCasesTest, FirstTapAfterStandbyCountsOnce) {
  useSlowConnection(GetParam().round_trip);
  constexpr int players = 6;
  for (int i = 0; i < players; ++i) {
    logIn("buyer" + std::to_string(i));
    client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
    wait(3s + i * 400ms);  // so that standby begins at different moments of the polling
  }
  std::map<Device*, std::uint32_t> coins;
  for (const auto& phone : devices) lookAt(*phone), coins[device] = coinsOnServer();
  standBy(GetParam().seconds, [&] {
    for (const auto& phone : devices) lookAt(*phone), tap("btn_buy");
  });
  int told = 0;
  for (const auto& phone : devices) {
    lookAt(*phone);
    const std::uint32_t paid = coins[device] - coinsOnServer();
    told += failureNoticeIsShown();
    if (failureNoticeIsShown()) {
      tap(*device, "GOT IT");
      wait(1s);
      tap("btn_buy");
      wait(3s);
    }
    const std::uint32_t paid_at_last = coins[device] - coinsOnServer();
    EXPECT_GT(paid_at_last, 0u);
    EXPECT_TRUE(paid == 0 || paid == paid_at_last) << "the purchase was paid twice";
  }
  const bool may_fail = GetParam().round_trip > 500 || GetParam().connection_delay > 1;
  EXPECT_TRUE(may_fail || told == 0) << told;
  RecordProperty("told", told);
}

constexpr double night = 9 * 3600;
const Standby standbys[] = {{"AMinute", 60, 0},
                            {"AMinuteAndATenth", 61.3, 0.1},
                            {"AMinuteAndASecond", 62.7, 1},
                            {"ANight", night, 0},
                            {"ANightAndATenth", night, 0.1},
                            {"ANightAndASecond", night, 1},
                            {"ANightWithARestart", night, 1, 300, 6, true},
                            {"AMomentWithAnUnnoticedDisconnect", 20, 0, 300, 6, false, false},
                            {"AMinuteWithAnUnnoticedDisconnect", 60, 0, 300, 6, false, false},
                            {"ANightWithAnUnnoticedDisconnect", night, 0, 300, 6, false, false},
                            {"AMinuteOnASlowConnection", 60, 0.1, 1000, 9},
                            {"ANightOnASlowConnection", night, 1, 1000, 9},
                            {"ANightAndThreeSeconds", night, 3, 300, 9}};
INSTANTIATE_TEST_SUITE_P(Standby, StandbyCasesTest, testing::ValuesIn(standbys),
                         [](const auto& standby) { return std::string(standby.param.name); });

// The phone is only used for a moment each morning, for three days.
TEST_F(StandbyTest, DailyBonusIsOfferedOnceEachMorning) {
  useSlowConnection(300);
  logIn("anna");
  const std::uint32_t before = toUnsigned(runtime::member(recordOnServer(), "bonuses"));
  const Dialog_DailyBonus& bonus = client->dialogs.get<Dialog_DailyBonus>();
  for (std::uint32_t day = 1; day <= 3; ++day) {
    client->navigator.showMine(BuildingType::GOLDMINE);
    sleep(24 * 3600);
    connection->restore();
    wait(6s);
    EXPECT_FALSE(client->frame.modalDialog()) << "the bonus only opens on the home screen";
    device->application->stage.press({640, 5});
    client->frame.leaveScreen();
    wait(500ms);
    EXPECT_FALSE(client->frame.modalDialog()) << "the bonus doesn't open while a finger is down";
    device->application->stage.release({640, 5});
    ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() == &bonus; }));
    wait(1s);
    tap("btn_take");
    wait(2s);
    closeDialogs();
    EXPECT_EQ(recordOnServer()["bonuses"], before + day);
    connection->cut();
    wait(1s);
    connection->restore();
    wait(6s);
    EXPECT_TRUE(homeIsShown()) << "the bonus is offered once a day";
  }
}

TEST_F(StandbyTest, TheNextDayBeginsDuringTheGame) {
  useSlowConnection(300);
  logIn("anna");
  sleep(client->session->login->next_day_time - client->loop.clock.now() - 20);
  connection->restore();
  wait(6s);
  client->navigator.showQuestTracker("daily_upgrades");
  wait(1s);
  const gui::Symbol* quest = client->frame.modalDialog();
  ASSERT_TRUE(quest);
  wait(90s, /*frame=*/100ms);
  EXPECT_EQ(client->frame.modalDialog(), quest) << "an open dialog stays open";
  EXPECT_NEAR(client->session->login->next_day_time - client->loop.clock.now(), 24 * 3600, 100);
  client->frame.closeModalDialog(*client->frame.modalDialog());
  EXPECT_TRUE(
      waitUntil([&] { return client->frame.modalDialog() == &client->dialogs.get<Dialog_DailyBonus>(); }));
}

// A VIP subscription continues with the next month. Without a subscription, VIP ends, and the client doesn't
// ask the server again.
TEST_F(StandbyTest, VipExpiresOrIsExtendedDuringTheGame) {
  client->loop.clock.advance(0.9);  // a small error of the clock, which isn't corrected
  for (const bool is_subscribed : {true, false}) {
    editPlayerOnServer([&](server::Player& player) {
      const double end = player.now + 3000;
      player.session()["vip_ends_ms"] = end;
      player.user().erase("vip_bonus_days");
      player.record.erase("subscription");
      if (is_subscribed) player.record["subscription"] = {{"ends_ms", end}, {"period_days", 30}};
    });
    int renewals = 0;
    const runtime::Listener renewed = client->session_renewed.add([&] { ++renewals; });
    client->requests.renewSession();
    ASSERT_TRUE(waitUntil([&] { return renewals == 1; }));
    EXPECT_TRUE(user().vipAccountActive());
    wait(15s);
    EXPECT_EQ(renewals, 2);
    EXPECT_EQ(user().vipAccountActive(), is_subscribed);
  }
}

TEST_F(StandbyTest, OpenViewsUpdateWhenTheirTimersExpire) {
  LoginData& login = *client->session->login;
  const auto soon = [&] { return client->loop.clock.now() + 2; };
  const runtime::Container& home = topView();
  login.weeklyevent = {WeeklyEventType::GOBLINS, soon()};
  client->navigator.showGoblins();
  wait(1s);
  EXPECT_NE(&topView(), &home);
  wait(2s);
  EXPECT_EQ(&topView(), &home) << "the goblins have left";

  client->navigator.showTrophies({});
  wait(1s);
  const runtime::Container& chests = topView();
  tap("btn_speedup");
  wait(1s);
  EXPECT_NE(&topView(), &chests);
  for (const int place : {1, 2, 3, 4}) {
    InventoryTrophy* chest =
        user().inventoryTrophy(AllItemsDatabase::TROPHY_CHEST_ID_PREFIX + std::to_string(place));
    if (chest && chest->timer_end_time) chest->timer_end_time = soon();
  }
  wait(4s);
  EXPECT_EQ(&topView(), &chests) << "the chest can be opened";
  tap("btn_back");

  login.next_firstvictoryreward_time = soon();
  client->navigator.showGameModeSelection();
  wait(4s);
  EXPECT_THAT(textOf(topView()), testing::Not(testing::HasSubstr("lbl_reward: +0")));
  tap("btn_back");

  login.next_day_time = soon();
  client->navigator.showQuestTracker("daily_upgrades");
  wait(5s);
  EXPECT_GT(login.next_day_time, soon());
  EXPECT_TRUE(std::isfinite(login.next_day_time));
}

TEST_F(StandbyTest, PlayersCanEnterOnceTheirBanHasExpired) {
  editPlayerOnServer([](server::Player& player) { server::restrict(player, "ban", 0.5, "noise"); });
  closeGame();
  device = &startGame("ruth");
  client = device->client.get();
  const auto isBanned = [&] { return textIsShown(*device, "RESTRICTIONS"); };
  ASSERT_TRUE(waitUntil(isBanned));
  wait(1s);
  tap("btn_close");
  wait(2s);
  EXPECT_TRUE(isBanned());
  wait(30s);
  tap("btn_close");
  wait(2s);
  EXPECT_FALSE(isBanned());
  tap("btn_take");
  wait(2s);
  EXPECT_FALSE(failureNoticeIsShown());
}

// The session has been running since last week, so it doesn't contain the new event yet.
TEST_F(StandbyTest, ANewEventAppearsDuringTheGame) {
  editPlayerOnServer([](server::Player& player) { player.session().erase("weeklyevent"); });
  client->session->login->weeklyevent.reset();
  client->requests.renewSessionWhenFree();
  EXPECT_TRUE(waitUntil([&] { return client->session->login->weeklyevent.has_value(); }));
}

TEST_F(StandbyTest, ChatShowsMessagesSentDuringStandby) {
  useSlowConnection(300);
  logIn("anna");
  const std::string tag = *user().clanTag, leader = client->session->user_clan()->leader_qvuid;
  const auto say = [&](const std::string& who, const std::string& text) {
    server->game().change([&] {
      server->game().chat.handleMessage(server->game().player(who), "/chat/" + tag + "/say",
                                        {{"text", text}});
    });
  };
  say(user().qvuid(), "Good evening!");
  wait(2s);
  EXPECT_FALSE(client->session->unread_chat_message) << "the player's own message is not news";
  Dialog_Chat& chat = client->dialogs.get<Dialog_Chat>();
  const auto read = [&] {
    client->navigator.showChat();
    wait(1s);
    tap(*device, *chat.btn_tabs[1]);
    wait(1s);
    EXPECT_FALSE(client->session->unread_chat_message);
    const std::string text = textOf(chat);
    client->frame.closeModalDialog(chat);
    wait(1s);
    return text;
  };
  // New messages must appear whether or not the chat was opened since the start of the game.
  for (const char* news : {"The war begins at noon", "The war begins now", "We have won"}) {
    sleep(news[0] == 'W' ? 20 : 8 * 3600.);
    say(leader, news);
    connection->restore();
    wait(6s);
    closeBonus();
    EXPECT_TRUE(client->session->unread_chat_message);
    const std::string text = read();
    EXPECT_THAT(text, testing::HasSubstr(news));
    EXPECT_EQ(text.find("Good evening!"), text.rfind("Good evening!")) << "earlier messages are shown once";
    EXPECT_THAT(text, testing::HasSubstr("Good evening!"));
  }
  sleep(20);
  connection->restore();
  wait(6s);
  EXPECT_FALSE(client->session->unread_chat_message) << "there was no new message";
}

// The clock must be right on the home screen and in a lesson, where nothing else is renewed, and whether or
// not the client notices the lost connection.
TEST_F(StandbyTest, TheClockIsRightAfterTenStandbys) {
  useSlowConnection(300);
  logIn("anna");
  for (const char* lesson : {"", "a lesson"}) {
    client->frame.tutorial = lesson;
    for (int standby = 0; standby < 10; ++standby) {
      sleep(7 + 33 * standby / 9., standby % 2);
      connection->restore();
      wait(6s);
      EXPECT_NEAR(client->session->serverTime(), clock->unixTime(), 2000) << standby << lesson;
    }
  }
  client->frame.tutorial = "";
}

TEST_F(StandbyTest, SessionRenewalKeepsOpenViewsAndTypedText) {
  useSlowConnection(100);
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
    device->application->stage.type("Wolves of the north");
    wait(200ms);
    const std::string before = textOf(topView());
    const runtime::RecordPtr data = client->session->login->SESSION_DATA_RAW;
    connection->cut();
    wait(1s);
    connection->restore();
    ASSERT_TRUE(waitUntil([&] { return client->session->login->SESSION_DATA_RAW != data; })) << name;
    wait(1s);
    EXPECT_EQ(textOf(topView()), before) << name;
    closeDialogs();
    client->frame.closeScreensAbove(client->screens.get<Screen_Lobby>());
    wait(1s);
  }
}

TEST_F(StandbyTest, SessionRenewalWaitsUntilTheFingerIsLifted) {
  useSlowConnection(100);
  logIn("anna");
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  const auto coins = coinsOnServer();
  const runtime::Point button = findControl(topView(), "btn_buy")->globalBounds().center();
  const runtime::RecordPtr data = client->session->login->SESSION_DATA_RAW;
  device->application->stage.press(button);
  connection->cut();
  wait(1s);
  connection->restore();
  wait(6s);
  EXPECT_EQ(client->session->login->SESSION_DATA_RAW, data);
  device->application->stage.release(button);
  EXPECT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  EXPECT_TRUE(waitUntil([&] { return client->session->login->SESSION_DATA_RAW != data; }));
}

// The player was told that the server doesn't answer, and taps again. But the first purchase succeeded, as
// the renewed data show.
TEST_F(StandbyTest, PurchaseRepeatedAfterTheSessionWasRenewedIsPaidOnce) {
  useSlowConnection(100);
  logIn("anna");
  client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
  wait(1s);
  const std::uint32_t coins = coinsOnServer();
  actWithLateAnswer([&] { tap("btn_buy"); });
  ASSERT_TRUE(waitUntil([&] { return coinsOnServer() < coins; }));
  const std::uint32_t left = coinsOnServer();
  const runtime::RecordPtr data = client->session->login->SESSION_DATA_RAW;
  connection->cut();
  wait(1s);
  connection->restore();
  ASSERT_TRUE(waitUntil([&] { return client->session->login->SESSION_DATA_RAW != data; }));
  EXPECT_EQ(user().softCurrency(), left);
  tap("btn_buy");
  wait(5s);
  EXPECT_EQ(coinsOnServer(), left);
  EXPECT_EQ(user().softCurrency(), left);
}

TEST_F(StandbyTest, SessionRenewalReusesTheListOfPrices) {
  useSlowConnection(0);
  logIn("anna");
  const GameSession& session = *client->session;
  const ShopPricelistEntry* price = &session.server_vars.shop_pricelist.begin()->second;
  const runtime::RecordPtr before = session.login->SESSION_DATA_RAW;
  connection->cut();
  wait(1s);
  connection->restore();
  ASSERT_TRUE(waitUntil([&] { return session.login->SESSION_DATA_RAW != before; }))
      << "the session is renewed";
  EXPECT_EQ(&session.server_vars.shop_pricelist.begin()->second, price) << "views keep pointers to it";
}

// On a slow connection, players notice each round trip.
TEST_F(StandbyTest, TheFirstTapAfterStandbyTakesFewRoundTrips) {
  useSlowConnection(800);
  const auto roundTrips = [this] {
    const double pressed = clock->milliseconds();
    answers.clear();
    sendRequest("mail.commands", {{"command", "fetch"}});
    EXPECT_TRUE(waitUntil([&] { return !answers.empty(); }));
    return (clock->milliseconds() - pressed) / connection->round_trip;
  };
  logIn("anna");
  EXPECT_LT(roundTrips(), 2) << "after the login";
  struct Standby {
    double seconds, round_trips;
  };
  // After 20 s, the client only has to reconnect. After 10 minutes, the server also needs a new login.
  for (const Standby& standby : {Standby{20, 2}, Standby{600, 4}}) {
    wait(10s);
    sleep(standby.seconds);
    connection->restore();
    EXPECT_LT(roundTrips(), standby.round_trips + 0.5) << standby.seconds;
  }
}

}  // namespace
}  // namespace lobby
