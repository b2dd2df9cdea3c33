// Connects one side of a duel to the game server: sends signed moves, and receives the opponent's. Any event
// can end the battle, so the relay has to exist until the end of that turn of the loop.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "bridge/lobby_connection.h"
#include "lobby/battles/battle_data.h"
#include "lobby/battles/duel_commands.h"
#include "runtime/signal.h"

namespace lobby {

class Client;

class DuelRelay {
 public:
  using SuccessCallback = bridge::LobbyConnection::AnswerCallback;
  using Move = bridge::LobbyConnection::Move;
  using PassedTurn = bridge::LobbyConnection::PassedTurn;

  // `on_not_started` is called if the duel is called off.
  DuelRelay(Client& client, const BattleData& data, std::function<void()> on_not_started);

  // Loading
  void subscribeToDuel();  // receives the duel's messages
  // From now on, passes all messages to `events`, beginning with those that have already arrived.
  void setEventHandler(bridge::LobbyConnection::EventCallback events);
  void bootstrapFinished();
  bool opponentHasLoaded() const { return opponent_has_loaded_; }

  // The battle's commands. `on_answer` is called with true if the server has accepted the command. It isn't
  // called if the server rejects a move. In a duel against a bot, it is only called by `checkEndgame`.
  void move(const Move& move, SuccessCallback on_answer);
  void pass(const PassedTurn& pass, SuccessCallback on_answer);
  void skipTurn(SuccessCallback on_answer);
  void checkEndgame(unsigned my_health, unsigned enemy_health, SuccessCallback on_answer);
  void animationDone();
  void chat(int emote);
  void retreat();
  // Call this when the battle closes. After a duel against a bot, it sends the unanswered commands again:
  // without them, the server wouldn't know all moves. After a duel between players, it does nothing.
  void reportUnansweredCommands();

 private:
  void sendTurn(const runtime::Record& command, SuccessCallback on_answer, bool reports_rejection = true);
  void handlePush(const runtime::Record& push);
  void handleEnemyTurn(const runtime::Record& push);
  void handleSkippedTurn(const runtime::Record& push);
  void handleOpponentLoaded();
  void handleEnd(const std::string& code);
  void handleCalledOff();
  void sendToBattle(const bridge::Event& event);  // as soon as the battle has loaded

  Client& client_;
  const std::string uuid_;
  const unsigned my_index_;
  const bool against_bot_;
  std::function<void()> on_not_started_;
  runtime::Listener push_listener_, reconnection_listener_;
  bool opponent_has_loaded_ = false, has_ended_ = false;
  unsigned received_moves_ = 0;  // number of moves received from the opponent
  unsigned skips_ = 0;  // how many turns the player has skipped; prevents the server from counting one twice
  DuelCommands commands_;
  std::optional<bridge::LobbyConnection::EventCallback> send_event_;  // not set until the battle has loaded
  std::vector<bridge::Event> early_events_;  // events that arrived before the battle had loaded
};

}  // namespace lobby
