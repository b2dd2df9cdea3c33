// The game server, whose owner calls `turn` in a loop. `./run` starts one beside the game.
//
// Its parts pass requests on to each other: `HttpServer` receives them, `WaitingLine` decides whose turn it
// is, `Sessions` finds out which player has sent them, and `ClientEvents` answers them with the help of
// `Game`.
#pragma once

#include <cstdint>
#include <string>

#include "server/client_events.h"
#include "server/client_log.h"
#include "server/game.h"
#include "server/sessions.h"
#include "server/test_services.h"
#include "server/waiting_line.h"

namespace server {

class GameServer {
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

  Sessions& sessions() { return sessions_; }
  Database& database() { return database_; }
  Game& game() { return game_; }

 private:
  Sessions::Callbacks sessionCallbacks();
  Game::Clients clientsOfGame();
  void enqueue(const HttpServer::ExchangePtr& exchange);
  WaitingLine::Asker accountsToCharge(const Sessions::Request& request) const;
  bool serve(Sessions::Request& request);
  void sendAddress(HttpServer::Exchange& exchange) const;

  const Options options_;
  // Lines that clients cause are written to its log, which drops them when the client's limit is reached.
  ClientLog logLimiter_;
  runtime::Errors errors_{logLimiter_.log};
  runtime::Timers timers_;
  Sessions sessions_;
  Database database_;
  Game game_;
  ClientEvents clientEvents_;
  TestServices testServices_;
  WaitingLine waitingLine_;
  HttpServer http_;
  runtime::Timer diskTimer_{timers_, /*delay=*/1000, /*repeatCount=*/0,
                            [this] { database_.beginWritingToDisk(); }};
};

}  // namespace server
