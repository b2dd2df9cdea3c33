#include "lobby/battles/opponent_wait.h"

#include <nlohmann/json.hpp>
#include <utility>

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

// Shows a dialog until the server has found an opponent, or until the player cancels the search.
void OpponentWait::begin(Search search) {
  search_ = std::make_shared<Search>(std::move(search));
  auto& transport = *client_.server.transport;
  push_listener_ = transport.notifications.add([this](const Record& push) { handlePush(push); });
  reconnection_listener_ = transport.reconnections.add([this] { handleReconnection(); });
  cancelWhenPlayerLeaves();

  Dialog_LFGProgress& dialog = search_->dialog;
  dialog.startTimer();
  client_.frame.onClick(dialog.btn_cancel, [this] { cancel(); });
  const auto tick = [this, &dialog] {
    dialog.update();
    const bool is_closing = !running();  // after the end of the wait, the dialog is shown a little longer
    if (!is_closing && search_->on_tick) search_->on_tick();
  };
  client_.frame.showModalDialog(dialog, {.onTick = tick}, search_->transition);
}

// Called when a lost connection is restored. The server may have forgotten the search or the duel.
void OpponentWait::handleReconnection() {
  if (found_duel_) {
    reportReady();  // if the server no longer knows the duel, it answers with the duel's end
  } else {
    search_->on_search_lost();
  }
}

// Ends the wait if the player leaves the game. On a desktop, the search continues while the game is behind
// other windows.
void OpponentWait::cancelWhenPlayerLeaves() {
  const auto cancel_with_notice = [this, notice = search_->leave_notice] {
    cancel();
    client_.messages.showNoticeBox(client_.language.tr(captions::attention), client_.language.tr(notice));
  };
  if (client_.device.mobile()) {
    leave_listener_ = client_.application.stage.deactivated.add(cancel_with_notice);
    return;
  }

  const runtime::Window* window = client_.application.window();
  if (!window) return;  // a game without a display can't be left
  leave_listener_ = client_.loop.enterFrame.add([window, cancel_with_notice] {
    if (!window->isVisible()) cancel_with_notice();
  });
}

// Ends the wait for an opponent, and closes its dialog.
void OpponentWait::cancel() {
  if (!running()) return;
  const Search search = end();
  search.give_up();  // notifies the server
  client_.frame.closeModalDialog(search.dialog, {}, search.transition);
}

// Handles a message from the server. Other messages than those about the search are ignored.
void OpponentWait::handlePush(const Record& push) {
  const std::string command = toText(member(push, "__cmd"));
  if (command == "matchmaker.group_has_complete") return handleFoundDuel(push);
  if (!found_duel_) return;

  const bool are_both_ready = command == "matchmaker.able_to_bootstrap";
  if (are_both_ready) return startFoundDuel();

  const bool is_end_of_duel = command == "gameplay" && member(push, "event") == "endgame";
  const bool is_about_found_duel = member(push, "uuid") == found_duel_->session_uuid;
  if (is_end_of_duel && is_about_found_duel) handleCalledOffDuel();
}

// Called when the server has found an opponent. `push` describes the duel.
void OpponentWait::handleFoundDuel(const Record& push) {
  try {
    found_duel_ = readDuel(push);
  } catch (const std::exception& error) {
    client_.application.log.write(error.what());
    return rejectBrokenDuel(toText(member(push, "session_uuid")));
  }
  leave_listener_.remove();  // from now on, leaving the game doesn't end the wait
  client_.gui.sounds.Play("bell", {.enforce_volume = true});  // even if the player has switched sounds off
  const bool is_against_bot = found_duel_->kind == BattleKind::BOTPVP;
  if (is_against_bot) {
    startFoundDuel();
  } else {
    reportReady();  // the duel starts when both players are ready
  }
}

// Called if the server's description of the found duel can't be read.
void OpponentWait::rejectBrokenDuel(const std::string& uuid) {
  const Search search = end();
  client_.frame.closeModalDialog(search.dialog);
  // Asking for the results ends the duel for both players.
  client_.duels.queryAndShowDuelResults(uuid, /*on_close=*/{});
}

// Continues the search, because the duel was called off before it began.
void OpponentWait::handleCalledOffDuel() {
  ready_report_.reset();
  found_duel_.reset();
  cancelWhenPlayerLeaves();  // again, because this was switched off when the duel was found
  search_->on_search_lost();
}

// Tells the server that the player is ready. Replaces an earlier report, which may have got lost.
void OpponentWait::reportReady() {
  const std::string& uuid = found_duel_->session_uuid;
  ready_report_.emplace(client_, uuid, /*salt=*/"");
  ready_report_->sendUntilAnswered({{"command", "able_to_bootstrap"}, {"uuid", uuid}});
}

// How often a bot makes a bad move: more often against novices and against players with a low MMR
static double stupidMoveChanceAgainst(const User& user) {
  const double for_novices = user.league() == LeagueType::NOVICES ? 0.4 : 0;
  const double for_low_mmr = core::remap(user.MMR(), 0, 300, 0.5, 0);  // 0.5 for MMR 0, 0 from 300
  return for_novices + for_low_mmr;
}

// Closes the dialog and begins the duel.
void OpponentWait::startFoundDuel() {
  BattleData duel = *found_duel_;
  duel.stupid_move_chance = stupidMoveChanceAgainst(client_.session->user);
  const Search search = end();  // also resets `found_duel_`
  const auto launch = [this, on_duel = search.on_duel, duel] {
    if (on_duel) on_duel();
    launchBattle(duel);
  };
  client_.frame.closeModalDialog(search.dialog, launch, Frame::instantly);
}

// Runs the duel, and then shows its results.
void OpponentWait::launchBattle(const BattleData& data) {
  const auto show_results = [this, uuid = data.session_uuid](const BattleEnd& end) {
    client_.duels.queryAndShowDuelResults(uuid, /*on_close=*/{}, end.extra);
    client_.track.CustomEvent(platform::Metric::DUEL_BOOTSTRAP);  // in spite of its name, counted at the end
  };
  client_.battles.bootstrapGameplayModule(data, show_results);
}

// Ends the wait, but leaves its dialog open. Returns the search that has ended.
OpponentWait::Search OpponentWait::end() {
  push_listener_.remove();
  reconnection_listener_.remove();
  leave_listener_.remove();
  ready_report_.reset();
  found_duel_.reset();
  if (search_->on_end) search_->on_end();
  const std::shared_ptr<Search> ended = std::exchange(search_, nullptr);
  client_.application.destroyLater(ended);  // one of its callbacks may be running
  return *ended;
}

}  // namespace lobby
