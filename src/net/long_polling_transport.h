// Carries a session's messages over HTTP: lists of them out, lists of them back.
#pragma once

#include <deque>
#include <functional>
#include <optional>
#include <string>

#include "runtime/http_client.h"
#include "runtime/record.h"
#include "runtime/timer.h"

namespace net {

// One poll and one ordinary request are on their way at a time; further ones wait, and a failure takes all
// that wait with it.
class LongPollingTransport {
 public:
  struct Envelope {
    std::string url;
    runtime::RecordPtr messages;  // a list
    bool sync = false;            // somebody waits for its end, however long that takes
  };
  // Each envelope ends with one of these, never inside send.
  std::function<void(const Envelope&, runtime::Record answer)> onAnswer;  // a list of records, at least one
  std::function<void(const Envelope&, const runtime::Record& failure)> onFailure;

  LongPollingTransport(runtime::Application& application, runtime::HttpClient& client)
      : application_(application), client_(client) {}

  void send(Envelope envelope);
  void poll(Envelope envelope, double patience);  // how long the server may take, beyond the usual delay
  void sendLast(const Envelope& envelope);        // at once and unheard; it survives abort and this object
  void abort();                                   // whatever was sent or waits ends unheard
  void failAll();                                 // what is on its way has got lost

  bool autoBatch = false;  // takes what waits for the same address along in one request

 private:
  struct Request {
    int id;
    Envelope envelope;
    runtime::HttpCall call;
    runtime::DelayedCall timeout;
  };
  using Place = std::optional<Request> LongPollingTransport::*;

  runtime::HttpRequest request(const Envelope& envelope) const;
  void start(Place place, Envelope envelope, double timeout);
  void handleAnswer(Place place, const runtime::HttpAnswer& answer);
  Envelope takeNext();
  void fail(Place place, const runtime::Record& failure);
  void failNext();
  void keepCookies(const runtime::HttpHeaders& headers);

  runtime::Application& application_;
  runtime::HttpClient& client_;
  int requests_ = 0;
  std::optional<Request> poll_, request_;
  std::deque<Envelope> waiting_;
  runtime::DelayedCall failing_;
  std::string browser_, guard_, cookies_;
};

}  // namespace net
