#include "server/operations.h"

#include <cmath>
#include <limits>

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
#include "runtime/text.h"

using platform::StaticConfig::GenerateDefaultAvatarUrl, platform::StaticConfig::GetAvatarUrl;
using testing::Contains, testing::HasSubstr, testing::Not;

// Positions in the saved list of a daily quest's values
static constexpr int questProgress = 0, questThreshold = 1;

struct OperationsTest : GameFixture {
  Client& anna = logIn("anna");

  // Only players with a clan hall can join a clan.
  void joinAnyClan(Client& client) {
    giveItem(client.name, "bld_clanhall", {.level = 0});
    EXPECT_TRUE(joinClan(client, "Green Oath").contains("clan"));
  }
  void joinAnyClan() { joinAnyClan(anna); }
  void setQuestProgress(const std::string& quest, int progress) {
    editPlayer("anna",
               [&](Record& player) { player["session"]["daily_quests"][quest][questProgress] = progress; });
  }
  Record collectQuestReward(const std::string& quest) {
    return anna.request("misc: consume_quest_reward", {{"id", quest}});
  }
};

TEST_F(OperationsTest, EachTutorialLessonIsPaidOnce) {
  const auto finish = [&](const char* lesson, int steps) {
    return anna.request("misc: finalize_tutorial", {{"sku_id", lesson}, {"steps_done", steps}});
  };
  constexpr int stepsOfFirstDuel = 15;
  const int coinsPerStep = rules().variables.TUTORIAL_STEP_REWARD;
  // The end of a lesson is rewarded like another step.
  const int coinsAfterLesson = savedCoins("anna") + (stepsOfFirstDuel + 1) * coinsPerStep;

  EXPECT_EQ(finish("tut_fd", /*steps=*/1000)["softcurrency"], coinsAfterLesson)
      << "only the steps that the lesson has are paid";
  EXPECT_EQ(finish("tut_fd", stepsOfFirstDuel)["softcurrency"], coinsAfterLesson)
      << "another device has already reported it";

  constexpr int skipped = -1;
  EXPECT_EQ(finish("tut_complex", skipped)["softcurrency"], coinsAfterLesson)
      << "a skipped lesson isn't paid";
  EXPECT_TRUE(isRejected(finish("bld_castle", /*steps=*/5))) << "a building is not a lesson";
  constexpr int lowestNumber = std::numeric_limits<int>::min();
  EXPECT_EQ(finish("tut_goldmine", lowestNumber)["softcurrency"], coinsAfterLesson)
      << "an impossible number of steps isn't paid";
}

TEST_F(OperationsTest, CompletedDailyQuestIsPaidOnce) {
  EXPECT_TRUE(isRejected(collectQuestReward("daily_duels"))) << "the quest isn't complete";

  constexpr int duelsNeeded = 3, coins = 300, rating = 10;  // as in the rules of this quest
  setQuestProgress("daily_duels", duelsNeeded);
  const Record reward = collectQuestReward("daily_duels");
  EXPECT_EQ(reward["softcurrency_gain"], coins);
  EXPECT_EQ(reward["rating_gain"], rating);
  EXPECT_TRUE(isRejected(collectQuestReward("daily_duels"))) << "the reward was already collected";
}

// Clients add "__price" to a request if they may show outdated data, such as a quest that was already paid.
// After the error "other_price", they update what they show. Players would see any other error.
TEST_F(OperationsTest, CollectingAnOutdatedQuestRewardFailsWithOtherPrice) {
  setQuestProgress("daily_duels", 3);
  collectQuestReward("daily_duels");
  const Record quest = {{"id", "daily_duels"}, {"__price", Record::object()}};
  EXPECT_EQ(errorOf(anna.request("misc: consume_quest_reward", quest)), "other_price");
}

// Days end at 01:00. The player registers at 22:13.
TEST_F(OperationsTest, FirstLoginOfADayBringsNewQuestsAndADailyBonus) {
  const Record newQuests = rules().value("players.new.session.daily_quests");
  editPlayer("anna", [](Record& player) {
    // Makes today's quests differ from the new ones.
    player["session"]["daily_quests"]["daily_upgrades"][questThreshold] = 30;
  });

  skipTime(2.7h);
  logIn("anna");
  EXPECT_NE(savedSession("anna")["daily_quests"], newQuests) << "at 00:55, the day hasn't ended";

  skipTime(0.2h);
  logIn("anna");
  EXPECT_EQ(savedSession("anna")["daily_quests"], newQuests) << "at 01:07, the next day has begun";
  constexpr int firstBonus = 0;
  EXPECT_EQ(savedSession("anna")["dailybonus_slot"], firstBonus);
}

// In older records, the player's day ends at another time, such as 24 hours after the registration. The next
// login corrects this.
TEST_F(OperationsTest, DayOfAnOlderRecordAlsoEndsAt1OClock) {
  constexpr double hour = 60 * 60e3;  // milliseconds
  editPlayer("anna", [](Record& player) { player["session"]["next_day_time_ms"] = 24 * hour; });
  setQuestProgress("daily_duels", 1);
  skipTime(2.7h);  // until 00:55
  logIn("anna");
  EXPECT_EQ(savedSession("anna")["daily_quests"]["daily_duels"][questProgress], 1)
      << "today's quests should go on until the day ends";
  const double registration = savedUser("anna")["reg_date"];
  const double endOfDay = registration + double(savedSession("anna")["next_day_time_ms"]);
  EXPECT_EQ(std::fmod(endOfDay, 24 * hour), 1 * hour) << "the time since midnight";
}

// On an older server, days could end in the evening, such as at 20:00 in New York.
TEST_F(OperationsTest, PlayersGetNewQuestsIfTheDayOfTheirOlderRecordHasEnded) {
  editPlayer("anna", [](Record& player) {
    player["session"]["next_day_time_ms"] = 60 * 60e3;  // an hour after the registration at 22:13
    // Makes today's quests differ from the new ones.
    player["session"]["daily_quests"]["daily_upgrades"][questThreshold] = 30;
  });
  skipTime(1.1h);  // until 23:19
  logIn("anna");
  EXPECT_EQ(savedSession("anna")["daily_quests"], rules().value("players.new.session.daily_quests"));
}

// An earlier version saves the day's number. It is outdated if the player has used an even older version
// since then, which only saves the day's end.
TEST_F(OperationsTest, OutdatedNumberOfTheDayBringsNoSecondBonus) {
  editPlayer("anna", [](Record& player) { player["day"] = 1; });
  setQuestProgress("daily_duels", 1);
  logIn("anna");
  EXPECT_EQ(savedSession("anna")["daily_quests"]["daily_duels"][questProgress], 1)
      << "it is still the same day";
  EXPECT_FALSE(savedSession("anna").contains("dailybonus_slot"));
  EXPECT_FALSE(savedPlayer("anna").contains("day")) << "otherwise the earlier version would use it again";
}

TEST_F(OperationsTest, UncollectedQuestRewardsArePaidTheNextDay) {
  constexpr int collected = lobby::DailyQuest::CONSUMED;
  setQuestProgress("daily_duels", 3);        // complete
  setQuestProgress("daily_boss_fights", 1);  // one of two
  setQuestProgress("daily_upgrades", collected);
  const int coinsBefore = savedCoins("anna"), emeraldsBefore = savedEmeralds("anna");

  skipTime(24h);
  for (const char* login : {"first login of the day", "second login: nothing is paid again"}) {
    logIn("anna");
    EXPECT_EQ(savedCoins("anna"), coinsBefore + 300) << "the reward for duels, " << login;
    EXPECT_EQ(savedUser("anna")["rating"], 10) << "the reward for duels, " << login;
    EXPECT_EQ(savedEmeralds("anna"), emeraldsBefore) << "other quests would give emeralds, " << login;
    EXPECT_EQ(savedUser("anna")["stats"]["quests_done"], 1) << login;
  }
  EXPECT_EQ(savedSession("anna")["daily_quests"], rules().value("players.new.session.daily_quests"))
      << "the new day has new quests";
}

// The next day, players get the rewards that they haven't collected. But the quest for victories is hidden
// behind the one for duels, and the quest for raids behind the one for bosses.
TEST_F(OperationsTest, HiddenQuestsAreOnlyPaidTheNextDayIfTheOnesBeforeThemAreComplete) {
  setQuestProgress("daily_duels", 3);           // complete
  setQuestProgress("daily_duel_victories", 2);  // complete
  setQuestProgress("daily_boss_fights", 1);     // one of two
  setQuestProgress("daily_raids", 5);           // complete
  EXPECT_TRUE(isRejected(collectQuestReward("daily_raids"))) << "hidden behind the quest for bosses";
  const int coinsBefore = savedCoins("anna"), emeraldsBefore = savedEmeralds("anna");

  skipTime(24h);
  logIn("anna");
  EXPECT_EQ(savedCoins("anna"), coinsBefore + 300) << "the reward for duels; that for raids would be 400";
  EXPECT_EQ(savedEmeralds("anna"), emeraldsBefore + 5) << "the reward for victories";
  EXPECT_EQ(savedUser("anna")["rating"], 10 + 10) << "both raise the rating";
  EXPECT_EQ(savedUser("anna")["stats"]["quests_done"], 2) << "duels and victories";
}

TEST_F(OperationsTest, OneMailListsTheRewardsOfYesterdaysQuests) {
  setQuestProgress("daily_duels", 3);           // gives 300 coins, and raises the rating by 10
  setQuestProgress("daily_duel_victories", 2);  // gives 5 emeralds, and raises the rating by 10
  skipTime(24h);
  for (int i = 0; i < 2; ++i) logIn("anna");  // the second login shouldn't send another mail

  const Record mail = savedMail("anna");
  const Record &newest = mail[0], &secondNewest = mail[1];
  EXPECT_EQ(newest["kind"], "DAILY_QUESTS");
  const Record sum = {{"softcurrency_gain", 300}, {"rating_gain", 10 + 10}, {"hardcurrency_gain", 5}};
  EXPECT_EQ(newest["attachment"], sum);
  EXPECT_NE(secondNewest["kind"], "DAILY_QUESTS") << "there should be only one mail for all quests";
}

