// One session with a Bayeux server: login, an endless chain of polls, messages by channel.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "net/long_polling_transport.h"
#include "net/message_extensions.h"

namespace net {

using Subscription = std::shared_ptr<void>;  // whoever listens keeps it; its end ends the listening

// Whatever fails is told to listeners as a message of its channel with "successful" false. The session then
// tries again by itself, as the server advises, until it is told to end.
class BayeuxClient : public std::enable_shared_from_this<BayeuxClient> {
 public:
  // The type of a message is added to the address, unless that has a query or names a file.
  BayeuxClient(runtime::Application& application, runtime::HttpClient& client, std::string url);

  // Whoever sends something may hear the reply to it, and add fields of his own. What is taken back at the
  // end of the session has no reply.
  using Callback = std::function<void(const runtime::RecordPtr& message)>;

  // Also anew, after a refusal. A successful reply says in "reestablish" whether it isn't the first.
  void handshake(runtime::Record props, Callback replied = {});
  // With sync it may take any time.
  void disconnect(Callback replied = {}, const runtime::RecordPtr& props = nullptr, bool sync = false);
  // After a sleep the line may be gone without a word. A poll would wait on it for half a minute, and what
  // the player does behind whatever was sent last.
  void recoverFromStandby();
  void retryNow();  // somebody waits: ends the pause before the next attempt, if the line was to blame
  void leave();     // for whoever goes away: at once, and nobody hears anything more
  bool isDisconnected() const { return status_ == Status::disconnected || status_ == Status::disconnecting; }
  std::string_view getStatus() const;  // "handshaking", "connected"
  const std::string& getClientId() const { return clientId_; }

  // These throw when disconnected.
  void publish(const std::string& channel, runtime::Record content, Callback replied = {},
               const runtime::RecordPtr& props = nullptr);
  // Asks the server too, unless somebody listens there already.
  [[nodiscard]] Subscription subscribe(const std::string& channel, Callback callback, Callback replied = {},
                                       const runtime::RecordPtr& props = nullptr);
  // For who wants to hear the reply; otherwise the subscription's end is enough.
  void unsubscribe(const Subscription& subscription, Callback replied,
                   const runtime::RecordPtr& props = nullptr);

  // What is sent or subscribed within this call goes out in one request, also if it throws; that is noted.
  void sendTogether(const std::function<void()>& say);

  // Channels may end in "/*" (one more step) or "/**" (any number). "/meta/disconnect" tells every end of the
  // session, whoever wanted it.
  [[nodiscard]] Subscription addListener(const std::string& channel, Callback callback);
  void clearListeners() { listeners_.clear(); }  // of both kinds; the server isn't told
  void clearSubscriptions();                     // those that the server was asked for

  // Every message passes them, "ack" and "sig" first. False: the name is taken, or nobody has it.
  bool registerExtension(const std::string& name, std::shared_ptr<MessageExtension> extension);
  bool unregisterExtension(const std::string& name);
  bool ackEnabled = true;  // whether the server is asked to send again what got lost

  // How long it waits after a failure, in milliseconds: longer each time, and by chance up to half of it less
  int getBackoffPeriod() const { return backoff_; }
  int getBackoffIncrement() const { return backoffIncrement_; }
  void setBackoffIncrement(int milliseconds) { backoffIncrement_ = milliseconds; }
  void setAutoBatch(bool on) { transport_.autoBatch = on; }  // one request for all that waits

 private:
  struct Advice {
    double timeout = 60000, interval = 0, maxInterval = 0;  // milliseconds
    std::string reconnect;

    void updateFrom(const runtime::Record& advice);
  };
  enum class Status { disconnected, handshaking, connecting, connected, disconnecting };
  struct Listener {
    std::string channel;
    bool subscribed;
    Callback callback;
  };

  // Sending
  runtime::Record message(const std::string& channel, runtime::Record fields, Callback replied = {});
  std::string address(const std::string& type) const;
  void send(runtime::Record messages, const std::string& type = "", bool sync = false);
  void sendOrHold(runtime::Record message);
  void sendHeld();
  void expectSession() const;
  void sendHandshake();
  void sendConnect();
  double retryDelay(int delay);
  void schedule(double delay);
  void scheduleHandshake(int delay);
  void scheduleConnect(int delay);

  // What comes back
  void handleAnswer(const LongPollingTransport::Envelope& sent, runtime::Record messages);
  void handleFailure(const LongPollingTransport::Envelope& sent, const runtime::Record& failure);
  void receive(runtime::Record message);
  void handle(const runtime::RecordPtr& message, const std::string& advised);
  void handshakeSucceeded(runtime::Record reply);
  void handshakeFailed(const runtime::RecordPtr& reply, const std::string& action);
  void connectSucceeded(const runtime::RecordPtr& reply);
  void connectFailed(const runtime::RecordPtr& reply, const std::string& action);
  void pollOrEnd(bool abort);
  void increaseBackoff();
  void end(bool abort, runtime::RecordPtr reply = nullptr);

  // Listeners
  Subscription add(Listener listener);
  void remove(const std::shared_ptr<Listener>& listener, Callback replied = {},
              const runtime::RecordPtr& props = nullptr);
  void forgetSubscriptions(const std::function<bool(const Listener&)>& chosen);
  bool hasListener(const std::string& channel) const;
  void tellSender(const runtime::RecordPtr& reply);
  void notify(const std::string& channel, const runtime::RecordPtr& message, bool success = true);

  runtime::Application& application_;
  const std::string url_;
  const bool typesInUrl_;
  LongPollingTransport transport_;
  const std::shared_ptr<AckExtension> acks_ = std::make_shared<AckExtension>();
  std::vector<std::pair<std::string, std::shared_ptr<MessageExtension>>> extensions_;

  Status status_ = Status::disconnected;
  std::string clientId_;
  bool connected_ = false;
  int messageId_ = 0;
  Advice advice_;
  int backoff_ = 0, backoffIncrement_ = 1000;
  std::optional<double> failingSince_;  // on the millisecond clock
  runtime::DelayedCall scheduled_;      // the next login or poll
  runtime::RecordPtr handshakeProps_;
  Callback handshakeReplied_;
  bool reestablish_ = false;
  int awaitedMessages_ = 0;  // that the server wants to deliver before the first poll
  bool holding_ = false;     // while a login is under way, and `together`
  std::vector<runtime::Record> held_;
  std::map<std::string, Callback> callbacks_;  // of those who wait for a reply, by the message's id
  std::vector<std::shared_ptr<Listener>> listeners_;
};

}  // namespace net
