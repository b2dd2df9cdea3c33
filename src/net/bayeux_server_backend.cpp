#include "net/bayeux_server_backend.h"

#include <nlohmann/json.hpp>

#include "net/http.h"
#include "runtime/application.h"

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

namespace net {

static constexpr char requestChannel[] = "/do", pushChannel[] = "/notification";
// How long the balancer may take to name a server, and the delay before it is asked again, in milliseconds
static constexpr double lookupTimeout = 2000, lookupPause = 2000;

BayeuxServerBackend::BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client,
                                         HTTP& http, BayeuxServerConfig config)
    : config(std::move(config)),
      application_(application),
      client_(client),
      http_(http),
      alive_(std::make_shared<char>()) {}  // `alive_` expires with this object

// This may run in a callback, while the session is still delivering messages, so the session is freed later.
BayeuxServerBackend::~BayeuxServerBackend() {
  if (!bayeux_) return;
  bayeux_->leave();
  application_.destroyLater(std::move(bayeux_));
}

void BayeuxServerBackend::start(std::function<void(bool)> onReconnected,
                                std::function<bool(const std::string&)> onHandshakeError) {
  on_reconnected_ = std::move(onReconnected);
  on_handshake_error_ = std::move(onHandshakeError);
  const bool isServerKnown = !config.NODE_URL.empty();
  if (isServerKnown) {
    initBayeux(config.NODE_URL);
  } else {
    tryRequestNodeURL();
  }
}

void BayeuxServerBackend::recoverFromStandby() {
  const auto session = bayeux_;  // keeps the session alive, since a callback may replace the connection
  if (session) session->recoverFromStandby();
}

void BayeuxServerBackend::retryNow() {
  if (bayeux_) bayeux_->retryNow();
}

void BayeuxServerBackend::stop() {
  pendingRequests_.clear();
  retry_.cancel();
  disconnectForGood();
}

void BayeuxServerBackend::disconnectForGood() {
  status_ = Status::ended;
  if (bayeux_) bayeux_->disconnect();
}

// Connecting

// Asks the balancer for a server until it names one.
void BayeuxServerBackend::tryRequestNodeURL() {
  const auto connectOrRetry = [this, alive = std::weak_ptr(alive_)](bool success, const Record& answer) {
    if (alive.expired() || status_ == Status::ended) return;
    const std::string node = toText(member(answer, "node_url"));
    if (success && HTTP::isEncryptedOrLocal(node)) return initBayeux(node);

    const bool isUnencrypted = success && !node.empty();
    if (isUnencrypted) {
      application_.log.once(config.BALANCER_URL + " names a server without https: " + node);
    } else {
      application_.log.once(config.BALANCER_URL + " doesn't answer; the login waits for it");
    }
    retry_ = runtime::DelayedCall(application_.timers, lookupPause, [this] { tryRequestNodeURL(); });
  };
  http_.RequestViaJSONP(config.BALANCER_URL, lookupTimeout, connectOrRetry);
}

// Creates the session with the server at the address `node`, and logs in.
void BayeuxServerBackend::initBayeux(const std::string& node) {
  const std::string url = node + "/" + config.SERVER_PROTOCOL + "/bayeux";
  bayeux_ = std::make_shared<BayeuxClient>(application_, client_, url);
  if (askIfFighting) {  // each poll then reports battles, so that the player's other devices can't end them
    bayeux_->registerExtension("fights", std::make_shared<FightsExtension>(askIfFighting));
  }

  const auto handlePollReply = [this](const RecordPtr& reply) {
    if (bayeux_->isDisconnected()) return;
    const bool isSuccessful = member(*reply, "successful") == true;
    if (isSuccessful) {
      handleConnected();
    } else if (status_ != Status::connecting) {
      handleConnectionLoss();
    }
  };
  const auto listen = [this](const char* channel, BayeuxClient::Callback callback) {
    sessionListeners_.push_back(bayeux_->addListener(channel, std::move(callback)));
  };
  listen("/meta/handshake", [this](const RecordPtr& reply) { handleHandshakeReply(*reply); });
  listen("/meta/connect", handlePollReply);
  listen("/meta/disconnect", [this](const RecordPtr&) { handleConnectionLoss(); });
  tryHandshake();
}

