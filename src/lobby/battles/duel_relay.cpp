#include "lobby/battles/duel_relay.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "bridge/battle_kinds.h"
#include "core/duel_signature.h"
#include "core/formats.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;
using runtime::Record;
using runtime::toInteger;
using runtime::toText;

static Record orNull(const std::string& text) { return text.empty() ? Record() : Record(text); }

DuelRelay::DuelRelay(Client& client, const BattleData& data, std::function<void()> on_not_started)
    : client_(client),
      uuid_(data.session_uuid),
      salt_(data.salt.empty() ? "" : core::DecompressString(data.salt)),
      my_index_(data.myIndex(client.session->user.qvuid())),
      against_bot_(data.kind == BattleKind::BOTPVP),
      on_not_started_(std::move(on_not_started)) {}

Record DuelRelay::command(const char* name, const Fields& fields,
                          const Fields& fieldsWithoutSignature) const {
  Record command{{"command", name}, {"uuid", uuid_}};
  for (const auto& [field, value] : fieldsWithoutSignature) command[field] = value;
  std::vector<Record> signed_values{uuid_};
  for (const auto& [field, value] : fields) {
    command[field] = value;
    signed_values.push_back(value);
  }
  signed_values.push_back(orNull(salt_));
  command["signature"] = core::calcSignature(signed_values);
  return command;
}

void DuelRelay::send(Record command) { client_.server.Request("duel.commands", std::move(command)); }

// A command without an answer is sent again. The server executes it only once, however often it arrives.
void DuelRelay::sendUntilAnswered(Record command, AnswerCallback on_answer) {
  pending_.push_back({std::move(command), std::move(on_answer)});
  if (pending_.size() == 1) sendFirstPending();
}

void DuelRelay::sendFirstPending() {
  const auto handleAnswer = [this, alive = std::weak_ptr(alive_)](const runtime::RecordPtr& answer) {
    const bool isRelayDestroyed = alive.expired();
    if (isRelayDestroyed) return;
    const bool isLost = !answer && !sent_request_.wasRejected();  // the server was busy, or not connected
    if (isLost) return retryLater();
    finishFirstPending(answer);
  };
  sent_request_ = client_.server.Request("duel.commands", pending_.front().command, handleAnswer);
  if (!sent_request_.sent()) {
    sent_request_.ignoreAnswer();  // otherwise `handleAnswer` could also retry when the connection ends
    retryLater();
  }
}

void DuelRelay::retryLater() {
  constexpr double delay = 500;  // milliseconds
  retry_ = runtime::DelayedCall(client_.application.timers, delay, [this] { sendFirstPending(); });
}

// `answer` is null if the server has rejected the command.
void DuelRelay::finishFirstPending(const runtime::RecordPtr& answer) {
  const AnswerCallback on_answer = std::move(pending_.front().on_answer);
  pending_.pop_front();
  if (!pending_.empty()) sendFirstPending();  // the next command
  if (on_answer) on_answer(answer);           // last, because it may destroy the relay
}

void DuelRelay::reportUnansweredCommands() {
  if (!against_bot_) return;
  retry_.cancel();
  sent_request_.ignoreAnswer();
  for (PendingCommand& pending : std::exchange(pending_, {})) {
    client_.requests.report("duel.commands", std::move(pending.command));
  }
}

// Loading

void DuelRelay::subscribeToDuel() {
  push_listener_ = client_.server.transport->notifications.add([this](const Record& push) {
    if (toText(member(push, "__cmd")) == "gameplay") handlePush(push);
  });
  // A restarted server may not have sent all moves, or may not know the duel any more. After a reconnection,
  // any command makes it send the missing moves or the duel's end. "heard" says how many moves have arrived.
  reconnection_listener_ = client_.server.transport->reconnections.add([this] {
    send(command("anim_done", /*fields=*/{}, /*fieldsWithoutSignature=*/{{"heard", received_moves_}}));
  });
}

