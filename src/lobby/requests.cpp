#include "lobby/requests.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "gui/looks.h"
#include "lobby/client.h"
#include "lobby/dialogs/dialog_msg_box.h"
#include "lobby/dialogs/dialog_process.h"
#include "lobby/rewards.h"
#include "lobby/rules/resources.h"
#include "lobby/unanswered.h"
#include "runtime/shape.h"

namespace lobby {

using gui::LAYER, gui::Symbol;

// Seconds
static constexpr double until_waiting_is_shown = 1.5, until_failure = 7, decision_retry_delay = 0.2;

// A request that the player waits for, until its callback has been called.
class Requests::AwaitedRequest : public std::enable_shared_from_this<AwaitedRequest> {
 public:
  AwaitedRequest(Requests& requests, AnswerCallback callback)
      : unanswered_requests_(*requests.unanswered_requests_),
        requests_(requests),
        client_(requests.client_),
        callback_(std::move(callback)),
        requesting_dialog_(client_.frame.modalDialog()),
        status_box_(client_.dialogs.get<Dialog_Process>()),     // shown later, if the answer takes long
        input_block_(client_.application.stage.blockInput()) {  // blocks clicks as long as it exists
    client_.frame.player_waits = true;
    if (requesting_dialog_) requesting_dialog_->touchableChildren = false;
  }

  // For what the player has decided to do, such as buying a card. `price` is what the player has agreed to
  // pay. The request is sent again until there is an answer.
  void startDecision(const std::string& cmd, runtime::Record params, const Price& price) {
    // If the player has made the same decision before, without an answer, this returns the earlier request.
    decision_ = unanswered_requests_.beginDecision(cmd, std::move(params));
    price_ = price;
    const auto send_without_delay = [this] {
      next_attempt_at_ = 0;
      sendDecision();
    };
    // After a reconnection, the messages that others send again come first, such as those of a duel.
    reconnection_listener_ = client_.server.transport->reconnections.add(
        send_without_delay, /*priority=*/Unanswered::after_resent_messages);
    sendDecision();
    waitForAnswer();
  }

  // For what has already happened. If the player has to read a notice of a failure before the answer arrives,
  // the callback is called twice: with null when the notice is closed, and later with the answer.
  void startReport(const std::string& cmd, runtime::Record params) {
    const std::weak_ptr<AwaitedRequest> self = weak_from_this();
    const auto handle_report_answer = [self, callback = callback_](const runtime::RecordPtr& answer,
                                                                   bool refused) {
      // When the player has closed the notice, `end` clears `callback_`, and this object is destroyed.
      const std::shared_ptr<AwaitedRequest> request = self.lock();
      const bool is_notice_closed = !request || !request->callback_;
      if (!is_notice_closed) {
        request->handleAnswer(answer, refused);
      } else if (answer) {
        callback(answer);
      }
    };
    unanswered_requests_.report(cmd, std::move(params), handle_report_answer);
    waitForAnswer();
  }

 private:
  // Lets the player wait, unless the request has ended or failed already.
  void waitForAnswer() {
    const bool has_ended = !callback_;
    if (has_ended || has_failed_) return;
    setDialogAvailable(false);
    frame_listener_ = client_.loop.enterFrame.add([this] { updateWaiting(); });
  }

  // Called in every frame. Sends the decision unless it is on its way, also again after connection errors and
  // new logins. Because of its number, the server executes it only once.
  void sendDecision() {
    const bool is_report = !decision_;
    if (is_report) return;  // `unanswered_requests_` sends reports
    const bool is_on_its_way = sent_decision_.sent();
    if (is_on_its_way || seconds_waited_ < next_attempt_at_) return;
    next_attempt_at_ = seconds_waited_ + decision_retry_delay;

    // Earlier reports and updates of the session are sent first. This decision follows in a later frame.
    unanswered_requests_.sendPending();
    if (!unanswered_requests_.isSynced()) return client_.server.transport->retryNow();

    // If the session was updated while the player waited, a lesson sees in the new data which of its steps
    // are done. It asks for this decision again if the server hasn't executed it. So nothing is sent here.
    const bool does_lesson_ask_again = wasSessionRenewed() && client_.frame.tutorialRuns();
    if (does_lesson_ask_again) return end(nullptr);

    const auto on_answer = [this](const runtime::RecordPtr& answer) { handleDecisionAnswer(answer); };
    sent_decision_ = client_.server.Request(decision_->cmd, decisionParams(), on_answer);
    if (sent_decision_.sent()) {
      unanswered_requests_.markDecisionSent(*decision_);  // the game may be closed before the answer
    } else {
      sent_decision_.ignoreAnswer();  // a later frame sends it again
      client_.server.transport->retryNow();
    }
  }

