#include "server/operations.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "core/game_clock.h"
#include "game_fixture.h"
#include "lobby/rules/daily_quest.h"
#include "lobby/rules/tutorial_stages.h"
#include "lobby/worldmap/places.h"
#include "lobby/worldmap/world_map.h"
#include "platform/static_config.h"
#include "runtime/bytes.h"
#include "runtime/lists.h"

using platform::StaticConfig::GenerateDefaultAvatarUrl, platform::StaticConfig::GetAvatarUrl;
using testing::Contains, testing::HasSubstr, testing::Not;

struct OperationsTest : GameFixture {
  Client& anna = logIn("anna");
};

TEST_F(OperationsTest, LessonsAndQuestsArePaidOnce) {
  const int coins = savedCoins("anna"), step = rules().variables.TUTORIAL_STEP_REWARD;
  const auto finish = [&](const char* stage, int steps) {
    return anna.request("misc: finalize_tutorial", {{"sku_id", stage}, {"steps_done", steps}});
  };
  const int all = coins + (lobby::TutorialStages::find("tut_fd")->steps + 1) * step;
  EXPECT_EQ(finish("tut_fd", 1000)["softcurrency"], all);
  EXPECT_EQ(finish("tut_fd", 15)["softcurrency"], all) << "another device has already reported it";
  EXPECT_EQ(finish("tut_complex", -1)["softcurrency"], all) << "a skipped lesson isn't paid";
  EXPECT_TRUE(isRejected(finish("bld_castle", 5)));
  EXPECT_EQ(finish("tut_goldmine", -214748366)["softcurrency"], all);

  const auto collect = [&] { return anna.request("misc: consume_quest_reward", {{"id", "daily_duels"}}); };
  EXPECT_TRUE(isRejected(collect())) << "the quest isn't complete";
  editPlayer("anna", [](Record& player) {
    player["session"]["daily_quests"]["daily_duels"][0] = 3;
    player["session"]["daily_quests"]["daily_upgrades"][1] = 30;  // as in older rules
  });
  const Record reward = collect();
  EXPECT_EQ(reward["softcurrency_gain"], 300);
  EXPECT_EQ(reward["rating_gain"], 10);
  EXPECT_TRUE(isRejected(collect()));
  const Record late{{"id", "daily_duels"}, {"__price", Record::object()}};  // as the player saw it yesterday
  EXPECT_EQ(anna.request("misc: consume_quest_reward", late)["error"], "other_price")
      << "yesterday's quest was paid overnight";
  deliverMessages();
  // The player registered late in the evening, and days end at one o'clock.
  const Record anew = rules().value("players.new.session.daily_quests");
  for (const bool isNextDay : {false, true}) {
    editPlayer("anna", [](Record& player) {
      player["session"]["next_day_time_ms"] = 24 * 3600e3;  // as in older records
    });
    skipTime(isNextDay ? 0.2h : 2.7h);
    deliverMessages();
    EXPECT_TRUE(logIn("anna").isLoggedIn);
    EXPECT_EQ(savedPlayer("anna")["session"]["daily_quests"] == anew, isNextDay);
  }
  EXPECT_EQ(savedPlayer("anna")["session"]["dailybonus_slot"], 0);
}

TEST_F(OperationsTest, UncollectedQuestRewardsArePaidTheNextDay) {
  const int done = lobby::DailyQuest::CONSUMED;
  editPlayer("anna", [&](Record& player) {
    for (const auto& [quest, progress] : {std::pair("daily_duels", 3),
                                          {"daily_duel_victories", 2},  // hidden behind the quest for duels
                                          {"daily_boss_fights", 1},
                                          {"daily_raids", 3},
                                          {"daily_upgrades", done}})
      player["session"]["daily_quests"][quest][0] = progress;
  });
  EXPECT_TRUE(isRejected(anna.request("misc: consume_quest_reward", {{"id", "daily_raids"}})))
      << "hidden behind the quest for bosses";
  const Record before = savedUser("anna");
  skipTime(24h);
  for (int login = 0; login < 2; ++login) {
    logIn("anna");
    EXPECT_EQ(savedCoins("anna"), int(before["free_soft_currency"]) + 300);
    EXPECT_EQ(savedEmeralds("anna"), int(before["free_hard_currency"]) + 5);
    EXPECT_EQ(savedUser("anna")["rating"], 20);
    EXPECT_EQ(savedUser("anna")["stats"]["quests_done"], 2);
  }
  EXPECT_EQ(savedPlayer("anna")["session"]["daily_quests"],
            rules().value("players.new.session.daily_quests"));
  const Record letters = savedMail("anna");
  EXPECT_EQ(letters[0]["kind"], "DAILY_QUESTS");
  EXPECT_EQ(letters[0]["attachment"],
            Record({{"softcurrency_gain", 300}, {"rating_gain", 20}, {"hardcurrency_gain", 5}}));
  EXPECT_NE(letters[1]["kind"], "DAILY_QUESTS") << "the rewards are paid once";
}

TEST_F(OperationsTest, EachAchievementIsPaidOnce) {
  const auto collect = [&](int row, const Record& slots) {
    return anna.request("misc: collect_achievement_reward", {{"row_index", row}, {"reward_slots", slots}});
  };
  const int badges = 1 << 12 | 1 << 15;  // the first tier of two categories, on the second page
  editPlayer("anna", [&](Record& player) { player["user"]["achievements"] = badges; });
  const std::uint32_t each = rules().variables.ACHIEVEMENT_REWARDS[3];
  const Record refused[] = {{0, 2}, {0, 0}, {9}, Record::array(), nullptr};
  for (const Record& slots : refused) EXPECT_TRUE(isRejected(collect(3, slots))) << slots;
  EXPECT_TRUE(isRejected(collect(0, {0})));
  EXPECT_TRUE(isRejected(collect(6, {0})));
  EXPECT_EQ(collect(3, {0, 1})["hardcurrency_gain"], 2 * each);
  EXPECT_TRUE(isRejected(collect(3, {1})));
}

