#include "net/bayeux_server_backend.h"

#include <nlohmann/json.hpp>

#include "runtime/application.h"

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

namespace net {

static constexpr char requestChannel[] = "/do", pushChannel[] = "/notification";

BayeuxServerBackend::BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client,
                                         HTTP& http, BayeuxServerConfig config)
    : application_(application),
      client_(client),
      http_(http),
      config_(std::move(config)),
      alive_(std::make_shared<char>()) {}  // `alive_` expires with this object

// This may run in a callback, while the session is still delivering messages, so the session is freed later.
BayeuxServerBackend::~BayeuxServerBackend() {
  if (!bayeux_) return;
  bayeux_->leave();
  application_.destroyLater(std::move(bayeux_));
}

void BayeuxServerBackend::start(std::function<void(bool)> onReconnected,
                                std::function<bool(const std::string&)> onHandshakeError) {
  onReconnected_ = std::move(onReconnected);
  onHandshakeError_ = std::move(onHandshakeError);
  const bool isServerKnown = !config_.NODE_URL.empty();
  if (isServerKnown) return initBayeux(config_.NODE_URL);
  balancer_.emplace(application_, http_, config_.BALANCER_URL,
                    /*onServerFound=*/[this](const std::string& node) { initBayeux(node); });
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
  balancer_.reset();
  loginRetry_.cancel();
  disconnectForGood();
}

void BayeuxServerBackend::disconnectForGood() {
  status_ = Status::ended;
  if (bayeux_) bayeux_->disconnect();
}

// Connecting

// Creates the session with the server at the address `node`, and logs in.
void BayeuxServerBackend::initBayeux(const std::string& node) {
  const std::string url = node + "/" + config_.SERVER_PROTOCOL + "/bayeux";
  bayeux_ = std::make_shared<BayeuxClient>(application_, client_, url);
  if (askIfFighting) {  // each poll then reports battles, so that the player's other devices can't end them
    bayeux_->registerExtension("fights", std::make_shared<FightsExtension>(askIfFighting));
  }

  const auto listen = [this](const char* channel, BayeuxClient::Callback callback) {
    sessionListeners_.push_back(bayeux_->addListener(channel, std::move(callback)));
  };
  listen("/meta/handshake", [this](const RecordPtr& reply) { handleHandshakeReply(*reply); });
  listen("/meta/connect", [this](const RecordPtr& reply) { handlePollReply(*reply); });
  listen("/meta/disconnect", [this](const RecordPtr&) { handleConnectionLoss(); });
  tryHandshake();
}

// Sends the login, which tells the server who the player is.
void BayeuxServerBackend::tryHandshake() {
  std::string loginPlatform = config_.LOGIN_PLATFORM_ID;
  if (config_.STAGING_APP) loginPlatform += "_dev";
  const double utcOffset = application_.clock->utcOffset(application_.clock->unixTime());  // minutes
  Record authentication{{"pid", loginPlatform},
                        {"pid_native", nullptr},
                        {"uid", config_.VIEWER_ID},
                        {"timezone_offset_min", static_cast<int>(utcOffset)},
                        {"traffic_mark", config_.TRAFFIC_MARK.value_or("default")},
                        {"lang", config_.LANG_CODE},
                        {"auth", nullptr},
                        {"app_version", config_.APP_VERSION}};
  if (config_.NATIVE_PLATFORM_ID) authentication["pid_native"] = *config_.NATIVE_PLATFORM_ID;
  if (config_.AUTH_DATA) authentication["auth"] = *config_.AUTH_DATA;
  if (config_.REFERRER_UID) authentication["referrer"] = *config_.REFERRER_UID;

  const Record extension{{"authentication", authentication}};
  bayeux_->handshake({{"ext", extension}});
}

// Called after each login. If it was rejected, decides whether and when to try again.
void BayeuxServerBackend::handleHandshakeReply(const Record& reply) {
  constexpr double second = 1000;
  const bool isLoggedIn = member(reply, "successful") == true;
  if (isLoggedIn) {
    loginRetry_.cancel();
    return rememberServer(toText(member(member(reply, "ext"), "server_id")));
  }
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
  } else if (onHandshakeError_) {
    const bool retriesAtOnce = onHandshakeError_(error);
    if (retriesAtOnce) retryHandshake(/*delay=*/0);
  }
}

