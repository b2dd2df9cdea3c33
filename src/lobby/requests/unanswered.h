// Sends what the server has to know, and repeats it until there is an answer: reports of what has happened,
// given-up decisions, and requests for the player's data. Each request has a number, so that the server
// executes it only once, however often it is sent.
#pragma once

#include <deque>
#include <functional>
#include <limits>
#include <memory>
#include <string>

#include "lobby/requests/decisions.h"
#include "lobby/requests/session_renewal.h"
#include "lobby/requests/stored_requests.h"
#include "lobby/requests/unseen_rewards.h"
#include "net/server.h"
#include "runtime/random.h"
#include "runtime/signal.h"

namespace lobby {

class Client;
class GameSession;

class Unanswered {
 public:
  explicit Unanswered(Client& client);

  // Returns the request for a decision of the player, such as buying a card. The caller has to send it.
  NumberedRequest beginDecision(const std::string& cmd, runtime::Record params);
  Decisions& decisions() { return decisions_; }

  using AnswerCallback = std::function<void(const runtime::RecordPtr& answer, bool refused)>;
  // For what has already happened: the request is repeated until the server answers, if necessary in the next
  // run of the program. If the first attempt fails, the callback is called with null first.
  void report(const std::string& cmd, runtime::Record params, AnswerCallback on_answer);
  // Returns the parameters of the newest unanswered reports of this command, as many as fit into a request.
  runtime::Record storedReports(const std::string& cmd) const;

  SessionRenewal& renewal() { return renewal_; }
  // For changes that come with time, such as a new day: renews the session after a random part of the delay,
  // once no request, battle or lesson is running. Requests of the player don't wait for it.
  void renewSessionWhenFree(double max_delay_sec);

  // Whether all reports are answered and the session is up to date. If not, `sendPending` sends requests.
  bool isSynced() const;
  void sendPending();  // called in every frame, and while the player waits
  bool isSending() const { return sent_request_.sent(); }  // whether one of these requests is running
  bool wasJustResumed() const;  // true shortly after standby, while the connection is restored
  // Priority for listeners to `reconnections` that send requests: they are called after all others, and the
  // transport sends everything together.
  static constexpr int after_resent_messages = -1;

 private:
  struct Report {
    NumberedRequest request;
    AnswerCallback on_answer;           // empty if an earlier run of the program has made the report
    double made_at;                     // in milliseconds
    bool was_failure_reported = false;  // whether `on_answer` has been called with null
  };
  NumberedRequest makeRequest(const std::string& cmd, runtime::Record params);
  void resetAfterNewLogin();
  void forgetRequests();
  void readStoredRequests();
  void send(const std::string& cmd, runtime::Record params, AnswerCallback on_answer);
  void delayNextAttempt();
  void sendFirstReport();
  void finishFirstReport(const runtime::RecordPtr& answer, bool refused);
  void fetchOwnData();
  void finishRenewal(const runtime::RecordPtr& data);
  bool mustRenewNow() const;
  bool isPlayerIdle() const;
  void notifyOfFailure();
  void save();

  Client& client_;
  runtime::Random random_;
  std::weak_ptr<GameSession> session_;
  std::weak_ptr<net::BayeuxServerBackend> session_transport_;  // the connection of `session_`
  SessionRenewal renewal_;
  Decisions decisions_;
  std::deque<Report> reports_;  // in chronological order
  UnseenRewards unseen_rewards_;
  net::SentRequest sent_request_;  // the running request of a report or a renewal
  // When the next request may be sent, and when the last standby ended; in milliseconds
  double next_attempt_at_ = 0, resumed_at_ = -std::numeric_limits<double>::infinity();
  runtime::Listener frame_listener_, reconnection_listener_;
};

}  // namespace lobby
