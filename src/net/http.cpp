#include "net/http.h"

#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/encodings.h"
#include "runtime/text.h"

using runtime::HttpAnswer, runtime::Record;

namespace net {

// Returns the arguments as a query or form, such as "name=Anna&age=7".
static std::string urlEncoded(const Record& arguments) {
  std::vector<std::string> fields;
  for (const auto& [name, value] : arguments.items()) {
    if (value.is_null()) continue;
    const std::string encodedName = runtime::encodeUriComponent(name);
    const std::string encodedValue = runtime::encodeUriComponent(runtime::toText(value));
    fields.push_back(encodedName + "=" + encodedValue);
  }
  return runtime::join(fields, "&");
}

// Returns a callback for answers that passes only their text on.
static auto passingTextTo(HTTP::TextCallback callback) {
  return [callback = std::move(callback)](const HttpAnswer* answer) {
    if (!callback) return;
    std::optional<std::string> text;  // not set after a failure
    const bool hasText = answer && answer->error.empty();
    if (hasText) text = answer->body;
    callback(text);
  };
}

bool HTTP::isEncryptedOrLocal(const std::string& url) {
  const bool isEncrypted = url.starts_with("https://");
  return isEncrypted || runtime::isOnThisMachine(url);
}

// Appends a query such as "name=Anna" to the URL, which may have one already.
static std::string withQuery(const std::string& url, const std::string& query) {
  if (query.empty()) return url;
  const bool hasQuery = url.find('?') != url.npos;
  const char* separator = hasQuery ? "&" : "?";
  return url + separator + query;
}

void HTTP::GET(const std::string& url, const Record& arguments, TextCallback callback, double timeoutSec) {
  const std::string address = withQuery(url, urlEncoded(arguments));
  send({.url = address}, timeoutSec * 1000, passingTextTo(std::move(callback)));
}

void HTTP::POST(const std::string& url, const Record& arguments, TextCallback callback, double timeoutSec) {
  POSTBinaryData(url, urlEncoded(arguments), std::move(callback), timeoutSec);
}

void HTTP::POSTBinaryData(const std::string& url, std::string data, TextCallback callback,
                          double timeoutSec) {
  runtime::HttpRequest request{.url = url, .method = "POST", .body = std::move(data)};
  send(std::move(request), timeoutSec * 1000, passingTextTo(std::move(callback)));
}

void HTTP::GET_JSON(const std::string& url, const Record& arguments,
                    std::function<void(const runtime::RecordPtr&)> callback, double timeoutSec) {
  const auto parseAnswer = [callback = std::move(callback)](const std::optional<std::string>& answer) {
    const std::string json = answer.value_or("");
    Record value = runtime::parseOrNull(json);
    if (value.is_null()) return callback(nullptr);
    callback(runtime::share(std::move(value)));
  };
  GET(url, arguments, parseAnswer, timeoutSec);
}

// Describes why a request of `RequestViaJSONP` to the URL has failed.
static Record jsonpFailure(const HttpAnswer& answer, const std::string& url) {
  const char* error = "Network error.";
  const bool isWebAddress = url.starts_with("http");
  const bool hasResponse = answer.status != 0;  // such as 404
  if (!isWebAddress) {
    error = "Unable to load requested URL.";
  } else if (hasResponse) {
    error = "IO error.";
  }
  return {{"error", error}, {"exception", answer.error}};
}

// Returns the record in a text such as 0({"a":1}), or null if there is none.
static Record parseJsonp(const std::string& text) {
  const auto open = text.find('('), close = text.rfind(')');
  const bool hasParentheses = open != text.npos && close != text.npos && open < close;
  if (!hasParentheses) return {};
  return runtime::parseOrNull(text.substr(open + 1, close - open - 1));
}

void HTTP::RequestViaJSONP(const std::string& url, double timeoutMs,
                           std::function<void(bool, const Record&)> callback) {
  // The server calls the function that `callback` names. Here it is only a number.
  const std::string function = std::to_string(jsonp_counter_);
  jsonp_counter_++;
  const std::string timeout = std::to_string(static_cast<long>(timeoutMs));
  const std::string address = withQuery(url, "callback=" + function + "&tm=" + timeout);

  const auto parseAnswer = [address, callback = std::move(callback)](const HttpAnswer* answer) {
    if (!answer) return callback(false, {{"error", "Timeout"}});
    if (!answer->error.empty()) return callback(false, jsonpFailure(*answer, address));
    if (answer->body.empty()) return callback(false, {{"error", "Empty response"}});
    const Record data = parseJsonp(answer->body);
    if (!data.is_object())
      return callback(false, {{"error", "Not a record: " + answer->body.substr(0, 100)}});
    callback(true, data);
  };
  send({.url = address}, timeoutMs, parseAnswer);
}

void HTTP::send(runtime::HttpRequest request, double timeoutMs, AnswerCallback callback) {
  lastRequestId_++;
  const int id = lastRequestId_;
  const auto onAnswer = [this, id](const HttpAnswer& answer) { end(id, &answer); };
  const auto onTimeout = [this, id] { end(id, /*answer=*/nullptr); };
  runningRequests_[id] = {.callback = std::move(callback),
                          .call = client_.send(std::move(request), onAnswer),
                          .timeout = runtime::DelayedCall(application_.timers, timeoutMs, onTimeout)};
}

// Called when a request is answered or has timed out.
void HTTP::end(int id, const HttpAnswer* answer) {
  // At the end, the entry is destroyed. This cancels the timeout, or the request if it has timed out.
  const auto entry = runningRequests_.extract(id);
  if (entry.empty()) return;
  const AnswerCallback& callback = entry.mapped().callback;
  if (callback) callback(answer);
}

}  // namespace net
