// A game server and its clients in one process
#pragma once

#include <gmock/gmock.h>
#include <unistd.h>

#include <chrono>
#include <deque>
#include <filesystem>
#include <fstream>
#include <nlohmann/json.hpp>

#include "core/duel_signature.h"
#include "net/bayeux_server_backend.h"
#include "net/http.h"
#include "runtime/application.h"
#include "runtime/compression.h"
#include "runtime/encodings.h"
#include "server/game_server.h"
#include "tests/folders.h"
#include "tests/sent.h"

using namespace std::chrono_literals;
using runtime::member, runtime::Record;

// An empty folder, which is deleted with its files at the end of the test
struct TemporaryFolder {
  const std::filesystem::path path;

  explicit TemporaryFolder(const std::string& name)
      : path(std::filesystem::temp_directory_path() / ("morvane_" + name + std::to_string(getpid()))) {
    std::filesystem::remove_all(path);  // left over if an earlier run was killed
    std::filesystem::create_directories(path);
  }
  ~TemporaryFolder() { std::filesystem::remove_all(path); }
  TemporaryFolder(const TemporaryFolder&) = delete;
  TemporaryFolder& operator=(const TemporaryFolder&) = delete;
};

// The rules of the game with some other values, such as R"({"rules": {"events": {"days": 3}}})"
inline server::Rules rulesWith(const std::string& otherValues) {
  const TemporaryFolder folder("rules");
  const std::filesystem::path file = folder.path / "rules.json";
  std::ofstream(file) << otherValues;
  return server::Rules(applicationFolder() / "assets", file);
}

// Returns the message of the std::runtime_error that this function throws, or "" if it throws none.
inline std::string errorThrownBy(const std::function<void()>& function) {
  try {
    function();
    return "";
  } catch (const std::runtime_error& error) {
    return error.what();
  }
}

// Runs a complete game server and the players' clients, which send it real requests. Nobody is logged in yet.
// The server starts with an empty database and the rules of the game. Server and clients share a clock, which
// stands still except in `letTimePass` and `skipTime`.
//
// A player's id is "se@" and the name, such as "se@anna".
struct GameFixture : testing::Test {
  using Milliseconds = std::chrono::duration<double, std::milli>;

  // The connection of a player's device. The game itself doesn't run.
  struct Client {
    GameFixture& test;
    const std::string name;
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
          name(name),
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
    std::string playerId() const { return "se@" + name; }

    // Sends a request, such as "deck.save" or "misc: practice_reward", and returns the server's answer, or
    // null if the server rejected the request. Also checks that the player has got what the answer promises.
    Record request(const std::string& name, Record data = Record::object()) {
      const Record userBefore = test.savedUser(this->name);
      std::optional<Record> answer;
      const net::SentRequest sent = send(name, std::move(data), [&](const runtime::RecordPtr& given) {
        answer = given ? *given : Record();
      });
      EXPECT_TRUE(sent.sent()) << name;
      EXPECT_TRUE(test.runUntil([&] { return answer.has_value(); })) << name << ": no answer";
      if (answer) checkGains(name, *answer, userBefore, test.savedUser(this->name));
      return answer.value_or(nullptr);
    }
    // Like `request`, but doesn't wait for the answer.
    net::SentRequest send(const std::string& name, Record data, net::AnswerCallback onAnswer) {
      const std::size_t colon = name.find(": ");
      if (colon == name.npos) return link.enqueueRequest(name, std::move(data), std::move(onAnswer));
      data["command"] = name.substr(colon + 2);
      return link.enqueueRequest(name.substr(0, colon) + ".commands", std::move(data), std::move(onAnswer));
    }
    // Removes the first message with this "__cmd" from `messages` and returns it, or null if there is none.
    // Messages of a duel are found by their "event" instead.
    Record takeMessage(const std::string& name) {
      const auto found =
          std::ranges::find_if(messages, [&](const Record& message) { return nameOf(message) == name; });
      if (found == messages.end()) return nullptr;
      Record message = *found;
      messages.erase(found);
      return message;
    }
    // Whether the server has sent a message with this name, which `takeMessage` hasn't removed yet
    bool hasMessage(const std::string& name) const {
      return std::ranges::any_of(messages, [&](const Record& message) { return nameOf(message) == name; });
    }
    static Record nameOf(const Record& message) {
      const bool isOfDuel = member(message, "__cmd") == "gameplay";
      return member(message, isOfDuel ? "event" : "__cmd");
    }
  };