  // Returns the parameters with the decision's number, and with its price if the server has to compare it.
  runtime::Record decisionParams() const {
    runtime::Record params = decision_->numberedParams();
    // A renewal is scheduled after changes that come with time, such as a new day.
    const bool may_price_have_changed = wasSessionRenewed() || unanswered_requests_.isRenewalScheduled();
    if (may_price_have_changed) params["__price"] = price_;
    return params;
  }
  // Whether the session has been updated from the server since the player has made the decision.
  bool wasSessionRenewed() const { return renewals_at_start_ != unanswered_requests_.sessionRenewals(); }

  void handleDecisionAnswer(const runtime::RecordPtr& answer) {
    const bool refused = sent_decision_.wasRejected();
    const bool is_connection_lost = !answer && !refused;
    if (is_connection_lost) {
      sent_decision_ = {};  // so that `updateWaiting` sends the decision again
      return;
    }
    unanswered_requests_.markDecisionAnswered();
    const bool has_price_changed = answer && runtime::member(*answer, "error") == "other_price";
    // The player may have seen outdated data, so they are fetched again.
    if (refused || has_price_changed) unanswered_requests_.markSessionStale();
    if (has_price_changed) {
      client_.gui.sounds.Play("gui_cancel");
      end(nullptr);  // without a notice, since the updated views show the new price
    } else {
      handleAnswer(answer, refused);
    }
  }

  // Called when the server has answered or rejected the request.
  void handleAnswer(const runtime::RecordPtr& answer, bool refused) {
    if (has_failed_) {
      late_answer_ = answer;  // for the callback, once the player has closed the notice of the failure
    } else if (answer) {
      end(answer);
    } else {
      showFailure(refused);
    }
  }

  // Called in every frame. Shows after a while that the player has to wait, and later the failure.
  void updateWaiting() {
    constexpr double longest_frame = 1000;  // milliseconds; the rest is standby, which doesn't count
    const double now = client_.application.clock->milliseconds();
    const double time_passed = std::min(now - last_update_, longest_frame);
    last_update_ = now;
    seconds_waited_ += time_passed / 1000;

    const bool must_show_box = seconds_waited_ > until_waiting_is_shown && !isBoxShown();
    if (must_show_box) {
      showBox();
      status_box_.onShow();
      if (isOfflineReport()) return showFailure(/*refused=*/false);
    } else if (seconds_waited_ > until_failure) {
      return showFailure(/*refused=*/false);
    }
    sendDecision();
  }

  // Whether this is a report that can't be sent now. The player doesn't have to wait for it, because it is
  // repeated in the background.
  bool isOfflineReport() const {
    const bool is_report = !decision_;
    const bool is_reconnecting = unanswered_requests_.wasJustResumed();  // after standby
    const bool is_offline = !unanswered_requests_.isSending() && !is_reconnecting;
    return is_report && is_offline;
  }

  // Shows a notice of the failure. The callback is called when the player closes it.
  void showFailure(bool refused) {
    has_failed_ = true;
    sent_decision_.ignoreAnswer();
    stopWaiting();
    // Set again, since a transition may have changed it.
    if (requesting_dialog_) requesting_dialog_->touchableChildren = false;

    status_box_.onFailure(refused);
    darkenViews();
    showBox();  // in a layer above the shade
    blockOtherViews();
    const auto on_resize = [this] {
      client_.gui.displayList.remove(*shade_);
      darkenViews();
      showBox();
    };
    resize_listener_ = client_.application.stage.resized.add(on_resize);

    client_.gui.sounds.Play("window_flyout");
    client_.gui.pauseTaps();
    const auto on_pointer = [this](const runtime::PointerEvent& event) {
      if (event.kind == runtime::PointerEvent::tap) closeNotice();
    };
    close_listener_ = status_box_.btn_close.pointer().add(on_pointer);
  }

