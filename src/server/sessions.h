// Connected clients, and the messages for them: the server's side of the Bayeux protocol.
#pragma once

#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <nlohmann/json.hpp>
#include <string>
#include <vector>

#include "runtime/record.h"
#include "runtime/timer.h"
#include "server/http_server.h"
#include "server/news_turns.h"
#include "server/pending_messages.h"

namespace server {

// Clients receive everything by long polling: the server holds a poll until there is a message. What a client
// doesn't acknowledge with its next poll is sent again, so nothing is lost or arrives twice.
class Sessions {
 public:
  // The result of a login: the player's id, or the reason for a rejection, as a code that clients know. If
  // the function throws, clients get the code "later" and retry.
  struct Login {
    std::string player, refusal;
  };
  struct Callbacks {
    std::function<Login(const runtime::Record& authentication, const HttpServer::Exchange& asker)> login;
    std::function<void(const std::string& player, const runtime::Record& data)> onRequest;
    // Called when a player publishes a message on a channel. Throws if players can't publish there.
    std::function<void(const std::string& player, const std::string& channel, const runtime::Record& data)>
        onPublish;
    // Called when a session ends: after a logout, which is announced, a timeout or a newer login
    std::function<void(const std::string& player, bool isAnnounced)> onLeave;
    std::function<bool(const std::string& player, const std::string& clientRun)> isInDuel;
    std::function<bool(const std::string& player, const std::string& channel)> mayRead;
  };

  Sessions(runtime::Timers& timers, runtime::Log& log, Callbacks callbacks);

  std::string serverId;  // sent to clients at each login, so that they can tell servers apart

  // For the log: the player of the device's session, or the client's address before a login
  std::string askerOf(const HttpServer::Exchange& exchange) const;
  struct Request {
    HttpServer::ExchangePtr exchange;
    std::string asker;           // for the log
    std::string player, origin;  // `player` is "" before a login, `origin` is "" for this machine
    std::deque<std::string> queuedMessages = {};  // as texts, which take less memory
    runtime::Record replies = runtime::Record::array();
  };
  // The player's session doesn't time out until the request is handled.
  std::shared_ptr<Request> makeRequest(const HttpServer::ExchangePtr& exchange);
  // Handles the next message of a request, and answers when all are handled. Returns true if there are more.
  // Other requests can be handled in between, since a message may take long.
  bool handleNextMessage(Request& request);

  void answer(const std::string& player, runtime::Record data);  // the answer to a request
  void push(const std::string& player, runtime::Record data);    // a message that the client hasn't requested
  void deliver(const std::string& player, const char* channel, runtime::Record data);
  // Sends news to all subscribers except those with too many pending messages. It arrives within half a
  // second, or two under load, together with other news, and always before messages that are sent later.
  void publish(const std::string& channel, const runtime::Record& data);
  void unsubscribe(const std::string& player, const std::string& channel);  // from what `publish` sends
  // Sends pending messages. If `isBusy` is true, news is delayed. Clients that get news poll again at once,
  // and with two thousand players these polls would take half of the server's time.
  void flush(bool isBusy = false);
  bool online(const std::string& player) const { return players_.contains(player); }
  // Whether the player is offline, or has probably lost the connection: the client hasn't polled for 12 s.
  bool isSilent(const std::string& player) const;
  // The id of the client's run: from its start until it is closed, over all its sessions
  std::string clientRunOf(const std::string& player) const;

  // Sends each answer. Tests replace it to delay, drop and garble answers.
  std::function<void(const HttpServer::ExchangePtr& exchange, std::string answer)> sendAnswer;

 private:
  struct Session;
  using SessionPtr = std::shared_ptr<Session>;

  void handleFirstAndQueueRest(Request& request, const runtime::Record& messages);
  void handleMessage(Request& request, const runtime::Record& message, bool isAlone);
  runtime::Record reply(const runtime::Record& message, HttpServer::Exchange& exchange);
  runtime::Record handshake(const runtime::Record& message, HttpServer::Exchange& exchange);
  SessionPtr beginSession(const std::string& player, const std::string& clientRun);
  void replace(SessionPtr former, Session& newer);
  bool fightsOnOtherDevice(const std::string& player, const std::string& clientRun) const;
  void receive(Session& session, const std::string& channel, const runtime::Record& message);
  void subscribe(Session& session, const std::string& channel);
  bool tryPoll(const runtime::Record& message, const HttpServer::ExchangePtr& exchange);
  void holdPoll(const SessionPtr& session, const runtime::Record& message,
                const HttpServer::ExchangePtr& exchange);
  void answerPoll(const SessionPtr& session);
  void restartTimeout(const SessionPtr& session);
  void end(const SessionPtr& session, bool isAnnounced = false);
  void queueNextNews(double interval);
  void sendQueuedMessages();
  void freeMemory();
  SessionPtr sessionOfDevice(const HttpServer::Exchange& exchange) const;  // null before a login
  // The session that the message names; null if it isn't that of the device
  SessionPtr find(const runtime::Record& message, const HttpServer::Exchange& exchange) const;

  runtime::Timers& timers_;
  runtime::Log& log_;
  Callbacks callbacks_;
  std::map<std::string, SessionPtr> sessions_;  // by client id
  std::map<std::string, SessionPtr> players_;   // the latest session of each player
  std::vector<SessionPtr> sessionsToFlush_;     // sessions whose messages the next flush sends
  std::size_t pendingBytesOfAll_ = 0;           // size of all messages that players haven't acknowledged
  NewsTurns newsTurns_;
  unsigned logins_ = 0;
};

}  // namespace server
