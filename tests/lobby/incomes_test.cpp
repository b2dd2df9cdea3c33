// Tests the coins that players earn. The promised amount, the one shown afterwards and the gain of the
// balance must be equal, for any rank, with and without VIP.
#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/local_battles.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_portal_results.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/navigator.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_trophies.h"
#include "tests/lobby/lobby_fixture.h"

namespace lobby {
namespace {

struct Standing {
  const char* name;
  std::uint32_t rank;
  bool hasVip;
};

struct IncomesTest : LobbyFixture, testing::WithParamInterface<Standing> {
  Device *anna, *boris;
  Client* client;  // Anna's game

  IncomesTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      Record player = settings["players"]["rich"];
      player["user"]["inv_items"]["items"]["mrank"]["N"] = GetParam().rank;
      if (!GetParam().hasVip) player["session"].erase("vip_ends_ms");

      // The players are in no clan, and have no mail.
      player["user"]["clan_tag"] = player["user"]["pending_honor_x100"] = player["deposit"] = nullptr;
      player["session"].erase("has_mail_to_fetch");

      // Their only quest needs one raid, and brings 400 coins. The record contains the progress, the needed
      // raids, the reward (emeralds, rating, coins, catalysts), and the quest before it.
      const Record quest = {0, 1, 0, 5, 400, 0, nullptr};
      player["session"]["daily_quests"] = {{"daily_raids", quest}};
      settings["players"]["new"] = player;
    });
    anna = &startGame("anna");
    boris = &startGame("boris");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && boris->isLoggedIn(); }));
    client = anna->client.get();
    wait(1s);
    tapCloseButtons(*anna);
    tapCloseButtons(*boris);
  }
  using LobbyFixture::tap;
  void tap(const runtime::DisplayObject& control) {
    tap(*anna, control);
    wait(1s);
  }
  // Reads a number as views show it: "+8 784" is 8784.
  static std::uint32_t numberIn(std::string text) {
    std::erase_if(text, [](char c) { return c < '0' || c > '9'; });
    return text.empty() ? 0 : static_cast<std::uint32_t>(std::stoul(text));
  }
  // Waits for the dialog `Results`, which shows in `label` how many coins Anna has gained, and closes it.
  // Returns the shown amount, which must not be 0.
  template <class Results>
  std::uint32_t closeResults(const std::string& label) {
    const Results& results = client->dialogs.get<Results>();
    const bool isShown = waitUntil([&] { return client->frame.modalDialog() == &results; });
    EXPECT_TRUE(isShown) << "the gained coins should be shown";
    if (!isShown) return 0;
    const std::uint32_t shownCoins = numberIn(results.textField(label).text());
    EXPECT_GT(shownCoins, 0);
    tapCloseButtons(*anna);
    return shownCoins;
  }
  // Wins the battle after 30 s. The server rejects victories in less than 15 s.
  void winBattle(const runtime::RecordPtr& extra = {}) {
    wait(30s, /*frame=*/100ms);
    ASSERT_TRUE(client->battles.running());
    client->battles.end({.victory = true, .extra = extra});
  }
  // Wins the challenge with this button of the portal.
  void winChallenge(const std::string& button) {
    tap(*anna, button);
    ASSERT_TRUE(waitForBattle(*anna));
    // How far Anna got, of 21. Only the challenge of power uses this.
    winBattle(runtime::share({{"progress", 20}}));
  }
  // Anna and Boris fight a duel, until he gives up. Victories are only rewarded if the winner has played a
  // card and fought for 15 s. So both tap at random on their cards and the board, for longer than that.
  void winDuel() {
    for (Device* player : {anna, boris}) player->client->matchmaking.search();
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*anna) && !lobbyIsShown(*boris); }));
    runtime::Random random(/*seed=*/3);
    for (int i = 0; i < 150; ++i) {  // for at least 36 s, since each tap takes 0.12 s or longer
      playAtRandom(*anna, random, /*taps=*/1);
      playAtRandom(*boris, random, /*taps=*/1);
    }
    ASSERT_TRUE(boris->client->battles.running());
    retreat(*boris);
  }
  // Returns the coins that a victory in a duel brings to players with VIP.
  std::uint32_t coinsForVictoryWithVip() const {
    const Record& coinsByLeague = rules->value("rules.duel.coins.victory");
    const std::uint32_t coins = runtime::toUnsigned(coinsByLeague.at(anna->user().league()));
    return client->session->server_vars.earnedCoins(coins, GetParam().rank, /*vip=*/true, /*in_duel=*/true);
  }
};

