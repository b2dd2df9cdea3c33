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

Record DuelRelay::command(const char* name, const Fields& fields, const Fields& unsignedFields) const {
  Record command{{"command", name}, {"uuid", uuid_}};
  for (const auto& [field, value] : unsignedFields) command[field] = value;
  std::vector<Record> values{uuid_};
  for (const auto& [field, value] : fields) values.push_back(command[field] = value);
  values.push_back(orNull(salt_));
  command["signature"] = core::calcSignature(values);
  return command;
}

void DuelRelay::send(Record command) { client_.server.Request("duel.commands", std::move(command)); }

// A command without an answer is sent again. The server executes it only once, however often it arrives.
void DuelRelay::sendUntilAnswered(Record command, AnswerCallback on_answer) {
  pending_.push_back({std::move(command), std::move(on_answer)});
  if (pending_.size() == 1) sendFirstPending();
}

void DuelRelay::sendFirstPending() {
  static constexpr double pause = 500;  // milliseconds
  const auto again = [this] {
    next_attempt_ = runtime::DelayedCall(client_.application.timers, pause, [this] { sendFirstPending(); });
  };
  asked_ =
      client_.server.Request("duel.commands", pending_.front().command,
                             [this, again, alive = std::weak_ptr(alive_)](const runtime::RecordPtr& answer) {
                               if (alive.expired()) return;
                               if (!answer && !asked_.refused()) return again();
                               const AnswerCallback on_answer = std::move(pending_.front().on_answer);
                               pending_.pop_front();
                               if (!pending_.empty()) sendFirstPending();
                               if (on_answer) on_answer(answer);
                             });
  if (asked_.sent()) return;
  asked_.withdraw();
  again();
}

void DuelRelay::reportPending() {
  if (!against_bot_) return;
  next_attempt_.cancel();
  asked_.withdraw();
  for (PendingCommand& told : std::exchange(pending_, {})) {
    client_.requests.report("duel.commands", std::move(told.command));
  }
}

// Loading

void DuelRelay::listen() {
  pushes_ = client_.server.transport->notifications.add([this](const Record& push) {
    if (toText(member(push, "__cmd")) == "gameplay") handlePush(push);
  });
  // A restarted server may not have sent all moves, or may not know the duel any more. This command makes it
  // send the missing moves or the duel's end.
  again_ = client_.server.transport->reconnections.add([this] {
    send(command("anim_done", {}, {{"heard", received_moves_}}));
  });
}

void DuelRelay::setEventHandler(bridge::LobbyConnection::EventCallback events) {
  events_ = std::move(events);
  battle_is_ready_ = true;
  const std::weak_ptr alive = alive_;
  for (const bridge::Event& event : std::exchange(waiting_, {})) {
    if (!alive.expired()) events_(event);
  }
}

void DuelRelay::tell(const bridge::Event& event) {
  if (battle_is_ready_) {
    events_(event);
  } else {
    waiting_.push_back(event);
  }
}

void DuelRelay::bootstrapFinished() {
  if (against_bot_) return;
  sendUntilAnswered({{"command", "bootstrap_finished"}, {"uuid", uuid_}},
                    [this](const runtime::RecordPtr& answer) {
                      if (answer && member(*answer, "opponent_bootstrapped") == true) opponentLoaded();
                    });
}

void DuelRelay::opponentLoaded() {
  if (!std::exchange(opponent_has_loaded_, true)) tell(bridge::OpponentBootstrapped{});
}

// The opponent and the server

