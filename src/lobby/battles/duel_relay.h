// Between one end of a duel and the game server: signed moves go out, the opponent's come in.
#pragma once

#include <deque>
#include <functional>
#include <nlohmann/json.hpp>
#include <utility>
#include <vector>

#include "bridge/lobby_connection.h"
#include "lobby/battles/battle_data.h"
#include "net/bayeux_server_backend.h"
#include "runtime/signal.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

class DuelRelay {
 public:
  using Answer = bridge::LobbyConnection::AnswerCallback;
  using Move = bridge::LobbyConnection::Move;
  using PassedTurn = bridge::LobbyConnection::PassedTurn;

  // `on_not_started` hears that the duel is called off. The relay may end inside it.
  DuelRelay(Client& client, const BattleData& data, std::function<void()> on_not_started);

  // Loading
  void listen();                                                   // to the opponent, from here on
  void takeEvents(bridge::LobbyConnection::EventCallback events);  // what has come meanwhile follows at once
  void bootstrapFinished();
  bool opponentHasLoaded() const { return opponent_has_loaded_; }

  // The battle's moves. In a duel against the computer nobody waits for answers.
  void move(const Move& move, Answer answer);
  void pass(const PassedTurn& pass, Answer answer);
  void skipTurn(Answer answer);
  void checkEndgame(unsigned myHealth, unsigned enemyHealth, Answer answer);
  void animationDone();
  void chat(int emote);
  void retreat();
  // When it's over: of a battle with the computer the server knows only what it is told.
  void reportPending();

 private:
  using Fields = std::vector<std::pair<const char*, runtime::Record>>;  // in the order of their signature
  runtime::Record command(const char* name, const Fields& fields = {},
                          const Fields& unsignedFields = {}) const;
  void send(runtime::Record command);  // once
  // Until the server has heard it, as long as the duel lives. `heard` gets none if it refuses.
  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;
  void sendUntilAnswered(runtime::Record command, AnswerCallback heard = {});
  void sendFirstPending();
  void handlePush(const runtime::Record& push);
  void tell(const bridge::Event& event);
  void opponentLoaded();
  void handleEnd(const std::string& code);

  Client& client_;
  const std::string uuid_, salt_;
  const unsigned my_index_;
  const bool against_computer_;
  std::function<void()> on_not_started_;
  runtime::Listener pushes_, again_;
  bool opponent_has_loaded_ = false, battle_is_ready_ = false, over_ = false;
  unsigned received_moves_ = 0;  // of the opponent's moves
  unsigned skips_ = 0;           // numbers them: the server counts one that is sent twice only once
  struct PendingCommand {
    runtime::Record command;
    AnswerCallback heard;
  };
  std::deque<PendingCommand> pending_;  // in their order; the first one is on its way
  net::SentRequest asked_;
  runtime::DelayedCall next_attempt_;
  bridge::LobbyConnection::EventCallback events_;
  std::vector<bridge::Event> waiting_;                      // until the battle stands
  std::shared_ptr<char> alive_ = std::make_shared<char>();  // answers may come after the duel
};

}  // namespace lobby
