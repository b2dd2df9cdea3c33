// A phone sleeps in a pocket, and its line is gone for a while. Who looks at it again sees today.
#include "lobby/dialogs/dialog_daily_bonus.h"
#include "lobby/rules/enums.h"
#include "lobby/screens/panel_lobby_top.h"
#include "server/clan.h"
#include "tests/lobby/views_fixture.h"

namespace lobby {
namespace {

// Puts phones to sleep with their line cut, wakes them, and checks that their views match a fresh
// login and that a purchase is paid once. NapTest takes each row of `naps` through the sleep, a
// possible server restart, the first presses and the line's return. The helpers share `device` and
// `client`, so lookAt must come before anything that concerns one player, and moveAway before
// anybody enters. The last test cuts the line without a sleep.
struct SleepTest : ViewsFixture {
  // Everybody enters from afar.
  void moveAway(double round_trip) {
    leave();
    line = std::make_unique<Line>(port);
    line->round_trip = round_trip;
    server.reset();
    startServer();
  }
  void lookAt(Device& phone) {
    device = &phone;
    client = phone.client.get();
  }
  void sleep(double seconds) {
    for (const auto& phone : devices) phone->sleeps = true;
    line->cut();
    // Steps are 5 s while more than 60 s are left, then 0.1 s, so that a night doesn't take 324000
    // turns. 61.3 s are one step of 5 s, then 56.3 s in tenths. std::min keeps the last step from
    // overshooting.
    for (double left = seconds, step = 0; left > 0; left -= step) {
      step = std::min(left, left > 60 ? 5 : 0.1);  // the server ends their sessions
      turn(step * 1000);
    }
    for (const auto& phone : devices) phone->sleeps = false;
  }
  void change(const std::function<void(server::Player&)>& call) {
    server->game().change([&] { call(server->game().player(user().qvuid())); });
  }
  void closeBonus() {
    Dialog_DailyBonus& bonus = client->dialogs.get<Dialog_DailyBonus>();
    if (client->frame.modalDialog() == &bonus) client->frame.closeModalDialog(bonus), wait(100);
  }
};

struct Nap {
  const char* name;
  double seconds, back;  // the line, after he has
  double round_trip = 300;
  double until_right = 5;  // seconds after the line's return
  bool restarts = false;   // the server, meanwhile
  friend void PrintTo(const Nap& nap, std::ostream* stream) { *stream << nap.name; }
};
struct NapTest : SleepTest, testing::WithParamInterface<Nap> {
  void nap(double seconds, const std::function<void()>& at_once = {}) {
    sleep(seconds);
    if (GetParam().restarts) server.reset(), startServer();
    // The line is still cut here, so what is pressed now can't reach the server until `back`
    // seconds have passed.
    if (at_once) at_once();
    for (double left = GetParam().back; left > 0; left -= 0.01) turn();
    line->mend();
    for (double left = GetParam().until_right; left > 0; left -= 0.01) turn();
  }
};

TEST_P(NapTest, EachViewShowsWhatAFreshLoginShows) {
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
  moveAway(GetParam().round_trip);
  for (const View& view : views) {
    enter(view.player);
    change([&](server::Player& player) {
      // `now` is in milliseconds, but this end is in seconds. It falls in the middle of the nap:
      // 30 s from now for a minute, 16200 s for a night.
      player.user()["inv_items"]["items"]["bld_arsenal"]["U"] = player.now / 1000 + GetParam().seconds / 2;
    });
    client->requests.renew();
    wait(200);
    view.open(*client);
    wait(300);
  }
  // While they sleep one of them is expelled, and gets a present.
  change([](server::Player& player) { player.gain("hardcurrency", 100); });
  // The present went to quester, who entered last. The phones are in the order of `views`, so
  // index 3 is fellow.
  lookAt(*devices[3]);
  change([&](server::Player& player) { server::leaveClan(server->game(), player, "MEMBER_KICK"); });
  nap(GetParam().seconds);

  std::vector<std::string> shown;
  std::vector<bool> was_home;  // what has ended meanwhile, or isn't his any more, is closed
  for (const auto& phone : devices) {
    lookAt(*phone);
    EXPECT_FALSE(isTold());
    // The top panel is read before closeBonus, which may let 100 ms pass. The view is read after
    // it, or the bonus would be read in its place.
    shown.push_back(textOf(client->screens.get<Panel_LobbyTop>()));
    closeBonus();
    shown.back() += textOf(top());
    was_home.push_back(isHome());
  }
  EXPECT_THAT(was_home, testing::ElementsAre(true, false, true, true, false, false, false));
  leave();
  for (std::size_t i = 0; i < std::size(views); ++i) {
    enter(views[i].player);
    // A view that has closed isn't opened again, so home is compared with home.
    if (!was_home[i]) views[i].open(*client);
    wait(300);
    EXPECT_EQ(shown[i], textOf(client->screens.get<Panel_LobbyTop>()) + textOf(top())) << views[i].player;
  }
}

// His first press counts, and is paid once.
TEST_P(NapTest, APressMadeAtOnceIsDoneOnce) {
  moveAway(GetParam().round_trip);
  constexpr int players = 6;
  for (int i = 0; i < players; ++i) {
    enter("buyer" + std::to_string(i));
    client->navigator.showShop(ShopItemType::CATEGORY_BOOSTERS, {});
    wait(300 + 40 * i);  // nobody knows what the line does when he falls asleep
  }
  std::map<Device*, std::uint32_t> coins;
  for (const auto& phone : devices) lookAt(*phone), coins[device] = balances()[ResourceType::COINS];
  nap(GetParam().seconds, [&] {
    for (const auto& phone : devices) lookAt(*phone), press("btn_buy");
  });
  int told = 0;
  for (const auto& phone : devices) {
    lookAt(*phone);
    const std::uint32_t paid = coins[device] - balances()[ResourceType::COINS];
    told += isTold();
    if (isTold()) {
      LobbyFixture::press(*device, "GOT IT");
      wait(100);
      press("btn_buy");
      wait(300);
    }
    const std::uint32_t paid_at_last = coins[device] - balances()[ResourceType::COINS];
    EXPECT_GT(paid_at_last, 0u);
    // With a price of 400, 0 and then 400 is a press that failed and was repeated, and 400 twice
    // is one that counted. 400 and then 800 would mean that the repeated press was paid as well.
    EXPECT_TRUE(paid == 0 || paid == paid_at_last) << "twice";
  }
  // Only a long round trip or a late line excuses a notice. The comparison is strict: a `back` of
  // 3 does, a `back` of 1 doesn't.
  const bool may_fail = GetParam().round_trip > 500 || GetParam().back > 1;
  EXPECT_TRUE(may_fail || told == 0) << told;
  RecordProperty("told", told);
}

constexpr double night = 9 * 3600;
// The values go by position, so the row with a restart repeats the defaults 300 and 5 to reach
// `restarts`.
const Nap naps[] = {{"AMinute", 60, 0},
                    {"AMinuteAndATenth", 61.3, 0.1},
                    {"AMinuteAndASecond", 62.7, 1},
                    {"ANight", night, 0},
                    {"ANightAndATenth", night, 0.1},
                    {"ANightAndASecond", night, 1},
                    {"ANightWithARestart", night, 1, 300, 5, true},
                    {"AMinuteFarAway", 60, 0.1, 1000, 8},
                    {"ANightFarAway", night, 1, 1000, 8},
                    {"ANightAndThreeSeconds", night, 3, 300, 8}};
// GoogleTest needs these names to be unique, and made of letters, digits and underscores.
INSTANTIATE_TEST_SUITE_P(Sleep, NapTest, testing::ValuesIn(naps),
                         [](const auto& nap) { return std::string(nap.param.name); });

TEST_F(SleepTest, KeepsNoOldPricesForEachTimeThatTheLineBreaks) {
  moveAway(0);
  enter("anna");
  const GameSession& session = *client->session;
  const ShopPricelistEntry* price = &session.server_vars.shop_pricelist.begin()->second;
  const runtime::RecordPtr before = session.SESSION_DATA_RAW;
  line->cut();
  wait(100);
  line->mend();
  // Another record is the sign of a renewal. Without this wait, the address below could match
  // merely because nothing had been renewed yet.
  ASSERT_TRUE(until([&] { return session.SESSION_DATA_RAW != before; })) << "it is renewed";
  EXPECT_EQ(&session.server_vars.shop_pricelist.begin()->second, price) << "views point at it";
}

}  // namespace
}  // namespace lobby