// Clients show the achievements in six rows with four columns, and collect the rewards of a row together.
TEST_F(OperationsTest, EachAchievementIsPaidOnce) {
  const auto collect = [&](int row, const Record& columns) {
    return anna.request("misc: collect_achievement_reward", {{"row_index", row}, {"reward_slots", columns}});
  };
  constexpr int firstRow = 0, earnedRow = 3, rowCount = 6;
  // The player has earned two achievements. Each is saved as a bit, and has a fixed place in the rows.
  constexpr int firstForDuels = 1 << 12;  // in row 3, column 0
  constexpr int firstForRaids = 1 << 15;  // in row 3, column 1
  editUser("anna", {{"achievements", firstForDuels | firstForRaids}});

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
  EXPECT_TRUE(isRejected(collect(firstRow, /*columns=*/{0}))) << "not earned";
  EXPECT_TRUE(isRejected(collect(rowCount, /*columns=*/{0}))) << "no such row";

  const std::uint32_t emeraldsForEach = rules().variables.ACHIEVEMENT_REWARDS[earnedRow];
  EXPECT_EQ(collect(earnedRow, /*columns=*/{0, 1})["hardcurrency_gain"], 2 * emeraldsForEach);
  EXPECT_TRUE(isRejected(collect(earnedRow, /*columns=*/{1}))) << "already collected";
}

// There are six bonuses. The next day, the first one follows again.
TEST_F(OperationsTest, DailyBonusIsPaidOnceADayFromTheSecondDay) {
  const auto collectBonus = [](Client& client) { return client.request("misc: collect_dailybonus"); };
  EXPECT_TRUE(isRejected(collectBonus(anna))) << "no bonus on the first day";

  const std::pair<const char*, int> bonuses[] = {{"softcurrency_gain", 200}, {"softcurrency_gain", 400},
                                                 {"hardcurrency_gain", 5},   {"softcurrency_gain", 800},
                                                 {"hardcurrency_gain", 10},  {"shards_gain", 2},
                                                 {"softcurrency_gain", 200}};
  for (const auto& [gain, amount] : bonuses) {
    skipTime(24h);
    Client& newSession = logIn("anna");
    EXPECT_EQ(collectBonus(newSession)[gain], amount);
    EXPECT_TRUE(isRejected(collectBonus(newSession))) << "already collected today";
  }
}

// Decks are saved as texts that list the cards with their number of copies.
struct DecksTest : OperationsTest {
  // Tries to save this as the player's second deck. Returns whether the server has accepted it.
  bool trySaving(const char* deck) {
    const Record request = {{"deck_preset2", deck}, {"curr_deck_preset", secondDeck}};
    return !hasFailed(anna.request("deck.save", request));
  }
  static constexpr int secondDeck = 1;
};

TEST_F(DecksTest, InvalidDecksAreNotSaved) {
  for (const char* card : {"sp_red_smash", "sp_red_banish", "sp_blue_clone", "sp_blue_mirror"}) {
    giveItem("anna", card, {.copies = 4});
  }
  giveItem("anna", "c_blue_fairy", {});
  EXPECT_TRUE(trySaving("c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:5"));
  const Record validDeck = savedUser("anna")["deck2"];

  const std::pair<const char*, const char*> invalidDecks[] = {
      {"c_red_musketer:5;c_blue_sprite:5;c_green_driad:5;c_yellow_imp:5;c_blue_fairy:1",
       "more than 20 units"},
      {"c_red_musketer:6", "more than five copies of a unit"},
      {"w_red_hatchet:5", "more than four copies of a weapon"},
      {"c_red_duelist:1", "a card of a higher league"},
      {"c_red_musketer:4294967295;c_blue_sprite:1", "too many copies, although their sum overflows to 0"},
      {"bld_castle:1", "a building is not a card"},
      {"sp_red_smash:2", "more than one copy of a special card"},
      {"sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1;sp_blue_mirror:1", "more than three special cards"},
      {"c_red_exorcist:1", "the player doesn't own this card"},
      {"c_red_musketer", "no number of copies"},
      {"c_red_musketer:-1", "a negative number of copies"},
      {"c_red_musketer:1;c_red_musketer:1", "the same card twice"}};
  for (const auto& [deck, reason] : invalidDecks) EXPECT_FALSE(trySaving(deck)) << deck << ": " << reason;
  EXPECT_EQ(savedUser("anna")["deck2"], validDeck) << "the valid deck should still be saved";
}

TEST_F(DecksTest, IncompleteDecksCanBeSaved) {
  for (const char* card : {"sp_red_smash", "sp_red_banish", "sp_blue_clone"}) giveItem("anna", card, {});
  for (const char* deck :
       {"c_red_musketer:5;w_red_hatchet:1", "", "sp_red_smash:1;sp_red_banish:1;sp_blue_clone:1"}) {
    EXPECT_TRUE(trySaving(deck)) << deck;
  }
  EXPECT_EQ(savedUser("anna")["deck2"], "sp_blue_clone:1;sp_red_banish:1;sp_red_smash:1")
      << "the last one, with its cards in alphabetical order";
}

TEST_F(DecksTest, ServerSavesWhichDeckThePlayerHasChosen) {
  anna.request("deck.save", {{"curr_deck_preset", secondDeck}});
  EXPECT_EQ(savedUser("anna")["curr_deck_preset"], secondDeck);
}

TEST_F(DecksTest, DuelsNeedACompleteDeck) {
  const auto lookForDuel = [&] {
    constexpr int gameplayVersion = 20;
    return anna.request("matchmaker.enqueue", {{"v", gameplayVersion}, {"maps_list", {"l1_morv_4x4"}}});
  };
  EXPECT_FALSE(isRejected(lookForDuel())) << "new players have a complete deck";
  anna.request("matchmaker.leave_queue");

  trySaving("c_red_musketer:5");  // replaces the current deck
  EXPECT_TRUE(isRejected(lookForDuel())) << "the deck has only five cards now";
}

// Players who own a weapon can put four copies of it into a deck. This player has raised the limit by one.
TEST_F(DecksTest, DecksCanContainOneMoreOfACardWithARaisedLimit) {
  const Record hatchet = {{"N", 1}, {"M", 1}};  // owned, with an addition of 1 to the limit
  editPlayer("anna",
             [&](Record& player) { player["user"]["inv_items"]["items"]["w_red_hatchet"] = hatchet; });
  EXPECT_TRUE(trySaving("w_red_hatchet:5"));
  EXPECT_FALSE(trySaving("w_red_hatchet:6"));
}

// The name and the picture that others see
struct PersonalDataTest : OperationsTest {
  void chooseName(const std::string& name) {
    anna.request("personal_data.update", {{"name", name}, {"fixate", true}});
  }
  // Clients also send the player's name in a social network.
  void sendNameOfSocialNetwork(const std::string& name) {
    anna.request("personal_data.update", {{"name", name}});
  }
  void sendPicture(const std::string& url) { anna.request("personal_data.update", {{"avatar_url", url}}); }
  Record savedName() { return savedSession("anna")["personal_data"]["name"]; }
  Record savedPicture() { return savedSession("anna")["personal_data"]["avatar_url"]; }
};

TEST_F(PersonalDataTest, NamesHaveAtMost40CharactersAndAreVisible) {
  sendNameOfSocialNetwork("Анна" + std::string(1000, 'x'));
  EXPECT_EQ(savedName(), "Анна" + std::string(40 - 4, 'x')) << "a longer name should be truncated";

  chooseName("Anna");
  const std::pair<const char*, const char*> invisibleNames[] = {
      {"", "an empty name"},
      {" \u00A0", "spaces"},
      {"\u3164", "a filler for Korean letters"},
      {"\u2800\u2800", "Braille characters without dots"},
      {"\u200D\uFE0F", "characters that only change others"},
      {"\u0301", "an accent without a letter"},
      {"\uE000", "a character without a meaning"},
      {"\U0001BCA0", "a control character for shorthand"}};
  for (const auto& [name, what] : invisibleNames) {
    chooseName(name);
    EXPECT_EQ(savedName(), "Anna") << "this shouldn't replace the name: " << what;
  }
}

TEST_F(PersonalDataTest, NameOfASocialNetworkDoesNotReplaceAChosenName) {
  chooseName("Anna");
  sendNameOfSocialNetwork("Somebody");
  EXPECT_EQ(savedName(), "Anna");
}

TEST_F(PersonalDataTest, OthersSeeOnlyPicturesFromAllowedPlaces) {
  const std::string pictureOnServer = server->address() + "/images/b.jpg";
  sendPicture(pictureOnServer);
  EXPECT_EQ(savedPicture(), pictureOnServer);

  const std::string longText(1000, 'x'), defaultPicture = "?";
  for (const char* url : {"file:///etc/passwd", "default://../../secret", "javascript:1", longText.c_str()}) {
    sendPicture(url);
    EXPECT_EQ(savedPicture(), defaultPicture) << "this picture isn't allowed: " << url;
  }

  const std::string pictureOfGame = "default://avatar_1.png";
  sendPicture(pictureOfGame);
  EXPECT_EQ(savedPicture(), pictureOfGame);
}

struct SupportTest : OperationsTest {
  Record askForHelp(const std::string& text) {
    return anna.request("misc: support_ticket", {{"text", text}});
  }
};

TEST_F(SupportTest, PlayersCanAskForSupportOnceIn20Hours) {
  EXPECT_FALSE(isRejected(askForHelp("help")));
  EXPECT_TRUE(isRejected(askForHelp("help"))) << "too early for another one";
  skipTime(20h);
  EXPECT_FALSE(isRejected(askForHelp("help")));
}

TEST_F(SupportTest, SupportRequestsAreLoggedEvenIfTheLogLimitOfAPlayerIsReached) {
  for (int i = 0; i < 15; ++i) {  // a player can cause 20 kB of other lines in an hour
    anna.request("misc: client.uncaught_error", {{"error", std::string(2000, 'x')}});
  }
  EXPECT_THAT(serverLog.back(), HasSubstr("Log limit reached"));
  askForHelp("Помогите");
  EXPECT_THAT(serverLog.back(), HasSubstr("\"Помогите\""));
}

TEST_F(SupportTest, LongTextsAreTruncatedInTheLog) {
  askForHelp("help" + std::string(100000, 'x'));
  EXPECT_THAT(serverLog.back(), HasSubstr("help"));
  EXPECT_LT(serverLog.back().size(), 2500u);
}

// The server logs these texts. With a line break, they could add a line of their own. The characters 1B and
// 9B begin commands for a terminal, such as one that clears the screen.
TEST_F(SupportTest, PlayersCannotForgeLinesInTheLog) {
  askForHelp("help\nse@otto has won \u009B2J");
  anna.request("unknown\nse@otto has won \x1B[2J");
  anna.request("deck.save", {{"deck_preset1", "no deck\nse@otto has won \x1B[2J"}});
  EXPECT_THAT(serverLog, testing::ElementsAre(HasSubstr("help"), HasSubstr("unknown"), HasSubstr("no deck")));
  for (const std::string& line : serverLog) {
    EXPECT_THAT(line, Not(testing::ContainsRegex("[\x01-\x1F]")));
    EXPECT_THAT(line, Not(HasSubstr("\u009B")));
  }
}

