// The lobby's connection to its game server, for requests, pushes and channels. Each login creates a new
// connection.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/balancer.h"
#include "net/bayeux_client.h"
#include "net/pending_requests.h"
#include "runtime/signal.h"

namespace net {

// Who logs in, and where
struct BayeuxServerConfig {
  std::string BALANCER_URL;     // address of the service that returns the server to use
  std::string NODE_URL;         // address of the server itself; if set, the balancer isn't asked
  std::string SERVER_PROTOCOL;  // the first part of the server's paths, such as "pavlyte_release"
  std::string LOGIN_PLATFORM_ID;
  std::optional<std::string> NATIVE_PLATFORM_ID;
  bool STAGING_APP = false;
  std::string VIEWER_ID;
  runtime::RecordPtr AUTH_DATA;
  std::optional<std::string> TRAFFIC_MARK, REFERRER_UID;
  std::string LANG_CODE, APP_VERSION;
};

class BayeuxServerBackend {
 public:
  BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client, HTTP& http,
                      BayeuxServerConfig config);
  ~BayeuxServerBackend();

  // onReconnected is called with false for the first connection and with true for later ones.
  // onHandshakeError is called with the server's reason for rejecting the login; if it returns true, the
  // login is retried at once.
  void start(std::function<void(bool again)> onReconnected,
             std::function<bool(const std::string& error)> onHandshakeError);
  void recoverFromStandby();  // reconnects, since the connection may be dead without an error
  void retryNow();            // skips the delay before the next attempt to connect
  void stop();                // disconnects for good; pending callbacks are never called

  // Identifies the server, since different ones may have the same address. "" before the login, and if the
  // server is too old to send it.
  const std::string& serverId() const { return serverId_; }

  // Sends the request `cmd` with these parameters. The callback may be empty.
  SentRequest enqueueRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback = {});

  // Messages that the server sends without a request (pushes). "__cmd" says what happened. An answer that
  // ends the session is reported as "server.error".
  runtime::Signal<const runtime::Record&> notifications;

  // Sends data to a channel, such as "/arena/command". The callback gets the channel's answer.
  SentRequest serverPublish(const std::string& channel, runtime::Record data, AnswerCallback callback = {});
  // Calls back for each message on the channel, until the result is destroyed. After a new login all
  // subscriptions are lost, so subscribe again whenever `reconnections` is sent.
  [[nodiscard]] Subscription subscribeChannel(const std::string& channel,
                                              std::function<void(const runtime::Record& data)> callback);
  runtime::Signal<> reconnections;  // sent after each connection but the first
  // Calls `sendMessages`, and sends all that it publishes in one request, or in several if there are more
  // than 20 messages.
  void sendTogether(const std::function<void()>& sendMessages);

  // Returns whether the player is in a battle, which is sent with each poll. Has to be set before `start`.
  std::function<bool()> askIfFighting;

 private:
  enum class Status {
    connecting,  // until the first successful poll
    connected,
    lost,  // from a failed poll until the next successful one
    ended  // for good
  };

  // Connecting
  void initBayeux(const std::string& node);
  void tryHandshake();
  void handleHandshakeReply(const runtime::Record& reply);
  void rememberServer(const std::string& id);
  void retryHandshake(double delay);
  void handlePollReply(const runtime::Record& reply);
  void handleConnected();
  void handleConnectionLoss();
  void disconnectForGood();

  // Requests, answers and pushes
  BayeuxClient* sessionForSending() const;
  void handleMessage(const runtime::RecordPtr& message);
  void handleAnswer(const runtime::RecordPtr& answer);
  void handlePush(const runtime::Record& push);
  void report(const runtime::Record& push, bool endsSession);

  runtime::Application& application_;
  runtime::HttpClient& client_;
  HTTP& http_;
  const BayeuxServerConfig config_;
  std::function<void(bool)> onReconnected_;
  std::function<bool(const std::string&)> onHandshakeError_;
  std::optional<Balancer> balancer_;      // not set if the server is known
  std::shared_ptr<BayeuxClient> bayeux_;  // null until a server is found
  std::vector<Subscription> sessionListeners_;
  runtime::DelayedCall loginRetry_;
  Status status_ = Status::connecting;
  std::string serverId_;
  int nextRequestId_ = 0;
  PendingRequests pendingRequests_;
  std::shared_ptr<void> alive_;  // expires with this object, which callbacks may destroy
};

}  // namespace net
