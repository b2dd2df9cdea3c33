// Who is connected, and what still has to reach them: the server's end of the Bayeux protocol.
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

namespace server {

// A client hears everything through its polls: the server holds one until there is something to say. What a
// client doesn't acknowledge with its next poll is sent again, so nothing is lost and nothing comes twice.
class Sessions {
 public:
  // A login ends with a player's id or with a refusal, in the words that clients know. If it throws, they
  // hear "later" and ask again.
  struct Login {
    std::string player, refusal;
  };
  struct Game {
    std::function<Login(const runtime::Record& authentication, const HttpServer::Exchange& asker)> login;
    std::function<void(const std::string& player, const runtime::Record& data)> onRequest;
    // What he says on a channel of the game. Throws if nobody listens there.
    std::function<void(const std::string& player, const std::string& channel, const runtime::Record& data)>
        onPublish;
    std::function<void(const std::string& player, bool saysSo)> onLeave;  // otherwise he is only gone
    std::function<bool(const std::string& player, const std::string& run)> fightsIn;
    std::function<bool(const std::string& player, const std::string& channel)> mayHear;
  };

  Sessions(runtime::Timers& timers, runtime::Log& log, Game game);

  // The player, by the session that his device names; before a login the machine
  std::string askerOf(const HttpServer::Exchange& exchange) const;
  struct Request {
    HttpServer::ExchangePtr exchange;
    std::string asker, player, origin;  // the player is "" before a login, and the origin for this machine
    std::deque<std::string> messages = {};  // that are left, as texts, which take less memory
    runtime::Record replies = runtime::Record::array();
  };
  // His session doesn't end before it was served.
  std::shared_ptr<Request> makeRequest(const HttpServer::ExchangePtr& exchange);
  // Takes one of a player's messages, since each may be dear, and answers after the last. True: more wait.
  bool handleNext(Request& request);

  void answer(const std::string& player, runtime::Record data);  // to a request
  void push(const std::string& player, runtime::Record data);    // to somebody who didn't ask
  void deliver(const std::string& player, const char* channel, runtime::Record data);
  // To all who have subscribed and keep up. It leaves within half a second, or within two while others wait
  // to be served, together with what else is said then, or sooner with an answer to them: so everybody hears
  // everything in its order.
  void publish(const std::string& channel, const runtime::Record& data);
  void unsubscribe(const std::string& player, const std::string& channel);  // he has subscribed no longer
  // Lets all that was said leave. News can wait while requests do: whoever hears some asks again at once, and
  // with two thousand players that takes half of the server's time.
  void flush(bool isBusy = false);
  bool online(const std::string& player) const { return players_.contains(player); }
  std::string runOf(const std::string& player) const;  // of the program, through all its sessions

  // Sees every answer before it leaves. Tests delay, drop and garble here.
  std::function<void(const HttpServer::ExchangePtr& exchange, std::string answer)> sendAnswer;

 private:
  struct Session;
  using SessionPtr = std::shared_ptr<Session>;

  void handleMessage(Request& request, const runtime::Record& message, bool isAlone);
  runtime::Record reply(const runtime::Record& message, HttpServer::Exchange& exchange);
  runtime::Record handshake(const runtime::Record& message, HttpServer::Exchange& exchange);
  bool fightsElsewhere(const std::string& player, const std::string& run) const;
  void receive(Session& session, const std::string& channel, const runtime::Record& message);
  void subscribe(Session& session, const std::string& channel, bool listens);
  bool tryPoll(const runtime::Record& message, const HttpServer::ExchangePtr& exchange);
  void poll(const SessionPtr& session, const runtime::Record& message,
            const HttpServer::ExchangePtr& exchange);
  void enqueue(const SessionPtr& session, const std::string& message);
  void respond(const SessionPtr& session);
  void restartTimeout(const SessionPtr& session);
  void end(const SessionPtr& session, bool saysSo = false);
  SessionPtr ofDevice(const HttpServer::Exchange& exchange) const;  // none before a login
  SessionPtr find(const runtime::Record& message, const HttpServer::Exchange& exchange) const;

  runtime::Timers& timers_;
  runtime::Log& log_;
  Game game_;
  std::map<std::string, SessionPtr> sessions_;  // by client id
  std::map<std::string, SessionPtr> players_;   // the newest of each
  std::vector<SessionPtr> addressed_;           // since the last flush
  std::size_t waitingInAll_ = 0;                // bytes that players haven't acknowledged
  // Whoever hears news wakes and asks again. A part of the players does at a time, so that nobody else's
  // request waits for all of them.
  static constexpr unsigned parts = 10;
  unsigned part_ = 0, partsToNotify_ = 0;  // who is next, and how many parts haven't heard the newest yet
  double nextNews_ = -1000;                // when the next part hears them, in milliseconds
  unsigned logins_ = 0;
};

}  // namespace server
