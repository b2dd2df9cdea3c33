#include "lobby/requests/unanswered.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

// Milliseconds
static constexpr double report_retry_delay = 1000, retry_delay_after_standby = 200,
                        until_failure_is_reported = 1500;

Unanswered::Unanswered(Client& client)
    : client_(client),
      decisions_(*client.application.clock, renewal_, /*save=*/[this] { save(); }),
      unseen_rewards_(client, /*on_seen=*/[this] { save(); }) {
  frame_listener_ = client.loop.enterFrame.add([this] {
    if (client_.loop.isResuming()) resumed_at_ = client_.application.clock->milliseconds();
    sendPending();
    unseen_rewards_.update(/*may_disturb=*/isPlayerIdle() && isSynced());
  });
}

// Gives the request a number. It contains the time, so that numbers are unique across runs of the program.
NumberedRequest Unanswered::makeRequest(const std::string& cmd, Record params) {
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

// The requests remain stored on the device, where the next login to the same account and server finds them.
void Unanswered::forgetRequests() {
  decisions_.clear();
  renewal_.clear();
  sent_request_.ignoreAnswer();
  sent_request_ = {};
  reports_.clear();
  unseen_rewards_.clear();
}

// Continues with what an earlier run of the program has stored for this player and server.
void Unanswered::readStoredRequests() {
  const std::string& player_id = client_.session->user.qvuid();
  const std::string& server_id = client_.server.transport->serverId();
  const StoredRequests stored = StoredRequests::read(client_.options.unanswered.get(), player_id, server_id);
  for (const NumberedRequest& report : stored.reports) {
    reports_.push_back({.request = report, .on_answer = {}, .made_at = 0});
  }
  decisions_.restore(stored.decision_numbers);
}

// Stores the player's requests for the next run of the program.
void Unanswered::save() {
  StoredRequests stored;
  stored.decision_numbers = decisions_.numbersToStore();
  for (const UnseenRewards::Reward& reward : unseen_rewards_.all()) stored.reports.push_back(reward.report);
  for (const Report& report : reports_) stored.reports.push_back(report.request);
  client_.options.unanswered = stored.write(client_.session->user.qvuid());
}

Record Unanswered::storedReports(const std::string& cmd) const {
  return StoredRequests::newestReports(client_.options.unanswered.get(), cmd);
}

NumberedRequest Unanswered::beginDecision(const std::string& cmd, Record params) {
  resetAfterNewLogin();
  return decisions_.begin(makeRequest(cmd, std::move(params)));
}

bool Unanswered::wasJustResumed() const {
  constexpr double max_reconnection_time = 5000;  // milliseconds
  // Broken connections are noticed even before the first frame.
  if (client_.loop.isResuming()) return true;
  return client_.application.clock->milliseconds() < resumed_at_ + max_reconnection_time;
}

// Reports

// Whether the report is for a command that takes effect only once. Such a report replaces an unanswered one
// with the same content. For instance, players may tap a chest on the map several times before the answer
// arrives.
static bool takesEffectOnce(const NumberedRequest& report) {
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
  } else if (renewal_.isDue(now) && isPlayerIdle()) {  // such as for a new day
    decisions_.cancelIfOld();                          // the request then tells the server not to execute it
    fetchOwnData();
  }
}

// Sends a request, and with it the numbers of given-up ones, which the server then doesn't execute. If there
// is no connection, `on_answer` isn't called.
void Unanswered::send(const std::string& cmd, Record params, AnswerCallback on_answer) {
  params["given_up"] = decisions_.givenUp();
  const std::ptrdiff_t sent_numbers = std::ssize(decisions_.givenUp());
  const auto handle_answer = [=, this, on_answer = std::move(on_answer)](const RecordPtr& answer) {
    const bool refused = sent_request_.wasRejected();
    const bool is_connection_lost = !answer && !refused;
    sent_request_ = {};  // `isSending` is false from here on, so that `on_answer` can send the next request
    if (answer && sent_numbers > 0) decisions_.forgetGivenUp(sent_numbers);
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

void Unanswered::sendFirstReport() {
  const NumberedRequest& request = reports_.front().request;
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
  if (refused || !has_callback) renewal_.request();  // what the report has changed may be missing
  if (has_callback) report.on_answer(answer, refused);
  sendPending();
}

// The session

bool Unanswered::isSynced() const { return reports_.empty() && !isSending() && !mustRenewNow(); }

// An unanswered decision is repeated first, since the server's data may not include its effect yet.
bool Unanswered::mustRenewNow() const { return renewal_.isRequested() && !decisions_.isAnyUnanswered(); }

void Unanswered::renewSessionWhenFree(double max_delay_sec) {
  const double now = client_.application.clock->milliseconds();
  // At random, so that not all clients ask at once: 5 to 100 % of the delay
  const double share_of_delay = 0.05 + 0.95 * random_.next();
  renewal_.schedule(now + max_delay_sec * 1000 * share_of_delay);
}

// Whether the session can be renewed without disturbing the player
bool Unanswered::isPlayerIdle() const {
  const Frame& frame = client_.frame;
  if (client_.battles.running() || frame.tutorialRuns() || frame.player_waits) return false;
  const runtime::Stage& stage = client_.application.stage;
  const bool is_touched = !stage.touches().empty();
  return !is_touched && !stage.isInputBlocked();
}

// Fetches the player's data and updates the session. If that was requested, this may disturb the player; a
// scheduled renewal mustn't. In both cases, `sendPending` calls this again until it has succeeded.
void Unanswered::fetchOwnData() {
  const bool was_requested = renewal_.takeRequest();
  const auto repeat_later = [this, was_requested] {
    if (was_requested) renewal_.request();  // a scheduled renewal remains scheduled until `finishRenewal`
  };
  const auto handle_answer = [=, this](const RecordPtr& data, bool refused) {
    const bool is_connection_lost = !data && !refused;
    const bool is_outdated = !reports_.empty();  // the data don't include new reports yet
    if (is_connection_lost || is_outdated) {
      repeat_later();
    } else if (was_requested || isPlayerIdle()) {
      finishRenewal(data);
    } else {
      renewal_.postpone(client_.application.clock->milliseconds() + report_retry_delay);
    }
  };
  send("users.fetch_own_data", Record::object(), handle_answer);
  if (!isSending()) repeat_later();  // there is no connection
}

// `data` is null if the server has rejected the request.
void Unanswered::finishRenewal(const RecordPtr& data) {
  renewal_.cancelSchedule();  // this renewal replaces it
  if (!data) return;
  renewal_.countRenewal();
  client_.renew(*data);
}

}  // namespace lobby