// Sends the login, which tells the server who the player is.
void BayeuxServerBackend::tryHandshake() {
  std::string loginPlatform = config.LOGIN_PLATFORM_ID;
  if (config.STAGING_APP) loginPlatform += "_dev";
  const double utcOffset = application_.clock->utcOffset(application_.clock->unixTime());  // minutes
  Record authentication{{"pid", loginPlatform},
                        {"pid_native", nullptr},
                        {"uid", config.VIEWER_ID},
                        {"timezone_offset_min", static_cast<int>(utcOffset)},
                        {"traffic_mark", config.TRAFFIC_MARK.value_or("default")},
                        {"lang", config.LANG_CODE},
                        {"auth", nullptr},
                        {"app_version", config.APP_VERSION}};
  if (config.NATIVE_PLATFORM_ID) authentication["pid_native"] = *config.NATIVE_PLATFORM_ID;
  if (config.AUTH_DATA) authentication["auth"] = *config.AUTH_DATA;
  if (config.REFERRER_UID) authentication["referrer"] = *config.REFERRER_UID;

  const Record extension{{"authentication", authentication}};
  bayeux_->handshake({{"ext", extension}});
}

// Called after each login. If it was rejected, decides whether and when to try again.
void BayeuxServerBackend::handleHandshakeReply(const Record& reply) {
  constexpr double second = 1000;
  isLoggedIn_ = member(reply, "successful") == true;
  if (isLoggedIn_) return;
  const bool isDenied = member(reply, "error") == "403::Handshake denied";
  if (isDenied) return retryHandshake(5 * second);
  const Record& rejection = member(member(reply, "ext"), "com.acme.auth");
  if (!rejection.is_object()) return;  // such as a lost connection, after which the session retries by itself

  const std::string error = toText(member(rejection, "error_msg"));
  if (error == "session_conflict") {
    // The player's previous session may not have ended yet.
    retryHandshake(second);
  } else if (error == "fights_elsewhere" && status_ != Status::connecting) {
    // The player is in a battle on a different device. This device gives up, since retrying would take over
    // the session after the battle.
    handlePush({{"__cmd", "session.conflict"}});
  } else if (error == "fights_elsewhere") {
    retryHandshake(second);
  } else if (on_handshake_error_) {
    const bool retriesAtOnce = on_handshake_error_(error);
    if (retriesAtOnce) retryHandshake(/*delay=*/0);
  }
}

// Logs in again after the delay, unless the session has logged in by itself before.
void BayeuxServerBackend::retryHandshake(double delay) {
  retry_ = runtime::DelayedCall(application_.timers, delay, [this] {
    if (!isLoggedIn_ && status_ != Status::ended) tryHandshake();
  });
}

// Called after each successful poll.
void BayeuxServerBackend::handleConnected() {
  switch (status_) {
    case Status::connecting:
      return handleFirstConnection();
    case Status::connected:
      return;
    case Status::lost:
      return handleReconnection();
    case Status::ended:
      return bayeux_->disconnect();
  }
}

// Called after the first successful poll.
void BayeuxServerBackend::handleFirstConnection() {
  status_ = Status::connected;
  pendingRequests_.clear();  // were never sent, and their callbacks aren't called
  messageListener_ =
      bayeux_->addListener("/**", [this](const RecordPtr& message) { handleMessage(message); });
  const auto onReconnected = on_reconnected_;  // a copy, since the call may destroy this object
  if (onReconnected) onReconnected(/*again=*/false);
}

// Called after the first successful poll since the connection was lost.
void BayeuxServerBackend::handleReconnection() {
  status_ = Status::connected;
  const std::weak_ptr alive = alive_;
  const auto onReconnected = on_reconnected_;  // a copy, since the call may destroy this object
  if (onReconnected) onReconnected(/*again=*/true);
  if (alive.expired()) return;
  // These listeners subscribe to their channels again, and repeat lost requests.
  sendTogether([this] { reconnections.dispatch(application_.errors); });
}

// Called when a poll has failed or the session has ended.
void BayeuxServerBackend::handleConnectionLoss() {
  if (status_ == Status::connected) status_ = Status::lost;
  answerAllWithNull();
}

// Requests and answers

bool BayeuxServerBackend::canSend() const {
  return status_ == Status::connected && !bayeux_->isDisconnected();
}

SentRequest BayeuxServerBackend::enqueueRequest(const std::string& cmd, Record params,
                                                AnswerCallback callback) {
  if (params.is_null()) params = Record::object();
  params["__cmd"] = cmd;
  if (!callback) return publish(requestChannel, std::move(params), PendingRequest::noId, /*callback=*/{});

  const int id = nextRequestId_;
  nextRequestId_++;
  params["__cbid"] = id;  // the answer contains it, too
  return publish(requestChannel, std::move(params), id, std::move(callback));
}

SentRequest BayeuxServerBackend::serverPublish(const std::string& channel, Record data,
                                               AnswerCallback callback) {
  if (!canSend()) return {};
  // The answer is recognised by its channel, so it needs no id.
  return publish(channel, std::move(data), PendingRequest::noId, std::move(callback));
}

