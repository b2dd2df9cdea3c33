// Reading a player's record, and changing it by answers, purchases and the passing of time.
#include "lobby/data/fuse_recipe.h"
#include "lobby_fixture.h"
#include "runtime/text.h"

namespace lobby {
namespace {

// A player whose record each test passes to `login`. What the record doesn't contain is 0 or empty.
class Player : public testing::Test {
 protected:
  static constexpr double hour = 60 * 60, day = 24 * hour;  // seconds of the game clock

  Player() {
    clock.setGametime(100000);
    // The laboratory fuses cards of tier 1, and from level 1 on those of tier 2, too. Mines have two levels.
    session.server_vars.buildings_config_info = {{"bld_alchemylab", {{1, 200}, {2, 600}}},
                                                 {"bld_goldmine", {{1}, {2}}}};
  }

  User& login(const Record& data) {
    Faults faults;
    user.emplace(session);
    user->init("se@1", data, faults);
    faults.throwIfAny();
    return *user;
  }
  // Logs in with these items, and those that every player owns. `entries` is a JSON text.
  void loginWithItems(const char* entries) { login({{"inv_items", {{"items", runtime::parse(entries)}}}}); }
  void startVip(double seconds = 1) { user->adjustVipStatus(/*end_time=*/clock.now() + seconds); }
  void buildLaboratory() {
    user->putNewInventoryBuilding(*items.find<InventoryBuildingSKU>("bld_alchemylab"));
  }
  void giveSpecialCards(const char* id, int copies) {
    for (int i = 0; i < copies; ++i) user->putInventorySpecialCard(special(id));
  }
  // Returns a card that the player owns. `Card` is its class, such as InventorySpellCard.
  template <class Card>
  const Card& ownedCard(const char* id) {
    return dynamic_cast<const Card&>(*user->inventoryCard(id));
  }
  const InventoryUnitCardSKU& unit(const char* id) { return *items.find<InventoryUnitCardSKU>(id); }
  const InventorySpecialCardSKU& special(const char* id) { return *items.find<InventorySpecialCardSKU>(id); }

  core::GameClock clock;
  const core::Language language{core::Language::english};
  AllItemsDatabase items{cardDatabase()};
  CollectedNews news;
  runtime::Log log;
  const runtime::ManualClock device;
  GameSession session{clock, language, items, news, log, device};
  std::optional<User> user;
};

// In "gp@12", "gp" is the code of Android, and "12" the player's id there.
TEST_F(Player, playerIdConsistsOfAPlatformCodeAndTheIdThere) {
  EXPECT_TRUE(User::ValidQVUID("gp@12"));
  EXPECT_FALSE(User::ValidQVUID("gp12")) << "the @ is missing";

  EXPECT_EQ(User::UIDFromQVUID("gp@12"), "12");
  EXPECT_EQ(User::UIDFromQVUID("gp@12@3"), "12") << "the id ends before a second @";
  EXPECT_EQ(User::UIDFromQVUID("gp12"), "") << "the @ is missing";

  constexpr std::uint32_t android = 8, unknownPlatform = ~0u;
  EXPECT_EQ(User::LoginPlatformFromQVUID("gp_x@12"), android) << "the suffix _x should be ignored";
  EXPECT_EQ(User::LoginPlatformFromQVUID("zz@1"), unknownPlatform);
}

TEST_F(Player, playerWithAnEmptyRecordStartsWithDefaultItems) {
  login(Record::object());

  constexpr std::size_t elements = 4, tiers = 5, kindsOfCards = 3;  // units, spells and weapons
  EXPECT_EQ(user->cards().size(), elements * tiers * kindsOfCards);
  EXPECT_THAT(user->inventory(), testing::SizeIs(1)) << "the castle should be the only item";
  EXPECT_EQ(user->inventoryBuilding("bld_castle")->level(), 0u);
  EXPECT_THAT(user->chatBanlist(), IsEmpty());
  EXPECT_FALSE(user->clanTag);
  EXPECT_FALSE(user->lastLoginTimeMS());
  EXPECT_FALSE(user->vipAccountActive());
  EXPECT_EQ(user->personalData().name, "?");
}

TEST_F(Player, statisticsDatesAndClanAreReadFromTheRecord) {
  login({{"reg_date", 5000},
         {"chat_banlist", "a;b"},
         {"clan_tag", "WOLVES"},
         {"stats", {{"duels_played", 5}, {"boss_kills", 2}, {"unknown_statistic", 9}}}});

  EXPECT_EQ(user->stats.duels_played, 5u);
  EXPECT_EQ(user->stats.boss_kills, 2u);
  EXPECT_EQ(user->lastLoginTimeMS(), 5000) << "without a later login, it is the time of the registration";
  EXPECT_THAT(user->chatBanlist(), ElementsAre("a", "b"));
  EXPECT_EQ(user->clanTag, "WOLVES");

  login({{"clan_tag", ""}});
  EXPECT_EQ(user->clanTag, "") << "even an empty tag counts as set";
}

// `login` only reads what all players' records contain. `extractFlags` is called in addition for the player
// who logs in.
TEST_F(Player, flagsAreOnlyReadForTheOwnLogin) {
  // Bits 0 and 1 are the cohort, bit 2 marks donators, and bits 6 and 7 are the purchase power.
  constexpr std::uint32_t cohort = 1, donator = 1 << 2, purchasePower = 3;
  const Record record = {{"flags", purchasePower << 6 | donator | cohort}};

  login(record);
  EXPECT_FALSE(user->isDonator()) << "other players' flags aren't read";

  user->extractFlags(record);
  EXPECT_TRUE(user->isDonator());
  EXPECT_EQ(user->cohort(), cohort);
  EXPECT_EQ(user->purchasePowerTier(), purchasePower);
}

TEST_F(Player, cardsAreReadFromTheRecord) {
  // N: amount, L: level, S: unlocked skill, M: additional copies allowed in a deck
  loginWithItems(R"({"c_red_pirate": {"N": 1, "L": 3, "S": 1, "M": 2},
                     "d_red_arrow": {"N": 1, "L": 2},
                     "sp_red_smash": {"N": 4},
                     "sp_blue_clone": {"N": 1, "L": 1}})");