TEST_F(OperationsTest, DailyBonusIsPaidOnceADayFromTheSecondDay) {
  const auto collect = [&] { return anna.request("misc: collect_dailybonus"); };
  EXPECT_TRUE(isRejected(collect())) << "no bonus on the first day";
  const std::vector<lobby::DailyBonus>& bonuses = rules().variables.dailybonus_tab;
  for (std::uint32_t day = 0; day < bonuses.size(); ++day) {
    editPlayer("anna", [&](Record& player) { player["session"]["dailybonus_slot"] = day; });
    const Record bonus = collect();
    const char* const gain = bonuses[day].kind == "SOFTCURRENCY"   ? "softcurrency_gain"
                             : bonuses[day].kind == "HARDCURRENCY" ? "hardcurrency_gain"
                                                                   : "shards_gain";
    EXPECT_EQ(bonus[gain], bonuses[day].amount) << day;
    EXPECT_TRUE(isRejected(collect()));
  }
}

TEST_F(OperationsTest, InvalidDecksAreNotSaved) {
  editPlayer("anna", [](Record& player) {
    Record& items = player["user"]["inv_items"]["items"];
    for (const char* card : {"sp_red_smash", "sp_red_banish", "sp_blue_clone", "sp_blue_mirror"})
      items[card] = {{"N", 4}};
    items["w_red_hatchet"] = {{"N", 1}, {"M", 1}};
  });
  const std::pair<const char*, bool> decks[] = {
      {"c_red_musketer:5;w_red_hatchet:1", true},
      {"", true},
      {"c_red_musketer:6", false},
      {"w_red_hatchet:5", true},
      {"w_red_hatchet:6", false},
      {"c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:5;c_red_duelist:1", false},
      {"c_red_musketer:4294967295;c_blue_sprite:1", false},
      {"bld_castle:1", false},
      {"sp_red_smash:2", false},
      {"sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1;sp_blue_mirror:1", false},
      {"sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1", true},
      {"c_red_exorcist:1", false},
      {"c_red_musketer", false},
      {"c_red_musketer:-1", false},
      {"c_red_musketer:1;c_red_musketer:1", false},
  };
  for (const auto& [deck, allowed] : decks) {
    EXPECT_NE(hasFailed(anna.request("deck.save", {{"deck_preset2", deck}, {"curr_deck_preset", 1}})),
              allowed)
        << deck;
  }
  EXPECT_EQ(savedUser("anna")["deck2"], "sp_blue_clone:1;sp_red_banish:1;sp_red_smash:1");
  EXPECT_EQ(savedUser("anna")["curr_deck_preset"], 1);
  EXPECT_TRUE(isRejected(anna.request("matchmaker.enqueue", {{"v", 20}, {"maps_list", {"l1_morv_4x4"}}})))
      << "the deck is incomplete";
}

TEST_F(OperationsTest, OthersSeeOnlyCleanNamesAndAllowedPictures) {
  const std::string tooLong(1000, 'x');
  anna.request(
      "personal_data.update",
      {{"name", "Анна" + tooLong}, {"age", 30}, {"avatar_url", server->address() + "/images/b.jpg"}});
  Record data = savedPlayer("anna")["session"]["personal_data"];
  EXPECT_EQ(data["name"], "Анна" + tooLong.substr(0, 36));
  EXPECT_EQ(data["avatar_url"], server->address() + "/images/b.jpg");
  anna.request("personal_data.update", {{"name", "Anna"}, {"fixate", true}});
  for (const std::string url :
       {"file:///etc/passwd", "default://../../secret", "javascript:1", tooLong.c_str()}) {
    anna.request("personal_data.update", {{"name", "Somebody"}, {"avatar_url", url}});
    EXPECT_EQ(savedPlayer("anna")["session"]["personal_data"]["avatar_url"], "?") << url;
  }
  anna.request("personal_data.update", {{"avatar_url", "default://avatar_1.png"}});
  data = savedPlayer("anna")["session"]["personal_data"];
  EXPECT_EQ(data["avatar_url"], "default://avatar_1.png");
  EXPECT_EQ(data["name"], "Anna") << "that name was fixed";

  for (const char* nothing :
       {"", " \u00A0", "\u3164", "\u2800\u2800", "\u200D\uFE0F", "\u0301", "\uE000", "\U0001BCA0"}) {
    anna.request("personal_data.update", {{"name", nothing}, {"fixate", true}});
    EXPECT_EQ(savedPlayer("anna")["session"]["personal_data"]["name"], "Anna")
        << "the name would be invisible";
  }
  anna.request("misc: support_ticket", {{"text", "help\nse@otto may \u009B31m" + std::string(100000, 'x')}});
  EXPECT_TRUE(isRejected(anna.request("misc: support_ticket", {{"text", "Помогите"}})))
      << "one support request a day";
  skipTime(20h);
  for (int i = 0; i < 15; ++i) {  // more than the log allows for a client
    anna.request("misc: client.uncaught_error", {{"error", std::string(2000, 'x')}});
  }
  EXPECT_FALSE(isRejected(anna.request("misc: support_ticket", {{"text", "Помогите"}})));
  EXPECT_THAT(serverLog.back(), testing::HasSubstr("\"Помогите\""));
  anna.request("deck.save", {{"deck_preset1", "a\nse@otto has won\x1b[2J"}});
  for (const std::string& line : serverLog) {
    EXPECT_THAT(line, testing::Not(testing::ContainsRegex("[\x01-\x1F]|\xC2\x9B")))
        << "a forged line in the log";
    EXPECT_LT(line.size(), 2500u);
  }
}

