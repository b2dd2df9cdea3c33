// Handles the commands that the battle module sends to the lobby. Those of duels are for the game server.
#pragma once

#include <functional>
#include <string>

#include "bridge/lobby_connection.h"
#include "lobby/battles/battle_host.h"

namespace lobby {

class BattleScreen;
class Client;
class Dialog_MapLoading;
class DuelRelay;

class BattleCommands : public bridge::DetachedLobby {
 public:
  // `relay` is null if the battle isn't a duel. `on_end` is called when the battle wants to close.
  BattleCommands(Client& client, BattleKind kind, BattleScreen& screen, DuelRelay* relay,
                 std::function<void(const BattleEnd& result)> on_end);

  bool hasLoaded() const { return has_loaded_; }
  bool isEmulation() const override { return false; }

  // Loading
  void LoadingProcess_OnStart(unsigned resources) override;
  void LoadingProcess_OnResourceLoaded() override;
  void LoadingProcess_OnFinish(EventCallback events) override;
  bool enemyBootstrapAlreadyFinished() override;
  void MultiplayerPvPSession_BootstrapFinished() override;

  // Duels
  void MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) override;
  void MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) override;
  void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) override;
  void MultiplayerPvPSession_CheckEndgameState(unsigned my_health, unsigned enemy_health,
                                               AnswerCallback answer) override;
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override;
  void MultiplayerPvPSession_Chat(int emote) override;
  void MultiplayerPvPSession_Retreat() override;

  // The end
  void MultiplayerPvPSession_OnFinish() override;
  void LocalSession_Finish(bool victory, runtime::RecordPtr extra) override;
  void LocalSession_Retreat(runtime::RecordPtr extra) override;

  // The first duel, which is a lesson
  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> next_step) override;
  void Tutorial_SetArrow(double x, double y, bool update_after_resize) override;
  void Tutorial_NotifyLobbyThatActionIsComplete() override;

  // Sound switch and console
  bool sound_on() override;
  void set_sound_on(bool on) override;
  void RegisterConsoleCommand(const std::string& word,
                              bridge::Callback<const std::vector<std::string>&> call) override;
  void LogToConsole(const std::string& text) override;

 private:
  Client& client_;
  const BattleKind kind_;
  BattleScreen& screen_;
  DuelRelay* const relay_;
  const std::function<void(const BattleEnd&)> on_end_;
  Dialog_MapLoading& dialog_;
  unsigned resources_total_ = 0, resources_loaded_ = 0;
  bool has_loaded_ = false;
};

}  // namespace lobby
