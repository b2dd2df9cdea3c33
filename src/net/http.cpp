#include "net/http.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/bytes.h"
#include "runtime/text.h"

using runtime::HttpAnswer, runtime::Record;

namespace net {

static const HttpAnswer timedOut{.error = "Timeout", .headers = {}, .body = {}};

// Returns the arguments as a query or form, such as "name=Anna&age=7".
static std::string urlEncoded(const Record& arguments) {
  std::vector<std::string> fields;
  for (const auto& [name, value] : arguments.items()) {
    if (value.is_null()) continue;
    fields.push_back(runtime::encodeUriComponent(name) + "=" +
                     runtime::encodeUriComponent(runtime::toText(value)));
  }
  return runtime::join(fields, "&");
}

// Returns a callback for answers that passes only their text on.
static auto passingTextTo(HTTP::TextCallback callback) {
  return [callback = std::move(callback)](const HttpAnswer& answer) {
    const bool hasFailed = !answer.error.empty();
    if (callback) callback(hasFailed ? std::nullopt : std::optional(answer.body));
  };
}

// `hostUrl` is a host with its protocol, such as "http://localhost". The URL may add a port and a path to it.
static bool hasHost(std::string_view url, std::string_view hostUrl) {
  if (!url.starts_with(hostUrl)) return false;
  std::size_t end = hostUrl.size();
  // Only digits belong to the port: in "http://127.0.0.1:80@example.org", the host is example.org.
  const bool hasPort = url.substr(end).starts_with(':');
  if (hasPort) end = url.find_first_not_of("0123456789", end + 1);
  const bool isWholeUrl = end >= url.size();
  return isWholeUrl || url[end] == '/';
}

bool HTTP::isEncryptedOrLocal(std::string_view url) {
  constexpr std::string_view localHosts[] = {"http://127.0.0.1", "http://localhost", "http://[::1]"};
  const auto isHost = [&](std::string_view hostUrl) { return hasHost(url, hostUrl); };
  return url.starts_with("https://") || std::ranges::any_of(localHosts, isHost);
}

static std::string withQuery(const std::string& url, const std::string& query) {
  if (query.empty()) return url;
  const bool hasQuery = url.find('?') != url.npos;
  return url + (hasQuery ? "&" : "?") + query;
}

void HTTP::GET(const std::string& url, const Record& arguments, TextCallback callback, double timeout_sec) {
  send({.url = withQuery(url, urlEncoded(arguments))}, timeout_sec * 1000,
       passingTextTo(std::move(callback)));
}

void HTTP::POST(const std::string& url, const Record& arguments, TextCallback callback, double timeout_sec) {
  POSTBinaryData(url, urlEncoded(arguments), std::move(callback), timeout_sec);
}

void HTTP::POSTBinaryData(const std::string& url, std::string data, TextCallback callback,
                          double timeout_sec) {
  send({.url = url, .method = "POST", .body = std::move(data)}, timeout_sec * 1000,
       passingTextTo(std::move(callback)));
}

void HTTP::GET_JSON(const std::string& url, const Record& arguments,
                    std::function<void(const runtime::RecordPtr&)> callback, double timeout_sec) {
  const auto parseAnswer = [callback = std::move(callback)](const std::optional<std::string>& answer) {
    Record value = runtime::parseOrNull(answer.value_or(""));
    callback(value.is_null() ? nullptr : runtime::share(std::move(value)));
  };
  GET(url, arguments, parseAnswer, timeout_sec);
}

// Describes why a request of `RequestViaJSONP` to the URL has failed.
static Record jsonpFailure(const HttpAnswer& answer, const std::string& url) {
  if (answer.error == timedOut.error) return {{"error", answer.error}};
  if (!url.starts_with("http")) {
    return {{"error", "Unable to load requested URL."}, {"exception", answer.error}};
  }
  const bool hasResponse = answer.status != 0;
  return {{"error", hasResponse ? "IO error." : "Network error."}};
}

// Returns the record in a text such as 0({"a":1}), or null if there is none.
static Record parseJsonp(const std::string& text) {
  const auto open = text.find('('), close = text.rfind(')');
  const bool hasParentheses = open != text.npos && close != text.npos && open < close;
  if (!hasParentheses) return {};
  return runtime::parseOrNull(text.substr(open + 1, close - open - 1));
}

void HTTP::RequestViaJSONP(const std::string& url, double timeout_ms,
                           std::function<void(bool, const Record&)> callback) {
  const std::string address = url + "?callback=" + std::to_string(jsonp_counter_) +
                              "&tm=" + std::to_string(static_cast<long>(timeout_ms));
  jsonp_counter_++;
  const auto parseAnswer = [address, callback = std::move(callback)](const HttpAnswer& answer) {
    if (!answer.error.empty()) return callback(false, jsonpFailure(answer, address));
    if (answer.body.empty()) return callback(false, {{"error", "Empty response"}});
    const Record data = parseJsonp(answer.body);
    if (!data.is_object()) return callback(false, {{"error", "Not a record: " + answer.body.substr(0, 100)}});
    callback(true, data);
  };
  send({.url = address}, timeout_ms, parseAnswer);
}

void HTTP::send(runtime::HttpRequest request, double timeout, AnswerCallback callback) {
  lastRequestId_++;
  const int id = lastRequestId_;
  const auto onAnswer = [this, id](const HttpAnswer& answer) { end(id, answer); };
  const auto onTimeout = [this, id] { end(id, timedOut); };
  runningRequests_[id] = {.callback = std::move(callback),
                          .call = client_.send(std::move(request), onAnswer),
                          .timeout = runtime::DelayedCall(application_.timers, timeout, onTimeout)};
}

void HTTP::end(int id, const HttpAnswer& answer) {
  // At the end, the entry is destroyed. This cancels the timeout, or the request if it has timed out.
  const auto entry = runningRequests_.extract(id);
  if (entry.empty()) return;
  const AnswerCallback& callback = entry.mapped().callback;
  if (callback) callback(answer);
}

}  // namespace net