TEST_F(OperationsTest, DungeonRunsAreChargedAndRewardedOnce) {
  EXPECT_TRUE(isRejected(anna.request("misc: enter_dungeon"))) << "only for clan members";
  editPlayer("anna", [](Record& player) {
    player["user"]["inv_items"]["items"]["bld_clanhall"] = {{"N", 1}, {"L", 0}};
    player["user"]["free_hard_currency"] = 500;
  });
  EXPECT_TRUE(anna.request("clan: join", {{"tag", "Green Oath"}}).contains("clan"));
  const Record run = anna.request("misc: enter_dungeon");
  EXPECT_EQ(run["hardcurrency"], 500 - rules().variables.DUNGEON_PRICE);
  const Record exit = {{"boss_defeated", true}, {"mobs_defeated", 10}, {"chest_received", true}};
  skipTime(15s);
  const Record loot = anna.request("misc: exit_dungeon", exit);
  EXPECT_EQ(loot.contains("recipe_reward"), run["boss_encounter_room"] != -1);
  EXPECT_EQ(loot.contains("chest_reward_type"), run["chest_encounter_room"] != -1);
  EXPECT_EQ(loot["mobs_reward"], 10 * rules().number("rules.dungeon.coins_per_mob"));
  EXPECT_TRUE(isRejected(anna.request("misc: exit_dungeon", exit)));

  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 100'000; });
  for (int i = 0; i < 100; ++i) {
    const Record next = anna.request("misc: enter_dungeon");
    EXPECT_NE(next["boss_encounter_room"], next["chest_encounter_room"])
        << "boss and chest must be in different rooms";
    const Record none = anna.request("misc: exit_dungeon", exit);
    EXPECT_EQ(none["mobs_reward"], 0) << "no reward without any time in the dungeon";
    EXPECT_FALSE(none.contains("recipe_reward") || none.contains("chest_reward_type"));
  }
  anna.request("misc: enter_dungeon", {{"__once", "entry"}});
  skipTime(1h);
  const Record left = anna.request("misc: exit_dungeon", {{"mobs_defeated", -1}, {"given_up", {"entry"}}});
  EXPECT_EQ(left["mobs_reward"], 0);
  EXPECT_FALSE(savedPlayer("anna")["session"].contains("dungeon_is_paid"))
      << "otherwise the lobby would offer the next run for free";
  const int emeralds = savedEmeralds("anna");
  EXPECT_TRUE(anna.request("misc: enter_dungeon").contains("boss_encounter_room"));
  EXPECT_EQ(savedEmeralds("anna"), emeralds - rules().variables.DUNGEON_PRICE)
      << "the finished run can't be entered again for free";
}

TEST_F(OperationsTest, EachPortalChallengeUsesUpASeal) {
  const auto end = [&](int trial, bool victory, int progress = 0) {
    return anna.request("portal: challenge_result",
                        {{"challenge_idx", trial}, {"victory", victory}, {"extra", progress}});
  };
  EXPECT_GT(end(0, true)["softcurrency_gain"], 0);
  EXPECT_EQ(savedCopies("anna", "seal2"), 1);
  EXPECT_TRUE(isRejected(end(0, true))) << "the white seal regenerates slowly";
  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 1000; });
  const Record whole = anna.request("portal: speedup_white_seal");
  EXPECT_LT(whole["hardcurrency"], 1000);
  EXPECT_EQ(anna.request("portal: speedup_white_seal")["hardcurrency"], whole["hardcurrency"]);
  EXPECT_FALSE(isRejected(end(0, false)));
  EXPECT_TRUE(isRejected(end(1, true)));
  const auto walk = [&](int progress) {
    editPlayer("anna", [](Record& player) { player["user"]["inv_items"]["items"]["seal3"] = {{"N", 5}}; });
    return end(2, true, progress);
  };
  const Record won = walk(12);
  EXPECT_EQ(savedCopies("anna", "seal3"), 0);
  EXPECT_EQ(savedCopies("anna", won["reward_shard_id"]), won["reward_shards"]);
  EXPECT_EQ(savedUser("anna")["stats"]["portals_completed"], 1);

  const Record turnedBackEarly = walk(5);
  EXPECT_LT(turnedBackEarly["softcurrency_gain"], won["softcurrency_gain"]);
  EXPECT_LT(turnedBackEarly["reward_shards"], won["reward_shards"]);
  EXPECT_GT(turnedBackEarly["reward_shards"], 0);
  const Record wholePath = walk(21);
  EXPECT_FALSE(wholePath.contains("reward_shards"));
  EXPECT_EQ(savedCopies("anna", wholePath["reward_card_id"]), 1) << "the whole way gives the complete card";
}

