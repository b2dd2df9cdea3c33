#include "lobby/battles/opponent_wait.h"

#include <nlohmann/json.hpp>

#include "bridge/battle_kinds.h"
#include "core/numbers.h"
#include "lobby/battles/battle_host.h"
#include "lobby/battles/duels.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_lfg_progress.h"
#include "lobby/rules/enums.h"
#include "runtime/window.h"

namespace lobby {

using runtime::member, runtime::Record, runtime::toText;

void OpponentWait::begin(Kind kind) {
  kind_ = std::make_shared<const Kind>(std::move(kind));
  auto& transport = *client_.server.transport;
  pushes_ = transport.notifications.add([this](const Record& push) { handlePush(push); });
  again_ = transport.reconnections.add([this] {
    // If the server no longer knows the duel, it answers `sendReady` with the duel's end.
    found_ ? sendReady() : std::shared_ptr(kind_)->on_reconnected();
  });
  leaveWhenPutAway();
  Dialog_LFGProgress& dialog = kind_->dialog;
  dialog.startTimer();
  client_.frame.onClick(dialog.btn_cancel, [this] { cancel(); });
  const auto tick = [this, &dialog] {
    dialog.update();
    const auto kept = kind_;  // null while the dialog closes after the wait
    if (kept && kept->on_tick) kept->on_tick();
  };
  client_.frame.showModalDialog(dialog, {.on_tick = tick}, kind_->transition);
}

void OpponentWait::leaveWhenPutAway() {
  // Ends the wait if the player leaves the game. On a desktop, the search continues while the game is behind
  // other windows.
  const auto leave = [this, must_stay = kind_->must_stay] {
    cancel();
    client_.requests.showNoticeBox(client_.language.tr(captions::attention), client_.language.tr(must_stay));
  };
  if (client_.device.mobile()) {
    left_ = client_.application.stage.deactivated.add(leave);
  } else if (const runtime::Window* window = client_.application.window()) {
    left_ = client_.loop.enterFrame.add([window, leave] {
      if (!window->isVisible()) leave();
    });
  }
}

// Continues the search, because the duel was called off before it began.
void OpponentWait::searchAgain() {
  next_attempt_.cancel();
  found_.reset();
  leaveWhenPutAway();
  std::shared_ptr(kind_)->on_reconnected();
}

void OpponentWait::cancel() {
  if (!running()) return;
  const auto kind = end();
  kind->give_up();
  client_.frame.closeModalDialog(kind->dialog, {}, kind->transition);
}

void OpponentWait::handlePush(const Record& push) {
  const std::string what = toText(member(push, "__cmd"));
  if (what == "matchmaker.group_has_complete") {
    try {
      found_ = readDuel(push);
    } catch (const std::exception& error) {  // if the message is broken, ends the duel for both
      client_.application.log.write(error.what());
      client_.frame.closeModalDialog(end()->dialog);
      return client_.duels.queryAndShowDuelResults(toText(member(push, "session_uuid")), {});
    }
    left_.remove();
    client_.gui.sounds.Play("bell", {.enforce_volume = true});
    if (found_->kind == BattleKind::BOTPVP) return play(std::move(*found_));
    sendReady();
  } else if (what == "matchmaker.able_to_bootstrap" && found_) {
    play(std::move(*found_));
  } else if (what == "gameplay" && found_ && member(push, "event") == "endgame" &&
             member(push, "uuid") == found_->session_uuid) {
    searchAgain();
  }
}

void OpponentWait::sendReady() {
  static constexpr double pause = 500;  // milliseconds
  const auto again = [this] {
    next_attempt_ = runtime::DelayedCall(client_.application.timers, pause, [this] { sendReady(); });
  };
  ready_request_.withdraw();  // may be for an earlier opponent, who didn't join
  ready_request_ = client_.server.Command("duel", "able_to_bootstrap", {{"uuid", found_->session_uuid}},
                                          [this, again](const runtime::RecordPtr& answer) {
                                            if (found_ && !answer && !ready_request_.refused()) again();
                                          });
  if (ready_request_.sent()) return;
  ready_request_.withdraw();
  again();
}

void OpponentWait::play(BattleData data) {
  const auto kind = end();
  const User& user = client_.session->user;
  data.stupid_move_chance =
      (user.league() == LeagueType::NOVICES ? 0.4 : 0) + core::remap(user.MMR(), 0, 300, 0.5, 0);
  const auto launch = [this, kind, data = std::move(data)] {
    if (kind->on_duel) kind->on_duel();
    client_.battles.bootstrapGameplayModule(data, [this, uuid = data.session_uuid](const BattleEnd& end) {
      client_.duels.queryAndShowDuelResults(uuid, {}, end.extra);
      client_.track.CustomEvent(platform::Metric::DUEL_BOOTSTRAP);
    });
  };
  client_.frame.closeModalDialog(kind->dialog, launch, Frame::instantly);
}

std::shared_ptr<const OpponentWait::Kind> OpponentWait::end() {
  pushes_.remove();
  again_.remove();
  left_.remove();
  next_attempt_.cancel();
  found_.reset();
  if (kind_->on_end) kind_->on_end();
  return std::move(kind_);
}

}  // namespace lobby
