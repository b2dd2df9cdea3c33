#include "lobby/battles/duel_relay.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "bridge/battle_kinds.h"
#include "core/packed_records.h"
#include "lobby/client.h"
#include "lobby/rules/enums.h"

namespace lobby {

using runtime::member;
using runtime::Record;
using runtime::toInteger;
using runtime::toText;
using Fields = DuelCommands::Fields;

// Commands contain null instead of empty texts.
static Record orNull(const std::string& text) {
  if (text.empty()) return nullptr;
  return text;
}

DuelRelay::DuelRelay(Client& client, const BattleData& data, std::function<void()> on_not_started)
    : client_(client),
      uuid_(data.session_uuid),
      my_index_(data.myIndex(client.session->user.qvuid())),
      against_bot_(data.kind == BattleKind::BOTPVP),
      on_not_started_(std::move(on_not_started)),
      commands_(client, data.session_uuid, data.salt.empty() ? "" : core::DecompressString(data.salt)) {}

// Loading

// From now on, receives the server's messages about the duel.
void DuelRelay::subscribeToDuel() {
  const auto on_push = [this](const Record& push) {
    const bool is_for_duel = toText(member(push, "__cmd")) == "gameplay";
    if (is_for_duel) handlePush(push);
  };
  push_listener_ = client_.server.transport->notifications.add(on_push);

  // A restarted server may not have sent all moves, or may not know the duel any more. After a reconnection,
  // any command makes it send the missing moves or the duel's end. "heard" says how many moves have arrived.
  const auto request_missing_moves = [this] {
    const Fields received{{"heard", received_moves_}};
    commands_.send(
        commands_.signedCommand("anim_done", /*fields=*/{}, /*fields_without_signature=*/received));
  };
  reconnection_listener_ = client_.server.transport->reconnections.add(request_missing_moves);
}

void DuelRelay::setEventHandler(bridge::LobbyConnection::EventCallback events) {
  send_event_ = std::move(events);
  const std::vector<bridge::Event> early_events = std::exchange(early_events_, {});
  for (const bridge::Event& event : early_events) (*send_event_)(event);
}

void DuelRelay::sendToBattle(const bridge::Event& event) {
  if (send_event_) {
    (*send_event_)(event);
  } else {
    early_events_.push_back(event);
  }
}

// Called when this player's battle has loaded. The server answers whether the opponent's has, too.
void DuelRelay::bootstrapFinished() {
  if (against_bot_) return;
  const auto on_answer = [this](const runtime::RecordPtr& answer) {
    const bool has_opponent_loaded = answer && member(*answer, "opponent_bootstrapped") == true;
    if (has_opponent_loaded) handleOpponentLoaded();
  };
  commands_.sendUntilAnswered({{"command", "bootstrap_finished"}, {"uuid", uuid_}}, on_answer);
}

void DuelRelay::handleOpponentLoaded() {
  if (opponent_has_loaded_) return;  // both the server's push and its answer report this
  opponent_has_loaded_ = true;
  sendToBattle(bridge::OpponentBootstrapped{});
}

// The opponent and the server

// Handles the server's messages about the duel.
void DuelRelay::handlePush(const Record& push) {
  const bool is_from_previous_duel = push.contains("uuid") && push["uuid"] != uuid_;
  if (is_from_previous_duel) return;
  const std::string event = toText(member(push, "event"));
  if (event == "opponent_bootstrapped") {
    handleOpponentLoaded();
  } else if (event == "enemy_turn") {
    ++received_moves_;
    handleEnemyTurn(push);
  } else if (event == "endgame") {
    handleEnd(toText(member(push, "type")));
  } else if (event == "chat") {
    sendToBattle(bridge::Chat{.smileId = toInteger(member(push, "smile_id"))});
  } else if (event == "enemy_skip") {
    handleSkippedTurn(push);
  }
}

// In spite of its name, the event "enemy_skip" also reports that the server has skipped the player's own
// turn. Only then does it contain "skips", the number of the player's skips so far.
void DuelRelay::handleSkippedTurn(const Record& push) {
  const bool is_own_skip = push.contains("skips");
  if (is_own_skip) {
    skips_ = std::max(skips_, runtime::toUnsigned(push["skips"]));
  } else {
    ++received_moves_;  // the server counts a skipped turn of the opponent as a move
  }
  const int turn = toInteger(member(push, "turn"));  // tells the battle whose turn was skipped
  sendToBattle(bridge::EnemySkip{.turnIndex = turn});
}

// Passes the opponent's turn to the battle. `push` is the server's message about it.
void DuelRelay::handleEnemyTurn(const Record& push) {
  bridge::EnemyTurn turn;
  turn.turnIndex = toInteger(member(push, "turn"));
  turn.card_id = toText(member(push, "card_id"));
  turn.cell_id = toInteger(member(push, "cell_id"));
  turn.enemyTurnIsOver = runtime::toBoolean(member(push, "turn_is_over"));
  turn.fetched_card_id = toText(member(push, "fetched_card_id"));
  turn.passCardId = toText(member(push, "pass_card_id"));
  // The opponent has either played a card or passed, which replaces one. This is its place in the hand.
  turn.card_index = toInteger(member(push, "card_index"));
  turn.passCardIndex = turn.card_index;

  sendToBattle(turn);
  const bool is_last_turn = push.contains("result");
  if (is_last_turn) handleEnd(toText(push["result"]));
}

// `code` is the server's name for the result, which says which of the two players has won.
void DuelRelay::handleEnd(const std::string& code) {
  const std::string result(DuelResultType::fromServer(code, my_index_));
  if (result.empty()) {
    client_.application.log.write("unknown result of a duel: \"" + code + "\"");
  } else if (result == bridge::result::NOT_STARTED) {
    handleCalledOff();
  } else if (!has_ended_) {  // the server repeats the end after each later command
    has_ended_ = true;
    sendToBattle(bridge::Endgame{.type = result});
  }
}

// Called when the server has called off the duel.
void DuelRelay::handleCalledOff() {
  const auto on_not_started = std::exchange(on_not_started_, {});
  if (on_not_started) on_not_started();  // only once, even if the server repeats the message
}

// The battle's commands

// Sends what the player has done in this turn. The next command follows when the server has answered.
// `reports_rejection` says whether `on_answer` is called if the server rejects the command.
void DuelRelay::sendTurn(const Record& command, SuccessCallback on_answer, bool reports_rejection) {
  if (against_bot_) return commands_.sendUntilAnswered(command);  // the battle needs no answer
  const auto handle_answer = [this, on_answer, reports_rejection](const runtime::RecordPtr& answer) {
    const bool is_rejected = answer && answer->contains("__gameplay_error");
    const bool is_accepted = answer && !is_rejected;  // false if there was no answer
    if (!is_rejected || reports_rejection) on_answer(is_accepted);
    const bool is_last_turn = answer && answer->contains("result");
    if (is_last_turn) handleEnd(toText(member(*answer, "result")));
  };
  commands_.sendUntilAnswered(command, handle_answer);
}

// Called when the player has played a card. The battle only goes on if the server accepts that. Otherwise it
// ends after some time, as if the connection was lost.
void DuelRelay::move(const Move& move, SuccessCallback on_answer) {
  const Fields fields{{"turn", move.turn},
                      {"card_id", orNull(move.cardID)},
                      {"card_index", move.cardIndex},
                      {"cell_id", move.cellID},
                      {"my_hp", move.myHealth},
                      {"enemy_hp", move.enemyHealth},
                      {"my_turn_is_over", move.turnIsOver},
                      {"fetched_card_id", orNull(move.drawnCardID)}};
  const Fields unsigned_fields{{"debug_data", nullptr}};
  sendTurn(commands_.signedCommand("turn", fields, unsigned_fields), on_answer, /*reports_rejection=*/false);
}

// Called when the player replaces a card instead of playing one.
void DuelRelay::pass(const PassedTurn& pass, SuccessCallback on_answer) {
  const Fields fields{{"turn", pass.turn},
                      {"my_turn_is_over", pass.turnIsOver},
                      {"pass_card_id", orNull(pass.cardID)},
                      {"card_index", pass.cardIndex},
                      {"fetched_card_id", orNull(pass.drawnCardID)}};
  sendTurn(commands_.signedCommand("turn", fields), on_answer);
}

// Called when the player's time for a turn has run out.
void DuelRelay::skipTurn(SuccessCallback on_answer) {
  client_.gui.sounds.Play("bell", {.enforce_volume = true});
  ++skips_;  // by this number, the server recognizes a command that is sent twice
  const Fields unsigned_fields{{"skips", skips_}};
  sendTurn(commands_.signedCommand("skip_turn", /*fields=*/{}, unsigned_fields), on_answer);
}

// Called when the battle is over on this player's board. The server checks that, and then ends the duel.
void DuelRelay::checkEndgame(unsigned my_health, unsigned enemy_health, SuccessCallback on_answer) {
  const Fields fields{{"my_hp", my_health}, {"enemy_hp", enemy_health}};
  const auto handle_answer = [this, on_answer](const runtime::RecordPtr& answer) {
    if (!answer) return on_answer(false);
    // If the server accepts no more checks, the battle gets no answer, and continues when the turn times out.
    const bool is_limit_exceeded = toText(member(*answer, "error")) == "limit_exceeded";
    if (is_limit_exceeded) return;
    if (answer->contains("quest_update")) client_.session->updateQuest((*answer)["quest_update"]);
    on_answer(true);  // the duel's result follows as an event of its own
  };
  commands_.sendUntilAnswered(commands_.signedCommand("endgame_check", fields), handle_answer);
}

void DuelRelay::animationDone() { commands_.send(commands_.signedCommand("anim_done")); }

void DuelRelay::chat(int emote) {
  commands_.send(commands_.signedCommand("chat", {{"smile_id", emote}}));
  client_.track.CustomEvent(platform::Metric::DUEL_SMILE);
}

// Tells the server that the player gives up.
void DuelRelay::retreat() {
  // Sent as a report, because the relay is destroyed too soon to repeat the command.
  client_.requests.report("duel.commands", commands_.signedCommand("retreat"));
  client_.track.CustomEvent(platform::Metric::DUEL_RETREAT);
}

void DuelRelay::reportUnansweredCommands() {
  if (against_bot_) commands_.reportUnanswered();
}

}  // namespace lobby
