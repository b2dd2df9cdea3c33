#include "net/bayeux_server_backend.h"

#include <algorithm>
#include <nlohmann/json.hpp>

#include "net/http.h"
#include "runtime/application.h"

using runtime::member, runtime::Record, runtime::RecordPtr, runtime::toText;

namespace net {

static constexpr char requests[] = "/do", pushes[] = "/notification";
static constexpr double lookupPause = 2000;  // milliseconds

bool SentRequest::refused() const {
  const auto waiting = waiting_.lock();
  return waiting && waiting->refused;
}

void SentRequest::withdraw() {
  if (const auto waiting = waiting_.lock()) waiting->callback = nullptr;
}

BayeuxServerBackend::BayeuxServerBackend(runtime::Application& application, runtime::HttpClient& client,
                                         HTTP& http, BayeuxServerConfig config)
    : config(std::move(config)),
      application_(application),
      client_(client),
      http_(http),
      alive_(std::make_shared<char>()) {}

// This may run in a callback, while the session is still delivering messages, so the session is freed later.
BayeuxServerBackend::~BayeuxServerBackend() {
  if (!bayeux_) return;
  bayeux_->leave();
  application_.release(std::move(bayeux_));
}

void BayeuxServerBackend::start(std::function<void(bool)> on_reconnected,
                                std::function<bool(const std::string&)> on_handshake_error) {
  on_reconnected_ = std::move(on_reconnected);
  on_handshake_error_ = std::move(on_handshake_error);
  if (config.NODE_URL.empty()) {
    tryRequestNodeURL();
  } else {
    initBayeux(config.NODE_URL);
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
  waiting_.clear();
  retry_.cancel();
  block();
}

void BayeuxServerBackend::block() {
  blocked_ = true;
  if (bayeux_) bayeux_->disconnect();
}

// Connecting

void BayeuxServerBackend::tryRequestNodeURL() {
  http_.RequestViaJSONP(
      config.BALANCER_URL, lookupPause,
      [this, alive = std::weak_ptr(alive_)](bool success, const Record& data) {
        if (alive.expired() || blocked_) return;
        const std::string node = toText(member(data, "node_url"));
        if (success && HTTP::isEncryptedOrLocal(node)) return initBayeux(node);
        application_.log.once(config.BALANCER_URL + (success && !node.empty()
                                                         ? " names a server without https: " + node
                                                         : " doesn't answer; the login waits for it"));
        retry_ = runtime::DelayedCall(application_.timers, lookupPause, [this] { tryRequestNodeURL(); });
      });
}

void BayeuxServerBackend::initBayeux(const std::string& node) {
  bayeux_ =
      std::make_shared<BayeuxClient>(application_, client_, node + "/" + config.SERVER_PROTOCOL + "/bayeux");
  if (isFighting) bayeux_->registerExtension("fights", std::make_shared<FightsExtension>(isFighting));
  const auto listen = [this](const char* channel, BayeuxClient::Callback callback) {
    listeners_.push_back(bayeux_->addListener(channel, std::move(callback)));
  };
  listen("/meta/handshake", [this](const RecordPtr& reply) { handleHandshakeReply(*reply); });
  listen("/meta/connect", [this](const RecordPtr& reply) {
    if (bayeux_->isDisconnected()) return;
    if (member(*reply, "successful") == true) {
      handleConnected();
    } else if (connected_) {
      handleBroken();
    }
  });
  listen("/meta/disconnect", [this](const RecordPtr&) { handleBroken(); });
  tryHandshake();
}

void BayeuxServerBackend::tryHandshake() {
  const auto orNull = [](const auto& value) { return value ? Record(*value) : Record(); };
  const double now = application_.clock->unixTime();
  Record authentication{{"pid", config.LOGIN_PLATFORM_ID + (config.STAGING_APP ? "_dev" : "")},
                        {"pid_native", orNull(config.NATIVE_PLATFORM_ID)},
                        {"uid", config.VIEWER_ID},
                        {"timezone_offset_min", static_cast<int>(application_.clock->utcOffset(now))},
                        {"traffic_mark", config.TRAFFIC_MARK.value_or("default")},
                        {"lang", config.LANG_CODE},
                        {"auth", orNull(config.AUTH_DATA)},
                        {"app_version", config.APP_VERSION}};
  if (config.REFERRER_UID) authentication["referrer"] = *config.REFERRER_UID;
  bayeux_->handshake({{"ext", {{"authentication", std::move(authentication)}}}});
}

void BayeuxServerBackend::handleHandshakeReply(const Record& reply) {
  handshaken_ = member(reply, "successful") == true;
  if (handshaken_) return;
  const Record& refusal = member(member(reply, "ext"), "com.acme.auth");
  if (member(reply, "error") == "403::Handshake denied") return retryHandshake(5000);
  if (!refusal.is_object()) return;
  const std::string error = toText(member(refusal, "error_msg"));
  // The player's previous session may not have ended yet.
  if (error == "session_conflict") return retryHandshake(1000);
  // The player is in a battle on a different device. A device that was connected before gives up, since
  // retrying would take over the session after the battle.
  if (error == "fights_elsewhere") {
    return connected_ ? handlePush({{"__cmd", "session.conflict"}}) : retryHandshake(1000);
  }
  if (on_handshake_error_ && on_handshake_error_(error)) retryHandshake(0);
}

// Logs in again after the delay, unless the session has logged in by itself before.
void BayeuxServerBackend::retryHandshake(double delay) {
  retry_ = runtime::DelayedCall(application_.timers, delay, [this] {
    if (!handshaken_ && !blocked_) tryHandshake();
  });
}

void BayeuxServerBackend::handleConnected() {
  if (blocked_) return bayeux_->disconnect();
  if (!connected_) {
    connected_ = true;
    waiting_.clear();
    receiver_ = bayeux_->addListener("/**", [this](const RecordPtr& message) { handleMessage(message); });
    if (const auto call = on_reconnected_) call(false);
  } else if (broken_) {
    broken_ = false;
    const std::weak_ptr alive = alive_;
    if (const auto call = on_reconnected_) call(true);
    if (alive.expired()) return;
    sendTogether([this] { reconnections.dispatch(application_.errors); });
  }
}

void BayeuxServerBackend::handleBroken() {
  broken_ = connected_;
  answerAllWithNull();
}

// Requests and answers

bool BayeuxServerBackend::canSend() const { return connected_ && !broken_ && !bayeux_->isDisconnected(); }

SentRequest BayeuxServerBackend::enqueueRequest(const std::string& cmd, Record params,
                                                AnswerCallback callback) {
  if (params.is_null()) params = Record::object();
  params["__cmd"] = cmd;
  if (callback) params["__cbid"] = callback_id_++;
  return publish(requests, std::move(params), callback_id_ - 1, std::move(callback));
}

SentRequest BayeuxServerBackend::serverPublish(const std::string& channel, Record data,
                                               AnswerCallback callback) {
  if (!canSend()) return {};
  return publish(channel, std::move(data), -1, std::move(callback));
}

SentRequest BayeuxServerBackend::publish(const std::string& channel, Record data, int callbackId,
                                         AnswerCallback callback) {
  const bool sent = canSend();
  if (!callback) {
    if (sent) bayeux_->publish(channel, std::move(data));
    return {sent, {}};
  }
  const auto sender = std::make_shared<SentRequest::Waiting>(std::move(callback));
  waiting_.push_back({channel, callbackId, sender});
  if (sent) {
    bayeux_->publish(channel, std::move(data), [this, sender = std::weak_ptr(sender)](const auto& reply) {
      if (member(*reply, "successful") == true) return;
      answer([&](const Waiting& sent) { return sent.sender == sender.lock(); }, nullptr);
    });
  }
  return {sent, sender};
}

Subscription BayeuxServerBackend::subscribeChannel(const std::string& channel,
                                                   std::function<void(const Record&)> callback) {
  if (!bayeux_) throw std::runtime_error("Illegal state: no server yet");
  return bayeux_->subscribe(channel, [callback = std::move(callback)](const RecordPtr& message) {
    callback(member(*message, "data"));
  });
}

void BayeuxServerBackend::sendTogether(const std::function<void()>& say) {
  const auto session = bayeux_;  // keeps the session alive, since a callback may replace the connection
  session ? session->sendTogether(say) : application_.errors.guard(say);
}

void BayeuxServerBackend::handleMessage(const RecordPtr& message) {
  const RecordPtr data(message, &member(*message, "data"));
  if (data->is_null()) return;
  const std::string channel = toText(member(*message, "channel"));
  if (channel == requests) {
    handleAnswer(data);
  } else if (channel == pushes) {
    handlePush(*data);
  } else {
    answer([&](const Waiting& sent) { return sent.channel == channel; }, data);
  }
}

void BayeuxServerBackend::handleAnswer(const RecordPtr& data) {
  const Record& error = member(*data, "__error");
  if (!error.is_null() && member(*data, "__noncritical") != true) {
    Record push = *data;
    push["__cmd"] = "server.error";
    const std::weak_ptr alive = alive_;
    notifications.dispatch(application_.errors, push);
    if (!alive.expired()) block();
    return;
  }
  const Record& id = member(*data, "__cbid");
  if (!id.is_number()) return;
  answer([&](const Waiting& sent) { return sent.channel == requests && id == sent.callbackId; },
         error.is_null() ? data : nullptr, !error.is_null() && error != "busy");
}

void BayeuxServerBackend::handlePush(const Record& data) {
  const bool conflict = member(data, "__cmd") == "session.conflict";
  if (conflict && blocked_) return;
  const std::weak_ptr alive = alive_;
  notifications.dispatch(application_.errors, data);
  if (conflict && !alive.expired()) block();
}

void BayeuxServerBackend::answer(const std::function<bool(const Waiting&)>& chosen, const RecordPtr& data,
                                 bool refused) {
  const auto found = std::ranges::find_if(waiting_, chosen);
  if (found == waiting_.end()) return;
  const auto sender = std::move(found->sender);
  waiting_.erase(found);
  sender->refused = refused;
  if (const AnswerCallback call = sender->callback) call(data);
}

void BayeuxServerBackend::answerAllWithNull() {
  runtime::Errors& errors = application_.errors;
  for (const Waiting& sent : std::exchange(waiting_, {})) {
    if (const AnswerCallback call = sent.sender->callback) errors.guard([&] { call(nullptr); });
  }
}

}  // namespace net
