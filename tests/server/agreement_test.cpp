#include "../lobby_data/lobby_fixture.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "game_fixture.h"

// The lobby computes many values by itself, from the answers that it gets. The record of the next login must
// contain the same values.
struct AgreementTest : GameFixture, testing::WithParamInterface<const char*> {
  lobby::Lobby lobby;
  std::shared_ptr<lobby::GameSession> session;

  lobby::User& read(Client& client) {
    lobby.logInWith(client.request("users.fetch_own_data"));
    session = lobby.session;
    return session->user;
  }
  static std::vector<double> countsOf(lobby::GameSession& session) {
    lobby::User& user = session.user;
    return {double(user.softCurrency()),
            double(user.hardCurrency()),
            double(user.tomes()),
            double(user.explorationPoints()),
            user.nextExplorationPointRegenTime().value_or(-1),
            double(user.getPortalSealProgress(0)),
            double(user.getPortalSealProgress(1)),
            double(user.rating()),
            double(user.league()),
            double(user.hasBonusHP()),
            double(user.raidTrials()),
            double(user.stats.raids_made),
            double(user.stats.softcurrency_earned),
            double(user.stats.tomes_acquired),
            double(user.stats.boss_kills),
            double(user.stats.quests_done),
            double(session.login->daily_quests_tracker.at("daily_boss_fights").progress),
            double(session.login->daily_quests_tracker.at("daily_upgrades").progress)};
  }
};

TEST_P(AgreementTest, ValuesComputedByTheLobbyMatchTheNextLogin) {
  restartServerWithPlayersLike(GetParam());
  Client& anna = logIn("anna");
  lobby::User& user = read(anna);
  lobby::GameSession& before = *session;

  using core::Cell, core::CellWord;
  const std::uint32_t boss = CellWord::PackCellWithCoords(
      Cell{0, 0, Cell::STATE_DISCOVERED, Cell::CONTENT_ENCOUNTER, Cell::ENCOUNTER_BOSS, 2}.storageValue(), 32,
      31);
  anna.request("worldmap: commit_queue", {{"queue", "0;" + std::to_string(boss)}, {"expts_used", 2}});
  user.consumeExplorationPoints(2);
  Record answer = anna.request("worldmap: consume_encounter", {{"index", 0},
                                                               {"cell", boss + (1u << 21)},
                                                               {"encounter_type", "boss"},
                                                               {"reward", "tomes"},
                                                               {"boss_power", 0.3}});
  user.consumeBonusHP();
  user.adjustSoftCurrency(answer["softcurrency"]);
  user.adjustTomes(answer["tomes"]);
  ++user.stats.boss_kills;
  if (answer.contains("quest_update")) before.updateQuest(answer["quest_update"]);

  answer = anna.request("portal: challenge_result", {{"challenge_idx", 0}, {"victory", true}});
  if (!isRejected(answer)) {
    user.consumeWhitePortalSeal();
    user.increasePortalSealProgress("seal2");
    user.adjustSoftCurrency(answer["softcurrency"]);
  }

  const Record victim = anna.request("raid: search_candidates")["candidates"][2];
  const Record raid = anna.request("raid: choose_opponent", {{"qvuid", victim["qvuid"]}, {"index", 2}});
  user.consumeRaidTrial();
  skipTime(15s);
  lobby.gameClock.advance(15);
  answer = anna.request("raid: finish",
                        {{"victory", true}, {"signature", core::calcSignature({true, false, raid["salt"]})}});
  EXPECT_EQ(answer["softcurrency_gain"],
            user.modifySoftCurrencyGain(static_cast<int>(before.server_vars.REWARD_RAID[2])))
      << "the loot that the lobby shows";
  user.adjustSoftCurrency(answer["softcurrency"]);
  ++user.stats.raids_made;

  const auto* mine =
      dynamic_cast<const lobby::InventoryBuildingMine*>(user.inventoryBuilding("bld_goldmine"));
  if (mine) {
    const std::uint32_t promised = before.mineReward(*mine);
    answer = anna.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
    EXPECT_EQ(answer["gain"], promised);
    user.adjustSoftCurrency(answer["coins"]);
  }
  if (const lobby::InventoryTrophy* chest = user.inventoryTrophy("tr_1")) {
    const std::uint32_t promised = user.withBonuses(chest->content_type, chest->content_amount);
    answer = anna.request("trophy.open", {{"sku_id", "tr_1"}});
    EXPECT_EQ(answer["coins"], user.softCurrency() + promised);
    user.adjustSoftCurrency(answer["coins"]);
  }
  const std::vector<double> counted = countsOf(before);
  const auto kept = session;
  read(anna);
  EXPECT_EQ(countsOf(*session), counted);
}
INSTANTIATE_TEST_SUITE_P(Players, AgreementTest, testing::Values("new", "rich"));