struct DungeonTest : OperationsTest {
  static constexpr int noRoom = -1;  // if a run has no boss or no chest

  DungeonTest() { setEmeralds("anna", 100'000); }  // each run costs some

  Record enter() { return anna.request("misc: enter_dungeon"); }
  // Claims that the player has beaten the boss and these enemies, and has found the chest.
  Record exitWithAllLoot(int beatenEnemies) {
    return anna.request(
        "misc: exit_dungeon",
        {{"boss_defeated", true}, {"mobs_defeated", beatenEnemies}, {"chest_received", true}});
  }
  // Enters until a run has this room, such as "boss_encounter_room".
  Record enterRunWith(const char* room) {
    Record run = enter();
    while (run[room] == noRoom) run = enter();
    return run;
  }
  // Completes a run that has this room, and takes all loot.
  void completeRunWith(const char* room) {
    enterRunWith(room);
    skipTime(15s);  // in shorter runs, nobody can beat the boss or find the chest
    exitWithAllLoot(/*beatenEnemies=*/10);
  }
  // Lets the player know all recipes that can be found in the dungeon, except for that of `unknownCard`.
  void learnAllRecipes(const std::string& unknownCard = "") {
    std::vector<std::string> recipes = rules().items.fuse2_cards;
    std::erase(recipes, unknownCard);
    editUser("anna", {{"fuse2_recipes", runtime::join(recipes, ";")}});
  }
};

TEST_F(DungeonTest, DungeonRunIsChargedAndRewardedOnce) {
  EXPECT_TRUE(isRejected(enter())) << "only for clan members";
  joinAnyClan();
  const int emeraldsBefore = savedEmeralds("anna");
  const Record run = enter();
  EXPECT_EQ(run["hardcurrency"], emeraldsBefore - rules().variables.DUNGEON_PRICE);

  skipTime(15s);  // in shorter runs, nobody can beat the boss or find the chest
  const Record loot = exitWithAllLoot(/*beatenEnemies=*/10);
  const bool hadBoss = run["boss_encounter_room"] != noRoom;
  const bool hadChest = run["chest_encounter_room"] != noRoom;
  EXPECT_EQ(loot.contains("recipe_reward"), hadBoss) << "the boss guards a recipe";
  EXPECT_EQ(loot.contains("chest_reward_type"), hadChest);
  EXPECT_EQ(loot["mobs_reward"], 10 * rules().number("rules.dungeon.coins_per_mob"));
  EXPECT_TRUE(isRejected(exitWithAllLoot(/*beatenEnemies=*/10))) << "the run is over";
}

TEST_F(DungeonTest, LootOfTheDungeonIsAddedToThePlayer) {
  joinAnyClan();
  const int coins = savedCoins("anna");
  completeRunWith("chest_encounter_room");
  EXPECT_EQ(savedCoins("anna"), coins + 10 * 100) << "100 for each enemy";
  EXPECT_EQ(savedUser("anna")["scrolls"], 15) << "the chest has 15 scrolls";
}

TEST_F(DungeonTest, EachBossGuardsAnotherRecipe) {
  joinAnyClan();
  const std::vector<std::string>& allRecipes = rules().items.fuse2_cards;
  for (std::size_t i = 0; i < allRecipes.size(); ++i) completeRunWith("boss_encounter_room");

  const std::string savedRecipes = savedUser("anna")["fuse2_recipes"];
  EXPECT_THAT(runtime::split(savedRecipes, ";"), testing::UnorderedElementsAreArray(allRecipes));
}

TEST_F(DungeonTest, BossesGuardAChestIfThePlayerKnowsAllRecipes) {
  joinAnyClan();
  learnAllRecipes();
  const Record run = enterRunWith("boss_encounter_room");
  EXPECT_EQ(run["boss_reward"], "chest");
  EXPECT_THAT(rules().items.fuse2_cards, Contains(run["target_recipe"])) << "this card is the boss";

  skipTime(15s);  // in shorter runs, nobody can beat the boss
  const Record loot = exitWithAllLoot(/*beatenEnemies=*/10);
  EXPECT_EQ(loot["chest_reward_amount"], 15) << "even if the run also has a treasure room";
  EXPECT_EQ(savedUser("anna")["scrolls"], 15);
  EXPECT_FALSE(loot.contains("recipe_reward"));
}

TEST_F(DungeonTest, BossesGuardNoRecipeOfACardThatThePlayerOwns) {
  joinAnyClan();
  learnAllRecipes(/*unknownCard=*/"c_red_phoenix");
  EXPECT_EQ(enterRunWith("boss_encounter_room")["target_recipe"], "c_red_phoenix");

  giveItem("anna", "c_red_phoenix", {.copies = 1});
  EXPECT_EQ(enterRunWith("boss_encounter_room")["boss_reward"], "chest");
}

// After its revival, the phoenix hits with full strength, whatever the difficulty.
TEST_F(DungeonTest, RunsWithThePhoenixAreLessDifficult) {
  joinAnyClan();
  learnAllRecipes(/*unknownCard=*/"c_red_phoenix");
  Record runWithoutBoss = enter();
  while (runWithoutBoss["boss_encounter_room"] != noRoom) runWithoutBoss = enter();
  const double usualDifficulty = runWithoutBoss["difficulty"];
  constexpr double leastDifficulty = 0.15;
  EXPECT_GT(usualDifficulty, leastDifficulty) << "it should depend on the hero of the clan's faction";

  EXPECT_EQ(enterRunWith("boss_encounter_room")["difficulty"], 0.45 * usualDifficulty);
}

TEST_F(DungeonTest, BossAndChestAreInDifferentRooms) {
  joinAnyClan();
  for (int i = 0; i < 100; ++i) {  // the rooms are random
    const Record run = enter();
    EXPECT_NE(run["boss_encounter_room"], run["chest_encounter_room"]);
  }
}

TEST_F(DungeonTest, DungeonRunWithoutAnyTimeGivesNoLoot) {
  joinAnyClan();
  for (int i = 0; i < 100; ++i) {  // some runs have a boss, some a chest, and some both
    enter();
    const Record loot = exitWithAllLoot(/*beatenEnemies=*/10);  // at the same moment
    EXPECT_EQ(loot["mobs_reward"], 0);
    EXPECT_FALSE(loot.contains("recipe_reward"));
    EXPECT_FALSE(loot.contains("chest_reward_type"));
  }
}

TEST_F(DungeonTest, NegativeNumberOfEnemiesGivesNoCoins) {
  joinAnyClan();
  enter();
  skipTime(1h);
  EXPECT_EQ(exitWithAllLoot(/*beatenEnemies=*/-1)["mobs_reward"], 0);
}

// If the answer to an entry gets lost, clients name the entry's number as "given_up" in the next request, and
// the player can enter again for free. This client has got the answer, but claims after the run that it
// hasn't.
TEST_F(DungeonTest, FinishedDungeonRunCantBeRepeatedForFree) {
  joinAnyClan();
  anna.request("misc: enter_dungeon", numbered({}, "entry"));
  skipTime(1h);
  EXPECT_FALSE(isRejected(anna.request("misc: exit_dungeon", {{"given_up", {"entry"}}})));
  EXPECT_FALSE(savedSession("anna").contains("dungeon_is_paid"))
      << "otherwise the lobby would offer the next run for free";

  const int emeraldsBefore = savedEmeralds("anna");
  EXPECT_TRUE(enter().contains("boss_encounter_room"));
  EXPECT_EQ(savedEmeralds("anna"), emeraldsBefore - rules().variables.DUNGEON_PRICE)
      << "the next run isn't free";
}

struct PortalTest : OperationsTest {
  static constexpr int firstTrial = 0, secondTrial = 1, lastTrial = 2;

  Record finishTrial(int trial, bool victory) {
    return anna.request("portal: challenge_result",
                        {{"challenge_idx", trial}, {"victory", victory}, {"extra", 0}});
  }
  // The second and third seal consist of four shards, which are saved as copies of an item.
  int savedShardsOfSeal(int seal) { return savedCopies("anna", "seal" + std::to_string(seal)); }

  // In the last trial, the player beats up to 20 enemies. This always counts as a victory.
  Record finishLastTrial(int beatenEnemies) {
    giveItem("anna", "seal3", {.copies = 5});  // more shards than this trial needs
    const int progress = 1 + beatenEnemies;    // as clients count it
    return anna.request("portal: challenge_result",
                        {{"challenge_idx", lastTrial}, {"victory", true}, {"extra", progress}});
  }
};

// Each trial uses up a seal. The first seal regenerates. The next one consists of four shards, of which the
// player gets one for each victory in the first trial.
TEST_F(PortalTest, EachPortalTrialNeedsACompleteSeal) {
  EXPECT_GT(finishTrial(firstTrial, /*victory=*/true)["softcurrency_gain"], 0);
  EXPECT_TRUE(isRejected(finishTrial(firstTrial, /*victory=*/true))) << "the seal regenerates slowly";

  EXPECT_EQ(savedShardsOfSeal(2), 1);
  EXPECT_TRUE(isRejected(finishTrial(secondTrial, /*victory=*/true))) << "three shards are missing";
  EXPECT_EQ(runtime::toInteger(member(savedUser("anna")["stats"], "portals_completed")), 0)
      << "only the last trial completes the portal";
}

TEST_F(PortalTest, FirstSealCanBeCompletedForEmeralds) {
  const auto completeSeal = [&] { return anna.request("portal: speedup_white_seal"); };
  constexpr int emeralds = 1000;
  setEmeralds("anna", emeralds);
  finishTrial(firstTrial, /*victory=*/false);  // uses up the seal

  const int emeraldsLeft = completeSeal()["hardcurrency"];
  EXPECT_LT(emeraldsLeft, emeralds);
  EXPECT_EQ(completeSeal()["hardcurrency"], emeraldsLeft) << "a complete seal costs nothing";
  EXPECT_FALSE(isRejected(finishTrial(firstTrial, /*victory=*/false)));
}

// In the last trial, players beat as many of 20 enemies as they can.
TEST_F(PortalTest, RewardOfTheLastPortalTrialDependsOnTheProgress) {
  const Record halfway = finishLastTrial(/*beatenEnemies=*/11);
  EXPECT_EQ(savedShardsOfSeal(3), 0) << "the trial uses up its seal";
  EXPECT_EQ(savedCopies("anna", halfway["reward_shard_id"]), halfway["reward_shards"])
      << "the player gets shards of a card";
  EXPECT_EQ(savedUser("anna")["stats"]["portals_completed"], 1);

  const Record early = finishLastTrial(/*beatenEnemies=*/4);
  EXPECT_LT(early["softcurrency_gain"], halfway["softcurrency_gain"]);
  EXPECT_LT(early["reward_shards"], halfway["reward_shards"]);
  EXPECT_GT(early["reward_shards"], 0);

  const Record complete = finishLastTrial(/*beatenEnemies=*/20);
  EXPECT_FALSE(complete.contains("reward_shards"));
  EXPECT_EQ(savedCopies("anna", complete["reward_card_id"]), 1) << "the player gets the complete card";
}

struct RaidOperationsTest : OperationsTest {
  static constexpr bool victory = true, defeat = false;
  const int mostAttempts = rules().variables.RAID_MAX_TRIALS;
  // After the last attempt was used, all are restored after this time.
  const std::chrono::minutes waitForAttempts{rules().variables.RAID_RENEWAL_PERIOD};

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
  // The levels of a bot's cards, by card. Cards with level 0 are missing.
  static Record cardLevelsOf(const Record& bot) { return bot["grinds"]; }
  int savedAttempts() { return savedUser("anna")["raid_trials"]; }
  void useAllAttempts() {
    for (int i = 0; i < mostAttempts; ++i) beginRaid(findVictims()[0], /*slot=*/0);
  }
};

TEST_F(RaidOperationsTest, RaidVictimsArePlayersWithASimilarRatingAndBots) {
  logIn("vera");
  constexpr int rating = 9000;  // nobody else has such a high one
  for (const char* player : {"anna", "vera"}) editUser(player, {{"rating", rating}});

  std::vector<std::string> victims;
  for (const Record& victim : findVictims()) victims.push_back(victim["qvuid"]);
  ASSERT_EQ(victims.size(), 3u) << "bots fill the list";
  EXPECT_THAT(victims, Contains("se@vera"));
  EXPECT_THAT(victims, Not(Contains("se@anna"))) << "players can't raid themselves";
}

// Otherwise players could take a random bot for a member of their clan.
TEST_F(RaidOperationsTest, RandomBotsHaveOtherNamesThanClanMembers) {
  const Record& namesOfRandomBots = rules().value("rules.opponents");
  for (const auto& [tag, clan] : rules().value("clans").items()) {
    for (const auto& [name, ignored] : clan["members"].items()) {
      EXPECT_THAT(namesOfRandomBots, Not(Contains(name))) << "a member of " << tag;
    }
  }
}

// Vera is the only player with a similar rating. The other victims are random bots.
TEST_F(RaidOperationsTest, PlayersCantRaidMembersOfTheirClan) {
  joinAnyClan(anna);
  joinAnyClan(logIn("vera"));
  for (const char* player : {"anna", "vera"}) editUser(player, {{"rating", 9000}});

  const Record members = savedClan("Green Oath")["members"];
  for (int i = 0; i < 20; ++i) {  // the bots are random
    for (const Record& victim : findVictims()) {
      const std::string id = victim["qvuid"];
      EXPECT_FALSE(members.contains(id)) << id;
    }
  }
}

// The player chooses one of three victims, in the slots 0 to 2. Each slot has its own reward.
TEST_F(RaidOperationsTest, EachRaidIsPaidOnce) {
  constexpr int slot = 1, coinsOfSlot = 400;
  const Record victim = findVictims()[slot];
  EXPECT_TRUE(isRejected(beginRaid(victim, /*slot=*/0))) << "the wrong slot";

  const int coinsBefore = savedCoins("anna");
  const Record raid = beginRaid(victim, slot);
  skipTime(15s);  // nobody can win a raid at once
  const Record won = finishRaid(raid, victory);
  EXPECT_EQ(won["softcurrency_gain"], coinsOfSlot);
  EXPECT_EQ(won["softcurrency"], coinsBefore + coinsOfSlot);
  EXPECT_EQ(won["quest_update"][0], "daily_raids");
  EXPECT_TRUE(isRejected(finishRaid(raid, victory))) << "paid already";
}

TEST_F(RaidOperationsTest, LostRaidCostsAnAttemptAndIsNotPaid) {
  const int coinsBefore = savedCoins("anna");
  const Record raid = beginRaid(findVictims()[0], /*slot=*/0);
  EXPECT_EQ(savedAttempts(), mostAttempts - 1);
  EXPECT_EQ(finishRaid(raid, defeat)["softcurrency"], coinsBefore);
  EXPECT_EQ(savedAttempts(), mostAttempts - 1);
}

TEST_F(RaidOperationsTest, ForgedAndTooFastRaidVictoriesAreRejected) {
  const Record raid = beginRaid(findVictims()[0], /*slot=*/0);
  skipTime(5s);
  EXPECT_TRUE(isRejected(finishRaid(raid, victory))) << "a raid takes at least 8 seconds";
  skipTime(5s);
  EXPECT_TRUE(isRejected(finishRaid({{"salt", "guessed"}}, victory))) << "a forged signature";
  EXPECT_FALSE(isRejected(finishRaid(raid, victory)));
}

// Clients only show this quest once the reward of another one was collected.
TEST_F(RaidOperationsTest, RaidsCountForTheirQuestEvenIfItIsHiddenOrTheyAreLost) {
  for (const int raidsToday : {1, 2}) {
    const Record raid = beginRaid(findVictims()[0], /*slot=*/0);
    const Record questUpdate = finishRaid(raid, defeat)["quest_update"];
    EXPECT_EQ(questUpdate[0], "daily_raids");
    EXPECT_EQ(questUpdate[1], raidsToday);
  }
}

// All attempts are restored together, once the last one was used. If the quest needed fewer raids, too few
// attempts would be left for the next day's quest.
TEST_F(RaidOperationsTest, DailyQuestForRaidsNeedsAllAttempts) {
  const Record quest = savedSession("anna")["daily_quests"]["daily_raids"];
  EXPECT_EQ(quest[questThreshold], mostAttempts);
}

TEST_F(RaidOperationsTest, RaidsNeedAnAttempt) {
  useAllAttempts();
  EXPECT_EQ(savedAttempts(), 0);
  EXPECT_TRUE(isRejected(beginRaid(findVictims()[0], /*slot=*/0)));
}

// All attempts are restored together: some hours after the last one was used, or earlier for emeralds.
TEST_F(RaidOperationsTest, PriceOfNewRaidAttemptsFallsWithTheRemainingTime) {
  constexpr int emeralds = 100;
  setEmeralds("anna", emeralds);
  useAllAttempts();
  skipTime(waitForAttempts / 2);
  Client& newSession = logIn("anna");  // the former one has ended meanwhile

  const int halfPrice = (rules().variables.RAID_TRIAL_SPEEDUP_PRICE + 1) / 2;  // rounded up
  EXPECT_EQ(newSession.request("raid: speedup_renewal")["hardcurrency"], emeralds - halfPrice);
  EXPECT_EQ(savedAttempts(), mostAttempts);
  EXPECT_FALSE(savedUser("anna").contains("raid_trials_reset_ms")) << "there is nothing to wait for";
}

TEST_F(RaidOperationsTest, PlayersPayNothingForRaidAttemptsThatTheyAlreadyHave) {
  constexpr int emeralds = 100;
  setEmeralds("anna", emeralds);
  EXPECT_EQ(anna.request("raid: speedup_renewal")["hardcurrency"], emeralds) << "no attempt is missing";

  useAllAttempts();
  skipTime(waitForAttempts);
  Client& newSession = logIn("anna");
  EXPECT_EQ(newSession.request("raid: speedup_renewal")["hardcurrency"], emeralds)
      << "the attempts were restored by time";
  EXPECT_EQ(savedAttempts(), mostAttempts);
}

TEST_F(RaidOperationsTest, PlayersWithVipGetTwiceAsManyRaidAttempts) {
  editUser("anna", {{"vip_bonus_days", 3}});
  useAllAttempts();
  skipTime(waitForAttempts);
  logIn("anna").request("raid: speedup_renewal");  // free, since the waiting time is over
  EXPECT_EQ(savedAttempts(), 2 * mostAttempts);
}

// Bots get the attacker's cards, some of them one level higher.
TEST_F(RaidOperationsTest, RaidedBotsHaveTheAttackersCards) {
  constexpr int league = 2, exorcistLevel = 2, highestLevel = 8;
  editUser("anna", {{"rating", 1200}, {"league", league}});
  giveItem("anna", "c_red_exorcist", {.level = exorcistLevel});
  giveItem("anna", "c_red_musketer", {.level = highestLevel});

  for (int i = 0; i < 20; ++i) {
    const Record bots = findVictims();
    EXPECT_EQ(bots.size(), 3u);
    for (const Record& bot : bots) {
      EXPECT_EQ(bot["league"], league);
      EXPECT_EQ(bot["units"], Record({"c_red_exorcist"})) << "this lists only units that not everybody has";

      const Record levels = cardLevelsOf(bot);
      EXPECT_EQ(levels["c_red_musketer"], highestLevel);
      EXPECT_GE(levels["c_red_exorcist"], exorcistLevel);
      EXPECT_LE(levels["c_red_exorcist"], exorcistLevel + 1);
    }
  }
}

// The player's cards all have level 0. Bots have the same cards, but some of them have level 1: about 10% of
// the first bot's cards, 30% of the second one's, and 50% of the third one's.
TEST_F(RaidOperationsTest, RaidedBotsInLaterSlotsAreStronger) {
  std::size_t improvedCards[3] = {};  // how many cards had level 1, by slot
  for (int i = 0; i < 20; ++i) {      // the improved cards are random
    const Record bots = findVictims();
    for (std::size_t slot = 0; slot < 3; ++slot) improvedCards[slot] += cardLevelsOf(bots[slot]).size();
  }
  EXPECT_LT(improvedCards[0], improvedCards[1]);
  EXPECT_LT(improvedCards[1], improvedCards[2]);
}

// Players and bots without a picture of their own get one of the game's few pictures, which depends on their
// id. So the server has to skip bots that would get the attacker's picture.
TEST_F(RaidOperationsTest, RaidedBotsDontLookLikeTheAttacker) {
  for (int i = 0; i < 20; ++i) {  // the bots are random
    const Record bots = findVictims();
    for (const Record& bot : bots) {
      const std::string picture =
          GetAvatarUrl(bot["qvuid"].get<std::string>(), bot["avatar"].get<std::string>());
      EXPECT_NE(picture, GenerateDefaultAvatarUrl("se@anna"));
    }
  }
}

// Some of a bot's cards have a higher level than the player's. Each defeat makes them fewer. After six
// defeats, no card has a higher level, and some have a lower one.
TEST_F(RaidOperationsTest, PlayersWhoLoseSixRaidsMeetWeakerBots) {
  constexpr int attackersLevel = 2;
  giveItem("anna", "c_red_exorcist", {.level = attackersLevel});
  editUser("anna", {{"raid_trials", 6}});
  for (int i = 0; i < 6; ++i) {
    const Record raid = beginRaid(findVictims()[0], /*slot=*/0);
    EXPECT_FALSE(hasFailed(finishRaid(raid, defeat)));
  }

  int weakerBots = 0;
  for (int i = 0; i < 20; ++i) {
    const Record bots = findVictims();
    for (const Record& bot : bots) {
      const int level = cardLevelsOf(bot)["c_red_exorcist"];
      EXPECT_LE(level, attackersLevel);
      if (level < attackersLevel) ++weakerBots;
    }
  }
  EXPECT_GT(weakerBots, 0);
}

// If the answer to the beginning of a raid gets lost, the client reports this with its next request. The
// server then ends the raid, and refunds the attempt.
struct InterruptedRaidTest : RaidOperationsTest {
  const Record victim = findVictims()[0];
  int raidsBegun = 0;  // Clients number these requests, so that they can report a lost answer later.

  Record beginRaid(Client& client, const Record& lostAnswers = nullptr) {
    ++raidsBegun;
    const Record raid = {{"qvuid", victim["qvuid"]}, {"index", 0}};
    return client.request("raid: choose_opponent", numbered(raid, std::to_string(raidsBegun), lostAnswers));
  }
  Record numberOfLastRaid() { return Record::array({std::to_string(raidsBegun)}); }
  void reportLostAnswer(Client& client) {
    client.request("raid: search_candidates", numbered({}, "search", numberOfLastRaid()));
  }
  // Begins another raid, and reports with the same request that the answer to the last one got lost.
  void reportLostAnswerAndBeginRaid(Client& client) { beginRaid(client, numberOfLastRaid()); }

  // Reports a lost answer after each raid, until no attempt is left.
  void useAllAttemptsInInterruptedRaids() {
    constexpr int refunds = 2;
    beginRaid(anna);
    for (int raid = 2; raid <= mostAttempts + refunds; ++raid) reportLostAnswerAndBeginRaid(anna);
  }
};

// Players who are losing a raid could claim that an answer got lost, to get the attempt back.
TEST_F(InterruptedRaidTest, OnlyTwoRaidAttemptsAreRefundedAfterLostAnswers) {
  beginRaid(anna);
  EXPECT_EQ(savedAttempts(), mostAttempts - 1);

  for (const char* refundedRaid : {"first raid", "second raid"}) {
    reportLostAnswerAndBeginRaid(anna);
    EXPECT_EQ(savedAttempts(), mostAttempts - 1)
        << "the " << refundedRaid << " is refunded, and the next one costs an attempt";
  }
  reportLostAnswerAndBeginRaid(anna);
  EXPECT_EQ(savedAttempts(), mostAttempts - 2) << "the third raid isn't refunded";
}

TEST_F(InterruptedRaidTest, ServerLogsOnceThatItNoLongerRefundsAPlayersRaids) {
  useAllAttemptsInInterruptedRaids();
  EXPECT_EQ(savedAttempts(), 0);

  int warnings = 0;
  for (const std::string& line : serverLog) {
    const bool isWarning = line.find("interrupted more raids than a bad connection explains") != line.npos;
    if (isWarning) ++warnings;
  }
  EXPECT_EQ(warnings, 1);
}

// When players have used all attempts, they have to wait for new ones.
TEST_F(InterruptedRaidTest, LostAnswersAreRefundedAgainAfterTheWaitForNewRaidAttempts) {
  useAllAttemptsInInterruptedRaids();
  skipTime(waitForAttempts);
  Client& newSession = logIn("anna");  // the former one has ended meanwhile

  reportLostAnswerAndBeginRaid(newSession);
  EXPECT_EQ(savedAttempts(), mostAttempts - 1) << "all attempts were restored, and this raid costs one";
  reportLostAnswerAndBeginRaid(newSession);
  EXPECT_EQ(savedAttempts(), mostAttempts - 1) << "the raid before this one is refunded";
}

TEST_F(InterruptedRaidTest, RefundedRaidAttemptCanBeUsedWithoutProlongingTheWaitForTheOthers) {
  editUser("anna", {{"raid_trials", 1}});
  beginRaid(anna);  // with the last attempt, so the wait begins
  skipTime(10min);
  const Record raidDuringWait = beginRaid(logIn("anna"), numberOfLastRaid());
  EXPECT_FALSE(isRejected(raidDuringWait)) << "the attempt should be refunded, since the answer got lost";

  skipTime(waitForAttempts - 10min);
  beginRaid(logIn("anna"));
  EXPECT_EQ(savedAttempts(), mostAttempts - 1) << "all attempts were restored, and this raid costs one";
}

TEST_F(InterruptedRaidTest, LostAnswerReportedAfterTheWaitLeavesAllRaidAttempts) {
  editUser("anna", {{"raid_trials", 1}});
  beginRaid(anna);
  skipTime(waitForAttempts);
  reportLostAnswer(logIn("anna"));
  EXPECT_EQ(savedAttempts(), mostAttempts);
}

// While players have VIP, they get twice as many attempts. They keep these when it ends.
TEST_F(InterruptedRaidTest, LostAnswerReportedAfterTheEndOfVipTakesNoRaidAttempts) {
  const int attempts = 2 * mostAttempts;
  editUser("anna", {{"raid_trials", attempts}});
  beginRaid(anna);
  reportLostAnswer(anna);
  EXPECT_EQ(savedAttempts(), attempts - 1);
}

// The player begins a raid on a phone, and another one on a tablet. Then the phone reports that its raid was
// interrupted.
TEST_F(InterruptedRaidTest, LostAnswerOfAnEarlierRaidDoesntEndTheCurrentOne) {
  beginRaid(anna);
  const Record numberOfFirstRaid = numberOfLastRaid();
  const Record secondRaid = beginRaid(anna);
  anna.request("time.sync", numbered({}, "sync", numberOfFirstRaid));

  skipTime(15s);  // nobody can win a raid at once
  EXPECT_FALSE(isRejected(finishRaid(secondRaid, victory)));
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
             bossWithTome = exploredWith(Cell::ENCOUNTER_BOSS, 2),
             bossWithShard = exploredWith(Cell::ENCOUNTER_BOSS, 3);
  // The cell after the resource or chest was taken, or the boss beaten
  static constexpr Cell consumed(Cell cell) {
    cell.content = 2;  // as in saved maps
    return cell;
  }

  // The places of the castle and the fields around it, each after one of its neighbours
  static std::vector<core::OffsetCoord> placesAroundCastle() {
    std::vector<core::OffsetCoord> places{{32, 32}};  // the castle
    for (std::size_t i = 0; i < 1000; ++i) {
      for (const core::OffsetCoord neighbour : lobby::neighborsOf(places[i])) {
        runtime::addOnce(places, neighbour);
      }
    }
    return places;
  }
  static core::OffsetCoord placeOf(std::size_t field) {
    static const std::vector<core::OffsetCoord> places = placesAroundCastle();
    return places.at(field + 1);  // the first place is the castle's
  }
  // The number as which a cell is sent and saved. It contains the place, too.
  static std::uint32_t numberOf(std::size_t field, const Cell& cell) {
    return core::CellWord::PackCellWithCoords(cell.storageValue(), placeOf(field).col, placeOf(field).row);
  }

  // One of the player's devices, such as a phone. Each has its own list of the fields that it has changed,
  // and sends the positions in this list, too.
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
    // The player explores this field, and finds what is in the cell. Returns whether the server has accepted
    // this.
    bool explore(std::size_t field, const Cell& found = explored) {
      return report({{field, found}}, PaidPoints(1));
    }
    // The player explores `count` empty fields, and reports them together. `time` is what the report contains
    // about the time of the exploration, see `exploredAt`. Returns whether the server has accepted this.
    bool exploreTogether(std::size_t firstField, std::uint32_t count, Record time = Record::object()) {
      Changes changes;
      for (std::size_t i = 0; i < count; ++i) changes.emplace_back(firstField + i, explored);
      Record request = std::move(time);
      request["expts_used"] = count;
      return !isRejected(send(changes, request));
    }
    Record send(const Changes& changes, Record request) {
      std::vector<std::string> queue;  // position, cell, position, cell ...
      for (const auto& [field, cell] : changes) {
        queue.push_back(std::to_string(positionOf(field)));
        queue.push_back(std::to_string(numberOf(field, cell)));
      }
      request["queue"] = runtime::join(queue, ";");
      return client.request("worldmap: commit_queue", request);
    }
    // Takes what is in this cell, as described by `encounter`, such as {{"encounter_type", "boss"}, ...}.
    Record consume(std::size_t field, const Cell& cell, Record encounter) {
      if (!encounter.contains("index")) encounter["index"] = positionOf(field);
      encounter["cell"] = numberOf(field, consumed(cell));
      return client.request("worldmap: consume_encounter", encounter);
    }
  };
  Device device{anna};

  // The time on the player's clock, which starts at the registration; in milliseconds
  double playersTime() { return clock->unixTime() - double{savedUser("anna")["reg_date"]}; }
  static constexpr double hour = 60 * 60e3;
  // The player has registered a month ago, hasn't explored anything yet, and has all points.
  void beginAfterAMonth() {
    resetMap();
    editUser("anna", {{"reg_date", clock->unixTime() - 30 * 24 * hour}, {"expts_regen_start_ms", 0}});
  }
  // For `exploreTogether`: when the player explored the first field, on this clock. Without it, that is now.
  static Record exploredAt(double playersTime) { return {{"exploring_since_ms", playersTime}}; }

  Record loadMap() { return anna.request("worldmap: load"); }
  void resetMap() { anna.request("worldmap: reset"); }
  // The state as a number in saved maps; -1 if the field isn't saved
  int savedStateOf(std::size_t field) {
    const core::OffsetCoord place = placeOf(field);
    const std::uint32_t coordinates = core::CellWord::PackCoords(place.col, place.row);
    for (const std::uint32_t cell : core::CellWord::unpack(runtime::toText(loadMap()["storage"]))) {
      const bool isSamePlace = (cell & core::CellWord::COORD_BITS_MASK) == coordinates;
      if (isSamePlace) return static_cast<int>(Cell::DecodeState(core::CellWord::cell(cell)));
    }
    return -1;
  }
  void giveManyExplorationPoints() { editUser("anna", {{"expts_extra", 100000}}); }
};

TEST_F(WorldMapOperationsTest, EachExploredFieldCostsAPoint) {
  const Changes twoFields = {{0, explored}, {1, explored}};
  EXPECT_FALSE(device.report(twoFields, PaidPoints(1))) << "two fields cost two points";
  EXPECT_FALSE(device.report(twoFields, PaidPoints(1000))) << "players never have so many points";

  int exploredFields = 0;
  for (std::size_t field = 0; field < 40; ++field) {  // more fields than a player has points
    if (device.explore(field)) ++exploredFields;
  }
  EXPECT_EQ(exploredFields, rules().variables.EXPLORATION_POINTS_CAP) << "new players have all points";
}

TEST_F(WorldMapOperationsTest, PlayersWithVipHaveTwiceAsManyExplorationPoints) {
  editUser("anna", {{"vip_bonus_days", 3}});
  EXPECT_TRUE(device.exploreTogether(/*firstField=*/0, /*count=*/2 * 20));
  EXPECT_FALSE(device.explore(2 * 20)) << "no points are left";
}

// A phone without a connection reports late what the player has explored, and in two parts. By then, VIP has
// ended.
TEST_F(WorldMapOperationsTest, FieldsExploredWithVipAreSavedAfterItsEnd) {
  constexpr std::uint32_t usualPoints = 20, pointsWithVip = 2 * usualPoints;
  const Record inOneMinute = 60e3;  // milliseconds after the registration
  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = inOneMinute; });
  const Record exploredWithVip = exploredAt(playersTime());
  skipTime(2min);
  EXPECT_TRUE(device.exploreTogether(/*firstField=*/0, /*count=*/1, exploredWithVip));
  EXPECT_TRUE(device.exploreTogether(/*firstField=*/1, /*count=*/pointsWithVip - 1, exploredWithVip));
  EXPECT_FALSE(device.exploreTogether(/*firstField=*/pointsWithVip, /*count=*/1, exploredWithVip))
      << "even with VIP, the player had no more points";

  skipTime(24h);  // until all points have regenerated
  Device nextDay{logIn("anna")};
  EXPECT_FALSE(nextDay.exploreTogether(/*firstField=*/pointsWithVip, /*count=*/usualPoints + 1))
      << "the higher limit should end with VIP";
  EXPECT_TRUE(nextDay.exploreTogether(/*firstField=*/pointsWithVip, /*count=*/usualPoints));
}

