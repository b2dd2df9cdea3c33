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
using HttpHeaders = std::multimap<std::string, std::string, IgnoringCase>;  // equal names keep their order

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

// A pending request, held by its sender. Destroying this cancels the request, and its callback is never
// called.
class HttpCall {
 public:
  HttpCall() = default;
  HttpCall(HttpCall&&) noexcept = default;
  HttpCall& operator=(HttpCall&& other) noexcept;
  ~HttpCall() { cancel(); }

  void cancel();
  void detach() { exchange_.reset(); }  // the request continues, and its callback is still called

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

  // Further requests open new connections. For use after standby, when old connections may be dead without
  // notice.
  void forgetConnections();

 private:
  Application& application_;
  std::shared_ptr<void> connections_;  // kept open for further requests
};

}  // namespace runtime
