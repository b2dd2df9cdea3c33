// The lobby's one connection to its game server: requests and their answers, pushes, channels. Each login has
// one of its own.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "runtime/record.h"
#include "runtime/signal.h"

namespace runtime {
class Application;
class HttpClient;
}  // namespace runtime

namespace net {

class HTTP;

// Who logs in, and where
struct BayeuxServerConfig {
  std::string BALANCER_URL;     // names the server to take
  std::string SERVER_PROTOCOL;  // "pavlyte_release"
  std::string LOGIN_PLATFORM_ID;
  std::optional<std::string> NATIVE_PLATFORM_ID;
  bool STAGING_APP = false;
  std::string VIEWER_ID;
  runtime::RecordPtr AUTH_DATA;
  std::optional<std::string> TRAFFIC_MARK;
  std::string LANG_CODE, APP_VERSION;
};

// Hears the answer, once. None: there won't be one, because the server refused or the connection broke.
using Answer = std::function<void(const runtime::RecordPtr& answer)>;

// What a sender keeps of a request, if it wants to. Its end changes nothing.
class SentRequest {
 public:
  SentRequest() = default;  // one that wasn't sent
  SentRequest(bool sent, std::weak_ptr<Answer> answer) : sent_(sent), answer_(std::move(answer)) {}

  // A request that couldn't be sent may still hear "none" when the connection ends: withdraw it before you
  // try again.
  bool sent() const { return sent_; }
  void withdraw();  // its call-back is never called

 private:
  bool sent_ = false;
  std::weak_ptr<Answer> answer_;
};

using Subscription = std::shared_ptr<void>;  // its end unsubscribes

class BayeuxServerBackend {
 public:
  BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client, HTTP& http,
                      BayeuxServerConfig config);
  ~BayeuxServerBackend();

  // on_reconnected hears false when the connection stands for the first time, true whenever it stands again.
  // on_handshake_error hears why the server refuses the login; true: try again at once.
  void start(std::function<void(bool again)> on_reconnected,
             std::function<bool(const std::string& error)> on_handshake_error);
  void stop();  // for good; nobody who waits hears anything

  // Requests. The call-back may be missing.
  SentRequest enqueueRequest(const std::string& cmd, runtime::Record params, Answer callback = {});

  // Pushes: records whose "__cmd" says what happened. An answer that ends the session comes as
  // "server.error".
  runtime::Signal<const runtime::Record&> notifications;

  // Channels. A new login on the server's side loses all subscriptions: subscribe again on reconnections.
  SentRequest serverPublish(const std::string& channel, runtime::Record data, Answer callback = {});
  [[nodiscard]] Subscription subscribeChannel(const std::string& channel,
                                              std::function<void(const runtime::Record& data)> callback);
  runtime::Signal<> reconnections;  // not the first connection

  BayeuxServerConfig config;  // read anew at each login on the server's side
};

}  // namespace net
