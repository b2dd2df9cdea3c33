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

static constexpr int longestPoll = 15000, longestSilence = 30000;  // milliseconds
static constexpr std::size_t mostSubscriptions = 20, longestChannel = 100;
static constexpr std::size_t mostWaiting = 8 << 20,
                             mostWaitingInAll = 128 << 20;  // bytes for a session, and for all
static constexpr std::size_t mostNews = 256 << 10;          // bytes; clients with more pending data miss news
static constexpr char cookieName[] = "BAYEUX_BROWSER=";

struct Sessions::Session {
  std::string id, player, run;
  std::string cookie() const { return id + "." + run; }
  std::set<std::string> subscriptions = {};
  std::vector<std::string> waiting = {};  // for the next poll
  std::vector<std::string> sent = {};     // not acknowledged yet
  std::size_t bytes = 0;                  // bytes of all pending messages
  bool isUrgent = false;                  // messages other than news are waiting
  int answers = 0;                        // number of answered polls
  unsigned part = 0;                      // group of players who get news together
  HttpServer::ExchangePtr poll = {};
  Record pollReply = {};
  bool fights = false;                 // whether the player is in a duel, as the last poll reported
  bool replaced = false;               // a newer login has replaced it; ends once the client was notified
  std::weak_ptr<Session> former = {};  // the session that this login has replaced
  std::weak_ptr<Request> newest = {};  // the latest request, until it is handled
  runtime::DelayedCall due = {};
};

static Record messagesOf(const HttpServer::Exchange& exchange) {
  Record messages = exchange.json();
  if (!messages.is_array() || messages.empty()) throw std::runtime_error("not a list of messages");
  return messages;
}

static Record replyTo(const Record& message, bool successful) {
  Record reply = Record::object();
  for (const char* name : {"id", "channel", "subscription"}) {
    if (const Record& value = member(message, name); value.is_string()) reply[name] = value;
  }
  reply["successful"] = successful;
  return reply;
}

static Record refuse(const Record& message, const std::string& error, const char* reconnect) {
  Record reply = replyTo(message, false);
  reply["error"] = error;
  reply["advice"] = {{"reconnect", reconnect}};
  return reply;
}

Sessions::Sessions(runtime::Timers& timers, runtime::Log& log, Game game)
    : sendAnswer([](const auto& exchange, std::string answer) { exchange->answer(std::move(answer)); }),
      timers_(timers),
      log_(log),
      game_(std::move(game)) {}

// The client's cookie; "" if there is none. Clients that were just started send none. After standby, clients
// send the cookie of their last session.
static std::string cookieOf(const HttpServer::Exchange& exchange) {
  const std::string cookies = exchange.header("Cookie");
  const std::size_t place = cookies.find(cookieName);
  if (place == std::string::npos) return "";
  const std::size_t start = place + std::strlen(cookieName);
  return cookies.substr(start, cookies.find(';', start) - start);
}

static std::string runIn(const std::string& cookie) {
  const std::string run = cookie.substr(cookie.find('.') + 1);
  const bool isOurs = run.size() == secretText().size() &&
                      std::ranges::all_of(run, [](unsigned char digit) { return std::isxdigit(digit); });
  return isOurs ? run : "";
}

Sessions::SessionPtr Sessions::ofDevice(const HttpServer::Exchange& exchange) const {
  const std::string cookie = cookieOf(exchange);
  const auto found = sessions_.find(cookie.substr(0, cookie.find('.')));
  return found != sessions_.end() && found->second->cookie() == cookie ? found->second : nullptr;
}

std::string Sessions::askerOf(const HttpServer::Exchange& exchange) const {
  if (const SessionPtr session = ofDevice(exchange)) return session->player;
  const std::string origin = exchange.origin();
  return origin.empty() ? "this machine" : origin;
}

std::shared_ptr<Sessions::Request> Sessions::makeRequest(const HttpServer::ExchangePtr& exchange) {
  const SessionPtr session = ofDevice(*exchange);
  const auto request = std::make_shared<Request>(
      Request{exchange, askerOf(*exchange), session ? session->player : "", exchange->origin()});
  if (session) session->newest = request;
  return request;
}

