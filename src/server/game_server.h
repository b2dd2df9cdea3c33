// The game server: one object, turned by whoever owns it. `./run` starts one beside the game.
#pragma once

#include <cstdint>
#include <map>
#include <string>

#include "server/client_log.h"
#include "server/game.h"
#include "server/image_cache.h"
#include "server/sessions.h"
#include "server/waiting_line.h"

namespace server {

class GameServer {
  ClientLog clientLog_;
  runtime::Log& log_{clientLog_.log};
  runtime::Errors errors_{log_};
  runtime::Timers timers_;

 public:
  struct Options {
    std::string address = "127.0.0.1";
    std::string publicAddress = "";     // of a web server before it, where players find it: "https://…"
    std::uint16_t port = 7780;          // 0: any that is free
    std::string database = ":memory:";  // a file, or this for as long as the server lives
    bool testStore = false;  // sells for no money, and stands in for the payment gateway and the image server
    std::string like = "new";  // whom new players are like, of those in server.json
  };
  GameServer(const Rules& rules, const runtime::Clock& clock, runtime::Log& log, Options options);

  // Does what is due, or waits for something to come: 250 milliseconds at most.
  void turn(int milliseconds);
  std::string address() const;  // where games find it: "http://127.0.0.1:7780"

  Sessions sessions;
  Database database;
  Game& game() { return game_; }

 private:
  void enqueue(const HttpServer::ExchangePtr& exchange);
  bool serve(Sessions::Request& request);
  bool serveTestServices(HttpServer::Exchange& exchange);
  void book(const HttpServer::ExchangePtr& exchange,
            const std::function<std::string(const runtime::Record& told)>& change);
  Sessions::Login login(const runtime::Record& authentication, const HttpServer::Exchange& asker);
  bool isSigned(const std::string& player, const runtime::Record& proof);
  void admitNewcomer(const std::string& origin);
  void handleRequest(const std::string& player, const runtime::Record& data);
  bool mayHear(const std::string& player, const std::string& channel);
  void handlePublished(const std::string& player, const std::string& channel, const runtime::Record& data);

  const Options options_;
  ImageCache images_;
  const Rules& rules_;
  const runtime::Clock& clock_;
  Game game_;
  struct Known {
    double registered = 0;  // when his game clock began
    bool hasFought = false;
  };
  std::map<std::string, Known> known_;                    // players who have logged in
  std::map<std::string, std::vector<double>> newcomers_;  // when they came in the last minute, by origin
  WaitingLine line_;
  HttpServer http_;
};

}  // namespace server
