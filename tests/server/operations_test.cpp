#include "server/operations.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "core/game_clock.h"
#include "game_fixture.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/worldmap/places.h"
#include "lobby/worldmap/world_map.h"
#include "platform/static_config.h"
#include "runtime/bytes.h"
#include "runtime/lists.h"

using platform::StaticConfig::GenerateDefaultAvatarUrl, platform::StaticConfig::GetAvatarUrl;
using testing::Contains, testing::HasSubstr, testing::Not;

// Positions in the saved list of a daily quest's values
static constexpr int questProgress = 0, questThreshold = 1;

struct OperationsTest : GameFixture {
  Client& anna = logIn("anna");

  void setEmeralds(int emeralds) {
    editPlayer("anna", [&](Record& player) { player["user"]["free_hard_currency"] = emeralds; });
  }
  void joinClan() {
    editPlayer("anna", [](Record& player) {
      player["user"]["inv_items"]["items"]["bld_clanhall"] = {{"N", 1}, {"L", 0}};
    });
    EXPECT_TRUE(anna.request("clan: join", {{"tag", "Green Oath"}}).contains("clan"));
  }
  // Texts of players must not add lines or control characters to the server's log.
  void expectNoForgedLogLines() {
    for (const std::string& line : serverLog) {
      EXPECT_THAT(line, testing::Not(testing::ContainsRegex("[\x01-\x1F]|\xC2\x9B")))
          << "a forged line in the log";
      EXPECT_LT(line.size(), 2500u);
    }
  }
};

TEST_F(OperationsTest, EachTutorialLessonIsPaidOnce) {
  const auto finish = [&](const char* lesson, int steps) {
    return anna.request("misc: finalize_tutorial", {{"sku_id", lesson}, {"steps_done", steps}});
  };
  constexpr int stepsOfFirstDuel = 15;
  const int coinsPerStep = rules().variables.TUTORIAL_STEP_REWARD;
  // The end of a lesson is rewarded like another step.
  const int coins = savedCoins("anna") + (stepsOfFirstDuel + 1) * coinsPerStep;
  EXPECT_EQ(finish("tut_fd", 1000)["softcurrency"], coins) << "the lesson has fewer steps";
  EXPECT_EQ(finish("tut_fd", stepsOfFirstDuel)["softcurrency"], coins)
      << "another device has already reported it";
  constexpr int skipped = -1;
  EXPECT_EQ(finish("tut_complex", skipped)["softcurrency"], coins) << "a skipped lesson isn't paid";
  EXPECT_TRUE(isRejected(finish("bld_castle", 5))) << "a building is not a lesson";
  EXPECT_EQ(finish("tut_goldmine", -214748366)["softcurrency"], coins) << "an impossible number of steps";
}

TEST_F(OperationsTest, CompletedDailyQuestIsPaidOnce) {
  const auto collect = [&] { return anna.request("misc: consume_quest_reward", {{"id", "daily_duels"}}); };
  EXPECT_TRUE(isRejected(collect())) << "the quest isn't complete";
  constexpr int duelsNeeded = 3, coins = 300, rating = 10;  // as in the rules of this quest
  editPlayer("anna", [&](Record& player) {
    player["session"]["daily_quests"]["daily_duels"][questProgress] = duelsNeeded;
  });
  const Record reward = collect();
  EXPECT_EQ(reward["softcurrency_gain"], coins);
  EXPECT_EQ(reward["rating_gain"], rating);
  EXPECT_TRUE(isRejected(collect())) << "the reward was already collected";

  // Clients add a price, which is empty, if the quests that they show may be outdated, such as when a new day
  // has begun. Then the reward was paid overnight, and any other error would be shown as a failure.
  const Record outdated{{"id", "daily_duels"}, {"__price", Record::object()}};
  EXPECT_EQ(anna.request("misc: consume_quest_reward", outdated)["error"], "other_price");
}

// Days end at 01:00. The player registers at 22:13.
TEST_F(OperationsTest, FirstLoginOfADayBringsNewQuestsAndADailyBonus) {
  const Record newQuests = rules().value("players.new.session.daily_quests");
  // This quest still has a threshold of older rules, which only the next day's quests replace.
  editPlayer("anna", [](Record& player) {
    player["session"]["daily_quests"]["daily_upgrades"][questThreshold] = 30;
  });
  const struct {
    const char* time;
    Milliseconds sinceLastLogin;
    bool isNextDay;
  } logins[] = {{"00:55", 2.7h, false}, {"01:07", 0.2h, true}};
  for (const auto& [time, sinceLastLogin, isNextDay] : logins) {
    editPlayer("anna", [](Record& player) {
      // In older records, the day ends 24 hours after the registration. It must end at 01:00 nevertheless.
      player["session"]["next_day_time_ms"] = 24 * 3600e3;
    });
    skipTime(sinceLastLogin);
    deliverMessages();
    EXPECT_TRUE(logIn("anna").isLoggedIn);
    EXPECT_EQ(savedPlayer("anna")["session"]["daily_quests"] == newQuests, isNextDay) << "login at " << time;
  }
  constexpr int firstBonus = 0;
  EXPECT_EQ(savedPlayer("anna")["session"]["dailybonus_slot"], firstBonus);
}

TEST_F(OperationsTest, UncollectedQuestRewardsArePaidTheNextDay) {
  constexpr int collected = lobby::DailyQuest::CONSUMED;
  editPlayer("anna", [&](Record& player) {
    for (const auto& [quest, progress] :
         {std::pair("daily_duels", 3),  // complete, so it is paid
          {"daily_duel_victories", 2},  // complete, and paid after the duels, which have hidden it
          {"daily_boss_fights", 1},     // one of two, so it isn't paid
          {"daily_raids", 3},           // complete, but not paid, since the quest for bosses hides it
          {"daily_upgrades", collected}})
      player["session"]["daily_quests"][quest][questProgress] = progress;
  });
  EXPECT_TRUE(isRejected(anna.request("misc: consume_quest_reward", {{"id", "daily_raids"}})))
      << "hidden behind the quest for bosses";
  const Record before = savedUser("anna");
  skipTime(24h);

  // The quest for duels gives coins, the one for victories emeralds, and both give rating, which was 0.
  constexpr int coins = 300, emeralds = 5, rating = 10 + 10;
  for (const char* login : {"first login of the day", "second login: nothing is paid again"}) {
    logIn("anna");
    EXPECT_EQ(savedCoins("anna"), int(before["free_soft_currency"]) + coins) << login;
    EXPECT_EQ(savedEmeralds("anna"), int(before["free_hard_currency"]) + emeralds) << login;
    EXPECT_EQ(savedUser("anna")["rating"], rating) << login;
    EXPECT_EQ(savedUser("anna")["stats"]["quests_done"], 2) << login;
  }
  EXPECT_EQ(savedPlayer("anna")["session"]["daily_quests"], rules().value("players.new.session.daily_quests"))
      << "the new day has new quests";
  const Record letters = savedMail("anna");  // newest first
  EXPECT_EQ(letters[0]["kind"], "DAILY_QUESTS");
  EXPECT_EQ(letters[0]["attachment"],
            Record({{"softcurrency_gain", coins}, {"rating_gain", rating}, {"hardcurrency_gain", emeralds}}));
  EXPECT_NE(letters[1]["kind"], "DAILY_QUESTS") << "the rewards are paid once";
}

