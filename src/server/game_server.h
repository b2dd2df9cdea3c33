// The game server, whose owner calls `turn` in a loop. `./run` starts one beside the game.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "server/accounts.h"
#include "server/client_log.h"
#include "server/game.h"
#include "server/sessions.h"
#include "server/test_services.h"
#include "server/waiting_line.h"

namespace server {

class GameServer {
  ClientLog logLimiter_;
  runtime::Log& limitedLog_{logLimiter_.log};
  runtime::Errors errors_{limitedLog_};
  runtime::Timers timers_;

 public:
  struct Options {
    std::string address = "127.0.0.1";
    std::string publicAddress = "";     // URL of a web server in front of this one: "https://…"
    std::uint16_t port = 7780;          // 0: any that is free
    std::string database = ":memory:";  // path; ":memory:" lasts as long as the server
    // Purchases are free, and this server replaces the payment gateway and the image server.
    bool testStore = false;
    std::string newPlayersModel = "new";  // its name in server.json
  };
  GameServer(const Rules& rules, const runtime::Clock& clock, runtime::Log& fullLog, const Options& options);

  // Handles requests and runs the timers that are due. Waits up to `milliseconds` for a request. Use at most
  // 250, since timers advance no further in one turn.
  void turn(int milliseconds);
  std::string address() const;  // for clients: "http://127.0.0.1:7780"

  Sessions sessions;
  Database database;
  Game& game() { return game_; }

 private:
  Sessions::Callbacks sessionCallbacks();
  void enqueue(const HttpServer::ExchangePtr& exchange);
  WaitingLine::Asker accountsToCharge(const Sessions::Request& request);
  bool serve(Sessions::Request& request);
  void sendAddress(HttpServer::Exchange& exchange) const;
  Sessions::Login login(const runtime::Record& authentication, const HttpServer::Exchange& asker);
  void prepareSession(Player& player, const runtime::Record& authentication);
  void handleRequest(const std::string& player, const runtime::Record& data);
  void answerRequest(const std::string& player, const runtime::Record& request, runtime::Record answer);
  void answerWithFailure(const std::string& player, const runtime::Record& request, const std::string& error);
  bool mayRead(const std::string& player, const std::string& channel);
  void handlePublished(const std::string& player, const std::string& channel, const runtime::Record& data);

  const Options options_;
  const runtime::Clock& clock_;
  Game game_;
  Accounts accounts_;
  TestServices testServices_;
  struct KnownPlayer {
    double gameClockStart = 0;  // Unix time
    bool isRegular = false;
  };
  std::map<std::string, KnownPlayer> knownPlayers_;  // who have logged in
  WaitingLine waitingLine_;
  HttpServer http_;
};

}  // namespace server
