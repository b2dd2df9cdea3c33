// Buildings, mines, trophy chests and the library, as a client asks for them
#include "game_fixture.h"
#include "server/player.h"
#include "server/trophies.h"

namespace {

constexpr double minute = 60e3;

// Anna is a new player with a castle of level 0, 4000 coins and 30 emeralds.
struct KingdomTest : GameFixture {
  Client& anna = logIn("anna");

  // Items are saved with their amount "N", level "L", and the ends of waiting times "T" and upgrades "U" in
  // seconds since the player's registration.
  void give(const std::string& item, Record entry) {
    editPlayer("anna",
               [&](Record& player) { player["user"]["inv_items"]["items"][item] = std::move(entry); });
  }
  // The saved item, after a login has updated it
  Record item(const char* id) {
    anna.request("users.fetch_own_data");
    return member(savedUser("anna")["inv_items"]["items"], id);
  }
  Record buy(const char* id) { return anna.request("shop.purchase", {{"sku_id", id}}); }
  Record upgrade(const char* building) { return anna.request("building.upgrade", {{"sku_id", building}}); }
  Record collectFromGoldMine() {
    return anna.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
  }
  // Puts a worker into the mine: a friend or, if `friendId` is null, one of the player's robots.
  Record assignToGoldMine(unsigned slot, const Record& friendId) {
    return anna.request("building.mine_assign_slot",
                        {{"building_id", "bld_goldmine"}, {"index", slot}, {"uid", friendId}});
  }
  enum LibraryGoods { bonusHealth, tome, rune, blackCard };
  Record buyFromLibrary(const Record& goods) { return anna.request("library.use", {{"sku_idx", goods}}); }

