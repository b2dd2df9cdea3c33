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
  bool vip;
};

struct IncomesTest : LobbyFixture, testing::WithParamInterface<Standing> {
  Device *anna, *boris;
  Client* client;

  IncomesTest() {
    hasDailyBonus = false;
    restartServerWith([](Record& settings) {
      Record player = settings["players"]["rich"];
      player["user"]["inv_items"]["items"]["mrank"]["N"] = GetParam().rank;
      if (!GetParam().vip) player["session"].erase("vip_ends_ms");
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
  void expectGain(const char* what, const std::string& label, std::uint32_t before,
                  std::optional<std::uint32_t> promised = {}) {
    Results& results = client->dialogs.get<Results>();
    ASSERT_TRUE(waitUntil([&] { return client->frame.modalDialog() == &results; })) << what;
    const std::uint32_t told = numberIn(results.textField(label).text());
    EXPECT_GT(told, 0) << what;
    if (promised) {
      EXPECT_EQ(told, *promised) << what;
    }
    closeDialogs(*anna);
    EXPECT_EQ(client->session->user.softCurrency() - before, told) << what;
  }
  // Wins the battle after 30 s, since the server rejects faster victories.
  void win(const runtime::RecordPtr& extra) {
    wait(30s, /*frame=*/100ms);
    ASSERT_TRUE(client->battles.running());
    client->battles.end({.victory = true, .extra = extra});
  }
  std::uint32_t coins() { return client->session->user.softCurrency(); }
};

TEST_P(IncomesTest, GainedCoinsMatchThePromisedAmount) {
  std::uint32_t before = coins();
  client->navigator.showMine(BuildingType::GOLDMINE);
  wait(1s);
  Screen_Mine& mine = client->screens.get<Screen_Mine>();
  const std::uint32_t mined = numberIn(mine.textField("lbl_mined_value").text());
  LobbyFixture::tap(*anna, "COLLECT");
  expectGain<Dialog_CollectedResources>("mine", "lbl_amount", before, mined);
  tap(mine.btn_back);

  before = coins();
  client->navigator.showTrophies({});
  wait(1s);
  tap(client->screens.get<Screen_Trophies>().button("wg_slot1.btn_collect"));
  expectGain<Dialog_CollectedResources>("trophy chest", "lbl_amount", before);
  tap(client->screens.get<Screen_Trophies>().btn_back);

  client->navigator.showQuestTracker("daily_raids");
  wait(1s);
  const std::uint32_t quest =
      numberIn(client->dialogs.get<Dialog_QuestTracker>().textField("lbl_reward").text());
  closeDialogs(*anna);

  before = coins();
  client->navigator.searchRaid();
  wait(2s);
  Screen_Raid& raid = client->screens.get<Screen_Raid>();
  const std::uint32_t loot = numberIn(raid.wg_slots[0].lbl_reward.text());
  tap(raid.wg_slots[0].btn_select);
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
  win({});
  expectGain<Dialog_RaidResults>("raid", "lbl_coins", before, loot);

  before = coins();
  client->navigator.showQuestTracker("daily_raids");
  expectGain<Dialog_QuestRewards>("quest", "lbl_reward", before, quest);

  client->navigator.showPortal();
  wait(1s);
  for (const auto& [trial, button] :
       {std::pair("trial 2", "CHALLENGE\nOF SKILL"), {"trial 3", "CHALLENGE\nOF POWER"}}) {
    before = coins();
    LobbyFixture::tap(*anna, button);
    ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client); }));
    win(std::make_shared<Record>(Record{{"progress", 20}}));
    if (trial == std::string("trial 2")) {
      expectGain<Dialog_PortalResults>(trial, "lbl_coins_value", before);
    } else {
      expectGain<Dialog_BossResults>(trial, "wg_win.lbl_coins_value", before);
    }
  }
}

TEST_P(IncomesTest, DuelResultsShowTheCoinsGained) {
  const std::uint32_t before = coins();
  for (Device* device : {anna, boris}) device->client->matchmaking.search();
  ASSERT_TRUE(waitUntil([&] { return !lobbyIsShown(*client) && !lobbyIsShown(*boris->client); }));
  runtime::Random random;
  random.seed(3);
  for (int i = 0; i < 1500; ++i) {
    for (Device* player : {anna, boris}) {
      if (i % 5 == 0) LobbyFixture::tap(*player, host::randomTap(random, true));
    }
    runFrame(20ms);
  }
  if (boris->client->battles.running()) retreat(*boris);
  expectGain<Dialog_DuelResults>("duel", "lbl_coins_value", before);
  if (GetParam().vip) return;
  const std::uint32_t victory =
      runtime::toUnsigned(rules->value("rules.duel.coins.victory").at(client->session->user.league()));
  EXPECT_EQ(
      numberIn(client->dialogs.get<Dialog_DuelResults>().textField("wg_vip_reason.lbl_coins_value").text()),
      client->session->server_vars.earnedCoins(victory, GetParam().rank, true, true))
      << "the amount with VIP";
}

INSTANTIATE_TEST_SUITE_P(Players, IncomesTest,
                         testing::Values(Standing{"EarlWithVip", 9, true}, Standing{"Earl", 9, false},
                                         Standing{"EmperorWithVip", 14, true}),
                         [](const auto& standing) { return standing.param.name; });

}  // namespace
}  // namespace lobby