  // Each level adds 1 to the pirate's corners, which are 5, 1, 0 and 1. A corner of 0 stays 0.
  const auto& pirate = ownedCard<InventoryUnitCard>("c_red_pirate");
  EXPECT_THAT(pirate.corners_grind, ElementsAre(3, 3, 0, 3)) << "what three levels add";
  EXPECT_EQ(pirate.cornersPower(), 8u + 4u + 0u + 4u);
  EXPECT_EQ(pirate.rankValue(), 2 * (8 * 8 + 4 * 4 + 4 * 4))
      << "the sum of the corners' squares, which the unlocked skill should double";
  EXPECT_EQ(pirate.limit_bonus, 2u);

  constexpr std::uint32_t arrowPower = 1, arrowLevel = 2;
  EXPECT_EQ(ownedCard<InventorySpellCard>("d_red_arrow").power(), arrowPower + arrowLevel);
  EXPECT_EQ(ownedCard<InventorySpecialCard>("sp_red_smash").amount, 4u);
  EXPECT_TRUE(ownedCard<InventorySpecialCard>("sp_blue_clone").black)
      << "a special card with a level is black";
}

TEST_F(Player, unknownItemsInTheRecordAreLoggedAndSkipped) {
  std::string logged;
  log.sink = [&](const std::string& line) { logged += line; };
  loginWithItems(R"({"c_new_card": {"N": 1}, "sp_red_smash": {"N": 1}})");
  EXPECT_THAT(logged, HasSubstr("unknown item 'c_new_card'"));
  EXPECT_TRUE(user->inventoryCard("sp_red_smash")) << "the other items should be read";
}

TEST_F(Player, portalSealsAndTrophiesAreReadFromTheRecord) {
  // N: amount, c: size of a trophy chest
  loginWithItems(R"({"seal2": {"N": 3}, "tr_1": {"N": 1, "c": "BIG"}})");
  EXPECT_EQ(user->getPortalSealProgress(/*seal=*/1), 3u) << "seals are counted from 0, so this is seal2";
  EXPECT_TRUE(user->hasTrophiesReadyToOpen()) << "the chest tr_1 has no time to wait for";
}

TEST_F(Player, mineIsReadFromTheRecord) {
  // N: amount, L: level, T: time at which the load is ready
  loginWithItems(R"({"bld_goldmine": {"N": 1, "L": 1, "T": 0}})");
  auto* mine = dynamic_cast<InventoryBuildingMine*>(user->inventoryBuilding("bld_goldmine"));
  ASSERT_TRUE(mine);
  EXPECT_TRUE(mine->canCollectResources()) << "the load is ready";
  constexpr std::size_t levelsOfMines = 2, slotsPerLevel = 5;
  EXPECT_EQ(mine->slots.size(), levelsOfMines * slotsPerLevel)
      << "a mine has slots for all levels that mines can reach";
}

// A text describes who works in the slots of a mine: "m" is a miner, "-" an empty slot, and "vera" a friend.
TEST_F(Player, minersAndFriendsOccupySlotsOfAMine) {
  loginWithItems(R"({"bld_goldmine": {"N": 1, "T": 0}})");  // N: amount, T: time at which the load is ready
  auto* mine = dynamic_cast<InventoryBuildingMine*>(user->inventoryBuilding("bld_goldmine"));
  ASSERT_TRUE(mine);
  const std::size_t numSlots = mine->slots.size();

  const std::string moreSlotsThanAMineHas(40, ';');  // these have no text, so they are also empty
  mine->deserialize("m;-;vera;" + moreSlotsThanAMineHas);
  EXPECT_EQ(mine->slots.size(), numSlots) << "surplus slots are ignored";
  EXPECT_EQ(mine->slots[2], "vera");
  EXPECT_EQ(mine->occupied_slots(), 2u);
  EXPECT_EQ(user->assignedMiners(), 1u) << "a friend is no miner";
}

TEST_F(Player, upgradeOfABuildingEndsAfterTheTimeInTheRecord) {
  // N: amount, L: level, U: end of the upgrade, T: time at which a mine's load is ready
  loginWithItems(R"({"bld_smith": {"N": 1, "L": 1, "U": 100010},
                     "bld_goldmine": {"N": 1, "L": 1, "U": 100010, "T": 0}})");
  const double upgradeEnd = 100010;