// The phone had no connection until the next morning. VIP has ended in the night.
TEST_F(WorldMapOperationsTest, FieldsExploredWithVipAreSavedTheNextMorning) {
  beginAfterAMonth();
  const double now = playersTime();
  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = now - 7 * hour; });
  constexpr std::uint32_t pointsWithVip = 2 * 20, regeneratedPerHour = 6;
  EXPECT_TRUE(device.exploreTogether(/*firstField=*/0, pointsWithVip, exploredAt(now - 10 * hour)));
  EXPECT_TRUE(
      device.exploreTogether(/*firstField=*/pointsWithVip, regeneratedPerHour, exploredAt(now - 9 * hour)));
}

// The phone had no connection until VIP was over. Meanwhile, the player has used all points.
TEST_F(WorldMapOperationsTest, PointsThatRegeneratedWithVipCountAfterItsEnd) {
  beginAfterAMonth();
  const double now = playersTime();
  editPlayer("anna", [&](Record& player) { player["session"]["vip_ends_ms"] = now - hour; });
  constexpr std::uint32_t pointsWithVip = 2 * 20, regeneratedInSixHours = 6 * 6;
  EXPECT_TRUE(device.exploreTogether(/*firstField=*/0, pointsWithVip + regeneratedInSixHours,
                                     exploredAt(now - 7 * hour)));
}

