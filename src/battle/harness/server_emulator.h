// Replaces lobby and server in the developers' harness: turns the commands of this game into events of the
// opponent's game.
#pragma once

#include <string>

#include "bridge/lobby_connection.h"

namespace battle {

class Game;

class ServerEmulator : public bridge::LobbyConnection {
 public:
  // Commands that don't concern the opponent, such as the end of the battle or the sound setting, are passed
  // on to `host`.
  ServerEmulator(Game& game, bridge::LobbyConnection& host);

  void Send(const bridge::Event& event);  // sends an event to this game, as the lobby does in other duels

  void LoadingProcess_OnStart(unsigned) override {}
  void LoadingProcess_OnResourceLoaded() override {}
  void LoadingProcess_OnFinish(EventCallback events) override;
  bool enemyBootstrapAlreadyFinished() override { return true; }
  void MultiplayerPvPSession_BootstrapFinished() override {}

  void MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) override;
  void MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) override;
  void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) override;
  void MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                               AnswerCallback answer) override;
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override {}
  void MultiplayerPvPSession_Chat(int emote) override;
  void MultiplayerPvPSession_Retreat() override;
  void MultiplayerPvPSession_OnFinish() override { host_.MultiplayerPvPSession_OnFinish(); }

  void LocalSession_Finish(bool victory, runtime::RecordPtr extra) override {
    host_.LocalSession_Finish(victory, extra);
  }
  void LocalSession_Retreat(runtime::RecordPtr extra) override { host_.LocalSession_Retreat(extra); }

  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep>) override {}
  void Tutorial_SetArrow(double, double, bool) override {}
  void Tutorial_NotifyLobbyThatActionIsComplete() override {}

  bool sound_on() override { return host_.sound_on(); }
  void set_sound_on(bool on) override { host_.set_sound_on(on); }
  void RegisterConsoleCommand(const std::string&,
                              bridge::Callback<const std::vector<std::string>&>) override {}
  void LogToConsole(const std::string& text) override { host_.LogToConsole(text); }

 private:
  Game& game_;
  bridge::LobbyConnection& host_;
  EventCallback events_;  // the battle's function for events; does nothing until the game has loaded
};

}  // namespace battle
