// Reading a player's record, and changing it by answers, purchases and the passing of time.
#include "lobby_fixture.h"
#include "runtime/text.h"

namespace lobby {
namespace {

class Player : public testing::Test {
 protected:
  Player() {
    clock.setGametime(100000);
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

TEST_F(Player, playerIdsContainAPlatform) {
  EXPECT_TRUE(User::ValidQVUID("gp@123"));
  EXPECT_FALSE(User::ValidQVUID("gp123"));
  EXPECT_EQ(User::UIDFromQVUID("gp@12@3"), "12");
  EXPECT_EQ(User::UIDFromQVUID("gp123"), "");
  EXPECT_EQ(User::LoginPlatformFromQVUID("gp_x@123"), 8u);
  EXPECT_EQ(User::LoginPlatformFromQVUID("zz@1"), ~0u);
}

TEST_F(Player, playerWithAnEmptyRecordStartsWithDefaultItems) {
  login(Record::object());
  EXPECT_EQ(user->cards().size(), 60u);
  EXPECT_THAT(user->inventory(), testing::SizeIs(1));
  EXPECT_EQ(user->inventoryBuilding("bld_castle")->level(), 0u);
  EXPECT_THAT(user->chatBanlist(), IsEmpty());
  EXPECT_FALSE(user->clanTag || user->lastLoginTimeMS() || user->vipAccountActive());
  EXPECT_EQ(user->personalData().name, "?");

  login({{"reg_date", 5000},
         {"chat_banlist", "a;b"},
         {"clan_tag", ""},
         {"flags", 0xC5},
         {"stats", {{"duels_played", 5}, {"boss_kills", 2}, {"dishes_washed", 9}}}});
  EXPECT_EQ(user->stats.duels_played + user->stats.boss_kills, 7u);
  EXPECT_EQ(user->lastLoginTimeMS(), 5000);
  EXPECT_THAT(user->chatBanlist(), ElementsAre("a", "b"));
  EXPECT_EQ(user->clanTag, "");
  EXPECT_FALSE(user->isDonator()) << "only the player's own login has flags";
  user->extractFlags({{"flags", 0xC5}});
  EXPECT_TRUE(user->isDonator());
  EXPECT_EQ(user->cohort(), 1u);
  EXPECT_EQ(user->purchasePowerTier(), 3u);
}

TEST_F(Player, itemsAreReadFromTheRecord) {
  std::string logged;
  log.sink = [&](const std::string& line) { logged += line; };
  const Record owned = runtime::parse(R"({
    "c_red_pirate": {"N": 1, "L": 3, "S": 1, "M": 2}, "d_red_arrow": {"N": 1, "L": 2}, "sp_red_smash": {"N": 4},
    "sp_blue_clone": {"N": 1, "L": 1}, "bld_smith": {"N": 1, "L": 1, "U": 100010}, "tr_1": {"N": 1, "c": "BIG"},
    "bld_goldmine": {"N": 1, "L": 1, "T": 0}, "seal2": {"N": 3}, "c_new_card": {"N": 1}})");
  login({{"inv_items", {{"items", owned}}}});
  EXPECT_THAT(logged, HasSubstr("unknown item 'c_new_card'"));

  const auto* pirate = dynamic_cast<InventoryUnitCard*>(user->inventoryCard("c_red_pirate"));
  EXPECT_THAT(pirate->corners_grind, ElementsAre(3, 3, 0, 3)) << "for the corners 5 1 0 1";
  EXPECT_EQ(pirate->cornersPower(), 16u);
  EXPECT_EQ(pirate->rankValue(), 2 * (64 + 16 + 16));
  EXPECT_EQ(pirate->limit_bonus, 2u);
  EXPECT_EQ(dynamic_cast<InventorySpellCard*>(user->inventoryCard("d_red_arrow"))->power(), 3u);
  EXPECT_TRUE(dynamic_cast<InventorySpecialCard*>(user->inventoryCard("sp_blue_clone"))->black);
  EXPECT_EQ(user->getPortalSealProgress(1), 3u);
  EXPECT_TRUE(user->hasTrophiesReadyToOpen());

  auto* mine = dynamic_cast<InventoryBuildingMine*>(user->inventoryBuilding("bld_goldmine"));
  ASSERT_TRUE(mine);
  EXPECT_TRUE(mine->canCollectResources());
  EXPECT_EQ(mine->slots.size(), 10u);
  mine->deserialize("m;-;vera;" + std::string(40, ';'));
  EXPECT_EQ(mine->slots[2], "vera");
  EXPECT_EQ(mine->occupied_slots(), 2u);
  EXPECT_EQ(user->assignedMiners(), 1u);

  clock.setGametime(100010);
  EXPECT_TRUE(user->inventoryBuilding("bld_smith")->upgrading());
  clock.setGametime(100011);
  EXPECT_EQ(user->inventoryBuilding("bld_smith")->level(), 2u);
}

TEST_F(Player, errorNamesTheFaultyFieldOfTheRecord) {
  const struct {
    const char* data;
    const char* fault;
  } cases[] = {
      {R"({"inv_items": {"items": {"sp_red_smash": {"N": 0}}}})", "user, inv_items, sp_red_smash: "},
      {R"({"inv_items": {"items": {"c_red_pirate": 5}}})", "user, inv_items, c_red_pirate: "},
      {R"({"inv_items": {"items": []}})", "user, inv_items: "},
      {R"({"inv_items": "none"})", "user, inv_items: "},
      {R"({"deck2": "c_red_pirate"})", "user, deck2: "},
      {R"({"curr_deck_preset": 3})", "user, curr_deck_preset: "},
      {R"({"league": 5})", "user, league: "},
      {R"({"runes": []})", "user: runes: "},
      {R"({"stats": {"duels_played": []}})", "user, stats: duels_played"},
  };
  for (const auto& [data, fault] : cases) {
    EXPECT_THAT([&] { login(runtime::parse(data)); },
                testing::ThrowsMessage<std::runtime_error>(HasSubstr(fault)));
  }
}

TEST_F(Player, changesOfABalanceCountAsEarnedOrSpent) {
  login({{"free_soft_currency", 30},
         {"paid_soft_currency", 50},
         {"scrolls", 10},
         {"pending_honor_x100", 1999}});
  user->adjustSoftCurrency(60);
  user->adjustScrolls(5);
  EXPECT_THAT(news.reports, IsEmpty());
  user->adjustSoftCurrency(100);
  user->adjustScrolls(9);
  user->adjustChestkeys(2);
  EXPECT_THAT(news.reports, ElementsAre("coins 40", "scrolls 4"));
  EXPECT_EQ(user->stats.softcurrency_earned, 40u);
  EXPECT_EQ(user->stats.chestkeys_earned, 2u);
  user->decreaseSoftCurrency(60);
  user->increaseFreeSoftCurrency(1);
  EXPECT_EQ(user->softCurrency(), 41u) << "free coins are spent first";
  user->decreaseSoftCurrency(1000);
  EXPECT_EQ(user->softCurrency(), 0u);

  user->adjustSoftCurrency(4000000000u);
  EXPECT_EQ(user->softCurrency(), 4000000000u) << "a very large gain is still a gain";
  user->increaseFreeSoftCurrency(4000000000u);
  EXPECT_EQ(user->softCurrency(), ~0u);

  user->increasePaidHardCurrency(1);
  EXPECT_TRUE(user->isDonator());
  EXPECT_EQ(user->getCurrency(1), 1u);
  EXPECT_THROW(user->getCurrency(5), runtime::AssertionError);
  EXPECT_EQ(user->pendingHonor(), 19u);

  news.reports.clear();
  user->adjustLeague(0);
  user->adjustLeague(2);
  user->adjustRating(1200);
  EXPECT_THAT(news.reports, ElementsAre("league 2", "rating 1200 in 2"));
}

TEST_F(Player, rankAndVipIncreaseGains) {
  session.server_vars.military_rank_softcurrency_mod[2] = 10;
  login({{"inv_items", {{"items", {{"mrank", {{"N", 2}}}}}}}});
  EXPECT_EQ(user->modifySoftCurrencyGain(101), 111);
  user->adjustVipStatus(100001);
  EXPECT_EQ(user->modifySoftCurrencyGain(101), 166);
  EXPECT_EQ(user->modifySoftCurrencyGain(-5), -5);
}

TEST_F(Player, explorationPointsRegenerate) {
  session.server_vars.EXPLORATION_POINTS_CAP = 10;
  session.server_vars.EXPLORATION_POINTS_REGEN_SEC = 600;
  session.server_vars.vip_params.cap_mult = 2;
  login({{"expts_extra", 2}});
  EXPECT_EQ(user->explorationPoints(), 12u);
  EXPECT_FALSE(user->nextExplorationPointRegenTime());
  user->consumeExplorationPoints(5);
  EXPECT_EQ(user->explorationPoints(), 7u);
  EXPECT_EQ(user->nextExplorationPointRegenTime(), 600);
  clock.advance(1000);
  EXPECT_EQ(user->explorationPoints(), 8u);
  user->consumeExplorationPoints(1);
  EXPECT_EQ(user->nextExplorationPointRegenTime(), 200) << "the elapsed time isn't lost";
  user->consumeExplorationPoints(100);
  EXPECT_EQ(user->explorationPoints(), 0u);

  clock.advance(15 * 600);
  user->adjustVipStatus(clock.now() + 1);
  EXPECT_EQ(user->explorationPoints(), 15u);
  clock.advance(2);
  EXPECT_EQ(user->explorationPoints(), 10u) << "VIP has ended";

  session.server_vars.EXPLORATION_POINTS_REGEN_SEC = 0;
  user->consumeExplorationPoints(3);
  EXPECT_EQ(user->explorationPoints(), 10u) << "points return at once";
}

TEST_F(Player, bonusDaysExtendVipOnce) {
  login({{"vip_bonus_days", 3}});
  user->adjustVipStatus(clock.now() - 10);
  EXPECT_TRUE(user->vipAccountActive()) << "the bonus days count even before vipEndsTime is called";
  EXPECT_EQ(user->vipEndsTime(), clock.now() - 10 + 3 * 86400);
  EXPECT_EQ(user->vipBonusDays(), 0u);
  clock.advance(4 * 86400);
  EXPECT_FALSE(user->vipAccountActive());

  login({{"vip_bonus_days", 3}});
  user->adjustVipStatus(clock.now() - 4 * 86400);
  EXPECT_FALSE(user->vipAccountActive()) << "the bonus days have also passed";
}

TEST_F(Player, raidAttemptsAndPortalSealsRenew) {
  session.server_vars.RAID_MAX_TRIALS = 5;
  session.server_vars.RAID_RENEWAL_PERIOD = 60;
  session.server_vars.PORTAL_SHARD_REGEN_PERIOD = 100;
  login({{"raid_trials", 2}});
  user->consumeRaidTrial();
  EXPECT_EQ(user->raidRenewalEndTime(), 0);
  user->consumeRaidTrial();
  EXPECT_EQ(user->raidRenewalEndTime(), clock.now() + 3600);
  EXPECT_THROW(user->consumeRaidTrial(), runtime::AssertionError);
  clock.advance(3600);
  EXPECT_EQ(user->raidTrials(), 0u);
  EXPECT_TRUE(user->raidPossible());
  EXPECT_EQ(user->raidTrials(), 5u);

  EXPECT_TRUE(user->whitePortalSealReady());
  user->consumeWhitePortalSeal();
  clock.advance(150);
  EXPECT_EQ(user->regeneratedPortalShards(), 1u);
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 50);
  clock.advance(290);
  EXPECT_TRUE(user->whitePortalSealReady());
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 60) << "the timer continues";
  user->speedupWhitePortalSeal();
  EXPECT_EQ(user->whitePortalShardRegenTimer(), 0);
  EXPECT_TRUE(user->whitePortalSealReady());