  clock.setGametime(upgradeEnd);
  EXPECT_TRUE(user->inventoryBuilding("bld_smith")->upgrading())
      << "the time of the end belongs to the upgrade";
  clock.setGametime(upgradeEnd + 1);
  EXPECT_EQ(user->inventoryBuilding("bld_smith")->level(), 1u + 1u);
  EXPECT_EQ(user->inventoryBuilding("bld_goldmine")->level(), 1u + 1u) << "mines should be upgraded, too";
}

TEST_F(Player, errorNamesTheFaultyFieldOfTheRecord) {
  const struct {
    const char *fault, *record, *expectedError;
  } cases[] = {
      {"an owned card has the amount 0", R"({"inv_items": {"items": {"sp_red_smash": {"N": 0}}}})",
       "user, inv_items, sp_red_smash: "},
      {"the card's entry is a number", R"({"inv_items": {"items": {"c_red_pirate": 5}}})",
       "user, inv_items, c_red_pirate: "},
      {"the items are a list", R"({"inv_items": {"items": []}})", "user, inv_items: "},
      {"the inventory is a text", R"({"inv_items": "none"})", "user, inv_items: "},
      {"the card in the deck has no number", R"({"deck2": "c_red_pirate"})", "user, deck2: "},
      {"there are only the decks 0 to 2", R"({"curr_deck_preset": 3})", "user, curr_deck_preset: "},
      {"there are only the leagues 0 to 4", R"({"league": 5})", "user, league: "},
      {"the number of runes is a list", R"({"runes": []})", "user: runes: "},
      {"a statistic is a list", R"({"stats": {"duels_played": []}})", "user, stats: duels_played"},
  };
  for (const auto& [fault, record, expectedError] : cases) {
    EXPECT_THAT([&] { login(runtime::parse(record)); },
                testing::ThrowsMessage<std::runtime_error>(HasSubstr(expectedError)))
        << fault;
  }
}

// The server's answers contain new totals. `adjust` compares them with the old ones.
TEST_F(Player, onlyGrowingTotalsCountAsEarned) {
  login({{"free_soft_currency", 30}, {"paid_soft_currency", 50}, {"scrolls", 10}});

  user->adjustSoftCurrency(60);
  user->adjustScrolls(5);
  EXPECT_THAT(news.reports, IsEmpty()) << "both totals have fallen";

  user->adjustSoftCurrency(60 + 40);
  user->adjustScrolls(5 + 4);
  user->adjustChestkeys(2);
  EXPECT_THAT(news.reports, ElementsAre("coins 40", "scrolls 4")) << "chest keys aren't reported";
  EXPECT_EQ(user->stats.softcurrency_earned, 40u);
  EXPECT_EQ(user->stats.chestkeys_earned, 2u);
}