// The player explores on a phone, which reports it only after a tablet has reported its own changes. The
// states of each field are merged: explored replaces reachable, and reachable replaces misty. A field that a
// boss has locked is reachable if the player has found another way.
TEST_F(WorldMapOperationsTest, LateExplorationReportsOfAnotherDeviceAreMerged) {
  constexpr std::size_t tabletsField = 0, phonesField = 1;  // both are beside the castle
  constexpr std::size_t besideBoth = 7, besideTabletsField = 6;
  Device tablet{anna}, phone{anna};
  const Changes onTablet = {
      {tabletsField, explored}, {besideBoth, lockedByBoss}, {besideTabletsField, reachable}};
  const Changes onPhone = {{phonesField, explored}, {besideBoth, reachable}, {besideTabletsField, misty}};
  EXPECT_TRUE(tablet.report(onTablet, PaidPoints(1)));
  EXPECT_TRUE(phone.report(onPhone, PaidPoints(1)));

  constexpr int savedAsReachable = 2, savedAsExplored = 4;  // in saved maps
  EXPECT_EQ(savedStateOf(tabletsField), savedAsExplored);
  EXPECT_EQ(savedStateOf(phonesField), savedAsExplored);
  EXPECT_EQ(savedStateOf(besideBoth), savedAsReachable)
      << "the phone has reached it without meeting the boss";
  EXPECT_EQ(savedStateOf(besideTabletsField), savedAsReachable) << "it doesn't return to the mist";

  EXPECT_TRUE(phone.report({{tabletsField, reachable}}, PaidPoints(0)));
  EXPECT_EQ(savedStateOf(tabletsField), savedAsExplored) << "the phone doesn't know that it was explored";
}

