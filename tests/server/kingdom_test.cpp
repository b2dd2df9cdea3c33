// Buildings, mines, trophy chests and the library, as a client asks for them
#include "game_fixture.h"
#include "server/player.h"
#include "server/trophies.h"

namespace {

// Anna is a new player with a castle of level 0, 4000 coins, 30 emeralds and a key for chests.
struct KingdomTest : GameFixture {
  Client& anna = logIn("anna");

  // Buildings

  Record upgrade(Client& client, const char* building) {
    return client.request("building.upgrade", {{"sku_id", building}});
  }
  // The building's level, after the server has updated it as at the start of the game
  int updatedLevel(const char* building) {
    fetchDataAfterStart(anna);
    return savedLevel("anna", building);
  }
  // Gives the player a building whose upgrade ends at this time, in seconds since the registration.
  void giveBuildingInUpgrade(const std::string& building, int level, double upgradeEnd) {
    giveItem("anna", building, {.copies = 1, .level = level});
    editPlayer("anna",
               [&](Record& player) { player["user"]["inv_items"]["items"][building]["U"] = upgradeEnd; });
  }

  // The gold mine. Friends and the player's robots can work there.

  Record collectFromGoldMine(Client& client) {
    return client.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
  }
  const Record robot = nullptr;
  // The worker is a friend's id, or `robot`.
  Record assignToGoldMine(unsigned slot, const Record& worker) {
    return anna.request("building.mine_assign_slot",
                        {{"building_id", "bld_goldmine"}, {"index", slot}, {"uid", worker}});
  }
  void giveRobots(int count) { editUser("anna", {{"miners", count}}); }

  // Trophy chests, which the player keeps in a warehouse. Their ids are "tr_1" to "tr_12".

  void giveWarehouse() { giveItem("anna", "bld_warehouse", {.copies = 1, .level = 0}); }
  // Gives the player a small chest with three catalysts or golden cards, which can be opened after this time.
  void giveChest(const std::string& id, std::chrono::seconds lockedFor, const char* content = "catalysts") {
    const double msSinceRegistration = clock->unixTime() - runtime::toNumber(savedUser("anna")["reg_date"]);
    const double opensAt = msSinceRegistration / 1000 + static_cast<double>(lockedFor.count());
    const Record chest = {{"N", 1}, {"c", "SMALL"}, {"ct", content}, {"n", 3}, {"T", opensAt}};
    editPlayer("anna", [&](Record& player) { player["user"]["inv_items"]["items"][id] = chest; });
  }
  // The player finds a chest, which is then in the warehouse. Returns false if there is no room.
  bool findSmallChest() { return findChest("SMALL").contains("trophy_sku_id"); }
  // Returns the server's answer, which describes the chest.
  Record findChest(const char* size) {
    Record answer;
    server->game().runTransaction([&] {
      server::Player& player = server->game().player("se@anna");
      server::giveTrophyChest(server->game(), player, size, answer);
    });
    return answer;
  }
  Record openChest(const char* id) { return anna.request("trophy.open", {{"sku_id", id}}); }
  Record unlockWithKeys(const char* chest) { return anna.request("trophy.speedup", {{"sku_id", chest}}); }
  Record buyPlaceForChest() { return anna.request("trophy.unlock_slot"); }
  Record sendKey(Client& sender, const char* receiver) {
    return sender.request("misc: send_chestkey", {{"target_uid", receiver}});
  }

  // The library sells four things for scrolls.

  enum LibraryGoods { bonusHealth, tome, rune, blackCard };
  static constexpr int bonusHealthPrice = 10, tomePrice = 12, runePrice = 40, blackCardPrice = 120;
  void giveLibrary(int level) { giveItem("anna", "bld_library", {.copies = 1, .level = level}); }
  void setScrolls(int scrolls) { editUser("anna", {{"scrolls", scrolls}}); }
  Record buyFromLibrary(const Record& goods) { return anna.request("library.use", {{"sku_idx", goods}}); }

  Record pickUpDragonEgg(Client& client) { return client.request("misc: pickup_dragonegg"); }