TEST_F(Player, balanceStaysBetweenZeroAndTheHighestNumber) {
  login({{"free_soft_currency", 50}, {"paid_soft_currency", 50}});
  user->decreaseSoftCurrency(60);
  user->increaseFreeSoftCurrency(1);
  EXPECT_EQ(user->softCurrency(), 100u - 60u + 1u);

  user->decreaseSoftCurrency(1000);
  EXPECT_EQ(user->softCurrency(), 0u) << "the player had fewer than 1000 coins";

  constexpr std::uint32_t fourBillion = 4'000'000'000;
  user->adjustSoftCurrency(/*total=*/fourBillion);
  EXPECT_EQ(user->softCurrency(), fourBillion);
  user->increaseFreeSoftCurrency(fourBillion);
  EXPECT_EQ(user->softCurrency(), ~0u) << "the sum is too large for the balance";
}

TEST_F(Player, buyingEmeraldsMakesThePlayerADonator) {
  login(Record::object());
  user->increasePaidHardCurrency(1);
  EXPECT_TRUE(user->isDonator());
}

TEST_F(Player, balanceIsFoundByTheNumberOfItsCurrency) {
  login(Record::object());
  user->increasePaidHardCurrency(7);

  constexpr std::uint32_t numberOfEmeralds = 1, unknownNumber = 5;
  EXPECT_EQ(user->getCurrency(numberOfEmeralds), 7u);
  EXPECT_THROW(user->getCurrency(unknownNumber), runtime::AssertionError);
}

TEST_F(Player, pendingHonorIsRoundedDown) {
  login({{"pending_honor_x100", 1999}});  // 19.99 honor
  EXPECT_EQ(user->pendingHonor(), 19u);
}

TEST_F(Player, newLeaguesAndRatingsAreReported) {
  login(Record::object());
  constexpr std::uint32_t firstLeague = 0, thirdLeague = 2;
  user->adjustLeague(firstLeague);
  user->adjustLeague(thirdLeague);
  user->adjustRating(1200);
  EXPECT_THAT(news.reports, ElementsAre("league 2", "rating 1200 in league 2"))
      << "entering the first league isn't reported";
}

TEST_F(Player, rankAndVipIncreaseGains) {
  constexpr std::uint32_t rank = 2;
  session.server_vars.military_rank_softcurrency_mod[rank] = 10;  // percent
  login({{"inv_items", {{"items", {{"mrank", {{"N", rank}}}}}}}});
  EXPECT_EQ(user->modifySoftCurrencyGain(101), 101 + 10) << "the rank should add 10%, rounded down";

  startVip();
  EXPECT_EQ(user->modifySoftCurrencyGain(101), 111 + 55) << "VIP should add half of that, rounded down";
  EXPECT_EQ(user->modifySoftCurrencyGain(-5), -5) << "losses should stay the same";
}

TEST_F(Player, explorationPointsRegenerateUpToACap) {
  constexpr int secondsPerPoint = 600;
  session.server_vars.EXPLORATION_POINTS_CAP = 10;
  session.server_vars.EXPLORATION_POINTS_REGEN_SEC = secondsPerPoint;
  login({{"expts_extra", 2}});
  EXPECT_EQ(user->explorationPoints(), 10u + 2u) << "extra points are added to the full ones";
  EXPECT_FALSE(user->nextExplorationPointRegenTime()) << "nothing regenerates while the points are full";

  user->consumeExplorationPoints(5);
  EXPECT_EQ(user->explorationPoints(), 12u - 5u);
  EXPECT_EQ(user->nextExplorationPointRegenTime(), secondsPerPoint);

  clock.advance(secondsPerPoint + 400);
  EXPECT_EQ(user->explorationPoints(), 7u + 1u);
  user->consumeExplorationPoints(1);
  EXPECT_EQ(user->nextExplorationPointRegenTime(), secondsPerPoint - 400) << "the elapsed time isn't lost";

  user->consumeExplorationPoints(100);
  EXPECT_EQ(user->explorationPoints(), 0u) << "the player had fewer than 100 points";
}

