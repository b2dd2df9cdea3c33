// Buildings, mines, trophy chests and the library, as a client asks for them
#include "game_fixture.h"
#include "lobby/rules/achievements_set.h"
#include "server/player.h"
#include "server/trophies.h"

namespace {

constexpr double minute = 60e3;

struct KingdomTest : GameFixture {
  Client& anna = logIn("anna");

  void give(const std::string& item, Record entry) {
    editPlayer("anna",
               [&](Record& player) { player["user"]["inv_items"]["items"][item] = std::move(entry); });
  }
  // The saved item, after a login has updated it
  Record item(const char* id) {
    anna.request("users.fetch_own_data");
    return member(savedUser("anna")["inv_items"]["items"], id);
  }
  Record build(const char* type) { return anna.request("shop.purchase", {{"sku_id", type}}); }
};

TEST_F(KingdomTest, BuildingsCantBeHigherThanTheCastle) {
  const int coins = savedCoins("anna");
  const Record built = build("bld_goldmine");
  EXPECT_EQ(built["softcurrency"], coins - 600);
  EXPECT_TRUE(isRejected(build("bld_goldmine"))) << "it is already built";
  const auto upgrade = [&](const char* type) { return anna.request("building.upgrade", {{"sku_id", type}}); };
  EXPECT_TRUE(isRejected(upgrade("bld_goldmine"))) << "the castle must be higher";
  EXPECT_TRUE(isRejected(upgrade("bld_smith"))) << "it isn't built yet";

  EXPECT_EQ(upgrade("bld_castle")["softcurrency"], coins - 1100);
  EXPECT_TRUE(isRejected(upgrade("bld_castle"))) << "it is already being upgraded";
  skipTime(5min - 1.2s);  // a second early, since the client's clock may be ahead
  EXPECT_EQ(upgrade("bld_goldmine")["softcurrency"], coins - 1600);
  EXPECT_EQ(item("bld_castle")["L"], 1);

  const auto speedUp = [&] { return anna.request("building.speedup_upgrade", {{"sku_id", "bld_goldmine"}}); };
  skipTime(2min);
  EXPECT_EQ(speedUp()["hardcurrency"], 28) << "3 minutes of 5, for 3 emeralds";
  EXPECT_EQ(speedUp()["hardcurrency"], 28) << "the upgrade is already complete";
  EXPECT_EQ(item("bld_goldmine")["L"], 1);
}

TEST_F(KingdomTest, MinePaysOneCycleAtATimeAndMoreWithMiners) {
  build("bld_goldmine");
  const auto collect = [&] {
    return anna.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
  };
  EXPECT_EQ(collect()["gain"], 150);
  EXPECT_TRUE(isRejected(collect()));

  editPlayer("anna", [](Record& player) { player["user"]["miners"] = 1; });
  logIn("vera");
  const struct {
    int slot;
    Record uid;
    bool allowed;
  } cases[] = {{5, nullptr, false},  {0, nullptr, true}, {0, "vera", false}, {1, nullptr, false},
               {1, "a;m", false},    {1, "m", false},    {1, "-", false},    {1, "", false},
               {1, "nobody", false}, {1, "vera", true},  {2, "vera", false}, {4294967, "x", false}};
  for (const auto& [slot, uid, allowed] : cases) {
    const Record answer = anna.request("building.mine_assign_slot",
                                       {{"building_id", "bld_goldmine"}, {"index", slot}, {"uid", uid}});
    EXPECT_EQ(!isRejected(answer), allowed) << slot << uid;
  }
  give("bld_clanhall", {{"N", 1}, {"L", 0}});
  server->game().change([&] {
    Record& clan = server->game().clan("Green Oath")->mutableRecord();
    clan["snapshot"]["inv_items"]["items"]["bld_clanmasonry"] = {{"N", 1}, {"L", 1}};
  });
  anna.request("clan: join", {{"tag", "Green Oath"}});
  skipTime(3 * 30min);
  EXPECT_EQ(collect()["gain"], 180) << "one cycle with 20 percent more, however much time has passed";
  skipTime(27min);
  EXPECT_FALSE(isRejected(collect())) << "the clan's masonry shortens the cycle";
}

TEST_F(KingdomTest, ChestsOpenAfterTheirTimeOrWithKeys) {
  give("bld_warehouse", {{"N", 1}, {"L", 0}});
  const double now = clock->unixTime() - runtime::toNumber(savedUser("anna")["reg_date"]);
  const Record chest = {
      {"N", 1}, {"c", "SMALL"}, {"ct", "catalysts"}, {"n", 3}, {"T", now * 0.001 + 30 * 60}};
  give("tr_1", chest);
  give("tr_2", chest);
  const int catalysts = savedUser("anna")["catalysts"];
  const auto asked = [&](const char* request, const char* id) {
    return anna.request(request, {{"sku_id", id}});
  };
  EXPECT_TRUE(isRejected(asked("trophy.open", "tr_1")));
  EXPECT_EQ(asked("trophy.speedup", "tr_1")["chestkeys"], 0);
  EXPECT_TRUE(isRejected(asked("trophy.speedup", "tr_2"))) << "no key is left";
  EXPECT_EQ(asked("trophy.open", "tr_1")["catalysts"], catalysts + 3);
  EXPECT_TRUE(isRejected(asked("trophy.open", "tr_1")));
  skipTime(30min);
  EXPECT_EQ(asked("trophy.open", "tr_2")["catalysts"], catalysts + 6);
  EXPECT_TRUE(isRejected(asked("trophy.open", "bld_warehouse")));

  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 10000; });
  int emeralds = 10000;
  for (const int price : {20, 20, 50, 50, 100, 100, 200, 200, 400, 400}) {
    EXPECT_EQ(anna.request("trophy.unlock_slot")["hardcurrency"], emeralds -= price);
  }
  EXPECT_TRUE(isRejected(anna.request("trophy.unlock_slot"))) << "there are only twelve places";
  server->game().change([&] {
    Record answer;
    for (int i = 0; i < 12; ++i) {
      EXPECT_TRUE(server::giveTrophyChest(server->game(), server->game().player("se@anna"), "SMALL", answer))
          << i;
    }
  });
}

