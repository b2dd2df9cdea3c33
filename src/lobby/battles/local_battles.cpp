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
  BattleData::Player &me = data.players[0], &girl = data.players[1];
  me.deck = "w_yellow_catpaw:1;c_yellow_imp:2;d_yellow_spark:1";
  girl.id = "enemy";
  girl.deck = "c_red_pirate:1;c_red_duelist:1;sp_yellow_deathcall:1";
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
  auto& [me, computer] = data.players;
  computer.deck = me.deck;
  computer.grinds = me.grinds;
  computer.hand = form_hand(client_.session->user.currentDeck(), chance);
  client_.battles.bootstrapGameplayModule(std::move(data), [this](const BattleEnd& end) {
    if (!end.victory) return;
    client_.requests.modalReport("misc", "practice_reward", Record::object(),
                                 [this](const runtime::RecordPtr& answer) {
                                   if (answer) showPracticeVictory(*answer);
                                 });
  });
}

void LocalBattles::showPracticeVictory(const Record& answer) {
  client_.requests.applyTotals(answer);
  client_.gui.sounds.Play("income");
  Dialog_PracticeVictory& dialog = client_.dialogs.get<Dialog_PracticeVictory>();
  const std::uint32_t coins = runtime::toUnsigned(runtime::member(answer, "softcurrency_gain"));
  client_.frame.showInTurn(dialog, [this, &dialog, coins] {
    dialog.fillup(coins);
    const auto leave = [this, &dialog](runtime::DisplayObject& button, std::function<void()> next) {
      client_.frame.onClick(button, [this, &dialog, next = std::move(next)] {
        client_.frame.closeModalDialog(dialog, next, next ? Frame::instantly : Frame::animated);
      });
    };
    leave(dialog.btn_close, {});
    leave(dialog.btn_raid, [this] { client_.navigator.searchRaid(); });
    leave(dialog.btn_worldmap, [this] { client_.navigator.showWorldMap(); });
    client_.frame.showModalDialog(dialog);
  });
}

int LocalBattles::campaign_stage() const {
  if (!client_.tutorial.StageEnabled(Tutorial::STAGE_COMPLEX)) return -1;
  const unsigned over = missionsOver(client_.tutorial.steps_done());
  return over < NUM_MISSIONS ? static_cast<int>(over) : -1;
}

void LocalBattles::launchMission() {
  client_.track.CustomEvent(platform::Metric::VISIT_MISSION);
  client_.battles.bootstrapGameplayModule(
      mission(*client_.session, static_cast<unsigned>(campaign_stage())), [this](const BattleEnd&) {
        client_.frame.announce("a mission is over", client_.screens.get<Screen_MatchMaking>().btn_back);
      });
}

}  // namespace lobby