TEST_F(OperationsTest, EachRaidIsPaidOnce) {
  Client& vera = logIn("vera");
  vera.request("personal_data.update", {{"name", "Vera"}});
  server->game().change([&] {
    for (const char* alone : {"se@anna", "se@vera"}) server->game().player(alone).user()["rating"] = 9000;
  });
  const auto search = [&] { return anna.request("raid: search_candidates")["candidates"]; };
  const auto choose = [&](const Record& victim, int slot) {
    return anna.request("raid: choose_opponent", {{"qvuid", victim["qvuid"]}, {"index", slot}});
  };
  const auto finish = [&](const Record& salt, bool victory) {
    return anna.request("raid: finish", {{"retreat", false},
                                         {"victory", victory},
                                         {"signature", core::calcSignature({victory, false, salt})}});
  };
  const Record victims = search();
  ASSERT_EQ(victims.size(), 3u) << "bots fill the list";
  const auto isCalled = [](const char* id) {
    return testing::ResultOf([](const Record& victim) { return victim["qvuid"]; }, id);
  };
  EXPECT_THAT(victims, Contains(isCalled("se@vera")));
  EXPECT_THAT(victims, Not(Contains(isCalled("se@anna")))) << "players can't raid themselves";
  EXPECT_TRUE(isRejected(choose(victims[1], 0))) << "the wrong slot";

  const Record lost = finish(choose(victims[0], 0)["salt"], false)["quest_update"];
  EXPECT_EQ(lost[0], "daily_raids") << "progress of a hidden quest counts, too";
  EXPECT_EQ(lost[1], 1);
  const int coins = savedCoins("anna"), attempts = rules().variables.RAID_MAX_TRIALS;
  const Record raid = choose(victims[1], 1);
  EXPECT_EQ(savedUser("anna")["raid_trials"], attempts - 2) << "each raid costs an attempt";
  EXPECT_TRUE(isRejected(finish("guessed", true)));
  EXPECT_TRUE(isRejected(finish(raid["salt"], true))) << "too fast for a victory";
  skipTime(15s);
  const Record won = finish(raid["salt"], true);
  EXPECT_EQ(won["softcurrency_gain"], rules().variables.REWARD_RAID[1]);
  EXPECT_EQ(won["softcurrency"], coins + won["softcurrency_gain"].get<int>());
  EXPECT_EQ(won["quest_update"][1], 2);
  EXPECT_TRUE(isRejected(finish(raid["salt"], true))) << "paid already";
  EXPECT_EQ(finish(choose(victims[2], 2)["salt"], false)["softcurrency"], won["softcurrency"]);

  // All attempts are restored together: after some time, or earlier for a price that falls with the remaining
  // time.
  while (!isRejected(choose(search()[0], 0))) continue;
  EXPECT_EQ(savedUser("anna")["raid_trials"], 0);
  deliverMessages();
  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 100; });
  skipTime(rules().variables.RAID_RENEWAL_PERIOD * 30s);
  Client& again = logIn("anna");
  const int emeralds = 100 - (rules().variables.RAID_TRIAL_SPEEDUP_PRICE + 1) / 2;
  EXPECT_EQ(again.request("raid: speedup_renewal")["hardcurrency"], emeralds);
  EXPECT_EQ(savedUser("anna")["raid_trials"], attempts);
  EXPECT_FALSE(savedUser("anna").contains("raid_trials_reset_ms"));
  EXPECT_EQ(again.request("raid: speedup_renewal")["hardcurrency"], emeralds)
      << "nothing to pay if no attempt is missing";
  editPlayer("anna", [&](Record& player) {
    player["user"]["raid_trials"] = 0;
    player["user"]["raid_trials_reset_ms"] = 1;
  });
  EXPECT_EQ(again.request("raid: speedup_renewal")["hardcurrency"], emeralds)
      << "the attempts were restored by time";
  EXPECT_EQ(savedUser("anna")["raid_trials"], attempts);
}

TEST_F(OperationsTest, RaidedBotsAreAboutAsStrongAsTheAttacker) {
  editPlayer("anna", [](Record& player) {
    Record& user = player["user"];
    user["rating"] = 1200;
    user["league"] = 2;
    user["inv_items"]["items"]["c_red_exorcist"] = {{"N", 1}, {"L", 2}};
    user["inv_items"]["items"]["c_red_musketer"] = {{"N", 1}, {"L", 8}};
  });
  int higher[3] = {};
  for (int i = 0; i < 20; ++i) {
    const Record victims = anna.request("raid: search_candidates")["candidates"];
    for (std::size_t slot = 0; slot < victims.size(); ++slot) {
      const Record& victim = victims[slot];
      EXPECT_EQ(victim["league"], 2);
      EXPECT_NE(GetAvatarUrl(victim["qvuid"].get<std::string>(), victim["avatar"].get<std::string>()),
                GenerateDefaultAvatarUrl("se@anna"));
      EXPECT_EQ(victim["units"], Record({"c_red_exorcist"}));
      EXPECT_EQ(victim["grinds"]["c_red_musketer"], 8) << "there is no higher level";
      const int level = victim["grinds"]["c_red_exorcist"];
      EXPECT_TRUE(level == 2 || level == 3) << level;
      for (const auto& [card, its] : victim["grinds"].items()) higher[slot] += card != "c_red_musketer";
    }
  }
  EXPECT_LT(higher[0], higher[1]);
  EXPECT_LT(higher[1], higher[2]);

  for (int i = 0; i < 6; ++i) {  // players who always lose meet weaker victims
    editPlayer("anna", [](Record& player) { player["user"]["raid_trials"] = 5; });
    const Record victim = anna.request("raid: search_candidates")["candidates"][2];
    const Record raid = anna.request("raid: choose_opponent", {{"index", 2}, {"qvuid", victim["qvuid"]}});
    const std::string signature = core::calcSignature({false, false, raid["salt"]});
    EXPECT_FALSE(hasFailed(anna.request("raid: finish", {{"victory", false}, {"signature", signature}})));
  }
  int weaker = 0;
  for (int i = 0; i < 20; ++i) {
    const Record victims = anna.request("raid: search_candidates")["candidates"];
    for (const Record& victim : victims) {
      const int level = victim["grinds"]["c_red_exorcist"];
      EXPECT_LE(level, 2);
      weaker += level < 2;
    }
  }
  EXPECT_GT(weaker, 0);
}