TEST_F(WorldMapOperationsTest, EncounterOfAnExploredFieldCantChange) {
  EXPECT_TRUE(device.explore(besideCastle, coins));
  EXPECT_FALSE(device.explore(besideCastle, emeralds)) << "the field contains coins";
}

TEST_F(WorldMapOperationsTest, UnknownResourceIsRejected) {
  constexpr std::uint32_t unknown = 3;  // there are coins, catalysts and emeralds: 0 to 2
  EXPECT_FALSE(device.explore(besideCastle, exploredWith(Cell::ENCOUNTER_RESOURCE, unknown)));
}

// Clients report what players have found. If they make up finds, these are rejected once there are more than
// luck can explain. The limits in these tests are somewhat higher than the server's.
TEST_F(WorldMapOperationsTest, ImplausiblyManyEmeraldsAreRejected) {
  giveManyExplorationPoints();
  std::size_t fieldsWithEmeralds = 0;
  for (int attempt = 0; attempt < 500; ++attempt) {  // repeating a rejected report shouldn't help
    const std::size_t nextField = fieldsWithEmeralds;
    const bool isAccepted = device.explore(nextField, emeralds);
    if (isAccepted) ++fieldsWithEmeralds;
  }
  EXPECT_LT(fieldsWithEmeralds, 15u);
}

// On average, at most 29% of the fields have a boss. That would be 32 of these 110 fields. Since some players
// have more luck, the server accepts up to 53.
TEST_F(WorldMapOperationsTest, ImplausiblyManyBossesAreRejected) {
  giveManyExplorationPoints();
  // The player claims to have found a boss. If this is rejected, another reward of the boss shouldn't help.
  const auto claimBoss = [&](std::size_t field) {
    for (const std::uint32_t reward : {0, 1, 2, 3}) {
      const bool isAccepted = device.explore(field, exploredWith(Cell::ENCOUNTER_BOSS, reward));
      if (isAccepted) return true;
    }
    return false;
  };
  int acceptedBosses = 0;
  for (std::size_t field = 0; field < 110; ++field) {
    const bool isAccepted = claimBoss(field);
    if (isAccepted) {
      ++acceptedBosses;
    } else {
      device.explore(field);  // without a boss, so that the next fields can be reached
    }
  }
  EXPECT_LT(acceptedBosses, 60) << "the limit should be about 53";
}

// When a field is explored, those beside it become reachable, or a boss locks them. The fields beside these
// become misty. All others are foggy.
TEST_F(WorldMapOperationsTest, OnlyReachableFieldsCanBeExplored) {
  constexpr std::size_t first = 0, second = 6, third = 18;  // fields in a row, beginning beside the castle
  constexpr PaidPoints enoughPoints{2};                     // for two explored fields
  EXPECT_TRUE(device.report({{first, explored}, {second, reachable}, {third, misty}, {second, explored}},
                            enoughPoints))
      << "each explored field is beside another one";

  const std::pair<const char*, Changes> rejected[] = {
      {"explored in the wrong order", {{second, explored}, {first, explored}}},
      {"explored far away", {{third, explored}}},
      {"reachable beside an unexplored field", {{second, reachable}}},
      {"locked beside an unexplored field", {{second, lockedByBoss}}},
      {"mist beside unexplored fields", {{second, misty}, {third, misty}}},
      {"fog, which exploring never causes", {{second, foggy}}}};
  for (const auto& [what, changes] : rejected) {
    resetMap();
    Device newDevice{anna};
    EXPECT_FALSE(newDevice.report(changes, enoughPoints)) << what;
  }
}

// Clients repeat a report if they get no answer.
TEST_F(WorldMapOperationsTest, RepeatedExplorationReportChangesNothing) {
  constexpr std::size_t first = 0, second = 6, third = 18;  // fields in a row, beginning beside the castle
  const Changes changes = {{first, explored}, {second, reachable}, {third, misty}, {second, explored}};
  device.report(changes, PaidPoints(2));
  const Record savedMap = savedPlayer("anna")["worldmap"];

  EXPECT_TRUE(device.report(changes, PaidPoints(2)));
  EXPECT_EQ(savedPlayer("anna")["worldmap"], savedMap);
}

// Players can find a boss when they explore a field, but not before or after that.
TEST_F(WorldMapOperationsTest, ImpossibleFindsAreRejected) {
  const Cell boss = exploredWith(Cell::ENCOUNTER_BOSS, Cell::ENCOUNTERVALUE_BOSS_RUNE);
  Cell bossInUnexploredField = boss;
  bossInUnexploredField.state = Cell::STATE_DISCOVERABLE;
  Cell secondCastle = boss;  // so that nothing but the castle is wrong
  secondCastle.content = Cell::CONTENT_CASTLE;

  const std::pair<const char*, Changes> rejected[] = {
      {"a boss in a field that was explored without one, even if the client calls it unexplored in between",
       {{besideCastle, explored}, {besideCastle, reachable}, {besideCastle, boss}}},
      {"a boss in an unexplored field", {{besideCastle, bossInUnexploredField}}},
      {"a dead boss whom nobody has beaten", {{besideCastle, consumed(boss)}}},
      {"a second castle", {{besideCastle, secondCastle}}}};
  for (const auto& [what, changes] : rejected) {
    resetMap();
    constexpr PaidPoints enoughPoints{2};
    EXPECT_FALSE(device.report(changes, enoughPoints)) << what;
  }
}

