#include "net/balancer.h"

#include <nlohmann/json.hpp>

#include "net/http.h"
#include "runtime/application.h"

using runtime::member, runtime::Record;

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
  const auto onAnswer = [this, alive = std::weak_ptr(alive_)](bool /*success*/, const Record& answer) {
    if (!alive.expired()) handleAnswer(answer);
  };
  http_.RequestViaJSONP(url_, timeout, onAnswer);
}

// Returns why the balancer hasn't answered, such as "SSL certificate problem: certificate has expired".
static std::string reasonOf(const Record& failure) {
  const Record& details = member(failure, "exception");  // null after a timeout, for example
  return runtime::toText(details.is_null() ? member(failure, "error") : details);
}

// After a failure, the answer only describes the error.
void Balancer::handleAnswer(const Record& answer) {
  const std::string node = runtime::toText(member(answer, "node_url"));
  if (HTTP::isEncryptedOrLocal(node)) return onServerFound_(node);

  if (node.empty()) {
    application_.log.once(url_ + " doesn't answer: " + reasonOf(answer) + "; the login waits for it");
  } else {
    application_.log.once(url_ + " names a server without https: " + node);
  }
  constexpr double pause = 2000;  // milliseconds
  retry_ = runtime::DelayedCall(application_.timers, pause, [this] { tryRequestNodeURL(); });
}

}  // namespace net