TEST_F(Player, vipDoublesTheCapOfExplorationPoints) {
  constexpr int cap = 10, secondsPerPoint = 600;
  session.server_vars.EXPLORATION_POINTS_CAP = cap;
  session.server_vars.EXPLORATION_POINTS_REGEN_SEC = secondsPerPoint;
  session.server_vars.vip_params.cap_mult = 2;
  login(Record::object());
  user->consumeExplorationPoints(cap);

  startVip(/*seconds=*/15 * secondsPerPoint);
  clock.advance(15 * secondsPerPoint);
  EXPECT_EQ(user->explorationPoints(), 15u);
  clock.advance(1);
  EXPECT_EQ(user->explorationPoints(), 10u) << "VIP has ended, so points above the usual cap are lost";
}

TEST_F(Player, explorationPointsReturnAtOnceIfTheyNeedNoTime) {
  session.server_vars.EXPLORATION_POINTS_CAP = 10;
  session.server_vars.EXPLORATION_POINTS_REGEN_SEC = 0;
  login(Record::object());
  user->consumeExplorationPoints(3);
  EXPECT_EQ(user->explorationPoints(), 10u);
}

// The first call of `vipEndsTime` adds the bonus days to the end of VIP, which has already passed here.
TEST_F(Player, bonusDaysExtendVipOnce) {
  login({{"vip_bonus_days", 3}});
  const double vipEnd = clock.now() - 10;
  user->adjustVipStatus(vipEnd);
  EXPECT_TRUE(user->vipAccountActive()) << "the bonus days count even before `vipEndsTime` is called";
  EXPECT_EQ(user->vipEndsTime(), vipEnd + 3 * day);
  EXPECT_EQ(user->vipBonusDays(), 0u) << "they have been added";

  clock.advance(4 * day);
  EXPECT_FALSE(user->vipAccountActive()) << "the three bonus days shouldn't be added again";
}

TEST_F(Player, vipIsOverOnceTheBonusDaysHaveAlsoPassed) {
  login({{"vip_bonus_days", 3}});
  user->adjustVipStatus(/*end_time=*/clock.now() - 4 * day);
  EXPECT_FALSE(user->vipAccountActive());
}

TEST_F(Player, raidAttemptsRenewAfterTheLastOneIsUsed) {
  session.server_vars.RAID_MAX_TRIALS = 5;
  session.server_vars.RAID_RENEWAL_PERIOD = 60;  // minutes
  login({{"raid_trials", 2}});

  user->consumeRaidTrial();
  EXPECT_EQ(user->raidRenewalEndTime(), 0) << "no renewal is pending while an attempt is left";
  user->consumeRaidTrial();
  EXPECT_EQ(user->raidRenewalEndTime(), clock.now() + hour);
  EXPECT_THROW(user->consumeRaidTrial(), runtime::AssertionError) << "no attempt is left";

  clock.advance(hour);
  EXPECT_EQ(user->raidTrials(), 0u) << "raidTrials doesn't renew the attempts";
  EXPECT_TRUE(user->raidPossible()) << "raidPossible renews them";
  EXPECT_EQ(user->raidTrials(), 5u);
}

// The server refunds the attempt of an interrupted raid. If it was the last one, the player is still waiting.
TEST_F(Player, refundedRaidAttemptCanBeUsedWithoutProlongingTheWaitForTheOthers) {
  const double renewalTime = clock.now() + hour;
  login({{"raid_trials", 1}, {"raid_trials_reset_ms", renewalTime * 1000}});
  EXPECT_TRUE(user->raidPossible());

  clock.advance(hour / 2);
  user->consumeRaidTrial();
  EXPECT_EQ(user->raidRenewalEndTime(), renewalTime);
}

// The portal's white seal consists of four shards.
TEST_F(Player, whitePortalSealRegeneratesShardByShard) {
  constexpr int secondsPerShard = 100;
  session.server_vars.PORTAL_SHARD_REGEN_PERIOD = secondsPerShard;
  login(Record::object());
  EXPECT_TRUE(user->whitePortalSealReady()) << "new players have the whole seal";

  user->consumeWhitePortalSeal();
  clock.advance(1.5 * secondsPerShard);
  EXPECT_EQ(user->regeneratedPortalShards(), 1u);
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 0.5 * secondsPerShard) << "seconds until the second shard";

  clock.advance(3 * secondsPerShard);
  EXPECT_TRUE(user->whitePortalSealReady());
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 0.5 * secondsPerShard)
      << "the timer runs on, although the seal has all its shards";
}