  // While `status_box_` shows the failure, the player can only use this box, a dialog that was opened after
  // the request, and alerts of the device, which aren't among the lobby's views.
  void blockOtherViews() {
    const auto stop_if_blocked = [this](runtime::PointerEvent& event) {
      if (!event.target || !isBlocked(*event.target)) return;
      event.stop();
    };
    pointer_filter_ = client_.application.stage.pointerFilter.add(stop_if_blocked);
  }

  // Whether the player can't use this object while `status_box_` shows the failure.
  bool isBlocked(const runtime::DisplayObject& object) const {
    const runtime::Container& lobby_views = client_.gui.displayList.container();
    if (!lobby_views.contains(object)) return false;
    if (status_box_.contains(object)) return false;

    const Symbol* top_dialog = client_.frame.modalDialog();
    const bool was_opened_later = top_dialog && top_dialog != requesting_dialog_;
    const bool is_in_later_dialog = was_opened_later && top_dialog->contains(object);
    return !is_in_later_dialog;
  }

  // Called when the player has closed the notice of the failure.
  void closeNotice() {
    client_.gui.sounds.Play("gui_click_close");
    pointer_filter_.remove();
    resize_listener_.remove();
    client_.gui.displayList.remove(*shade_);
    client_.track.CustomEvent(platform::Metric::MODAL_SERVER_COMMAND_FAILED);
    end(nullptr);
  }

  // Sends nothing more, and lets the player click again.
  void stopWaiting() {
    frame_listener_.remove();
    reconnection_listener_.remove();
    input_block_.reset();
  }

  // Makes the views usable again, as they were before the request.
  void restoreViews() {
    close_listener_.remove();
    stopWaiting();
    setDialogAvailable(true);
    if (requesting_dialog_) requesting_dialog_->touchableChildren = true;
    if (isBoxShown()) {
      client_.gui.displayList.remove(status_box_);
      client_.gui.pauseTaps();  // for a moment, since the next tap may still be meant for the box
    }
    client_.frame.player_waits = false;
  }

  // Calls back with the answer, or with null if there is none.
  void end(const runtime::RecordPtr& answer) {
    restoreViews();
    // After a failure in a lesson, the session is updated, because it shows whether the request was executed.
    if (has_failed_ && client_.frame.tutorialRuns()) {
      unanswered_requests_.giveUpDecision();
      unanswered_requests_.markSessionStale();
    }

    // The callback may start the next request, so this one is removed first. It exists until the turn ends.
    const AnswerCallback callback = std::exchange(callback_, nullptr);
    client_.application.destroyLater(std::exchange(requests_.awaited_request_, nullptr));
    callback(answer);
    // A report is repeated even after its failure was shown. If its answer arrived before the player closed
    // that notice, the callback gets it now, after the null for the failure.
    if (late_answer_) callback(late_answer_);
  }

  // Covers everything below the notice.
  void darkenViews() {
    const runtime::Stage& stage = client_.application.stage;
    const double width = stage.stageWidth();
    const double height = stage.stageHeight();
    shade_ = std::make_shared<runtime::Shape>();
    shade_->rectangle({0, 0, width, height}, /*color=*/0x8A8A8A);
    shade_->blendMode = runtime::BlendMode::multiply;  // makes the views about half as bright
    client_.gui.displayList.insert(*shade_, LAYER::GUI_MODAL_DIALOG - 1);
  }

  bool isBoxShown() const { return client_.gui.displayList.has(status_box_); }

  // Shows the box in the middle of the stage. Called again after the window was resized.
  void showBox() {
    if (isBoxShown()) client_.gui.displayList.remove(status_box_);
    status_box_.rescale(client_.frame.dialogScale());
    client_.gui.displayList.insertCentered(status_box_, LAYER::GUI_MODAL_DIALOG + 1);
  }