// Sends the data, or drops it if there is no connection. The callback is stored in both cases. If it is still
// waiting when the next poll fails or the session ends, it is called with null.
SentRequest BayeuxServerBackend::publish(const std::string& channel, Record data, int requestId,
                                         AnswerCallback callback) {
  const bool isSent = canSend();
  if (!callback) {
    if (isSent) bayeux_->publish(channel, std::move(data));
    return {isSent, /*request=*/nullptr};
  }

  const auto request = std::make_shared<PendingRequest>(channel, requestId, std::move(callback));
  pendingRequests_.add(request);
  if (isSent) {
    // The reply only says whether the server has accepted the data. The answer follows as a separate message.
    const auto handleReply = [this, sent = std::weak_ptr(request)](const RecordPtr& reply) {
      const bool willBeAnswered = member(*reply, "successful") == true;
      if (willBeAnswered) return;
      const PendingRequestPtr request = sent.lock();  // null if the request has ended already
      if (request && pendingRequests_.remove(request)) request->answer(nullptr);
    };
    bayeux_->publish(channel, std::move(data), handleReply);
  }
  return {isSent, request};
}

Subscription BayeuxServerBackend::subscribeChannel(const std::string& channel,
                                                   std::function<void(const Record&)> callback) {
  if (!bayeux_) throw std::runtime_error("Illegal state: no server yet");
  const auto passDataOn = [callback = std::move(callback)](const RecordPtr& message) {
    callback(member(*message, "data"));
  };
  return bayeux_->subscribe(channel, passDataOn);
}

void BayeuxServerBackend::sendTogether(const std::function<void()>& sendMessages) {
  const auto session = bayeux_;  // keeps the session alive, since a callback may replace the connection
  if (session) {
    session->sendTogether(sendMessages);
  } else {
    application_.errors.guard(sendMessages);  // it can't send anything yet, but is called in any case
  }
}

// Called for each message of the server, in any channel.
void BayeuxServerBackend::handleMessage(const RecordPtr& message) {
  const RecordPtr data(message, &member(*message, "data"));  // keeps the whole message alive
  if (data->is_null()) return;
  const std::string channel = toText(member(*message, "channel"));
  if (channel == requestChannel) {
    handleAnswer(data);
  } else if (channel == pushChannel) {
    handlePush(*data);
  } else {
    // Answers to `serverPublish` are recognised by their channel.
    const PendingRequestPtr request = pendingRequests_.take(channel, PendingRequest::noId);
    if (request) request->answer(data);
  }
}

// Handles the server's answer to a request.
void BayeuxServerBackend::handleAnswer(const RecordPtr& answer) {
  const Record& error = member(*answer, "__error");
  const bool hasFailed = !error.is_null();
  const bool endsSession = hasFailed && member(*answer, "__noncritical") != true;
  if (endsSession) return handleFatalError(*answer);

  const Record& id = member(*answer, "__cbid");
  if (!id.is_number()) return;  // the request had no callback
  const int requestId = runtime::toInteger(id);
  if (id != requestId) return;  // such as 0.5; requests have whole numbers
  const PendingRequestPtr request = pendingRequests_.take(requestChannel, requestId);
  if (!request) return;  // has been answered before
  if (hasFailed) {
    // Senders repeat the request unless `SentRequest::wasRejected` returns true.
    request->wasRejected = error != "busy";  // a busy server may accept the request later
    request->answer(nullptr);
  } else {
    request->answer(answer);
  }
}

// Reports an error that ends the session.
void BayeuxServerBackend::handleFatalError(const Record& answer) {
  Record push = answer;
  push["__cmd"] = "server.error";
  const std::weak_ptr alive = alive_;
  notifications.dispatch(application_.errors, push);  // may destroy this object
  if (!alive.expired()) disconnectForGood();
}

// Reports a message that the server has sent without a request.
void BayeuxServerBackend::handlePush(const Record& data) {
  // The player has logged in on a different device.
  const bool isConflict = member(data, "__cmd") == "session.conflict";
  if (isConflict && status_ == Status::ended) return;  // has been reported already
  const std::weak_ptr alive = alive_;
  notifications.dispatch(application_.errors, data);  // may destroy this object
  if (isConflict && !alive.expired()) disconnectForGood();
}

// Called when the connection is lost, since the pending requests won't be answered any more.
void BayeuxServerBackend::answerAllWithNull() {
  runtime::Errors& errors = application_.errors;  // callbacks may destroy this object
  const std::vector<PendingRequestPtr> requests = pendingRequests_.takeAll();
  for (const PendingRequestPtr& request : requests) errors.guard([&] { request->answer(nullptr); });
}

}  // namespace net