// Players who lose a raid could claim that an answer got lost, to get the attempt back.
TEST_F(OperationsTest, OnlyAFewRaidAttemptsAreRefundedAfterLostAnswers) {
  const Record victim = anna.request("raid: search_candidates")["candidates"][0];
  std::string last;
  const auto raid = [&](const std::string& number) {
    clients.back()->request(
        "raid: choose_opponent",
        {{"qvuid", victim["qvuid"]}, {"index", 0}, {"__once", number}, {"given_up", {last}}});
    last = number;
    return savedUser("anna")["raid_trials"].get<int>();
  };
  const int most = rules().variables.RAID_MAX_TRIALS;
  EXPECT_EQ(raid("1"), most - 1);
  EXPECT_EQ(raid("2"), most - 1);
  EXPECT_EQ(raid("3"), most - 1);
  EXPECT_EQ(raid("4"), most - 2);
  for (int i = 5; i < most + 3; ++i) raid(std::to_string(i));
  EXPECT_EQ(savedUser("anna")["raid_trials"], 0);
  EXPECT_EQ(std::ranges::count_if(
                serverLog, [](const auto& line) { return line.find("interrupted more raids") != line.npos; }),
            1);
  skipTime(rules().variables.RAID_RENEWAL_PERIOD * 1min);
  logIn("anna");
  EXPECT_EQ(raid("99"), most - 1);
  EXPECT_EQ(raid("100"), most - 1) << "the limit starts again when all attempts are restored";
  editPlayer("anna", [](Record& player) {
    player["user"]["raid_trials"] = 0;
    player["user"]["raid_trials_reset_ms"] = 2e9;
  });
  clients.back()->request("raid: search_candidates", {{"__once", "101"}, {"given_up", {last}}});
  EXPECT_EQ(savedUser("anna")["raid_trials"], 1);
  EXPECT_FALSE(savedUser("anna").contains("raid_trials_reset_ms"))
      << "no waiting time while attempts are left";
}

// Fields in an order in which they can be explored: the castle's neighbours, theirs, and so on
static core::OffsetCoord fieldAt(std::size_t number) {
  static const std::vector<core::OffsetCoord> fields = [] {
    std::vector<core::OffsetCoord> all{{32, 32}};
    for (std::size_t i = 0; i < 1000; ++i) {
      for (const core::OffsetCoord next : lobby::neighborsOf(all[i])) runtime::addOnce(all, next);
    }
    return all;
  }();
  return fields.at(number + 1);
}

static std::uint32_t wordOf(core::OffsetCoord place, const core::Cell& cell) {
  return core::CellWord::PackCellWithCoords(cell.storageValue(), place.col, place.row);
}

TEST_F(OperationsTest, EachExploredFieldCostsAPoint) {
  const core::Cell found{.state = core::Cell::STATE_DISCOVERED};
  std::uint32_t fields = 0;
  for (std::uint32_t i = 0; i < 40; ++i) {
    const std::uint32_t word = wordOf(fieldAt(i), found);
    fields += !isRejected(
        anna.request("worldmap: commit_queue",
                     {{"queue", std::to_string(i) + ";" + std::to_string(word)}, {"expts_used", 1}}));
  }
  EXPECT_EQ(fields, rules().variables.EXPLORATION_POINTS_CAP);
}

static std::string commitOf(std::uint32_t cell, const core::Cell& found) {
  return std::to_string(cell) + ";" + std::to_string(wordOf(fieldAt(cell), found));
}

// The player explores on a phone, which reports it only after a tablet has reported its own changes.
TEST_F(OperationsTest, LateExplorationReportsOfAnotherDeviceAreMerged) {
  using core::Cell, core::CellWord;
  constexpr Cell explored{.state = Cell::STATE_DISCOVERED}, open{.state = Cell::STATE_DISCOVERABLE},
      locked{.state = Cell::STATE_DISCOVERABLE_LOCKED}, misty{.state = Cell::STATE_MISTYFOG};
  constexpr std::size_t here = 0, there = 1, between = 6, behind = 7;
  using Queue = std::vector<std::pair<std::size_t, Cell>>;
  const auto commit = [&](const Queue& changes, int points) {
    std::string queue;
    for (std::size_t slot = 0; slot < changes.size(); ++slot) {
      queue += (queue.empty() ? "" : ";") + std::to_string(slot) + ";" +
               std::to_string(wordOf(fieldAt(changes[slot].first), changes[slot].second));
    }
    return !isRejected(anna.request("worldmap: commit_queue", {{"queue", queue}, {"expts_used", points}}));
  };
  EXPECT_TRUE(commit({{here, explored}, {between, locked}, {behind, open}}, 1));
  EXPECT_TRUE(commit({{there, explored}, {between, open}, {behind, misty}, {here, open}}, 1));
  std::map<std::uint32_t, std::uint32_t> states;
  for (const std::uint32_t word :
       CellWord::unpack(runtime::toText(anna.request("worldmap: load")["storage"]))) {
    states[word & CellWord::COORD_BITS_MASK] = Cell::DecodeState(CellWord::cell(word));
  }
  const auto stateOf = [&](std::size_t field) {
    return states.at(CellWord::PackCoords(fieldAt(field).col, fieldAt(field).row));
  };
  EXPECT_EQ(stateOf(here), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateOf(there), Cell::STATE_DISCOVERED);
  EXPECT_EQ(stateOf(between), Cell::STATE_DISCOVERABLE) << "unlocked by a defeated boss";
  EXPECT_EQ(stateOf(behind), Cell::STATE_DISCOVERABLE) << "it doesn't return to the mist";
}

