#include "runtime/http_client.h"

#include <curl/curl.h>
#include <strings.h>

#include <algorithm>
#include <array>
#include <string_view>
#include <utility>

#include "runtime/application.h"

namespace runtime {

bool IgnoringCase::operator()(const std::string& a, const std::string& b) const {
  return strcasecmp(a.c_str(), b.c_str()) < 0;
}

// One request and its response. Lives until the network has finished with it.
struct HttpCall::Exchange {
  Exchange(Network& network, std::shared_ptr<void> connections, HttpRequest asked,
           std::function<void(HttpAnswer)> answered);
  ~Exchange() {
    curl_easy_cleanup(easy);
    curl_slist_free_all(headers);
  }
  void end(int result);

  static std::size_t takeHeader(const char* line, std::size_t, std::size_t size, Exchange* exchange);
  static std::size_t takeBody(const char* part, std::size_t, std::size_t size, Exchange* exchange);

  Network& network;
  const std::shared_ptr<void> connections;
  const HttpRequest request;
  std::function<void(HttpAnswer)> answered;
  HttpAnswer answer;
  CURL* const easy = curl_easy_init();
  curl_slist* headers = nullptr;
  std::array<char, CURL_ERROR_SIZE> error{};
};

HttpCall::Exchange::Exchange(Network& network, std::shared_ptr<void> connections, HttpRequest asked,
                             std::function<void(HttpAnswer)> answered)
    : network(network),
      connections(std::move(connections)),
      request(std::move(asked)),
      answered(std::move(answered)) {
  const auto set = [this](CURLoption option, auto value) { curl_easy_setopt(easy, option, value); };
  set(CURLOPT_SHARE, this->connections.get());
  set(CURLOPT_URL, request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  set(CURLOPT_FOLLOWLOCATION, 1L);
  set(CURLOPT_MAXREDIRS, 10L);
  set(CURLOPT_QUICK_EXIT, 1L);       // cancelling doesn't wait for a DNS lookup
  set(CURLOPT_ACCEPT_ENCODING, "");  // accepts every compression that libcurl supports
  if (request.method != "GET") {
    set(CURLOPT_POSTFIELDS, request.body.data());
    set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
    if (request.method != "POST") set(CURLOPT_CUSTOMREQUEST, request.method.c_str());
  }
  // Disables "Expect: 100-continue", because the request would be delayed if the server ignores it.
  headers = curl_slist_append(headers, "Expect:");
  for (const auto& [name, value] : request.headers) {
    std::string line = name + (value.empty() ? ";" : ": " + value);
    std::erase_if(line, [](char character) { return character == '\r' || character == '\n'; });
    headers = curl_slist_append(headers, line.c_str());
  }
  set(CURLOPT_HTTPHEADER, headers);
  set(CURLOPT_HEADERFUNCTION, takeHeader);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_WRITEFUNCTION, takeBody);
  set(CURLOPT_WRITEDATA, this);
  set(CURLOPT_ERRORBUFFER, error.data());
}

std::size_t HttpCall::Exchange::takeHeader(const char* text, std::size_t, std::size_t size,
                                           Exchange* exchange) {
  const std::string_view line(text, size), blank = " \t\r\n";
  HttpHeaders& headers = exchange->answer.headers;
  if (line.starts_with("HTTP/")) headers.clear();  // drops the headers of the redirect before this response
  const auto colon = line.find(':');
  if (colon != line.npos) {
    const auto start = std::min(line.find_first_not_of(blank, colon + 1), size);
    const auto end = line.find_last_not_of(blank) + 1;
    headers.emplace(line.substr(0, colon), line.substr(start, std::max(start, end) - start));
  }
  return size;
}

std::size_t HttpCall::Exchange::takeBody(const char* part, std::size_t, std::size_t size,
                                         Exchange* exchange) {
  std::string& body = exchange->answer.body;
  if (size > exchange->request.maxLength - body.size()) return 0;
  body.append(part, size);
  return size;
}

void HttpCall::Exchange::end(int result) {
  if (result == CURLE_WRITE_ERROR) {
    answer.error = "the answer is longer than " + std::to_string(request.maxLength) + " bytes";
  } else if (result != CURLE_OK) {
    answer.error = error[0] ? error.data() : curl_easy_strerror(static_cast<CURLcode>(result));
  }
  if (!answer.error.empty()) answer.body.clear();
  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  answer.status = static_cast<int>(status);
  if (answered) answered(std::move(answer));
}

HttpCall& HttpCall::operator=(HttpCall&& other) noexcept {
  if (this != &other) {
    cancel();
    exchange_ = std::move(other.exchange_);
  }
  return *this;
}

void HttpCall::cancel() {
  if (const auto exchange = exchange_.lock()) exchange->network.cancel(exchange->easy);
  exchange_.reset();
}

HttpClient::HttpClient(Application& application) : application_(application) { forgetConnections(); }

void HttpClient::forgetConnections() {
  connections_ = {curl_share_init(), curl_share_cleanup};
  curl_share_setopt(connections_.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_CONNECT);
}

HttpCall HttpClient::send(HttpRequest request, std::function<void(HttpAnswer)> answered) {
  Network& network = application_.network;
  const auto exchange =
      std::make_shared<HttpCall::Exchange>(network, connections_, std::move(request), std::move(answered));
  network.start(exchange->easy, [exchange](int result) { exchange->end(result); });
  HttpCall call;
  call.exchange_ = exchange;
  return call;
}

}  // namespace runtime
