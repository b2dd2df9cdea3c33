// Stands in for the real lobby when developers and tests start a battle without it. Accepts all commands of
// the battle, and reports them under short names such as "multiplayerpvp.turn".
#pragma once

#include <functional>

#include "bridge/lobby_connection.h"
#include "host/first_duel_guide.h"
#include "runtime/application.h"

namespace host {

class WillingLobby : public bridge::LobbyConnection {
 public:
  explicit WillingLobby(runtime::Application& application);

  // Called with each command and its arguments. By default it prints them.
  std::function<void(const std::string& command, const runtime::Record& arguments)> commandReceived;
  std::function<void()> onClosed;  // called after the command that ends a battle; must destroy the battle

  // Sends an event to the battle, such as the opponent's move. Does nothing while no battle is running.
  void push(const bridge::Event& event) { events_(event); }

  void LoadingProcess_OnStart(unsigned resources) override;
  void LoadingProcess_OnResourceLoaded() override;
  void LoadingProcess_OnFinish(EventCallback events) override;
  bool enemyBootstrapAlreadyFinished() override;
  void MultiplayerPvPSession_BootstrapFinished() override;

  void MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) override;
  void MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) override;
  void MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) override;
  void MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                               AnswerCallback answer) override;
  void MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() override;
  void MultiplayerPvPSession_Chat(int emote) override;
  void MultiplayerPvPSession_Retreat() override;
  void MultiplayerPvPSession_OnFinish() override;

  void LocalSession_Finish(bool victory, runtime::RecordPtr extra) override;
  void LocalSession_Retreat(runtime::RecordPtr extra) override;

  void Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> nextStep) override;
  void Tutorial_SetArrow(double x, double y, bool onlyMovesArrow) override;
  void Tutorial_NotifyLobbyThatActionIsComplete() override;

  bool sound_on() override;
  void set_sound_on(bool on) override;
  void RegisterConsoleCommand(const std::string& word,
                              bridge::Callback<const std::vector<std::string>&> call) override;
  void LogToConsole(const std::string& text) override;

 protected:
  virtual void acknowledge(AnswerCallback answer);  // answers true in the loop's next turn

 private:
  template <class... Values>
  void report(const char* command, const Values&... values);  // passes a command to `commandReceived`
  void cancelDelayedCalls();
  void closeBattle();

  runtime::DelayedCalls delayedCalls_;
  EventCallback events_;  // does nothing before the battle is ready, and after its end
  bool soundOn_ = true;
  FirstDuelGuide guide_;
};

}  // namespace host