  // The achievements of a player are saved as a number with three bits for each category.
  static unsigned achievementsIn(unsigned category, const Record& user) {
    return runtime::toUnsigned(member(user, "achievements")) >> 3 * category & 7;
  }
  static constexpr unsigned firstAchievement = 1;  // of the three
};

TEST_F(KingdomTest, BuildingsCantBeHigherThanTheCastle) {
  constexpr int minePrice = 600, castleUpgradePrice = 500, mineUpgradePrice = 500;
  int coins = savedCoins("anna");
  coins -= minePrice;
  EXPECT_EQ(buyInShop(anna, "bld_goldmine")["softcurrency"], coins);
  EXPECT_TRUE(isRejected(buyInShop(anna, "bld_goldmine"))) << "it is already built";
  EXPECT_TRUE(isRejected(upgrade(anna, "bld_goldmine"))) << "the castle must be higher";
  EXPECT_TRUE(isRejected(upgrade(anna, "bld_smith"))) << "it isn't built yet";

  coins -= castleUpgradePrice;
  EXPECT_EQ(upgrade(anna, "bld_castle")["softcurrency"], coins);
  EXPECT_TRUE(isRejected(upgrade(anna, "bld_castle"))) << "it is already being upgraded";

  constexpr auto castleUpgradeTime = 5min;
  skipTime(castleUpgradeTime - 1.2s);  // the client's clock may be more than a second ahead
  coins -= mineUpgradePrice;
  EXPECT_EQ(upgrade(anna, "bld_goldmine")["softcurrency"], coins);
  EXPECT_EQ(updatedLevel("bld_castle"), 1);
}

// The mine's upgrade takes 5 minutes. Skipping all of them costs 3 emeralds.
TEST_F(KingdomTest, EmeraldsCompleteAnUpgradeAtOnce) {
  const auto completeUpgrade = [&] {
    return anna.request("building.speedup_upgrade", {{"sku_id", "bld_goldmine"}});
  };
  const int emeralds = savedEmeralds("anna");
  giveItem("anna", "bld_castle", {.copies = 1, .level = 1});  // no building can be higher than the castle
  buyInShop(anna, "bld_goldmine");
  upgrade(anna, "bld_goldmine");

  skipTime(2min);
  EXPECT_EQ(completeUpgrade()["hardcurrency"], emeralds - 2) << "3 of 5 minutes are left, for 1.8 emeralds";
  EXPECT_EQ(completeUpgrade()["hardcurrency"], emeralds - 2) << "the upgrade is already complete";
  EXPECT_EQ(updatedLevel("bld_goldmine"), 1);
}

// Anna has one robot, and Vera is her friend. The mine saves its workers as a text such as "m;-;vera;", where
// "m" is a robot and "-" a free slot. So a friend's id can't be "m" or "-", or contain a semicolon.
TEST_F(KingdomTest, MineAcceptsEachWorkerOnceAndOnlyInFreeSlots) {
  buyInShop(anna, "bld_goldmine");
  giveRobots(1);
  logIn("vera");
  const struct {
    const char* situation;
    unsigned slot;
    Record worker;
    bool isAccepted;
  } cases[] = {
      // accepted workers stay for the following cases
      {"the mine has only slots 0 to 4", 5, robot, false},
      {"no mine has a million slots", 1'000'000, robot, false},
      {"a robot in a free slot", 0, robot, true},
      {"the robot is in this slot", 0, "vera", false},
      {"there is no other robot", 1, robot, false},
      {"this id would be saved as a friend and a robot", 1, "a;m", false},
      {"this id would be saved as a robot", 1, "m", false},
      {"this id would be saved as a free slot", 1, "-", false},
      {"an empty id", 1, "", false},
      {"an unknown player", 1, "nobody", false},
      {"a friend in a free slot", 1, "vera", true},
      {"the friend is already working here", 2, "vera", false},
  };
  for (const auto& [situation, slot, worker, isAccepted] : cases) {
    EXPECT_EQ(!isRejected(assignToGoldMine(slot, worker)), isAccepted) << situation;
  }
}

// A cycle of the mine takes 30 minutes and produces 150 coins, and 10 percent more for each worker.
TEST_F(KingdomTest, MinePaysOneCycleAtATimeAndMoreWithMiners) {
  buyInShop(anna, "bld_goldmine");
  const int coins = savedCoins("anna");
  EXPECT_EQ(collectFromGoldMine(anna)["gain"], 150) << "a new mine is already full";
  EXPECT_EQ(savedCoins("anna"), coins + 150);
  EXPECT_TRUE(isRejected(collectFromGoldMine(anna))) << "the next cycle has just begun";

  giveRobots(1);
  logIn("vera");
  assignToGoldMine(/*slot=*/0, robot);
  assignToGoldMine(/*slot=*/1, "vera");
  skipTime(3 * 30min);
  EXPECT_EQ(collectFromGoldMine(anna)["gain"], 150 * 120 / 100)
      << "one cycle with two workers, however much time has passed";
}

TEST_F(KingdomTest, MasonryOfTheClanShortensCyclesOfMines) {
  giveItem("anna", "bld_clanhall", {.copies = 1, .level = 0});  // needed to join a clan
  giveClanBuilding("Green Oath", "bld_clanmasonry", /*level=*/1);
  joinClan(anna, "Green Oath");
  buyInShop(anna, "bld_goldmine");
  collectFromGoldMine(anna);

  const auto regularCycle = 30min;
  skipTime(regularCycle * 0.9);
  EXPECT_FALSE(isRejected(collectFromGoldMine(anna))) << "this masonry saves 10 percent of the time";
}

TEST_F(KingdomTest, ChestsOpenAfterTheirTimeOrWithKeys) {
  giveWarehouse();
  giveChest("tr_1", /*lockedFor=*/30min);
  giveChest("tr_2", /*lockedFor=*/30min);
  const int catalysts = savedUser("anna")["catalysts"], catalystsInChest = 3;
  EXPECT_TRUE(isRejected(openChest("tr_1"))) << "it is still locked";

  // Anna has one key.
  EXPECT_EQ(unlockWithKeys("tr_1")["chestkeys"], 0);
  EXPECT_TRUE(isRejected(unlockWithKeys("tr_2"))) << "no key is left";
  EXPECT_EQ(openChest("tr_1")["catalysts"], catalysts + catalystsInChest);
  EXPECT_TRUE(isRejected(openChest("tr_1"))) << "it was already opened";

  skipTime(30min);
  EXPECT_EQ(openChest("tr_2")["catalysts"], catalysts + 2 * catalystsInChest);
  EXPECT_TRUE(isRejected(openChest("bld_warehouse"))) << "it isn't a chest";
}

TEST_F(KingdomTest, GoldenCardsInAChestAreAddedToThePlayer) {
  giveWarehouse();
  giveChest("tr_1", /*lockedFor=*/0s, /*content=*/"specialcards");
  openChest("tr_1");
  EXPECT_EQ(savedSpecialCards("anna"), 3);
}

// A small chest opens after 30 minutes. The highest warehouse saves a quarter of this time.
TEST_F(KingdomTest, FoundChestsStayLockedForLessTimeInAHigherWarehouse) {
  const std::pair<int, std::chrono::seconds> waits[] = {{0, 30min}, {4, 22min + 30s}};  // by level
  for (const auto& [level, wait] : waits) {
    giveItem("anna", "bld_warehouse", {.level = level});
    findSmallChest();
    skipTime(wait - 10s);
    EXPECT_TRUE(isRejected(openChest("tr_1"))) << "ten seconds too early, warehouse of level " << level;
    skipTime(10s);
    EXPECT_FALSE(isRejected(openChest("tr_1"))) << "warehouse of level " << level;
  }
}

// The three mines have places for 75 miners in all, once they are fully upgraded.
TEST_F(KingdomTest, ChestsContainMinersUntilTheMinesAreFull) {
  const auto contentOfMediumChests = [&] {
    std::set<std::string> contents;
    for (int i = 0; i < 100; ++i) contents.insert(findChest("MEDIUM")["trophy_chest"]["content_type"]);
    return contents;
  };
  giveRobots(74);
  EXPECT_THAT(contentOfMediumChests(), testing::ElementsAre("catalysts", "coins", "miners"));
  giveRobots(75);
  EXPECT_THAT(contentOfMediumChests(), testing::ElementsAre("catalysts", "coins"));
}

// A warehouse has two places for chests, and ten others can be bought.
TEST_F(KingdomTest, WarehouseHasUpToTwelvePlacesForChests) {
  giveWarehouse();
  int emeralds = 10000;
  setEmeralds("anna", emeralds);
  for (const int price : {20, 20, 50, 50, 100, 100, 200, 200, 400, 400}) {
    emeralds -= price;
    EXPECT_EQ(buyPlaceForChest()["hardcurrency"], emeralds);
  }
  EXPECT_TRUE(isRejected(buyPlaceForChest())) << "there are only twelve places";

  for (int i = 0; i < 12; ++i) EXPECT_TRUE(findSmallChest()) << "no place for chest " << i;
}

// Waiting times that begin while the clock is ahead would otherwise last for years.
TEST_F(KingdomTest, WaitingTimesEndAfterTheSystemClockWasAhead) {
  buyInShop(anna, "bld_goldmine");
  constexpr auto threeYears = 3 * 365 * 24h;
  moveSystemClock(threeYears);
  EXPECT_FALSE(hasFailed(collectFromGoldMine(anna)));
  EXPECT_FALSE(hasFailed(pickUpDragonEgg(anna)));
  EXPECT_FALSE(hasFailed(reportPracticeVictory(anna)));
  EXPECT_FALSE(hasFailed(upgrade(anna, "bld_castle")));

  moveSystemClock(-threeYears);
  EXPECT_FALSE(hasFailed(collectFromGoldMine(anna)));
  EXPECT_FALSE(hasFailed(pickUpDragonEgg(anna)));
  EXPECT_FALSE(hasFailed(reportPracticeVictory(anna)));
  EXPECT_EQ(updatedLevel("bld_castle"), 1) << "the upgrade should be complete";

  // Now the normal waiting times have begun.
  EXPECT_TRUE(hasFailed(collectFromGoldMine(anna)));
  EXPECT_TRUE(hasFailed(pickUpDragonEgg(anna)));
}

// For example, players set the clock to the next day to get a mine's coins sooner. Waiting times that begin
// then would otherwise last for an additional day.
TEST_F(KingdomTest, WaitingTimesAreNormalAfterAnEveningWithALaterDate) {
  const auto hasEachWaitEnded = [&](Client& client) {
    return !hasFailed(collectFromGoldMine(client)) && !hasFailed(pickUpDragonEgg(client));
  };
  buyInShop(anna, "bld_goldmine");
  constexpr auto tenDays = 10 * 24h;
  moveSystemClock(tenDays);
  Client& withLaterDate = logIn("anna");
  EXPECT_TRUE(hasEachWaitEnded(withLaterDate));
  EXPECT_FALSE(hasFailed(upgrade(withLaterDate, "bld_castle")));
  moveSystemClock(-tenDays);

  logIn("anna");
  skipTime(24h);
  EXPECT_TRUE(hasEachWaitEnded(logIn("anna")));
  EXPECT_EQ(savedLevel("anna", "bld_castle"), 1) << "the upgrade should be complete";
}

TEST_F(KingdomTest, PlayersWhoRegisterWhileTheSystemClockIsAheadDontWaitForYears) {
  constexpr auto threeYears = 3 * 365 * 24h;
  moveSystemClock(threeYears);
  Client& benDuringError = logIn("ben");
  moveSystemClock(-threeYears);
  refreshData(benDuringError);  // his client is still running, and can update its data

  Client& ben = logIn("ben");
  EXPECT_FALSE(hasFailed(pickUpDragonEgg(ben)));
  skipTime(24h);
  EXPECT_FALSE(hasFailed(pickUpDragonEgg(ben))) << "the next egg should be ready";
}

// Ben's registration is three years in the future, so his next login moves it to the present. VIP counts from
// the registration. If he had any, three years would be added, so that it still ends on the same date.
TEST_F(KingdomTest, PlayersWhoRegisterWhileTheSystemClockIsAheadGetNoVip) {
  constexpr auto threeYears = 3 * 365 * 24h;
  moveSystemClock(threeYears);
  Client& ben = logIn("ben");
  moveSystemClock(-threeYears);
  refreshData(ben);  // saves the time of his last login, which is now before his registration

  logIn("ben");
  EXPECT_FALSE(savedSession("ben").contains("vip_ends_ms"));
}

// If the battery of their clock is empty, some machines start in 1970, and others in the year of their
// operating system. The clock is right again when they get the time from the network.
struct ClockBehindTest : KingdomTest {
  static constexpr double hour = 60 * 60e3, month = 30 * 24 * hour;  // milliseconds
  static constexpr auto twoYears = 2 * 365 * 24h;

