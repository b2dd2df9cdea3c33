#include "net/long_polling_transport.h"

#include <algorithm>
#include <nlohmann/json.hpp>
#include <utility>

#include "runtime/application.h"
#include "runtime/lists.h"
#include "runtime/text.h"

using runtime::Record;

namespace net {

static constexpr double maxNetworkDelay = 10000;  // milliseconds

void LongPollingTransport::send(Envelope envelope) {
  if (runningRequest_) {
    waitingEnvelopes_.push_back(std::move(envelope));
  } else {
    start(Kind::ordinary, std::move(envelope), maxNetworkDelay);
  }
}

void LongPollingTransport::poll(Envelope envelope, double patience) {
  ASSERT(!runningPoll_, "a poll is on its way already");
  start(Kind::poll, std::move(envelope), maxNetworkDelay + patience);
}

void LongPollingTransport::sendLast(const Envelope& envelope) {
  runtime::HttpCall call = client_.send(httpRequest(envelope));
  call.detach();  // otherwise its destruction would cancel the request
}

runtime::HttpRequest LongPollingTransport::httpRequest(const Envelope& envelope) const {
  runtime::HttpRequest request{.url = envelope.url,
                               .method = "POST",
                               .headers = {{"Content-Type", "application/json"}},
                               .body = envelope.messages->dump()};
  if (!cookies_.empty()) request.headers.emplace("Cookie", runtime::join(cookies_, ";"));
  return request;
}

// Sends the envelope. `running(kind)` contains the request until it has been answered or has failed.
void LongPollingTransport::start(Kind kind, Envelope envelope, double timeout) {
  lastRequestId_++;
  const int id = lastRequestId_;
  const auto handleHttpAnswer = [this, kind](const runtime::HttpAnswer& answer) {
    handleAnswer(kind, answer);
  };
  const auto failByTimeout = [this, kind, id, timeout] {
    const std::string milliseconds = std::to_string(static_cast<int>(timeout));
    const std::string reason = "Request " + std::to_string(id) + " of transport long-polling exceeded " +
                               milliseconds + " ms max network delay";
    fail(kind, {{"reason", reason}});
  };

  runtime::HttpCall call = client_.send(httpRequest(envelope), handleHttpAnswer);
  runtime::DelayedCall timeoutCall;
  if (envelope.hasTimeout) timeoutCall = {application_.timers, timeout, failByTimeout};
  running(kind) = Request{id, std::move(envelope), std::move(call), std::move(timeoutCall)};
}

// Called when the running request of this kind has been answered, or when the connection has failed.
void LongPollingTransport::handleAnswer(Kind kind, const runtime::HttpAnswer& answer) {
  if (!answer.error.empty()) return fail(kind, {{"reason", "ioError"}, {"exception", answer.error}});
  storeCookies(answer.headers);

  Record messages = runtime::parseOrNull(answer.body);
  const auto isRecord = [](const Record& message) { return message.is_object(); };
  const bool isValid = messages.is_array() && !messages.empty() && std::ranges::all_of(messages, isRecord);
  constexpr int noContent = 204;  // an invalid answer is reported like an empty one
  if (!isValid) return fail(kind, {{"httpCode", noContent}});

  const Request ended = std::exchange(running(kind), std::nullopt).value();
  if (kind == Kind::ordinary) sendNextWaiting();  // first, since `onAnswer` may send too
  onAnswer(ended.envelope, std::move(messages));
}

// Sends the first waiting envelope, if there is one. With `autoBatch`, the request also contains the messages
// of those that follow, as far as they have the same URL and timeout.
void LongPollingTransport::sendNextWaiting() {
  if (waitingEnvelopes_.empty()) return;
  Envelope next = runtime::takeFirst(waitingEnvelopes_);
  if (autoBatch) {
    const auto fitsNext = [&](const Envelope& other) {
      return other.url == next.url && other.hasTimeout == next.hasTimeout;
    };
    Record messages = *next.messages;
    while (!waitingEnvelopes_.empty() && fitsNext(waitingEnvelopes_.front())) {
      const Envelope other = runtime::takeFirst(waitingEnvelopes_);
      messages.insert(messages.end(), other.messages->begin(), other.messages->end());
    }
    next.messages = runtime::share(std::move(messages));
  }
  send(std::move(next));
}

// Ends the running request of this kind, and reports its failure.
void LongPollingTransport::fail(Kind kind, const Record& failure) {
  const Request ended = std::exchange(running(kind), std::nullopt).value();
  if (kind == Kind::ordinary) scheduleNextFailure();  // of the envelopes that waited for this request
  onFailure(ended.envelope, failure);
}

// Fails the first waiting envelope in the next loop iteration, and the others one by one after it.
void LongPollingTransport::scheduleNextFailure() {
  if (waitingEnvelopes_.empty()) return;
  const auto failFirst = [this] {
    if (waitingEnvelopes_.empty()) return;
    const Envelope first = runtime::takeFirst(waitingEnvelopes_);
    scheduleNextFailure();  // before `onFailure`, which may call `abort` to cancel it
    onFailure(first, {{"reason", "Previous request failed"}});
  };
  nextFailure_ = runtime::DelayedCall(application_.timers, /*delay=*/0, failFirst);
}

void LongPollingTransport::failAll() {
  for (const Kind kind : {Kind::poll, Kind::ordinary}) {
    const bool isRunning = running(kind).has_value();
    if (isRunning) fail(kind, {{"reason", "The device has slept"}});
  }
}

void LongPollingTransport::abort() {
  runningPoll_.reset();
  runningRequest_.reset();
  waitingEnvelopes_.clear();
  nextFailure_.cancel();
}

// Stores the two cookies that the servers need. A new value replaces the old one.
void LongPollingTransport::storeCookies(const runtime::HttpHeaders& headers) {
  const auto [begin, end] = headers.equal_range("Set-Cookie");
  for (auto header = begin; header != end; ++header) {
    const std::string& value = header->second;  // such as "BAYEUX_BROWSER=1a2b; Path=/"
    const auto semicolon = value.find(';');
    if (semicolon == value.npos) continue;  // the cookies of the servers always have attributes

    const std::string cookie = value.substr(0, semicolon);  // such as "BAYEUX_BROWSER=1a2b"
    for (const char* const name : {"BAYEUX_BROWSER", "__cfduid"}) {
      if (!cookie.starts_with(name)) continue;
      std::erase_if(cookies_, [&](const std::string& stored) { return stored.starts_with(name); });
      cookies_.push_back(cookie);
    }
  }
}

}  // namespace net