void DuelRelay::setEventHandler(bridge::LobbyConnection::EventCallback events) {
  send_event_ = std::move(events);
  battle_is_ready_ = true;
  const std::weak_ptr alive = alive_;  // the battle may destroy the relay when it gets an event
  for (const bridge::Event& event : std::exchange(early_events_, {})) {
    if (!alive.expired()) send_event_(event);
  }
}

void DuelRelay::sendToBattle(const bridge::Event& event) {
  if (battle_is_ready_) {
    send_event_(event);
  } else {
    early_events_.push_back(event);
  }
}

void DuelRelay::bootstrapFinished() {
  if (against_bot_) return;
  sendUntilAnswered({{"command", "bootstrap_finished"}, {"uuid", uuid_}},
                    [this](const runtime::RecordPtr& answer) {
                      if (answer && member(*answer, "opponent_bootstrapped") == true) handleOpponentLoaded();
                    });
}

void DuelRelay::handleOpponentLoaded() {
  if (opponent_has_loaded_) return;  // both the server's push and its answer report this
  opponent_has_loaded_ = true;
  sendToBattle(bridge::OpponentBootstrapped{});
}

// The opponent and the server

void DuelRelay::handlePush(const Record& push) {
  const bool isFromPreviousDuel = push.contains("uuid") && push["uuid"] != uuid_;
  if (isFromPreviousDuel) return;
  const std::string event = toText(member(push, "event"));
  if (event == "opponent_bootstrapped") {
    handleOpponentLoaded();
  } else if (event == "enemy_turn") {
    ++received_moves_;
    handleEnemyTurn(push);
  } else if (event == "endgame") {
    handleEnd(toText(member(push, "type")));
  } else if (event == "chat") {
    sendToBattle(bridge::Chat{toInteger(member(push, "smile_id"))});
  } else if (event == "enemy_skip") {
    // In spite of its name, this event also reports that the server has skipped the player's own turn. Only
    // then does it contain "skips", the number of the player's skips so far.
    const bool isOwnSkip = push.contains("skips");
    if (isOwnSkip) {
      skips_ = std::max(skips_, runtime::toUnsigned(push["skips"]));
    } else {
      ++received_moves_;
    }
    sendToBattle(bridge::EnemySkip{toInteger(member(push, "turn"))});  // the battle knows whose turn it is
  }
}

void DuelRelay::handleEnemyTurn(const Record& push) {
  bridge::EnemyTurn turn;
  turn.turn_index = toInteger(member(push, "turn"));
  turn.card_id = toText(member(push, "card_id"));
  turn.cell_id = toInteger(member(push, "cell_id"));
  turn.enemy_turn_is_over = runtime::toBoolean(member(push, "turn_is_over"));
  turn.fetched_card_id = toText(member(push, "fetched_card_id"));
  turn.pass_card_id = toText(member(push, "pass_card_id"));
  // The opponent has either played a card or passed, which replaces one. This is its place in the hand.
  turn.card_index = toInteger(member(push, "card_index"));
  turn.pass_card_index = turn.card_index;
  const std::weak_ptr alive = alive_;
  sendToBattle(turn);  // may destroy the relay
  if (!alive.expired() && push.contains("result")) handleEnd(toText(push["result"]));
}

void DuelRelay::handleEnd(const std::string& code) {
  const std::string result(DuelResultType::fromServer(code, my_index_));
  if (result.empty()) {
    client_.application.log.write("unknown result of a duel: \"" + code + "\"");
  } else if (result == bridge::result::NOT_STARTED) {
    const auto on_not_started = std::exchange(on_not_started_, [] {});
    on_not_started();        // may destroy the relay
  } else if (!has_ended_) {  // the server repeats the end after each later command
    has_ended_ = true;
    sendToBattle(bridge::Endgame{result});
  }
}

// The battle's moves

