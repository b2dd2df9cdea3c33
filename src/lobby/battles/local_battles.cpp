#include "lobby/battles/local_battles.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/deck_check.h"
#include "lobby/battles/missions.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_practice_victory.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/long_lesson.h"
#include "lobby/lessons/tutorial.h"
#include "lobby/screens/screen_matchmaking.h"

namespace lobby {

using runtime::Record;

LocalBattles::LocalBattles(Client& client) : client_(client) {
  client.navigator.launchTutorialDuel = [this] { launchTutorialDuel(); };
}

void LocalBattles::launchTutorialDuel() {
  BattleData data = battleAgainstComputer(BattleKind::TUTORIAL, *client_.session);
  data.session_uuid = "tutorial";
  auto& [player, enemy] = data.players;
  player.deck = "w_yellow_catpaw:1;c_yellow_imp:2;d_yellow_spark:1";
  enemy.id = "enemy";
  enemy.deck = "c_red_pirate:1;c_red_duelist:1;sp_yellow_deathcall:1";
  client_.battles.bootstrapGameplayModule(std::move(data), [this](const BattleEnd&) {
    if (!client_.tutorial.last_tutorial_skipped) client_.first_duel.finalize();
  });
}

void LocalBattles::launchPractice() {
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;
  client_.track.CustomEvent(platform::Metric::VISIT_PRACTICE);
  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  BattleData data = battleAgainstComputer(BattleKind::PRACTICE, *client_.session);
  data.stupid_move_chance = 0.25;
  addOwnDeck(data, *client_.session, chance);
  auto& [player, computer] = data.players;
  computer.deck = player.deck;
  computer.card_levels = player.card_levels;
  computer.hand = form_hand(client_.session->user.currentDeck(), chance);
  client_.battles.bootstrapGameplayModule(std::move(data), [this](const BattleEnd& end) {
    if (end.victory) fetchPracticeReward();
  });
}

void LocalBattles::fetchPracticeReward() {
  client_.requests.modalReport("misc", "practice_reward", Record::object(),
                               [this](const runtime::RecordPtr& answer) {
                                 if (answer) showPracticeReward(*answer);
                               });
}

void LocalBattles::showPracticeReward(const Record& answer) {
  client_.requests.applyTotals(answer);
  client_.gui.sounds.Play("income");
  Dialog_PracticeVictory& dialog = client_.dialogs.get<Dialog_PracticeVictory>();
  const std::uint32_t coins = runtime::toUnsigned(runtime::member(answer, "softcurrency_gain"));
  client_.frame.showInTurn(dialog, [this, &dialog, coins] {
    dialog.fillup(coins);
    client_.frame.closeOnClick(dialog.btn_close, dialog);
    client_.frame.onClick(dialog.btn_raid, [this, &dialog] {
      client_.frame.closeModalDialog(
          dialog, [this] { client_.navigator.searchRaid(); }, Frame::instantly);
    });
    client_.frame.onClick(dialog.btn_worldmap, [this, &dialog] {
      client_.frame.closeModalDialog(
          dialog, [this] { client_.navigator.showWorldMap(); }, Frame::instantly);
    });
    client_.frame.showModalDialog(dialog);
  });
}

int LocalBattles::campaign_stage() const {
  if (!client_.tutorial.StageEnabled(Tutorial::STAGE_COMPLEX)) return -1;
  const unsigned next_mission = countPlayedMissions(client_.tutorial.steps_done());
  return next_mission < NUM_MISSIONS ? static_cast<int>(next_mission) : -1;
}

void LocalBattles::launchMission() {
  client_.track.CustomEvent(platform::Metric::VISIT_MISSION);
  const auto mission_idx = static_cast<unsigned>(campaign_stage());
  client_.battles.bootstrapGameplayModule(mission(*client_.session, mission_idx), [this](const BattleEnd&) {
    // The long lesson waits for this, and then points to the button.
    client_.frame.announce("a mission is over", client_.screens.get<Screen_MatchMaking>().btn_back);
  });
}

}  // namespace lobby
