// Plain requests to web servers. Each callback is called exactly once, even after a failure or a timeout.
#pragma once

#include <functional>
#include <map>
#include <optional>
#include <string>

#include "runtime/http_client.h"
#include "runtime/record.h"
#include "runtime/timer.h"

namespace net {

class HTTP {
 public:
  HTTP(runtime::Application& application, runtime::HttpClient& client)
      : application_(application), client_(client) {}

  // Whether nobody else can read what is sent to this URL
  static bool isEncryptedOrLocal(const std::string& url);

  // Called with the answer's text, which isn't set after a failure.
  using TextCallback = std::function<void(const std::optional<std::string>& answer)>;
  // Arguments go into the query, or are posted as a form; those that are null are left out. The callback may
  // be empty.
  void GET(const std::string& url, const runtime::Record& arguments, TextCallback callback,
           double timeoutSec = 15);
  void POST(const std::string& url, const runtime::Record& arguments, TextCallback callback = {},
            double timeoutSec = 15);
  void POSTBinaryData(const std::string& url, std::string data, TextCallback callback = {},
                      double timeoutSec = 15);
  // Calls back with the answer's JSON, or with null after a failure.
  void GET_JSON(const std::string& url, const runtime::Record& arguments,
                std::function<void(const runtime::RecordPtr& answer)> callback, double timeoutSec = 15);
  // For servers that wrap their answer in a function call, such as 0({"a":1}). The server also gets the
  // timeout. After a failure `data` is {"error": text}.
  void RequestViaJSONP(const std::string& url, double timeoutMs,
                       std::function<void(bool success, const runtime::Record& data)> callback);

 private:
  using AnswerCallback = std::function<void(const runtime::HttpAnswer*)>;  // null after a timeout
  void send(runtime::HttpRequest request, double timeoutMs, AnswerCallback callback);
  void end(int id, const runtime::HttpAnswer* answer);

  struct Running {
    AnswerCallback callback;
    runtime::HttpCall call;
    runtime::DelayedCall timeout;
  };

  runtime::Application& application_;
  runtime::HttpClient& client_;
  std::map<int, Running> runningRequests_;
  int lastRequestId_ = 0, jsonp_counter_ = 0;
};

}  // namespace net
