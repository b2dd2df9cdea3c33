// Tests the coins that players earn. The promised amount, the one shown afterwards and the gain of the
// balance must be equal, for any rank, with and without VIP.
#include "core/formats.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/matchmaking.h"
#include "lobby/dialogs/dialog_boss_results.h"
#include "lobby/dialogs/dialog_duel_results.h"
#include "lobby/dialogs/dialog_portal_results.h"
#include "lobby/dialogs/dialog_quests.h"
#include "lobby/dialogs/dialog_raid_results.h"
#include "lobby/dialogs/dialog_rewards.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/navigator.h"
#include "lobby/screens/screen_mine.h"
#include "lobby/screens/screen_raid.h"
#include "lobby/screens/screen_trophies.h"
#include "tests/host/random_taps.h"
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
  Client* client;

  IncomesTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      Record player = settings["players"]["rich"];
      player["user"]["inv_items"]["items"]["mrank"]["N"] = GetParam().rank;
      if (!GetParam().hasVip) player["session"].erase("vip_ends_ms");
      player["user"]["clan_tag"] = player["user"]["pending_honor_x100"] = player["deposit"] = nullptr;
      player["session"].erase("has_mail_to_fetch");
      player["session"]["daily_quests"] = {{"daily_raids", {0, 1, 0, 5, 400, 0, nullptr}}};
      settings["players"]["new"] = player;
    });
    anna = &startGame("anna");
    boris = &startGame("boris");
    EXPECT_TRUE(waitUntil([&] { return anna->isLoggedIn() && boris->isLoggedIn(); }));
    client = anna->client.get();
    wait(1s);
    closeDialogs(*anna);
    closeDialogs(*boris);
  }
  void tap(const runtime::DisplayObject& control) {
    LobbyFixture::tap(*anna, control);
    wait(1s);
  }
  void closeDialogs(Device& device) {
    for (int i = 0; i < 20 && device.client->frame.modalDialog(); ++i) {
      LobbyFixture::tap(device, device.client->frame.modalDialog()->button("btn_close"));
      wait(1s);
    }
  }
  // Reads a number as views show it: "+8 784" is 8784.
  static std::uint32_t numberIn(std::string text) {
    std::erase_if(text, [](char c) { return c < '0' || c > '9'; });
    return text.empty() ? 0 : static_cast<std::uint32_t>(std::stoul(text));
  }
  // Waits for the dialog `Results`, and compares the amount in `label` with the promised one, and with what
  // the balance has gained when the dialog is closed.
  template <class Results>
  void expectShownGain(const char* source, const std::string& label, std::uint32_t coinsBefore,
                       std::optional<std::uint32_t> promised = {}) {
    Results& results = client->dialogs.get<Results>();
    ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() == &results; })) << source;
    const std::uint32_t shown = numberIn(results.textField(label).text());
    EXPECT_GT(shown, 0) << source;
    if (promised) {
      EXPECT_EQ(shown, *promised) << source;
    }
    closeDialogs(*anna);
    EXPECT_EQ(client->session->user.softCurrency() - coinsBefore, shown) << source;
  }
  // Wins the battle after 30 s, since the server rejects faster victories.
  void winBattle(const runtime::RecordPtr& extra) {
    wait(30s, /*frame=*/100ms);
    ASSERT_TRUE(client->battles.running());
    client->battles.end({.victory = true, .extra = extra});
  }
  std::uint32_t coins() { return client->session->user.softCurrency(); }
};

