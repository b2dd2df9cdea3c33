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
    edit("anna", [&](Record& player) { player["user"]["inv_items"]["items"][item] = std::move(entry); });
  }
  // The saved item, after a login has updated it
  Record item(const char* id) {
    ask(anna, "users.fetch_own_data");
    return member(saved("anna")["user"]["inv_items"]["items"], id);
  }
  Record build(const char* type) { return ask(anna, "shop.purchase", {{"sku_id", type}}); }
  void wait(double minutes) { clock->advance(minutes * minute); }
};

TEST_F(KingdomTest, BuildingsCantBeHigherThanTheCastle) {
  const int coins = saved("anna")["user"]["free_soft_currency"];
  const Record built = build("bld_goldmine");
  EXPECT_EQ(built["softcurrency"], coins - 600);
  EXPECT_TRUE(build("bld_goldmine").is_null()) << "it is already built";
  const auto upgrade = [&](const char* type) { return ask(anna, "building.upgrade", {{"sku_id", type}}); };
  EXPECT_TRUE(upgrade("bld_goldmine").is_null()) << "the castle must be higher";
  EXPECT_TRUE(upgrade("bld_smith").is_null()) << "it isn't built yet";

  EXPECT_EQ(upgrade("bld_castle")["softcurrency"], coins - 1100);
  EXPECT_TRUE(upgrade("bld_castle").is_null()) << "it is already being upgraded";
  wait(5 - 0.02);  // a second early, since the client's clock may be ahead
  EXPECT_EQ(upgrade("bld_goldmine")["softcurrency"], coins - 1600);
  EXPECT_EQ(item("bld_castle")["L"], 1);

  const auto speedUp = [&] { return ask(anna, "building.speedup_upgrade", {{"sku_id", "bld_goldmine"}}); };
  wait(2);
  EXPECT_EQ(speedUp()["hardcurrency"], 28) << "3 minutes of 5, for 3 emeralds";
  EXPECT_EQ(speedUp()["hardcurrency"], 28) << "the upgrade is already complete";
  EXPECT_EQ(item("bld_goldmine")["L"], 1);
}

TEST_F(KingdomTest, MinePaysOneCycleAtATimeAndMoreWithMiners) {
  build("bld_goldmine");
  const auto collect = [&] { return ask(anna, "building.mine_collect", {{"building_id", "bld_goldmine"}}); };
  EXPECT_EQ(collect()["gain"], 150);
  EXPECT_TRUE(collect().is_null());

  edit("anna", [](Record& player) { player["user"]["miners"] = 1; });
  logIn("vera");
  const struct {
    int slot;
    Record uid;
    bool allowed;
  } cases[] = {{5, nullptr, false},  {0, nullptr, true}, {0, "vera", false}, {1, nullptr, false},
               {1, "a;m", false},    {1, "m", false},    {1, "-", false},    {1, "", false},
               {1, "nobody", false}, {1, "vera", true},  {2, "vera", false}, {4294967, "x", false}};
  for (const auto& [slot, uid, allowed] : cases) {
    const Record answer = ask(anna, "building.mine_assign_slot",
                              {{"building_id", "bld_goldmine"}, {"index", slot}, {"uid", uid}});
    EXPECT_EQ(!answer.is_null(), allowed) << slot << uid;
  }
  give("bld_clanhall", {{"N", 1}, {"L", 0}});
  server->game().change([&] {
    Record& clan = server->game().clan("Green Oath")->mutableRecord();
    clan["snapshot"]["inv_items"]["items"]["bld_clanmasonry"] = {{"N", 1}, {"L", 1}};
  });
  command(anna, "clan", "join", {{"tag", "Green Oath"}});
  wait(3 * 30);
  EXPECT_EQ(collect()["gain"], 180) << "one cycle with 20 percent more, however much time has passed";
  wait(27);
  EXPECT_FALSE(collect().is_null()) << "the clan's masonry shortens the cycle";
}