  // The achievements of a player are saved as a number with three bits for each category.
  static unsigned achievementsIn(unsigned category, const Record& user) {
    return runtime::toUnsigned(member(user, "achievements")) >> 3 * category & 7;
  }
  static constexpr unsigned firstAchievement = 1;  // of the three
};

TEST_F(KingdomTest, BuildingsCantBeHigherThanTheCastle) {
  constexpr int minePrice = 600, castleUpgradePrice = 500, mineUpgradePrice = 500;
  const int coins = savedCoins("anna");
  EXPECT_EQ(buy("bld_goldmine")["softcurrency"], coins - minePrice);
  EXPECT_TRUE(isRejected(buy("bld_goldmine"))) << "it is already built";
  EXPECT_TRUE(isRejected(upgrade("bld_goldmine"))) << "the castle must be higher";
  EXPECT_TRUE(isRejected(upgrade("bld_smith"))) << "it isn't built yet";

  EXPECT_EQ(upgrade("bld_castle")["softcurrency"], coins - minePrice - castleUpgradePrice);
  EXPECT_TRUE(isRejected(upgrade("bld_castle"))) << "it is already being upgraded";
  skipTime(5min - 1.2s);  // a second early, since the client's clock may be ahead
  EXPECT_EQ(upgrade("bld_goldmine")["softcurrency"],
            coins - minePrice - castleUpgradePrice - mineUpgradePrice);
  EXPECT_EQ(item("bld_castle")["L"], 1);
}

// The mine's upgrade takes 5 minutes. Skipping all of them costs 3 emeralds.
TEST_F(KingdomTest, EmeraldsCompleteAnUpgradeAtOnce) {
  give("bld_castle", {{"N", 1}, {"L", 1}});
  buy("bld_goldmine");
  upgrade("bld_goldmine");
  const int emeralds = savedEmeralds("anna");
  const auto completeUpgrade = [&] {
    return anna.request("building.speedup_upgrade", {{"sku_id", "bld_goldmine"}});
  };
  skipTime(2min);
  EXPECT_EQ(completeUpgrade()["hardcurrency"], emeralds - 2) << "3 of 5 minutes are left, for 1.8 emeralds";
  EXPECT_EQ(completeUpgrade()["hardcurrency"], emeralds - 2) << "the upgrade is already complete";
  EXPECT_EQ(item("bld_goldmine")["L"], 1);
}

// Anna has one robot, and Vera is her friend. The mine saves its workers as a text such as "m;-;vera;", where
// "m" is a robot and "-" a free slot.
TEST_F(KingdomTest, MineAcceptsEachWorkerOnceAndOnlyInFreeSlots) {
  buy("bld_goldmine");
  editPlayer("anna", [](Record& player) { player["user"]["miners"] = 1; });
  logIn("vera");
  const Record robot = nullptr;
  const struct {
    const char* situation;
    unsigned slot;
    Record worker;
    bool isAccepted;
  } cases[] = {
      {"the mine has only slots 0 to 4", 5, robot, false},
      {"a robot in a free slot", 0, robot, true},
      {"the robot is in this slot", 0, "vera", false},
      {"there is no other robot", 1, robot, false},
      {"an id with a separator", 1, "a;m", false},
      {"the sign for a robot", 1, "m", false},
      {"the sign for a free slot", 1, "-", false},
      {"an empty id", 1, "", false},
      {"an unknown player", 1, "nobody", false},
      {"a friend in a free slot", 1, "vera", true},
      {"the friend is already working here", 2, "vera", false},
      {"no mine has so many slots", 4294967, "x", false},
  };
  for (const auto& [situation, slot, worker, isAccepted] : cases) {
    EXPECT_EQ(!isRejected(assignToGoldMine(slot, worker)), isAccepted) << situation;
  }
}

// A cycle of the mine takes 30 minutes and produces 150 coins, and 10 percent more for each worker.
TEST_F(KingdomTest, MinePaysOneCycleAtATimeAndMoreWithMiners) {
  buy("bld_goldmine");
  EXPECT_EQ(collectFromGoldMine()["gain"], 150);
  EXPECT_TRUE(isRejected(collectFromGoldMine())) << "the next cycle has just begun";

  editPlayer("anna", [](Record& player) { player["user"]["miners"] = 1; });
  logIn("vera");
  assignToGoldMine(0, nullptr);
  assignToGoldMine(1, "vera");
  // Anna joins a clan whose masonry shortens cycles by 10 percent.
  give("bld_clanhall", {{"N", 1}, {"L", 0}});
  server->game().runTransaction([&] {
    Record& clan = server->game().clan("Green Oath")->mutableRecord();
    clan["snapshot"]["inv_items"]["items"]["bld_clanmasonry"] = {{"N", 1}, {"L", 1}};
  });
  anna.request("clan: join", {{"tag", "Green Oath"}});
  skipTime(3 * 30min);
  EXPECT_EQ(collectFromGoldMine()["gain"], 150 * 120 / 100) << "one cycle, however much time has passed";
  skipTime(27min);
  EXPECT_FALSE(isRejected(collectFromGoldMine())) << "the clan's masonry shortens the cycle";
}

// Two chests with 3 catalysts each can be opened in 30 minutes. Anna has one key, which opens one at once.
TEST_F(KingdomTest, ChestsOpenAfterTheirTimeOrWithKeys) {
  give("bld_warehouse", {{"N", 1}, {"L", 0}});
  const double msSinceRegistration = clock->unixTime() - runtime::toNumber(savedUser("anna")["reg_date"]);
  const double opensAt = msSinceRegistration * 0.001 + 30 * 60;  // in seconds
  const Record chest = {{"N", 1}, {"c", "SMALL"}, {"ct", "catalysts"}, {"n", 3}, {"T", opensAt}};
  give("tr_1", chest);
  give("tr_2", chest);
  const int catalysts = savedUser("anna")["catalysts"];
  const auto open = [&](const char* id) { return anna.request("trophy.open", {{"sku_id", id}}); };
  const auto unlock = [&](const char* id) { return anna.request("trophy.speedup", {{"sku_id", id}}); };
  EXPECT_TRUE(isRejected(open("tr_1"))) << "it is still locked";
  EXPECT_EQ(unlock("tr_1")["chestkeys"], 0);
  EXPECT_TRUE(isRejected(unlock("tr_2"))) << "no key is left";
  EXPECT_EQ(open("tr_1")["catalysts"], catalysts + 3);
  EXPECT_TRUE(isRejected(open("tr_1"))) << "it was already opened";
  skipTime(30min);
  EXPECT_EQ(open("tr_2")["catalysts"], catalysts + 3 + 3);
  EXPECT_TRUE(isRejected(open("bld_warehouse"))) << "it isn't a chest";
}

// A warehouse has two places for chests, and ten others can be bought.
TEST_F(KingdomTest, WarehouseHasUpToTwelvePlacesForChests) {
  give("bld_warehouse", {{"N", 1}, {"L", 0}});
  int emeralds = 10000;
  editPlayer("anna", [&](Record& player) { player["user"]["free_hard_currency"] = emeralds; });
  for (const int price : {20, 20, 50, 50, 100, 100, 200, 200, 400, 400}) {
    emeralds -= price;
    EXPECT_EQ(anna.request("trophy.unlock_slot")["hardcurrency"], emeralds);
  }
  EXPECT_TRUE(isRejected(anna.request("trophy.unlock_slot"))) << "there are only twelve places";
  server->game().runTransaction([&] {
    Record answer;
    for (int i = 0; i < 12; ++i) {
      EXPECT_TRUE(server::giveTrophyChest(server->game(), server->game().player("se@anna"), "SMALL", answer))
          << "no place for chest " << i;
    }
  });
}

// Waiting times that begin while the clock is ahead would otherwise last for years.
TEST_F(KingdomTest, WaitingTimesEndAfterTheSystemClockWasAhead) {
  buy("bld_goldmine");
  const auto crackEgg = [&] { return anna.request("misc: pickup_dragonegg"); };
  const auto practise = [&] { return anna.request("misc: practice_reward"); };
  constexpr auto threeYears = 3 * 365 * 24h;
  moveSystemClock(threeYears);
  EXPECT_FALSE(hasFailed(collectFromGoldMine()));
  EXPECT_FALSE(hasFailed(crackEgg()));
  EXPECT_FALSE(hasFailed(practise()));
  EXPECT_FALSE(hasFailed(upgrade("bld_castle")));

  moveSystemClock(-threeYears);
  for (const bool isReady : {true, false}) {  // at once, and then the normal waiting times begin
    EXPECT_EQ(!hasFailed(collectFromGoldMine()), isReady);
    EXPECT_EQ(!hasFailed(crackEgg()), isReady);
  }
  EXPECT_FALSE(hasFailed(practise()));
  EXPECT_EQ(item("bld_castle")["L"], 1) << "the upgrade should be complete";
}

TEST_F(KingdomTest, PlayersWhoRegisterWhileTheSystemClockIsAheadDontWaitForYears) {
  constexpr auto threeYears = 3 * 365 * 24h;
  moveSystemClock(threeYears);
  Client& benDuringError = logIn("ben");
  moveSystemClock(-threeYears);
  // Ben's client is still running, and updates its data.
  benDuringError.request("users.fetch_own_data", {{"given_up", Record::array()}});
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
  const double since1970 = clock->startedAt, twoYears = 2 * 365 * 24 * 60 * minute;
  for (const double behind : {since1970, twoYears}) {
    // Ben has VIP for a month, and a subscription that prolongs it.
    const double month = 30 * 24 * 60 * minute;  // after his registration, which was just now
    editPlayer("ben", [&](Record& player) {
      player["session"]["vip_ends_ms"] = month;
      player["subscription"] = {{"period_days", 30}, {"ends_ms", month}};
    });

    moveSystemClock(-Milliseconds(behind));
    Client& ben = logIn("ben");
    ben.request("shop.purchase", {{"sku_id", "bld_goldmine"}});
    const auto collect = [&] {
      return ben.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
    };
    EXPECT_FALSE(hasFailed(collect()));
    EXPECT_TRUE(hasFailed(collect())) << "the mine should be working again";
    EXPECT_FALSE(hasFailed(ben.request("building.upgrade", {{"sku_id", "bld_castle"}})));

    moveSystemClock(Milliseconds(behind));
    logIn("ben");
    const Record player = savedPlayer("ben");
    const double now = clock->unixTime() - runtime::toNumber(player["user"]["reg_date"]);
    EXPECT_NEAR(now + month, player["session"]["vip_ends_ms"].get<double>(), 60 * minute)
        << "VIP should still last a month after the clock was behind by " << behind << " ms";
    for (const auto& [id, item] : player["user"]["inv_items"]["items"].items()) {
      for (const char* waitingTime : {"T", "U"}) {  // "U" is for upgrades
        EXPECT_EQ(runtime::toNumber(member(item, waitingTime)), 0) << id << " should be ready";
      }
    }
  }
}

// The library sells four things for scrolls. Each of its levels adds one of them.
TEST_F(KingdomTest, LibrarySellsOnlyItemsThatItsLevelAllows) {
  give("bld_library", {{"N", 1}, {"L", 0}});
  editPlayer("anna", [](Record& player) { player["user"]["scrolls"] = 500; });
  EXPECT_EQ(buyFromLibrary(bonusHealth)["scrolls"], 500 - 10);
  EXPECT_TRUE(isRejected(buyFromLibrary(bonusHealth))) << "the bonus health wasn't used yet";
  for (const Record& goods :
       {Record(tome), Record(blackCard), Record(4), Record(-1), Record("hp"), Record()}) {
    EXPECT_TRUE(isRejected(buyFromLibrary(goods))) << goods;
  }

  give("bld_library", {{"N", 1}, {"L", 3}});
  EXPECT_EQ(buyFromLibrary(tome)["tomes"], 1);
  EXPECT_EQ(buyFromLibrary(rune)["runes"], 1);
  const std::string card = buyFromLibrary(blackCard)["card_id"];
  EXPECT_EQ(item(card.c_str())["L"], 1) << "black cards have level 1";
  EXPECT_EQ(savedUser("anna")["scrolls"], 500 - 10 - 12 - 40 - 120) << "the prices of the four items";
}

// Anna has all golden cards in black, except for one that she has 12 times. A black card is never used up, so
// one copy is enough. Golden cards have level 0, and black ones level 1 ("L").
TEST_F(KingdomTest, FurtherCopiesOfBlackCardsBecomeScrolls) {
  give("bld_library", {{"N", 1}, {"L", 3}});
  editPlayer("anna", [](Record& player) {
    player["user"]["scrolls"] = 500;
    for (const std::string& special : rules().items.special_cards)
      player["user"]["inv_items"]["items"][special] = {{"N", 1}, {"L", 1}};
    player["user"]["inv_items"]["items"]["sp_red_smash"] = {{"N", 12}};
  });
  constexpr int price = 120, scrollsForCopies = 11 * 2;  // two for each other copy
  const Record answer = buyFromLibrary(blackCard);
  EXPECT_EQ(answer["card_id"], "sp_red_smash");
  EXPECT_EQ(answer["scrolls_gain"], scrollsForCopies);
  EXPECT_EQ(item("sp_red_smash"), Record({{"N", 1}, {"L", 1}}));
  EXPECT_TRUE(isRejected(buyFromLibrary(blackCard))) << "all golden cards are already black";
  const int scrolls = 500 - price + scrollsForCopies;
  EXPECT_EQ(savedUser("anna")["scrolls"], scrolls);

  const Record booster = buy("booster_1");  // a pack of random golden cards
  EXPECT_GT(booster["scrolls_gain"], 0) << "later copies become scrolls, too";
  EXPECT_EQ(booster["scrolls"], scrolls + int(booster["scrolls_gain"]));
}

TEST_F(KingdomTest, BuildingsCantBeUsedDuringTheirUpgrade) {
  const double upgradeEnd = 2e6;  // seconds after the registration, in 23 days
  const Record busyBuilding = {{"N", 1}, {"L", 3}, {"U", upgradeEnd}, {"T", 0}};
  for (const char* building : {"bld_library", "bld_warehouse", "bld_goldmine"}) give(building, busyBuilding);
  give("tr_1", {{"N", 1}, {"c", "SMALL"}, {"ct", "coins"}, {"n", 3}});  // a chest that isn't locked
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

// Anna has one key at the beginning.
TEST_F(KingdomTest, EachFriendCanSendOneChestKeyADay) {
  Client& vera = logIn("vera");
  const auto sendKey = [](Client& sender, const char* receiver) {
    return sender.request("misc: send_chestkey", {{"target_uid", receiver}});
  };
  EXPECT_FALSE(isRejected(sendKey(vera, "anna")));
  EXPECT_EQ(anna.takeMessage("resource.add")["amount"], 1 + 1) << "an online player is notified at once";
  EXPECT_TRUE(isRejected(sendKey(vera, "anna"))) << "she has already sent one today";
  EXPECT_TRUE(isRejected(sendKey(vera, "vera")));
  EXPECT_TRUE(isRejected(sendKey(vera, "nobody")));
  EXPECT_EQ(savedUser("anna")["chestkeys"], 1 + 1);
  EXPECT_EQ(savedPlayer("anna")["session"]["chestkey_senders"], Record::array({"vera"}));
  anna.request("users.fetch_own_data");
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("chestkey_senders")) << "the senders were shown";

  skipTime(24h);
  EXPECT_FALSE(isRejected(sendKey(vera, "anna")));
  int keysToday = 1;
  for (int i = 0; i < 12; ++i) {  // anybody can create accounts to get keys
    Client& friendOfAnna = logIn("friend" + std::to_string(i));
    keysToday += !isRejected(sendKey(friendOfAnna, "anna"));
  }
  EXPECT_EQ(keysToday, rules().number("rules.friends_keys_a_day")) << "no player gets more keys in a day";
}

// All mines have level 1 ("L"), the emerald mine only since its upgrade ended ("U") and the client has
// fetched the player's data.
TEST_F(KingdomTest, MineAchievementNeedsAllMinesAtItsLevel) {
  constexpr unsigned builder = 3;  // the achievement's category
  for (const std::string& mine : rules().items.mines) give(mine, {{"N", 1}, {"L", 1}, {"T", 0}});
  const double upgradeEnd = 1;  // a second after the registration
  give("bld_emeraldmine", {{"N", 1}, {"L", 0}, {"T", 0}, {"U", upgradeEnd}});
  anna.request("users.fetch_own_data");
  EXPECT_EQ(achievementsIn(builder, savedUser("anna")), firstAchievement);
}

// One revived boss and several others, just enough for the first achievement
TEST_F(KingdomTest, RevivedBossesCountForQuestsAndAchievements) {
  constexpr unsigned hunter = 6;
  const std::uint32_t neededBosses = rules().variables.achievement_thresholds[hunter][0];
  anna.request("users.fetch_own_data");
  server->game().runTransaction([&] {
    server::Player& player = server->game().player("se@anna");
    player.increment(lobby::StatisticKey::RESBOSS_KILLS);
    Record answer;
    player.addQuestProgress(answer);
    EXPECT_EQ(member(answer, "quest_update")[0], "daily_boss_fights");
    for (std::uint32_t i = 1; i < neededBosses; ++i) player.increment(lobby::StatisticKey::BOSS_KILLS);
    EXPECT_EQ(achievementsIn(hunter, player.user()), firstAchievement);
  });
}

}  // namespace