void DuelRelay::move(const Move& move, SuccessCallback on_answer) {
  const Fields fields{{"turn", move.turn},
                      {"card_id", orNull(move.cardID)},
                      {"card_index", move.cardIndex},
                      {"cell_id", move.cellID},
                      {"my_hp", move.myHealth},
                      {"enemy_hp", move.enemyHealth},
                      {"my_turn_is_over", move.turnIsOver},
                      {"fetched_card_id", orNull(move.drawnCardID)}};
  Record turn = command("turn", fields, /*fieldsWithoutSignature=*/{{"debug_data", nullptr}});
  if (against_bot_) return sendUntilAnswered(std::move(turn));  // the battle needs no answer
  // The battle goes on when `on_answer(true)` is called. Without that, it ends after some time, as if the
  // connection was lost. So it makes no difference to the battle whether it gets `false` or no answer.
  sendUntilAnswered(std::move(turn), [this, on_answer](const runtime::RecordPtr& answer) {
    if (!answer) return on_answer(false);  // the server has rejected the command
    const std::weak_ptr relay = alive_;    // expires if `on_answer` destroys the relay
    if (!answer->contains("__gameplay_error")) on_answer(true);
    if (!relay.expired() && answer->contains("result")) handleEnd(toText(member(*answer, "result")));
  });
}

void DuelRelay::pass(const PassedTurn& pass, SuccessCallback on_answer) {
  const Fields fields{{"turn", pass.turn},
                      {"my_turn_is_over", pass.turnIsOver},
                      {"pass_card_id", orNull(pass.cardID)},
                      {"card_index", pass.cardIndex},
                      {"fetched_card_id", orNull(pass.drawnCardID)}};
  if (against_bot_) return sendUntilAnswered(command("turn", fields));  // the battle needs no answer
  sendUntilAnswered(command("turn", fields), [on_answer](const runtime::RecordPtr& answer) {
    on_answer(answer && !answer->contains("__gameplay_error"));
  });
}

void DuelRelay::skipTurn(SuccessCallback on_answer) {
  client_.gui.sounds.Play("bell", {.enforce_volume = true});
  ++skips_;  // the server recognizes a repeated command by this number, which it doesn't expect to be signed
  Record skip = command("skip_turn", /*fields=*/{}, /*fieldsWithoutSignature=*/{{"skips", skips_}});
  if (against_bot_) return sendUntilAnswered(std::move(skip));  // the battle needs no answer
  sendUntilAnswered(std::move(skip),
                    [on_answer](const runtime::RecordPtr& answer) { on_answer(answer != nullptr); });
}

void DuelRelay::checkEndgame(unsigned myHealth, unsigned enemyHealth, SuccessCallback on_answer) {
  const Record check = command("endgame_check", {{"my_hp", myHealth}, {"enemy_hp", enemyHealth}});
  sendUntilAnswered(check, [this, on_answer](const runtime::RecordPtr& answer) {
    if (!answer) return on_answer(false);  // the server has rejected the command
    // If the server accepts no more checks, the battle gets no answer, and continues when the turn times out.
    const bool isLimitExceeded = toText(member(*answer, "error")) == "limit_exceeded";
    if (isLimitExceeded) return;
    if (answer->contains("quest_update")) client_.session->updateQuest((*answer)["quest_update"]);
    on_answer(true);  // the duel's result follows as an event of its own
  });
}

void DuelRelay::animationDone() { send(command("anim_done")); }

void DuelRelay::chat(int emote) {
  send(command("chat", {{"smile_id", emote}}));
  client_.track.CustomEvent(platform::Metric::DUEL_SMILE);
}

void DuelRelay::retreat() {
  // Sent as a report, because the relay is destroyed too soon to repeat the command.
  client_.requests.report("duel.commands", command("retreat"));
  client_.track.CustomEvent(platform::Metric::DUEL_RETREAT);
}

}  // namespace lobby