// Explores worlds with the map of the real lobby, and sends each step to the server.
struct HonestExplorationTest : WorldMapOperationsTest {
  core::GameClock time;
  runtime::PRNG encounterRandom{7}, placeRandom{11};
  lobby::WorldMap::ExtraChances chances{};  // of encounters; the lobby keeps them from visit to visit

  HonestExplorationTest() { time.setGametime(0); }

  // Runs an operation on the server, without the client's connection. Throws if the request is rejected.
  Record runOperation(const char* name, const Record& data) {
    server::Game& game = server->game();
    Record answer;
    game.runTransaction([&] { answer = server::findOperation(name)->run({game, "se@anna", data}); });
    return answer;
  }
  // Throws an error if the server rejects the changes.
  void reportChanges(lobby::WorldMap& map) {
    if (map.changes().storageQueue().empty()) return;
    const Record changes = {{"queue", map.changes().storageQueueText()},
                            {"expts_used", map.changes().explorationPointsUsed()}};
    runOperation("worldmap: commit_queue", changes);
    map.flushStorageQueue();
  }
  // Explores all cells of a new world in several visits, as players do. Throws an error if the server rejects
  // a step.
  void exploreWholeWorld(std::uint32_t world) {
    runOperation("worldmap: reset", {});
    while (exploreInVisit(world) > 0) continue;
  }
  // Loads the map, and explores random cells. The visit ends after 300 explored cells, or when random places
  // hardly find another one. Returns the number of explored cells.
  int exploreInVisit(std::uint32_t world) {
    lobby::WorldMap map(time, encounterRandom, runtime::PRNG(5));
    const std::string savedCells = runtime::toText(member(runOperation("worldmap: load", {}), "storage"));
    std::vector<std::uint32_t> cells;
    if (!savedCells.empty()) cells = core::CellWord::unpack(savedCells);
    map.fillup(world, chances, cells);

    int exploredCells = 0;
    for (int missesInARow = 0; missesInARow < 20000 && exploredCells < 300; ++missesInARow) {
      const int x = static_cast<int>(placeRandom.Exclusive(64));
      const int y = static_cast<int>(placeRandom.Exclusive(64));
      const bool isExplored = map.discoverTile(x, y);
      if (!isExplored) continue;
      missesInARow = 0;
      map.unlockBossNeighbors(x, y);
      ++exploredCells;
      reportChanges(map);
    }
    chances = map.extraChances();
    return exploredCells;
  }
};

TEST_F(HonestExplorationTest, HonestExplorationIsAccepted) {
  giveManyExplorationPoints();
  for (const std::uint32_t world : {1, 2, 3}) {
    ASSERT_NO_THROW(exploreWholeWorld(world)) << "the server has rejected a step";
  }
  EXPECT_GT(savedPlayer("anna")["finds"]["fields"], 10000) << "most of the 3 * 64 * 64 cells can be explored";
}

// Exploring a field costs a point. Players have at most 20 points, and one regenerates every ten minutes.
//
// A phone had no connection for three hours. Now it reports what the player has explored in each of them,
// just after another device has loaded the map.
TEST_F(WorldMapOperationsTest, PointsRegenerateBetweenThePartsOfALateReport) {
  const auto expectAllSaved = [&](const std::function<Record(double time)>& exploredAt) {
    beginAfterAMonth();
    const double now = playersTime();
    loadMap();
    EXPECT_TRUE(device.exploreTogether(/*firstField=*/0, /*count=*/10, exploredAt(now - 3 * hour)));
    EXPECT_TRUE(device.exploreTogether(/*firstField=*/10, /*count=*/10 + 6, exploredAt(now - 2 * hour)));
    EXPECT_TRUE(device.exploreTogether(/*firstField=*/26, /*count=*/6, exploredAt(now - hour)));
    EXPECT_FALSE(device.exploreTogether(/*firstField=*/32, /*count=*/7)) << "6 have regenerated since then";
    EXPECT_TRUE(device.exploreTogether(/*firstField=*/32, /*count=*/6));
  };
  expectAllSaved(exploredAt);

  SCOPED_TRACE("The reports of older clients only have a number, which begins with the Unix time.");
  expectAllSaved([&](double time) {
    const double unixTime = double{savedUser("anna")["reg_date"]} + time;
    return numbered(Record::object(), std::to_string(std::llround(unixTime)) + ".5");
  });
}

// A modified client can claim that the player has explored long ago, and that many points have regenerated
// since. At most, this doubles the 20 points that the player has.
TEST_F(WorldMapOperationsTest, FalseExplorationTimesBringFewPoints) {
  const auto oncePerHour = [](int attempt) { return 600 - attempt; };
  const auto longAgoAndNowInTurn = [](int attempt) { return attempt % 2 == 0 ? 600 : 0; };
  const std::pair<const char*, std::function<int(int attempt)>> claimedHoursAgo[] = {
      {"once per hour", oncePerHour}, {"long ago and now in turn", longAgoAndNowInTurn}};
  for (const auto& [claim, hoursAgo] : claimedHoursAgo) {
    beginAfterAMonth();
    std::uint32_t exploredFields = 0;
    for (int attempt = 0; attempt < 100; ++attempt) {
      const Record claimedTime = exploredAt(playersTime() - hoursAgo(attempt) * hour);
      const bool isAccepted = device.exploreTogether(exploredFields, /*count=*/1, claimedTime);
      if (isAccepted) ++exploredFields;
    }
    EXPECT_LE(exploredFields, 2 * 20u) << claim;
  }
}

TEST_F(WorldMapOperationsTest, ChangedFieldsAreSavedUntilTheMapIsReset) {
  device.report({{1, coins}, {2, explored}, {3, explored}, {4, explored}, {5, explored}}, PaidPoints(5));
  device.consume(1, coins, {{"encounter_type", "resource"}, {"resource_type", "coins"}});

  const std::string savedCells = unpacked(loadMap()["storage"]);  // a number for each changed field
  EXPECT_EQ(savedCells.size(), 5 * sizeof(std::uint32_t));
  const auto firstCell = runtime::ByteReader(savedCells).read<std::uint32_t>();
  EXPECT_EQ(firstCell, numberOf(/*field=*/1, consumed(coins))) << "the coins have been taken";

  resetMap();
  EXPECT_FALSE(loadMap().contains("storage"));
}

TEST_F(WorldMapOperationsTest, ResourceOnTheMapIsPaidOnce) {
  device.explore(besideCastle, coins);
  const auto take = [&](const char* resource) {
    return device.consume(besideCastle, coins, {{"encounter_type", "resource"}, {"resource_type", resource}});
  };
  EXPECT_TRUE(isRejected(take("emeralds"))) << "the field contains coins";
  const int coinsBefore = savedCoins("anna");
  const int gain = take("coins")["resource_gain"];
  EXPECT_GT(gain, 0);
  EXPECT_EQ(savedCoins("anna"), coinsBefore + gain);
  EXPECT_TRUE(isRejected(take("coins"))) << "already taken";
  EXPECT_FALSE(device.report({{besideCastle, coins}}, PaidPoints(0)))
      << "a consumed encounter can't come back";
}

// Beside one of ten resources, the player also finds a robot for the mines, which have places for 75 robots.
TEST_F(WorldMapOperationsTest, RobotsAreFoundUntilTheMinesAreFull) {
  editUser("anna", {{"miners", 73}});
  device.explore(besideCastle, coins);
  const Record map = savedPlayer("anna")["worldmap"];
  int foundRobots = 0;
  for (int i = 0; i < 150; ++i) {
    editPlayer("anna", [&](Record& player) { player["worldmap"] = map; });  // the resource is there again
    const Record found =
        device.consume(besideCastle, coins, {{"encounter_type", "resource"}, {"resource_type", "coins"}});
    foundRobots += int(found["new_miners"]);
  }
  EXPECT_EQ(foundRobots, 2);
  EXPECT_EQ(savedUser("anna")["miners"], 75);
}

// Requests name a field by its coordinates, and also by its position in the device's list of changed fields.
// That is wrong if another device has changed the map, so the server ignores it.
TEST_F(WorldMapOperationsTest, FieldsAreFoundByTheirCoordinates) {
  device.explore(besideCastle, coins);
  constexpr int wrongPosition = 7;
  const Record taken =
      device.consume(besideCastle, coins,
                     {{"encounter_type", "resource"}, {"resource_type", "coins"}, {"index", wrongPosition}});
  EXPECT_GT(taken["resource_gain"], 0);
}

TEST_F(WorldMapOperationsTest, ChestStaysOnTheMapUntilThePlayerHasAWarehouse) {
  device.explore(besideCastle, bigChest);
  const auto takeChest = [&] {
    return device.consume(besideCastle, bigChest, {{"encounter_type", "chest"}, {"chest_type", "BIG"}});
  };
  EXPECT_EQ(takeChest()["trophy_chest"]["error"], "missing_building");

  giveItem("anna", "bld_warehouse", {.level = 0});
  EXPECT_EQ(takeChest()["trophy_sku_id"], "tr_1") << "the first place of the warehouse";
  EXPECT_TRUE(isRejected(takeChest())) << "already taken";
}

struct BossOnMapTest : WorldMapOperationsTest {
  // Reports a victory over this boss, which guards a tome. The client also sends how strong the boss was,
  // from 0 to 1.
  Record beatBoss(const Cell& boss, double claimedPower = 0.5) {
    return device.consume(besideCastle, boss,
                          {{"encounter_type", "boss"}, {"reward", "tomes"}, {"boss_power", claimedPower}});
  }
  // The client chooses a card. The boss gives a shard of it.
  Record beatBossForShardOf(const char* card) {
    return device.consume(besideCastle, bossWithShard,
                          {{"encounter_type", "boss"}, {"reward", card}, {"boss_power", 0.5}});
  }
  // Saves that the player has had 40 fights at this time, in milliseconds since the player's registration.
  void saveFortyFightsAt(double time) {
    editPlayer("anna", [&](Record& player) { player["fights"]["hour"] = {{time, 40}}; });
  }
};

