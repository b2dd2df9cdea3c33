#include "lobby/battles/battle_commands.h"

#include <utility>

#include "bridge/battle_kinds.h"
#include "lobby/battles/battle_screen.h"
#include "lobby/battles/duel_relay.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_map_loading.h"
#include "lobby/lessons/first_duel_tutorial.h"
#include "lobby/lessons/tutorial.h"
#include "runtime/text.h"

namespace lobby {

BattleCommands::BattleCommands(Client& client, BattleKind kind, BattleScreen& screen, DuelRelay* relay,
                               std::function<void(const BattleEnd&)> on_end)
    : client_(client),
      kind_(kind),
      screen_(screen),
      relay_(relay),
      on_end_(std::move(on_end)),
      dialog_(client.dialogs.get<Dialog_MapLoading>()) {}

// Loading

// Called when the battle begins to load its pictures and sounds.
void BattleCommands::LoadingProcess_OnStart(unsigned resources) {
  if (relay_) relay_->subscribeToDuel();
  resources_total_ = resources;
  dialog_.setProgress(/*loaded=*/0, resources_total_);
}

// Called for each picture and sound that the battle has loaded.
void BattleCommands::LoadingProcess_OnResourceLoaded() {
  ++resources_loaded_;
  // The total contains one step more than there are resources. That step counts as done with the first
  // resource, so the dialog goes on from "0 / 11" to "2 / 11" if there are ten, and ends at "11 / 11".
  dialog_.setProgress(resources_loaded_ + 1, resources_total_);
}

// Called when the battle has loaded.
void BattleCommands::LoadingProcess_OnFinish(EventCallback events) {
  has_loaded_ = true;
  screen_.show();
  if (relay_) relay_->setEventHandler(std::move(events));
  if (kind_ == BattleKind::TUTORIAL) client_.tutorial.moveOverlayAbove(screen_.display());
}

bool BattleCommands::enemyBootstrapAlreadyFinished() {
  if (!relay_) return true;  // there is no other player
  return relay_->opponentHasLoaded();
}

void BattleCommands::MultiplayerPvPSession_BootstrapFinished() {
  if (relay_) relay_->bootstrapFinished();
}

// Duels. Other battles don't send these commands.

void BattleCommands::MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) {
  relay_->move(move, std::move(answer));
}
void BattleCommands::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  relay_->pass(pass, std::move(answer));
}
void BattleCommands::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  relay_->skipTurn(std::move(answer));
}
void BattleCommands::MultiplayerPvPSession_CheckEndgameState(unsigned my_health, unsigned enemy_health,
                                                             AnswerCallback answer) {
  relay_->checkEndgame(my_health, enemy_health, std::move(answer));
}
void BattleCommands::MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() { relay_->animationDone(); }
void BattleCommands::MultiplayerPvPSession_Chat(int emote) { relay_->chat(emote); }
void BattleCommands::MultiplayerPvPSession_Retreat() { relay_->retreat(); }

// The end

void BattleCommands::MultiplayerPvPSession_OnFinish() { on_end_({}); }  // the server knows who has won

void BattleCommands::LocalSession_Finish(bool victory, runtime::RecordPtr extra) {
  on_end_({.victory = victory, .extra = std::move(extra)});
}

void BattleCommands::LocalSession_Retreat(runtime::RecordPtr extra) {
  if (kind_ == BattleKind::RAID) client_.track.CustomEvent(platform::Metric::RAID_RETREAT);
  on_end_({.retreat = true, .extra = std::move(extra)});
}

// The first duel

void BattleCommands::Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> next_step) {
  client_.first_duel.setup(std::move(next_step));
}
void BattleCommands::Tutorial_SetArrow(double x, double y, bool update_after_resize) {
  const bool is_left_of_stage = x < 0;
  if (is_left_of_stage) {
    client_.tutorial.hideArrowAndTip();
  } else if (update_after_resize) {
    client_.first_duel.moveGameplayArrow({x, y});
  } else {
    client_.first_duel.gameplayArrow({x, y});
  }
}
void BattleCommands::Tutorial_NotifyLobbyThatActionIsComplete() {
  client_.first_duel.gameplayActionComplete();
}

// Sound switch and console

bool BattleCommands::sound_on() { return client_.options.sound_on; }
void BattleCommands::set_sound_on(bool on) { client_.setSoundOn(on); }

// Adds a command that developers can enter during the battle, with arguments that are separated by blanks.
void BattleCommands::RegisterConsoleCommand(const std::string& word,
                                            bridge::Callback<const std::vector<std::string>&> call) {
  const auto call_with_arguments = [call](const std::string& arguments) {
    call(runtime::split(arguments, " "));
  };
  screen_.addCommand(word, call_with_arguments);
}

void BattleCommands::LogToConsole(const std::string& text) { screen_.log(text); }

}  // namespace lobby
