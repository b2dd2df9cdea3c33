#include "lobby/battles/local_battles.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_cards.h"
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

// Starts the battle of the first lesson.
void LocalBattles::launchTutorialDuel() {
  BattleData data = battleAgainstComputer(BattleKind::TUTORIAL, *client_.session);
  data.session_uuid = "tutorial";
  auto& [player, enemy] = data.players;
  player.deck = "w_yellow_catpaw:1;c_yellow_imp:2;d_yellow_spark:1";
  enemy.id = "enemy";
  enemy.deck = "c_red_pirate:1;c_red_duelist:1;sp_yellow_deathcall:1";

  const auto finish_lesson = [this](const BattleEnd&) {
    const bool is_skipped = client_.tutorial.last_tutorial_skipped();
    if (!is_skipped) client_.first_duel.finalize();  // ends the lesson, and shows its reward
  };
  client_.battles.bootstrapGameplayModule(data, finish_lesson);
}

void LocalBattles::launchPractice() {
  if (!checkMyDeckCompletenessAndShowWarning(client_)) return;
  client_.track.CustomEvent(platform::Metric::VISIT_PRACTICE);
  BattleData data = battleAgainstComputer(BattleKind::PRACTICE, *client_.session);
  data.stupid_move_chance = 0.25;  // how often the computer makes a bad move

  runtime::PRNG chance = runtime::PRNG::seededBy(*client_.application.clock);
  addOwnDeck(data, *client_.session, chance);
  auto& [player, computer] = data.players;
  computer.deck = player.deck;
  computer.card_levels = player.card_levels;
  computer.hand = form_hand(client_.session->user.currentDeck(), chance);

  const auto reward_victory = [this](const BattleEnd& end) {
    if (end.victory) fetchPracticeReward();
  };
  client_.battles.bootstrapGameplayModule(data, reward_victory);
}

// Called after a victory in practice.
void LocalBattles::fetchPracticeReward() {
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    if (answer) showPracticeReward(*answer);
  };
  client_.requests.modalReport("misc", "practice_reward", /*params=*/Record::object(), on_answer);
}

// Shows the coins, with buttons for two kinds of battle that bring more. After a time without a connection,
// the answers for many victories arrive one after another. The open dialog then shows their sum.
void LocalBattles::showPracticeReward(const Record& answer) {
  client_.requests.applyTotals(answer);
  Dialog_PracticeVictory& dialog = client_.dialogs.get<Dialog_PracticeVictory>();
  const bool is_dialog_open = practice_coins_ > 0;
  practice_coins_ += runtime::toUnsigned(runtime::member(answer, "softcurrency_gain"));
  dialog.fillup(practice_coins_);
  if (is_dialog_open) return;

  client_.gui.sounds.Play("income");
  client_.frame.closeOnClick(dialog.btn_close, dialog);
  closeAndOpenOnClick(dialog.btn_raid, dialog, [this] { client_.navigator.searchRaid(); });
  closeAndOpenOnClick(dialog.btn_worldmap, dialog, [this] { client_.navigator.showWorldMap(); });
  client_.frame.showModalDialog(dialog, {.onEnd = [this] { practice_coins_ = 0; }});
}

// Unlike `Frame::closeOnClick`, closes the dialog without a transition, since another view follows.
void LocalBattles::closeAndOpenOnClick(gui::Button& button, Dialog_PracticeVictory& dialog,
                                       std::function<void()> open) {
  client_.frame.onClick(button, [this, &dialog, open = std::move(open)] {
    client_.frame.closeModalDialog(dialog, open, Frame::instantly);
  });
}

std::optional<unsigned> LocalBattles::nextMission() const {
  const bool is_long_lesson_running = client_.tutorial.StageEnabled(Tutorial::STAGE_COMPLEX);
  if (!is_long_lesson_running) return {};
  const unsigned played_missions = countPlayedMissions(client_.tutorial.steps_done());
  if (played_missions >= NUM_MISSIONS) return {};
  return played_missions;
}

void LocalBattles::launchMission(unsigned mission) {
  client_.track.CustomEvent(platform::Metric::VISIT_MISSION);
  const auto announce_end = [this](const BattleEnd&) {
    // The long lesson waits for this, and then points to the button.
    gui::Button& btn_back = client_.screens.get<Screen_MatchMaking>().btn_back;
    client_.frame.announce("a mission is over", btn_back);
  };
  client_.battles.bootstrapGameplayModule(missionBattle(*client_.session, mission), announce_end);
}

}  // namespace lobby
