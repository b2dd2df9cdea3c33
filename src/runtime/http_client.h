// Requests over HTTP and HTTPS. Redirects are followed, certificates checked, no cookies kept.
#pragma once

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <string>

namespace runtime {

class Application;

struct IgnoringCase {
  bool operator()(const std::string& a, const std::string& b) const;
};
using HttpHeaders = std::multimap<std::string, std::string, IgnoringCase>;  // equal names in their order

struct HttpRequest {
  std::string url;
  std::string method = "GET";
  HttpHeaders headers = {};
  std::string body = {};             // goes out as a form's unless a header "Content-Type" says otherwise
  std::size_t maxLength = 16 << 20;  // a longer answer fails
};

struct HttpAnswer {
  std::string error;  // why there is no answer; otherwise "", whatever the status
  int status = 0;
  HttpHeaders headers;
  std::string body;
};

// Whoever sent a request keeps this; its end cancels the request, and nothing is heard any more.
class HttpCall {
 public:
  HttpCall() = default;
  HttpCall(HttpCall&&) noexcept = default;
  HttpCall& operator=(HttpCall&& other) noexcept;
  ~HttpCall() { cancel(); }

  void cancel();
  void detach() { exchange_.reset(); }  // the request goes on, and its answer is still told

 private:
  friend class HttpClient;
  struct Exchange;
  std::weak_ptr<Exchange> exchange_;
};

class HttpClient {
 public:
  explicit HttpClient(Application& application);

  // The answer, or what went wrong, comes once and never inside this call.
  [[nodiscard]] HttpCall send(HttpRequest request, std::function<void(HttpAnswer answer)> answered = {});

  // Further requests open new connections. After a sleep the old ones may be gone without a word.
  void forgetConnections();

 private:
  Application& application_;
  std::shared_ptr<void> connections_;  // that stay open for the next request
};

}  // namespace runtime