// Called after each login. Ends the session if another server has taken over the address: it mustn't get
// reports of what happened on the previous one.
void BayeuxServerBackend::rememberServer(const std::string& id) {
  const bool areBothKnown = !serverId_.empty() && !id.empty();
  const bool isOtherServer = areBothKnown && id != serverId_;
  if (isOtherServer) {
    return report({{"__cmd", "server.error"}, {"__error_code", "other_server"}}, /*endsSession=*/true);
  }
  serverId_ = id;
}

// Logs in again after the delay, unless the session logs in by itself before.
void BayeuxServerBackend::retryHandshake(double delay) {
  loginRetry_ = runtime::DelayedCall(application_.timers, delay, [this] {
    if (status_ != Status::ended) tryHandshake();
  });
}

void BayeuxServerBackend::handlePollReply(const Record& reply) {
  if (bayeux_->isDisconnected()) return;
  const bool isSuccessful = member(reply, "successful") == true;
  if (isSuccessful) {
    handleConnected();
  } else if (status_ != Status::connecting) {
    handleConnectionLoss();
  }
}

// Called after each successful poll.
void BayeuxServerBackend::handleConnected() {
  if (status_ == Status::ended) return bayeux_->disconnect();
  if (status_ == Status::connected) return;
  const bool isFirstConnection = status_ == Status::connecting;
  status_ = Status::connected;
  if (isFirstConnection) {
    pendingRequests_.clear();  // were never sent, and their callbacks aren't called
    const auto onMessage = [this](const RecordPtr& message) { handleMessage(message); };
    sessionListeners_.push_back(bayeux_->addListener("/**", onMessage));
  }

  const std::weak_ptr alive = alive_;
  const auto onReconnected = onReconnected_;  // a copy, since the call may destroy this object
  if (onReconnected) onReconnected(/*again=*/!isFirstConnection);
  if (isFirstConnection || alive.expired()) return;
  // These listeners subscribe to their channels again, and repeat lost requests.
  sendTogether([this] { reconnections.dispatch(application_.errors); });
}

// Called when a poll has failed or the session has ended. The server won't answer the pending requests then.
void BayeuxServerBackend::handleConnectionLoss() {
  if (status_ == Status::connected) status_ = Status::lost;
  pendingRequests_.failAll(application_.errors);
}

// Requests, answers and pushes

// Returns null while there is no connection.
BayeuxClient* BayeuxServerBackend::sessionForSending() const {
  const bool isConnected = status_ == Status::connected && !bayeux_->isDisconnected();
  return isConnected ? bayeux_.get() : nullptr;
}

SentRequest BayeuxServerBackend::enqueueRequest(const std::string& cmd, Record params,
                                                AnswerCallback callback) {
  if (params.is_null()) params = Record::object();
  params["__cmd"] = cmd;
  int id = PendingRequest::noId;
  if (callback) {
    id = nextRequestId_;
    nextRequestId_++;
    params["__cbid"] = id;  // the answer contains it, too
  }
  return pendingRequests_.publish(sessionForSending(), requestChannel, std::move(params), id,
                                  std::move(callback));
}

SentRequest BayeuxServerBackend::serverPublish(const std::string& channel, Record data,
                                               AnswerCallback callback) {
  BayeuxClient* session = sessionForSending();
  if (!session) return {};
  // The answer is recognised by its channel, so it needs no id.
  return pendingRequests_.publish(session, channel, std::move(data), PendingRequest::noId,
                                  std::move(callback));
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
  if (endsSession) {
    Record push = *answer;
    push["__cmd"] = "server.error";
    return report(push, /*endsSession=*/true);
  }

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

// Handles a message that the server has sent without a request.
void BayeuxServerBackend::handlePush(const Record& push) {
  // The player has logged in on a different device.
  const bool isConflict = member(push, "__cmd") == "session.conflict";
  if (isConflict && status_ == Status::ended) return;  // has been reported already
  report(push, /*endsSession=*/isConflict);
}

void BayeuxServerBackend::report(const Record& push, bool endsSession) {
  const std::weak_ptr alive = alive_;
  notifications.dispatch(application_.errors, push);  // may destroy this object
  if (endsSession && !alive.expired()) disconnectForGood();
}

}  // namespace net
