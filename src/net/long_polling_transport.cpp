#include "net/long_polling_transport.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/lists.h"

using runtime::Record;

namespace net {

static constexpr double maxNetworkDelay = 10000;

void LongPollingTransport::send(Envelope envelope) {
  if (request_) {
    waiting_.push_back(std::move(envelope));
  } else {
    start(&LongPollingTransport::request_, std::move(envelope), maxNetworkDelay);
  }
}

void LongPollingTransport::poll(Envelope envelope, double patience) {
  ASSERT(!poll_, "a poll is on its way already");
  start(&LongPollingTransport::poll_, std::move(envelope), maxNetworkDelay + patience);
}

void LongPollingTransport::sendLast(const Envelope& envelope) { client_.send(request(envelope)).detach(); }

runtime::HttpRequest LongPollingTransport::request(const Envelope& envelope) const {
  runtime::HttpRequest request{.url = envelope.url,
                               .method = "POST",
                               .headers = {{"Content-Type", "application/json"}},
                               .body = envelope.messages->dump()};
  if (!cookies_.empty()) request.headers.emplace("Cookie", cookies_);
  return request;
}

void LongPollingTransport::start(Place place, Envelope envelope, double timeout) {
  const int id = ++requests_;
  runtime::HttpRequest message = request(envelope);
  this->*place = Request{
      id, std::move(envelope),
      client_.send(std::move(message),
                   [this, place](const runtime::HttpAnswer& answer) { handleAnswer(place, answer); }),
      runtime::DelayedCall(application_.timers, timeout, [this, place, id, timeout] {
        fail(place, {{"reason", "Request " + std::to_string(id) + " of transport long-polling exceeded " +
                                    std::to_string(static_cast<int>(timeout)) + " ms max network delay"}});
      })};
  if ((this->*place)->envelope.sync) (this->*place)->timeout.cancel();
}

void LongPollingTransport::handleAnswer(Place place, const runtime::HttpAnswer& answer) {
  if (!answer.error.empty()) return fail(place, {{"reason", "ioError"}, {"exception", answer.error}});
  keepCookies(answer.headers);
  Record messages = runtime::parseOrNull(answer.body);
  if (!messages.is_array() || messages.empty() ||
      !std::ranges::all_of(messages, [](const Record& message) { return message.is_object(); })) {
    return fail(place, {{"httpCode", 204}});
  }
  const Request ended = *std::exchange(this->*place, std::nullopt);
  if (place == &LongPollingTransport::request_ && !waiting_.empty()) send(takeNext());
  onAnswer(ended.envelope, std::move(messages));
}

LongPollingTransport::Envelope LongPollingTransport::takeNext() {
  Envelope next = runtime::takeFirst(waiting_);
  if (!autoBatch) return next;
  Record all = *next.messages;
  while (!waiting_.empty() && waiting_.front().url == next.url && waiting_.front().sync == next.sync) {
    const Envelope further = runtime::takeFirst(waiting_);
    all.insert(all.end(), further.messages->begin(), further.messages->end());
  }
  next.messages = runtime::share(std::move(all));
  return next;
}

void LongPollingTransport::fail(Place place, const Record& failure) {
  const Request ended = *std::exchange(this->*place, std::nullopt);
  if (place == &LongPollingTransport::request_) failNext();
  onFailure(ended.envelope, failure);
}

// Fails the waiting envelopes, one in each loop iteration.
void LongPollingTransport::failNext() {
  if (waiting_.empty()) return;
  failing_ = runtime::DelayedCall(application_.timers, 0, [this] {
    if (waiting_.empty()) return;
    const Envelope next = runtime::takeFirst(waiting_);
    failNext();
    onFailure(next, {{"reason", "Previous request failed"}});
  });
}

void LongPollingTransport::failAll() {
  for (const Place place : {&LongPollingTransport::poll_, &LongPollingTransport::request_}) {
    if (this->*place) fail(place, {{"reason", "The device has slept"}});
  }
}

void LongPollingTransport::abort() {
  poll_.reset();
  request_.reset();
  waiting_.clear();
  failing_.cancel();
}

// Stores the two cookies that the servers need. In the header that sends them back, the cookie that was
// received last is the last one.
void LongPollingTransport::keepCookies(const runtime::HttpHeaders& headers) {
  const auto [begin, end] = headers.equal_range("Set-Cookie");
  for (auto header = begin; header != end; ++header) {
    const auto semicolon = header->second.find(';');
    if (semicolon == std::string::npos) continue;
    const std::string cookie = header->second.substr(0, semicolon);
    const bool browser = cookie.starts_with("BAYEUX_BROWSER");
    if (!browser && !cookie.starts_with("__cfduid")) continue;
    (browser ? browser_ : guard_) = cookie;
    const std::string& other = browser ? guard_ : browser_;
    cookies_ = other.empty() ? cookie : other + ";" + cookie;
  }
}

}  // namespace net
