// Requests that the player waits for. If there is no answer for some seconds, the player sees a notice of the
// failure, and can go on when it is closed.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "lobby/requests/requests.h"
#include "lobby/requests/unanswered.h"
#include "lobby/requests/waiting_view.h"

namespace lobby {

// Its course: the player waits until the server has answered, and the callback gets the answer. After a
// failure, the player reads a notice instead, and the callback gets null when the notice has been closed.
class AwaitedRequest {
 public:
  using AnswerCallback = Requests::AnswerCallback;
  // `on_end` is called before the callback, which may start the next request. It has to remove this object,
  // which is destroyed when the turn ends.
  AwaitedRequest(Client& client, Unanswered& unanswered, std::function<void()> on_end,
                 AnswerCallback callback);
  virtual ~AwaitedRequest() = default;

 protected:
  void waitForAnswer();  // lets the player wait, unless the request has ended or failed already
  // To be called when the server has answered or rejected the request, or can't be reached. After a failure,
  // the callback still gets an answer that arrives late.
  void handleAnswer(const runtime::RecordPtr& answer, bool refused);
  void end(const runtime::RecordPtr& answer);  // calls back with the answer, or with null if there is none
  double secondsWaited() const { return seconds_waited_; }

  Client& client_;
  Unanswered& unanswered_;

 private:
  virtual void sendAgainIfNeeded() {}  // called in every frame until the answer or the failure
  virtual void stopSending() {}        // called when the request ends or has failed
  // Whether the player doesn't have to wait any longer, since the request will be sent in the background.
  virtual bool canContinueInBackground() const { return false; }

  void updateWaiting();
  void fail(bool refused);
  void stopWaiting();

  WaitingView view_;
  const std::function<void()> on_end_;
  const AnswerCallback callback_;
  enum class State { waiting, failure_shown, ended } state_ = State::waiting;
  runtime::RecordPtr late_answer_;  // arrived while the notice of the failure was open
  double last_update_, seconds_waited_ = 0;
  runtime::Listener frame_listener_;
};

// What the player has decided to do, such as buying a card. It is sent again until there is an answer.
// Because of its number, the server executes it only once.
class AwaitedDecision : public AwaitedRequest {
 public:
  using AwaitedRequest::AwaitedRequest;
  void start(const std::string& cmd, runtime::Record params, const Requests::Price& price);

 private:
  void sendAgainIfNeeded() override;
  void stopSending() override;
  void handleDecisionAnswer(const runtime::RecordPtr& answer);
  runtime::Record numberedParams() const;
  bool wasSessionRenewed() const;

  NumberedRequest decision_;
  Requests::Price price_;  // what the player has agreed to pay
  const int renewals_at_start_ = unanswered_.renewal().renewals();
  net::SentRequest sent_decision_;
  double next_attempt_at_ = 0;  // in `secondsWaited()`
  runtime::Listener reconnection_listener_;
};

// What has already happened, such as the end of a battle. `Unanswered` sends it until there is an answer,
// even after the player has read that it has failed, and keeps this object until then.
class AwaitedReport : public AwaitedRequest, public std::enable_shared_from_this<AwaitedReport> {
 public:
  using AwaitedRequest::AwaitedRequest;
  void start(const std::string& cmd, runtime::Record params);

 private:
  bool canContinueInBackground() const override;
};

}  // namespace lobby
