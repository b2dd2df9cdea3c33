#include "net/long_polling_transport.h"

#include <algorithm>
#include <nlohmann/json.hpp>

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
    start(&runningRequest_, std::move(envelope), maxNetworkDelay);
  }
}

void LongPollingTransport::poll(Envelope envelope, double patience) {
  ASSERT(!runningPoll_, "a poll is on its way already");
  start(&runningPoll_, std::move(envelope), maxNetworkDelay + patience);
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

// Sends the envelope. `slot` points to `runningPoll_` or `runningRequest_`, which contains the request until
// it has been answered or has failed.
void LongPollingTransport::start(Slot* slot, Envelope envelope, double timeout) {
  lastRequestId_++;
  const int id = lastRequestId_;
  const auto handleHttpAnswer = [this, slot](const runtime::HttpAnswer& answer) {
    handleAnswer(slot, answer);
  };
  const auto failByTimeout = [this, slot, id, timeout] {
    const std::string milliseconds = std::to_string(static_cast<int>(timeout));
    const std::string reason = "Request " + std::to_string(id) + " of transport long-polling exceeded " +
                               milliseconds + " ms max network delay";
    fail(slot, {{"reason", reason}});
  };

  runtime::HttpCall call = client_.send(httpRequest(envelope), handleHttpAnswer);
  runtime::DelayedCall timeoutCall;
  if (envelope.hasTimeout) timeoutCall = {application_.timers, timeout, failByTimeout};
  *slot = Request{id, std::move(envelope), std::move(call), std::move(timeoutCall)};
}

// Called when the request in the slot has been answered, or when the connection has failed.
void LongPollingTransport::handleAnswer(Slot* slot, const runtime::HttpAnswer& answer) {
  if (!answer.error.empty()) return fail(slot, {{"reason", "ioError"}, {"exception", answer.error}});
  storeCookies(answer.headers);

  Record messages = runtime::parseOrNull(answer.body);
  const auto isRecord = [](const Record& message) { return message.is_object(); };
  const bool isValid = messages.is_array() && !messages.empty() && std::ranges::all_of(messages, isRecord);
  constexpr int noContent = 204;  // an invalid answer is reported like an empty one
  if (!isValid) return fail(slot, {{"httpCode", noContent}});

  const Request ended = std::move(slot->value());
  slot->reset();  // so that the next request can be sent
  // Waiting envelopes are sent one after the other in `runningRequest_`. Polls have a slot of their own.
  const bool wasPoll = slot == &runningPoll_;
  if (!wasPoll && !waitingEnvelopes_.empty()) send(takeWaiting());  // first, since `onAnswer` may send too
  onAnswer(ended.envelope, std::move(messages));
}

// Removes and returns the first waiting envelope. With `autoBatch`, it also contains the messages of those
// that follow, as far as they can be sent in the same request.
LongPollingTransport::Envelope LongPollingTransport::takeWaiting() {
  Envelope first = runtime::takeFirst(waitingEnvelopes_);
  if (!autoBatch) return first;

  const auto fitsFirst = [&](const Envelope& other) {
    return other.url == first.url && other.hasTimeout == first.hasTimeout;
  };
  Record messages = *first.messages;
  while (!waitingEnvelopes_.empty() && fitsFirst(waitingEnvelopes_.front())) {
    const Envelope other = runtime::takeFirst(waitingEnvelopes_);
    messages.insert(messages.end(), other.messages->begin(), other.messages->end());
  }
  first.messages = runtime::share(std::move(messages));
  return first;
}

// Ends the request in the slot, and reports its failure.
void LongPollingTransport::fail(Slot* slot, const Record& failure) {
  const Request ended = std::move(slot->value());
  slot->reset();  // so that the next request can be sent
  const bool wasPoll = slot == &runningPoll_;
  if (!wasPoll) scheduleNextFailure();  // of the envelopes that waited for this request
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
  for (Slot* const slot : {&runningPoll_, &runningRequest_}) {
    const bool isRunning = slot->has_value();
    if (isRunning) fail(slot, {{"reason", "The device has slept"}});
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
    if (semicolon == value.npos) continue;

    const std::string cookie = value.substr(0, semicolon);  // such as "BAYEUX_BROWSER=1a2b"
    for (const char* const name : {"BAYEUX_BROWSER", "__cfduid"}) {
      if (!cookie.starts_with(name)) continue;
      std::erase_if(cookies_, [&](const std::string& stored) { return stored.starts_with(name); });
      cookies_.push_back(cookie);
    }
  }
}

}  // namespace net