  // It is November 2026. Two years earlier, the date is still later than November 2023, before which the
  // server assumes that the clock isn't set.
  ClockBehindTest() { moveSystemClock(3 * 365 * 24h); }
  // A clock that shows 1970 is behind by this time.
  Milliseconds timeSince1970() { return Milliseconds(clock->startedAt); }
  // How much longer Ben has VIP, in milliseconds
  double bensVipLeft() {
    const double now = clock->unixTime() - runtime::toNumber(savedUser("ben")["reg_date"]);
    const double end = savedSession("ben")["vip_ends_ms"];  // since his registration, like `now`
    return end - now;
  }
  // Gives Ben VIP for a month, and a subscription that prolongs it.
  void giveBenVipForAMonth() {
    const double end = month;  // after his registration, which was just now
    editPlayer("ben", [&](Record& player) {
      player["session"]["vip_ends_ms"] = end;
      player["subscription"] = {{"period_days", 30}, {"ends_ms", end}};
    });
  }
};

// The clock shows 1970 in the first case, and is two years behind in the second one.
TEST_F(ClockBehindTest, VipIsKeptAfterTheSystemClockWasBehind) {
  logIn("ben");  // registers him
  for (const Milliseconds behind : {timeSince1970(), Milliseconds(twoYears)}) {
    giveBenVipForAMonth();
    moveSystemClock(-behind);
    logIn("ben");
    moveSystemClock(behind);
    logIn("ben");
    EXPECT_NEAR(bensVipLeft(), month, hour) << "after the clock was behind by " << behind.count() << " ms";
  }
}

// The clock shows 1970 in the first case, and is two years behind in the second one. Waiting times that begin
// then are saved as times around or before the player's registration.
TEST_F(ClockBehindTest, WaitingTimesEndAfterTheSystemClockWasBehind) {
  const std::pair<const char*, Milliseconds> cases[] = {{"ben", timeSince1970()}, {"otto", twoYears}};
  for (const auto& [name, behind] : cases) {
    logIn(name);  // registers the player while the clock is right
    moveSystemClock(-behind);
    Client& player = logIn(name);
    buyInShop(player, "bld_goldmine");
    EXPECT_FALSE(hasFailed(collectFromGoldMine(player)));
    EXPECT_TRUE(hasFailed(collectFromGoldMine(player))) << "the mine should be working again";
    EXPECT_FALSE(hasFailed(upgrade(player, "bld_castle")));

    moveSystemClock(behind);
    logIn(name);
    const Record buildings = savedUser(name)["inv_items"]["items"];
    EXPECT_EQ(buildings.size(), 2u) << "a castle and a mine";
    for (const auto& [id, item] : buildings.items()) {
      EXPECT_EQ(runtime::toNumber(member(item, "T")), 0) << id << " should have no waiting time";
      EXPECT_EQ(runtime::toNumber(member(item, "U")), 0) << "the upgrade of " << id << " should be complete";
    }
  }
}

// Each level of the library adds one of its four goods. At level 0, it only sells bonus health.
TEST_F(KingdomTest, LibrarySellsOnlyItemsThatItsLevelAllows) {
  giveLibrary(/*level=*/0);
  setScrolls(500);
  EXPECT_EQ(buyFromLibrary(bonusHealth)["scrolls"], 500 - bonusHealthPrice);
  EXPECT_TRUE(isRejected(buyFromLibrary(bonusHealth))) << "the bonus health wasn't used yet";
  for (const LibraryGoods goods : {tome, rune, blackCard}) {
    EXPECT_TRUE(isRejected(buyFromLibrary(goods))) << goods << " needs a higher level";
  }
  for (const Record& invalid : {Record(4), Record(-1), Record("hp"), Record(nullptr)}) {
    EXPECT_TRUE(isRejected(buyFromLibrary(invalid))) << invalid << ": the goods are numbered from 0 to 3";
  }

  giveLibrary(/*level=*/3);
  EXPECT_EQ(buyFromLibrary(tome)["tomes"], 1);
  EXPECT_EQ(buyFromLibrary(rune)["runes"], 1);
  const std::string card = buyFromLibrary(blackCard)["card_id"];
  EXPECT_EQ(savedLevel("anna", card), 1) << "black cards have level 1";
  EXPECT_EQ(savedUser("anna")["scrolls"], 500 - bonusHealthPrice - tomePrice - runePrice - blackCardPrice);
}

// Special cards are golden at level 0, and black at level 1. A black card is never used up, so one copy is
// enough. Anna has all of them in black, except for one that she has 12 times in gold.
TEST_F(KingdomTest, FurtherCopiesOfBlackCardsBecomeScrolls) {
  const std::string goldenCard = "sp_red_smash";
  for (const std::string& card : rules().items.special_cards) {
    giveItem("anna", card, {.copies = 1, .level = 1});
  }
  giveItem("anna", goldenCard, {.copies = 12});
  giveLibrary(/*level=*/3);
  setScrolls(500);

  constexpr int scrollsForCopies = 11 * 2;  // two for each other copy
  const Record answer = buyFromLibrary(blackCard);
  EXPECT_EQ(answer["card_id"], goldenCard);
  EXPECT_EQ(answer["scrolls_gain"], scrollsForCopies);
  const Record oneBlackCopy = {{"N", 1}, {"L", 1}};
  EXPECT_EQ(savedItem("anna", goldenCard), oneBlackCopy);
  EXPECT_TRUE(isRejected(buyFromLibrary(blackCard))) << "all golden cards are already black";
  const int scrolls = 500 - blackCardPrice + scrollsForCopies;
  EXPECT_EQ(savedUser("anna")["scrolls"], scrolls);

  const Record booster = buyInShop(anna, "booster_1");  // a pack of random golden cards
  EXPECT_GT(booster["scrolls_gain"], 0) << "later copies become scrolls, too";
  EXPECT_EQ(booster["scrolls"], scrolls + int(booster["scrolls_gain"]));
}

TEST_F(KingdomTest, BuildingsCantBeUsedDuringTheirUpgrade) {
  const double tomorrow = 86400;  // seconds after the registration, which was just now
  for (const char* building : {"bld_library", "bld_warehouse", "bld_goldmine"}) {
    giveBuildingInUpgrade(building, /*level=*/3, /*upgradeEnd=*/tomorrow);
  }
  giveChest("tr_1", /*lockedFor=*/0s);
  giveRobots(500);
  setScrolls(500);
  const Record before = savedUser("anna");

  EXPECT_TRUE(isRejected(buyFromLibrary(tome)));
  EXPECT_TRUE(isRejected(openChest("tr_1")));
  EXPECT_TRUE(isRejected(buyPlaceForChest()));
  EXPECT_TRUE(isRejected(collectFromGoldMine(anna)));
  EXPECT_TRUE(isRejected(assignToGoldMine(/*slot=*/0, robot)));
  EXPECT_TRUE(isRejected(upgrade(anna, "bld_library"))) << "it is already being upgraded";
  EXPECT_EQ(savedUser("anna"), before) << "rejected requests should change nothing";
}

TEST_F(KingdomTest, EachFriendCanSendOneChestKeyADay) {
  Client& vera = logIn("vera");
  const int keysAtFirst = 1;
  EXPECT_FALSE(isRejected(sendKey(vera, "anna")));
  EXPECT_EQ(anna.takeMessage("resource.add")["amount"], keysAtFirst + 1)
      << "an online player is notified at once";
  EXPECT_TRUE(isRejected(sendKey(vera, "anna"))) << "she has already sent one today";
  EXPECT_TRUE(isRejected(sendKey(vera, "vera"))) << "players can't send keys to themselves";
  EXPECT_TRUE(isRejected(sendKey(vera, "nobody"))) << "there is no such player";
  EXPECT_EQ(savedUser("anna")["chestkeys"], keysAtFirst + 1);

  // Anna's client shows who has sent keys.
  EXPECT_EQ(savedSession("anna")["chestkey_senders"], Record::array({"vera"}));
  fetchDataAfterStart(anna);
  EXPECT_FALSE(savedSession("anna").contains("chestkey_senders")) << "the senders were shown";

  skipTime(24h);
  EXPECT_FALSE(isRejected(sendKey(vera, "anna")));
}

// Otherwise players could create accounts to get keys.
TEST_F(KingdomTest, PlayersCanReceiveTenChestKeysADay) {
  int receivedKeys = 0;
  for (int i = 0; i < 13; ++i) {
    Client& friendOfAnna = logIn("friend" + std::to_string(i));
    const bool isAccepted = !isRejected(sendKey(friendOfAnna, "anna"));
    if (isAccepted) ++receivedKeys;
  }
  EXPECT_EQ(receivedKeys, 10);

  skipTime(24h);
  EXPECT_FALSE(isRejected(sendKey(logIn("vera"), "anna"))) << "the limit is for a day";
}

// The first achievement needs level 1.
TEST_F(KingdomTest, MineAchievementNeedsAllMinesAtItsLevel) {
  constexpr unsigned builder = 3;  // the achievement's category
  giveItem("anna", "bld_castle", {.copies = 1, .level = 2});
  giveItem("anna", "bld_catalystmine", {.copies = 1, .level = 1});
  giveItem("anna", "bld_goldmine", {.copies = 1, .level = 0});

  upgrade(anna, "bld_goldmine");
  skipTime(5min);
  EXPECT_EQ(updatedLevel("bld_goldmine"), 1);
  EXPECT_EQ(achievementsIn(builder, savedUser("anna")), 0u) << "the emerald mine isn't built";

  giveItem("anna", "bld_emeraldmine", {.copies = 1, .level = 0});
  upgrade(anna, "bld_goldmine");
  skipTime(60min);
  EXPECT_EQ(updatedLevel("bld_goldmine"), 2);
  EXPECT_EQ(achievementsIn(builder, savedUser("anna")), 0u) << "the emerald mine has level 0";

  upgrade(anna, "bld_emeraldmine");
  skipTime(20min);
  EXPECT_EQ(updatedLevel("bld_emeraldmine"), 1);
  EXPECT_EQ(achievementsIn(builder, savedUser("anna")), firstAchievement);
}

// The achievements for mines and bosses have tests of their own.
TEST_F(KingdomTest, AchievementsAreEarnedByWhatPlayersDo) {
  const std::pair<const char*, unsigned> categoriesByStatistic[] = {
      {"trophies_got", 0}, {"boosters_got", 1}, {"card_upgrade_attempts", 2},
      {"duels_played", 4}, {"raids_made", 5},   {"portals_completed", 7}};
  server->game().runTransaction([&] {
    server::Player& player = server->game().player("se@anna");
    for (const auto& [statistic, category] : categoriesByStatistic) {
      const std::uint32_t needed = rules().variables.achievement_thresholds[category][0];
      for (std::uint32_t i = 0; i < needed; ++i) player.increment(statistic);
      EXPECT_EQ(achievementsIn(category, player.user()), firstAchievement) << statistic;
    }
  });
}

TEST_F(KingdomTest, RevivedBossesCountForQuestsAndAchievements) {
  constexpr unsigned hunter = 6;  // the achievement's category
  const std::uint32_t neededBosses = rules().variables.achievement_thresholds[hunter][0];
  server->game().runTransaction([&] {
    server::Player& player = server->game().player("se@anna");
    player.increment(lobby::StatisticKey::RESBOSS_KILLS);  // the player beats a revived boss
    Record answer;
    player.quests.addProgress(answer);  // adds the quests that have advanced
    EXPECT_EQ(member(answer, "quest_update")[0], "daily_boss_fights");

    const std::uint32_t regularBosses = neededBosses - 1;
    for (std::uint32_t i = 0; i < regularBosses; ++i) player.increment(lobby::StatisticKey::BOSS_KILLS);
    EXPECT_EQ(achievementsIn(hunter, player.user()), firstAchievement);
  });
}

}  // namespace
