// Requests without an answer. Each has a number, so that the server executes it only once, however often it
// is sent.
#pragma once

#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "lobby/stored_requests.h"
#include "lobby/unseen_rewards.h"
#include "net/server.h"
#include "runtime/random.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class GameSession;

class Unanswered {
 public:
  explicit Unanswered(Client& client);

  using Request = NumberedRequest;

  // Requests for decisions of the player. If the player repeats an unanswered one, it keeps its number. If
  // the player decides anything else or closes the game, the request is given up: the server is told not to
  // execute it any more.
  Request beginDecision(const std::string& cmd, runtime::Record params);
  void markDecisionSent(Request decision);
  void markDecisionAnswered();
  // To be called if the last answered request has paid for a battle. This request is also given up if the
  // game is closed before the battle ends.
  void markBattleStarted();
  void markBattleEnded();
  void cancelUnanswered();

  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer, bool refused)>;
  // For what has already happened: the request is repeated until the server answers, if necessary in the next
  // run of the program. If the first attempt fails, the callback is called with null first.
  void report(const std::string& cmd, runtime::Record params, AnswerCallback on_answer);

  // Returns the parameters of the newest unanswered reports of this command, as many as fit into a request.
  runtime::Record storedReports(const std::string& cmd) const;

  // Whether all reports are answered and the session is up to date. If not, `sendPending` sends requests.
  bool isSynced() const;
  bool isSending() const { return sent_request_.sent(); }  // whether one of these requests is running
  bool wasJustResumed() const;  // true shortly after standby, while the connection is restored
  void renewSession() { is_session_stale_ = true; }  // to be called if the session is out of date
  // For changes that come with time, such as a new day: updates the session after a random part of the delay,
  // once no request, battle or lesson is running. Requests of the player don't wait for it.
  void renewSessionWhenFree(double max_delay_sec);
  bool isRenewalScheduled() const { return scheduled_renewal_at_ < never; }
  void sendPending();  // called in every frame, and while the player waits
  // Priority for listeners to `reconnections` that send requests: they are called after all others, and the
  // transport sends everything together.
  static constexpr int after_resent_messages = -1;
  int sessionRenewals() const { return session_renewals_; }  // how often the session has been updated

 private:
  struct Report {
    Request request;
    AnswerCallback on_answer;           // empty if an earlier run of the program has made the report
    double made_at;                     // in milliseconds
    bool was_failure_reported = false;  // whether `on_answer` has been called with null
  };
  Request makeRequest(const std::string& cmd, runtime::Record params);
  void resetAfterNewLogin();
  void forgetRequests();
  void readStoredRequests();
  void send(const std::string& cmd, runtime::Record params, AnswerCallback on_answer);
  void delayNextAttempt();
  void forgetGivenUpNumbers(std::ptrdiff_t count);
  void sendFirstReport();
  void finishFirstReport(const runtime::RecordPtr& answer, bool refused);
  void fetchOwnData();
  void finishRenewal(const runtime::RecordPtr& data);
  void giveUpOldDecision();
  bool mustRenewNow() const;
  bool isPlayerIdle() const;
  void notifyOfFailure();
  void save();

  Client& client_;
  runtime::Random random_;
  std::weak_ptr<GameSession> session_;
  std::weak_ptr<net::BayeuxServerBackend> session_transport_;  // the connection of `session_`
  std::optional<Request> unanswered_decision_;
  // Numbers of the last answered decision and of the one that paid for the current battle, or ""
  std::string last_answered_number_, battle_payment_number_;
  double last_decided_at_ = 0;                 // when the player last made the unanswered decision; Unix time
  int renewals_at_sending_ = 0;                // `session_renewals_` when the unanswered decision was sent
  std::vector<std::string> given_up_numbers_;  // of given-up requests, sent with the next request
  static constexpr double never = std::numeric_limits<double>::infinity();
  bool is_session_stale_ = false;
  double scheduled_renewal_at_ = never;  // set by `renewSessionWhenFree`; in milliseconds
  int session_renewals_ = 0;
  std::deque<Report> reports_;  // in chronological order
  UnseenRewards unseen_rewards_;
  net::SentRequest sent_request_;  // the running request of a report or a renewal
  // When the next request may be sent, and when the last standby ended; in milliseconds
  double next_attempt_at_ = 0, resumed_at_ = -never;
  runtime::Listener frame_listener_, resume_listener_, reconnection_listener_;
};

}  // namespace lobby
