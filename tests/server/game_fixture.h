// A game server and its clients in one process
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <deque>
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "server/game_server.h"
#include "tests/folders.h"
#include "tests/sent.h"

using namespace std::chrono_literals;
using runtime::member, runtime::Record;

// Runs a complete game server and the players' clients, which send it real requests. Nobody is logged in yet.
// The server starts with an empty database and the rules of the game. Server and clients share a clock, which
// stands still except in `pass` and `skipTime`.
struct GameFixture : testing::Test {
  using Milliseconds = std::chrono::duration<double, std::milli>;

  // The connection of a player's device. The game itself doesn't run.
  struct Client {
    GameFixture& test;
    runtime::Application application;
    runtime::HttpClient http{application};
    net::HTTP requests{application, http};
    net::BayeuxServerBackend link;
    std::vector<Record> messages;  // from the server, without answers to requests
    bool isLoggedIn = false;
    std::string loginError;  // the server's reason for rejecting the login, such as "wrong_key"
    runtime::Listener listener =
        link.notifications.add([this](const Record& message) { messages.push_back(message); });

    Client(GameFixture& test, std::shared_ptr<runtime::Clock> clock, const std::string& server,
           const std::string& name, Record auth = {})
        : test(test),
          application({.clock = clock}),
          link(application, http, requests, config(server, name, std::move(auth))) {
      link.start([this](bool) { isLoggedIn = true; },
                 [this](const std::string& reason) {
                   loginError = reason;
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

    // Sends a request, such as "deck.save" or "misc: practice_reward", and returns the server's answer, or
    // null if the server rejected the request.
    Record request(const std::string& name, Record data = Record::object()) {
      std::optional<Record> answer;
      const net::SentRequest sent = send(name, std::move(data), [&](const runtime::RecordPtr& given) {
        answer = given ? *given : Record();
      });
      EXPECT_TRUE(sent.sent()) << name;
      EXPECT_TRUE(test.runUntil([&] { return answer.has_value(); })) << name << ": no answer";
      return answer.value_or(nullptr);
    }
    // Like `request`, but doesn't wait for the answer.
    net::SentRequest send(const std::string& name, Record data, net::AnswerCallback on_answer) {
      const std::size_t colon = name.find(": ");
      if (colon == name.npos) return link.enqueueRequest(name, std::move(data), std::move(on_answer));
      data["command"] = name.substr(colon + 2);
      return link.enqueueRequest(name.substr(0, colon) + ".commands", std::move(data), std::move(on_answer));
    }
    // Removes the first message with this "__cmd" from `messages` and returns it, or null if there is none.
    // Messages of a duel are found by their "event" instead.
    Record takeMessage(const std::string& name) {
      const auto found = std::ranges::find_if(messages, [&](const Record& message) {
        return member(message, message["__cmd"] == "gameplay" ? "event" : "__cmd") == name;
      });
      if (found == messages.end()) return nullptr;
      Record message = *found;
      messages.erase(found);
      return message;
    }
  };

  static const server::Rules& rules() {
    static const server::Rules rules(applicationFolder() / "assets",
                                     projectFolder() / "tests/lobby/devices/rules.json");
    return rules;
  }

  std::shared_ptr<runtime::ManualClock> clock = std::make_shared<runtime::ManualClock>();
  std::vector<std::string> serverLog;
  runtime::Log log;
  std::unique_ptr<server::GameServer> server;
  std::deque<std::unique_ptr<Client>> clients;

  GameFixture() {
    clock->startedAt = 1.7e12;  // 14 November 2023
    log.sink = [this](const std::string& line) { serverLog.push_back(line); };
    restartServer({.port = 0});
  }
  // Players are only kept if `options` name a database file.
  void restartServer(const server::GameServer::Options& options, const server::Rules& gameRules = rules()) {
    stopServer();
    server = std::make_unique<server::GameServer>(gameRules, *clock, log, options);
  }
  // Starts a server without players, where each new one gets the possessions of a player in server.json:
  // "rich" has most buildings and a clan, "founder" is as rich but has no clan, and "keeper" is a rich
  // superuser.
  void restartServerWithPlayersLike(const std::string& model) {
    restartServer({.port = 0, .newPlayersModel = model});
  }
  void stopServer() { server.reset(); }

  // Lets all clients and the server handle what has arrived, once.
  void runLoopTurn() {
    for (const auto& client : clients) client->application.turn();
    server->turn(0);
    awaitSentPackets();
  }
  // Runs clients and server until `done` returns true, while the clock stands still. Returns false if that
  // never happens.
  bool runUntil(const std::function<bool()>& done) {
    for (int i = 0; i < 4000; ++i) {
      if (done()) return true;
      runLoopTurn();
    }
    return false;
  }
  // Runs clients and server until all messages have arrived, while the clock stands still.
  void deliverMessages() {
    for (int i = 0; i < 40; ++i) runLoopTurn();
  }
  // Runs clients and server for this time of the clock.
  void pass(Milliseconds time) {
    for (; time > 0ms; time -= 250ms) {
      skipTime(std::min(time, Milliseconds(250)));
      runLoopTurn();
    }
    deliverMessages();
  }
  // Advances the clock at once. Clients and server don't run meanwhile, as if the machine had been suspended.
  void skipTime(Milliseconds time) { clock->advance(time.count()); }
  // Changes the date without any time passing, as if somebody had set the machine's clock.
  void moveSystemClock(Milliseconds change) { clock->startedAt += change.count(); }

  // Logs a player in, who is registered if the name is new. Another client of the same player loses its
  // session.
  Client& logIn(const std::string& name, Record auth = {}) {
    Client& client = startLogin(name, std::move(auth));
    EXPECT_TRUE(runUntil([&] { return client.isLoggedIn || !client.loginError.empty(); })) << name;
    return client;
  }
  Client& startLogin(const std::string& name, Record auth = {}) {
    clients.push_back(std::make_unique<Client>(*this, clock, server->address(), name, std::move(auth)));
    return *clients.back();
  }
  // Closes the game on a player's device.
  void closeClient(const Client& closed) {
    std::erase_if(clients, [&](const auto& client) { return client.get() == &closed; });
  }
  void closeAllClients() { clients.clear(); }
  // After this time, the server has ended the session of a client that was closed before it polled. The
  // sessions of other closed clients end after 45 s.
  static constexpr auto sessionTimeout = 31s;

  // The server has rejected the request.
  static bool isRejected(const Record& answer) { return answer.is_null(); }
  // The server has rejected the request, or its answer contains an error.
  static bool hasFailed(const Record& answer) { return isRejected(answer) || answer.contains("error"); }

  // The fields of a request for this duel, with their signature. They must be in the order in which they are
  // signed.
  static Record signedDuelFields(const Record& duelId, const std::string& salt,
                                 const std::vector<std::pair<std::string, Record>>& fields) {
    Record data = Record::object();
    std::vector<Record> values{duelId};
    for (const auto& [name, value] : fields) values.push_back(data[name] = value);
    values.push_back(salt);
    data["signature"] = core::calcSignature(values);
    return data;
  }

  // What the server has saved about a player: "user" for what the player owns and has achieved, "session" for
  // the rest of the login record, and fields that clients don't get.
  Record savedPlayer(const std::string& name) {
    return server->database.find(server::Database::Table::players, "se@" + name).value();
  }
  Record savedUser(const std::string& name) { return savedPlayer(name)["user"]; }
  // Without the coins and emeralds that were bought, which are saved apart
  int savedCoins(const std::string& name) { return savedUser(name)["free_soft_currency"]; }
  int savedEmeralds(const std::string& name) { return savedUser(name)["free_hard_currency"]; }
  // How many of this card or other item the player owns
  int savedCopies(const std::string& name, const std::string& item) {
    return runtime::toInteger(member(member(savedUser(name)["inv_items"]["items"], item), "N"));
  }
  void editPlayer(const std::string& name, const std::function<void(Record& player)>& change) {
    Record player = savedPlayer(name);
    change(player);
    server->database.save(server::Database::Table::players, "se@" + name, player);
  }
  // The player's mail, newest first
  Record savedMail(const std::string& name) {
    return server->database.find(server::Database::Table::mailboxes, "se@" + name).value();
  }
  Record savedClan(const std::string& tag) {
    return server->database.find(server::Database::Table::clans, server::Clan::keyOf(tag)).value();
  }
  void editClan(const std::string& tag, const std::function<void(Record& clan)>& change) {
    Record clan = savedClan(tag);
    change(clan);
    server->database.save(server::Database::Table::clans, server::Clan::keyOf(tag), clan);
  }
};
