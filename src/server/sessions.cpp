#include "server/sessions.h"

#include <algorithm>
#include <cstring>
#include <nlohmann/json.hpp>
#include <set>

#include "net/message_extensions.h"
#include "runtime/lists.h"
#include "server/clean_text.h"
#include "server/secret.h"

using runtime::member, runtime::Record, runtime::toText;

namespace server {

static constexpr int longestPoll = 15000;     // milliseconds; then a poll is answered even without messages
static constexpr int longestSilence = 30000;  // milliseconds; then a session without a poll ends
// Milliseconds without a poll, after which the connection is probably lost. Phones don't poll while their
// player uses another app for some seconds. But if a failure has disconnected two players at the same time,
// one of them has been silent for about 15 s or more when the session of the other one ends.
static constexpr int suspiciousSilence = 12000;
static constexpr std::size_t mostSubscriptions = 20;
static constexpr std::size_t longestChannel = 100;  // characters of its name
// Bytes of pending messages: for all sessions, and above which a client gets no more news
static constexpr std::size_t mostPendingOfAll = 128 << 20;
static constexpr std::size_t mostPendingForNews = 256 << 10;
static constexpr char cookieName[] = "BAYEUX_BROWSER=";

struct Sessions::Session {
  std::string id, player, clientRun;
  std::string cookie() const { return id + "." + clientRun; }
  PendingMessages messages;
  unsigned newsGroup;  // players who get news together
  double lastAnswer;   // when a poll was last answered, in milliseconds; at first the time of the login
  std::set<std::string> subscriptions = {};
  HttpServer::ExchangePtr poll = {};  // null if the client isn't polling
  Record pollReply = {};
  bool isInBattle = false;                      // of any kind, as the last poll reported
  bool isReplaced = false;                      // by a newer login; ends once the client was notified
  std::weak_ptr<Session> replacedSession = {};  // by this login
  std::weak_ptr<Request> latestRequest = {};    // expires when it was handled
  runtime::DelayedCall timeout = {};
};

// Returns the messages of a request, of which there is at least one.
static Record messagesOf(const HttpServer::Exchange& exchange) {
  Record messages = exchange.json();
  if (!messages.is_array() || messages.empty()) throw std::runtime_error("not a list of messages");
  return messages;
}

// Begins the reply to a client's message, with those values that must be the same as in the message.
static Record replyTo(const Record& message, bool successful) {
  Record reply = Record::object();
  for (const char* name : {"id", "channel", "subscription"}) {
    const Record& value = member(message, name);
    if (value.is_string()) reply[name] = value;
  }
  reply["successful"] = successful;
  return reply;
}

// Returns the reply to a message that is rejected. `reconnect` is what the client shall do next: "retry",
// "handshake" (log in again) or "none".
static Record rejectionOf(const Record& message, const std::string& error, const char* reconnect) {
  Record reply = replyTo(message, /*successful=*/false);
  reply["error"] = error;
  reply["advice"] = {{"reconnect", reconnect}};
  return reply;
}

// Adds an error code to a rejected login. Clients know what to do or what to show then.
static void addLoginError(Record& rejection, const std::string& error) {
  rejection["ext"] = {{"com.acme.auth", {{"error_msg", error}}}};
}

// Invalid UTF-8 is replaced, since `dump` would throw otherwise.
static std::string toValidJson(const Record& record) {
  const auto replace = Record::error_handler_t::replace;
  return record.dump(/*indent=*/-1, /*indent_char=*/' ', /*ensure_ascii=*/false, replace);
}

Sessions::Sessions(runtime::Timers& timers, runtime::Log& log, Callbacks callbacks)
    : sendAnswer([](const auto& exchange, std::string answer) { exchange->answer(std::move(answer)); }),
      timers_(timers),
      log_(log),
      callbacks_(std::move(callbacks)) {}

// The client's cookie: "" if it was just started, and that of its last session after standby
static std::string cookieOf(const HttpServer::Exchange& exchange) {
  const std::string cookies = exchange.header("Cookie");  // such as "BAYEUX_BROWSER=1a2b.3c4d;__cfduid=5e"
  const std::size_t nameStart = cookies.find(cookieName);
  if (nameStart == std::string::npos) return "";
  const std::size_t valueStart = nameStart + std::strlen(cookieName);
  const std::size_t valueEnd = cookies.find(';', valueStart);  // npos if no other cookie follows
  return cookies.substr(valueStart, valueEnd - valueStart);
}

// The id of the client's run, which follows the session's id in a cookie; "" if it isn't one of this server
static std::string clientRunIn(const std::string& cookie) {
  const std::string run = cookie.substr(cookie.find('.') + 1);
  const bool hasOnlyHexDigits =
      std::ranges::all_of(run, [](unsigned char digit) { return std::isxdigit(digit); });
  const bool isOfThisServer = run.size() == randomSecretLength && hasOnlyHexDigits;
  return isOfThisServer ? run : "";
}

Sessions::SessionPtr Sessions::sessionOfDevice(const HttpServer::Exchange& exchange) const {
  const std::string cookie = cookieOf(exchange);  // the ids of the session and the client's run: "1a2b.3c4d"
  const std::string id = cookie.substr(0, cookie.find('.'));
  const auto found = sessions_.find(id);
  if (found == sessions_.end()) return nullptr;
  const SessionPtr& session = found->second;
  const bool isOfDevice = session->cookie() == cookie;
  return isOfDevice ? session : nullptr;
}

std::string Sessions::askerOf(const HttpServer::Exchange& exchange) const {
  const SessionPtr session = sessionOfDevice(exchange);
  if (session) return session->player;
  const std::string origin = exchange.origin();
  return origin.empty() ? "this machine" : origin;
}

std::shared_ptr<Sessions::Request> Sessions::makeRequest(const HttpServer::ExchangePtr& exchange) {
  const SessionPtr session = sessionOfDevice(*exchange);  // null before a login
  const auto request = std::make_shared<Request>(Request{.exchange = exchange,
                                                         .asker = askerOf(*exchange),
                                                         .player = session ? session->player : "",
                                                         .origin = exchange->origin()});
  if (session) session->latestRequest = request;  // `restartTimeout` keeps the session until this expires
  return request;
}

bool Sessions::handleNextMessage(Request& request) {
  try {
    const bool isFirstCall = request.queuedMessages.empty();
    if (isFirstCall) {  // later calls handle the messages that the first one has queued
      const Record messages = messagesOf(*request.exchange);
      const bool isPoll = messages.size() == 1 && tryPoll(messages[0], request.exchange);
      if (isPoll) return false;  // it is answered later
      handleFirstAndQueueRest(request, messages);
    } else {
      const Record message = runtime::parse(runtime::takeFirst(request.queuedMessages));
      handleMessage(request, message, /*isAlone=*/false);
    }
    const bool hasMore = !request.queuedMessages.empty();
    if (hasMore) return true;
  } catch (const std::exception& error) {
    const std::string size = std::to_string(request.exchange->body.size());
    log_.write("Rejected a request from " + request.asker + ", " + size + " bytes: " + messageForLog(error));
  }
  sendAnswer(request.exchange, toValidJson(request.replies));
  return false;
}

// Handles the first message of a request. The others follow in later calls of `handleNextMessage`.
void Sessions::handleFirstAndQueueRest(Request& request, const Record& messages) {
  if (messages.size() > net::maxMessagesPerRequest) {
    const SessionPtr session = find(messages[0], *request.exchange);
    if (session) end(session);
    throw std::runtime_error("too many messages");
  }

  const bool isAlone = messages.size() == 1;
  handleMessage(request, messages[0], isAlone);
  // Without a session, only a login is accepted, and only alone in its request. So all other messages are
  // rejected at once, which takes no time.
  const bool hadSession = !request.player.empty();  // when the request arrived
  for (std::size_t i = 1; i < messages.size(); ++i) {
    if (hadSession) {
      request.queuedMessages.push_back(messages[i].dump());
    } else {
      handleMessage(request, messages[i], /*isAlone=*/false);
    }
  }
}

// Adds the reply to a message, or its rejection, to the request's replies. `isAlone` is true if the request
// has no other messages.
void Sessions::handleMessage(Request& request, const Record& message, bool isAlone) {
  const bool isLogin = member(message, "channel") == "/meta/handshake";
  try {
    // Logins are expensive, so a request can't contain many of them.
    if (isLogin && !isAlone) throw std::runtime_error("a login must be the only message of its request");
    request.replies.push_back(reply(message, *request.exchange));
  } catch (const std::exception& error) {
    log_.write("Rejected a message from " + request.asker + ": " + messageForLog(error));
    const char* nextStep = isLogin ? "handshake" : "retry";
    Record rejection = rejectionOf(message, "400::Refused", /*reconnect=*/nextStep);
    // With the error "later", clients repeat the login. They wait longer after each failure.
    if (isLogin) addLoginError(rejection, "later");
    request.replies.push_back(std::move(rejection));
  }
}

// Handles a message of a client, and returns the reply.
Record Sessions::reply(const Record& message, HttpServer::Exchange& exchange) {
  const std::string channel = toText(member(message, "channel"));
  if (channel == "/meta/handshake") return handshake(message, exchange);
  const SessionPtr session = find(message, exchange);
  if (!session) return rejectionOf(message, "402::Unknown client", /*reconnect=*/"handshake");

  if (channel == "/meta/disconnect") {
    end(session, /*isAnnounced=*/true);
  } else if (channel == "/meta/subscribe") {
    subscribe(*session, toText(member(message, "subscription")));
  } else if (channel == "/meta/unsubscribe") {
    session->subscriptions.erase(toText(member(message, "subscription")));
  } else {
    receive(*session, channel, message);
  }
  return replyTo(message, /*successful=*/true);
}

// A login. Running clients also log in by themselves, such as after standby. They must not interrupt a battle
// on another device. But players may start the game on any device, which replaces their other clients.
Record Sessions::handshake(const Record& message, HttpServer::Exchange& exchange) {
  const Record& authentication = member(member(message, "ext"), "authentication");
  Login login = callbacks_.login(authentication, exchange);

  // Identifies the client program from its start until it is closed, over all its logins.
  std::string clientRun = clientRunIn(cookieOf(exchange));
  const bool isFirstLogin = clientRun.empty();  // since the client was started
  if (isFirstLogin) {
    clientRun = randomSecret();
  } else if (login.refusal.empty() && fightsOnOtherDevice(login.player, clientRun)) {
    login.refusal = "fights_elsewhere";
  }

  const bool isRejected = !login.refusal.empty();
  if (isRejected) {
    Record rejection = rejectionOf(message, "403::" + login.refusal, /*reconnect=*/"none");
    addLoginError(rejection, login.refusal);
    return rejection;
  }
  const SessionPtr session = beginSession(login.player, clientRun);
  exchange.headers["Set-Cookie"] = cookieName + session->cookie() + "; Path=/; HttpOnly";

  Record reply = replyTo(message, /*successful=*/true);
  reply["clientId"] = session->id;
  reply["version"] = "1.0";
  reply["supportedConnectionTypes"] = {"long-polling"};
  // With "ack", each poll shall acknowledge the last answer.
  reply["ext"] = {{"ack", true}, {"server_id", serverId}};
  reply["advice"] = {{"reconnect", "retry"}, {"interval", 0}, {"timeout", longestPoll}};
  return reply;
}

// Creates a session after a login. Another session of the player is replaced.
Sessions::SessionPtr Sessions::beginSession(const std::string& player, const std::string& clientRun) {
  const std::string id = randomSecret();
  ++logins_;
  const auto session = std::make_shared<Session>(Session{.id = id,
                                                         .player = player,
                                                         .clientRun = clientRun,
                                                         .messages = PendingMessages(pendingBytesOfAll_),
                                                         .newsGroup = logins_ % NewsTurns::numGroups,
                                                         .lastAnswer = timers_.now()});
  const auto former = players_.find(player);
  if (former != players_.end()) replace(former->second, *session);
  sessions_[id] = session;
  players_[player] = session;

  restartTimeout(session);
  return session;
}

// Replaces a player's session after a newer login. It stays until its client was notified.
void Sessions::replace(SessionPtr former, Session& newer) {
  push(former->player, {{"__cmd", "session.conflict"}});
  former->isReplaced = true;
  newer.replacedSession = former;
  players_.erase(former->player);
  callbacks_.onLeave(former->player, /*isAnnounced=*/false);

  // Only one replaced session stays: if a third login replaces the second session, the first one ends now.
  const SessionPtr oldest = former->replacedSession.lock();  // null if it was destroyed already
  const bool isOldestLeft = oldest && sessions_.contains(oldest->id);
  if (!isOldestLeft) return;
  if (oldest->poll) {
    answerPoll(oldest);  // notifies the client, and ends the session
  } else {
    end(oldest);
  }
}

std::string Sessions::clientRunOf(const std::string& player) const {
  const auto found = players_.find(player);
  const bool isOnline = found != players_.end();
  return isOnline ? found->second->clientRun : "";
}

bool Sessions::isSilent(const std::string& player) const {
  const auto found = players_.find(player);
  const bool isOnline = found != players_.end();
  if (!isOnline) return true;
  const Session& session = *found->second;
  const bool isPolling = session.poll != nullptr;
  return !isPolling && timers_.now() - session.lastAnswer >= suspiciousSilence;
}

// True if the player fights on another device that is online. While a duel is suspended, any device may be
// used. `clientRun` identifies the client program on this device.
bool Sessions::fightsOnOtherDevice(const std::string& player, const std::string& clientRun) const {
  const auto found = players_.find(player);
  const bool isOnline = found != players_.end();
  if (!isOnline) return false;
  const Session& latest = *found->second;
  const bool isOnThisDevice = latest.clientRun == clientRun;
  if (isOnThisDevice) return false;

  // The server only knows of duels. Clients report all battles, but not before their next poll.
  return latest.isInBattle || callbacks_.isInDuel(player, latest.clientRun);
}

Sessions::SessionPtr Sessions::find(const Record& message, const HttpServer::Exchange& exchange) const {
  const SessionPtr session = sessionOfDevice(exchange);
  const bool isNamed = session && member(message, "clientId") == session->id;
  return isNamed ? session : nullptr;
}

// From now on, the client gets what is published on this channel. Throws an error if that isn't allowed.
void Sessions::subscribe(Session& session, const std::string& channel) {
  if (session.subscriptions.size() >= mostSubscriptions || channel.size() > longestChannel) {
    throw std::runtime_error("too many subscriptions");
  }
  const bool isAllowed = callbacks_.mayRead(session.player, channel);
  if (!isAllowed) throw std::runtime_error("the player isn't in this channel");
  session.subscriptions.insert(channel);
}

// Passes a message for the game on to it.
void Sessions::receive(Session& session, const std::string& channel, const Record& message) {
  const Record& data = member(message, "data");
  if (!data.is_object()) throw std::runtime_error("a request has to be a JSON object");

  // The signature is a hash without a secret. So it proves nothing, but a wrong one reveals a faulty client.
  const Record& signature = member(member(message, "ext"), "sig");
  const bool isSigned = signature == net::SignatureExtension::signRequest(data);
  if (!isSigned) log_.write(session.player + ": wrong signature for " + quote(member(data, "__cmd")));

  if (session.isReplaced) return;  // the player has logged in again since then
  if (channel == "/do") {
    callbacks_.onRequest(session.player, data);
  } else {
    callbacks_.onPublish(session.player, channel, data);
  }
}

// Polls

// If the message is a poll, keeps its exchange until there are messages for the client. Returns false if it
// isn't a valid poll.
bool Sessions::tryPoll(const Record& message, const HttpServer::ExchangePtr& exchange) {
  const bool isPoll = member(message, "channel") == "/meta/connect";
  if (!isPoll) return false;
  const SessionPtr session = find(message, *exchange);
  if (!session) return false;
  holdPoll(session, message, exchange);
  return true;
}

// Answers the poll if urgent messages are waiting. Otherwise it stays open until `flush` has messages for it.
void Sessions::holdPoll(const SessionPtr& session, const Record& message,
                        const HttpServer::ExchangePtr& exchange) {
  if (session->poll) sendAnswer(session->poll, "[]");  // the client has given up its last poll
  const Record& ext = member(message, "ext");
  session->messages.acknowledge(/*lastReceived=*/member(ext, "ack"));
  session->isInBattle = member(ext, "fights") == true;
  session->poll = exchange;
  session->pollReply = replyTo(message, /*successful=*/true);

  const bool wantsAnswerAtOnce = member(member(message, "advice"), "timeout") == 0;
  if (wantsAnswerAtOnce || session->messages.hasUrgent()) return answerPoll(session);

  // The remaining messages are news. This player's group may have had its turn while the client wasn't
  // polling. So each group gets another one.
  if (session->messages.hasWaiting()) newsTurns_.grantToAll();
  restartTimeout(session);
}

// Answers the session's poll with all waiting messages.
void Sessions::answerPoll(const SessionPtr& session) {
  const std::vector<std::string>& messages = session->messages.startAnswer();
  session->pollReply["ext"] = {{"ack", session->messages.answerNumber()}};
  std::string answer = "[" + session->pollReply.dump();
  for (const std::string& message : messages) answer += "," + message;
  answer += "]";

  const HttpServer::ExchangePtr poll = session->poll;
  session->poll = nullptr;
  session->lastAnswer = timers_.now();
  sendAnswer(poll, std::move(answer));
  if (session->isReplaced) {
    end(session);  // its client has now been notified
  } else {
    restartTimeout(session);
  }
}

// Restarts the session's timer. When the time is up, the poll is answered even without messages. If there is
// no poll, the client has been silent for too long, and the session ends.
void Sessions::restartTimeout(const SessionPtr& session) {
  const auto onTimeout = [this, id = session->id] {
    const SessionPtr session = sessions_.at(id);
    const bool isRequestWaiting = !session->latestRequest.expired();  // hasn't been handled yet
    if (session->poll) {
      answerPoll(session);
    } else if (isRequestWaiting) {
      restartTimeout(session);
    } else {
      end(session);
    }
  };
  const int duration = session->poll ? longestPoll : longestSilence;
  session->timeout = runtime::DelayedCall(timers_, duration, onTimeout);
}

// Ends a session. `isAnnounced` is true if the player has logged out.
void Sessions::end(const SessionPtr& session, bool isAnnounced) {
  session->timeout.cancel();
  if (session->poll) {
    const HttpServer::ExchangePtr poll = session->poll;
    session->poll = nullptr;
    sendAnswer(poll, Record::array({session->pollReply}).dump());
  }
  session->messages.clear();
  sessions_.erase(session->id);
  if (session->isReplaced) return;  // the player has a newer session
  players_.erase(session->player);
  callbacks_.onLeave(session->player, isAnnounced);
}

// Messages of the game

void Sessions::answer(const std::string& player, Record data) { deliver(player, "/do", std::move(data)); }

void Sessions::push(const std::string& player, Record data) {
  deliver(player, "/notification", std::move(data));
}

static std::string messageOf(const std::string& channel, Record data) {
  const Record message = {{"channel", channel}, {"data", std::move(data)}};
  return toValidJson(message);
}

// Sends a message to the player with the next `flush`. Does nothing if the player is offline.
void Sessions::deliver(const std::string& player, const char* channel, Record data) {
  const auto found = players_.find(player);
  const bool isOnline = found != players_.end();
  if (!isOnline) return;
  const SessionPtr& session = found->second;
  session->messages.add(messageOf(channel, std::move(data)), PendingMessages::Kind::urgent);
  sessionsToFlush_.push_back(session);
}

void Sessions::publish(const std::string& channel, const Record& data) {
  const std::string message = messageOf(channel, data);
  for (const auto& [player, session] : players_) {
    if (!session->subscriptions.contains(channel)) continue;
    // Clients with too many pending messages miss the news. Otherwise any player could cause so much news
    // that clients with slow connections lose their session, and their duel with it.
    const bool keepsUp = session->messages.bytes() < mostPendingForNews;
    if (keepsUp) session->messages.add(message, PendingMessages::Kind::news);
  }
  newsTurns_.grantToAll();
}

void Sessions::unsubscribe(const std::string& player, const std::string& channel) {
  const auto found = players_.find(player);
  const bool isOnline = found != players_.end();
  if (isOnline) found->second->subscriptions.erase(channel);
}

void Sessions::flush(bool isBusy) {
  const double newsInterval = isBusy ? 2000 : 500;  // milliseconds, for each player
  queueNextNews(newsInterval);
  sendQueuedMessages();
  freeMemory();
}

// Queues the news of all players whose turn it is.
void Sessions::queueNextNews(double interval) {
  while (const std::optional<unsigned> group = newsTurns_.nextGroup(timers_.now(), interval)) {
    for (const auto& [player, session] : players_) {
      const bool hasTurn = session->newsGroup == *group;
      if (hasTurn && session->messages.hasWaiting()) sessionsToFlush_.push_back(session);
    }
  }
}

// Answers the polls of all sessions that are queued. Clients that aren't polling get their messages later.
void Sessions::sendQueuedMessages() {
  const std::vector<SessionPtr> sessions = std::move(sessionsToFlush_);
  sessionsToFlush_.clear();
  for (const SessionPtr& session : sessions) {
    const bool hasEnded = !sessions_.contains(session->id);
    if (hasEnded) continue;
    if (session->messages.isFull()) {
      log_.write(session->player + " is disconnected: too much data waits for the next poll");
      end(session);
    } else if (session->poll && session->messages.hasWaiting()) {
      answerPoll(session);
    }
  }
}

// Ends the sessions for which the most data waits, until all sessions together are within the limit.
void Sessions::freeMemory() {
  while (pendingBytesOfAll_ > mostPendingOfAll) {
    const auto pendingBytesOf = [](const auto& entry) { return entry.second->messages.bytes(); };
    const SessionPtr fullest = std::ranges::max_element(sessions_, {}, pendingBytesOf)->second;
    log_.write(fullest->player + " is disconnected to free memory: the most data waits for this player");
    end(fullest);
  }
}

}  // namespace server