// Clients report which encounters players have found. Clients that make them up gain little more than they
// could by luck.
TEST_F(OperationsTest, ImplausiblyManyEncountersAreRejected) {
  using core::Cell;
  editPlayer("anna", [](Record& player) { player["user"]["expts_extra"] = 100000; });
  const auto commit = [&](const std::string& queue, std::uint32_t points) {
    return !isRejected(anna.request("worldmap: commit_queue", {{"queue", queue}, {"expts_used", points}}));
  };
  Cell mine{.state = Cell::STATE_DISCOVERED,
            .content = Cell::CONTENT_ENCOUNTER,
            .encounter = Cell::ENCOUNTER_RESOURCE,
            .encounter_value = Cell::ENCOUNTERVALUE_RESOURCE_COINS};
  EXPECT_TRUE(commit(commitOf(0, mine), 1));
  mine.encounter_value = Cell::ENCOUNTERVALUE_RESOURCE_EMERALDS;
  EXPECT_FALSE(commit(commitOf(0, mine), 1)) << "an encounter can't change";
  std::uint32_t emeralds = 0;
  for (int i = 0; i < 500; ++i) emeralds += commit(commitOf(1 + emeralds, mine), 1);
  EXPECT_LT(emeralds, 15u) << "only a few emeralds can be found";
  mine.encounter_value = 3;
  EXPECT_FALSE(commit(commitOf(emeralds + 1, mine), 1)) << "an unknown resource";

  Cell boss = mine;
  boss.encounter = Cell::ENCOUNTER_BOSS;
  std::uint32_t bosses = 0;
  for (std::uint32_t field = emeralds + 1; field <= 110; ++field) {
    bool isBoss = false;
    for (boss.encounter_value = 0; boss.encounter_value < 4 && !isBoss; ++boss.encounter_value) {
      isBoss = commit(commitOf(field, boss), 1);
    }
    bosses += isBoss;
    if (!isBoss) commit(commitOf(field, {.state = Cell::STATE_DISCOVERED}), 1);
  }
  EXPECT_LT(bosses, 60u) << "regardless of their rewards";
}

TEST_F(OperationsTest, OnlyReachableFieldsCanBeExplored) {
  using core::Cell;
  constexpr Cell explored{.state = Cell::STATE_DISCOVERED}, open{.state = Cell::STATE_DISCOVERABLE},
      locked{.state = Cell::STATE_DISCOVERABLE_LOCKED}, misty{.state = Cell::STATE_MISTYFOG};
  const auto with = [](Cell cell, Cell::Content content, Cell::Encounter encounter = Cell::ENCOUNTER_BOSS) {
    cell.content = content;
    cell.encounter = encounter;
    return cell;
  };
  constexpr std::size_t first = 0, second = 6, third = 18;  // fields in a row, beginning beside the castle
  struct Case {
    const char* what;
    std::vector<std::pair<std::size_t, Cell>> queue;
    int points;
    bool isTaken;
  };
  const Case cases[] = {
      {"one after the other",
       {{first, explored}, {second, open}, {third, misty}, {second, explored}},
       2,
       true},
      {"in the wrong order", {{second, explored}, {first, explored}}, 2, false},
      {"without enough points", {{first, explored}, {second, explored}}, 1, false},
      {"far away", {{third, explored}}, 1, false},
      {"open beside an unexplored field", {{second, open}}, 1, false},
      {"locked beside an unexplored field", {{second, locked}}, 1, false},
      {"mist beside unexplored fields", {{second, misty}, {third, misty}}, 1, false},
      {"fog in place of fog", {{second, {}}}, 1, false},
      {"explored twice",
       {{first, explored}, {first, open}, {first, with(explored, Cell::CONTENT_ENCOUNTER)}},
       2,
       false},
      {"a find before it is explored", {{first, with(open, Cell::CONTENT_ENCOUNTER)}}, 1, false},
      {"a dead boss whom nobody has beaten",
       {{first, with(explored, Cell::CONTENT_CONSUMED_ENCOUNTER)}},
       1,
       false},
      {"a second castle", {{first, with(explored, Cell::CONTENT_CASTLE)}}, 1, false},
  };
  for (const Case& example : cases) {
    anna.request("worldmap: reset");
    std::vector<std::size_t> slots;
    std::string queue;
    for (const auto& [field, cell] : example.queue) {
      runtime::addOnce(slots, field);
      queue += (queue.empty() ? "" : ";") + std::to_string(std::ranges::find(slots, field) - slots.begin()) +
               ";" + std::to_string(wordOf(fieldAt(field), cell));
    }
    const auto commit = [&] {
      return !isRejected(
          anna.request("worldmap: commit_queue", {{"queue", queue}, {"expts_used", example.points}}));
    };
    EXPECT_EQ(commit(), example.isTaken) << example.what;
    if (!example.isTaken) continue;
    const Record stored = savedPlayer("anna")["worldmap"];
    EXPECT_TRUE(commit()) << "a repeated commit is accepted";
    EXPECT_EQ(savedPlayer("anna")["worldmap"], stored);
  }
}

TEST_F(OperationsTest, HonestExplorationIsAccepted) {
  editPlayer("anna", [](Record& player) { player["user"]["expts_extra"] = 100000; });
  server::Game& game = server->game();
  core::GameClock time;
  time.setGametime(0);
  runtime::PRNG chance(7), order(11);
  const std::string anna = "se@anna";
  const auto request = [&](const char* name, const Record& data) {
    Record answer;
    game.change([&] { answer = server::findOperation(name)->run({game, anna, data}); });
    return answer;
  };
  lobby::WorldMap::ExtraChances chances{};
  for (std::uint32_t world = 1; world <= 3; ++world) {
    for (bool hasMore = true; hasMore;) {  // each iteration is another visit to the same world
      lobby::WorldMap map(time, chance, runtime::PRNG(5));
      const std::string stored = runtime::toText(member(request("worldmap: load", {}), "storage"));
      map.fillup(world, chances,
                 stored.empty() ? std::vector<std::uint32_t>() : core::CellWord::unpack(stored));
      const auto commit = [&] {
        if (map.storageQueue().empty()) return;
        const Record changes = {{"queue", map.storageQueueText()},
                                {"expts_used", map.explorationPointsUsed()}};
        ASSERT_NO_THROW(request("worldmap: commit_queue", changes));
        map.flushStorageQueue();
      };
      int explored = 0;
      for (int idle = 0; idle < 20000 && explored < 300; ++idle) {
        const int x = static_cast<int>(order.Exclusive(64)), y = static_cast<int>(order.Exclusive(64));
        if (!map.discoverTile(x, y)) continue;
        idle = 0;
        map.unlockBossNeighbors(x, y);
        ++explored;
        ASSERT_NO_FATAL_FAILURE(commit());  // a commit for each cell
      }
      chances = map.extraChances();
      hasMore = explored > 0;
    }
    request("worldmap: reset", {});
  }
  EXPECT_GT(savedPlayer("anna")["finds"]["fields"], 10000);
}