  EXPECT_TRUE(user->weeklyEventAttemptAllowed());
  user->resetWeeklyEventCooldown(clock.now());
  EXPECT_FALSE(user->weeklyEventAttemptAllowed()) << "the cooldown hasn't passed yet";
  EXPECT_TRUE(user->canParticipateInEvent("GOBLINS"));
  for (const std::string& id : items.goblin_cards) user->putInventoryUnitCard(unit(id.c_str()));
  EXPECT_FALSE(user->canParticipateInEvent("GOBLINS"));
  EXPECT_FALSE(user->canParticipateInEvent("ELVES"));
}

TEST_F(Player, enoughShardsUnlockTheirCard) {
  session.server_vars.CONQUEST_CARD_SHARDS_REQUIRED = 10;
  login(Record::object());
  EXPECT_EQ(user->appendConquestCardShards("c_red_scorpio", 8)->amount, 8u);
  EXPECT_FALSE(user->appendConquestCardShards("c_red_scorpio", 5));
  EXPECT_EQ(user->inventoryGenericItem("shrd_scorpio")->amount, 13u);
  EXPECT_EQ(dynamic_cast<InventoryUnitCard*>(user->inventoryCard("c_red_scorpio"))->fused_skill_level, 1u);
  EXPECT_THROW(user->appendConquestCardShards("c_red_scorpio", 1), runtime::AssertionError);
}

TEST_F(Player, failedSaveLosesNoDeck) {
  login({{"deck1", "c_red_musketer:5"}, {"curr_deck_preset", 0}});
  EXPECT_TRUE(user->serializeDeckPresetsDelta().is_null());
  user->currentDeck().setCardsNumber("c_red_monk", 2);
  const Record first = user->serializeDeckPresetsDelta();
  EXPECT_EQ(first, Record({{"deck_preset1", "c_red_monk:2;c_red_musketer:5"}}));

  user->switchCurrentDeck(1);  // the first save failed, so it is repeated with the next one
  user->currentDeck().setCardsNumber("d_red_arrow", 1);
  const Record second = user->serializeDeckPresetsDelta();
  EXPECT_EQ(second, Record({{"deck_preset1", "c_red_monk:2;c_red_musketer:5"},
                            {"deck_preset2", "d_red_arrow:1"},
                            {"curr_deck_preset", 1}}));
  user->currentDeck().setCardsNumber("d_red_arrow", 3);  // changed before the second save is confirmed
  user->markDecksSaved(second);
  EXPECT_EQ(user->serializeDeckPresetsDelta(), Record({{"deck_preset2", "d_red_arrow:3"}}));
  EXPECT_THROW(user->switchCurrentDeck(3), runtime::AssertionError);
}

TEST_F(Player, usingTheLastCopyOfASpecialCardRemovesItFromTheDecks) {
  login({{"deck1", "sp_red_smash:1;c_red_monk:1"}});
  user->putInventorySpecialCard(special("sp_red_smash"));
  user->putInventorySpecialCard(special("sp_red_smash"));
  EXPECT_TRUE(user->decreaseCardAmount("sp_red_smash"));
  EXPECT_FALSE(user->decreaseCardAmount("sp_red_smash"));
  EXPECT_EQ(user->serializeDeckPresetsDelta(),
            Record({{"deck_preset1", "c_red_monk:1"}, {"deck_preset2", ""}, {"deck_preset3", ""}}));
  EXPECT_THROW(user->decreaseCardAmount("sp_red_smash"), runtime::AssertionError);

  user->putInventorySpecialCard(special("sp_red_smash")).amount = 4;
  EXPECT_EQ(user->putInventorySpecialCard(special("sp_red_smash"), true).amount, 1u)
      << "there is only one black card";
}

TEST_F(Player, recipesNeedTheirCardsAndALab) {
  session.server_vars.fusing_recipes = {{"c_red_exorcist", {"c_red_musketer", "sp_red_smash"}},
                                        {"c_red_cerberus", {"c_red_musketer", "sp_red_smash"}},
                                        {"c_red_pirate", {"c_red_duelist", "sp_red_smash"}}};
  session.server_vars.FUSE2_RESOURCES_MOD = 3;
  login(Record::object());
  auto& smash = user->putInventorySpecialCard(special("sp_red_smash"));
  EXPECT_FALSE(user->hasAnyFuseRecipesApplicable()) << "fusing needs a lab";
  user->putNewInventoryBuilding(*items.find<InventoryBuildingSKU>("bld_alchemylab"));
  EXPECT_TRUE(user->fuseRecipeApplicable(unit("c_red_exorcist")));
  EXPECT_FALSE(user->fuseRecipeApplicable(unit("c_red_cerberus"))) << "it takes three golden cards";

  user->putInventoryUnitCard(unit("c_red_exorcist"));
  smash.amount = 3;
  EXPECT_FALSE(user->hasAnyFuseRecipesApplicable()) << "the other recipe isn't known";
  user->appendFuse2Recipe("c_red_cerberus");
  EXPECT_TRUE(user->hasAnyFuseRecipesApplicable());

  EXPECT_FALSE(user->fuseRecipeApplicable(unit("c_red_pirate"))) << "beyond the lab's tier";
  const auto recipe = user->fuseRecipe(unit("c_red_pirate"));
  EXPECT_EQ(recipe->lab_level, 1u);
  EXPECT_EQ(recipe->base_level, 1u);
  EXPECT_FALSE(user->fuseRecipe(unit("c_red_duelist"))) << "the duelist isn't made by fusing";
  user->inventoryBuilding("bld_alchemylab")->next_upgrade_tier = 1;
  EXPECT_FALSE(user->fuseRecipeApplicable(unit("c_red_pirate"))) << "the duelist has no level yet";
  user->inventoryCard("c_red_duelist")->setLevel(1);
  EXPECT_TRUE(user->fuseRecipeApplicable(unit("c_red_pirate")));
}

TEST_F(Player, achievementsLessonsAndClanWarPowersFollowTheRecord) {
  login({{"achievements", 1 << 13}, {"league", 1}});
  EXPECT_TRUE(user->hasUnreceivedAchievements());
  user->putGenericItem(std::make_unique<InventoryItem>(*items.find("ar4_0")));
  EXPECT_FALSE(user->hasUnreceivedAchievements());

  EXPECT_FALSE(user->tutorialStagePassed("tut_fd"));
  user->tutorialStageComplete("tut_fd");
  EXPECT_TRUE(user->tutorialStagePassed("tut_fd"));

  const auto powers = user->evalClanWarPowers();
  user->inventoryCard("c_red_monk")->setLevel(4);
  EXPECT_EQ(user->evalClanWarPowers(), powers) << "the league doesn't admit its tier";
  user->inventoryCard("c_red_musketer")->setLevel(4);
  EXPECT_EQ(user->evalClanWarPowers()[0], powers[0] + 4 * 5) << "one corner of five copies grew by 4";
}

TEST_F(Player, decksCountTheirCards) {
  DeckPreset deck(items);
  deck.reinit("c_red_musketer:5;c_blue_sprite:15;d_red_arrow:8;w_red_hatchet:4;sp_red_smash:1");
  EXPECT_TRUE(deck.complete() && !deck.altered());
  deck.deserialize("c_red_monk:2;w_red_hatchet:0;d_red_arrow:x");
  EXPECT_EQ(deck.unit_cards_num(), 22u);
  EXPECT_THAT(deck.allSupportCardIds(), IsEmpty());
  EXPECT_THROW(deck.reinit("c_red_monk:2;"), runtime::AssertionError);
  EXPECT_EQ(deck.unit_cards_num(), 22u) << "the deck stays unchanged";
  deck.appendCard("c_nobody", 1);
  EXPECT_THROW(deck.unit_cards_num(), runtime::AssertionError);

  deck.reinit("c_red_pirate:2;w_red_hatchet:4;sp_red_smash:1;d_green_stench:1");
  const auto [counts, grinds] =
      deck.extractGameplayForm({{"c_red_pirate", 2}, {"w_red_hatchet", 3}, {"sp_red_smash", 0}});
  EXPECT_EQ(counts[0][0].count, 2);
  EXPECT_THAT(grinds[0].at("c_red_pirate"), ElementsAre(2, 2, 0, 2));
  EXPECT_EQ(grinds[3].at("w_red_hatchet")[0], 3);
  EXPECT_EQ(counts[2].size(), 2u) << "cards that players can't own are listed with the special cards";
  EXPECT_THAT(grinds[2], IsEmpty());
}

}  // namespace
}  // namespace lobby