bool Sessions::handleNext(Request& request) {
  try {
    if (!request.messages.empty()) {
      handleMessage(request, runtime::parse(runtime::takeFirst(request.messages)), false);
    } else {
      const Record messages = messagesOf(*request.exchange);
      if (messages.size() == 1 && tryPoll(messages[0], request.exchange)) return false;
      if (messages.size() > net::mostMessages) {
        if (const SessionPtr session = find(messages[0], *request.exchange)) end(session);
        throw std::runtime_error("too many messages");
      }
      for (const Record& message : messages) {
        const bool waits = !request.player.empty() && &message != &messages[0];
        waits ? request.messages.push_back(message.dump())
              : handleMessage(request, message, messages.size() == 1);
      }
    }
    if (!request.messages.empty()) return true;
  } catch (const std::exception& error) {
    log_.write("Rejected a request from " + request.asker + ", " +
               std::to_string(request.exchange->body.size()) + " bytes: " + faultOf(error));
  }
  sendAnswer(request.exchange, request.replies.dump(-1, ' ', false, Record::error_handler_t::replace));
  return false;
}

void Sessions::handleMessage(Request& request, const Record& message, bool isAlone) {
  const bool comesIn = member(message, "channel") == "/meta/handshake";
  try {
    if (comesIn && !isAlone)
      throw std::runtime_error("a login must be the only message of its request");  // logins are expensive
    request.replies.push_back(reply(message, *request.exchange));
  } catch (const std::exception& error) {
    log_.write("Rejected a message from " + request.asker + ": " + faultOf(error));
    request.replies.push_back(refuse(message, "400::Refused", comesIn ? "handshake" : "retry"));
    // With the error "later", clients repeat the login. They wait longer after each failure.
    if (comesIn) request.replies.back()["ext"] = {{"com.acme.auth", {{"error_msg", "later"}}}};
  }
}

Record Sessions::reply(const Record& message, HttpServer::Exchange& exchange) {
  const std::string channel = toText(member(message, "channel"));
  if (channel == "/meta/handshake") return handshake(message, exchange);
  const SessionPtr session = find(message, exchange);
  if (!session) return refuse(message, "402::Unknown client", "handshake");
  if (channel == "/meta/disconnect") {
    end(session, true);
  } else if (channel == "/meta/subscribe" || channel == "/meta/unsubscribe") {
    subscribe(*session, toText(member(message, "subscription")), channel == "/meta/subscribe");
  } else {
    receive(*session, channel, message);
  }
  return replyTo(message, true);
}

Record Sessions::handshake(const Record& message, HttpServer::Exchange& exchange) {
  Login login = game_.login(member(member(message, "ext"), "authentication"), exchange);
  std::string run = runIn(cookieOf(exchange));
  if (run.empty()) {
    // A client that was just started has no id for its run. With a new id, its login replaces the player's
    // other clients.
    run = secretText();
  } else if (login.refusal.empty() && fightsElsewhere(login.player, run)) {
    login.refusal = "fights_elsewhere";
  }
  if (!login.refusal.empty()) {
    Record reply = refuse(message, "403::" + login.refusal, "none");
    reply["ext"] = {{"com.acme.auth", {{"error_msg", login.refusal}}}};
    return reply;
  }
  const std::string id = secretText();
  const auto session = std::make_shared<Session>(Session{id, login.player, run});
  if (const auto found = players_.find(login.player); found != players_.end()) {
    const SessionPtr older = found->second;
    push(login.player, {{"__cmd", "session.conflict"}});
    older->replaced = true;
    session->former = older;
    players_.erase(found);
    game_.onLeave(login.player, false);
    // At most one replaced session of a player waits to be notified, so that a thousand logins a second don't
    // leave more behind.
    if (const SessionPtr oldest = older->former.lock(); oldest && sessions_.contains(oldest->id)) {
      oldest->poll ? respond(oldest) : end(oldest);
    }
  }
  sessions_[session->id] = players_[session->player] = session;
  session->part = ++logins_ % parts;
  restartTimeout(session);
  exchange.headers["Set-Cookie"] = cookieName + session->cookie() + "; Path=/; HttpOnly";

  Record reply = replyTo(message, true);
  reply["clientId"] = session->id;
  reply["version"] = "1.0";
  reply["supportedConnectionTypes"] = {"long-polling"};
  reply["ext"] = {{"ack", true}};
  reply["advice"] = {{"reconnect", "retry"}, {"interval", 0}, {"timeout", longestPoll}};
  return reply;
}

