// Sends the player's commands in a duel to the game server. The server must get all moves, and in the right
// order, even on a bad connection. So each command is repeated until it is answered, and only then the next
// one follows.
#pragma once

#include <deque>
#include <functional>
#include <memory>
#include <nlohmann/json.hpp>
#include <string>
#include <utility>
#include <vector>

#include "net/bayeux_server_backend.h"
#include "runtime/timer.h"

namespace lobby {

class Client;

class DuelCommands {
 public:
  // Fields of a command, in the order in which they are signed
  using Fields = std::vector<std::pair<const char*, runtime::Record>>;
  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

  // Only the two players and the server know the duel's `salt`. It is empty for duels without a referee.
  DuelCommands(Client& client, std::string duel_uuid, std::string salt);

  // Returns a command whose signature proves that a player of this duel has sent it.
  runtime::Record signedCommand(const char* name, const Fields& fields = {},
                                const Fields& fields_without_signature = {}) const;
  void send(runtime::Record command);  // sends the command once, whether it is answered or not
  // The callback gets null if the server rejects the command. It isn't called after this object is destroyed,
  // but may destroy it.
  void sendUntilAnswered(runtime::Record command, AnswerCallback on_answer = {});
  // Call this when the duel ends. Commands without an answer are then repeated as reports, even after this
  // object is destroyed. Their callbacks aren't called any more.
  void reportUnanswered();

 private:
  void sendFirstPending();
  void retryLater();
  void finishFirstPending(const runtime::RecordPtr& answer);

  struct PendingCommand {
    runtime::Record command;
    AnswerCallback on_answer;
  };
  Client& client_;
  const std::string duel_uuid_, salt_;
  std::deque<PendingCommand> pending_;  // unanswered commands; only the first one has been sent
  net::SentRequest sent_request_;       // for the first pending command
  runtime::DelayedCall retry_;
  std::shared_ptr<char> alive_ = std::make_shared<char>();  // expires with this object; callbacks check it
};

}  // namespace lobby
