// A game server and its clients in one process, with a clock that the test controls
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <deque>
#include <nlohmann/json.hpp>

#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "server/game_server.h"
#include "tests/folders.h"
#include "tests/sent.h"

using runtime::member, runtime::Record;

struct GameFixture : testing::Test {
  // A player's device
  struct Client {
    runtime::Application application;
    runtime::HttpClient http{application};
    net::HTTP requests{application, http};
    net::BayeuxServerBackend link;
    std::vector<Record> pushes;
    bool connected = false;
    std::string refusal;
    runtime::Listener listener =
        link.notifications.add([this](const Record& push) { pushes.push_back(push); });

    Client(std::shared_ptr<runtime::Clock> clock, const std::string& server, const std::string& name,
           Record auth = {})
        : application({.clock = clock}),
          link(application, http, requests, config(server, name, std::move(auth))) {
      link.start([this](bool) { connected = true; },
                 [this](const std::string& reason) {
                   refusal = reason;
                   return false;
                 });
    }
    static net::BayeuxServerConfig config(const std::string& server, const std::string& name, Record auth) {
      net::BayeuxServerConfig config;
      config.BALANCER_URL = server + "/pavlyte_release/selector/";
      config.SERVER_PROTOCOL = "pavlyte_release";
      config.LOGIN_PLATFORM_ID = "se";
      config.VIEWER_ID = name;
      config.AUTH_DATA = runtime::share(std::move(auth));
      return config;
    }
    // Removes and returns the first push whose "__cmd" has this name. Pushes of a battle are found by their
    // "event" instead. Returns null if there is none.
    Record takePush(const std::string& name) {
      const auto push = std::ranges::find_if(pushes, [&](const Record& push) {
        return member(push, push["__cmd"] == "gameplay" ? "event" : "__cmd") == name;
      });
      if (push == pushes.end()) return nullptr;
      Record heard = *push;
      pushes.erase(push);
      return heard;
    }
  };

  static const server::Rules& rules() {
    static const server::Rules rules(applicationFolder() / "assets",
                                     projectFolder() / "tests/lobby/devices/rules.json");
    return rules;
  }

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  std::vector<std::string> logged;
  runtime::Log log;
  std::unique_ptr<server::GameServer> server;
  std::deque<std::unique_ptr<Client>> clients;

  GameFixture() {
    clock->startedAt = 1.7e12;
    log.sink = [this](const std::string& line) { logged.push_back(line); };
    start({.port = 0});
  }
  void start(const server::GameServer::Options& options) {
    server = std::make_unique<server::GameServer>(rules(), *clock, log, options);
  }

  void turn() {
    for (const auto& client : clients) client->application.turn();
    server->turn(0);
    awaitSentPackets();
  }
  // Runs clients and server until `done` returns true, while the game's clock stands still. Returns false if
  // that never happens.
  bool until(const std::function<bool()>& done) {
    for (int i = 0; i < 4000; ++i) {
      if (done()) return true;
      turn();
    }
    return false;
  }
  void settle() {
    for (int i = 0; i < 40; ++i) turn();
  }
  void pass(double milliseconds) {
    for (; milliseconds > 0; milliseconds -= 250) {
      clock->advance(std::min(milliseconds, 250.0));
      turn();
    }
    settle();
  }

  Client& logIn(const std::string& name, Record auth = {}) {
    clients.push_back(std::make_unique<Client>(clock, server->address(), name, std::move(auth)));
    Client& client = *clients.back();
    EXPECT_TRUE(until([&] { return client.connected || !client.refusal.empty(); })) << name;
    return client;
  }
  // Sends a request and returns the answer, or null if the request was rejected.
  Record ask(Client& client, const std::string& name, Record data = Record::object()) {
    std::optional<Record> answer;
    const auto sent = client.link.enqueueRequest(
        name, std::move(data), [&](const runtime::RecordPtr& given) { answer = given ? *given : Record(); });
    EXPECT_TRUE(sent.sent()) << name;
    EXPECT_TRUE(until([&] { return answer.has_value(); })) << name << ": no answer";
    return answer.value_or(nullptr);
  }
  static bool isRefused(const Record& answer) { return answer.is_null() || answer.contains("error"); }
  // Sends a request that belongs to a family, such as command(anna, "misc", "practice_reward").
  Record command(Client& client, const std::string& family, const std::string& name,
                 Record data = Record::object()) {
    data["command"] = name;
    return ask(client, family + ".commands", std::move(data));
  }
  // The player's saved record
  Record saved(const std::string& name) {
    return server->database.find(server::Database::Table::players, "se@" + name).value();
  }
  void edit(const std::string& name, const std::function<void(Record& player)>& change) {
    Record player = saved(name);
    change(player);
    server->database.save(server::Database::Table::players, "se@" + name, player);
  }
};
