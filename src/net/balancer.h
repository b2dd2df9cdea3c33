// The service that distributes players among the game servers.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "runtime/record.h"
#include "runtime/timer.h"

namespace runtime {
class Application;
}

namespace net {

class HTTP;

// Asks the balancer for a server, again and again until it names one. Destroying this object ends the search.
class Balancer {
 public:
  using ServerCallback = std::function<void(const std::string& node)>;  // `node` is the server's address

  Balancer(runtime::Application& application, HTTP& http, std::string url, ServerCallback onServerFound);

 private:
  void tryRequestNodeURL();
  void handleAnswer(const runtime::Record& answer);

  runtime::Application& application_;
  HTTP& http_;
  const std::string url_;
  const ServerCallback onServerFound_;
  runtime::DelayedCall retry_;
  std::shared_ptr<void> alive_;  // expires with this object, which a request may outlive
};

}  // namespace net