std::string Sessions::runOf(const std::string& player) const {
  const auto found = players_.find(player);
  return found == players_.end() ? "" : found->second->run;
}

// True if the player fights on another device that is online. While a duel is suspended, any device may be
// used.
bool Sessions::fightsElsewhere(const std::string& player, const std::string& run) const {
  const auto found = players_.find(player);
  if (found == players_.end() || found->second->run == run) return false;
  const Session& latest = *found->second;
  return latest.fights || game_.fightsIn(player, latest.run);
}

Sessions::SessionPtr Sessions::find(const Record& message, const HttpServer::Exchange& exchange) const {
  const SessionPtr session = ofDevice(exchange);
  return session && member(message, "clientId") == session->id ? session : nullptr;
}

void Sessions::subscribe(Session& session, const std::string& channel, bool listens) {
  if (!listens) {
    session.subscriptions.erase(channel);
    return;
  }
  if (session.subscriptions.size() >= mostSubscriptions || channel.size() > longestChannel) {
    throw std::runtime_error("too many subscriptions");
  }
  if (!game_.mayRead(session.player, channel)) throw std::runtime_error("the player isn't in this channel");
  session.subscriptions.insert(channel);
}

void Sessions::receive(Session& session, const std::string& channel, const Record& message) {
  const Record& data = member(message, "data");
  if (!data.is_object()) throw std::runtime_error("a request has to be a JSON object");
  if (member(member(message, "ext"), "sig") != net::SignatureExtension::signRequest(data)) {
    log_.write(session.player + ": wrong signature for " + quote(member(data, "__cmd")));
  }
  if (session.replaced) return;
  if (channel == "/do") return game_.onRequest(session.player, data);
  game_.onPublish(session.player, channel, data);
}

// Polls

bool Sessions::tryPoll(const Record& message, const HttpServer::ExchangePtr& exchange) {
  const SessionPtr session =
      member(message, "channel") == "/meta/connect" ? find(message, *exchange) : nullptr;
  if (session) poll(session, message, exchange);
  return session != nullptr;
}

void Sessions::poll(const SessionPtr& session, const Record& message,
                    const HttpServer::ExchangePtr& exchange) {
  if (session->poll) sendAnswer(session->poll, "[]");  // the client has given up its last poll
  const Record& arrived = member(member(message, "ext"), "ack");
  if (arrived.is_number() && arrived != session->answers) {
    session->waiting.insert(session->waiting.begin(), session->sent.begin(), session->sent.end());
    session->isUrgent = true;
  } else {
    std::size_t arrivedBytes = 0;
    for (const std::string& message : session->sent) arrivedBytes += message.size();
    session->bytes -= arrivedBytes;
    waitingInAll_ -= arrivedBytes;
  }
  session->sent.clear();
  session->fights = member(member(message, "ext"), "fights") == true;
  session->poll = exchange;
  session->pollReply = replyTo(message, true);
  const Record& patience = member(member(message, "advice"), "timeout");
  if ((!session->waiting.empty() && session->isUrgent) || patience == 0) return respond(session);
  // This client's group of players may already have got its news, so all groups are notified once more.
  if (!session->waiting.empty()) partsToNotify_ = parts;
  restartTimeout(session);
}

void Sessions::respond(const SessionPtr& session) {
  session->pollReply["ext"] = {{"ack", ++session->answers}};
  std::string messages = "[" + session->pollReply.dump();
  for (const std::string& message : session->waiting) messages += "," + message;
  session->sent = std::exchange(session->waiting, {});
  session->isUrgent = false;
  sendAnswer(std::exchange(session->poll, nullptr), messages + "]");
  if (session->replaced) return end(session);
  restartTimeout(session);
}

