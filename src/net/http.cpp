#include "net/http.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "runtime/application.h"
#include "runtime/bytes.h"
#include "runtime/text.h"

using runtime::HttpAnswer, runtime::Record;

namespace net {

static const HttpAnswer timedOut{.error = "Timeout", .headers = {}, .body = {}};

static std::string formOf(const Record& arguments) {
  std::vector<std::string> fields;
  for (const auto& [name, value] : arguments.items()) {
    if (value.is_null()) continue;
    fields.push_back(runtime::encodeUriComponent(name) + "=" +
                     runtime::encodeUriComponent(runtime::toText(value)));
  }
  return runtime::join(fields, "&");
}

static auto textOf(HTTP::TextCallback callback) {
  return [callback = std::move(callback)](const HttpAnswer& answer) {
    if (callback) callback(answer.error.empty() ? std::optional(answer.body) : std::nullopt);
  };
}

bool HTTP::isEncryptedOrLocal(std::string_view url) {
  constexpr std::string_view here[] = {"http://127.0.0.1", "http://localhost", "http://[::1]"};
  const auto names = [&](std::string_view host) {
    if (!url.starts_with(host)) return false;
    std::size_t end = host.size();
    // Only digits belong to the port: in "http://127.0.0.1:80@example.org", the host is example.org.
    if (url.substr(end).starts_with(':')) end = url.find_first_not_of("0123456789", end + 1);
    return end >= url.size() || url[end] == '/';
  };
  return url.starts_with("https://") || std::ranges::any_of(here, names);
}

void HTTP::GET(const std::string& url, const Record& arguments, TextCallback callback, double timeout_sec) {
  const std::string query = formOf(arguments);
  const char* const separator = query.empty() ? "" : url.find('?') == url.npos ? "?" : "&";
  send({.url = url + separator + query}, timeout_sec * 1000, textOf(std::move(callback)));
}

void HTTP::POST(const std::string& url, const Record& arguments, TextCallback callback, double timeout_sec) {
  POSTBinaryData(url, formOf(arguments), std::move(callback), timeout_sec);
}

void HTTP::POSTBinaryData(const std::string& url, std::string data, TextCallback callback,
                          double timeout_sec) {
  send({.url = url, .method = "POST", .body = std::move(data)}, timeout_sec * 1000,
       textOf(std::move(callback)));
}

void HTTP::GET_JSON(const std::string& url, const Record& arguments,
                    std::function<void(const runtime::RecordPtr&)> callback, double timeout_sec) {
  const auto read = [callback = std::move(callback)](const std::optional<std::string>& answer) {
    Record value = runtime::parseOrNull(answer.value_or(""));
    callback(value.is_null() ? nullptr : runtime::share(std::move(value)));
  };
  GET(url, arguments, read, timeout_sec);
}

void HTTP::RequestViaJSONP(const std::string& url, double timeout_ms,
                           std::function<void(bool, const Record&)> callback) {
  const std::string address = url + "?callback=" + std::to_string(jsonp_counter_++) +
                              "&tm=" + std::to_string(static_cast<long>(timeout_ms));
  send({.url = address}, timeout_ms, [address, callback = std::move(callback)](const HttpAnswer& answer) {
    if (answer.error == timedOut.error) return callback(false, {{"error", answer.error}});
    if (!answer.error.empty() && !address.starts_with("http")) {
      return callback(false, {{"error", "Unable to load requested URL."}, {"exception", answer.error}});
    }
    if (!answer.error.empty()) {
      return callback(false, {{"error", answer.status == 0 ? "Network error." : "IO error."}});
    }
    if (answer.body.empty()) return callback(false, {{"error", "Empty response"}});
    const auto begin = answer.body.find('('), end = answer.body.rfind(')');
    Record data;
    if (begin != std::string::npos && end != std::string::npos && begin < end) {
      data = runtime::parseOrNull(answer.body.substr(begin + 1, end - begin - 1));
    }
    if (!data.is_object()) return callback(false, {{"error", "Not a record: " + answer.body.substr(0, 100)}});
    callback(true, data);
  });
}

void HTTP::send(runtime::HttpRequest request, double timeout, AnswerCallback answered) {
  const int id = ++requests_;
  running_[id] = {std::move(answered),
                  client_.send(std::move(request), [this, id](const HttpAnswer& answer) { end(id, answer); }),
                  runtime::DelayedCall(application_.timers, timeout, [this, id] { end(id, timedOut); })};
}

void HTTP::end(int id, const HttpAnswer& answer) {
  const auto ended = running_.extract(id);
  if (ended && ended.mapped().callback) ended.mapped().callback(answer);
}

}  // namespace net
