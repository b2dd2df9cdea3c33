// Sends a session's messages over HTTP. Each request and each answer contains a list of messages.
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "runtime/http_client.h"
#include "runtime/record.h"
#include "runtime/timer.h"

namespace net {

// Only one poll and one ordinary request run at a time. Further ordinary requests wait, and fail if the
// running one fails.
class LongPollingTransport {
 public:
  struct Envelope {
    std::string url;
    runtime::RecordPtr messages;  // a JSON array
    bool hasTimeout = true;
  };
  // One of these is called for each envelope that was sent, but never before `send` returns. `answer` is an
  // array of at least one record.
  std::function<void(const Envelope&, runtime::Record answer)> onAnswer;
  std::function<void(const Envelope&, const runtime::Record& failure)> onFailure;

  LongPollingTransport(runtime::Application& application, runtime::HttpClient& client)
      : application_(application), client_(client) {}

  void send(Envelope envelope);  // sends the messages as soon as no other ordinary request is running
  // Sends a poll, whose timeout is `patience` milliseconds longer than that of other requests.
  void poll(Envelope envelope, double patience);
  // Sends a request without callbacks. Neither `abort` nor the destructor cancels it.
  void sendLast(const Envelope& envelope);
  void abort();  // cancels everything, without callbacks
  // Called after standby, when answers to the running requests may have been lost. Treats them as failed, and
  // also a request that `onFailure` sends for the lost poll.
  void failAll();

  bool autoBatch = false;  // sends all waiting envelopes for the same URL in one request

 private:
  struct Request {
    int id;
    Envelope envelope;
    runtime::HttpCall call;
    runtime::DelayedCall timeout;
  };
  enum class Kind { poll, ordinary };
  std::optional<Request>& running(Kind kind) { return kind == Kind::poll ? runningPoll_ : runningRequest_; }

  runtime::HttpRequest httpRequest(const Envelope& envelope) const;
  void start(Kind kind, Envelope envelope, double timeout);
  void handleAnswer(Kind kind, const runtime::HttpAnswer& answer);
  void sendNextWaiting();
  void fail(Kind kind, const runtime::Record& failure);
  void scheduleNextFailure();
  void storeCookies(const runtime::HttpHeaders& headers);

  runtime::Application& application_;
  runtime::HttpClient& client_;
  int lastRequestId_ = 0;
  std::optional<Request> runningPoll_, runningRequest_;
  std::deque<Envelope> waitingEnvelopes_;
  runtime::DelayedCall nextFailure_;  // of a waiting envelope
  std::vector<std::string> cookies_;  // such as "BAYEUX_BROWSER=1a2b"; the last one was received last
};

}  // namespace net