void Sessions::restartTimeout(const SessionPtr& session) {
  const auto call = [this, id = session->id] {
    const SessionPtr session = sessions_.at(id);
    if (session->poll) {
      respond(session);
    } else if (!session->newest.expired()) {
      restartTimeout(session);  // a request of the client hasn't been handled yet
    } else {
      end(session);
    }
  };
  session->due = runtime::DelayedCall(timers_, session->poll ? longestPoll : longestSilence, call);
}

void Sessions::end(const SessionPtr& session, bool isAnnounced) {
  session->due.cancel();
  if (session->poll)
    sendAnswer(std::exchange(session->poll, nullptr), Record::array({session->pollReply}).dump());
  waitingInAll_ -= std::exchange(session->bytes, 0);
  sessions_.erase(session->id);
  if (session->replaced) return;
  players_.erase(session->player);
  game_.onLeave(session->player, isAnnounced);
}

// Messages of the game

void Sessions::answer(const std::string& player, Record data) { deliver(player, "/do", std::move(data)); }

void Sessions::push(const std::string& player, Record data) {
  deliver(player, "/notification", std::move(data));
}

static std::string messageOf(const std::string& channel, Record data) {
  const Record message = {{"channel", channel}, {"data", std::move(data)}};
  return message.dump(-1, ' ', false, Record::error_handler_t::replace);
}

void Sessions::deliver(const std::string& player, const char* channel, Record data) {
  const auto session = players_.find(player);
  if (session == players_.end()) return;
  enqueue(session->second, messageOf(channel, std::move(data)));
  session->second->isUrgent = true;
  addressed_.push_back(session->second);
}

void Sessions::enqueue(const SessionPtr& session, const std::string& message) {
  // The client doesn't fetch its messages, so the next flush ends its session.
  if (session->bytes > mostWaiting) return;
  session->waiting.push_back(message);
  session->bytes += message.size();
  waitingInAll_ += message.size();
}

// Clients with too many pending messages miss the news. Otherwise any player could cause so much news that
// clients with slow connections lose their session, and their duel with it.
void Sessions::publish(const std::string& channel, const Record& data) {
  const std::string message = messageOf(channel, data);
  for (const auto& [player, session] : players_) {
    const bool keepsUp = session->bytes < mostNews;
    if (keepsUp && session->subscriptions.contains(channel)) enqueue(session, message);
  }
  partsToNotify_ = parts;
}

void Sessions::unsubscribe(const std::string& player, const std::string& channel) {
  if (const auto session = players_.find(player); session != players_.end()) {
    session->second->subscriptions.erase(channel);
  }
}

void Sessions::flush(bool isBusy) {
  const double betweenNews = isBusy ? 2000 : 500;  // milliseconds, for each player
  nextNews_ = std::max(nextNews_, timers_.now() - betweenNews);
  for (; partsToNotify_ > 0 && nextNews_ <= timers_.now(); nextNews_ += betweenNews / parts) {
    --partsToNotify_;
    part_ = (part_ + 1) % parts;
    for (const auto& [player, session] : players_) {
      if (session->part == part_ && !session->waiting.empty()) addressed_.push_back(session);
    }
  }
  for (const SessionPtr& session : std::exchange(addressed_, {})) {
    if (!sessions_.contains(session->id)) continue;
    if (session->bytes > mostWaiting) {
      log_.write(session->player + " is disconnected: too much data waits for the next poll");
      end(session);
    } else if (session->poll && !session->waiting.empty()) {
      respond(session);
    }
  }
  while (waitingInAll_ > mostWaitingInAll) {
    const SessionPtr fullest = std::ranges::max_element(sessions_, {}, [](const auto& entry) {
                                 return entry.second->bytes;
                               })->second;
    log_.write(fullest->player + " is disconnected to free memory: the most data waits for this player");
    end(fullest);
  }
}

}  // namespace server
