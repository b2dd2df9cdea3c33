// Tests the client's side of the network against a real web server, whose answers the test chooses.
#pragma once

#include <gmock/gmock.h>

#include <chrono>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "runtime/lists.h"
#include "server/http_server.h"
#include "tests/sent.h"

using runtime::Record;
using namespace std::chrono_literals;
using Milliseconds = std::chrono::duration<double, std::milli>;

// What a client of the game sends, by the last part of the request's path
constexpr char aLogin[] = "handshake", aPoll[] = "connect", aLogout[] = "disconnect", aMessage[] = "";

// An application with an HTTP client, and a server on this machine. Both only run while the test waits for
// something, and the client's clock only advances in `wait`.
struct Peer : testing::Test {
  using Exchange = server::HttpServer::ExchangePtr;

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock}};
  runtime::HttpClient client{application};
  std::vector<Exchange> requestsAtServer;  // have reached the server; `nextRequest` takes them from here
  server::HttpServer server{"127.0.0.1", 0,
                            [this](const Exchange& exchange) { requestsAtServer.push_back(exchange); }};

  std::string url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(server.port()) + path;
  }

  void runMainLoops() {
    application.turn();
    server.turn(0);
    awaitSentPackets();
  }
  // Returns false if it takes too long.
  bool runUntil(const std::function<bool()>& done) {
    for (int i = 0; i < 2000; ++i) {
      if (done()) return true;
      runMainLoops();
    }
    return false;
  }
  // Runs the client and the server until all requests and answers have arrived.
  void deliverMessages() {
    for (int i = 0; i < 50; ++i) runMainLoops();
  }
  // Runs the client and the server while this time passes on the client's clock.
  void wait(Milliseconds time) {
    for (double milliseconds = time.count(); milliseconds > 0; milliseconds -= 250) {
      clock->advance(std::min(milliseconds, 250.0));
      runMainLoops();
    }
  }

  // Waits for the next request and returns it, or null if none arrives.
  Exchange nextRequest() {
    if (!runUntil([this] { return !requestsAtServer.empty(); })) return nullptr;
    return runtime::takeFirst(requestsAtServer);
  }
};
