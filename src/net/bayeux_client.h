// One session with a Bayeux server: login, an endless chain of polls, messages by channel.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "net/channel_listeners.h"
#include "net/long_polling_transport.h"
#include "net/message_extensions.h"

namespace net {

// Every failure is sent to listeners as a message of its channel, with "successful" false. The session then
// retries by itself, as the server advises, until it is ended.
class BayeuxClient : public std::enable_shared_from_this<BayeuxClient> {
 public:
  // The type of a message, such as "handshake", is appended to the URL, unless the URL has a query or names a
  // file.
  BayeuxClient(runtime::Application& application, runtime::HttpClient& client, std::string url);

  // `onReply` parameters are called with the server's reply to the message, and `props` are added to its
  // fields. Messages that are being sent when the session ends may get no reply.
  using Callback = std::function<void(const runtime::RecordPtr& message)>;

  // Logs in. May be called again after a rejection. If the session is lost later, the client logs in again by
  // itself, and `onReply` is called again. In the reply to such a login, "reestablish" is true.
  void handshake(runtime::Record props, Callback onReply = {});
  // Notifies the server and ends the session. With `sync` the request has no timeout.
  void disconnect(Callback onReply = {}, const runtime::RecordPtr& props = nullptr, bool sync = false);
  // After standby the connection may be dead without an error: a poll would wait for half a minute, and new
  // requests would wait for the previous one. This fails the running requests and reconnects.
  void recoverFromStandby();
  // Skips the delay before the next attempt if the server couldn't be reached.
  void retryNow();
  void leave();  // ends the session at once; no callback is called any more
  bool isDisconnected() const { return status_ == Status::disconnected || status_ == Status::disconnecting; }
  std::string_view getStatus() const;  // such as "handshaking" or "connected"
  const std::string& getClientId() const { return clientId_; }

  // These throw if the session is disconnected. `props` are further fields of the message.
  void publish(const std::string& channel, runtime::Record content, Callback onReply = {},
               const runtime::RecordPtr& props = nullptr);
  // Calls back for each message on the channel. Also subscribes on the server, unless the channel has a
  // listener already.
  [[nodiscard]] Subscription subscribe(const std::string& channel, Callback callback, Callback onReply = {},
                                       const runtime::RecordPtr& props = nullptr);
  // Ends a subscription. Only needed to receive the reply; otherwise destroying the subscription is enough.
  void unsubscribe(const Subscription& subscription, Callback onReply,
                   const runtime::RecordPtr& props = nullptr);

  // Calls `sendMessages`, and sends all that it publishes or subscribes in one request, or in several if
  // there are more than 20 messages. If it throws, the error is logged and the messages are still sent.
  void sendTogether(const std::function<void()>& sendMessages);

  // Channels may end in "/*" (one more segment) or "/**" (any number). "/meta/disconnect" reports every end
  // of the session, whichever side ended it.
  [[nodiscard]] Subscription addListener(const std::string& channel, Callback callback);
  // Removes all listeners and subscriptions without notifying the server.
  void clearListeners() { listeners_.clear(); }
  void clearSubscriptions() { listeners_.clearSubscriptions(); }  // removes only what `subscribe` has added

  // Extensions can read and change every message. "ack" and "sig" are registered by default.
  // `registerExtension` returns false if the name is already used, `unregisterExtension` if it is unknown.
  bool registerExtension(const std::string& name, std::shared_ptr<MessageExtension> extension);
  bool unregisterExtension(const std::string& name);
  bool ackEnabled = true;  // asks the server to resend lost messages

  // The delay before a retry, in milliseconds. It grows with each failure; random jitter then shortens it by
  // up to half.
  int getBackoffPeriod() const { return backoff_; }
  int getBackoffIncrement() const { return backoffIncrement_; }
  void setBackoffIncrement(int milliseconds) { backoffIncrement_ = milliseconds; }
  void setAutoBatch(bool on) { transport_.autoBatch = on; }  // sends all waiting messages in one request

 private:
  struct Advice {
    double timeout = 60000, interval = 0, maxInterval = 0;  // milliseconds
    std::string reconnect;

    void updateFrom(const runtime::Record& advice);
  };
  enum class Status { disconnected, handshaking, connecting, connected, disconnecting };
  using Listener = ChannelListeners::Listener;
  struct NamedExtension {
    std::string name;
    std::shared_ptr<MessageExtension> extension;
  };

  // Sending
  runtime::Record createMessage(const std::string& channel, runtime::Record fields, Callback onReply = {});
  std::string addressFor(const std::string& type) const;
  void send(runtime::Record messages, const std::string& type = "", bool sync = false);
  void sendOrHold(runtime::Record message);
  void sendHeldMessages();
  void expectSession() const;
  void cancelLoginAndReplyTo(const runtime::Record& messageId);
  void sendHandshake();
  void sendConnect();
  double delayWithJitter(int delay);
  void scheduleAttempt(double delay);
  void scheduleHandshake(int delay);
  void scheduleConnect(int delay);

  // Receiving
  void handleAnswer(const LongPollingTransport::Envelope& sent, runtime::Record messages);
  void handleFailure(const LongPollingTransport::Envelope& sent, const runtime::Record& failure);
  void receive(runtime::Record message);
  void handle(const runtime::RecordPtr& message, const std::string& advisedAction);
  void countDownToFirstPoll();
  void handshakeSucceeded(runtime::Record reply);
  void pollOrEnd();
  void handshakeFailed(const runtime::RecordPtr& reply, const std::string& advisedAction);
  void connectSucceeded(const runtime::RecordPtr& reply);
  void connectFailed(const runtime::RecordPtr& reply, const std::string& advisedAction);
  void continuePolling();
  void increaseBackoff();
  void failHeldMessages();
  void end(runtime::RecordPtr reply = nullptr);
  void cancelRequestsAndEnd(runtime::RecordPtr reply = nullptr);  // also cancels a running poll

  // Listeners
  Subscription add(Listener listener);
  void remove(const ChannelListeners::ListenerPtr& listener, Callback onReply = {},
              const runtime::RecordPtr& props = nullptr);
  void callReplyCallback(const runtime::RecordPtr& reply);
  void notify(const std::string& channel, const runtime::RecordPtr& message, bool success = true);

  runtime::Application& application_;
  const std::string url_;
  const bool appendsTypeToUrl_;
  LongPollingTransport transport_;
  const std::shared_ptr<AckExtension> acks_ = std::make_shared<AckExtension>();
  std::vector<NamedExtension> extensions_;

  Status status_ = Status::disconnected;
  std::string clientId_;
  bool lastPollSucceeded_ = false;
  int lastMessageId_ = 0;
  Advice advice_;
  int backoff_ = 0, backoffIncrement_ = 1000;
  std::optional<double> pollsFailSince_;  // when polls began to fail, in `Clock::milliseconds`
  runtime::DelayedCall scheduledStep_;    // the next login or poll, or the session's end
  runtime::RecordPtr handshakeProps_;
  Callback onHandshakeReply_;
  bool wasEstablished_ = false;      // whether a login has succeeded since `handshake`
  int messagesBeforeFirstPoll_ = 0;  // which still have to arrive
  // Whether messages are held back: while a login is pending, and within `sendTogether`
  bool holdsMessages_ = false;
  std::vector<runtime::Record> heldMessages_;
  std::map<std::string, Callback> replyCallbacks_;  // the `onReply` callbacks, by message id
  ChannelListeners listeners_;
};

}  // namespace net