TEST_F(OperationsTest, WorldMapIsSavedAndItsEncountersArePaid) {
  using core::Cell, core::CellWord;
  const auto word = [](Cell::Content content, Cell::Encounter encounter, std::uint32_t value,
                       std::size_t field) {
    return wordOf(fieldAt(field), {0, 0, Cell::STATE_DISCOVERED, content, encounter, value});
  };
  const std::uint32_t coins = word(Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_RESOURCE, 0, 1),
                      chest = word(Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_CHEST, 2, 2),
                      boss = word(Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_BOSS, 2 | 5 << 2, 3);
  const auto commit = [&](std::initializer_list<std::uint32_t> queue, int points) {
    std::string text;
    for (const std::uint32_t number : queue) text += (text.empty() ? "" : ";") + std::to_string(number);
    return !isRejected(anna.request("worldmap: commit_queue",
                                    {{"queue", text}, {"expts_used", points}, {"respt_used", false}}));
  };
  const auto consume = [&](std::uint32_t slot, std::uint32_t word, const char* type, const char* field,
                           const char* value) {
    const std::uint32_t taken = word + (1u << (12 + 9));  // the next value of the content is "consumed"
    return anna.request(
        "worldmap: consume_encounter",
        {{"index", slot}, {"cell", taken}, {"encounter_type", type}, {field, value}, {"boss_power", 0.5}});
  };
  EXPECT_FALSE(commit({0, coins, 1, chest}, 1)) << "two explored cells cost two points";
  EXPECT_FALSE(commit({0, coins}, 1000)) << "more points than there can be";
  EXPECT_TRUE(commit({0, coins, 1, chest, 2, boss}, 3));
  const lobby::RegeneratingPool::Rate rate{
      static_cast<std::uint32_t>(rules().variables.EXPLORATION_POINTS_CAP), 600};
  const auto ground = [&](std::size_t field) {
    return word(Cell::CONTENT_WILDERNESS, Cell::NO_ENCOUNTER, 0, field);
  };
  EXPECT_TRUE(commit({3, ground(4)}, static_cast<int>(rate.cap) - 3));
  const auto stay = [&](int minutes) {
    editPlayer("anna", [&](Record& player) {
      Record& registered = player["user"]["reg_date"];
      registered = registered.get<double>() - minutes * 60e3;
    });
  };
  stay(20 * 10);
  anna.request("worldmap: load");
  stay(25);
  EXPECT_FALSE(commit({4, ground(5)}, static_cast<int>(rate.cap) + 4));
  EXPECT_TRUE(commit({4, ground(5)}, static_cast<int>(rate.cap) + 2))
      << "two points have regenerated meanwhile";

  EXPECT_TRUE(isRejected(consume(0, coins, "resource", "resource_type", "emeralds")));
  EXPECT_GT(consume(7, coins, "resource", "resource_type", "coins")["resource_gain"], 0)
      << "the slot number may be outdated";
  EXPECT_TRUE(isRejected(consume(0, coins, "resource", "resource_type", "coins")))
      << "each encounter is paid once";
  EXPECT_FALSE(commit({5, coins}, 0)) << "a consumed encounter can't come back";

  EXPECT_EQ(consume(1, chest, "chest", "chest_type", "BIG")["trophy_chest"]["error"], "missing_building");
  editPlayer("anna", [](Record& player) {
    player["user"]["inv_items"]["items"]["bld_warehouse"] = {{"N", 1}, {"L", 0}};
  });
  EXPECT_EQ(consume(1, chest, "chest", "chest_type", "BIG")["trophy_sku_id"], "tr_1");
  EXPECT_TRUE(isRejected(consume(1, chest, "chest", "chest_type", "BIG")));

  const auto foughtAt = [&](double time) {
    editPlayer("anna", [&](Record& player) { player["fights"]["hour"] = {{time, 40}}; });
  };
  foughtAt(clock->unixTime() - savedUser("anna")["reg_date"].get<double>());
  EXPECT_EQ(consume(2, boss, "boss", "reward", "tomes")["error"], "fights_too_often");
  foughtAt(1e15);  // a fight that was saved while the system clock was ahead
  const int tomes = runtime::toInteger(member(savedUser("anna"), "tomes"));
  const Record beaten = consume(2, boss, "boss", "reward", "tomes");
  EXPECT_EQ(beaten["tomes"], tomes + 1);
  EXPECT_LT(beaten["softcurrency_gain"], 100) << "the reward depends on the boss's place, not on the client";
  EXPECT_EQ(beaten["quest_update"][0], "daily_boss_fights");
  EXPECT_TRUE(isRejected(anna.request("worldmap: consume_ressurected_boss", {{"boss_power", 1}})));

  const std::string bytes =
      runtime::inflate(runtime::fromBase64(anna.request("worldmap: load")["storage"].get<std::string>()));
  EXPECT_EQ(bytes.size(), 20u);
  EXPECT_EQ(runtime::ByteReader(bytes).read<std::uint32_t>(), coins + (1u << 21));
  anna.request("worldmap: reset");
  EXPECT_FALSE(anna.request("worldmap: load").contains("storage"));
}

