#include "runtime/http_client.h"

#include <curl/curl.h>
#include <strings.h>

#include <array>
#include <string_view>
#include <utility>

#include "runtime/application.h"

namespace runtime {

bool IgnoringCase::operator()(const std::string& a, const std::string& b) const {
  return strcasecmp(a.c_str(), b.c_str()) < 0;
}

// Returns the host of a URL, such as "play.example.org"; "" if the URL is invalid.
static std::string hostOf(const std::string& url) {
  const std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> parts(curl_url(), curl_url_cleanup);
  curl_url_set(parts.get(), CURLUPART_URL, url.c_str(), /*flags=*/0);
  char* text = nullptr;  // stays null if the URL is invalid
  curl_url_get(parts.get(), CURLUPART_HOST, &text, /*flags=*/0);
  std::string host = text ? text : "";
  curl_free(text);
  return host;
}

bool isOnThisMachine(const std::string& url) {
  const std::string host = hostOf(url);
  if (host == "localhost" || host == "[::1]") return true;
  // 127.0.0.1.example.org is a different machine.
  const bool isNumeric = host.find_first_not_of("0123456789.") == host.npos;
  return isNumeric && host.starts_with("127.");
}

// One request and its response. Lives until the network has finished with it.
struct HttpCall::Exchange {
  Exchange(Network& network, std::shared_ptr<void> connections, HttpRequest request,
           std::function<void(HttpAnswer)> answered);
  ~Exchange() {
    curl_easy_cleanup(easy);
    curl_slist_free_all(headers);
  }
  void set(CURLoption option, auto value) { curl_easy_setopt(easy, option, value); }
  void setBody();
  void setHeaders();
  void finish(int result);

  // libcurl calls these with each header line and each part of the body. They return the accepted size. The
  // parameter without a name is always 1.
  static std::size_t takeHeader(const char* text, std::size_t, std::size_t size, Exchange* exchange);
  static std::size_t takeBody(const char* part, std::size_t, std::size_t size, Exchange* exchange);

