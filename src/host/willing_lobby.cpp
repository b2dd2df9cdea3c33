#include "host/willing_lobby.h"

#include <cstdio>
#include <nlohmann/json.hpp>
#include <utility>

namespace host {

// Prints a command with its arguments, such as "multiplayerpvp.chat 3".
static void printCommand(const std::string& command, const runtime::Record& arguments) {
  if (command == "loading.resource_loaded") return;  // sent for each of 400 files

  std::string line = command;
  for (const runtime::Record& argument : arguments) {
    std::string text = argument.is_string() ? argument.get<std::string>() : argument.dump();
    if (text.empty()) text = "-";
    line += " " + text;
  }
  std::printf("%s\n", line.c_str());
  std::fflush(stdout);
}

WillingLobby::WillingLobby(runtime::Application& application)
    : commandReceived(printCommand), delayedCalls_(application.timers), guide_(application.timers) {}

static runtime::Record contentOrNull(const runtime::RecordPtr& record) {
  if (!record) return nullptr;
  return *record;
}

template <class... Values>
void WillingLobby::report(const char* command, const Values&... values) {
  runtime::Record arguments = runtime::Record::array();
  (arguments.push_back(values), ...);  // adds each of the values
  commandReceived(command, arguments);
}

void WillingLobby::acknowledge(AnswerCallback answer) {
  const auto acceptCommand = [answer] { answer(/*isAccepted=*/true); };
  delayedCalls_.inNextTurn(acceptCommand);
}

void WillingLobby::cancelDelayedCalls() {
  delayedCalls_.clear();
  guide_.stop();
}

// Called when a command has ended the battle.
void WillingLobby::closeBattle() {
  cancelDelayedCalls();  // such as answers, which the battle can't receive any more
  if (onClosed) onClosed();
}

// Loading

void WillingLobby::LoadingProcess_OnStart(unsigned resources) {
  cancelDelayedCalls();  // those of the previous battle
  report("loading.start", resources);
}

void WillingLobby::LoadingProcess_OnResourceLoaded() { report("loading.resource_loaded"); }

void WillingLobby::LoadingProcess_OnFinish(EventCallback events) {
  events_ = std::move(events);
  report("loading.finish");
}

bool WillingLobby::enemyBootstrapAlreadyFinished() {
  report("check.enemy_bootstrap");
  return true;
}

void WillingLobby::MultiplayerPvPSession_BootstrapFinished() { report("bootstrap.finished"); }

// A duel against a player

// Called when the player has played a card.
void WillingLobby::MultiplayerPvPSession_MyMove(const Move& move, AnswerCallback answer) {
  report("multiplayerpvp.turn", move.turn, move.cardID, move.cardIndex, move.cellID, move.myHealth,
         move.enemyHealth, move.turnIsOver, move.drawnCardID, contentOrNull(move.extra));
  acknowledge(std::move(answer));
}

void WillingLobby::MultiplayerPvPSession_PassMyTurn(const PassedTurn& pass, AnswerCallback answer) {
  report("multiplayerpvp.pass", pass.turn, pass.turnIsOver, pass.cardID, pass.cardIndex, pass.drawnCardID);
  acknowledge(std::move(answer));
}

void WillingLobby::MultiplayerPvPSession_SkipTurnOnTimeout(AnswerCallback answer) {
  report("multiplayerpvp.skip_turn");
  acknowledge(std::move(answer));
}

// Returns the result from the point of view of the player with `myHealth`.
static const char* resultOf(unsigned myHealth, unsigned enemyHealth) {
  if (myHealth > enemyHealth) return bridge::result::VICTORY;
  if (myHealth < enemyHealth) return bridge::result::DEFEAT;
  return bridge::result::DRAW;
}

// Called when the battle has calculated that the duel is over. Sends the result, as the server would do.
void WillingLobby::MultiplayerPvPSession_CheckEndgameState(unsigned myHealth, unsigned enemyHealth,
                                                           AnswerCallback answer) {
  report("multiplayerpvp.endgame_check", myHealth, enemyHealth);
  acknowledge(std::move(answer));
  const char* result = resultOf(myHealth, enemyHealth);
  // Like a message of the server, the result arrives after this call.
  const auto sendResult = [this, result] { push(bridge::Endgame{result}); };
  delayedCalls_.inNextTurn(sendResult);
}

void WillingLobby::MultiplayerPvPSession_AnimationDoneAtEnemyTurnEvent() {
  report("multiplayerpvp.anim_done");
}

void WillingLobby::MultiplayerPvPSession_Chat(int emote) { report("multiplayerpvp.chat", emote); }

void WillingLobby::MultiplayerPvPSession_Retreat() { report("multiplayerpvp.retreat"); }

void WillingLobby::MultiplayerPvPSession_OnFinish() {
  report("multiplayerpvp.finish");
  closeBattle();
}

// Every other battle

void WillingLobby::LocalSession_Finish(bool won, runtime::RecordPtr extra) {
  report("localsession.finish", won, contentOrNull(extra));
  closeBattle();
}

void WillingLobby::LocalSession_Retreat(runtime::RecordPtr extra) {
  report("localsession.retreat", contentOrNull(extra));
  closeBattle();
}

// The tutorial

// Called at the start of the tutorial. `nextStep` lets the battle show a step.
void WillingLobby::Tutorial_RegisterNextStepHandler(bridge::Callback<bridge::FirstDuelStep> nextStep) {
  report("tutorial.setup");
  guide_.start(std::move(nextStep));
}

// Called for each new arrow, and with `onlyMovesArrow` when it follows its target or leaves the view.
void WillingLobby::Tutorial_SetArrow(double x, double y, bool onlyMovesArrow) {
  report("tutorial.setarrow", x, y, onlyMovesArrow);
  if (!onlyMovesArrow) guide_.arrowShown();
}

// Called when the player has done what the step asks for, or when the pirate has fallen.
void WillingLobby::Tutorial_NotifyLobbyThatActionIsComplete() {
  report("tutorial.stepactioncomplete");
  guide_.actionCompleted();
}

// Sound switch and console

// Not reported, because the tutorial asks in every frame.
bool WillingLobby::sound_on() { return soundOn_; }

void WillingLobby::set_sound_on(bool on) {
  soundOn_ = on;
  report("set.sound_on", on);
}

// This lobby has no console that could call the callback. It only reports the command's name, like all calls.
void WillingLobby::RegisterConsoleCommand(const std::string& word,
                                          bridge::Callback<const std::vector<std::string>&>) {
  report("console.register_callback", word);
}

void WillingLobby::LogToConsole(const std::string& text) { report("console.log", text); }

}  // namespace host