  // Makes the dialog that has sent the request grey, or normal again.
  void setDialogAvailable(bool available) {
    const bool is_set_already = available == is_dialog_available_;
    if (!requesting_dialog_ || is_set_already) return;
    is_dialog_available_ = available;
    gui::SetDialogAvailabilityDisplayState(client_.gui.looks, *requesting_dialog_, available);
  }

  Unanswered& unanswered_requests_;
  Requests& requests_;
  Client& client_;
  AnswerCallback callback_;          // null after the call
  Symbol* const requesting_dialog_;  // null if a screen has sent it
  Dialog_Process& status_box_;       // shows that the player has to wait, and after that the failure
  std::shared_ptr<void> input_block_;
  std::optional<Unanswered::Request> decision_;  // not set for reports
  Price price_;                                  // what the player has agreed to pay
  const int renewals_at_start_ = unanswered_requests_.sessionRenewals();
  net::SentRequest sent_decision_;
  runtime::RecordPtr late_answer_;  // arrived after the notice of the failure was shown
  bool has_failed_ = false, is_dialog_available_ = true;
  double last_update_ = client_.application.clock->milliseconds();
  double seconds_waited_ = 0, next_attempt_at_ = 0;  // the latter in `seconds_waited_`
  runtime::Listener frame_listener_, reconnection_listener_, close_listener_, pointer_filter_,
      resize_listener_;
  std::shared_ptr<runtime::Shape> shade_;  // darkens the views below the notice of a failure
};

Requests::Requests(Client& client)
    : client_(client), unanswered_requests_(std::make_unique<Unanswered>(client)) {}
Requests::~Requests() = default;

// Blocks the input until the request that the caller starts has ended. Before the callback is called, this
// stores what any answer may contain.
std::shared_ptr<Requests::AwaitedRequest> Requests::startRequest(AnswerCallback callback) {
  ASSERT(!awaited_request_, "a request is waited for already");
  const auto apply_and_call_back = [this, callback = std::move(callback)](const runtime::RecordPtr& answer) {
    if (answer) {
      client_.application.errors.guard([&] { storeNewTrophyChest(client_, *answer); });
      client_.session->updateQuest(runtime::member(*answer, "quest_update"));
    }
    callback(answer);
  };
  awaited_request_ = std::make_shared<AwaitedRequest>(*this, apply_and_call_back);
  return awaited_request_;
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  modalServerRequest(cmd, std::move(params), /*price=*/{}, std::move(callback));
}

void Requests::modalServerRequest(const std::string& cmd, runtime::Record params, const Price& price,
                                  AnswerCallback callback) {
  const std::shared_ptr<AwaitedRequest> request = startRequest(std::move(callback));
  request->startDecision(cmd, std::move(params), price);
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            AnswerCallback callback) {
  modalCommand(category, cmd, std::move(params), /*price=*/{}, std::move(callback));
}

void Requests::modalCommand(const std::string& category, const std::string& cmd, runtime::Record params,
                            const Price& price, AnswerCallback callback) {
  params["command"] = cmd;
  modalServerRequest(category + ".commands", std::move(params), price, std::move(callback));
}

void Requests::modalReport(const std::string& category, const std::string& cmd, runtime::Record params,
                           AnswerCallback callback) {
  params["command"] = cmd;
  const std::shared_ptr<AwaitedRequest> request = startRequest(std::move(callback));
  request->startReport(category + ".commands", std::move(params));
}

void Requests::report(const std::string& cmd, runtime::Record params, AnswerCallback callback) {
  const auto on_answer = [callback = std::move(callback)](const runtime::RecordPtr& answer, bool) {
    if (callback) callback(answer);
  };
  unanswered_requests_->report(cmd, std::move(params), on_answer);
}

void Requests::cancelUnanswered() { unanswered_requests_->giveUpDecision(); }
void Requests::renewSession() { unanswered_requests_->markSessionStale(); }
void Requests::markBattleStarted() { unanswered_requests_->markBattleStarted(); }
void Requests::markBattleEnded() { unanswered_requests_->markBattleEnded(); }
void Requests::renewSessionWhenFree(double seconds) { unanswered_requests_->renewSessionWhenFree(seconds); }

runtime::Record Requests::storedReports(const std::string& cmd) const {
  return unanswered_requests_->storedReports(cmd);
}

bool Requests::trySync() {
  unanswered_requests_->sendPending();
  return unanswered_requests_->isSynced();
}

bool Requests::isRenewalScheduled() const { return unanswered_requests_->isRenewalScheduled(); }

bool Requests::waitForSync(Callback next, bool even_if_synced) {
  const bool must_wait = even_if_synced || !unanswered_requests_->isSynced();
  if (!must_wait) return false;
  const auto on_answer = [next = std::move(next)](const runtime::RecordPtr& answer) {
    if (answer && next) next();  // without `next`, nothing happens until the player clicks again
  };
  // The smallest request. Like every request, it is only sent once everything else is up to date.
  modalServerRequest("time.sync", runtime::Record::object(), on_answer);
  return true;
}

std::function<void()> onlyOnce(std::function<void()> callback) {
  // Shared by all copies of the returned function, and emptied by the first call.
  const auto shared_callback = std::make_shared<std::function<void()>>(std::move(callback));
  return [shared_callback] {
    const std::function<void()> first_call = std::exchange(*shared_callback, nullptr);
    if (first_call) first_call();
  };
}

void Requests::applyTotals(const runtime::Record& answer) {
  for (const Resource& resource : resources) {
    const runtime::Record& total = runtime::member(answer, resource.total_key);
    if (!total.is_null()) client_.session->user.adjust(resource.name, runtime::toUnsigned(total));
  }
}

// Boxes

void Requests::showNoticeBox(std::string_view title, std::string_view msg, Callback callback) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_NoticeMsgBox>();
  // Copies the texts, since earlier messages may be shown first.
  const auto show = [=, this, &box, title = std::string(title), msg = std::string(msg)] {
    client_.frame.closeOnClick(box.btn_close, box, callback);
    box.fillup(title, msg);
    // If a lesson waits for this, it then points at the button.
    const auto announce = [this, &box] { client_.frame.announce("the notice is open", box.btn_close); };
    client_.frame.showModalDialog(box, {.on_open = announce});
  };
  client_.frame.showInTurn(box, show);
}