  Network& network;
  const std::shared_ptr<void> connections;
  const HttpRequest request;
  std::function<void(HttpAnswer)> answered;
  HttpAnswer answer;
  CURL* const easy = curl_easy_init();  // libcurl's handle of this request
  curl_slist* headers = nullptr;
  std::array<char, CURL_ERROR_SIZE> error{};  // libcurl writes its error message here
};

HttpCall::Exchange::Exchange(Network& network, std::shared_ptr<void> connections, HttpRequest request,
                             std::function<void(HttpAnswer)> answered)
    : network(network),
      connections(std::move(connections)),
      request(std::move(request)),
      answered(std::move(answered)) {
  set(CURLOPT_SHARE, this->connections.get());
  set(CURLOPT_URL, this->request.url.c_str());
  set(CURLOPT_PROTOCOLS_STR, "http,https");  // not "file", for example
  set(CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  set(CURLOPT_FOLLOWLOCATION, 1L);  // follows redirects, but at most 10
  set(CURLOPT_MAXREDIRS, 10L);
  set(CURLOPT_QUICK_EXIT, 1L);       // cancelling doesn't wait for a DNS lookup
  set(CURLOPT_ACCEPT_ENCODING, "");  // accepts every compression that libcurl supports
  // The user's proxy, which libcurl finds in variables such as `http_proxy`, can't reach this machine.
  if (isOnThisMachine(this->request.url)) set(CURLOPT_PROXY, "");
  if (this->request.method != "GET") setBody();
  setHeaders();

  set(CURLOPT_HEADERFUNCTION, takeHeader);
  set(CURLOPT_HEADERDATA, this);
  set(CURLOPT_WRITEFUNCTION, takeBody);
  set(CURLOPT_WRITEDATA, this);
  set(CURLOPT_ERRORBUFFER, error.data());
}

// Sets the method and the body, for all methods but GET.
void HttpCall::Exchange::setBody() {
  set(CURLOPT_POSTFIELDS, request.body.data());  // also sets the method to POST
  set(CURLOPT_POSTFIELDSIZE_LARGE, static_cast<curl_off_t>(request.body.size()));
  const bool isPost = request.method == "POST";
  if (!isPost) set(CURLOPT_CUSTOMREQUEST, request.method.c_str());  // such as "PUT"
}

void HttpCall::Exchange::setHeaders() {
  // Disables "Expect: 100-continue", because the request would be delayed if the server ignores it.
  headers = curl_slist_append(headers, "Expect:");
  for (const auto& [name, value] : request.headers) {
    std::string line = name + ": " + value;
    if (value.empty()) line = name + ";";  // libcurl's way to send a header without a value
    // A line break would begin another header.
    std::erase_if(line, [](char character) { return character == '\r' || character == '\n'; });
    headers = curl_slist_append(headers, line.c_str());
  }
  set(CURLOPT_HTTPHEADER, headers);
}

static std::string_view withoutOuterBlanks(std::string_view text) {
  constexpr std::string_view blanks = " \t\r\n";
  const std::size_t first = text.find_first_not_of(blanks);
  if (first == text.npos) return "";
  const std::size_t last = text.find_last_not_of(blanks);
  return text.substr(first, last - first + 1);
}

std::size_t HttpCall::Exchange::takeHeader(const char* text, std::size_t, std::size_t size,
                                           Exchange* exchange) {
  const std::string_view line(text, size);
  HttpHeaders& headers = exchange->answer.headers;
  const bool isNewResponse = line.starts_with("HTTP/");
  if (isNewResponse) headers.clear();  // drops the headers of the redirect before this response

  const std::size_t colon = line.find(':');
  const bool isHeader = colon != line.npos;
  if (isHeader) {  // such as "Content-Type: text/html"
    const std::string_view name = line.substr(0, colon);
    const std::string_view value = withoutOuterBlanks(line.substr(colon + 1));
    headers.emplace(name, value);
  }
  return size;
}

// Called by libcurl with each part of the body. Returns the accepted size.
std::size_t HttpCall::Exchange::takeBody(const char* part, std::size_t, std::size_t size,
                                         Exchange* exchange) {
  std::string& body = exchange->answer.body;
  const std::size_t sizeLeft = exchange->request.maxLength - body.size();
  if (size > sizeLeft) return 0;  // ends the request with CURLE_WRITE_ERROR
  body.append(part, size);
  return size;
}

// Called when the request has ended, with libcurl's result code. Passes the response to the sender.
void HttpCall::Exchange::finish(int result) {
  if (result == CURLE_WRITE_ERROR) {  // see `takeBody`
    answer.error = "the answer is longer than " + std::to_string(request.maxLength) + " bytes";
  } else if (result != CURLE_OK) {
    // Without a connection, the details contain the duration, so repeated failures would have different
    // texts.
    const bool hasDetails = error[0] != '\0' && result != CURLE_COULDNT_CONNECT;
    answer.error = hasDetails ? error.data() : curl_easy_strerror(static_cast<CURLcode>(result));
  }
  const bool hasFailed = !answer.error.empty();
  if (hasFailed) answer.body.clear();  // it may be incomplete

  long status = 0;
  curl_easy_getinfo(easy, CURLINFO_RESPONSE_CODE, &status);
  answer.status = static_cast<int>(status);
  if (answered) answered(std::move(answer));
}

HttpCall& HttpCall::operator=(HttpCall&& other) noexcept {
  if (this != &other) {
    cancel();  // ends the request that this object has held so far
    exchange_ = std::move(other.exchange_);
  }
  return *this;
}

void HttpCall::cancel() {
  const auto exchange = exchange_.lock();  // null if the request has ended
  if (exchange) exchange->network.cancel(exchange->easy);
  exchange_.reset();
}

HttpClient::HttpClient(Application& application) : application_(application) { forgetConnections(); }

void HttpClient::forgetConnections() {
  // Pending requests keep the old connections.
  connections_ = {curl_share_init(), curl_share_cleanup};
  curl_share_setopt(connections_.get(), CURLSHOPT_SHARE, CURL_LOCK_DATA_CONNECT);  // lets requests share them
}

HttpCall HttpClient::send(HttpRequest request, std::function<void(HttpAnswer)> answered) {
  Network& network = application_.network;
  const auto exchange =
      std::make_shared<HttpCall::Exchange>(network, connections_, std::move(request), std::move(answered));
  // Also keeps the exchange, which owns the handle.
  const std::shared_ptr<void> easy(exchange, exchange->easy);
  network.start(easy, [exchange](int result) { exchange->finish(result); });
  HttpCall call;
  call.exchange_ = exchange;
  return call;
}

}  // namespace runtime