// Waiting times that begin while the clock is ahead would otherwise last for years.
TEST_F(KingdomTest, WaitingTimesEndAfterTheSystemClockWasAhead) {
  build("bld_goldmine");
  const auto collect = [&] {
    return anna.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
  };
  const auto crackEgg = [&] { return anna.request("misc: pickup_dragonegg"); };
  const auto practise = [&] { return anna.request("misc: practice_reward"); };
  constexpr auto ahead = 3 * 365 * 24h;
  moveSystemClock(ahead);
  EXPECT_FALSE(hasFailed(collect()));
  EXPECT_FALSE(hasFailed(crackEgg()));
  EXPECT_FALSE(hasFailed(practise()));
  EXPECT_FALSE(hasFailed(anna.request("building.upgrade", {{"sku_id", "bld_castle"}})));
  moveSystemClock(-ahead);
  for (const bool isReady : {true, false}) {
    EXPECT_EQ(!hasFailed(collect()), isReady);
    EXPECT_EQ(!hasFailed(crackEgg()), isReady);
  }
  EXPECT_FALSE(hasFailed(practise()));
  EXPECT_EQ(item("bld_castle")["L"], 1);

  // Players who registered while the clock was ahead don't have to wait for years, either.
  moveSystemClock(ahead);
  Client& playing = logIn("ben");
  moveSystemClock(-ahead);
  playing.request("users.fetch_own_data", {{"given_up", Record::array()}});
  Client& ben = logIn("ben");
  EXPECT_FALSE(savedPlayer("ben")["session"].contains("vip_ends_ms")) << "the player has never had VIP";
  EXPECT_FALSE(hasFailed(ben.request("misc: pickup_dragonegg")));
  skipTime(24h);
  EXPECT_FALSE(hasFailed(ben.request("misc: pickup_dragonegg")));
}

