#include "net/balancer.h"

#include <nlohmann/json.hpp>

#include "net/http.h"
#include "runtime/application.h"

namespace net {

Balancer::Balancer(runtime::Application& application, HTTP& http, std::string url,
                   ServerCallback onServerFound)
    : application_(application),
      http_(http),
      url_(std::move(url)),
      onServerFound_(std::move(onServerFound)),
      alive_(std::make_shared<char>()) {
  tryRequestNodeURL();
}

void Balancer::tryRequestNodeURL() {
  constexpr double timeout = 2000;  // milliseconds
  const auto onAnswer = [this, alive = std::weak_ptr(alive_)](bool success, const runtime::Record& answer) {
    if (alive.expired()) return;
    // After a failure, the answer only describes the error.
    handleAnswer(success ? runtime::toText(runtime::member(answer, "node_url")) : "");
  };
  http_.RequestViaJSONP(url_, timeout, onAnswer);
}

// `node` is empty if the balancer hasn't named a server.
void Balancer::handleAnswer(const std::string& node) {
  if (HTTP::isEncryptedOrLocal(node)) return onServerFound_(node);

  if (node.empty()) {
    application_.log.once(url_ + " doesn't answer; the login waits for it");
  } else {
    application_.log.once(url_ + " names a server without https: " + node);
  }
  constexpr double pause = 2000;  // milliseconds
  retry_ = runtime::DelayedCall(application_.timers, pause, [this] { tryRequestNodeURL(); });
}

}  // namespace net
