#include "lobby/unanswered.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <ranges>

#include "lobby/battles/battle_host.h"
#include "lobby/client.h"
#include "lobby/rewards.h"
#include "lobby/screens/screen_lobby.h"
#include "runtime/lists.h"

namespace lobby {

using runtime::Record, runtime::RecordPtr;

// Milliseconds
static constexpr double betweenAttempts = 1000, atWaking = 200, untilNoneIsSent = 1500,
                        untilForgotten = 60000;

Record Unanswered::Request::numbered() const {
  Record sent = params;
  sent["__once"] = number;
  return sent;
}

Unanswered::Unanswered(Client& client)
    : client_(client),
      frames_(client.loop.enterFrame.add([this] {
        sendPending();
        tellUnseen();
      })),
      wakes_(client.loop.resumed.add([this] { woke_at_ = client_.application.clock->milliseconds(); })) {}

// Gives the request a number. It contains the time, so that numbers are unique across runs of the program.
Unanswered::Request Unanswered::numbered(const std::string& cmd, Record params) {
  const double now = client_.application.clock->unixTime();
  return {cmd, std::move(params),
          std::to_string(static_cast<std::int64_t>(now)) + "." +
              std::to_string(static_cast<int>(random_.next() * 1e9))};
}

// In a new session, reads the requests that the device has stored for this player.
void Unanswered::enterSession() {
  if (session_.lock() == client_.session) return;
  session_ = client_.session;
  transport_ = client_.server.transport;
  again_ = client_.server.transport->reconnections.add(
      [this] {
        not_before_ = 0;
        sendPending();
      },
      afterResentMessages);
  unanswered_decision_.reset();
  answered_number_ = battle_payment_ = "";
  given_up_.clear();
  is_stale_ = false;
  renew_at_ = never;
  asked_.withdraw();
  asked_ = {};
  reports_.clear();
  unseen_.clear();
  const Record kept = runtime::parseOrNull(client_.options.unanswered.get());
  for (const Record& request : runtime::member(kept, client_.session->user.qvuid())) {
    if (request.is_string()) {
      given_up_.push_back(request);
    } else {
      reports_.push_back({{request.at(0), request.at(1), request.at(2)}, {}, 0});
    }
  }
  // The server accepts no more numbers in one request.
  constexpr std::size_t most = 20;
  if (given_up_.size() > most) given_up_.erase(given_up_.begin(), given_up_.end() - most);
  if (!given_up_.empty()) markStale();
}

// Stores reports completely, because the next run of the program repeats them. It gives up decisions, so only
// their numbers are stored.
void Unanswered::save() {
  Record kept = given_up_;
  if (unanswered_decision_) kept.push_back(unanswered_decision_->number);
  if (!battle_payment_.empty()) kept.push_back(battle_payment_);
  const auto keep = [&kept](const auto& all) {
    for (const auto& entry : all) {
      const Request& request = entry.request;
      kept.push_back({request.cmd, request.params, request.number});
    }
  };
  keep(unseen_);
  keep(reports_);
  client_.options.unanswered =
      kept.empty() ? "" : Record({{client_.session->user.qvuid(), std::move(kept)}}).dump();
}

Record Unanswered::storedReports(const std::string& cmd) const {
  Record reports = Record::array();
  for (const Record& requests : runtime::parseOrNull(client_.options.unanswered.get())) {
    for (const Record& request : requests) {
      if (request.is_array() && request.at(0) == cmd) reports.push_back(request.at(1));
    }
  }
  constexpr std::ptrdiff_t most = 800;  // number of field names; the server rejects requests with 1000
  std::ptrdiff_t names = 0;
  for (auto next = reports.end(); next != reports.begin();) {
    names += std::ranges::count((--next)->dump(), ':');
    if (names > most) return Record(Record::array_t(next + 1, reports.end()));
  }
  return reports;
}

// Decisions of the player

Unanswered::Request Unanswered::beginRequest(const std::string& cmd, Record params) {
  enterSession();
  Request press = numbered(cmd, std::move(params));
  if (unanswered_decision_ && press.isLike(*unanswered_decision_)) {
    decided_at_ = client_.application.clock->unixTime();
    return *unanswered_decision_;
  }
  giveUp();
  return press;
}

void Unanswered::markSent(Request press) {
  if (unanswered_decision_ && unanswered_decision_->number == press.number) return;
  unanswered_decision_ = std::move(press);
  decided_at_ = client_.application.clock->unixTime();
  renewals_at_sending_ = renewals_;
  save();
}

void Unanswered::markAnswered() {
  if (!unanswered_decision_) return;
  answered_number_ = unanswered_decision_->number;
  unanswered_decision_.reset();
  save();
  if (renewals_at_sending_ != renewals_) markStale();  // otherwise gains in the answer might count twice
}

void Unanswered::markBattleStarted() {
  battle_payment_ = answered_number_;
  save();
}

void Unanswered::markBattleEnded() {
  if (battle_payment_.empty()) return;
  battle_payment_.clear();
  save();
}

void Unanswered::giveUp() {
  if (!unanswered_decision_) return;
  given_up_.push_back(unanswered_decision_->number);
  unanswered_decision_.reset();
  markStale();
}

bool Unanswered::isWaking() const {
  constexpr double longest = 5000;
  return client_.application.clock->milliseconds() < woke_at_ + longest;
}

bool Unanswered::isSettled() const {
  return reports_.empty() && !isAsking() && (!is_stale_ || unanswered_decision_);
}

void Unanswered::renewSessionWhenFree(double within) {
  const double now = client_.application.clock->milliseconds();
  renew_at_ = std::min(renew_at_, now + within * (0.05 + 0.95 * random_.next()));
}

// Whether the session can be updated without disturbing the player
bool Unanswered::isFree() const {
  const runtime::Stage& stage = client_.application.stage;
  return !client_.battles.running() && !client_.frame.tutorialRuns() && !client_.frame.locked &&
         !stage.isInputBlocked() && stage.touches().empty();
}

// Reports

// Whether the report is for a command that takes effect only once. Such a report replaces an unanswered one
// with the same content. For instance, players may tap a chest on the map several times before the answer
// arrives.
static bool isSameTwice(const Unanswered::Request& report) {
  static constexpr std::string_view kinds[] = {"matchmaker.leave_queue", "deleteoffer", "fetch_results",
                                               "consume_encounter"};
  const std::string command = runtime::toText(runtime::member(report.params, "command"));
  return runtime::holds(kinds, command.empty() ? report.cmd : command);
}

void Unanswered::report(const std::string& cmd, Record params, AnswerCallback answered) {
  enterSession();
  const double now = client_.application.clock->milliseconds();
  Report report{numbered(cmd, std::move(params)), std::move(answered), now};
  const auto known = std::ranges::find_if(reports_, [&](const Report& other) {
    return isSameTwice(report.request) && other.request.isLike(report.request);
  });
  if (known == reports_.end()) {
    reports_.push_back(std::move(report));
    save();
  } else {
    report.request.number = known->request.number;
    *known = std::move(report);
  }
  sendPending();
}

void Unanswered::reportNoAnswer() {
  Report& first = reports_.front();
  if (first.is_missed || !first.answered) return;
  first.is_missed = true;
  const AnswerCallback answered = first.answered;  // a copy, because the call may add reports
  answered(nullptr, false);
}

// Shows rewards that the player hasn't seen. Waits until the player is in the kingdom, where the dialogs
// cover nothing.
void Unanswered::tellUnseen() {
  if (unseen_.empty() || !client_.isInForeground()) return;
  if (std::erase_if(unseen_, [](const Unseen& entry) { return !entry.answer; }) > 0) save();
  const bool is_home = client_.frame.screen() == &client_.screens.get<Screen_Lobby>();
  if (unseen_.empty() || !is_home || !isSettled() || !isFree() || !client_.frame.isIdle()) return;
  const Unseen first = runtime::takeFirst(unseen_);
  save();
  showUnseenRewards(client_, first.request.params, *first.answer);
}

// Sending, one request at a time

void Unanswered::sendPending() {
  if (!client_.session) return;
  enterSession();
  const double now = client_.application.clock->milliseconds();
  if (isAsking() || now < not_before_) return;
  if (transport_.lock() != client_.server.transport) return;  // the player is switching to another account
  if (!reports_.empty()) {
    // Late answers open dialogs, which mustn't disturb a battle.
    if (!reports_.front().is_missed || !client_.battles.running()) askFirstReport();
  } else if (is_stale_ && !unanswered_decision_) {
    fetchOwnData();
  } else if (now >= renew_at_ && isFree()) {
    // An unanswered decision keeps its number for a while, so that the player can repeat it. After that, the
    // same decision counts as a new one.
    if (client_.application.clock->unixTime() > decided_at_ + untilForgotten) giveUp();
    fetchOwnData();
  }
}

void Unanswered::ask(const std::string& cmd, Record params, AnswerCallback answered) {
  params["given_up"] = given_up_;
  const auto told = static_cast<std::ptrdiff_t>(given_up_.size());
  const auto pause = [this] {
    not_before_ = client_.application.clock->milliseconds() + (isWaking() ? atWaking : betweenAttempts);
  };
  asked_ = client_.server.Request(cmd, std::move(params),
                                  [=, this, answered = std::move(answered)](const RecordPtr& answer) {
                                    const bool refused = asked_.refused();
                                    asked_ = {};
                                    if (answer && told > 0) {
                                      given_up_.erase(given_up_.begin(), given_up_.begin() + told);
                                      save();
                                    }
                                    if (!answer && !refused) pause();
                                    answered(answer, refused);
                                  });
  if (isAsking()) return;
  asked_.withdraw();
  pause();
}

// Whether the answer contains more than general fields such as the time
static bool tellsSomething(const Record& answer) {
  return std::ranges::any_of(std::views::keys(answer.get_ref<const Record::object_t&>()),
                             [](const std::string& name) { return !name.starts_with("__"); });
}

void Unanswered::askFirstReport() {
  const Request& request = reports_.front().request;
  ask(request.cmd, request.numbered(), [this](const RecordPtr& answer, bool refused) {
    if (!answer && !refused) return isWaking() ? void() : reportNoAnswer();
    const Report report = std::move(reports_.front());
    reports_.pop_front();
    const bool is_seen = report.answered && client_.isInForeground();
    if (answer && tellsSomething(*answer) && !is_seen)
      unseen_.push_back({report.request, report.answered ? nullptr : answer});
    save();
    if (refused || !report.answered) markStale();
    if (report.answered) report.answered(answer, refused);
    sendPending();
  });
  const double waited = client_.application.clock->milliseconds() - reports_.front().since;
  if (!isAsking() && !isWaking() && waited > untilNoneIsSent) reportNoAnswer();
}

void Unanswered::fetchOwnData() {
  const bool was_stale = std::exchange(is_stale_, false);
  const auto again = [this, was_stale] { is_stale_ |= was_stale; };
  ask("users.fetch_own_data", Record::object(), [=, this](const RecordPtr& answer, bool refused) {
    const bool isOld = !reports_.empty();  // the answer doesn't include new reports yet
    if (isOld || (!answer && !refused)) return again();
    if (!was_stale && !isFree()) {
      renew_at_ = client_.application.clock->milliseconds() + betweenAttempts;
      return;
    }
    renew_at_ = never;
    if (!answer) return;
    ++renewals_;
    client_.renew(*answer);
  });
  if (!isAsking()) again();
}

}  // namespace lobby