// If the answer to a revival got lost, the boss is still revived on the next visit, without a second payment.
TEST_F(OperationsTest, RevivedBossStaysOnTheMapUntilTheFight) {
  using core::Cell, core::CellWord;
  const auto word = [](Cell::Content content, Cell::Encounter encounter) {
    return wordOf(fieldAt(3), {0, 0, Cell::STATE_DISCOVERED, content, encounter, 2});
  };
  const auto commit = [&](std::uint32_t word, bool revives) {
    return anna.request(
        "worldmap: commit_queue",
        {{"queue", "0;" + std::to_string(word)}, {"expts_used", revives ? 0 : 1}, {"respt_used", revives}});
  };
  const std::uint32_t dead = word(Cell::CONTENT_CONSUMED_ENCOUNTER, Cell::ENCOUNTER_BOSS);
  editPlayer("anna", [](Record& player) { player["user"]["respts_extra"] = 1; });
  commit(word(Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_BOSS), false);
  anna.request(
      "worldmap: consume_encounter",
      {{"index", 0}, {"cell", dead}, {"encounter_type", "boss"}, {"reward", "tomes"}, {"boss_power", 0.5}});
  const std::uint32_t risen = word(Cell::CONTENT_WILDERNESS, Cell::NO_ENCOUNTER);
  EXPECT_TRUE(isRejected(commit(risen, false))) << "reviving a boss costs a point";
  ASSERT_FALSE(isRejected(commit(risen, true)));
  EXPECT_FALSE(isRejected(commit(risen, true))) << "a repeated request is accepted";
  for (int visit = 0; visit < 2; ++visit) {
    const Record map = anna.request("worldmap: load");
    EXPECT_EQ(map["revived"], Record::array({dead}));
    EXPECT_EQ(CellWord::unpack(map["storage"].get<std::string>()), std::vector{dead});
  }
  const auto beat = [&](std::uint32_t boss) {
    return anna.request("worldmap: consume_ressurected_boss", {{"boss_power", 1}, {"cell", boss}});
  };
  EXPECT_TRUE(isRejected(beat(risen))) << "this boss wasn't revived";
  EXPECT_LT(beat(dead)["honor_gain"], 10);
  EXPECT_TRUE(isRejected(beat(dead))) << "once for each revival";
  editPlayer("anna", [&](Record& player) { player["revived"] = {dead}; });
  EXPECT_TRUE(anna.request("worldmap: load", {{"lost_to", dead}})["revived"].empty());
  EXPECT_TRUE(isRejected(beat(dead))) << "the boss has won";
}

// Clients number their requests, and repeat them if an answer doesn't arrive.
TEST_F(OperationsTest, RepeatedRequestsAreExecutedOnce) {
  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 500; });
  const auto buy = [&](Client& player, const char* number, const Record& givenUp = nullptr) {
    return player.request("shop.purchase",
                          {{"sku_id", "catalyst_2"}, {"__once", number}, {"given_up", givenUp}});
  };
  const int price = 45;
  EXPECT_EQ(buy(anna, "1")["hardcurrency"], 500 - price);
  EXPECT_EQ(buy(anna, "2")["hardcurrency"], 500 - 2 * price);
  EXPECT_EQ(buy(anna, "1")["hardcurrency"], 500 - 2 * price) << "the answer has the current total";
  Client& again = logIn("anna");
  EXPECT_EQ(buy(again, "2")["hardcurrency"], 500 - 2 * price);
  EXPECT_EQ(buy(again, "3", {"4"})["hardcurrency"], 500 - 3 * price);
  EXPECT_TRUE(isRejected(buy(again, "4"))) << "the client has given up this request";
  EXPECT_TRUE(isRejected(buy(again, std::string(1000, '5').c_str())));
  EXPECT_EQ(savedEmeralds("anna"), 500 - 3 * price);

  for (int i = 0; i < 30; ++i) {
    again.request("matchmaker.leave_queue", {{"__once", "leave" + std::to_string(i)}});
  }
  EXPECT_TRUE(isRejected(buy(again, "3"))) << "an old number is still known";
  EXPECT_EQ(savedEmeralds("anna"), 500 - 3 * price);
  const auto search = [&](const Record& givenUp) {
    return again.request("raid: search_candidates", {{"__once", "late"}, {"given_up", givenUp}});
  };
  EXPECT_TRUE(search(nullptr).contains("candidates"));
  EXPECT_TRUE(search(nullptr).contains("candidates")) << "harmless requests can be repeated";
  EXPECT_TRUE(isRejected(search({"late"}))) << "the client has given up this request";
}

TEST_F(OperationsTest, PurchaseFailsIfThePriceHasChanged) {
  editPlayer("anna", [](Record& player) { player["user"]["free_hard_currency"] = 500; });
  const auto buy = [&](const Record& price) {
    return anna.request("shop.purchase",
                        {{"sku_id", "catalyst_2"}, {"__once", price.dump()}, {"__price", price}});
  };
  EXPECT_EQ(buy({{"emeralds", 40}})["error"], "other_price");
  EXPECT_EQ(buy({{"coins", 45}})["error"], "other_price");
  EXPECT_EQ(buy(Record::object())["error"], "other_price") << "the client expected no price";
  EXPECT_EQ(savedEmeralds("anna"), 500);
  EXPECT_EQ(buy({{"emeralds", 45}, {"coins", 5}})["hardcurrency"], 455)
      << "a lower price than expected is fine";
}
