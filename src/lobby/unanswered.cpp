#include "lobby/unanswered.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

// Milliseconds
static constexpr double report_retry_delay = 1000, retry_delay_after_standby = 200,
                        until_failure_is_reported = 1500, until_decision_is_old = 60000;

Unanswered::Unanswered(Client& client)
    : client_(client), unseen_rewards_(client, /*on_seen=*/[this] { save(); }) {
  frame_listener_ = client.loop.enterFrame.add([this] {
    sendPending();
    unseen_rewards_.update(/*may_disturb=*/isPlayerIdle() && isSynced());
  });
  resume_listener_ = client.loop.resumed.add([this] {  // after standby
    resumed_at_ = client_.application.clock->milliseconds();
  });
}

// Gives the request a number. It contains the time, so that numbers are unique across runs of the program.
Unanswered::Request Unanswered::makeRequest(const std::string& cmd, Record params) {
  const auto now = static_cast<std::int64_t>(client_.application.clock->unixTime());
  const int random_part = static_cast<int>(random_.next() * 1e9);
  const std::string number = std::to_string(now) + "." + std::to_string(random_part);
  return {cmd, std::move(params), number};
}

// Does nothing unless there was a login since the last call.
void Unanswered::resetAfterNewLogin() {
  const bool is_same_login = session_.lock() == client_.session;  // each login creates a new session
  if (is_same_login) return;
  session_ = client_.session;
  session_transport_ = client_.server.transport;
  const auto send_without_delay = [this] {
    next_attempt_at_ = 0;
    sendPending();
  };
  reconnection_listener_ =
      client_.server.transport->reconnections.add(send_without_delay, /*priority=*/after_resent_messages);
  forgetRequests();
  readStoredRequests();
}

// The requests remain stored on the device, where the next login to the same account finds them.
void Unanswered::forgetRequests() {
  unanswered_decision_.reset();
  last_answered_number_ = "";
  battle_payment_number_ = "";
  given_up_numbers_.clear();
  is_session_stale_ = false;
  scheduled_renewal_at_ = never;
  sent_request_.ignoreAnswer();
  sent_request_ = {};
  reports_.clear();
  unseen_rewards_.clear();
}

// Continues with what an earlier run of the program has stored for this player.
void Unanswered::readStoredRequests() {
  const StoredRequests stored =
      StoredRequests::read(client_.options.unanswered.get(), client_.session->user.qvuid());
  for (const Request& report : stored.reports) {
    reports_.push_back({.request = report, .on_answer = {}, .made_at = 0});
  }

  // The server accepts only 20 numbers in one request, so the oldest ones are dropped.
  constexpr std::size_t max_numbers = 20;
  given_up_numbers_ = stored.decision_numbers;
  if (given_up_numbers_.size() > max_numbers) {
    given_up_numbers_.erase(given_up_numbers_.begin(), given_up_numbers_.end() - max_numbers);
  }
  if (!given_up_numbers_.empty()) renewSession();  // the update sends them to the server
}

// Stores the player's requests for the next run of the program.
void Unanswered::save() {
  StoredRequests stored;
  stored.decision_numbers = given_up_numbers_;
  if (unanswered_decision_) stored.decision_numbers.push_back(unanswered_decision_->number);
  // The server then returns what the player has paid for the battle.
  if (!battle_payment_number_.empty()) stored.decision_numbers.push_back(battle_payment_number_);

  for (const UnseenRewards::Reward& reward : unseen_rewards_.all()) stored.reports.push_back(reward.report);
  for (const Report& report : reports_) stored.reports.push_back(report.request);
  client_.options.unanswered = stored.write(client_.session->user.qvuid());
}

Record Unanswered::storedReports(const std::string& cmd) const {
  return StoredRequests::newestReports(client_.options.unanswered.get(), cmd);
}

// Decisions of the player

Unanswered::Request Unanswered::beginDecision(const std::string& cmd, Record params) {
  resetAfterNewLogin();
  Request decision = makeRequest(cmd, std::move(params));
  const bool is_repeated = unanswered_decision_ && decision.hasSameContent(*unanswered_decision_);
  if (is_repeated) {
    last_decided_at_ = client_.application.clock->unixTime();
    return *unanswered_decision_;  // with the same number, so the server executes it only once
  }
  cancelUnanswered();  // the previous decision
  return decision;     // stored by `markDecisionSent`
}

void Unanswered::markDecisionSent(Request decision) {
  const bool is_sent_again = unanswered_decision_ && unanswered_decision_->number == decision.number;
  if (is_sent_again) return;
  unanswered_decision_ = std::move(decision);
  last_decided_at_ = client_.application.clock->unixTime();
  renewals_at_sending_ = session_renewals_;  // compared by `markDecisionAnswered`
  save();
}

void Unanswered::markDecisionAnswered() {
  if (!unanswered_decision_) return;
  last_answered_number_ = unanswered_decision_->number;  // for `markBattleStarted`
  unanswered_decision_.reset();
  save();
  // If the session was fetched from the server after the decision was sent, it may already include the gains
  // that the answer's callback is about to add. Then it is fetched once more.
  const bool was_session_renewed = session_renewals_ != renewals_at_sending_;
  if (was_session_renewed) renewSession();
}