TEST_F(Player, whitePortalSealCanBeRestoredAtOnce) {
  session.server_vars.PORTAL_SHARD_REGEN_PERIOD = 100;  // seconds
  login(Record::object());
  user->consumeWhitePortalSeal();
  EXPECT_FALSE(user->whitePortalSealReady());

  user->speedupWhitePortalSeal();
  EXPECT_TRUE(user->whitePortalSealReady());
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 0) << "there is nothing to wait for";
}

TEST_F(Player, weeklyEventCannotBePlayedDuringItsCooldown) {
  login(Record::object());
  EXPECT_TRUE(user->weeklyEventAttemptAllowed());
  user->resetWeeklyEventCooldown(/*end_time=*/clock.now());
  EXPECT_FALSE(user->weeklyEventAttemptAllowed()) << "the cooldown includes the moment of its end";
}

TEST_F(Player, weeklyEventCanBePlayedUntilItsCardsAreWon) {
  login(Record::object());
  EXPECT_TRUE(user->canParticipateInEvent("GOBLINS"));
  EXPECT_FALSE(user->canParticipateInEvent("ELVES")) << "there is no such event";

  for (const std::string& id : items.goblin_cards) user->putInventoryUnitCard(unit(id.c_str()));
  EXPECT_FALSE(user->canParticipateInEvent("GOBLINS")) << "the player has all cards of the event";
}

// `appendConquestCardShards` returns the card's shards, or null if there are enough of them for the card.
TEST_F(Player, enoughShardsUnlockTheirCard) {
  session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED = 10;
  login(Record::object());

  const InventoryItem* incompleteShards = user->appendConquestCardShards("c_red_scorpio", 8);
  EXPECT_EQ(incompleteShards->amount, 8u);

  incompleteShards = user->appendConquestCardShards("c_red_scorpio", 5);
  EXPECT_EQ(incompleteShards, nullptr);
  EXPECT_EQ(ownedCard<InventoryUnitCard>("c_red_scorpio").fused_skill_level, 1u)
      << "the new card's skill should be unlocked";
  EXPECT_EQ(user->inventoryGenericItem("shrd_scorpio")->amount, 8u + 5u)
      << "the card doesn't use up its shards";

  EXPECT_THROW(user->appendConquestCardShards("c_red_scorpio", 1), runtime::AssertionError)
      << "the player has the card already";
}

// serializeDeckPresetsDelta returns what the next request has to save: the decks that have changed since the
// last save that the server confirmed, and the index of the current deck if that has changed.
TEST_F(Player, failedSaveLosesNoDeck) {
  login({{"deck1", "c_red_musketer:5"}, {"curr_deck_preset", 0}});
  EXPECT_TRUE(user->serializeDeckPresetsDelta().is_null()) << "nothing has changed yet";

  user->currentDeck().setCardsNumber("c_red_monk", 2);
  const Record failedSave = user->serializeDeckPresetsDelta();
  EXPECT_EQ(failedSave, Record({{"deck_preset1", "c_red_monk:2;c_red_musketer:5"}}));

  // The first deck wasn't saved, so it is sent again, together with the changes of the second one.
  user->switchCurrentDeck(1);
  user->currentDeck().setCardsNumber("d_red_arrow", 1);
  const Record secondSave = user->serializeDeckPresetsDelta();
  EXPECT_EQ(secondSave, Record({{"deck_preset1", "c_red_monk:2;c_red_musketer:5"},
                                {"deck_preset2", "d_red_arrow:1"},
                                {"curr_deck_preset", 1}}));

  // The player changes the second deck again before the server confirms the second save.
  user->currentDeck().setCardsNumber("d_red_arrow", 3);
  user->markDecksSaved(secondSave);
  EXPECT_EQ(user->serializeDeckPresetsDelta(), Record({{"deck_preset2", "d_red_arrow:3"}}));

  EXPECT_THROW(user->switchCurrentDeck(3), runtime::AssertionError) << "there are only the decks 0 to 2";
}

TEST_F(Player, usingTheLastCopyOfASpecialCardRemovesItFromTheDecks) {
  login({{"deck1", "sp_red_smash:1;c_red_monk:1"}});
  giveSpecialCards("sp_red_smash", 2);

  bool isCopyLeft = user->decreaseCardAmount("sp_red_smash");
  EXPECT_TRUE(isCopyLeft);
  isCopyLeft = user->decreaseCardAmount("sp_red_smash");
  EXPECT_FALSE(isCopyLeft);
  EXPECT_EQ(user->serializeDeckPresetsDelta(),
            Record({{"deck_preset1", "c_red_monk:1"}, {"deck_preset2", ""}, {"deck_preset3", ""}}))
      << "all decks should be saved without the card";

  EXPECT_THROW(user->decreaseCardAmount("sp_red_smash"), runtime::AssertionError) << "no copy is left";
}