TEST_F(KingdomTest, ChestsOpenAfterTheirTimeOrWithKeys) {
  give("bld_warehouse", {{"N", 1}, {"L", 0}});
  const double now = clock->unixTime() - runtime::toNumber(saved("anna")["user"]["reg_date"]);
  const Record chest = {
      {"N", 1}, {"c", "SMALL"}, {"ct", "catalysts"}, {"n", 3}, {"T", now * 0.001 + 30 * 60}};
  give("tr_1", chest);
  give("tr_2", chest);
  const int catalysts = saved("anna")["user"]["catalysts"];
  const auto asked = [&](const char* request, const char* id) {
    return ask(anna, request, {{"sku_id", id}});
  };
  EXPECT_TRUE(asked("trophy.open", "tr_1").is_null());
  EXPECT_EQ(asked("trophy.speedup", "tr_1")["chestkeys"], 0);
  EXPECT_TRUE(asked("trophy.speedup", "tr_2").is_null()) << "no key is left";
  EXPECT_EQ(asked("trophy.open", "tr_1")["catalysts"], catalysts + 3);
  EXPECT_TRUE(asked("trophy.open", "tr_1").is_null());
  wait(30);
  EXPECT_EQ(asked("trophy.open", "tr_2")["catalysts"], catalysts + 6);
  EXPECT_TRUE(asked("trophy.open", "bld_warehouse").is_null());

  edit("anna", [](Record& player) { player["user"]["free_hard_currency"] = 10000; });
  int emeralds = 10000;
  for (const int price : {20, 20, 50, 50, 100, 100, 200, 200, 400, 400}) {
    EXPECT_EQ(ask(anna, "trophy.unlock_slot")["hardcurrency"], emeralds -= price);
  }
  EXPECT_TRUE(ask(anna, "trophy.unlock_slot").is_null()) << "there are only twelve places";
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
  const auto collect = [&] { return ask(anna, "building.mine_collect", {{"building_id", "bld_goldmine"}}); };
  const auto crackEgg = [&] { return command(anna, "misc", "pickup_dragonegg"); };
  const auto practise = [&] { return command(anna, "misc", "practice_reward"); };
  const double ahead = 3 * 365 * 24 * 60 * minute;
  clock->startedAt += ahead;
  EXPECT_FALSE(isRefused(collect()));
  EXPECT_FALSE(isRefused(crackEgg()));
  EXPECT_FALSE(isRefused(practise()));
  EXPECT_FALSE(isRefused(ask(anna, "building.upgrade", {{"sku_id", "bld_castle"}})));
  clock->startedAt -= ahead;
  for (const bool isReady : {true, false}) {
    EXPECT_EQ(!isRefused(collect()), isReady);
    EXPECT_EQ(!isRefused(crackEgg()), isReady);
  }
  EXPECT_FALSE(isRefused(practise()));
  EXPECT_EQ(item("bld_castle")["L"], 1);

  // Players who registered while the clock was ahead don't have to wait for years, either.
  clock->startedAt += ahead;
  Client& playing = logIn("ben");
  clock->startedAt -= ahead;
  ask(playing, "users.fetch_own_data", {{"given_up", Record::array()}});
  Client& ben = logIn("ben");
  EXPECT_FALSE(saved("ben")["session"].contains("vip_ends_ms")) << "the player has never had VIP";
  EXPECT_FALSE(isRefused(command(ben, "misc", "pickup_dragonegg")));
  wait(24 * 60);
  EXPECT_FALSE(isRefused(command(ben, "misc", "pickup_dragonegg")));
}

// If the battery of their clock is empty, some machines start in 1970, and others in the year of their
// operating system. The clock is right again when they get the time from the network.
TEST_F(KingdomTest, WaitingTimesEndAndVipIsKeptAfterTheSystemClockWasBehind) {
  clock->startedAt += 3 * 365 * 24 * 60 * minute;
  logIn("ben");
  for (const double lost : {clock->startedAt, 2 * 365 * 24 * 60 * minute}) {
    const double month = 30 * 24 * 60 * minute;
    edit("ben", [&](Record& player) {
      player["session"]["vip_ends_ms"] = month;
      player["subscription"] = {{"period_days", 30}, {"ends_ms", month}};
    });
    clock->startedAt -= lost;
    Client& ben = logIn("ben");
    ask(ben, "shop.purchase", {{"sku_id", "bld_goldmine"}});
    const auto collect = [&] { return ask(ben, "building.mine_collect", {{"building_id", "bld_goldmine"}}); };
    EXPECT_FALSE(isRefused(collect()));
    EXPECT_TRUE(isRefused(collect()));
    EXPECT_FALSE(isRefused(ask(ben, "building.upgrade", {{"sku_id", "bld_castle"}})));
    clock->startedAt += lost;
    logIn("ben");
    const Record player = saved("ben");
    const double now = clock->unixTime() - runtime::toNumber(player["user"]["reg_date"]);
    EXPECT_NEAR(now + month, player["session"]["vip_ends_ms"].get<double>(), 60 * minute) << lost;
    for (const auto& [id, item] : player["user"]["inv_items"]["items"].items()) {
      for (const char* wait : {"T", "U"}) EXPECT_EQ(runtime::toNumber(member(item, wait)), 0) << id;
    }
  }
}

