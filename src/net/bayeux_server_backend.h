// The lobby's one connection to its game server: requests and their answers, pushes, channels. Each login has
// one of its own.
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
  std::string BALANCER_URL;     // names the server to take
  std::string NODE_URL;         // the server itself; nobody is asked then
  std::string SERVER_PROTOCOL;  // "pavlyte_release"
  std::string LOGIN_PLATFORM_ID;
  std::optional<std::string> NATIVE_PLATFORM_ID;
  bool STAGING_APP = false;
  std::string VIEWER_ID;
  runtime::RecordPtr AUTH_DATA;
  std::optional<std::string> TRAFFIC_MARK, REFERRER_UID;
  std::string LANG_CODE, APP_VERSION;
};

// Hears the answer, once. None: there won't be one, because the server refused, was busy, or the connection
// broke.
using AnswerCallback = std::function<void(const runtime::RecordPtr& answer)>;

// What a sender keeps of a request, if it wants to. Its end changes nothing.
class SentRequest {
 public:
  struct Waiting {
    AnswerCallback callback;
    bool refused = false;
  };
  SentRequest() = default;  // one that wasn't sent
  SentRequest(bool sent, std::weak_ptr<Waiting> waiting) : sent_(sent), waiting_(std::move(waiting)) {}

  // What couldn't be sent may still hear "none" when the connection ends: withdraw it before you try again.
  bool sent() const { return sent_; }
  bool refused() const;  // for the call-back that hears "none": the server has answered, and said no
  void withdraw();       // its call-back is never called

 private:
  bool sent_ = false;
  std::weak_ptr<Waiting> waiting_;
};

class BayeuxServerBackend {
 public:
  BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client, HTTP& http,
                      BayeuxServerConfig config);
  ~BayeuxServerBackend();

  // on_reconnected hears false when the connection stands for the first time, true whenever it stands again.
  // on_handshake_error hears why the server refuses the login; true: try again at once.
  void start(std::function<void(bool again)> on_reconnected,
             std::function<bool(const std::string& error)> on_handshake_error);
  void recoverFromStandby();  // the line may be gone without a word
  void retryNow();           // the player waits: the next attempt to reach the server comes at once
  void stop();            // for good; nobody who waits hears anything

  // Requests. The call-back may be missing.
  SentRequest enqueueRequest(const std::string& cmd, runtime::Record params, AnswerCallback callback = {});

  // Pushes: records whose "__cmd" says what happened. An answer that ends the session comes as
  // "server.error".
  runtime::Signal<const runtime::Record&> notifications;

  // Channels. A new login on the server's side loses all subscriptions: subscribe again on reconnections.
  SentRequest serverPublish(const std::string& channel, runtime::Record data, AnswerCallback callback = {});
  [[nodiscard]] Subscription subscribeChannel(const std::string& channel,
                                              std::function<void(const runtime::Record& data)> callback);
  runtime::Signal<> reconnections;  // not the first connection
  void sendTogether(const std::function<void()>& say);  // one request for all that is said within this call

  BayeuxServerConfig config;     // read anew at each login on the server's side
  std::function<bool()> isFighting;  // whether the player is in a battle, as each poll says; from the start on

 private:
  struct Waiting {
    std::string channel;
    int callbackId;
    std::shared_ptr<SentRequest::Waiting> sender;
  };

  // Coming in
  void tryRequestNodeURL();
  void initBayeux(const std::string& node);
  void tryHandshake();
  void handleHandshakeReply(const runtime::Record& reply);
  void retryHandshake(double delay);
  void handleConnected();
  void handleBroken();

  // Requests and answers
  bool canSend() const;
  SentRequest publish(const std::string& channel, runtime::Record data, int callbackId, AnswerCallback callback);
  void handleMessage(const runtime::RecordPtr& message);
  void handleAnswer(const runtime::RecordPtr& data);
  void handlePush(const runtime::Record& data);
  void answer(const std::function<bool(const Waiting&)>& chosen, const runtime::RecordPtr& data,
              bool refused = false);
  void answerAllWithNull();
  void block();

  runtime::Application& application_;
  runtime::HttpClient& client_;
  HTTP& http_;
  std::function<void(bool)> on_reconnected_;
  std::function<bool(const std::string&)> on_handshake_error_;
  std::shared_ptr<BayeuxClient> bayeux_;  // none until a server is found
  std::vector<Subscription> listeners_;
  Subscription receiver_;
  runtime::DelayedCall retry_;
  bool handshaken_ = false, connected_ = false, broken_ = false, blocked_ = false;
  int callback_id_ = 0;
  std::vector<Waiting> waiting_;
  std::shared_ptr<void> alive_;  // others' answers may come after our end
};

}  // namespace net