// A black card isn't used up, so a single one is enough.
TEST_F(Player, blackCardReplacesAllCopiesOfASpecialCard) {
  login(Record::object());
  giveSpecialCards("sp_red_smash", 4);
  const auto& smash = ownedCard<InventorySpecialCard>("sp_red_smash");
  EXPECT_EQ(smash.amount, 4u);

  user->putInventorySpecialCard(special("sp_red_smash"), /*is_black=*/true);
  EXPECT_EQ(smash.amount, 1u);
}

// The recipe of the exorcist takes a musketeer, which every player has, and one special card.
TEST_F(Player, recipesNeedTheirCardsAndALab) {
  session.server_vars.fusing_recipes = {{"c_red_exorcist", {"c_red_musketer", "sp_red_smash"}}};
  login(Record::object());
  giveSpecialCards("sp_red_smash", 1);
  EXPECT_FALSE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items)) << "fusing needs a laboratory";

  buildLaboratory();
  EXPECT_TRUE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_exorcist")));
  EXPECT_TRUE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items));

  user->putInventoryUnitCard(unit("c_red_exorcist"));
  EXPECT_FALSE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items))
      << "the player has the exorcist already";
}

// The cerberus is the result of a second fusion. That takes three times as many special cards, and players
// have to find the recipe.
TEST_F(Player, recipesOfSecondFusionsHaveToBeFound) {
  session.server_vars.fusing_recipes = {{"c_red_cerberus", {"c_red_musketer", "sp_red_smash"}}};
  session.server_vars.FUSE2_RESOURCES_MOD = 3;
  login(Record::object());
  buildLaboratory();
  giveSpecialCards("sp_red_smash", 2);
  EXPECT_FALSE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_cerberus")))
      << "it takes three special cards";

  giveSpecialCards("sp_red_smash", 1);
  EXPECT_TRUE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_cerberus")))
      << "the player has the cards and the laboratory";
  EXPECT_FALSE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items))
      << "the player doesn't know the recipe yet";
  user->appendFuse2Recipe("c_red_cerberus");
  EXPECT_TRUE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items));
}

// The pirate has tier 2, and is fused from the duelist, which every player has. Levels are counted from 0.
TEST_F(Player, recipesOfHigherTiersNeedABetterLabAndAnUpgradedCard) {
  session.server_vars.fusing_recipes = {{"c_red_pirate", {"c_red_duelist", "sp_red_smash"}}};
  login(Record::object());
  giveSpecialCards("sp_red_smash", 2);  // one for each tier
  const auto recipe = fuseRecipe(*user, session.server_vars, unit("c_red_pirate"));
  EXPECT_EQ(recipe->lab_level, 1u) << "the level that the laboratory needs";
  EXPECT_EQ(recipe->base_level, 1u) << "the level that the duelist needs";

  buildLaboratory();
  user->inventoryCard("c_red_duelist")->setLevel(1);
  EXPECT_FALSE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_pirate")))
      << "the laboratory has level 0";
  user->inventoryBuilding("bld_alchemylab")->setLevel(1);
  EXPECT_TRUE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_pirate")));
  EXPECT_FALSE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items))
      << "the lowest league only allows cards of tier 1";
  user->adjustLeague(1);
  EXPECT_TRUE(hasAnyFuseRecipesApplicable(*user, session.server_vars, items));
  user->inventoryCard("c_red_duelist")->setLevel(0);
  EXPECT_FALSE(fuseRecipeApplicable(*user, session.server_vars, unit("c_red_pirate")))
      << "the duelist has level 0";

  EXPECT_FALSE(fuseRecipe(*user, session.server_vars, unit("c_red_duelist")))
      << "the duelist isn't made by fusing";
}

TEST_F(Player, achievementWaitsUntilItsRewardIsReceived) {
  constexpr int duelistMedal = 13;  // the bit of the second achievement for duels
  login({{"achievements", 1 << duelistMedal}});
  EXPECT_TRUE(user->hasUnreceivedAchievements());

  user->addItem("ar4_0", 1);  // the medal's reward
  EXPECT_FALSE(user->hasUnreceivedAchievements());
}