void Requests::showDefaultBox(std::string_view title, std::string_view msg, Callback callback) {
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_DefaultMsgBox>();
  // Copies the texts, since earlier messages may be shown first.
  const auto show = [=, this, &box, title = std::string(title), msg = std::string(msg)] {
    client_.frame.closeOnClick(box.btn_close, box, callback);
    box.fillup(title, msg);
    client_.frame.showModalDialog(box);
  };
  client_.frame.showInTurn(box, show);
}

void Requests::showConfirmationBox(std::optional<std::string_view> title, std::string_view message,
                                   std::function<void(bool)> on_result) {
  Dialog_ConfirmationMsgBox& box = client_.dialogs.get<Dialog_ConfirmationMsgBox>();
  // Copies the texts, since earlier questions may be shown first.
  const std::optional<std::string> title_text(title);
  const std::string message_text(message);
  const auto close_and_answer = [this, &box, on_result](bool yes) {
    client_.frame.closeModalDialog(box, [on_result, yes] { on_result(yes); });
  };
  const auto show = [this, &box, title_text, message_text, close_and_answer] {
    client_.frame.onClick(box.btn_yes, [close_and_answer] { close_and_answer(true); });
    client_.frame.onClick(box.btn_no, [close_and_answer] { close_and_answer(false); });
    box.fillup(title_text, message_text);
    client_.frame.showModalDialog(box);
  };
  client_.frame.showInTurn(box, show);
}

void Requests::showFatalNotice(std::string_view title, std::string_view msg, Callback on_close) {
  client_.stopPlaying();  // otherwise a battle or a lesson would cover the notice
  const bool has_button = on_close != nullptr;
  if (!has_button) on_close = [] {};  // replaces the callback of an earlier notice
  Dialog_DefaultMsgBox& box = client_.dialogs.get<Dialog_FatalMsgBox>();
  box.fillup(title, msg);
  box.btn_close.visible = has_button;
  client_.frame.onClick(box.btn_close, on_close);
  client_.frame.showModalDialog(box);
}

}  // namespace lobby