// If the battery of their clock is empty, some machines start in 1970, and others in the year of their
// operating system. The clock is right again when they get the time from the network.
TEST_F(KingdomTest, WaitingTimesEndAndVipIsKeptAfterTheSystemClockWasBehind) {
  moveSystemClock(3 * 365 * 24h);
  logIn("ben");
  for (const double lost : {clock->startedAt, 2 * 365 * 24 * 60 * minute}) {
    const double month = 30 * 24 * 60 * minute;
    editPlayer("ben", [&](Record& player) {
      player["session"]["vip_ends_ms"] = month;
      player["subscription"] = {{"period_days", 30}, {"ends_ms", month}};
    });
    moveSystemClock(-Milliseconds(lost));
    Client& ben = logIn("ben");
    ben.request("shop.purchase", {{"sku_id", "bld_goldmine"}});
    const auto collect = [&] {
      return ben.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
    };
    EXPECT_FALSE(hasFailed(collect()));
    EXPECT_TRUE(hasFailed(collect()));
    EXPECT_FALSE(hasFailed(ben.request("building.upgrade", {{"sku_id", "bld_castle"}})));
    moveSystemClock(Milliseconds(lost));
    logIn("ben");
    const Record player = savedPlayer("ben");
    const double now = clock->unixTime() - runtime::toNumber(player["user"]["reg_date"]);
    EXPECT_NEAR(now + month, player["session"]["vip_ends_ms"].get<double>(), 60 * minute) << lost;
    for (const auto& [id, item] : player["user"]["inv_items"]["items"].items()) {
      for (const char* wait : {"T", "U"}) EXPECT_EQ(runtime::toNumber(member(item, wait)), 0) << id;
    }
  }
}

TEST_F(KingdomTest, LibrarySellsOnlyItemsThatItsLevelAllows) {
  give("bld_library", {{"N", 1}, {"L", 0}});
  editPlayer("anna", [](Record& player) { player["user"]["scrolls"] = 500; });
  const auto use = [&](Record good) { return anna.request("library.use", {{"sku_idx", std::move(good)}}); };
  EXPECT_EQ(use(0)["scrolls"], 490);
  EXPECT_TRUE(isRejected(use(0))) << "the bonus health wasn't used yet";
  for (const Record& good : {Record(1), Record(3), Record(4), Record(-1), Record("hp"), Record()}) {
    EXPECT_TRUE(isRejected(use(good))) << good;
  }
  give("bld_library", {{"N", 1}, {"L", 3}});
  EXPECT_EQ(use(1)["tomes"], 1);
  EXPECT_EQ(use(2)["runes"], 1);
  const std::string card = use(3)["card_id"];
  EXPECT_EQ(item(card.c_str())["L"], 1);

  editPlayer("anna", [](Record& player) {
    for (const std::string& special : rules().items.special_cards)
      player["user"]["inv_items"]["items"][special] = {{"N", 1}, {"L", 1}};
    player["user"]["inv_items"]["items"]["sp_red_smash"] = {{"N", 12}};
  });
  const Record black = use(3);
  EXPECT_EQ(black["card_id"], "sp_red_smash");
  EXPECT_EQ(black["scrolls_gain"], 22) << "scrolls for the other copies";
  EXPECT_EQ(item("sp_red_smash"), Record({{"N", 1}, {"L", 1}}));
  EXPECT_TRUE(isRejected(use(3))) << "all golden cards are already black";
  const int scrolls = 500 - 10 - 12 - 40 - 120 - 120 + 22;
  EXPECT_EQ(savedUser("anna")["scrolls"], scrolls);
  const Record booster = build("booster_1");
  EXPECT_GT(booster["scrolls_gain"], 0) << "later copies become scrolls, too";
  EXPECT_EQ(booster["scrolls"], scrolls + int(booster["scrolls_gain"]));
}

