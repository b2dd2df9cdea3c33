// Sends HTTP and HTTPS requests. Follows redirects, checks certificates, keeps no cookies.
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
// Headers with the same name keep their order.
using HttpHeaders = std::multimap<std::string, std::string, IgnoringCase>;

struct HttpRequest {
  std::string url;
  std::string method = "GET";
  HttpHeaders headers = {};
  std::string body = {};             // sent as form data unless there is a "Content-Type" header
  std::size_t maxLength = 16 << 20;  // bytes; a longer response is an error
};

struct HttpAnswer {
  std::string error;  // why there is no response; "" if there is one, whatever its status
  int status = 0;
  HttpHeaders headers;
  std::string body;
};

// Whether the URL's host is this machine, such as "http://localhost:7780"
bool isOnThisMachine(const std::string& url);

// A pending request, held by its sender. Destroying this cancels the request, and its callback is never
// called.
class HttpCall {
 public:
  HttpCall() = default;
  HttpCall(HttpCall&&) noexcept = default;
  HttpCall& operator=(HttpCall&& other) noexcept;
  ~HttpCall() { cancel(); }

  void cancel();
  // Lets the request continue without this object. Its callback is still called.
  void detach() { exchange_.reset(); }

 private:
  friend class HttpClient;
  struct Exchange;
  std::weak_ptr<Exchange> exchange_;
};

class HttpClient {
 public:
  explicit HttpClient(Application& application);

  // Calls `answered` exactly once with the response or an error, never before this function returns.
  [[nodiscard]] HttpCall send(HttpRequest request, std::function<void(HttpAnswer answer)> answered = {});

  // Makes further requests open new connections. Call this after standby, when the old connections may have
  // been closed without notice.
  void forgetConnections();

 private:
  Application& application_;
  std::shared_ptr<void> connections_;  // kept open for further requests
};

}  // namespace runtime