TEST_F(BossOnMapTest, BeatenBossIsPaidAndCountsForAQuest) {
  device.explore(besideCastle, bossWithTome);
  const int tomesBefore = runtime::toInteger(member(savedUser("anna"), "tomes"));
  const Record reward = beatBoss(bossWithTome);
  EXPECT_EQ(reward["tomes"], tomesBefore + 1);
  EXPECT_GT(reward["softcurrency_gain"], 0);
  EXPECT_EQ(reward["quest_update"][0], "daily_boss_fights");
}

TEST_F(BossOnMapTest, BossesGiveOnlyShardsOfBossCards) {
  device.explore(besideCastle, bossWithShard);
  EXPECT_TRUE(isRejected(beatBossForShardOf("c_red_general"))) << "the warlock's card";
  EXPECT_FALSE(isRejected(beatBossForShardOf("c_red_scorpio")));
  EXPECT_EQ(savedCopies("anna", "shrd_scorpio"), 1);
}

TEST_F(BossOnMapTest, BossesArePaidFortyTimesAnHour) {
  device.explore(besideCastle, bossWithTome);
  const double now = clock->unixTime() - savedUser("anna")["reg_date"].get<double>();
  saveFortyFightsAt(now);
  EXPECT_EQ(errorOf(beatBoss(bossWithTome)), "fights_too_often");
}

// If the server's clock was ahead for a while, fights were saved with a time in the future. They would
// otherwise count until then.
TEST_F(BossOnMapTest, FightsInTheFarFutureDontCountForTheHourlyLimit) {
  device.explore(besideCastle, bossWithTome);
  constexpr double inManyYears = 1e15;  // milliseconds
  saveFortyFightsAt(inManyYears);
  EXPECT_EQ(errorOf(beatBoss(bossWithTome)), "");
}

// Bosses give more coins the farther they are from the castle: about 60 beside it, and 600 in the corners of
// the map. It doesn't matter which boss it is, or how strong it was according to the client.
TEST_F(BossOnMapTest, BossesNearTheCastleGiveFewCoins) {
  Cell otherBoss = bossWithTome;
  constexpr std::uint32_t anyOtherBoss = 5;        // there are 32, with the numbers 0 to 31
  otherBoss.encounter_value |= anyOtherBoss << 2;  // the lower two bits are the reward
  device.explore(besideCastle, otherBoss);

  const int coins = beatBoss(otherBoss, /*claimedPower=*/1)["softcurrency_gain"];
  EXPECT_LT(coins, 100);
}

// The player has beaten a boss beside the castle, and has one point to revive it for another fight.
struct RevivedBossTest : BossOnMapTest {
  // The boss's cell after its defeat, by which clients identify a revived boss
  const std::uint32_t deadBoss = numberOf(besideCastle, consumed(bossWithTome));

  RevivedBossTest() {
    editUser("anna", {{"respts_extra", 1}});  // the revival point
    device.explore(besideCastle, bossWithTome);
    beatBoss(bossWithTome);
  }
  // Clients report a revival as a change to an empty field, with the points that they pay.
  Record revive() {
    return device.send({{besideCastle, explored}}, {{"expts_used", 0}, {"respt_used", true}});
  }
  Record reviveForExplorationPoint() {
    return device.send({{besideCastle, explored}}, {{"expts_used", 1}, {"respt_used", false}});
  }
  // Reports a victory over a revived boss.
  Record beatRevived(std::uint32_t boss) {
    return anna.request("worldmap: consume_ressurected_boss", {{"boss_power", 1}, {"cell", boss}});
  }
  // Like `beatRevived`, but doesn't say which boss. This means the one that was revived last.
  Record beatLastRevived() { return anna.request("worldmap: consume_ressurected_boss"); }
};

TEST_F(RevivedBossTest, RevivingABossCostsARevivalPoint) {
  EXPECT_TRUE(isRejected(reviveForExplorationPoint()));
  EXPECT_FALSE(isRejected(revive()));
  EXPECT_EQ(savedUser("anna")["respts_extra"], 0);
}

TEST_F(RevivedBossTest, BossesHaveToBeRevivedForAnotherFight) {
  EXPECT_TRUE(isRejected(beatRevived(deadBoss))) << "the boss is dead";
  EXPECT_TRUE(isRejected(beatLastRevived())) << "no boss was revived";

  revive();
  const std::uint32_t emptyCell = numberOf(besideCastle, explored);
  EXPECT_TRUE(isRejected(beatRevived(emptyCell))) << "this is not the revived boss";
  EXPECT_FALSE(isRejected(beatRevived(deadBoss)));
  EXPECT_TRUE(isRejected(beatRevived(deadBoss))) << "once for each revival";
}

TEST_F(RevivedBossTest, RevivedBossesNearTheCastleGiveLittleHonor) {
  revive();
  const int honor = beatRevived(deadBoss)["honor_gain"];
  EXPECT_LT(honor, 10) << "the farthest ones give 60";
}

// The player has one revival point.
TEST_F(RevivedBossTest, RevivalIsPaidOnceIfItsAnswerGotLost) {
  ASSERT_FALSE(isRejected(revive()));
  EXPECT_FALSE(isRejected(revive())) << "the player has no point for a second revival";
  EXPECT_EQ(loadMap()["revived"], Record::array({deadBoss})) << "the boss should be revived only once";
}

// Maps contain revived bosses as dead ones, and list them as "revived", so that clients show them alive.
TEST_F(RevivedBossTest, RevivedBossIsOnTheMapAtEachVisit) {
  revive();
  for (const char* visit : {"first visit", "second visit"}) {
    const Record map = loadMap();
    const std::vector<std::uint32_t> changedCells = core::CellWord::unpack(map["storage"].get<std::string>());
    EXPECT_EQ(changedCells, std::vector{deadBoss}) << visit;
    EXPECT_EQ(map["revived"], Record::array({deadBoss})) << visit;
  }
}

// The player has beaten a boss, revives it, and loses the next fight. Clients report this when they load the
// map.
TEST_F(RevivedBossTest, RevivedBossThatWinsIsDeadAgain) {
  revive();
  const Record map = anna.request("worldmap: load", {{"lost_to", deadBoss}});
  EXPECT_TRUE(map["revived"].empty());
  EXPECT_TRUE(isRejected(beatRevived(deadBoss))) << "the boss has to be revived for another fight";
}

struct RepeatedPurchaseTest : OperationsTest {
  static constexpr int emeralds = 500, price = 45;  // of "catalyst_2"

  RepeatedPurchaseTest() { setEmeralds("anna", emeralds); }
  Record buy(Client& client, const std::string& requestNumber, const Record& givenUpNumbers = nullptr) {
    return client.request("shop.purchase",
                          numbered({{"sku_id", "catalyst_2"}}, requestNumber, givenUpNumbers));
  }
};

// Clients number their requests, and repeat them if an answer doesn't arrive.
TEST_F(RepeatedPurchaseTest, RepeatedRequestsAreExecutedOnce) {
  EXPECT_EQ(buy(anna, /*requestNumber=*/"1")["hardcurrency"], emeralds - price);
  EXPECT_EQ(buy(anna, "2")["hardcurrency"], emeralds - 2 * price);
  EXPECT_EQ(buy(anna, "1")["hardcurrency"], emeralds - 2 * price)
      << "nothing is paid again, and the answer has the current total";
  Client& newSession = logIn("anna");
  EXPECT_EQ(buy(newSession, "2")["hardcurrency"], emeralds - 2 * price) << "repeated after another login";
  EXPECT_EQ(savedEmeralds("anna"), emeralds - 2 * price);
}

// Clients that get no answer can also give up the request, with the next one. It may still arrive later.
TEST_F(RepeatedPurchaseTest, GivenUpRequestIsRejectedIfItArrivesLater) {
  EXPECT_EQ(buy(anna, /*requestNumber=*/"2", /*givenUpNumbers=*/{"1"})["hardcurrency"], emeralds - price);
  EXPECT_TRUE(isRejected(buy(anna, "1")));
  EXPECT_EQ(savedEmeralds("anna"), emeralds - price);
}

TEST_F(RepeatedPurchaseTest, RequestsWithATooLongNumberAreRejected) {
  const std::string tooLong(1000, '5');
  EXPECT_TRUE(isRejected(buy(anna, tooLong)));
  EXPECT_EQ(savedEmeralds("anna"), emeralds);
}

TEST_F(RepeatedPurchaseTest, RepeatedRequestIsRejectedIfItsAnswerIsNoLongerCached) {
  buy(anna, /*requestNumber=*/"purchase");
  for (int i = 0; i < 30; ++i) {  // the server caches fewer answers
    anna.request("matchmaker.leave_queue", numbered({}, "leave" + std::to_string(i)));
  }
  EXPECT_TRUE(isRejected(buy(anna, /*requestNumber=*/"purchase")));
  EXPECT_EQ(savedEmeralds("anna"), emeralds - price) << "nothing is bought twice";
}

// If an answer doesn't arrive, clients repeat the request with the same number, or give it up with the next
// request. Searching for victims changes nothing, so the server runs it again each time.
TEST_F(OperationsTest, HarmlessRequestsCanBeRepeatedUntilTheyAreGivenUp) {
  const auto search = [&] { return anna.request("raid: search_candidates", numbered({}, "search")); };
  EXPECT_TRUE(search().contains("candidates"));
  EXPECT_TRUE(search().contains("candidates"));

  anna.request("time.sync", numbered({}, "next request", /*givenUpNumbers=*/{"search"}));
  EXPECT_TRUE(isRejected(search())) << "the client has given up this request";
}

TEST_F(OperationsTest, PurchaseFailsIfThePriceHasChanged) {
  constexpr int emeralds = 500, price = 45;  // in emeralds
  setEmeralds("anna", emeralds);
  const auto buyFor = [&](const Record& expectedPrice) {
    const std::string requestNumber = expectedPrice.dump();  // a different one for each price
    const Record purchase = {{"sku_id", "catalyst_2"}, {"__price", expectedPrice}};
    return anna.request("shop.purchase", numbered(purchase, requestNumber));
  };
  EXPECT_EQ(errorOf(buyFor({{"emeralds", 40}})), "other_price");
  EXPECT_EQ(errorOf(buyFor({{"coins", price}})), "other_price");
  EXPECT_EQ(errorOf(buyFor(Record::object())), "other_price") << "the client expected no price";
  EXPECT_EQ(savedEmeralds("anna"), emeralds) << "failed purchases cost nothing";

  EXPECT_EQ(buyFor({{"emeralds", price}, {"coins", 5}})["hardcurrency"], emeralds - price)
      << "a lower price than expected is fine";
}
