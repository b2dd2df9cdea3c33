#include "net/http.h"

#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/bytes.h"

using runtime::HttpAnswer, runtime::Record;

namespace net {

static const HttpAnswer timedOut{.error = "Timeout", .headers = {}, .body = {}};

void HTTP::GET_JSON(const std::string& url, const Record& arguments,
                    std::function<void(const runtime::RecordPtr&)> callback, double timeout_sec) {
  std::string address = url;
  char separator = url.find('?') == std::string::npos ? '?' : '&';
  for (const auto& [name, value] : arguments.items()) {
    if (value.is_null()) continue;
    address += separator + runtime::encodeUriComponent(name) + "=" +
               runtime::encodeUriComponent(runtime::toText(value));
    separator = '&';
  }
  send({.url = address}, timeout_sec * 1000, [callback = std::move(callback)](const HttpAnswer& answer) {
    Record value = Record::parse(answer.body, nullptr, false);
    callback(!answer.error.empty() || value.is_discarded() ? nullptr : runtime::share(std::move(value)));
  });
}

void HTTP::POSTBinaryData(const std::string& url, std::string data, double timeout_sec) {
  send({.url = url, .method = "POST", .body = std::move(data)}, timeout_sec * 1000, {});
}

void HTTP::RequestViaJSONP(const std::string& url, double timeout_ms,
                           std::function<void(bool, const Record&)> callback) {
  const std::string address = url + "?callback=" + std::to_string(jsonp_counter_++) +
                              "&tm=" + std::to_string(static_cast<long>(timeout_ms));
  send({.url = address}, timeout_ms, [callback = std::move(callback)](const HttpAnswer& answer) {
    if (!answer.error.empty()) {
      return callback(false, {{"error", answer.error == timedOut.error ? answer.error : "IO error."}});
    }
    if (answer.body.empty()) return callback(false, {{"error", "Empty response"}});
    const auto begin = answer.body.find('('), end = answer.body.rfind(')');
    Record data;
    if (begin != std::string::npos && end != std::string::npos && begin < end) {
      data = Record::parse(answer.body.substr(begin + 1, end - begin - 1), nullptr, false);
    }
    if (!data.is_object()) return callback(false, {{"error", "Not a record: " + answer.body.substr(0, 100)}});
    callback(true, data);
  });
}

void HTTP::send(runtime::HttpRequest request, double timeout, Answered answered) {
  const int id = ++requests_;
  running_[id] = {std::move(answered),
                  client_.send(std::move(request), [this, id](const HttpAnswer& answer) { end(id, answer); }),
                  runtime::DelayedCall(application_.timers, timeout, [this, id] { end(id, timedOut); })};
}

void HTTP::end(int id, const HttpAnswer& answer) {
  const auto ended = running_.extract(id);
  if (ended && ended.mapped().answered) ended.mapped().answered(answer);
}

}  // namespace net