TEST_F(KingdomTest, BuildingsCantBeUsedDuringTheirUpgrade) {
  const Record busy = {{"N", 1}, {"L", 3}, {"U", 2e6}, {"T", 0}};
  for (const char* building : {"bld_library", "bld_warehouse", "bld_goldmine"}) give(building, busy);
  give("tr_1", {{"N", 1}, {"c", "SMALL"}, {"ct", "coins"}, {"n", 3}});
  editPlayer("anna", [](Record& player) { player["user"]["scrolls"] = player["user"]["miners"] = 500; });
  const Record before = savedUser("anna");
  const std::pair<const char*, Record> requests[] = {
      {"library.use", {{"sku_idx", 1}}},
      {"trophy.open", {{"sku_id", "tr_1"}}},
      {"trophy.unlock_slot", Record::object()},
      {"building.mine_collect", {{"building_id", "bld_goldmine"}}},
      {"building.mine_assign_slot", {{"building_id", "bld_goldmine"}, {"index", 0}}},
      {"building.upgrade", {{"sku_id", "bld_library"}}},
  };
  for (const auto& [request, data] : requests)
    EXPECT_TRUE(isRejected(anna.request(request, data))) << request;
  EXPECT_EQ(savedUser("anna"), before);
}

TEST_F(KingdomTest, EachFriendCanSendOneChestKeyADay) {
  Client& vera = logIn("vera");
  const auto send = [&](const char* to) { return vera.request("misc: send_chestkey", {{"target_uid", to}}); };
  EXPECT_FALSE(isRejected(send("anna")));
  EXPECT_EQ(anna.takeMessage("resource.add")["amount"], 2) << "an online player is notified at once";
  EXPECT_TRUE(isRejected(send("anna")));
  EXPECT_TRUE(isRejected(send("vera")));
  EXPECT_TRUE(isRejected(send("nobody")));
  EXPECT_EQ(savedUser("anna")["chestkeys"], 2);
  EXPECT_EQ(savedPlayer("anna")["session"]["chestkey_senders"], Record::array({"vera"}));
  anna.request("users.fetch_own_data");
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("chestkey_senders")) << "the senders were shown";
  skipTime(24h);
  EXPECT_FALSE(isRejected(send("anna")));
  int sent = 1;
  for (int i = 0; i < 12; ++i) {  // anybody can create accounts to get keys
    Client& other = logIn("friend" + std::to_string(i));
    sent += !isRejected(other.request("misc: send_chestkey", {{"target_uid", "anna"}}));
  }
  EXPECT_EQ(sent, rules().number("rules.friends_keys_a_day"));
}

TEST_F(KingdomTest, MineAchievementNeedsAllMinesAtItsLevel) {
  for (const std::string& mine : rules().items.mines) give(mine, {{"N", 1}, {"L", 1}, {"T", 0}});
  give("bld_emeraldmine", {{"N", 1}, {"L", 0}, {"T", 0}, {"U", 1}});
  anna.request("users.fetch_own_data");
  EXPECT_EQ(runtime::toUnsigned(member(savedUser("anna"), "achievements")) >> 9 & 7, 1);
}

TEST_F(KingdomTest, RevivedBossesCountForQuestsAndAchievements) {
  const std::uint32_t few = rules().variables.achievement_thresholds[lobby::AchievementsSet::HUNTER][0];
  anna.request("users.fetch_own_data");
  server->game().change([&] {
    server::Player& player = server->game().player("se@anna");
    player.increment(lobby::StatisticKey::RESBOSS_KILLS);
    Record answer;
    player.addQuestProgress(answer);
    EXPECT_EQ(member(answer, "quest_update")[0], "daily_boss_fights");
    for (std::uint32_t i = 1; i < few; ++i) player.increment(lobby::StatisticKey::BOSS_KILLS);
    EXPECT_EQ(runtime::toUnsigned(player.user()["achievements"]) >> 3 * lobby::AchievementsSet::HUNTER & 7,
              1);
  });
}

}  // namespace
