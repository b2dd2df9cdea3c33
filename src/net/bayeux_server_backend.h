// The lobby's connection to its game server, for requests, pushes and channels. Each login creates a new
// connection.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/bayeux_client.h"
#include "runtime/signal.h"

namespace net {

class HTTP;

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

// Called once: with the answer, or with null if there won't be one. In that case the server has rejected the
// request or was busy, or the connection was lost.
using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

// A handle to a request, for senders that want to ignore its answer or to know why it failed. Destroying the
// handle has no effect on the request.
class SentRequest {
 public:
  struct State {
    AnswerCallback callback;
    bool rejected = false;
  };
  SentRequest() = default;  // a request that wasn't sent
  SentRequest(bool sent, std::weak_ptr<State> state) : sent_(sent), state_(std::move(state)) {}

  // Whether the request was sent. Even if it wasn't, its callback may be called with null when the connection
  // ends, so call `ignoreAnswer` before you retry.
  bool sent() const { return sent_; }
  // For callbacks that are called with null: returns true if the server has rejected the request, and false
  // if it was busy or the connection was lost.
  bool wasRejected() const;
  void ignoreAnswer();  // makes sure that the callback is never called

 private:
  bool sent_ = false;
  std::weak_ptr<State> state_;  // freed after the callback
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

  BayeuxServerConfig config;  // read again at each login
  // Returns whether the player is in a battle, which is sent with each poll. Has to be set before `start`.
  std::function<bool()> askIfFighting;

 private:
  struct PendingRequest {
    std::string channel;
    int callbackId;  // the answer contains the same number; not used for messages to other channels
    std::shared_ptr<SentRequest::State> state;
  };

  // Connecting
  void tryRequestNodeURL();
  void initBayeux(const std::string& node);
  void tryHandshake();
  void handleHandshakeReply(const runtime::Record& reply);
  void retryHandshake(double delay);
  void handleConnected();
  void handleFirstConnection();
  void handleReconnection();
  void handleConnectionLoss();

  // Requests and answers
  bool canSend() const;
  SentRequest publish(const std::string& channel, runtime::Record data, int callbackId,
                      AnswerCallback callback);
  void handleMessage(const runtime::RecordPtr& message);
  void handleAnswer(const runtime::RecordPtr& answer);
  void handlePush(const runtime::Record& data);
  void handleFatalError(const runtime::Record& answer);
  void answerFirst(const std::function<bool(const PendingRequest&)>& isAnswered,
                   const runtime::RecordPtr& answer, bool rejected = false);
  void answerWithNull(const std::shared_ptr<SentRequest::State>& state);
  void answerAllWithNull();
  void disconnectForGood();

  runtime::Application& application_;
  runtime::HttpClient& client_;
  HTTP& http_;
  std::function<void(bool)> on_reconnected_;
  std::function<bool(const std::string&)> on_handshake_error_;
  std::shared_ptr<BayeuxClient> bayeux_;  // null until a server is found
  std::vector<Subscription> sessionListeners_;
  Subscription messageListener_;
  runtime::DelayedCall retry_;
  bool isLoggedIn_ = false;
  bool hasBeenConnected_ = false;
  bool isConnectionLost_ = false;  // only after the first connection
  bool isDisconnectedForGood_ = false;
  int nextCallbackId_ = 0;
  std::vector<PendingRequest> pendingRequests_;
  std::shared_ptr<void> alive_;  // expires with this object, which callbacks may destroy
};

}  // namespace net