TEST_F(Player, completedTutorialStageIsRemembered) {
  login(Record::object());
  EXPECT_FALSE(user->tutorialStagePassed("tut_fd"));
  user->tutorialStageComplete("tut_fd");
  EXPECT_TRUE(user->tutorialStagePassed("tut_fd"));
}

// A unit has a number in each of its four corners. It adds their sum to the power, once for each copy that a
// deck can contain. Each level adds 1 to the corners that aren't 0.
TEST_F(Player, upgradedCardsOfAdmittedTiersRaiseTheClanWarPower) {
  constexpr std::uint32_t secondLeague = 1;  // admits the tiers 1 and 2
  login({{"league", secondLeague}});
  const auto oldPowers = user->evalClanWarPowers();  // of units, spells and weapons

  user->inventoryCard("c_red_monk")->setLevel(4);
  EXPECT_EQ(user->evalClanWarPowers(), oldPowers) << "the monk has tier 3, which the league doesn't admit";

  constexpr std::uint32_t level = 4, musketeersInADeck = 5;
  user->inventoryCard("c_red_musketer")->setLevel(level);
  constexpr std::size_t units = 0;
  EXPECT_EQ(user->evalClanWarPowers()[units], oldPowers[units] + level * musketeersInADeck)
      << "the musketeer has a single corner that isn't 0";
}

// Ids begin with "c_" for units, "d_" for spells, "w_" for weapons, and "sp_" for special cards.
TEST_F(Player, deckCountsItsCards) {
  DeckPreset deck(items);
  deck.reinit("c_red_pirate:1");  // is replaced by the next cards
  deck.reinit("c_red_musketer:5;c_blue_sprite:15;d_red_arrow:8;w_red_hatchet:4;sp_red_smash:1");
  EXPECT_TRUE(deck.complete()) << "a deck needs 20 units, and 12 spells and weapons";
  EXPECT_FALSE(deck.altered()) << "the cards of `reinit` count as saved";

  // `deserialize` only changes the cards that it mentions. A number that can't be read is 0.
  deck.deserialize("c_red_monk:2;w_red_hatchet:0;d_red_arrow:x");
  EXPECT_EQ(deck.unit_cards_num(), 20u + 2u);
  EXPECT_THAT(deck.allSupportCardIds(), IsEmpty()) << "there should be no spells and weapons left";
}

TEST_F(Player, deckRejectsMalformedTextsAndUnknownCards) {
  DeckPreset deck(items);
  deck.reinit("c_red_musketer:5");
  EXPECT_THROW(deck.reinit("c_red_monk:2;"), runtime::AssertionError) << "there is no card behind the ;";
  EXPECT_EQ(deck.unit_cards_num(), 5u) << "the deck stays unchanged";

  deck.appendCard("c_nobody", 1);
  EXPECT_THROW(deck.unit_cards_num(), runtime::AssertionError) << "there is no card c_nobody";
}

// A battle gets the deck's cards in four sections, and what the levels of upgraded cards add to their values:
// 1 for each level. A unit has a value for each corner, other cards only have one.
TEST_F(Player, battleGetsTheDecksCardsAndTheirUpgrades) {
  DeckPreset deck(items);
  deck.reinit("c_red_pirate:2;w_red_hatchet:4;sp_red_smash:1;d_green_stench:1");
  const DeckPreset::Cards levels = {{"c_red_pirate", 2}, {"w_red_hatchet", 3}, {"sp_red_smash", 0}};
  const auto [cards, upgrades] = deck.extractGameplayForm(levels);

  constexpr std::size_t units = 0, specials = 2, weapons = 3;  // the sections that are checked here
  EXPECT_EQ(cards[units][0].count, 2);
  EXPECT_THAT(upgrades[units].at("c_red_pirate"), ElementsAre(2, 2, 0, 2))
      << "the pirate's corners are 5, 1, 0 and 1, and a 0 should stay 0";
  EXPECT_THAT(upgrades[weapons].at("w_red_hatchet"), ElementsAre(3, 0, 0, 0));
  EXPECT_EQ(cards[specials].size(), 2u)
      << "the stench, a card that players can't own, is listed with the special cards";
  EXPECT_THAT(upgrades[specials], IsEmpty()) << "these cards have level 0";
}

}  // namespace
}  // namespace lobby
