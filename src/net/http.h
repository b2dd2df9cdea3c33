// Plain requests to web servers. Each ends once: with its answer, or with none after a failure or a time-out.
#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <vector>

#include "runtime/record.h"

namespace runtime {
class Application;
class HttpClient;
}  // namespace runtime

namespace net {

class HTTP {
 public:
  HTTP(runtime::Application& application, runtime::HttpClient& client);

  // The answer's JSON, or none. Arguments that are null stay out of the query.
  void GET_JSON(const std::string& url, const runtime::Record& arguments,
                std::function<void(const runtime::RecordPtr& answer)> callback, double timeout_sec = 15);
  // Nobody hears how it ended.
  void POSTBinaryData(const std::string& url, std::vector<std::uint8_t> data, double timeout_sec = 15);
  // For servers that wrap their answer into a call, as in 0({"a":1}). A failure gives {"error": text}.
  void RequestViaJSONP(const std::string& url, double timeout_ms,
                       std::function<void(bool success, const runtime::Record& data)> callback);

 private:
  runtime::Application& application_;
  runtime::HttpClient& client_;
  int jsonp_counter_ = 0;
};

}  // namespace net
