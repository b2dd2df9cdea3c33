#include "lobby/requests/awaited_request.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "lobby/client.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

// Seconds
static constexpr double until_waiting_is_shown = 1.5, until_failure = 7, decision_retry_delay = 0.2;

AwaitedRequest::AwaitedRequest(Client& client, Unanswered& unanswered, std::function<void()> on_end,
                               AnswerCallback callback)
    : client_(client),
      unanswered_(unanswered),
      view_(client),
      on_end_(std::move(on_end)),
      callback_(std::move(callback)),
      last_update_(client.application.clock->milliseconds()) {}

void AwaitedRequest::waitForAnswer() {
  if (state_ != State::waiting) return;
  view_.greyOutDialog();
  frame_listener_ = client_.loop.enterFrame.add([this] { updateWaiting(); });
}

// Called in every frame. Shows after a while that the player has to wait, and later the failure.
void AwaitedRequest::updateWaiting() {
  constexpr double longest_frame = 1000;  // milliseconds; the rest is standby, which doesn't count
  const double now = client_.application.clock->milliseconds();
  const double time_passed = std::min(now - last_update_, longest_frame);
  last_update_ = now;
  seconds_waited_ += time_passed / 1000;

  const bool must_show_box = seconds_waited_ > until_waiting_is_shown && !view_.isBoxShown();
  if (must_show_box) {
    view_.showBox();
    if (canContinueInBackground()) return fail(/*refused=*/false);
  } else if (seconds_waited_ > until_failure) {
    return fail(/*refused=*/false);
  }
  sendAgainIfNeeded();
}

void AwaitedRequest::handleAnswer(const RecordPtr& answer, bool refused) {
  switch (state_) {
    case State::waiting:
      return answer ? end(answer) : fail(refused);
    case State::failure_shown:
      late_answer_ = answer;  // `end` passes it on when the player has closed the notice
      return;
    case State::ended:
      if (answer) callback_(answer);  // after the null for the failure
  }
}

// Shows a notice of the failure. The callback is called when the player closes it.
void AwaitedRequest::fail(bool refused) {
  state_ = State::failure_shown;
  stopWaiting();
  const auto on_notice_closed = [this] {
    client_.track.CustomEvent(platform::Metric::MODAL_SERVER_COMMAND_FAILED);
    end(nullptr);
  };
  view_.showFailure(refused, on_notice_closed);
}

void AwaitedRequest::stopWaiting() {
  frame_listener_.remove();
  stopSending();
}

void AwaitedRequest::end(const RecordPtr& answer) {
  const bool has_failed = state_ == State::failure_shown;
  state_ = State::ended;
  stopWaiting();
  view_.close();
  // After a failure in a lesson, the session is renewed, because it shows whether the request was executed.
  if (has_failed && client_.frame.tutorialRuns()) {
    unanswered_.decisions().cancel();
    unanswered_.renewal().request();
  }
  on_end_();
  callback_(answer);
  if (late_answer_) callback_(late_answer_);
}

// Decisions

void AwaitedDecision::start(const std::string& cmd, Record params, const Requests::Price& price) {
  // If the player has made the same decision before, without an answer, this returns the earlier request.
  decision_ = unanswered_.beginDecision(cmd, std::move(params));
  price_ = price;
  const auto send_without_delay = [this] {
    next_attempt_at_ = 0;
    sendAgainIfNeeded();
  };
  // After a reconnection, the messages that others send again come first, such as those of a duel.
  reconnection_listener_ = client_.server.transport->reconnections.add(
      send_without_delay, /*priority=*/Unanswered::after_resent_messages);
  sendAgainIfNeeded();  // for the first time
  waitForAnswer();
}

// Sends the decision unless it is on its way, also after connection errors and new logins.
void AwaitedDecision::sendAgainIfNeeded() {
  const bool is_on_its_way = sent_decision_.sent();
  if (is_on_its_way || secondsWaited() < next_attempt_at_) return;
  next_attempt_at_ = secondsWaited() + decision_retry_delay;

  // Earlier reports and updates of the session are sent first. This decision follows in a later frame.
  unanswered_.sendPending();
  if (!unanswered_.isSynced()) return client_.server.transport->retryNow();

  // If the session was updated while the player waited, a lesson sees in the new data which of its steps are
  // done. It asks for this decision again if the server hasn't executed it. So nothing is sent here.
  const bool does_lesson_ask_again = wasSessionRenewed() && client_.frame.tutorialRuns();
  if (does_lesson_ask_again) return end(nullptr);

  const auto on_answer = [this](const RecordPtr& answer) { handleDecisionAnswer(answer); };
  sent_decision_ = client_.server.Request(decision_.cmd, numberedParams(), on_answer);
  if (sent_decision_.sent()) {
    unanswered_.decisions().markSent(decision_);  // the game may be closed before the answer
  } else {
    sent_decision_.ignoreAnswer();  // a later frame sends it again
    client_.server.transport->retryNow();
  }
}

void AwaitedDecision::stopSending() {
  sent_decision_.ignoreAnswer();
  reconnection_listener_.remove();
}

// Returns the parameters with the decision's number, and with its price if the server has to compare it.
Record AwaitedDecision::numberedParams() const {
  Record params = decision_.numberedParams();
  // A renewal is scheduled after changes that come with time, such as a new day.
  const bool may_price_have_changed = wasSessionRenewed() || unanswered_.renewal().isScheduled();
  if (may_price_have_changed) params["__price"] = price_;
  return params;
}

// Whether the session has been updated from the server since the player has made the decision.
bool AwaitedDecision::wasSessionRenewed() const {
  return renewals_at_start_ != unanswered_.renewal().renewals();
}

void AwaitedDecision::handleDecisionAnswer(const RecordPtr& answer) {
  const bool refused = sent_decision_.wasRejected();
  const bool is_connection_lost = !answer && !refused;
  if (is_connection_lost) {
    sent_decision_ = {};  // so that the next frame sends the decision again
    return;
  }
  unanswered_.decisions().markAnswered();
  const bool has_price_changed = answer && runtime::member(*answer, "error") == "other_price";
  // The player may have seen outdated data, so they are fetched again.
  if (refused || has_price_changed) unanswered_.renewal().request();
  if (has_price_changed) {
    client_.gui.sounds.Play("gui_cancel");
    end(nullptr);  // without a notice, since the updated views show the new price
  } else {
    handleAnswer(answer, refused);
  }
}

// Reports

void AwaitedReport::start(const std::string& cmd, Record params) {
  const auto on_answer = [self = shared_from_this()](const RecordPtr& answer, bool refused) {
    self->handleAnswer(answer, refused);
  };
  unanswered_.report(cmd, std::move(params), on_answer);
  waitForAnswer();
}

bool AwaitedReport::canContinueInBackground() const {
  const bool is_reconnecting = unanswered_.wasJustResumed();  // after standby
  return !unanswered_.isSending() && !is_reconnecting;
}

}  // namespace lobby
