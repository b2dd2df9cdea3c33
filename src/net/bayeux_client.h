// One session with a Bayeux server: login, an endless chain of polls, messages by channel.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "net/long_polling_transport.h"
#include "net/message_extensions.h"

namespace net {

using Subscription = std::shared_ptr<void>;  // whoever listens keeps it; its end ends the listening

// Whatever fails is told to listeners as a message of its channel with "successful" false. The session then
// tries again by itself, as the server advises, until it is told to end.
class BayeuxClient : public std::enable_shared_from_this<BayeuxClient> {
 public:
  BayeuxClient(runtime::Application& application, runtime::HttpClient& client, std::string url);

  void handshake(runtime::Record props);  // also anew, after a refusal
  void disconnect();
  void leave();  // for whoever goes away: at once, and nobody hears anything more
  bool isDisconnected() const { return status_ == Status::disconnected || status_ == Status::disconnecting; }

  // Gives the message's id; its reply comes on "/meta/publish". Throws when disconnected.
  std::string publish(const std::string& channel, runtime::Record content);

  // Channels may end in "/*" (one more step) or "/**" (any number). "/meta/disconnect" tells every end of the
  // session, whoever wanted it.
  using Callback = std::function<void(const runtime::RecordPtr& message)>;
  [[nodiscard]] Subscription addListener(const std::string& channel, Callback callback);
  [[nodiscard]] Subscription subscribe(const std::string& channel, Callback callback);  // asks the server too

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
  runtime::Record message(const std::string& channel, runtime::Record fields);
  void send(runtime::Record messages, const std::string& type = "");
  void sendOrHold(runtime::Record message);
  void sendHandshake();
  void sendConnect();
  void scheduleHandshake(int delay);
  void scheduleConnect(int delay);

  // What comes back
  void received(const LongPollingTransport::Envelope& sent, runtime::Record messages);
  void failed(const LongPollingTransport::Envelope& sent, const runtime::Record& failure);
  void handle(const runtime::RecordPtr& message, const std::string& advised);
  void handshakeSucceeded(const runtime::RecordPtr& reply);
  void handshakeFailed(const runtime::RecordPtr& reply, const std::string& action);
  void connectSucceeded(const runtime::RecordPtr& reply);
  void connectFailed(const runtime::RecordPtr& reply, const std::string& action);
  void goOn();
  void increaseBackoff();
  void end(bool abort);

  // Listeners
  Subscription add(Listener listener);
  void remove(const std::shared_ptr<Listener>& listener);
  void forgetSubscriptions(const std::function<bool(const Listener&)>& chosen);
  bool heard(const std::string& channel) const;
  void notify(const std::string& channel, const runtime::RecordPtr& message, bool success = true);

  runtime::Application& application_;
  const std::string url_;
  LongPollingTransport transport_;
  AckExtension ack_;
  SignatureExtension signature_;

  Status status_ = Status::disconnected;
  std::string clientId_;
  bool connected_ = false;
  int messageId_ = 0;
  Advice advice_;
  int backoff_ = 0;
  std::optional<double> failingSince_;  // on the millisecond clock
  runtime::DelayedCall scheduled_;      // the next login or poll
  runtime::RecordPtr handshakeProps_;
  int awaitedMessages_ = 0;  // that the server wants to deliver before the first poll
  bool holding_ = false;     // while a login is under way
  std::vector<runtime::Record> held_;
  std::vector<std::shared_ptr<Listener>> listeners_;
};

}  // namespace net