// Collects coins from a mine, a trophy chest, a raid, a quest and two challenges. Where a view has promised
// an amount, the dialog with the results has to show the same one, and the balance has to grow by it.
TEST_P(IncomesTest, GainedCoinsMatchThePromisedAmount) {
  std::uint32_t coinsBefore = coins();
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const std::uint32_t promisedByMine = numberIn(mine.textField("lbl_mined_value").text());
  LobbyFixture::tap(*anna, "COLLECT");
  expectShownGain<Dialog_CollectedResources>("mine", "lbl_amount", coinsBefore, promisedByMine);
  tap(mine.btn_back);

  coinsBefore = coins();
  client->navigator.showTrophies({});
  wait(1s);
  tap(client->screens.get<Screen_Trophies>().button("wg_slot1.btn_collect"));
  expectShownGain<Dialog_CollectedResources>("trophy chest", "lbl_amount", coinsBefore);
  tap(client->screens.get<Screen_Trophies>().btn_back);

  // The quest needs one successful raid, which follows.
  client->navigator.showQuestTracker("daily_raids");
  wait(1s);
  const std::uint32_t promisedByQuest =
      numberIn(client->dialogs.get<Dialog_QuestTracker>().textField("lbl_reward").text());
  closeDialogs(*anna);

  coinsBefore = coins();
  client->navigator.searchRaid();
  wait(2s);
  Screen_Raid& raid = client->screens.get<Screen_Raid>();
  const std::uint32_t promisedByRaid = numberIn(raid.wg_slots[0].lbl_reward.text());
  tap(raid.wg_slots[0].btn_select);
  ASSERT_TRUE(waitForBattle(*anna));
  winBattle({});
  expectShownGain<Dialog_RaidResults>("raid", "lbl_coins", coinsBefore, promisedByRaid);

  coinsBefore = coins();
  client->navigator.showQuestTracker("daily_raids");
  expectShownGain<Dialog_QuestRewards>("quest", "lbl_reward", coinsBefore, promisedByQuest);

  client->navigator.showPortal();
  wait(1s);
  const auto winChallenge = [&](const char* button) {
    coinsBefore = coins();
    LobbyFixture::tap(*anna, button);
    ASSERT_TRUE(waitForBattle(*anna));
    // How far Anna got, of 21. Only the challenge of power uses this.
    winBattle(std::make_shared<Record>(Record{{"progress", 20}}));
  };
  winChallenge("CHALLENGE\nOF SKILL");
  expectShownGain<Dialog_PortalResults>("challenge of skill", "lbl_coins_value", coinsBefore);
  winChallenge("CHALLENGE\nOF POWER");
  expectShownGain<Dialog_BossResults>("challenge of power", "wg_win.lbl_coins_value", coinsBefore);
}

// Anna and Boris tap at random for 30 s. Boris then gives up, unless the duel is already over. Players
// without VIP also see what they would have gained with it.
TEST_P(IncomesTest, DuelResultsShowTheCoinsGained) {
  const std::uint32_t coinsBefore = coins();
  for (Device* device : {anna, boris}) device->client->matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*anna) && !lobbyIsShown(*boris); }));
  runtime::Random random;
  random.seed(3);
  for (int i = 0; i < 1500; ++i) {
    for (Device* player : {anna, boris}) {
      if (i % 5 == 0) LobbyFixture::tap(*player, host::randomTap(random, /*onlyCards=*/true));
    }
    runFrame(20ms);
  }
  if (boris->client->battles.running()) retreat(*boris);
  expectShownGain<Dialog_DuelResults>("duel", "lbl_coins_value", coinsBefore);
  if (GetParam().hasVip) return;

  const std::uint32_t rewardOfVictory =
      runtime::toUnsigned(rules->value("rules.duel.coins.victory").at(client->session->user.league()));
  const std::uint32_t shownWithVip =
      numberIn(client->dialogs.get<Dialog_DuelResults>().textField("wg_vip_reason.lbl_coins_value").text());
  EXPECT_EQ(shownWithVip, client->session->server_vars.earnedCoins(rewardOfVictory, GetParam().rank,
                                                                   /*vip=*/true, /*in_duel=*/true))
      << "Anna has won, so she should see a victory's reward with VIP";
}

INSTANTIATE_TEST_SUITE_P(Players, IncomesTest,
                         testing::Values(Standing{.name = "MarquessWithVip", .rank = 9, .hasVip = true},
                                         Standing{.name = "Marquess", .rank = 9, .hasVip = false},
                                         Standing{.name = "EmperorWithVip", .rank = 14, .hasVip = true}),
                         [](const auto& standing) { return standing.param.name; });

}  // namespace
}  // namespace lobby