  static const server::Rules& rules() {
    static const server::Rules rules = rulesWith(R"({"rules": {"network_secret": "the test's network"}})");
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
  void letTimePass(Milliseconds time) {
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
  // Closes the game on a player's device, and lets time pass until the server has ended the player's session.
  void logOut(const Client& client) {
    const std::string id = client.playerId();
    closeClient(client);
    for (auto waited = 0ms; waited < 60s && server->sessions().online(id); waited += 250ms) {
      skipTime(250ms);
      runLoopTurn();
    }
    deliverMessages();
  }

  // Answers to requests

  // The server has rejected the request.
  static bool isRejected(const Record& answer) { return answer.is_null(); }
  // The server has rejected the request, or its answer contains an error.
  static bool hasFailed(const Record& answer) { return isRejected(answer) || answer.contains("error"); }
  // The error code in the answer, such as "not_leader"; "" if the request has succeeded, and "rejected" if
  // the server has rejected it.
  static std::string errorOf(const Record& answer) {
    return isRejected(answer) ? "rejected" : runtime::toText(member(answer, "error"));
  }
  // Checks that the server has saved what the player gains according to an answer, such as {"honor_gain": 5}.
  static void checkGains(const std::string& request, const Record& answer, const Record& userBefore,
                         const Record& userAfter) {
    if (request == "duel: fetch_results") return;  // the player was paid earlier, when the duel ended
    if (request == "library.use") return;          // costs scrolls, and may also give some

    static constexpr std::pair<const char*, const char*> savedFieldsOfGains[] = {
        {"softcurrency_gain", "free_soft_currency"},
        {"hardcurrency_gain", "free_hard_currency"},
        {"catalysts_gain", "catalysts"},
        {"scrolls_gain", "scrolls"},
        {"honor_gain", "honor"},
        {"rating_gain", "rating"},
        {"exploration_points_gain", "expts_extra"},
        {"ressurection_points_gain", "respts_extra"}};
    for (const auto& [gain, savedField] : savedFieldsOfGains) {
      if (!answer.contains(gain)) continue;
      const int before = runtime::toInteger(member(userBefore, savedField));
      const int after = runtime::toInteger(member(userAfter, savedField));
      // The player may get more, since the first request of a day also pays yesterday's quests.
      EXPECT_GE(after, before + int(answer[gain])) << request << ": " << gain << " isn't saved";
    }
  }
  // The text in a value that is sent compressed, such as a player's mailbox
  static std::string unpacked(const Record& value) {
    return runtime::inflate(runtime::fromBase64(value.get<std::string>()));
  }

  // Requests. All return the server's answer.

  // Adds the number with which clients mark a request that they may repeat, and the numbers of earlier
  // requests that got no answer and won't be repeated.
  static Record numbered(Record data, const std::string& number, const Record& givenUpNumbers = nullptr) {
    data["__once"] = number;
    if (!givenUpNumbers.is_null()) data["given_up"] = givenUpNumbers;
    return data;
  }
  // Fetches the player's data, as clients do after the start of the game. The player leaves a running duel,
  // since the client has forgotten it.
  Record fetchDataAfterStart(Client& client) { return client.request("users.fetch_own_data"); }
  // Fetches the player's data again, as clients do while the game is running.
  Record refreshData(Client& client) {
    return client.request("users.fetch_own_data", {{"given_up", Record::array()}});
  }
  // This request changes nothing by itself.
  Record sendAnyRequest(Client& client) { return client.request("time.sync"); }
  // Reports a victory in a battle against the computer, for which the player gets some coins.
  Record reportPracticeVictory(Client& client) { return client.request("misc: practice_reward"); }
  Record buyInShop(Client& client, const std::string& item) {
    return client.request("shop.purchase", {{"sku_id", item}});
  }
  // Accepts what a mail offers, such as a gift or the membership of a clan.
  Record acceptMail(Client& client, const Record& mailId) {
    return client.request("mail: action", {{"id", mailId}, {"accept", true}});
  }

  struct ClanOptions {
    int faction = 0;            // such as lobby::CardElementType::WATER; 0 is fire
    bool isInviteOnly = false;  // others have to ask the leader
    int insignia = 67;
  };
  // The player becomes the clan's leader.
  Record createClan(Client& client, const std::string& tag, const ClanOptions& options) {
    return client.request("clan: create", {{"tag", tag},
                                           {"insignia", options.insignia},
                                           {"faction", options.faction},
                                           {"invite_only", options.isInviteOnly}});
  }
  Record createClan(Client& client, const std::string& tag) { return createClan(client, tag, {}); }
  // Joins the clan, or asks its leader if the clan is invite-only.
  Record joinClan(Client& client, const std::string& tag) {
    return client.request("clan: join", {{"tag", tag}});
  }
  Record leaveClan(Client& client) { return client.request("clan: leave_clan"); }
  // The leader expels a member, such as "se@anna", from the clan.
  Record expel(Client& leader, const std::string& memberId) {
    return leader.request("clan: kick_member", {{"qvuid", memberId}});
  }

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

  // Saved players and clans

  // What the server has saved about a player: "user" for what the player owns and has achieved, "session" for
  // the rest of the login record, and fields that clients don't get.
  Record savedPlayer(const std::string& name) {
    return server->database().find(server::Database::Table::players, "se@" + name).value();
  }
  Record savedUser(const std::string& name) { return savedPlayer(name)["user"]; }
  Record savedSession(const std::string& name) { return savedPlayer(name)["session"]; }
  // Without the coins and emeralds that were bought, which are saved apart
  int savedCoins(const std::string& name) { return savedUser(name)["free_soft_currency"]; }
  int savedEmeralds(const std::string& name) { return savedUser(name)["free_hard_currency"]; }
  // The saved record of a card, building or other item that the player owns, or null. Its fields are those of
  // `Item`.
  Record savedItem(const std::string& name, const std::string& item) {
    return member(savedUser(name)["inv_items"]["items"], item);
  }
  // How many of this card or other item the player owns
  int savedCopies(const std::string& name, const std::string& item) {
    return runtime::toInteger(member(savedItem(name, item), "N"));
  }
  // How many golden and black cards the player owns
  int savedSpecialCards(const std::string& name) {
    int cards = 0;
    for (const std::string& card : rules().items.special_cards) cards += savedCopies(name, card);
    return cards;
  }
  int savedLevel(const std::string& name, const std::string& item) {
    return runtime::toInteger(member(savedItem(name, item), "L"));
  }
  void editPlayer(const std::string& name, const std::function<void(Record& player)>& change) {
    Record player = savedPlayer(name);
    change(player);
    server->database().save(server::Database::Table::players, "se@" + name, player);
  }
  // Changes what the player owns or has achieved, such as {{"league", 2}, {"runes", 5}}.
  void editUser(const std::string& name, const Record& newValues) {
    editPlayer(name, [&](Record& player) { player["user"].update(newValues); });
  }
  void setCoins(const std::string& name, int coins) { editUser(name, {{"free_soft_currency", coins}}); }
  void setEmeralds(const std::string& name, int emeralds) {
    editUser(name, {{"free_hard_currency", emeralds}});
  }
  // A card, building or other item that a player or clan owns
  struct Item {
    int copies = 1;                 // saved as "N"
    std::optional<int> level = {};  // saved as "L"; a missing level is 0
    bool hasSkill = false;          // saved as "S"

    Record record() const {
      Record record = {{"N", copies}};
      if (level) record["L"] = *level;
      if (hasSkill) record["S"] = 1;
      return record;
    }
  };
  // Gives the player this item, which replaces what the player had of it.
  void giveItem(const std::string& name, const std::string& id, const Item& item) {
    editPlayer(name, [&](Record& player) { player["user"]["inv_items"]["items"][id] = item.record(); });
  }
  void takeItemAway(const std::string& name, const std::string& id) {
    editPlayer(name, [&](Record& player) { player["user"]["inv_items"]["items"].erase(id); });
  }
  // The player's mail, newest first
  Record savedMail(const std::string& name) {
    return server->database().find(server::Database::Table::mailboxes, "se@" + name).value();
  }
  Record savedClan(const std::string& tag) {
    return server->database().find(server::Database::Table::clans, server::Clan::keyOf(tag)).value();
  }
  void editClan(const std::string& tag, const std::function<void(Record& clan)>& change) {
    Record clan = savedClan(tag);
    change(clan);
    server->database().save(server::Database::Table::clans, server::Clan::keyOf(tag), clan);
  }
  void giveClanBuilding(const std::string& tag, const std::string& building, int level) {
    editClan(tag, [&](Record& clan) {
      clan["snapshot"]["inv_items"]["items"][building] = Item{.copies = 1, .level = level}.record();
    });
  }
};