// Clients show the achievements in six rows with four columns, and collect the rewards of a row together.
TEST_F(OperationsTest, EachAchievementIsPaidOnce) {
  const auto collect = [&](int row, const Record& columns) {
    return anna.request("misc: collect_achievement_reward", {{"row_index", row}, {"reward_slots", columns}});
  };
  constexpr int firstRow = 0, earnedRow = 3, rowCount = 6;
  constexpr int achievements = 1 << 12 | 1 << 15;  // those in the first two columns of row 3
  editPlayer("anna", [&](Record& player) { player["user"]["achievements"] = achievements; });
  const struct {
    Record columns;
    const char* reason;
  } rejected[] = {{{0, 2}, "the achievement in column 2 isn't earned"},
                  {{0, 0}, "the same one twice"},
                  {{9}, "no such column"},
                  {Record::array(), "nothing to collect"},
                  {nullptr, "nothing to collect"}};
  for (const auto& [columns, reason] : rejected) {
    EXPECT_TRUE(isRejected(collect(earnedRow, columns))) << columns << ": " << reason;
  }
  EXPECT_TRUE(isRejected(collect(firstRow, {0}))) << "not earned";
  EXPECT_TRUE(isRejected(collect(rowCount, {0}))) << "no such row";
  const std::uint32_t emeraldsForEach = rules().variables.ACHIEVEMENT_REWARDS[earnedRow];
  EXPECT_EQ(collect(earnedRow, {0, 1})["hardcurrency_gain"], 2 * emeraldsForEach);
  EXPECT_TRUE(isRejected(collect(earnedRow, {1}))) << "already collected";
}

TEST_F(OperationsTest, DailyBonusIsPaidOnceADayFromTheSecondDay) {
  const auto collect = [&] { return anna.request("misc: collect_dailybonus"); };
  EXPECT_TRUE(isRejected(collect())) << "no bonus on the first day";
  const std::vector<lobby::DailyBonus>& bonuses = rules().variables.dailybonus_tab;
  for (std::uint32_t day = 0; day < bonuses.size(); ++day) {
    // The first login of each day saves which bonus the player can collect.
    editPlayer("anna", [&](Record& player) { player["session"]["dailybonus_slot"] = day; });
    const Record answer = collect();
    const char* const gain = bonuses[day].kind == "SOFTCURRENCY"   ? "softcurrency_gain"
                             : bonuses[day].kind == "HARDCURRENCY" ? "hardcurrency_gain"
                                                                   : "shards_gain";
    EXPECT_EQ(answer[gain], bonuses[day].amount) << "bonus " << day;
    EXPECT_TRUE(isRejected(collect())) << "already collected today";
  }
}