TEST_P(IncomesTest, MineChestAndChallengesPayTheShownCoins) {
  const std::uint32_t coinsBeforeMine = anna->coins();
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  const Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const std::uint32_t promisedByMine = numberIn(mine.textField("lbl_mined_value").text());
  tap(mine.btn_collect);
  const std::uint32_t shownForMine = closeResults<Dialog_CollectedResources>("lbl_amount");
  EXPECT_EQ(shownForMine, promisedByMine);
  EXPECT_EQ(anna->coins(), coinsBeforeMine + shownForMine);
  tap(mine.btn_back);

  const std::uint32_t coinsBeforeChest = anna->coins();
  client->navigator.showTrophies({});
  wait(1s);
  tap(client->screens.get<Screen_Trophies>().button("wg_slot1.btn_collect"));
  const std::uint32_t shownForChest = closeResults<Dialog_CollectedResources>("lbl_amount");
  EXPECT_EQ(anna->coins(), coinsBeforeChest + shownForChest);

  client->navigator.showPortal();
  wait(1s);
  const std::uint32_t coinsBeforeSkill = anna->coins();
  winChallenge("CHALLENGE\nOF SKILL");
  const std::uint32_t shownForSkill = closeResults<Dialog_PortalResults>("lbl_coins_value");
  EXPECT_EQ(anna->coins(), coinsBeforeSkill + shownForSkill);

  const std::uint32_t coinsBeforePower = anna->coins();
  winChallenge("CHALLENGE\nOF POWER");
  const std::uint32_t shownForPower = closeResults<Dialog_BossResults>("wg_win.lbl_coins_value");
  EXPECT_EQ(anna->coins(), coinsBeforePower + shownForPower);
  EXPECT_GT(shownForPower, shownForSkill) << "the last challenge brings most if the player gets far";
}

TEST_P(IncomesTest, PracticePaysTheShownCoins) {
  const std::uint32_t coinsBefore = anna->coins();
  client->local_battles.launchPractice();
  ASSERT_TRUE(waitForBattle(*anna));
  winBattle();
  const std::uint32_t shownCoins = closeResults<Dialog_PracticeVictory>("lbl_coins");
  EXPECT_EQ(anna->coins(), coinsBefore + shownCoins);
}

// The quest needs one successful raid.
TEST_P(IncomesTest, RaidAndItsQuestPayThePromisedCoins) {
  client->navigator.showQuestTracker("daily_raids");
  wait(1s);
  const Dialog_QuestTracker& quest = client->dialogs.get<Dialog_QuestTracker>();
  const std::uint32_t promisedByQuest = numberIn(quest.textField("lbl_reward").text());
  EXPECT_EQ(numberIn(quest.textField("lbl_rating_reward").text()), 0)
      << "quests bring no rating in the top league, to which the player belongs";
  tapCloseButtons(*anna);

  const std::uint32_t coinsBeforeRaid = anna->coins();
  client->navigator.searchRaid();
  wait(2s);
  const auto& firstVictim = client->screens.get<Screen_Raid>().wg_slots[0];
  const std::uint32_t promisedByRaid = numberIn(firstVictim.lbl_reward.text());
  tap(firstVictim.btn_select);
  ASSERT_TRUE(waitForBattle(*anna));
  winBattle();
  const std::uint32_t shownForRaid = closeResults<Dialog_RaidResults>("lbl_coins");
  EXPECT_EQ(shownForRaid, promisedByRaid);
  EXPECT_EQ(anna->coins(), coinsBeforeRaid + shownForRaid);

  const std::uint32_t coinsBeforeReward = anna->coins();
  client->navigator.showQuestTracker("daily_raids");  // now pays the reward
  const std::uint32_t shownForQuest = closeResults<Dialog_QuestRewards>("lbl_reward");
  EXPECT_EQ(shownForQuest, promisedByQuest);
  EXPECT_EQ(anna->coins(), coinsBeforeReward + shownForQuest);
}

TEST_P(IncomesTest, DuelResultsShowTheCoinsGained) {
  const std::uint32_t coinsBefore = anna->coins();
  winDuel();
  ASSERT_TRUE(waitForDialog<Dialog_DuelResults>(*anna));
  if (!GetParam().hasVip) {
    const Dialog_DuelResults& results = client->dialogs.get<Dialog_DuelResults>();
    const std::uint32_t shownWithVip = numberIn(results.textField("wg_vip_reason.lbl_coins_value").text());
    EXPECT_EQ(shownWithVip, coinsForVictoryWithVip())
        << "players without VIP should also see what they would have gained with it";
  }

  const std::uint32_t shownCoins = closeResults<Dialog_DuelResults>("lbl_coins_value");
  EXPECT_EQ(anna->coins(), coinsBefore + shownCoins);
}

INSTANTIATE_TEST_SUITE_P(Players, IncomesTest,
                         testing::Values(Standing{.name = "MarquessWithVip", .rank = 9, .hasVip = true},
                                         Standing{.name = "Marquess", .rank = 9, .hasVip = false},
                                         Standing{.name = "EmperorWithVip", .rank = 14, .hasVip = true}),
                         [](const auto& standing) { return standing.param.name; });

}  // namespace
}  // namespace lobby
