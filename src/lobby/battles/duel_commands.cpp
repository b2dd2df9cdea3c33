#include "lobby/battles/duel_commands.h"

#include "core/duel_signature.h"
#include "lobby/client.h"

namespace lobby {

using runtime::Record;

DuelCommands::DuelCommands(Client& client, std::string duel_uuid, std::string salt)
    : client_(client), duel_uuid_(std::move(duel_uuid)), salt_(std::move(salt)) {}

Record DuelCommands::signedCommand(const char* name, const Fields& fields,
                                   const Fields& fields_without_signature) const {
  Record command{{"command", name}, {"uuid", duel_uuid_}};
  for (const auto& [field, value] : fields_without_signature) command[field] = value;

  std::vector<Record> signed_values{duel_uuid_};
  for (const auto& [field, value] : fields) {
    command[field] = value;
    signed_values.push_back(value);
  }
  signed_values.push_back(salt_.empty() ? Record(nullptr) : Record(salt_));
  command["signature"] = core::calcSignature(signed_values);
  return command;
}

void DuelCommands::send(Record command) { client_.server.Request("duel.commands", std::move(command)); }

// A command without an answer is sent again. The server executes it only once, however often it arrives.
void DuelCommands::sendUntilAnswered(Record command, AnswerCallback on_answer) {
  pending_.push_back({std::move(command), std::move(on_answer)});
  const bool is_first = pending_.size() == 1;
  if (is_first) sendFirstPending();
}

// Sends the oldest command that has no answer yet. The next one follows after the answer.
void DuelCommands::sendFirstPending() {
  const auto handle_answer = [this, alive = std::weak_ptr(alive_)](const runtime::RecordPtr& answer) {
    const bool is_destroyed = alive.expired();
    if (is_destroyed) return;
    const bool is_lost = !answer && !sent_request_.wasRejected();  // the server was busy, or not connected
    if (is_lost) return retryLater();
    finishFirstPending(answer);
  };
  sent_request_ = client_.server.Request("duel.commands", pending_.front().command, handle_answer);
  const bool is_offline = !sent_request_.sent();
  if (is_offline) {
    sent_request_.ignoreAnswer();  // otherwise `handle_answer` could also retry when the connection ends
    retryLater();
  }
}

void DuelCommands::retryLater() {
  constexpr double delay = 500;  // milliseconds
  retry_ = runtime::DelayedCall(client_.application.timers, delay, [this] { sendFirstPending(); });
}

// `answer` is null if the server has rejected the command.
void DuelCommands::finishFirstPending(const runtime::RecordPtr& answer) {
  const AnswerCallback on_answer = std::move(pending_.front().on_answer);
  pending_.pop_front();
  if (!pending_.empty()) sendFirstPending();  // the next command
  if (on_answer) on_answer(answer);           // last, because it may destroy this object
}

void DuelCommands::reportUnanswered() {
  // From now on, only the reports repeat them.
  retry_.cancel();
  sent_request_.ignoreAnswer();
  std::deque<PendingCommand> unanswered;
  unanswered.swap(pending_);
  for (const PendingCommand& pending : unanswered) {
    client_.requests.report("duel.commands", pending.command);
  }
}

}  // namespace lobby