TEST_F(OperationsTest, InvalidDecksAreNotSaved) {
  editPlayer("anna", [](Record& player) {
    Record& items = player["user"]["inv_items"]["items"];
    for (const char* card : {"sp_red_smash", "sp_red_banish", "sp_blue_clone", "sp_blue_mirror"})
      items[card] = {{"N", 4}};
    items["w_red_hatchet"] = {{"N", 1}, {"M", 1}};  // "M": decks can contain one more than the usual four
  });
  const struct {
    const char* deck;  // cards with their number of copies
    bool isAllowed;
    const char* reason;
  } cases[] = {
      {"c_red_musketer:5;w_red_hatchet:1", true, "an incomplete deck can be saved"},
      {"", true, "an empty deck can be saved"},
      {"c_red_musketer:6", false, "more than five copies of a unit"},
      {"w_red_hatchet:5", true, "the usual four copies, and one more"},
      {"w_red_hatchet:6", false, "the usual four copies, and two more"},
      {"c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:5;c_red_duelist:1", false,
       "a card of a higher league, and more than 20 units"},
      {"c_red_musketer:4294967295;c_blue_sprite:1", false,
       "too many copies, although their sum overflows to 0"},
      {"bld_castle:1", false, "a building is not a card"},
      {"sp_red_smash:2", false, "more than one copy of a special card"},
      {"sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1;sp_blue_mirror:1", false,
       "more than three special cards"},
      {"sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1", true, "three special cards are allowed"},
      {"c_red_exorcist:1", false, "the player doesn't own this card"},
      {"c_red_musketer", false, "no number of copies"},
      {"c_red_musketer:-1", false, "a negative number of copies"},
      {"c_red_musketer:1;c_red_musketer:1", false, "the same card twice"},
  };
  constexpr int secondDeck = 1;
  for (const auto& [deck, isAllowed, reason] : cases) {
    const Record answer =
        anna.request("deck.save", {{"deck_preset2", deck}, {"curr_deck_preset", secondDeck}});
    EXPECT_NE(hasFailed(answer), isAllowed) << deck << ": " << reason;
  }
  EXPECT_EQ(savedUser("anna")["deck2"], "sp_blue_clone:1;sp_red_banish:1;sp_red_smash:1")
      << "the last allowed deck, sorted";
  EXPECT_EQ(savedUser("anna")["curr_deck_preset"], secondDeck);
  EXPECT_TRUE(isRejected(anna.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", {"l1_morv_4x4"}}})))
      << "an incomplete deck can't be used in duels";
}

TEST_F(OperationsTest, OthersSeeOnlyCleanNamesAndAllowedPictures) {
  const auto savedData = [&] { return savedPlayer("anna")["session"]["personal_data"]; };
  const std::string tooLong(1000, 'x'), allowedPicture = server->address() + "/images/b.jpg";
  anna.request("personal_data.update",
               {{"name", "Анна" + tooLong}, {"age", 30}, {"avatar_url", allowedPicture}});
  EXPECT_EQ(savedData()["name"], "Анна" + tooLong.substr(0, 40 - 4)) << "names have at most 40 characters";
  EXPECT_EQ(savedData()["avatar_url"], allowedPicture);

  // With "fixate", the player has chosen the name. Without it, the client sends one from a social network.
  anna.request("personal_data.update", {{"name", "Anna"}, {"fixate", true}});
  for (const std::string url :
       {"file:///etc/passwd", "default://../../secret", "javascript:1", tooLong.c_str()}) {
    anna.request("personal_data.update", {{"name", "Somebody"}, {"avatar_url", url}});
    EXPECT_EQ(savedData()["avatar_url"], "?") << "this picture isn't allowed: " << url;
  }
  anna.request("personal_data.update", {{"avatar_url", "default://avatar_1.png"}});
  EXPECT_EQ(savedData()["avatar_url"], "default://avatar_1.png");
  EXPECT_EQ(savedData()["name"], "Anna") << "the player has chosen this name";

  for (const char* invisible :
       {"", " \u00A0", "\u3164", "\u2800\u2800", "\u200D\uFE0F", "\u0301", "\uE000", "\U0001BCA0"}) {
    anna.request("personal_data.update", {{"name", invisible}, {"fixate", true}});
    EXPECT_EQ(savedData()["name"], "Anna") << "the name would be invisible";
  }
  expectNoForgedLogLines();
}

// The texts contain line breaks and control characters, which mustn't forge lines in the log.
TEST_F(OperationsTest, OneSupportRequestIn20HoursIsLogged) {
  const auto askForHelp = [&](const std::string& text) {
    return anna.request("misc: support_ticket", {{"text", text}});
  };
  askForHelp("help\nse@otto may \u009B31m" + std::string(100000, 'x'));
  EXPECT_TRUE(isRejected(askForHelp("Помогите"))) << "too early for another one";
  skipTime(20h);
  for (int i = 0; i < 15; ++i) {  // more than the log allows for a client
    anna.request("misc: client.uncaught_error", {{"error", std::string(2000, 'x')}});
  }
  EXPECT_FALSE(isRejected(askForHelp("Помогите")));
  EXPECT_THAT(serverLog.back(), testing::HasSubstr("\"Помогите\"")) << "support requests have no log limit";
  anna.request("deck.save", {{"deck_preset1", "a\nse@otto has won\x1b[2J"}});
  expectNoForgedLogLines();
}

TEST_F(OperationsTest, DungeonRunIsChargedAndRewardedOnce) {
  EXPECT_TRUE(isRejected(anna.request("misc: enter_dungeon"))) << "only for clan members";
  setEmeralds(500);
  joinClan();
  const Record run = anna.request("misc: enter_dungeon");
  EXPECT_EQ(run["hardcurrency"], 500 - rules().variables.DUNGEON_PRICE);
  skipTime(15s);
  const Record allLoot = {{"boss_defeated", true}, {"mobs_defeated", 10}, {"chest_received", true}};
  const Record loot = anna.request("misc: exit_dungeon", allLoot);
  constexpr int noRoom = -1;  // this run has no boss, or no chest
  EXPECT_EQ(loot.contains("recipe_reward"), run["boss_encounter_room"] != noRoom);
  EXPECT_EQ(loot.contains("chest_reward_type"), run["chest_encounter_room"] != noRoom);
  EXPECT_EQ(loot["mobs_reward"], 10 * rules().number("rules.dungeon.coins_per_mob"));
  EXPECT_TRUE(isRejected(anna.request("misc: exit_dungeon", allLoot))) << "the run is over";
}

TEST_F(OperationsTest, DungeonRunWithoutAnyTimeGivesNoLoot) {
  setEmeralds(100'000);
  joinClan();
  const Record allLoot = {{"boss_defeated", true}, {"mobs_defeated", 10}, {"chest_received", true}};
  for (int i = 0; i < 100; ++i) {
    const Record run = anna.request("misc: enter_dungeon");
    EXPECT_NE(run["boss_encounter_room"], run["chest_encounter_room"])
        << "boss and chest must be in different rooms";
    const Record loot = anna.request("misc: exit_dungeon", allLoot);
    EXPECT_EQ(loot["mobs_reward"], 0) << "no reward without any time in the dungeon";
    EXPECT_FALSE(loot.contains("recipe_reward") || loot.contains("chest_reward_type"));
  }
}

// A client that gets no answer to its entry gives this request up, and can enter again for free. Here, it
// claims this only after the run.
TEST_F(OperationsTest, FinishedDungeonRunCantBeRepeatedForFree) {
  setEmeralds(500);
  joinClan();
  anna.request("misc: enter_dungeon", {{"__once", "entry"}});
  skipTime(1h);
  const Record loot = anna.request("misc: exit_dungeon", {{"mobs_defeated", -1}, {"given_up", {"entry"}}});
  EXPECT_EQ(loot["mobs_reward"], 0) << "a negative number of enemies";
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("dungeon_is_paid"))
      << "otherwise the lobby would offer the next run for free";
  const int emeralds = savedEmeralds("anna");
  EXPECT_TRUE(anna.request("misc: enter_dungeon").contains("boss_encounter_room"));
  EXPECT_EQ(savedEmeralds("anna"), emeralds - rules().variables.DUNGEON_PRICE) << "the next run isn't free";
}

// Each of the portal's trials needs a complete seal. The white seal of the first trial regenerates. The
// others consist of four shards, and a victory gives a shard for the next trial.
TEST_F(OperationsTest, EachPortalTrialUsesUpASeal) {
  constexpr int firstTrial = 0, secondTrial = 1;
  const auto finish = [&](int trial, bool victory) {
    return anna.request("portal: challenge_result",
                        {{"challenge_idx", trial}, {"victory", victory}, {"extra", 0}});
  };
  EXPECT_GT(finish(firstTrial, true)["softcurrency_gain"], 0);
  EXPECT_EQ(savedCopies("anna", "seal2"), 1) << "a shard of the second seal";
  EXPECT_TRUE(isRejected(finish(firstTrial, true))) << "the white seal regenerates slowly";
  setEmeralds(1000);
  const Record completed = anna.request("portal: speedup_white_seal");
  EXPECT_LT(completed["hardcurrency"], 1000) << "completing the seal costs emeralds";
  EXPECT_EQ(anna.request("portal: speedup_white_seal")["hardcurrency"], completed["hardcurrency"])
      << "a complete seal costs nothing";
  EXPECT_FALSE(isRejected(finish(firstTrial, false)));
  EXPECT_TRUE(isRejected(finish(secondTrial, true))) << "one shard is not a complete seal";
  EXPECT_EQ(runtime::toInteger(member(savedUser("anna")["stats"], "portals_completed")), 0)
      << "only the last trial completes the portal";
}

// The last trial is a way with 20 enemies. Its progress is 1 at the start, and 21 if all were beaten.
TEST_F(OperationsTest, RewardOfTheLastPortalTrialDependsOnTheProgress) {
  const auto finishLastTrial = [&](int progress) {
    editPlayer("anna", [](Record& player) { player["user"]["inv_items"]["items"]["seal3"] = {{"N", 5}}; });
    return anna.request("portal: challenge_result",
                        {{"challenge_idx", 2}, {"victory", true}, {"extra", progress}});
  };
  const Record halfway = finishLastTrial(12);
  EXPECT_EQ(savedCopies("anna", "seal3"), 0) << "the seal is used up";
  EXPECT_EQ(savedCopies("anna", halfway["reward_shard_id"]), halfway["reward_shards"]);
  EXPECT_EQ(savedUser("anna")["stats"]["portals_completed"], 1);

  const Record early = finishLastTrial(5);
  EXPECT_LT(early["softcurrency_gain"], halfway["softcurrency_gain"]);
  EXPECT_LT(early["reward_shards"], halfway["reward_shards"]);
  EXPECT_GT(early["reward_shards"], 0);
  const Record complete = finishLastTrial(21);
  EXPECT_FALSE(complete.contains("reward_shards"));
  EXPECT_EQ(savedCopies("anna", complete["reward_card_id"]), 1) << "the whole way gives the complete card";
}

struct RaidOperationsTest : OperationsTest {
  static constexpr bool victory = true, defeat = false;
  const int mostAttempts = rules().variables.RAID_MAX_TRIALS;

  // The three players and bots from which the player can choose a victim. Each has a slot: 0, 1 or 2.
  Record findVictims() { return anna.request("raid: search_candidates")["candidates"]; }
  Record beginRaid(const Record& victim, int slot) {
    return anna.request("raid: choose_opponent", {{"qvuid", victim["qvuid"]}, {"index", slot}});
  }
  // `raid` is the answer to `beginRaid`. Its secret "salt" is needed for the signature of the result.
  Record finishRaid(const Record& raid, bool isVictory) {
    const std::string signature = core::calcSignature({isVictory, /*isDraw=*/false, member(raid, "salt")});
    return anna.request("raid: finish",
                        {{"retreat", false}, {"victory", isVictory}, {"signature", signature}});
  }
  int savedAttempts() { return savedUser("anna")["raid_trials"]; }
  void giveUnitCard(const char* card, int level) {
    editPlayer("anna", [&](Record& player) {
      player["user"]["inv_items"]["items"][card] = {{"N", 1}, {"L", level}};
    });
  }
};

TEST_F(RaidOperationsTest, RaidVictimsArePlayersWithASimilarRatingAndBots) {
  logIn("vera").request("personal_data.update", {{"name", "Vera"}});
  server->game().runTransaction([&] {  // nobody else has such a high rating
    for (const char* player : {"se@anna", "se@vera"}) server->game().player(player).user()["rating"] = 9000;
  });
  const Record victims = findVictims();
  ASSERT_EQ(victims.size(), 3u) << "bots fill the list";
  const auto hasId = [](const char* id) {
    return testing::ResultOf([](const Record& victim) { return victim["qvuid"]; }, id);
  };
  EXPECT_THAT(victims, Contains(hasId("se@vera")));
  EXPECT_THAT(victims, Not(Contains(hasId("se@anna")))) << "players can't raid themselves";
}

// The player chooses one of three victims, in the slots 0 to 2. Each slot has its own reward.
TEST_F(RaidOperationsTest, EachRaidIsPaidOnce) {
  const Record victims = findVictims();
  EXPECT_TRUE(isRejected(beginRaid(victims[1], 0))) << "the wrong slot";

  const Record questUpdate = finishRaid(beginRaid(victims[0], 0), defeat)["quest_update"];
  EXPECT_EQ(questUpdate[0], "daily_raids") << "progress of a hidden quest counts, too";
  EXPECT_EQ(questUpdate[1], 1) << "a lost raid counts, too";

  const int coins = savedCoins("anna");
  const Record raid = beginRaid(victims[1], 1);
  EXPECT_EQ(savedAttempts(), mostAttempts - 2) << "each raid costs an attempt";
  EXPECT_TRUE(isRejected(finishRaid({{"salt", "guessed"}}, victory))) << "a forged signature";
  EXPECT_TRUE(isRejected(finishRaid(raid, victory))) << "too fast for a victory";
  skipTime(15s);
  const Record won = finishRaid(raid, victory);
  EXPECT_EQ(won["softcurrency_gain"], rules().variables.REWARD_RAID[1]) << "the reward of this slot";
  EXPECT_EQ(won["softcurrency"], coins + won["softcurrency_gain"].get<int>());
  EXPECT_EQ(won["quest_update"][1], 2) << "the second raid of the day";
  EXPECT_TRUE(isRejected(finishRaid(raid, victory))) << "paid already";
  EXPECT_EQ(finishRaid(beginRaid(victims[2], 2), defeat)["softcurrency"], won["softcurrency"])
      << "a lost raid isn't paid";
}

// All attempts are restored together: some hours after the last one was used, or earlier for emeralds.
TEST_F(RaidOperationsTest, PriceOfNewRaidAttemptsFallsWithTheRemainingTime) {
  while (!isRejected(beginRaid(findVictims()[0], 0))) continue;
  EXPECT_EQ(savedAttempts(), 0);
  deliverMessages();
  setEmeralds(100);
  const auto wholeWait = rules().variables.RAID_RENEWAL_PERIOD * 1min;
  skipTime(wholeWait / 2);
  Client& newSession = logIn("anna");
  const auto restoreAttempts = [&] { return newSession.request("raid: speedup_renewal"); };

  const int halfPrice = (rules().variables.RAID_TRIAL_SPEEDUP_PRICE + 1) / 2;  // rounded up
  EXPECT_EQ(restoreAttempts()["hardcurrency"], 100 - halfPrice);
  EXPECT_EQ(savedAttempts(), mostAttempts);
  EXPECT_FALSE(savedUser("anna").contains("raid_trials_reset_ms")) << "there is nothing to wait for";
  EXPECT_EQ(restoreAttempts()["hardcurrency"], 100 - halfPrice) << "nothing to pay if no attempt is missing";

  editPlayer("anna", [&](Record& player) {
    player["user"]["raid_trials"] = 0;
    player["user"]["raid_trials_reset_ms"] = 1;  // this time has passed
  });
  EXPECT_EQ(restoreAttempts()["hardcurrency"], 100 - halfPrice) << "the attempts were restored by time";
  EXPECT_EQ(savedAttempts(), mostAttempts);
}

// Bots get the attacker's cards, some of them one level higher.
TEST_F(RaidOperationsTest, RaidedBotsAreAboutAsStrongAsTheAttacker) {
  editPlayer("anna", [](Record& player) {
    player["user"]["rating"] = 1200;
    player["user"]["league"] = 2;
  });
  constexpr int highestLevel = 8;
  giveUnitCard("c_red_exorcist", 2);
  giveUnitCard("c_red_musketer", highestLevel);
  std::size_t improvedCards[3] = {};  // by slot: number of cards above level 0
  for (int i = 0; i < 20; ++i) {
    const Record victims = findVictims();
    for (std::size_t slot = 0; slot < victims.size(); ++slot) {
      const Record& bot = victims[slot];
      const Record& levels = bot["grinds"];  // only of cards above level 0
      EXPECT_EQ(bot["league"], 2);
      EXPECT_NE(GetAvatarUrl(bot["qvuid"].get<std::string>(), bot["avatar"].get<std::string>()),
                GenerateDefaultAvatarUrl("se@anna"))
          << "the bot has the player's picture";
      EXPECT_EQ(bot["units"], Record({"c_red_exorcist"})) << "only fused units, which musketeers aren't";
      EXPECT_EQ(levels["c_red_musketer"], highestLevel);
      const int level = levels["c_red_exorcist"];
      EXPECT_TRUE(level == 2 || level == 3) << level;
      improvedCards[slot] += levels.size();
    }
  }
  EXPECT_LT(improvedCards[0], improvedCards[1]) << "later slots have stronger bots";
  EXPECT_LT(improvedCards[1], improvedCards[2]) << "later slots have stronger bots";
}

TEST_F(RaidOperationsTest, PlayersWhoLoseAllRaidsMeetWeakerBots) {
  constexpr int attackersLevel = 2, slot = 2;  // the last of the three victims
  giveUnitCard("c_red_exorcist", attackersLevel);
  for (int i = 0; i < 6; ++i) {
    editPlayer("anna", [](Record& player) { player["user"]["raid_trials"] = 5; });  // enough attempts
    EXPECT_FALSE(hasFailed(finishRaid(beginRaid(findVictims()[slot], slot), defeat)));
  }
  int weakerBots = 0;
  for (int i = 0; i < 20; ++i) {
    const Record victims = findVictims();
    for (const Record& bot : victims) {
      const int level = bot["grinds"]["c_red_exorcist"];
      EXPECT_LE(level, attackersLevel);
      weakerBots += level < attackersLevel;
    }
  }
  EXPECT_GT(weakerBots, 0);
}

// Players who lose a raid could claim that an answer got lost, to get the attempt back.
TEST_F(RaidOperationsTest, OnlyTwoRaidAttemptsAreRefundedAfterLostAnswers) {
  const Record victim = findVictims()[0];
  std::string lastRequest;
  // Begins a raid, and claims that the answer to the previous request got lost. Returns the attempts left.
  const auto raidAgain = [&](const std::string& requestNumber) {
    clients.back()->request(
        "raid: choose_opponent",
        {{"qvuid", victim["qvuid"]}, {"index", 0}, {"__once", requestNumber}, {"given_up", {lastRequest}}});
    lastRequest = requestNumber;
    return savedAttempts();
  };
  EXPECT_EQ(raidAgain("1"), mostAttempts - 1);
  EXPECT_EQ(raidAgain("2"), mostAttempts - 1) << "the first attempt is refunded";
  EXPECT_EQ(raidAgain("3"), mostAttempts - 1) << "the second attempt is refunded";
  EXPECT_EQ(raidAgain("4"), mostAttempts - 2) << "the third attempt isn't refunded";
  for (int i = 5; i < mostAttempts + 3; ++i) raidAgain(std::to_string(i));
  EXPECT_EQ(savedAttempts(), 0);
  const auto isWarning = [](const std::string& line) {
    return line.find("interrupted more raids") != line.npos;
  };
  EXPECT_EQ(std::ranges::count_if(serverLog, isWarning), 1) << "the log needs only one warning";

  skipTime(rules().variables.RAID_RENEWAL_PERIOD * 1min);  // restores all attempts
  logIn("anna");
  EXPECT_EQ(raidAgain("99"), mostAttempts - 1);
  EXPECT_EQ(raidAgain("100"), mostAttempts - 1) << "the limit starts again when all attempts are restored";
}

TEST_F(RaidOperationsTest, RefundedRaidAttemptEndsTheWaitingTime) {
  const Record victim = findVictims()[0];
  anna.request("raid: choose_opponent", {{"qvuid", victim["qvuid"]}, {"index", 0}, {"__once", "raid"}});
  editPlayer("anna", [](Record& player) {
    player["user"]["raid_trials"] = 0;
    player["user"]["raid_trials_reset_ms"] = 2e9;  // in some weeks
  });
  // The client gives up the request "raid", since it got no answer. This refunds the attempt.
  anna.request("raid: search_candidates", {{"__once", "search"}, {"given_up", {"raid"}}});
  EXPECT_EQ(savedAttempts(), 1);
  EXPECT_FALSE(savedUser("anna").contains("raid_trials_reset_ms"))
      << "no waiting time while attempts are left";
}

// Fields of the world map have numbers in an order in which they can be explored: 0 to 5 are beside the
// castle, the next ones beside these, and so on.
struct WorldMapOperationsTest : OperationsTest {
  using Cell = core::Cell;
  using Changes = std::vector<std::pair<std::size_t, Cell>>;  // field numbers with their new cells
  static constexpr std::size_t besideCastle = 3;              // one of these fields
  enum PaidPoints : std::uint32_t {};                         // exploration points

  static constexpr Cell explored{.state = Cell::STATE_DISCOVERED},
      reachable{.state = Cell::STATE_DISCOVERABLE}, lockedByBoss{.state = Cell::STATE_DISCOVERABLE_LOCKED},
      misty{.state = Cell::STATE_MISTYFOG}, foggy{};

  // An explored cell with something to take, or with a boss to fight
  static constexpr Cell exploredWith(Cell::Encounter encounter, std::uint32_t value) {
    Cell cell = explored;
    cell.content = Cell::CONTENT_ENCOUNTER;
    cell.encounter = encounter;
    cell.encounter_value = value;
    return cell;
  }
  // These are numbers instead of enum values, since saved maps contain them.
  const Cell coins = exploredWith(Cell::ENCOUNTER_RESOURCE, 0),
             emeralds = exploredWith(Cell::ENCOUNTER_RESOURCE, 2),
             bigChest = exploredWith(Cell::ENCOUNTER_CHEST, 2),
             bossWithTome = exploredWith(Cell::ENCOUNTER_BOSS, 2);
  // The cell after the resource or chest was taken, or the boss beaten
  static constexpr Cell consumed(Cell cell) {
    cell.content = 2;  // as in saved maps
    return cell;
  }

  static core::OffsetCoord placeOf(std::size_t field) {
    static const std::vector<core::OffsetCoord> places = [] {
      std::vector<core::OffsetCoord> all{{32, 32}};  // the castle
      for (std::size_t i = 0; i < 1000; ++i) {
        for (const core::OffsetCoord next : lobby::neighborsOf(all[i])) runtime::addOnce(all, next);
      }
      return all;
    }();
    return places.at(field + 1);
  }
  // The form in which cells are sent and saved
  static std::uint32_t packed(std::size_t field, const Cell& cell) {
    return core::CellWord::PackCellWithCoords(cell.storageValue(), placeOf(field).col, placeOf(field).row);
  }

  // One of the player's devices. Each has its own list of the fields that it has changed, and sends the
  // positions in this list, too.
  struct Device {
    Client& client;
    std::vector<std::size_t> changedFields = {};

    std::size_t positionOf(std::size_t field) {
      runtime::addOnce(changedFields, field);
      return std::ranges::find(changedFields, field) - changedFields.begin();
    }
    // Sends changed cells, and the exploration points that the player has used for them. Returns whether the
    // server has accepted this.
    bool report(const Changes& changes, PaidPoints points) {
      return !isRejected(send(changes, {{"expts_used", std::uint32_t{points}}}));
    }
    Record send(const Changes& changes, Record request) {
      std::string queue;
      for (const auto& [field, cell] : changes) {
        queue += (queue.empty() ? "" : ";") + std::to_string(positionOf(field)) + ";" +
                 std::to_string(packed(field, cell));
      }
      request["queue"] = queue;
      return client.request("worldmap: commit_queue", request);
    }
    // Takes what is in this cell, as described by `encounter`, such as {{"encounter_type", "boss"}, ...}.
    Record consume(std::size_t field, const Cell& cell, Record encounter) {
      if (!encounter.contains("index")) encounter["index"] = positionOf(field);
      encounter["cell"] = packed(field, consumed(cell));
      encounter["boss_power"] = 0.5;
      return client.request("worldmap: consume_encounter", encounter);
    }
  };
  Device device{anna};

  void giveManyExplorationPoints() {
    editPlayer("anna", [](Record& player) { player["user"]["expts_extra"] = 100000; });
  }
};

TEST_F(WorldMapOperationsTest, EachExploredFieldCostsAPoint) {
  int exploredFields = 0;
  for (std::size_t field = 0; field < 40; ++field)
    exploredFields += device.report({{field, explored}}, PaidPoints(1));
  EXPECT_EQ(exploredFields, rules().variables.EXPLORATION_POINTS_CAP) << "new players have all points";
}

TEST_F(WorldMapOperationsTest, LateExplorationReportsOfAnotherDeviceAreMerged) {
  constexpr std::size_t tabletsField = 0, phonesField = 1, between = 6, behind = 7;
  // The player explores on a phone, which reports it only after a tablet has reported its own changes.
  Device tablet{anna}, phone{anna};
  EXPECT_TRUE(
      tablet.report({{tabletsField, explored}, {between, lockedByBoss}, {behind, reachable}}, PaidPoints(1)));
  EXPECT_TRUE(phone.report(
      {{phonesField, explored}, {between, reachable}, {behind, misty}, {tabletsField, reachable}},
      PaidPoints(1)));

  std::map<std::uint32_t, std::uint32_t> states;  // by coordinates
  for (const std::uint32_t cell :
       core::CellWord::unpack(runtime::toText(anna.request("worldmap: load")["storage"]))) {
    states[cell & core::CellWord::COORD_BITS_MASK] = Cell::DecodeState(core::CellWord::cell(cell));
  }
  const auto stateOf = [&](std::size_t field) {
    return states.at(core::CellWord::PackCoords(placeOf(field).col, placeOf(field).row));
  };
  EXPECT_EQ(stateOf(tabletsField), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateOf(phonesField), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateOf(between), Cell::STATE_DISCOVERABLE)
      << "reachable on the phone outweighs locked on the tablet";
  EXPECT_EQ(stateOf(behind), Cell::STATE_DISCOVERABLE) << "it doesn't return to the mist";
}

TEST_F(WorldMapOperationsTest, EncounterOfAnExploredFieldCantChange) {
  EXPECT_TRUE(device.report({{besideCastle, coins}}, PaidPoints(1)));
  EXPECT_FALSE(device.report({{besideCastle, emeralds}}, PaidPoints(1))) << "the field contains coins";
}

TEST_F(WorldMapOperationsTest, UnknownResourceIsRejected) {
  constexpr std::uint32_t unknown = 3;  // there are coins, catalysts and emeralds: 0 to 2
  EXPECT_FALSE(
      device.report({{besideCastle, exploredWith(Cell::ENCOUNTER_RESOURCE, unknown)}}, PaidPoints(1)));
}

// Clients report which encounters players have found. Clients that make them up gain little more than they
// could by luck. The limits here are somewhat higher than the server's.
TEST_F(WorldMapOperationsTest, ImplausiblyManyEncountersAreRejected) {
  giveManyExplorationPoints();
  std::size_t field = 0;
  device.report({{field, coins}}, PaidPoints(1));  // an ordinary find
  ++field;
  std::uint32_t foundEmeralds = 0;
  for (int i = 0; i < 500; ++i) {
    if (!device.report({{field, emeralds}}, PaidPoints(1))) continue;
    ++foundEmeralds;
    ++field;
  }
  EXPECT_LT(foundEmeralds, 15u) << "only a few emeralds can be found";

  std::uint32_t foundBosses = 0;
  for (; field <= 110; ++field) {
    bool isBoss = false;
    for (std::uint32_t reward = 0; reward < 4 && !isBoss; ++reward) {
      isBoss = device.report({{field, exploredWith(Cell::ENCOUNTER_BOSS, reward)}}, PaidPoints(1));
    }
    foundBosses += isBoss;
    if (!isBoss) device.report({{field, explored}}, PaidPoints(1));
  }
  EXPECT_LT(foundBosses, 60u) << "the limit is for all bosses, regardless of their rewards";
}

// Fields beside an explored one can become reachable, or locked by a boss, and fields beside these misty. All
// others are foggy.
TEST_F(WorldMapOperationsTest, OnlyReachableFieldsCanBeExplored) {
  constexpr std::size_t first = 0, second = 6, third = 18;  // fields in a row, beginning beside the castle
  constexpr Cell boss = exploredWith(Cell::ENCOUNTER_BOSS, Cell::ENCOUNTERVALUE_BOSS_RUNE);
  constexpr Cell unexploredBoss{.state = Cell::STATE_DISCOVERABLE,
                                .content = Cell::CONTENT_ENCOUNTER,
                                .encounter = Cell::ENCOUNTER_BOSS};
  constexpr Cell secondCastle{.state = Cell::STATE_DISCOVERED,
                              .content = Cell::CONTENT_CASTLE,
                              .encounter = Cell::ENCOUNTER_BOSS};  // so that only the castle is wrong
  struct Case {
    const char* what;
    Changes changes;  // in this order
    PaidPoints points;
    bool isAccepted = false;
  };
  const Case cases[] = {
      {"one after the other",
       {{first, explored}, {second, reachable}, {third, misty}, {second, explored}},
       PaidPoints(2),
       true},
      {"in the wrong order", {{second, explored}, {first, explored}}, PaidPoints(2)},
      {"without enough points", {{first, explored}, {second, explored}}, PaidPoints(1)},
      {"far away", {{third, explored}}, PaidPoints(1)},
      {"reachable beside an unexplored field", {{second, reachable}}, PaidPoints(1)},
      {"locked beside an unexplored field", {{second, lockedByBoss}}, PaidPoints(1)},
      {"mist beside unexplored fields", {{second, misty}, {third, misty}}, PaidPoints(1)},
      {"fog in place of fog", {{second, foggy}}, PaidPoints(1)},
      {"explored twice", {{first, explored}, {first, reachable}, {first, boss}}, PaidPoints(2)},
      {"a find before it is explored", {{first, unexploredBoss}}, PaidPoints(1)},
      {"a dead boss whom nobody has beaten", {{first, consumed(boss)}}, PaidPoints(1)},
      {"a second castle", {{first, secondCastle}}, PaidPoints(1)},
  };
  for (const auto& [what, changes, points, isAccepted] : cases) {
    anna.request("worldmap: reset");
    Device newDevice{anna};
    EXPECT_EQ(newDevice.report(changes, points), isAccepted) << what;
    if (!isAccepted) continue;
    const Record savedMap = savedPlayer("anna")["worldmap"];
    EXPECT_TRUE(newDevice.report(changes, points)) << "a repeated report is accepted";
    EXPECT_EQ(savedPlayer("anna")["worldmap"], savedMap) << "a repeated report changes nothing";
  }
}

// Explores three worlds with the map of the real lobby, and sends each step to the server.
TEST_F(WorldMapOperationsTest, HonestExplorationIsAccepted) {
  giveManyExplorationPoints();
  core::GameClock time;
  time.setGametime(0);
  runtime::PRNG encounterRandom(7), placeRandom(11);
  const auto request = [&](const char* name, const Record& data) {
    server::Game& game = server->game();
    Record answer;
    game.runTransaction([&] { answer = server::findOperation(name)->run({game, "se@anna", data}); });
    return answer;
  };
  lobby::WorldMap::ExtraChances chances{};
  for (std::uint32_t world = 1; world <= 3; ++world) {
    for (bool isUnexploredLeft = true; isUnexploredLeft;) {  // each iteration is another visit to the world
      lobby::WorldMap map(time, encounterRandom, runtime::PRNG(5));
      const std::string savedCells = runtime::toText(member(request("worldmap: load", {}), "storage"));
      map.fillup(world, chances,
                 savedCells.empty() ? std::vector<std::uint32_t>() : core::CellWord::unpack(savedCells));
      const auto reportChanges = [&] {
        if (map.storageQueue().empty()) return;
        const Record changes = {{"queue", map.storageQueueText()},
                                {"expts_used", map.explorationPointsUsed()}};
        ASSERT_NO_THROW(request("worldmap: commit_queue", changes)) << "the server rejects honest changes";
        map.flushStorageQueue();
      };
      // A visit ends after 300 explored cells, or when random places hardly find another one.
      int exploredCells = 0;
      for (int missesInARow = 0; missesInARow < 20000 && exploredCells < 300; ++missesInARow) {
        const int x = static_cast<int>(placeRandom.Exclusive(64)),
                  y = static_cast<int>(placeRandom.Exclusive(64));
        if (!map.discoverTile(x, y)) continue;
        missesInARow = 0;
        map.unlockBossNeighbors(x, y);
        ++exploredCells;
        ASSERT_NO_FATAL_FAILURE(reportChanges());
      }
      chances = map.extraChances();
      isUnexploredLeft = exploredCells > 0;
    }
    request("worldmap: reset", {});
  }
  EXPECT_GT(savedPlayer("anna")["finds"]["fields"], 10000) << "most of the 3 * 64 * 64 cells can be explored";
}

// Players have at most 20 points. One regenerates every ten minutes. The fields 1 to 5 are beside the castle.
TEST_F(WorldMapOperationsTest, ExplorationPointsRegenerateWhileThePlayerExplores) {
  const auto mostPoints = static_cast<std::uint32_t>(rules().variables.EXPLORATION_POINTS_CAP);
  EXPECT_FALSE(device.report({{1, explored}, {2, explored}}, PaidPoints(1)))
      << "two explored cells cost two points";
  EXPECT_FALSE(device.report({{1, explored}}, PaidPoints(1000))) << "more points than there can be";
  EXPECT_TRUE(device.report({{1, explored}, {2, explored}, {3, explored}}, PaidPoints(3)));
  EXPECT_TRUE(device.report({{4, explored}}, PaidPoints(mostPoints - 3))) << "all points are used up now";

  // Players' clocks start at their registration.
  const auto advancePlayersClock = [&](std::chrono::minutes time) {
    editPlayer("anna", [&](Record& player) {
      Record& registered = player["user"]["reg_date"];
      registered = registered.get<double>() - Milliseconds(time).count();
    });
  };
  advancePlayersClock(20 * 10min);  // restores all 20 points
  anna.request("worldmap: load");   // the player begins to explore
  advancePlayersClock(25min);
  EXPECT_FALSE(device.report({{5, explored}}, PaidPoints(mostPoints + 4)));
  EXPECT_TRUE(device.report({{5, explored}}, PaidPoints(mostPoints + 2)))
      << "two points have regenerated meanwhile";
}

TEST_F(WorldMapOperationsTest, ChangedFieldsAreSavedUntilTheMapIsReset) {
  device.report({{1, coins}, {2, explored}, {3, explored}, {4, explored}, {5, explored}}, PaidPoints(5));
  device.consume(1, coins, {{"encounter_type", "resource"}, {"resource_type", "coins"}});
  const std::string savedCells =
      runtime::inflate(runtime::fromBase64(anna.request("worldmap: load")["storage"].get<std::string>()));
  EXPECT_EQ(savedCells.size(), 5 * sizeof(std::uint32_t)) << "five changed fields";
  EXPECT_EQ(runtime::ByteReader(savedCells).read<std::uint32_t>(), packed(1, consumed(coins)));
  anna.request("worldmap: reset");
  EXPECT_FALSE(anna.request("worldmap: load").contains("storage"));
}

TEST_F(WorldMapOperationsTest, ResourceOnTheMapIsPaidOnce) {
  device.report({{besideCastle, coins}}, PaidPoints(1));
  const auto take = [&](const char* resource, int index) {
    return device.consume(besideCastle, coins,
                          {{"encounter_type", "resource"}, {"resource_type", resource}, {"index", index}});
  };
  EXPECT_TRUE(isRejected(take("emeralds", 0))) << "the field contains coins";
  EXPECT_GT(take("coins", 7)["resource_gain"], 0) << "the device's index may be outdated";
  EXPECT_TRUE(isRejected(take("coins", 0))) << "already taken";
  EXPECT_FALSE(device.report({{besideCastle, coins}}, PaidPoints(0)))
      << "a consumed encounter can't come back";
}

TEST_F(WorldMapOperationsTest, ChestStaysOnTheMapUntilThePlayerHasAWarehouse) {
  device.report({{besideCastle, bigChest}}, PaidPoints(1));
  const auto take = [&] {
    return device.consume(besideCastle, bigChest, {{"encounter_type", "chest"}, {"chest_type", "BIG"}});
  };
  EXPECT_EQ(take()["trophy_chest"]["error"], "missing_building");
  editPlayer("anna", [](Record& player) {
    player["user"]["inv_items"]["items"]["bld_warehouse"] = {{"N", 1}, {"L", 0}};
  });
  EXPECT_EQ(take()["trophy_sku_id"], "tr_1") << "the first place of the warehouse";
  EXPECT_TRUE(isRejected(take())) << "already taken";
}

TEST_F(WorldMapOperationsTest, BossIsPaidUnlessThePlayerFightsTooOften) {
  Cell boss = bossWithTome;
  constexpr std::uint32_t bossIndex = 5;
  boss.encounter_value |= bossIndex << 2;  // the lower two bits are the reward
  device.report({{besideCastle, boss}}, PaidPoints(1));
  const auto beatBoss = [&] {
    return device.consume(besideCastle, boss, {{"encounter_type", "boss"}, {"reward", "tomes"}});
  };
  const auto saveFightsAt = [&](double time) {
    constexpr int mostFightsInAnHour = 40;
    editPlayer("anna", [&](Record& player) { player["fights"]["hour"] = {{time, mostFightsInAnHour}}; });
  };
  // Saved times are in milliseconds since the player's registration.
  const double now = clock->unixTime() - savedUser("anna")["reg_date"].get<double>();
  saveFightsAt(now);
  EXPECT_EQ(beatBoss()["error"], "fights_too_often");

  saveFightsAt(1e15);  // while the system clock was ahead; such fights don't count
  const int tomes = runtime::toInteger(member(savedUser("anna"), "tomes"));
  const Record reward = beatBoss();
  EXPECT_EQ(reward["tomes"], tomes + 1);
  EXPECT_LT(reward["softcurrency_gain"], 100)
      << "bosses near the castle give few coins, whatever index and \"boss_power\" the client sends";
  EXPECT_EQ(reward["quest_update"][0], "daily_boss_fights");
  EXPECT_TRUE(isRejected(anna.request("worldmap: consume_ressurected_boss", {{"boss_power", 1}})))
      << "no boss was revived";
}

// If the answer to a revival got lost, the boss is still revived on the next visit, without a second payment.
TEST_F(WorldMapOperationsTest, RevivedBossStaysOnTheMapUntilTheFight) {
  const std::uint32_t deadBoss = packed(besideCastle, consumed(bossWithTome));  // the cell after its defeat
  editPlayer("anna", [](Record& player) { player["user"]["respts_extra"] = 1; });  // for one revival
  device.report({{besideCastle, bossWithTome}}, PaidPoints(1));
  device.consume(besideCastle, bossWithTome, {{"encounter_type", "boss"}, {"reward", "tomes"}});

  // Clients report a revival as a change to an empty field, with the points that they pay: a revival point
  // or, to cheat, an exploration point.
  const auto revive = [&](bool paysRevivalPoint) {
    return device.send({{besideCastle, explored}},
                       {{"expts_used", paysRevivalPoint ? 0 : 1}, {"respt_used", paysRevivalPoint}});
  };
  EXPECT_TRUE(isRejected(revive(false))) << "reviving a boss costs a revival point";
  ASSERT_FALSE(isRejected(revive(true)));
  EXPECT_FALSE(isRejected(revive(true))) << "a repeated request is accepted";
  for (int visit = 0; visit < 2; ++visit) {
    const Record map = anna.request("worldmap: load");
    EXPECT_EQ(map["revived"], Record::array({deadBoss}));
    EXPECT_EQ(core::CellWord::unpack(map["storage"].get<std::string>()), std::vector{deadBoss});
  }

  const auto beat = [&](std::uint32_t boss) {
    return anna.request("worldmap: consume_ressurected_boss", {{"boss_power", 1}, {"cell", boss}});
  };
  EXPECT_TRUE(isRejected(beat(packed(besideCastle, explored)))) << "this is not the revived boss";
  EXPECT_LT(beat(deadBoss)["honor_gain"], 10) << "bosses near the castle give little honor";
  EXPECT_TRUE(isRejected(beat(deadBoss))) << "once for each revival";

  // The boss is revived again, and wins the fight. Clients report this when they load the map.
  editPlayer("anna", [&](Record& player) { player["revived"] = {deadBoss}; });
  EXPECT_TRUE(anna.request("worldmap: load", {{"lost_to", deadBoss}})["revived"].empty());
  EXPECT_TRUE(isRejected(beat(deadBoss))) << "the boss has won";
}

// Clients number their requests, and repeat them if an answer doesn't arrive. With a later request, they can
// give up some numbers, which the server then rejects.
TEST_F(OperationsTest, RepeatedRequestsAreExecutedOnce) {
  constexpr int emeralds = 500, price = 45;  // of "catalyst_2"
  setEmeralds(emeralds);
  const auto buy = [&](Client& client, const std::string& requestNumber, const Record& givenUp = nullptr) {
    return client.request("shop.purchase",
                          {{"sku_id", "catalyst_2"}, {"__once", requestNumber}, {"given_up", givenUp}});
  };
  EXPECT_EQ(buy(anna, "1")["hardcurrency"], emeralds - price);
  EXPECT_EQ(buy(anna, "2")["hardcurrency"], emeralds - 2 * price);
  EXPECT_EQ(buy(anna, "1")["hardcurrency"], emeralds - 2 * price)
      << "nothing is paid again, and the answer has the current total";
  Client& newSession = logIn("anna");
  EXPECT_EQ(buy(newSession, "2")["hardcurrency"], emeralds - 2 * price) << "repeated after another login";
  EXPECT_EQ(buy(newSession, "3", /*givenUp=*/{"4"})["hardcurrency"], emeralds - 3 * price);
  EXPECT_TRUE(isRejected(buy(newSession, "4"))) << "the client has given up this request";
  EXPECT_TRUE(isRejected(buy(newSession, std::string(1000, '5')))) << "the number is too long";
  EXPECT_EQ(savedEmeralds("anna"), emeralds - 3 * price);

  for (int i = 0; i < 30; ++i) {  // the server caches fewer answers
    newSession.request("matchmaker.leave_queue", {{"__once", "leave" + std::to_string(i)}});
  }
  EXPECT_TRUE(isRejected(buy(newSession, "3")))
      << "its answer isn't cached any more, and nothing is bought twice";
  EXPECT_EQ(savedEmeralds("anna"), emeralds - 3 * price);
}

TEST_F(OperationsTest, HarmlessRequestsCanBeRepeatedUntilTheyAreGivenUp) {
  const auto search = [&](const Record& givenUp) {
    return anna.request("raid: search_candidates", {{"__once", "search"}, {"given_up", givenUp}});
  };
  EXPECT_TRUE(search(nullptr).contains("candidates"));
  EXPECT_TRUE(search(nullptr).contains("candidates"));
  EXPECT_TRUE(isRejected(search({"search"}))) << "the client has given up this request";
}

TEST_F(OperationsTest, PurchaseFailsIfThePriceHasChanged) {
  setEmeralds(500);
  const auto buyFor = [&](const Record& expectedPrice) {
    return anna.request(
        "shop.purchase",
        {{"sku_id", "catalyst_2"}, {"__once", expectedPrice.dump()}, {"__price", expectedPrice}});
  };
  constexpr int price = 45;  // emeralds
  EXPECT_EQ(buyFor({{"emeralds", 40}})["error"], "other_price");
  EXPECT_EQ(buyFor({{"coins", price}})["error"], "other_price");
  EXPECT_EQ(buyFor(Record::object())["error"], "other_price") << "the client expected no price";
  EXPECT_EQ(savedEmeralds("anna"), 500) << "failed purchases cost nothing";
  EXPECT_EQ(buyFor({{"emeralds", price}, {"coins", 5}})["hardcurrency"], 500 - price)
      << "a lower price than expected is fine";
}