void Unanswered::markBattleStarted() {
  battle_payment_number_ = last_answered_number_;
  save();
}

void Unanswered::markBattleEnded() {
  if (battle_payment_number_.empty()) return;
  battle_payment_number_.clear();
  save();
}

void Unanswered::cancelUnanswered() {
  if (!unanswered_decision_) return;
  given_up_numbers_.push_back(unanswered_decision_->number);  // keeps the server from executing it later
  unanswered_decision_.reset();
  renewSession();  // since it may have been executed already
}

// The player can repeat an unanswered decision for a minute. After that, the same decision counts as a new
// one, so the old one is given up.
void Unanswered::giveUpOldDecision() {
  const double now = client_.application.clock->unixTime();
  const bool is_old = now > last_decided_at_ + until_decision_is_old;
  if (is_old) cancelUnanswered();
}

bool Unanswered::wasJustResumed() const {
  constexpr double max_reconnection_time = 5000;  // milliseconds
  return client_.application.clock->milliseconds() < resumed_at_ + max_reconnection_time;
}

bool Unanswered::isSynced() const { return reports_.empty() && !isSending() && !mustRenewNow(); }

// An unanswered decision is repeated first, since the server's data may not include its effect yet.
bool Unanswered::mustRenewNow() const { return is_session_stale_ && !unanswered_decision_; }

void Unanswered::renewSessionWhenFree(double max_delay_sec) {
  const double now = client_.application.clock->milliseconds();
  // At random, so that not all clients ask at once: 5 to 100 % of the delay
  const double share_of_delay = 0.05 + 0.95 * random_.next();
  const double delay = max_delay_sec * 1000 * share_of_delay;
  scheduled_renewal_at_ = std::min(scheduled_renewal_at_, now + delay);  // an earlier one stays
}

// Whether the session can be updated without disturbing the player
bool Unanswered::isPlayerIdle() const {
  const Frame& frame = client_.frame;
  if (client_.battles.running() || frame.tutorialRuns() || frame.player_waits) return false;
  const runtime::Stage& stage = client_.application.stage;
  const bool is_touched = !stage.touches().empty();
  return !is_touched && !stage.isInputBlocked();
}

// Reports

// Whether the report is for a command that takes effect only once. Such a report replaces an unanswered one
// with the same content. For instance, players may tap a chest on the map several times before the answer
// arrives.
static bool takesEffectOnce(const Unanswered::Request& report) {
  static constexpr std::string_view commands[] = {"matchmaker.leave_queue", "deleteoffer", "fetch_results",
                                                  "consume_encounter"};
  // Requests such as "arena.commands" name their command in a parameter, others are commands themselves.
  std::string command = runtime::toText(runtime::member(report.params, "command"));
  if (command.empty()) command = report.cmd;
  return runtime::holds(commands, command);
}

void Unanswered::report(const std::string& cmd, Record params, AnswerCallback on_answer) {
  resetAfterNewLogin();
  const double now = client_.application.clock->milliseconds();
  Report report{
      .request = makeRequest(cmd, std::move(params)), .on_answer = std::move(on_answer), .made_at = now};

  const auto is_replaced = [&report](const Report& earlier) {
    return takesEffectOnce(report.request) && earlier.request.hasSameContent(report.request);
  };
  const auto replaced = std::ranges::find_if(reports_, is_replaced);
  if (replaced == reports_.end()) {
    reports_.push_back(std::move(report));
    save();
  } else {
    report.request.number = replaced->request.number;  // since the earlier report may have been sent already
    *replaced = std::move(report);  // there is only one answer, which the newest callback gets
  }
  sendPending();
}

// Calls the first report's callback with null because there is no answer yet, but only once.
void Unanswered::notifyOfFailure() {
  if (wasJustResumed()) return;  // the connection is still being restored
  Report& report = reports_.front();
  if (report.was_failure_reported || !report.on_answer) return;
  report.was_failure_reported = true;
  const AnswerCallback on_answer = report.on_answer;  // a copy, because the call may add reports
  on_answer(nullptr, /*refused=*/false);
}

// Sending, one request at a time

void Unanswered::sendPending() {
  if (!client_.session) return;
  resetAfterNewLogin();
  const double now = client_.application.clock->milliseconds();
  if (isSending() || now < next_attempt_at_) return;  // called again in the next frame
  const bool is_switching_account = session_transport_.lock() != client_.server.transport;
  if (is_switching_account) return;  // the connection is already that of the next account

  if (!reports_.empty()) {
    // After a reported failure, the player has gone on. Dialogs for the answer mustn't disturb a battle.
    const bool must_wait = reports_.front().was_failure_reported && client_.battles.running();
    if (!must_wait) sendFirstReport();
  } else if (mustRenewNow()) {  // the session is out of date, so the player's next request waits for this
    fetchOwnData();
  } else if (now >= scheduled_renewal_at_ && isPlayerIdle()) {  // such as for a new day
    giveUpOldDecision();  // if the player hasn't repeated an unanswered one for a minute
    fetchOwnData();
  }
}