void DuelRelay::handlePush(const Record& push) {
  if (push.contains("uuid") && push["uuid"] != uuid_) return;  // the previous duel's end, which came late
  const std::string event = toText(member(push, "event"));
  const bool isOwn = push.contains("skips");  // whether the player's own turn has timed out
  if (event == "enemy_turn" || (event == "enemy_skip" && !isOwn)) ++received_moves_;
  if (event == "opponent_bootstrapped") {
    opponentLoaded();
  } else if (event == "enemy_turn") {
    bridge::EnemyTurn turn;
    turn.turn_index = toInteger(member(push, "turn"));
    turn.card_id = toText(member(push, "card_id"));
    turn.cell_id = toInteger(member(push, "cell_id"));
    turn.enemy_turn_is_over = runtime::toBoolean(member(push, "turn_is_over"));
    turn.fetched_card_id = toText(member(push, "fetched_card_id"));
    turn.pass_card_id = toText(member(push, "pass_card_id"));
    turn.card_index = turn.pass_card_index = toInteger(member(push, "card_index"));
    const std::weak_ptr alive = alive_;
    tell(turn);
    if (!alive.expired() && push.contains("result")) handleEnd(toText(push["result"]));
  } else if (event == "endgame") {
    handleEnd(toText(member(push, "type")));
  } else if (event == "chat") {
    tell(bridge::Chat{toInteger(member(push, "smile_id"))});
  } else if (event == "enemy_skip") {
    // If the player's own turn was skipped, the server sends the number of skips so far.
    skips_ = std::max(skips_, runtime::toUnsigned(member(push, "skips")));
    tell(bridge::EnemySkip{toInteger(member(push, "turn"))});
  }
}

void DuelRelay::handleEnd(const std::string& code) {
  const std::string result(DuelResultType::fromServer(code, my_index_));
  if (result.empty()) {
    client_.application.log.write("unknown result of a duel: \"" + code + "\"");
  } else if (result == bridge::result::NOT_STARTED) {
    std::exchange(on_not_started_, [] {})();
  } else if (!std::exchange(over_, true)) {  // the server repeats the end after each later command
    tell(bridge::Endgame{result});
  }
}

// The battle's moves

void DuelRelay::move(const Move& move, SuccessCallback answer) {
  const Fields fields{{"turn", move.turn},
                      {"card_id", orNull(move.cardID)},
                      {"card_index", move.cardIndex},
                      {"cell_id", move.cellID},
                      {"my_hp", move.myHealth},
                      {"enemy_hp", move.enemyHealth},
                      {"my_turn_is_over", move.turnIsOver},
                      {"fetched_card_id", orNull(move.drawnCardID)}};
  const Fields unsignedFields{{"debug_data", nullptr}};
  if (against_bot_) return sendUntilAnswered(command("turn", fields, unsignedFields));
  sendUntilAnswered(command("turn", fields, unsignedFields), [this, answer](const runtime::RecordPtr& given) {
    const std::weak_ptr alive = alive_;
    if (!given) return answer(false);
    if (!given->contains("__gameplay_error")) answer(true);  // after an error, the module gets no answer
    if (!alive.expired() && given->contains("result")) handleEnd(toText(member(*given, "result")));
  });
}

void DuelRelay::pass(const PassedTurn& pass, SuccessCallback answer) {
  const Fields fields{{"turn", pass.turn},
                      {"my_turn_is_over", pass.turnIsOver},
                      {"pass_card_id", orNull(pass.cardID)},
                      {"card_index", pass.cardIndex},
                      {"fetched_card_id", orNull(pass.drawnCardID)}};
  if (against_bot_) return sendUntilAnswered(command("turn", fields));
  sendUntilAnswered(command("turn", fields), [answer](const runtime::RecordPtr& given) {
    answer(given && !given->contains("__gameplay_error"));
  });
}

void DuelRelay::skipTurn(SuccessCallback answer) {
  client_.gui.sounds.Play("bell", {.enforce_volume = true});
  Record skip = command("skip_turn", {}, {{"skips", ++skips_}});
  if (against_bot_) return sendUntilAnswered(std::move(skip));
  sendUntilAnswered(std::move(skip), [answer](const runtime::RecordPtr& given) { answer(given != nullptr); });
}

void DuelRelay::checkEndgame(unsigned myHealth, unsigned enemyHealth, SuccessCallback answer) {
  sendUntilAnswered(command("endgame_check", {{"my_hp", myHealth}, {"enemy_hp", enemyHealth}}),
                    [this, answer](const runtime::RecordPtr& given) {
                      if (given && toText(member(*given, "error")) == "limit_exceeded")
                        return;  // without an answer, the turn times out
                      if (given && given->contains("quest_update"))
                        client_.session->updateQuest((*given)["quest_update"]);
                      answer(given != nullptr);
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
