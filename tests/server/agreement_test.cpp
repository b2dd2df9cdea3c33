#include "../lobby_data/lobby_fixture.h"
#include "core/cell.h"
#include "core/duel_signature.h"
#include "game_fixture.h"

// The lobby computes many values by itself, from the answers that it gets. The record of the next login must
// contain the same values.
struct AgreementTest : GameFixture, testing::WithParamInterface<const char*> {
  lobby::Lobby lobby;
  Client& anna = logInPlayerLike(GetParam());
  // After each request, the functions below update these values as the game does.
  const std::shared_ptr<lobby::GameSession> session = readLoginRecord();
  lobby::User& user = session->user;

  // "new" is a new player, and "rich" one who has everything.
  Client& logInPlayerLike(const char* model) {
    restartServerWithPlayersLike(model);
    return logIn("anna");
  }
  // The player's data as the lobby reads it at a login
  std::shared_ptr<lobby::GameSession> readLoginRecord() {
    lobby.logInWith(fetchDataAfterStart(anna));
    return lobby.session;
  }
  static std::map<std::string, double> valuesOf(lobby::GameSession& session) {
    lobby::User& user = session.user;
    const auto& quests = session.login->daily_quests_tracker;
    return {{"coins", user.softCurrency()},
            {"emeralds", user.hardCurrency()},
            {"tomes", user.tomes()},
            {"exploration points", user.explorationPoints()},
            {"time of the next exploration point", user.nextExplorationPointRegenTime().value_or(-1)},
            {"shards of the first seal", user.getPortalSealProgress(0)},
            {"shards of the second seal", user.getPortalSealProgress(1)},
            {"rating", user.rating()},
            {"league", user.league()},
            {"bonus health", user.hasBonusHP()},
            {"raid attempts", user.raidTrials()},
            {"raids", user.stats.raids_made},
            {"earned coins", user.stats.softcurrency_earned},
            {"earned tomes", user.stats.tomes_acquired},
            {"beaten bosses", user.stats.boss_kills},
            {"completed quests", user.stats.quests_done},
            {"progress of the quest for bosses", quests.at("daily_boss_fights").progress},
            {"progress of the quest for upgrades", quests.at("daily_upgrades").progress}};
  }

  // The player explores a cell beside the castle, and beats the boss there.
  void exploreCellAndBeatBoss() {
    using core::Cell, core::CellWord;
    Cell boss{.state = Cell::STATE_DISCOVERED,
              .content = Cell::CONTENT_ENCOUNTER,
              .encounter = Cell::ENCOUNTER_BOSS,
              .encounter_value = Cell::ENCOUNTERVALUE_BOSS_TOME};
    // The cell's content and place in one number, as requests contain it
    const auto packedBoss = [&] {
      return CellWord::PackCellWithCoords(boss.storageValue(), /*x=*/32, /*y=*/31);
    };
    const std::string changedCells = "0;" + std::to_string(packedBoss());  // an index, and the cell
    anna.request("worldmap: commit_queue", {{"queue", changedCells}, {"expts_used", 2}});
    user.consumeExplorationPoints(2);

    boss.content = Cell::CONTENT_CONSUMED_ENCOUNTER;
    const Record reward = anna.request("worldmap: consume_encounter", {{"index", 0},
                                                                       {"cell", packedBoss()},
                                                                       {"encounter_type", "boss"},
                                                                       {"reward", "tomes"},
                                                                       {"boss_power", 0.3}});
    user.consumeBonusHP();
    user.adjustSoftCurrency(reward["softcurrency"]);
    user.adjustTomes(reward["tomes"]);
    ++user.stats.boss_kills;
    if (reward.contains("quest_update")) session->updateQuest(reward["quest_update"]);
  }

  // The player wins the portal's first trial. The server rejects this if the seal for it isn't complete.
  void winPortalTrial() {
    const Record reward = anna.request("portal: challenge_result", {{"challenge_idx", 0}, {"victory", true}});
    if (isRejected(reward)) return;
    user.consumeWhitePortalSeal();
    user.increasePortalSealProgress("seal2");
    user.adjustSoftCurrency(reward["softcurrency"]);
  }

  // The player wins a raid against the last of the three offered victims.
  void winRaid() {
    constexpr int slot = 2;
    const Record victim = anna.request("raid: search_candidates")["candidates"][slot];
    const Record raid = anna.request("raid: choose_opponent", {{"qvuid", victim["qvuid"]}, {"index", slot}});
    user.consumeRaidTrial();
    skipTime(15s);
    lobby.gameClock.advance(15);

    const std::string signature = core::calcSignature({/*victory=*/true, /*isDraw=*/false, raid["salt"]});
    const Record reward = anna.request("raid: finish", {{"victory", true}, {"signature", signature}});
    const auto baseLoot = static_cast<int>(session->server_vars.REWARD_RAID[slot]);
    EXPECT_EQ(reward["softcurrency_gain"], user.modifySoftCurrencyGain(baseLoot))
        << "the loot that the lobby shows";
    user.adjustSoftCurrency(reward["softcurrency"]);
    ++user.stats.raids_made;
  }

  // Only the rich player has a mine.
  void collectCoinsOfMine() {
    const auto* mine =
        dynamic_cast<const lobby::InventoryBuildingMine*>(user.inventoryBuilding("bld_goldmine"));
    if (!mine) return;
    const std::uint32_t shownCoins = session->mineReward(*mine);
    const Record answer = anna.request("building.mine_collect", {{"building_id", "bld_goldmine"}});
    EXPECT_EQ(answer["gain"], shownCoins) << "the lobby shows how much the mine contains";
    user.adjustSoftCurrency(answer["coins"]);
  }

  // Only the rich player has a chest.
  void openChest() {
    const lobby::InventoryTrophy* chest = user.inventoryTrophy("tr_1");
    if (!chest) return;
    const std::uint32_t shownCoins = user.withBonuses(chest->content_type, chest->content_amount);
    const Record answer = anna.request("trophy.open", {{"sku_id", "tr_1"}});
    EXPECT_EQ(answer["coins"], user.softCurrency() + shownCoins) << "the lobby shows what the chest contains";
    user.adjustSoftCurrency(answer["coins"]);
  }
};

// The lobby computes the player's new values from each answer. The test runs for a new and a rich player.
TEST_P(AgreementTest, ValuesComputedByTheLobbyMatchTheNextLogin) {
  exploreCellAndBeatBoss();
  winPortalTrial();
  winRaid();
  collectCoinsOfMine();
  openChest();

  const std::map<std::string, double> valuesInLobby = valuesOf(*session);
  const std::map<std::string, double> valuesAfterLogin = valuesOf(*readLoginRecord());
  EXPECT_EQ(valuesAfterLogin, valuesInLobby);
}
INSTANTIATE_TEST_SUITE_P(Players, AgreementTest, testing::Values("new", "rich"));