// Sends a request, and with it the numbers of given-up ones, which the server then doesn't execute. If there
// is no connection, `on_answer` isn't called.
void Unanswered::send(const std::string& cmd, Record params, AnswerCallback on_answer) {
  params["given_up"] = given_up_numbers_;
  const std::ptrdiff_t sent_numbers = std::ssize(given_up_numbers_);
  const auto handle_answer = [=, this, on_answer = std::move(on_answer)](const RecordPtr& answer) {
    const bool refused = sent_request_.wasRejected();
    const bool is_connection_lost = !answer && !refused;
    sent_request_ = {};  // `isSending` is false from here on, so that `on_answer` can send the next request
    if (answer && sent_numbers > 0) forgetGivenUpNumbers(sent_numbers);
    if (is_connection_lost) delayNextAttempt();
    on_answer(answer, refused);
  };
  sent_request_ = client_.server.Request(cmd, std::move(params), handle_answer);
  if (!sent_request_.sent()) {
    sent_request_.ignoreAnswer();
    delayNextAttempt();
  }
}

void Unanswered::delayNextAttempt() {
  const double delay = wasJustResumed() ? retry_delay_after_standby : report_retry_delay;
  next_attempt_at_ = client_.application.clock->milliseconds() + delay;
}

// Removes the first numbers, which the server has received. Others may have been added since.
void Unanswered::forgetGivenUpNumbers(std::ptrdiff_t count) {
  given_up_numbers_.erase(given_up_numbers_.begin(), given_up_numbers_.begin() + count);
  save();
}

void Unanswered::sendFirstReport() {
  const Request& request = reports_.front().request;
  send(request.cmd, request.numberedParams(), [this](const RecordPtr& answer, bool refused) {
    const bool is_connection_lost = !answer && !refused;
    if (is_connection_lost) return notifyOfFailure();
    finishFirstReport(answer, refused);
  });
  if (isSending()) return;
  // There is no connection, so nothing was sent. This only counts as a failure if it lasts.
  const double age = client_.application.clock->milliseconds() - reports_.front().made_at;
  if (age > until_failure_is_reported) notifyOfFailure();
}

// Whether the answer contains more than general fields such as "__g_time"
static bool hasContent(const Record& answer) {
  for (const auto& [name, value] : answer.items()) {
    const bool is_general = name.starts_with("__");
    if (!is_general) return true;
  }
  return false;
}

// Removes the first report, which the server has answered or rejected, and calls back. The callback updates
// the session and opens a dialog for a reward. Reports of an earlier run of the program have no callback:
// after them, the whole session is fetched again, and `UnseenRewards` opens the dialog.
void Unanswered::finishFirstReport(const RecordPtr& answer, bool refused) {
  const Report report = runtime::takeFirst(reports_);
  const bool has_callback = report.on_answer != nullptr;
  const bool is_seen_at_once = has_callback && client_.isInForeground();
  if (answer && hasContent(*answer) && !is_seen_at_once) {
    // If the game is closed before the player has seen the reward, the next run repeats the request.
    unseen_rewards_.add({.report = report.request, .answer = answer, .is_dialog_open = has_callback});
  }
  save();
  if (refused || !has_callback) renewSession();  // what the report has changed may be missing
  if (has_callback) report.on_answer(answer, refused);
  sendPending();
}

// Fetches the player's data and updates the session, for one of two reasons:
// - The session is stale. It is updated as soon as possible, even if the player is busy.
// - `renewSessionWhenFree` has scheduled an update. The player mustn't be disturbed by it.
// In both cases, `sendPending` calls this again until it has succeeded.
void Unanswered::fetchOwnData() {
  const bool was_stale = is_session_stale_;
  is_session_stale_ = false;  // set again if the session becomes stale before the answer arrives
  const auto repeat_later = [this, was_stale] {
    if (was_stale) renewSession();  // a scheduled update remains scheduled until `finishRenewal`
  };
  const auto handle_answer = [=, this](const RecordPtr& data, bool refused) {
    const bool is_connection_lost = !data && !refused;
    const bool is_outdated = !reports_.empty();  // the data don't include new reports yet
    if (is_connection_lost || is_outdated) {
      repeat_later();
    } else if (was_stale || isPlayerIdle()) {
      finishRenewal(data);
    } else {  // a scheduled update mustn't disturb the player
      scheduled_renewal_at_ = client_.application.clock->milliseconds() + report_retry_delay;
    }
  };
  send("users.fetch_own_data", Record::object(), handle_answer);
  if (!isSending()) repeat_later();  // there is no connection
}

// `data` is null if the server has rejected the request.
void Unanswered::finishRenewal(const RecordPtr& data) {
  scheduled_renewal_at_ = never;  // this renewal replaces it
  if (!data) return;
  ++session_renewals_;
  client_.renew(*data);
}

}  // namespace lobby
