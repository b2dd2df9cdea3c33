// A web server whose answers the test chooses, and an HTTP client. Tests run the main loops of both.
#pragma once

#include <gmock/gmock.h>

#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "runtime/lists.h"
#include "server/http_server.h"
#include "tests/sent.h"

using runtime::Record;

struct Peer : testing::Test {
  using Exchange = server::HttpServer::ExchangePtr;

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  runtime::Application application{{.clock = clock}};
  runtime::HttpClient client{application};
  std::vector<Exchange> asked;
  server::HttpServer server{"127.0.0.1", 0, [this](const Exchange& exchange) { asked.push_back(exchange); }};

  std::string url(const std::string& path) const {
    return "http://127.0.0.1:" + std::to_string(server.port()) + path;
  }

  void turn() {
    application.turn();
    server.turn(0);
    awaitSentPackets();
  }
  // Runs both main loops without advancing the clock.
  bool turnUntil(const std::function<bool()>& done) {
    for (int i = 0; i < 2000; ++i) {
      if (done()) return true;
      turn();
    }
    return false;
  }
  void settle() {
    for (int i = 0; i < 50; ++i) turn();
  }
  void pass(double milliseconds) {
    for (; milliseconds > 0; milliseconds -= 250) {
      clock->advance(std::min(milliseconds, 250.0));
      turn();
    }
  }

  // Waits for the next request and returns it, or null if none arrives.
  Exchange next() {
    if (!turnUntil([this] { return !asked.empty(); })) return nullptr;
    return runtime::takeFirst(asked);
  }
};