TEST_F(KingdomTest, LibrarySellsOnlyItemsThatItsLevelAllows) {
  give("bld_library", {{"N", 1}, {"L", 0}});
  edit("anna", [](Record& player) { player["user"]["scrolls"] = 500; });
  const auto use = [&](Record good) { return ask(anna, "library.use", {{"sku_idx", std::move(good)}}); };
  EXPECT_EQ(use(0)["scrolls"], 490);
  EXPECT_TRUE(use(0).is_null()) << "the bonus health wasn't used yet";
  for (const Record& good : {Record(1), Record(3), Record(4), Record(-1), Record("hp"), Record()}) {
    EXPECT_TRUE(use(good).is_null()) << good;
  }
  give("bld_library", {{"N", 1}, {"L", 3}});
  EXPECT_EQ(use(1)["tomes"], 1);
  EXPECT_EQ(use(2)["runes"], 1);
  const std::string card = use(3)["card_id"];
  EXPECT_EQ(item(card.c_str())["L"], 1);

  edit("anna", [](Record& player) {
    for (const std::string& special : rules().items.special_cards)
      player["user"]["inv_items"]["items"][special] = {{"N", 1}, {"L", 1}};
    player["user"]["inv_items"]["items"]["sp_red_smash"] = {{"N", 12}};
  });
  const Record black = use(3);
  EXPECT_EQ(black["card_id"], "sp_red_smash");
  EXPECT_EQ(black["scrolls_gain"], 22) << "scrolls for the other copies";
  EXPECT_EQ(item("sp_red_smash"), Record({{"N", 1}, {"L", 1}}));
  EXPECT_TRUE(use(3).is_null()) << "all golden cards are already black";
  const int scrolls = 500 - 10 - 12 - 40 - 120 - 120 + 22;
  EXPECT_EQ(saved("anna")["user"]["scrolls"], scrolls);
  const Record booster = build("booster_1");
  EXPECT_GT(booster["scrolls_gain"], 0) << "later copies become scrolls, too";
  EXPECT_EQ(booster["scrolls"], scrolls + int(booster["scrolls_gain"]));
}

TEST_F(KingdomTest, BuildingsCantBeUsedDuringTheirUpgrade) {
  const Record busy = {{"N", 1}, {"L", 3}, {"U", 2e6}, {"T", 0}};
  for (const char* building : {"bld_library", "bld_warehouse", "bld_goldmine"}) give(building, busy);
  give("tr_1", {{"N", 1}, {"c", "SMALL"}, {"ct", "coins"}, {"n", 3}});
  edit("anna", [](Record& player) { player["user"]["scrolls"] = player["user"]["miners"] = 500; });
  const Record before = saved("anna")["user"];
  const std::pair<const char*, Record> requests[] = {
      {"library.use", {{"sku_idx", 1}}},
      {"trophy.open", {{"sku_id", "tr_1"}}},
      {"trophy.unlock_slot", Record::object()},
      {"building.mine_collect", {{"building_id", "bld_goldmine"}}},
      {"building.mine_assign_slot", {{"building_id", "bld_goldmine"}, {"index", 0}}},
      {"building.upgrade", {{"sku_id", "bld_library"}}},
  };
  for (const auto& [request, data] : requests) EXPECT_TRUE(ask(anna, request, data).is_null()) << request;
  EXPECT_EQ(saved("anna")["user"], before);
}

TEST_F(KingdomTest, EachFriendCanSendOneChestKeyADay) {
  Client& vera = logIn("vera");
  const auto send = [&](const char* to) {
    return command(vera, "misc", "send_chestkey", {{"target_uid", to}});
  };
  EXPECT_FALSE(send("anna").is_null());
  EXPECT_EQ(anna.takePush("resource.add")["amount"], 2) << "an online player is notified at once";
  EXPECT_TRUE(send("anna").is_null());
  EXPECT_TRUE(send("vera").is_null());
  EXPECT_TRUE(send("nobody").is_null());
  EXPECT_EQ(saved("anna")["user"]["chestkeys"], 2);
  EXPECT_EQ(saved("anna")["session"]["chestkey_senders"], Record::array({"vera"}));
  ask(anna, "users.fetch_own_data");
  EXPECT_FALSE(saved("anna")["session"].contains("chestkey_senders")) << "the senders were shown";
  clock->advance(24 * 60 * minute);
  EXPECT_FALSE(send("anna").is_null());
  int sent = 1;
  for (int i = 0; i < 12; ++i) {  // anybody can create accounts to get keys
    Client& other = logIn("friend" + std::to_string(i));
    sent += !command(other, "misc", "send_chestkey", {{"target_uid", "anna"}}).is_null();
  }
  EXPECT_EQ(sent, rules().number("rules.friends_keys_a_day"));
}

TEST_F(KingdomTest, MineAchievementNeedsAllMinesAtItsLevel) {
  for (const std::string& mine : rules().items.mines) give(mine, {{"N", 1}, {"L", 1}, {"T", 0}});
  give("bld_emeraldmine", {{"N", 1}, {"L", 0}, {"T", 0}, {"U", 1}});
  ask(anna, "users.fetch_own_data");
  EXPECT_EQ(runtime::toUnsigned(member(saved("anna")["user"], "achievements")) >> 9 & 7, 1);
}

TEST_F(KingdomTest, RevivedBossesCountForQuestsAndAchievements) {
  const std::uint32_t few = rules().variables.achievement_thresholds[lobby::AchievementsSet::HUNTER][0];
  ask(anna, "users.fetch_own_data");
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
